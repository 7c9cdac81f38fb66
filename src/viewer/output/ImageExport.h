#pragma once

#include <QObject>

#include "viewer/StudyModel.h"
#include "viewer/ViewerParts.h"
#include "viewer/output/PictureRun.h"

/// Exports images as picture files, as a movie and to the clipboard.
class ImageExport : public QObject {
    Q_OBJECT
public:
    explicit ImageExport(const ViewerParts& parts);

private:
    void Add(const char* name, const char* caption, void (ImageExport::*run)(),
             std::function<bool()> enabled);
    void ExportCurrentImageClick();
    void ExportCurrentSeriesClick();
    void ExportWholeStudyClick();
    void ExportLoadedStudiesClick();
    void ExportCurrentSelectionClick();
    void ExportasAVI1Click();
    void CopyImageToClipboard();

    struct Picture {
        QList<FrameKey> images;
        int first = 0;
        bool isPage = false;
        QString name;     ///< the end of the file name: " S7 I16"
        QString owner{};  ///< patient and study in the file name; empty when all pictures are of one study
        int study = 0;    ///< the number that replaces the owner in names that shall not tell the patient
    };
    /// Asks for a name and writes the pictures. A single picture gets exactly this name; the names of several
    /// begin with it.
    void Export(const QString& proposed, const QList<Picture>& pictures);
    QList<Picture> PicturesOf(const SeriesPlace& place, int step, bool arePages) const;
    QList<Picture> PicturesOf(const QList<SeriesPlace>& places) const;
    QString Caption(int study) const;

    const ViewerParts m_parts;
};
