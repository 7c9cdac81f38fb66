#pragma once

#include <QJsonObject>
#include <QString>
#include <optional>

#include "database/Correction.h"
#include "database/ImageBox.h"
#include "database/ModifiedCopy.h"

class IDcmDataset;
class TdcmHdrObj;

/// How studies were corrected on this computer, for objects that come later: from the device, an archive, a
/// disc. Who bears the former name and ID gets the new values, and joins the study that his series went to;
/// an object of another patient stays as it is. Of the former name and ID only a hash is kept. Lies in the
/// folder ".corrected" of the image box, a file for each study UID that objects can arrive with, so that
/// viewer and server know it alike. Any thread.
class StudyCorrections {
public:
    explicit StudyCorrections(const ImageBox& box) : m_box(box) {}

    /// A correction as it is kept. `patients`: PatientOf of all its objects.
    static QJsonObject Describe(const ModificationOrder& order, const QSet<QString>& patients);
    static QString PatientOf(const TdcmHdrObj& header);
    /// What has been described is valid from now on. The same again changes nothing. Throws Error.
    void Add(const QJsonObject& correction) const;
    /// Objects of this study come as new ones again.
    void Forget(const QString& studyUid) const;

    /// For most studies: false, and quick.
    bool HasAny(const QString& studyUid) const;
    /// Brings an object that has arrived up to date: a corrected copy in `folder`, or nothing when it can
    /// stay as it is. Throws Error.
    QString Correct(const QString& file, const QString& folder, IDcmDataset* workspace = nullptr) const;
    /// The same for what has joined a study while it was corrected: the files that have come since that
    /// began, but for those that are `done`. Copies lie in `folder`.
    QList<Correction::Object> CorrectLate(const QString& studyUid, const QDateTime& begun,
                                          const QStringList& done, const QString& folder) const;

private:
    QString FileOf(const QString& studyUid) const;
    QList<QJsonObject> Read(const QString& studyUid) const;
    std::optional<QJsonObject> Next(const TdcmHdrObj& header, qint64 after) const;

    const ImageBox m_box;
};
