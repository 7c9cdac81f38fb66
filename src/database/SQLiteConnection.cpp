/*
 * Keeps the study database, the files of the image box and the cache of rows in step. Changes go
 * to the database first, and the cache and the signals of FNotices follow once the rows are
 * written, so a failed write leaves both as they were. Deletions move files aside within the
 * transaction and erase them after the commit. InitializeConnection opens the file, and
 * InitializeDB then fills the cache and binds the connection to the calling thread; without the
 * second step only rows are written. Once both the cache and the image box are there,
 * SettleLeftovers completes or reverts the work of killed programs.
 */
#include "database/SQLiteConnection.h"

#include <QDir>
#include <QFile>

#include "core/Error.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/CacheLoader.h"
#include "database/Correction.h"
#include "database/CorrectionNotes.h"
#include "database/DatabaseFile.h"
#include "database/DeletedFiles.h"
#include "database/DiscReserve.h"
#include "database/ObjectRows.h"
#include "database/PresentationStateFiles.h"
#include "database/Regeneration.h"
#include "database/ResentFiles.h"
#include "database/StudyReading.h"
#include "database/UnfinishedFiles.h"
#include "dicom/Uids.h"
#include "platform/InstanceLock.h"

namespace {

// A deletion on a full disc uses up the reserve, so it is made anew from the space that the deletion frees.
std::function<void()> reserveOf(const QString& databaseFolder) {
    // The folder is captured by value, so the function does not depend on the caller's string.
    return [databaseFolder] { DiscReserve(databaseFolder).keep(); };
}

}  // namespace

TSQLiteConnection::TSQLiteConnection() = default;
TSQLiteConnection::~TSQLiteConnection() = default;

void TSQLiteConnection::Finalize() {
    FORMCache.ClearKVLists();
    // From here on File() throws. A later InitializeConnection opens the file anew even for the
    // same folder, as it also looks at FFile.
    FFile.reset();
}

void TSQLiteConnection::InitializeConnection(const QString& DatabaseDir) {
    if (DatabaseDir.isEmpty() || DatabaseDir == "direct")
        throw Error("No folder for the study database is set.");
    const QString folder = QDir::cleanPath(DatabaseDir) + '/';
    if (FFile && folder == FDatabaseDir) return;
    // The old state goes before the new file is opened. If that fails, the connection is closed
    // and not half switched; FDatabaseDir still has the old name then, which is why the test above
    // asks for FFile too.
    FFile.reset();
    FInitialized = false;
    // No thread owns the connection until InitializeDB is called, and File() accepts any thread
    // until then.
    FOwnerThread = {};
    try {
        FFile = std::make_unique<DatabaseFile>(folder);
    } catch (const SQLite::Exception& e) {
        throw Error("The study database " + DatabaseFile::pathIn(folder) + " cannot be opened: " + e.what());
    }
    FDatabaseDir = folder;
}

void TSQLiteConnection::InitializeDB() {
    if (FInitialized) return;
    // A negative size is in KiB for SQLite, so this allows 64 MiB of pages.
    File().execute("PRAGMA cache_size=-65536");
    FORMCache.ClearKVLists();
    // Set before the rows are loaded: from now on File() refuses calls from other threads.
    FOwnerThread = std::this_thread::get_id();
    LoadModelFromDB();
    TLogger::getInstance()->Log(LOG_BASIC, "SQLite-DB has been initialized.");
    // Must stand between loading and settling. Before it TellOfOthers sends no signals for the
    // first load, and without it SettleLeftovers would return at once.
    FInitialized = true;
    // A program reads all rows after it has opened the database. Only changes by SettleLeftovers have to be
    // reported.
    const quint64 before = FOwnChanges;
    SettleLeftovers();
    if (FOwnChanges != before) emit FNotices.allChanged();
    ++FOwnChanges;
}

void TSQLiteConnection::SetImageBoxDir(const QString& Path) {
    const ImageBox box(Path);
    if (box.folder() == FImageBox.folder()) return;
    FImageBox = box;
    // InitializeDB and SetImageBoxDir may come in either order. The first of them finds the other
    // part missing and settles nothing, the second does the work.
    SettleLeftovers();
}

// Finishes or undoes what killed programs have left half done.
void TSQLiteConnection::SettleLeftovers() {
    if (!FInitialized || FImageBox.folder().isEmpty()) return;
    // Asked first, so that a usual start needs no transaction. The transaction is not committed,
    // as the rows are only read here.
    if (DeletedFiles::anyIn(FImageBox)) {
        Change change(File());
        DeletedFiles::settle(FImageBox, [this](const QString& study, const QString& sop) {
            // Tells whether the rows are still there, that is, whether the deletion was never
            // committed. For a whole study, without an image UID, the study's row alone decides;
            // otherwise the image must exist as well.
            Query query(File(),
                        "SELECT 1 FROM study WHERE study_iuid = ?1 AND (?2 = '' OR EXISTS "
                        "(SELECT 1 FROM image WHERE sop_iuid = ?2))");
            query << study << sop;
            return query.next();
        });
    }
    // Studies that were being sent again come back, unless another user's viewer is sending them just now.
    InstanceLock resending(ResentFiles::lockName);
    // The lock is tried only when there is something to bring back. If another program holds it,
    // the folders stay aside until a later start.
    if (const QStringList studies = ResentFiles::studiesIn(FImageBox); !studies.isEmpty() && resending.lock())
        for (const QString& study : studies) {
            // Files first, then rows: PutAside has deleted the series and image rows, and
            // RenewStudy gets what ReadStudy finds in the folder.
            ResentFiles::settle(FImageBox, study);
            RenewStudy(study, Regeneration::ReadStudy(FImageBox, study));
        }
    DeleteFolder(FImageBox.folder() + ".corrected", FImageBox.folder());  // of earlier versions
    FinishCorrections();
    for (const QString& file : UnfinishedFiles::find(FImageBox)) {
        // The study may have been corrected since, so the file is placed again.
        QString problem;
        // The second option is `decompress`: the file keeps the form in which it was stored.
        std::optional<PlacedFile> placed = PlaceFile(file, {FImageBox.folder(), false}, &problem);
        if (!placed) {
            // Without a problem text the file itself is unfit, and another attempt would end the
            // same way, so its mark goes. With one, as on a full disc, the mark stays for the next
            // start.
            if (problem.isEmpty()) UnfinishedFiles::unmark(file);
            continue;
        }
        {
            // An image that has a row already may have other content now, so its rows have to
            // change. The block ends the query before EnterRows writes.
            Query row(File(), "SELECT 1 FROM image WHERE sop_iuid = ?");
            row << placed->study.Series.first().Images.first().SopInstUID;
            placed->isReplacement = row.next();
        }
        ::EnterRows(*placed);
        // The mark goes after the rows have been entered. If the program is killed in between, the
        // next start finds the file again.
        UnfinishedFiles::unmark(file);
        ++FOwnChanges;
    }
}

void TSQLiteConnection::FinishCorrections() {
    InstanceLock correcting(Correction::lockName);
    // While another program holds the lock, its corrections are still running and must not be
    // resumed here.
    if (!correcting.lock()) return;
    for (const Correction& correction : Correction::Resume(FImageBox)) try {
            // This is the member function, which throws on failure, and not the free one, which
            // returns false. The catch below relies on that. Each correction has its own try, so
            // one that fails does not stop the others.
            ReplaceRows(correction.OriginalUids(),
                        Regeneration::Read(correction.Places(), FImageBox.folder()).objects);
            ::EnterRows(PlaceLate(correction, true));
            // Comes last, so that a correction counts as finished only after its rows and the late
            // files have been dealt with.
            correction.Finish();
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException("Modify", e);
            correction.Undo();
            ::EnterRows(PlaceLate(correction, false));
        }
}

// The way to the database for all methods here except the function that ChangesInDB returns. The
// thread is checked only once InitializeDB has named one.
DatabaseFile& TSQLiteConnection::File() const {
    if (!FFile) throw Error("The study database is not open.");
    if (FOwnerThread != std::thread::id() && FOwnerThread != std::this_thread::get_id())
        throw Error("The study database was called outside the thread that it belongs to.");
    return *FFile;
}

CacheLoader TSQLiteConnection::Loader() {
    return CacheLoader(File(), FORMCache);
}

qint64 TSQLiteConnection::DataVersion() {
    return File().dataVersion();
}

void TSQLiteConnection::Changed(const QString& studyUid) {
    // InitializeDB compares this counter before and after settling to learn whether anything was
    // changed.
    ++FOwnChanges;
    emit FNotices.changed(studyUid);
}

// Cache

void TSQLiteConnection::LoadModelFromDB() {
    CacheLoader loader = Loader();
    loader.loadModel();
    TellOfOthers(loader);
}

std::function<std::vector<StudyChange>()> TSQLiteConnection::ChangesInDB() const {
    // The function works with the folder and the study rows of this moment and opens a
    // DatabaseFile of its own. So it does not pass the thread check of File() and can run beside
    // the UI. Its result goes to TakeChanges on the owner's thread.
    return [folder = FDatabaseDir, known = FORMCache.StudyRows()] {
        // When a disc has been taken away, no empty database must be made in its place.
        if (!QFile::exists(DatabaseFile::pathIn(folder)))
            throw Error("The study database has gone: " + folder);
        DatabaseFile file(folder);
        return readChanges(file, known);
    };
}

void TSQLiteConnection::TakeChanges(const std::vector<StudyChange>& changes) {
    CacheLoader loader = Loader();
    loader.take(changes);
    TellOfOthers(loader);
}

void TSQLiteConnection::LoadStudyFromDB(const QString& StudyInstanceUID) {
    CacheLoader loader = Loader();
    loader.loadStudy(StudyInstanceUID);
    TellOfOthers(loader);
}

void TSQLiteConnection::LoadSeriesFromDB(const QString& StudyInstanceUID) {
    CacheLoader loader = Loader();
    loader.loadSeries(StudyInstanceUID);
    TellOfOthers(loader);
}

void TSQLiteConnection::TellOfOthers(const CacheLoader& loader) {
    // During the first load everything is new, and programs read all rows after opening anyway.
    if (!FInitialized) return;
    for (const QString& study : loader.changedStudies()) emit FNotices.changed(study);
}

void TSQLiteConnection::DoImageImport(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                                      const QString& SOPInstanceUID) {
    // A known series needs only the one image. For an unknown one the series of the study are
    // loaded, which brings the image along.
    if (FORMCache.KVListSeries.contains(SeriesInstanceUID))
        Loader().loadImage(SOPInstanceUID);
    else
        Loader().loadSeries(StudyInstanceUID);
    ++FOwnChanges;
}

void TSQLiteConnection::RefreshStudy(const QString& StudyInstanceUID) {
    // Works on the cache alone; a study that is not loaded needs no refresh.
    const std::shared_ptr<TStudy> study = FORMCache.KVListStudy.value(StudyInstanceUID);
    if (!study) return;
    study->Modalities = GetModalities(StudyInstanceUID);
    study->InstitutionNames = GetInstitutionNames(StudyInstanceUID);
    // Only cleared, not counted: the number of files stays empty until someone asks for it.
    study->NumberOfFiles.reset();
    study->Listed.reset();
}

void TSQLiteConnection::RefreshSeries(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = FORMCache.KVListSeries.value(SeriesInstanceUID);
    if (series) series->NumberOfFiles = GetFileCountSeries(SeriesInstanceUID);
}

std::shared_ptr<TStudy> TSQLiteConnection::GetStudyBySUID(const QString& StudyInstanceUID) {
    // A miss in the cache goes to the database, so a study that was entered elsewhere is found
    // too. Without an open database the result is null and no exception.
    if (const auto study = FORMCache.KVListStudy.value(StudyInstanceUID)) return study;
    // "666" is the UID of pictures that belong to no study.
    if (StudyInstanceUID.isEmpty() || StudyInstanceUID == "666" || !FFile) return nullptr;
    Loader().loadStudy(StudyInstanceUID);
    return FORMCache.KVListStudy.value(StudyInstanceUID);
}

std::shared_ptr<TSeries> TSQLiteConnection::GetSeriesBySeriesIUID(const QString& SeriesInstanceUID) const {
    // Looks in the cache only. Null can also mean that the study's series have not been loaded
    // yet, as GetStudyBySUID does not ask for them.
    return FORMCache.KVListSeries.value(SeriesInstanceUID);
}

std::shared_ptr<TImage> TSQLiteConnection::GetImageBySopIUID(const QString& SOPInstanceUID) const {
    return FORMCache.KVListImage.value(SOPInstanceUID);
}

// Writing

EnteredRows TSQLiteConnection::EnterRows(const TStudyInfo& study, const QString& path) {
    // Errors are logged and not thrown. All checks come before the first write, so a missing image
    // or an invalid UID changes no row.
    EnteredRows entered;
    try {
        if (study.Series.isEmpty() || study.Series.first().Images.isEmpty()) throw Error("No image: " + path);
        const TSeriesInfo& series = study.Series.first();
        for (const QString& uid :
             {study.StudyInstanceUID, series.SerInstUID, series.Images.first().SopInstUID})
            if (!IsValidUID(uid.trimmed())) throw Error("\"" + uid + "\" is no UID: " + path);
        entered = ObjectRows::enter(File(), study, path);
        // From here on the object counts as stored, even when the cache fails.
        if (entered) TakeIn(study, path);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("EnterRows", e);
    }
    return entered;
}

QList<EnteredRows> TSQLiteConnection::EnterRows(const QList<PlacedFile>& files) {
    // Entry i of the result belongs to file i. Unlike the version for one object, this one lets
    // exceptions through to the caller.
    const QList<EnteredRows> entered = ObjectRows::enter(File(), files);
    QSet<QString> changed;
    for (qsizetype i = 0; i < files.size(); ++i) {
        if (!entered[i]) continue;
        if (files[i].isReplacement) changed.insert(files[i].study.StudyInstanceUID);
        TakeIn(files[i].study, files[i].path);
    }
    // After the loop and from a set, so that a study with a hundred replaced images is read anew
    // once and not a hundred times.
    for (const QString& study : std::as_const(changed)) ReadAnew(study);
    return entered;
}

void TSQLiteConnection::TakeIn(const TStudyInfo& study, const QString& path) {
    const QString studyUid = study.StudyInstanceUID.trimmed();
    const TSeriesInfo& series = study.Series.first();
    const TImageInfo& image = series.Images.first();
    // Before the test for the cache, since programs that only write rows have to copy presentation
    // states too.
    CopyState(study, path);
    if (!FInitialized) return;
    DoImageImport(studyUid, series.SerInstUID.trimmed(), image.SopInstUID.trimmed());
    // A new image takes the mark "read" off its study.
    if (const auto known = FORMCache.KVListStudy.value(studyUid); known && known->Row->read)
        LoadStudyFromDB(studyUid);
    RefreshStudy(studyUid);
    RefreshSeries(series.SerInstUID.trimmed());
    Changed(studyUid);
}

void TSQLiteConnection::RenewStudy(const QString& StudyInstanceUID, const QList<PlacedFile>& objects) {
    ObjectRows::renewStudy(File(), StudyInstanceUID, objects, FImageBox);
    // The series leave the cache and are read again, since renewed rows can differ in any text.
    ReadAnew(StudyInstanceUID);
}

void TSQLiteConnection::ReplaceRows(const QStringList& sopUids, const QList<PlacedFile>& objects) {
    // Throws before files or cache are touched. The result names the studies to read anew, which
    // need not be those of the new objects alone.
    const QStringList studies = ObjectRows::replace(File(), sopUids, objects);
    for (const PlacedFile& object : objects) CopyState(object.study, object.path);
    for (const QString& study : studies) ReadAnew(study);
}

// Reads a study anew with its series, as all its texts can have changed.
void TSQLiteConnection::ReadAnew(const QString& studyUid) {
    if (FInitialized) {
        if (const std::shared_ptr<TStudy> study = FORMCache.KVListStudy.value(studyUid))
            for (const QString& series : study->Series.keys()) FORMCache.RemoveSeries(series);
        Loader().loadStudy(studyUid);
        RefreshStudy(studyUid);
    }
    Changed(studyUid);
}

// Copies a presentation state into the study's folder, where the viewer looks for it.
void TSQLiteConnection::CopyState(const TStudyInfo& study, const QString& path) {
    if (study.Series.first().Images.first().SopClassUID.trimmed() == PresentationStateFiles::sopClass)
        PresentationStateFiles::copyInto(QDir::cleanPath(path + "/../..") + '/', path);
}

QString TSQLiteConnection::PutAside(const QString& StudyInstanceUID) {
    // Deletes the series and image rows but leaves the study's row, so the study stays in the list
    // while it is sent again. Images go first, because they are found through the series rows.
    Change change(File());
    (Query(File(),
           "DELETE FROM image WHERE series_iuid IN (SELECT series_iuid FROM series WHERE study_iuid = ?)")
     << StudyInstanceUID)
        .run();
    (Query(File(), "DELETE FROM series WHERE study_iuid = ?") << StudyInstanceUID).run();
    const QString folder = ResentFiles::take(FImageBox, StudyInstanceUID);
    // Leaves without a commit, so the rows stay, as the files have not moved either.
    if (folder.isEmpty()) return {};
    try {
        change.commit();
    } catch (const std::exception&) {
        // The rows have survived the failed commit, so their files must return to their places
        // before the error goes on.
        ResentFiles::settle(FImageBox, StudyInstanceUID);
        throw;
    }
    if (const std::shared_ptr<TStudy> study = FORMCache.KVListStudy.value(StudyInstanceUID))
        for (const QString& series : study->Series.keys()) FORMCache.RemoveSeries(series);
    Changed(StudyInstanceUID);
    return folder;
}

void TSQLiteConnection::InsertStudy(const TStudyInfo& study) {
    ObjectRows::enterStudy(File(), study);
    if (FInitialized) Loader().loadStudy(study.StudyInstanceUID.trimmed());
    Changed(study.StudyInstanceUID.trimmed());
}

int TSQLiteConnection::GetLocalPatientID(const QString& APatientID, const QString& APatientName) {
    return ObjectRows::findPatient(File(), APatientID, APatientName);
}

TDeletion TSQLiteConnection::DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                                         const QString& SOPInstanceUID) {
    // The same pattern serves images, series and studies: rows and files are taken within one
    // transaction, and each early return leaves it uncommitted. `files` is declared after `change`
    // and so destroyed before it, while the transaction is still open.
    Change change(File());
    DeletedFiles files(FImageBox);
    Query row(File(), "DELETE FROM image WHERE sop_iuid = ? AND series_iuid = ?");
    row << SOPInstanceUID << SeriesInstanceUID;
    // Both UIDs have to match. An image that is in another series counts as unknown, and nothing
    // is touched.
    if (row.run() == 0) return TDeletion::Unknown;
    const QString path = FImageBox.imageFile(StudyInstanceUID, SeriesInstanceUID, SOPInstanceUID);
    // A report can have an HTML page beside its file, which must not outlive it.
    if (!files.take(path) || !files.take(ImageBox::htmlPage(path))) return TDeletion::FilesStay;
    // Copies of presentation states lie in the study's folder and not beside the image, so they
    // are looked up separately.
    for (const QString& state : FImageBox.presentationStates(StudyInstanceUID))
        if (PresentationStateFiles::isCopyOf(state, SOPInstanceUID) && !files.take(state))
            return TDeletion::FilesStay;
    change.commit();
    // Not before the commit, since erased files could not come back if it failed.
    files.eraseAfterCommit(reserveOf(DatabaseDir()));
    File().forgetDeleted();
    // The cache follows last. The two refreshes then derive the counts and modalities from the
    // rows that are left.
    FORMCache.RemoveImage(SOPInstanceUID);
    RefreshSeries(SeriesInstanceUID);
    RefreshStudy(StudyInstanceUID);
    Changed(StudyInstanceUID);
    return TDeletion::Done;
}

TDeletion TSQLiteConnection::DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) {
    Change change(File());
    DeletedFiles files(FImageBox);
    QString modality;
    {
        // Read before the row is deleted; it also shows whether the series belongs to this study.
        // The block ends the query before anything is changed.
        Query series(File(), "SELECT modality FROM series WHERE series_iuid = ? AND study_iuid = ?");
        series << SeriesInstanceUID << StudyInstanceUID;
        if (!series.next()) return TDeletion::Unknown;
        series >> modality;
    }
    if (!files.take(FImageBox.seriesFolder(StudyInstanceUID, SeriesInstanceUID))) return TDeletion::FilesStay;
    // "PR" is the DICOM modality of presentation states. Their copies lie outside the series
    // folder, so taking that folder does not remove them.
    if (modality == "PR")
        for (const QString& state : FImageBox.presentationStates(StudyInstanceUID))
            if (PresentationStateFiles::isOfSeries(state, SeriesInstanceUID) && !files.take(state))
                return TDeletion::FilesStay;
    (Query(File(), "DELETE FROM image WHERE series_iuid = ?") << SeriesInstanceUID).run();
    (Query(File(), "DELETE FROM series WHERE series_iuid = ?") << SeriesInstanceUID).run();
    change.commit();
    files.eraseAfterCommit(reserveOf(DatabaseDir()));
    File().forgetDeleted();
    FORMCache.RemoveSeries(SeriesInstanceUID);
    RefreshStudy(StudyInstanceUID);
    Changed(StudyInstanceUID);
    return TDeletion::Done;
}

TDeletion TSQLiteConnection::DeleteStudy(const QString& StudyInstanceUID) {
    Change change(File());
    DeletedFiles files(FImageBox);
    // The patient is known only through the study's row, so the number is read before that row
    // goes.
    int patient = -1;
    {
        Query query(File(), "SELECT local_patient_id FROM study WHERE study_iuid = ?");
        query << StudyInstanceUID;
        if (query.next()) query >> patient;
    }
    (Query(File(),
           "DELETE FROM image WHERE series_iuid IN (SELECT series_iuid FROM series WHERE study_iuid = ?)")
     << StudyInstanceUID)
        .run();
    (Query(File(), "DELETE FROM series WHERE study_iuid = ?") << StudyInstanceUID).run();
    // Decides whether the study was known. If not, the deletions above are not committed either.
    if ((Query(File(), "DELETE FROM study WHERE study_iuid = ?") << StudyInstanceUID).run() == 0)
        return TDeletion::Unknown;
    (Query(File(), "DELETE FROM study_archive WHERE study_iuid = ?") << StudyInstanceUID).run();
    // Has to follow the deletion of the study, which would otherwise still count as one of the
    // patient's.
    ObjectRows::removePatientWithoutStudy(File(), patient);
    // Older databases can hold studies whose UID is not valid. These have no folder.
    if (IsValidUID(StudyInstanceUID) && !files.take(FImageBox.studyFolder(StudyInstanceUID)))
        return TDeletion::FilesStay;
    change.commit();
    files.eraseAfterCommit(reserveOf(DatabaseDir()));
    File().forgetDeleted();
    FORMCache.RemoveStudy(StudyInstanceUID);
    Changed(StudyInstanceUID);
    return TDeletion::Done;
}

void TSQLiteConnection::SetFlag(const char* update, const QString& study, bool value, bool StudyRow::*flag) {
    {
        // The statement must take the value first and the study second. The cache is changed after
        // the commit only, so an exception leaves the old flag in both places.
        Change change(File());
        (Query(File(), update) << value << study).run();
        change.commit();
    }
    if (const std::shared_ptr<TStudy> cached = GetStudyBySUID(study)) {
        // Rows are shared and constant, so a changed copy takes the place of the old one. Whoever
        // still holds the old row, such as a running comparison, sees no change in the middle of
        // its work.
        StudyRow row = *cached->Row;
        row.*flag = value;
        cached->Row = std::make_shared<const StudyRow>(std::move(row));
        FORMCache.Touch(cached.get());
    }
    Changed(study);
}

void TSQLiteConnection::UpdateLockFlag(const QString& SUID, bool LockStudy) {
    SetFlag("UPDATE study SET locked = ? WHERE study_iuid = ?", SUID, LockStudy, &StudyRow::locked);
}

void TSQLiteConnection::UpdateReadFlag(const QString& SUID, bool MarkAsRead) {
    SetFlag("UPDATE study SET read = ? WHERE study_iuid = ?", SUID, MarkAsRead, &StudyRow::read);
}

void TSQLiteConnection::SetArchiveOf(const QString& StudyInstanceUID, const QString& archive) {
    // Goes to the table alone: the cache is not changed and no signal is sent. ArchiveOf reads it
    // from there each time.
    Change change(File());
    (Query(File(), "INSERT OR REPLACE INTO study_archive VALUES (?, ?)") << StudyInstanceUID << archive)
        .run();
    change.commit();
}

QString TSQLiteConnection::ArchiveOf(const QString& StudyInstanceUID) {
    Query query(File(), "SELECT archive FROM study_archive WHERE study_iuid = ?");
    query << StudyInstanceUID;
    // Gives an empty text when the study has no entry.
    return query.texts().value(0);
}

void TSQLiteConnection::ClearSQLiteDB() {
    Change change(File());
    // From images up to patients, so that no row is left without the one it belongs to. The files
    // in the image box are not touched.
    File().execute(
        "DELETE FROM image; DELETE FROM series; DELETE FROM study; DELETE FROM patient; "
        "DELETE FROM study_archive");
    change.commit();
    FORMCache.ClearKVLists();
    ++FOwnChanges;
    // One signal for everything, instead of one for each study.
    emit FNotices.allChanged();
}
