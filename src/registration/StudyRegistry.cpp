/*
 * Keeps the rows of the study database in line with the files of the image box, and makes them
 * anew from those files when the database is damaged, deleted or empty. Open comes first: it opens
 * or replaces the database and loads the list of unsettled studies. Settle then handles one of
 * them per call, while Enter adds rows for newly stored files. Expect notes a study before its
 * file gets its place, and Secure clears the notes only once the rows are flushed and nothing is
 * unsettled. With the folder name "direct" no database is used.
 */
#include <SQLiteCpp/SQLiteCpp.h>

#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QSet>
#include <algorithm>
#include <memory>

#include "core/Error.h"
#include "core/IniFile.h"
#include "core/Logger.h"
#include "database/CorrectionNotes.h"
#include "database/DamagedDatabase.h"
#include "database/DatabaseFile.h"
#include "database/ObjectRows.h"
#include "database/PresentationStateFiles.h"
#include "database/ReceivedStudies.h"
#include "database/Regeneration.h"
#include "database/legacy/Migration.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/EncodedTexts.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "platform/DurableFiles.h"
#include "platform/EventLog.h"
#include "platform/Folders.h"
#include "platform/Rights.h"
#include "platform/StorageFolders.h"
#include "registration/Records.h"
#include "registration/ViewerNotices.h"
#include "registration/wendrel_api.h"

namespace {

const char* const source = "StudyRegistry";

// Passes on errors only; records of other levels end here.
void logToSystem(const TLogRecord& record) {
    if (record.Level == LOG_ERROR) EventLog::write(EventLog::Type::Error, "Wendrel", record.LogMessage);
}

// The pattern must match the whole name, so a copy such as "x.dcm.corrected" that a correction
// left behind is not counted.
QSet<QString> filesIn(const QString& folder) {
    QSet<QString> files;
    for (QDirIterator entries(folder, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
         entries.hasNext();)
        files << entries.next();
    return files;
}

// Builds the path that each row's file should have. settle compares these paths with those of
// filesIn as text, so both must spell a path alike.
QSet<QString> filesOfRows(DatabaseFile& database, const ImageBox& box, const QString& study) {
    QSet<QString> files;
    Query query(
        database,
        "SELECT series_iuid, sop_iuid FROM image JOIN series USING (series_iuid) WHERE study_iuid = ?");
    query << study;
    QString series, sop;
    while (query.next()) {
        query >> series >> sop;
        files << box.imageFile(study, series, sop);
    }
    return files;
}

// Reads the first and the last page of each table and index, so that a file that has lost its beginning or
// end is noticed at once. First and last are SELECTs of their own, since one for both would read everything
// between them.
void look(DatabaseFile& database) {
    // The rowid queries touch the ends of a table, the others the ends of an index. A damaged page
    // makes next() throw, which canBeRead turns into its answer.
    for (const char* sql :
         {"SELECT (SELECT min(rowid) FROM patient), (SELECT max(rowid) FROM patient)",
          "SELECT (SELECT min(rowid) FROM study), (SELECT max(rowid) FROM study), "
          "(SELECT min(study_iuid) FROM study), (SELECT max(study_iuid) FROM study), "
          "(SELECT min(local_patient_id) FROM study), (SELECT max(local_patient_id) FROM study)",
          "SELECT (SELECT min(rowid) FROM series), (SELECT max(rowid) FROM series), "
          "(SELECT min(series_iuid) FROM series), (SELECT max(series_iuid) FROM series), "
          "(SELECT min(study_iuid) FROM series), (SELECT max(study_iuid) FROM series)",
          "SELECT (SELECT min(rowid) FROM image), (SELECT max(rowid) FROM image), "
          "(SELECT min(sop_iuid) FROM image), (SELECT max(sop_iuid) FROM image), "
          "(SELECT min(series_iuid) FROM image), (SELECT max(series_iuid) FROM image)"})
        Query(database, sql).next();
}

// isGone is asked first, so that a deleted file is never reported as Refused.
DcmEntry answerOf(const EnteredRows& rows) {
    if (rows.isGone) return DcmEntry::Gone;
    if (!rows) return DcmEntry::Refused;
    return rows.isOtherPatient ? DcmEntry::OtherPatient : DcmEntry::Entered;
}

// Stops at the first folder whose name is a valid UID: "1.2.840" counts, "temp" does not.
bool hasStudies(const ImageBox& box) {
    for (QDirIterator entries(box.folder(), QDir::Dirs | QDir::NoDotAndDotDot); entries.hasNext();)
        if (entries.next(); IsValidUID(entries.fileName())) return true;
    return false;
}

class Registry : public StudyRegistry {
public:
    Registry() {
        TLogger::getInstance()->SetLogDestination(TLogger::ToCallback);
        TLogger::getInstance()->SetOnLogNotify(logToSystem);
    }

    const char16_t* Open(const char16_t* databaseFolder, const char16_t* imageBox) override {
        // The folders are the same at each call. They are assigned only once, since other threads read them.
        const QString folder = QString::fromUtf16(databaseFolder);
        const ImageBox box(QString::fromUtf16(imageBox));
        if (folder != m_folder) m_folder = folder;
        if (box.folder() != m_box.folder()) m_box = box;
        try {
            // The image box is needed even without a database, so it is checked before the
            // "direct" case returns. In that case m_received and m_database stay null, and the
            // other methods must not use them.
            useFolder(m_box.folder());
            if (isDirect()) return nullptr;
            useFolder(m_folder);
            if (!m_received) m_received = std::make_unique<ReceivedStudies>(m_box);
            open();
            // Read after open(), which may have noted all studies. An earlier list would miss
            // them.
            m_unsettled = m_received->Studies();
            m_hasUnsettled = false;
            return nullptr;
        } catch (const std::exception& e) {
            // Leaves no half-opened database behind. The text is kept in a member, since the
            // caller gets only a pointer into it.
            m_database.reset();
            m_problem = QString::fromUtf8(e.what()).toStdU16String();
            return m_problem.c_str();
        }
    }

    bool IsDamaged() const override { return m_isDamaged; }

    // Looks at the file's time at each call, but reads the setting only when that time differs
    // from the last one. A new choice is also handed to ReadUnnamedTextsIn, so the call does more
    // than return a text.
    const char16_t* UnnamedCharacterSet() override {
        const QFileInfo settings(Folders::data() + "Tessaro.ini");
        if (settings.lastModified() != m_settingsTime) {
            m_settingsTime = settings.lastModified();
            const QString chosen =
                IniFile(settings.filePath()).ReadString("LocalVariables", "DefaultCharacterSet");
            m_unnamedSet = chosen.toStdU16String();
            ReadUnnamedTextsIn(chosen);
        }
        return m_unnamedSet.c_str();
    }

    bool Settle(IDcmDataset& workspace) override {
        if (m_unsettled.isEmpty()) return false;
        // Taken off the list before the attempt, so a study that fails is not tried again in this
        // round and cannot block the others. Its note is not forgotten, and m_hasUnsettled keeps
        // Secure from clearing it.
        const QString study = m_unsettled.takeFirst();
        try {
            settle(study, workspace);
            m_received->Forget(study);
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e, study);
            m_hasUnsettled = true;
        }
        // The former database goes only when every study was settled without a failure. After one
        // failure it stays, even though the list is empty.
        if (m_unsettled.isEmpty() && !m_hasUnsettled) DamagedDatabase::eraseFormer(m_folder);
        return !m_unsettled.isEmpty();
    }

    bool Expect(const char16_t* fileName, bool isReplacement) override {
        // The mark is the one that useFolder set in Open. Without it the answer is false before
        // anything is noted, so no file is put into a folder that is not the known image box.
        return StorageFolders::isMarked(m_box.folder()) &&
               (isDirect() || m_received->Note(QString::fromUtf16(fileName), isReplacement));
    }

    // Writes the corrected content to a copy beside the file and then renames it over the file, so
    // the received file stays whole until the new one is complete. A failed rename or an
    // unexpected exception leads to the end, where the copy is removed.
    DcmCorrection Correct(const char16_t* studyUid, const char16_t* seriesUid, const char16_t* fileName,
                          bool isRefused, IDcmDataset& workspace) override {
        if (isDirect()) return DcmCorrection::None;
        const QString file = QString::fromUtf16(fileName), copy = file + ".corrected";
        try {
            // A refused file skips the search for a note, because its series belongs to another
            // study than the one it names.
            const bool mayBe =
                isRefused || notes().HasNoteFor(QString::fromUtf16(studyUid), QString::fromUtf16(seriesUid));
            if (!mayBe || !notes().Correct(file, copy, &workspace)) return DcmCorrection::None;
            if (DurableFiles::rename(copy, file)) return DcmCorrection::Done;
        } catch (const RefusedDocument&) {
            return DcmCorrection::Refused;
        } catch (const DamagedNote& e) {
            TLogger::getInstance()->LogException(source, e, file);
            return DcmCorrection::Lost;
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e, file);
        }
        QFile::remove(copy);
        return DcmCorrection::Failed;
    }

    bool Keeps(const char16_t* fileName) override { return notes().MustStay(QString::fromUtf16(fileName)); }

    // Enters all files in one transaction. If that fails without damage, a batch of three is tried
    // again as three batches of one, so a single bad object does not keep the other two out. A
    // batch of one is not repeated, which ends the recursion.
    bool Enter(DcmStoredObject* const* objects, std::size_t count) override {
        if (isDirect()) {
            for (std::size_t i = 0; i < count; ++i) objects[i]->entry = DcmEntry::Entered;
            return true;
        }
        QList<PlacedFile> files;
        for (std::size_t i = 0; i < count; ++i) {
            // Set beforehand, so that each early return or exception leaves an answer that is
            // true.
            objects[i]->entry = DcmEntry::Unavailable;
            PlacedFile file;
            file.study = studyOf(*objects[i]);
            file.path = QString::fromUtf16(objects[i]->fileName);
            file.isReplacement = objects[i]->isReplacement;
            files << file;
        }
        try {
            if (!isDatabaseThere()) return false;
            const QList<EnteredRows> rows = ObjectRows::enter(*m_database, files);
            for (std::size_t i = 0; i < count; ++i) {
                // The answers are matched by position: rows[i] belongs to files[i] and objects[i].
                objects[i]->entry = answerOf(rows[qsizetype(i)]);
                if (rows[qsizetype(i)])
                    finish(files[qsizetype(i)], rows[qsizetype(i)], objects[i]->callingAeTitle);
            }
            return true;
        } catch (const SQLite::Exception& e) {
            TLogger::getInstance()->LogException(source, e);
            // Remembered for the next Open, which then replaces the file without testing it again.
            m_isDamaged = DamagedDatabase::isDamage(e.getErrorCode());
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e);
        }
        // One object may have failed the transaction for all, so each is entered alone.
        for (std::size_t i = 0; !m_isDamaged && count > 1 && i < count; ++i) Enter(objects + i, 1);
        // Errors other than damage also return true here; the caller learns of them from the entry
        // of each object.
        return !m_isDamaged;
    }

    bool Secure() override {
        try {
            // Example: Open found three studies and Settle was called twice. One is still listed,
            // so the rows are flushed but the notes stay. isSettled is tested last, so that
            // unsettled studies do not prevent the flush.
            const bool isSettled = m_unsettled.isEmpty() && !m_hasUnsettled;
            if (m_database && isDatabaseThere() && m_database->flushJournal() && isSettled)
                m_received->Clear();
            return true;
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e);
            return false;
        }
    }

    // The result of Secure is not needed: notes that could not be cleared are found by the next
    // Open.
    void Close() override {
        Secure();
        m_database.reset();
    }

private:
    bool isDirect() const { return m_folder == "direct"; }
    CorrectionNotes notes() const { return {m_box, m_folder}; }

    // False when somebody has deleted the database to begin anew. The next one may lack any study.
    bool isDatabaseThere() {
        if (!m_database->hasGone()) return true;
        TLogger::getInstance()->LogError("The study database was deleted", source);
        // Makes the next Open list every study, so that Settle fills the new database from the
        // files.
        m_received->NoteAll();
        return false;
    }

    static void useFolder(const QString& folder) {
        // Has to come before mkpath, which would create the folder and so hide that it was
        // missing.
        if (StorageFolders::isMissing(folder)) throw Error(StorageFolders::missingText(folder));
        if (!QDir().mkpath(folder) || !StorageFolders::mark(folder))
            throw Error("The folder " + folder + " cannot be written.");
    }

    void open() {
        // look reads only the ends of tables and indexes, so damage that Enter met in between
        // could pass unnoticed. Therefore a flag that is already set is enough, and no test can
        // clear it.
        m_isDamaged = m_isDamaged || !canBeRead();
        if (!m_isDamaged) return fillWhenEmpty();
        m_database.reset();
        const QString damagedFile = DamagedDatabase::putAside(m_folder);
        // The flag stays set here, so IsDamaged tells the caller the reason and the next Open
        // tries again to put the file aside.
        if (damagedFile.isEmpty())
            throw Error("The study database is damaged. It is made anew as soon as every Tessaro is closed.");
        // Noted before the new database exists. If the process ends after this step, the empty
        // database is still filled from the files later.
        if (!m_received->NoteAll()) throw Error("The image box cannot be written.");
        m_isDamaged = false;
        m_database = std::make_unique<DatabaseFile>(m_folder);
        if (DamagedDatabase::takeOverMarks(damagedFile, *m_database, m_box))
            DamagedDatabase::release(damagedFile);
    }

    // Fills an empty database beside a filled image box, as after a change of the database folder. The rows
    // come from the files, the marks from the former database. What an older installation has left is taken
    // over by the viewer.
    void fillWhenEmpty() {
        const bool isEmpty = !Query(*m_database, "SELECT 1 FROM study LIMIT 1").next();
        if (!isEmpty || !Migration::TableIn(m_folder).isEmpty() || !hasStudies(m_box)) return;
        if (!m_received->NoteAll()) throw Error("The image box cannot be written.");
        // Example: of the noted folders A, B and C, C is the present one and A has no database
        // file any more. B remains, and its marks are taken over.
        QStringList former = StorageFolders::noted();
        former.removeAll(QDir::cleanPath(m_folder));
        former.removeIf(
            [](const QString& folder) { return !QFileInfo::exists(DatabaseFile::pathIn(folder)); });
        if (!former.isEmpty())
            DamagedDatabase::takeOverMarks(DatabaseFile::pathIn(former.last()), *m_database, m_box);
    }

    // False means damage only. Other SQLite errors are thrown on, so that a database that merely
    // cannot be opened now is not put aside and replaced.
    bool canBeRead() {
        // Closes the former connection first. The assignment below would close it only after the
        // new one was opened.
        m_database.reset();
        try {
            m_database = std::make_unique<DatabaseFile>(m_folder);
            // Rows need not be flushed. Those that a power cut destroys are made anew from the files.
            m_database->execute("PRAGMA synchronous=NORMAL");
            look(*m_database);
            return true;
        } catch (const SQLite::Exception& e) {
            if (DamagedDatabase::isDamage(e.getErrorCode())) return false;
            throw Error("The study database " + DatabaseFile::pathIn(m_folder) +
                        " cannot be opened: " + e.what());
        }
    }

    // Corrects a file that has no rows, since its study may have been corrected while the file got its place.
    void bringUpToDate(const QString& file, IDcmDataset& workspace) {
        const QString copy = file + ".corrected";
        if (!notes().Correct(file, copy, &workspace)) return;
        const TdcmHdrObj header(copy);
        const QString study = header.ReadTagValue(Tag::StudyInstanceUID),
                      place = m_box.imageFile(study, header.ReadTagValue(Tag::SeriesInstanceUID),
                                              header.ReadTagValue(Tag::SOPInstanceUID));
        // The order matters: the target study is noted, its folder made and the copy flushed
        // before the rename. Each step runs only if the one before succeeded, and the old file is
        // removed only after all of them.
        if (!m_received->Note(place, QFileInfo::exists(place)) ||
            !Rights::makeFolder(QFileInfo(place).path()) || !DurableFiles::flush(copy) ||
            !DurableFiles::rename(copy, place) || place == file)
            return;
        QFile::remove(file);
        // The file now belongs to a study that may have been settled already, so that study is put
        // at the end of the list for a later call of Settle.
        m_unsettled << study;
    }

    void settle(const QString& study, IDcmDataset& workspace) {
        const QString folder = m_box.studyFolder(study);
        if (folder.isEmpty()) return;
        const QStringList replaced = m_received->Replacements(study);
        const QSet<QString> files = filesIn(folder), known = filesOfRows(*m_database, m_box, study);
        // Equal sets are not enough when files were replaced, since new content keeps the same
        // path. A row without a file also makes the sets differ and leads to the renewal below.
        if (replaced.isEmpty() && files == known) return;
        for (const QString& file : files - known) try {
                bringUpToDate(file, workspace);
            } catch (const RefusedDocument&) {
                QFile::remove(file);  // the sender was not told that it is stored
            } catch (const std::exception& e) {
                TLogger::getInstance()->LogException(source, e, file);
                QFile::remove(file + ".corrected");
            }
        // Read only now, since the loop above may have changed, moved or removed files.
        QList<PlacedFile> objects = Regeneration::ReadStudy(m_box, study);
        // The first object of the list gives the study its texts. Replaced files have the newest content, so
        // they come first, unless they name another patient than the rest.
        const auto isReplaced = [&](const PlacedFile& object) { return replaced.contains(object.path); };
        const auto rest = std::find_if_not(objects.begin(), objects.end(), isReplaced);
        // The first file that was not replaced stands for the rest. Its patient is copied, because
        // the partition below moves the elements.
        const PatientIdentity patient = rest == objects.end() ? PatientIdentity() : rest->study.Patient();
        // Example: A is old, B replaced with the same patient, C replaced with another patient.
        // The order becomes B, A, C, so B gives the texts and C cannot rename the study.
        std::stable_partition(objects.begin(), objects.end(), [&](const PlacedFile& object) {
            return isReplaced(object) && Compare(object.study.Patient(), patient) == PatientMatch::Same;
        });
        ObjectRows::renewStudy(*m_database, study, objects, m_box);
        m_notices.databaseChanged();
    }

    // Relies on studyOf having made exactly one series with one image. A known file that was sent
    // again gives no imageRegistered, but its sender is still announced.
    void finish(const PlacedFile& file, const EnteredRows& rows, const char16_t* callingAeTitle) {
        const TSeriesInfo& series = file.study.Series.first();
        const TImageInfo& image = series.Images.first();
        if (image.SopClassUID == PresentationStateFiles::sopClass)
            PresentationStateFiles::copyInto(m_box.studyFolder(file.study.StudyInstanceUID), file.path);
        if (rows.imageAdded || file.isReplacement)
            m_notices.imageRegistered(file.study.StudyInstanceUID, series.SerInstUID, image.SopInstUID);
        m_notices.imageReceived(QString::fromUtf16(callingAeTitle).trimmed());
    }

    QString m_folder;
    ImageBox m_box;
    // These own the texts whose pointers Open and UnnamedCharacterSet return.
    std::u16string m_problem, m_unnamedSet;
    QDateTime m_settingsTime;
    std::unique_ptr<ReceivedStudies> m_received;
    std::unique_ptr<DatabaseFile> m_database;
    // Studies still to be settled since the last Open; bringUpToDate may add more.
    QStringList m_unsettled;
    // m_hasUnsettled records that a study failed since the last Open, which the shrinking list
    // alone would not show.
    bool m_isDamaged = false, m_hasUnsettled = false;
    ViewerNotices m_notices;
};

}  // namespace

extern "C" __attribute__((visibility("default"))) StudyRegistry* studyRegistry() {
    // Made at the first call, which is also when the logger is directed to logToSystem.
    static Registry registry;
    return &registry;
}
