#pragma once

#include <QHash>
#include <QSet>
#include <QString>
#include <optional>

#include "database/Correction.h"
#include "database/ImageBox.h"
#include "database/ModifiedCopy.h"
#include "database/Registration.h"

class IDcmDataset;
class TdcmHdrObj;

/// What is known of a correction lies with the images: as the file ".corrected" in the folder of the study
/// that has them now. So an object that comes later, from the device, an archive or a disc, gets the present
/// names and the present study, and nobody else's object does. Of former names the note has salted hashes
/// only. ModificationRun writes the notes; they go where the folder goes. Any thread.
class CorrectionNotes {
public:
    /// `databaseFolder`: its rows tell in which study a series is. They are only read.
    CorrectionNotes(const ImageBox& box, const QString& databaseFolder)
        : m_box(box), m_databaseFolder(databaseFolder) {}
    /// Of the database that is open here.
    static CorrectionNotes Here();

    /// Whether objects of this series may have to be changed. For most studies: no, and quick.
    bool Concern(const QString& study, const QString& series) const;
    /// What brings an object up to date that arrives, or lies in its place without rows. Nothing when it is
    /// so already, or when nobody here knows it.
    std::optional<ModificationOrder> OrderFor(const TdcmHdrObj& header) const;
    /// The same for a file in its place, which is read only when its study was corrected.
    bool IsOutdated(const QString& file) const;
    /// Writes an object's present form. False: there is no other than `file`. Throws Error, and
    /// RefusedDocument when the object would name the patient of an anonymous study.
    bool Correct(const QString& file, const QString& copy, IDcmDataset* workspace = nullptr) const;
    /// Whether a stored file stays whatever comes: it was made anonymous, or changed by itself.
    bool Keep(const QString& file) const;

    /// What is stored of an archive's study, when it is another patient's than the archive says and no
    /// correction here explains it: an emergency has got a name there, or it is a copy without names under
    /// the same UIDs. Reads an image of each series. `place`: the study that has the images now.
    std::optional<TStudyInfo> StoredAsOther(const TStudyInfo& study, const QString& place) const;
    std::optional<TStudyInfo> StoredAsOther(const TStudyInfo& study) const {
        return StoredAsOther(study, study.StudyInstanceUID);
    }
    /// Whether the archive has an anonymous copy of such a study: it has the UIDs of its original, and lacks
    /// what tells whose it is.
    static bool IsOfCopy(const TStudyInfo& ofArchive, const TStudyInfo& stored);

    bool IsAnonymous(const QString& study) const;

    /// The UID that a series of this study has now: a correction can have given it another one.
    QString SeriesNow(const QString& study, const QString& series) const;

    /// What the images of each series were called before a correction.
    using FormerNames = QHash<QString, QSet<QString>>;
    static void Learn(const TdcmHdrObj& header, FormerNames& names);
    /// The notes after a correction that these objects are part of, as its first ones. Written into `folder`.
    QList<Correction::Object> After(const ModificationOrder& order, const FormerNames& names,
                                    const QList<Correction::Object>& objects, const QString& folder) const;

private:
    QString NoteOf(const QString& study) const;
    QString StudyWith(const QString& study, const QString& series, const QString& object = {}) const;

    const ImageBox m_box;
    const QString m_databaseFolder;
};

/// After a correction: places anew what has come meanwhile under the former name, or into a study that its
/// series has left. Any thread; EnterRows follows.
QList<PlacedFile> PlaceLate(const Correction& correction, bool isDone);

/// Until its study is deleted nothing can join it: former names would come back.
class DamagedNote : public Error {
public:
    explicit DamagedNote(const QString& path)
        : Error("Delete the study, then have it sent again: what was corrected in it is lost, " + path) {}
};

class RefusedDocument : public Error {
public:
    RefusedDocument() : Error("Its study is anonymous here, and documents name patients") {}
};
