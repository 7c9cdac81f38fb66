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

/// Notes on corrections: the file ".corrected" in the folder of the study that has the images now. An object
/// that comes later under a former name, from the device, an archive or a disc, gets the present values and
/// joins the present study; no other object does. Of former names the notes have only salted hashes.
/// ModificationRun writes them. Any thread.
class CorrectionNotes {
public:
    /// `databaseFolder`: its rows tell in which study a series is. They are only read.
    CorrectionNotes(const ImageBox& box, const QString& databaseFolder)
        : m_box(box), m_databaseFolder(databaseFolder) {}
    /// The notes that belong to the open database.
    static CorrectionNotes Here();

    /// Whether arriving objects of this series may have to be corrected. Quick, as most studies have no note.
    bool HasNoteFor(const QString& study, const QString& series) const;
    /// The changes that an object needs when it arrives, or is in its place without rows. Nothing when it is
    /// up to date, or when no note knows its patient.
    std::optional<ModificationOrder> ChangesFor(const TdcmHdrObj& header) const;
    /// Whether a file in its place needs changes. It is read only when its study was corrected.
    bool IsOutdated(const QString& file) const;
    /// Writes the corrected copy of an object. False when it needs no changes. Throws Error, and
    /// RefusedDocument when the object would name the patient of an anonymous study.
    bool Correct(const QString& file, const QString& copy, IDcmDataset* workspace = nullptr) const;
    /// Whether no arriving object may replace this stored file: it was made anonymous, or was corrected
    /// without the rest of its series.
    bool MustStay(const QString& file) const;

    /// Returns the stored study when the archive names another patient for it, and no correction here
    /// explains that: an emergency has got a name on one side, or one of the two is a copy without names.
    /// Reads an image of each series. `place`: the study that has the images now. `madeHere`: looks only at
    /// series that were made here, such as reports.
    std::optional<TStudyInfo> StoredAsOther(const TStudyInfo& study, const QString& place,
                                            bool madeHere = false) const;
    std::optional<TStudyInfo> StoredAsOther(const TStudyInfo& study) const {
        return StoredAsOther(study, study.StudyInstanceUID);
    }
    /// Whether the archive's study is an anonymous copy of the stored one. Such a copy has the same UIDs, but
    /// lacks name or ID, or has another ID and no accession number.
    static bool IsOfCopy(const TStudyInfo& ofArchive, const TStudyInfo& stored);

    bool IsAnonymous(const QString& study) const;

    /// The UID that a series of this study has now: a correction can have given it another one.
    QString SeriesNow(const QString& study, const QString& series) const;

    /// By series: the hashes of the names and IDs that its images had before a correction.
    using FormerNames = QHash<QString, QSet<QString>>;
    static void Learn(const TdcmHdrObj& header, FormerNames& names);
    /// Writes the notes, as they are after a correction of these objects, into `folder`. Returns them as
    /// objects of that correction, to be put before the others.
    QList<Correction::Object> WriteNotesAfter(const ModificationOrder& order, const FormerNames& names,
                                              const QList<Correction::Object>& objects,
                                              const QString& folder) const;

private:
    QString NoteOf(const QString& study) const;
    QString StudyWith(const QString& study, const QString& series, const QString& object = {}) const;

    const ImageBox m_box;
    const QString m_databaseFolder;
};

/// Call after a correction: places objects anew that have come meanwhile under a former name, or into a study
/// that their series has left. `isDone`: false when the correction was undone. Any thread; EnterRows must
/// follow.
QList<PlacedFile> PlaceLate(const Correction& correction, bool isDone);

/// A note that cannot be read. Nothing can join its study, since former names would come back. Deleting the
/// study ends that.
class DamagedNote : public Error {
public:
    explicit DamagedNote(const QString& path)
        : Error("Delete the study, then have it sent again: what was corrected in it is lost, " + path) {}
};

class RefusedDocument : public Error {
public:
    RefusedDocument() : Error("Its study is anonymous here, and documents name patients") {}
};
