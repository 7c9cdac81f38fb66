#pragma once

#include <QString>
#include <QStringList>

/// The folder in which registered files lie: STUDY UID/SERIES UID/SOP UID.dcm. The one place that makes and
/// reads these names. A UID that is not valid gives an empty path and a line in the log, so no received
/// object names anything outside its own folder. Folders whose names begin with "." are no studies.
class ImageBox {
public:
    explicit ImageBox(const QString& folder = {});
    /// The path of the image box, with "/" at its end; empty when there is none.
    const QString& folder() const { return m_folder; }

    /// Paths in the image box. Those of folders end with "/".
    QString studyFolder(const QString& study) const;
    QString seriesFolder(const QString& study, const QString& series) const;
    QString imageFile(const QString& study, const QString& series, const QString& sop) const;
    /// The HTML page beside a report's file. Earlier versions kept it; now only older interfaces write one.
    static QString htmlPage(const QString& imageFile);
    /// Paths of the presentation states that lie directly in the study's folder.
    QStringList presentationStates(const QString& study) const;

    struct Uids {
        QString study, series, sop;
    };
    /// Reads the UIDs from a path of the image box, whether the file exists or not.
    Uids uidsOf(const QString& path) const;

private:
    QString m_folder;
};
