/*
 * Passes registration, deletion and flag changes on to the one shared TSQLiteConnection and adds
 * what callers need around it: logging, a second attempt on a full disc, and results instead of
 * exceptions for deletions and flags. The connection owns the rows and the cache, while an adapter
 * keeps its own folder names and the path of its last placed file. A folder must be set before
 * images are registered, as RegisterImage places files in FImageBoxDir. Opening a database can
 * throw, so callers of the constructor and of SetDBDirectory have to expect that.
 */
#include "database/SQLiteAdapter.h"

#include <QDir>

#include "core/Error.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/DiscReserve.h"
#include "database/PresentationStateFiles.h"
#include "database/Registration.h"
#include "database/SQLiteConnection.h"

// Folders, registration, deleting and flags. The current study, series and image: CurrentSelection.cpp;
// finding and small questions: StudyFinds.cpp.

namespace {

TLogger* logger() {
    return TLogger::getInstance();
}

// Opens the database. On a full disc the reserve is deleted to make room.
void openDatabase(TSQLiteConnection& connection, const QString& folder) {
    const DiscReserve reserve(folder);
    const auto open = [&] {
        connection.InitializeConnection(folder);
        connection.InitializeDB();
    };
    try {
        open();
    } catch (const std::exception&) {
        // Other errors than a full disc go on to the caller. There is one more attempt only, and
        // its exception is not caught here.
        if (!reserve.releaseOnFullDisc()) throw;
        open();
    }
    // Comes last, so that the reserve does not take the space that the opening itself needs.
    reserve.keep();
}

// Runs a deletion and logs its outcome. On a full disc it takes the reserve to make room.
bool runDeletion(const QString& databaseFolder, const QString& level, const QString& uid,
                 const std::function<TDeletion()>& deletion) {
    // An exception counts as FilesStay, so a database that could not write gets the same second
    // attempt and the same log entry as a file that could not be moved.
    const auto run = [&] {
        try {
            return deletion();
        } catch (const std::exception& e) {
            logger()->LogException("Delete" + level, e);
            return TDeletion::FilesStay;
        }
    };
    TDeletion outcome = run();
    if (outcome == TDeletion::FilesStay && DiscReserve(databaseFolder).releaseOnFullDisc()) outcome = run();
    if (outcome == TDeletion::FilesStay)
        logger()->LogError(
            QStringLiteral("%1 with UID %2 could not be deleted%3 from database. Reason: Some files are "
                           "in use by other applications.")
                .arg(level, uid, level == "Image" ? "" : " completely"));
    if (outcome == TDeletion::Done)
        logger()->Log(QStringLiteral("%1 with UID %2 was deleted from database.").arg(level, uid));
    // TDeletion::Unknown, where no row matched, also gives false, but without a second attempt or
    // a log entry from here.
    return outcome == TDeletion::Done;
}

void logFlag(TSQLiteAdapter& database, const QString& study, const char* what) {
    // The level is asked first, since StudyToLogString may have to read the study and its series
    // from the database.
    if (logger()->Accepts(LOG_DEBUG))
        logger()->Log(database.StudyToLogString(study) + ": Study " + study + what);
}

}  // namespace

TSQLiteAdapter::TSQLiteAdapter(const QString& DBPath, const QString& IBPath, bool Server)
    : FSQLiteConnection(*TSQLiteConnection::GetInstance()) {
    // The image box comes before the database, so that InitializeDB already knows it when it
    // settles what killed programs have left.
    if (!IBPath.isEmpty()) SetIBDirectory(IBPath);
    if (DBPath.isEmpty()) return;
    // Without InitializeDB the cache stays empty and the connection is not bound to a thread.
    if (Server)
        FSQLiteConnection.InitializeConnection(DBPath);
    else
        SetDBDirectory(DBPath);
    FDatabaseDir = FSQLiteConnection.DatabaseDir();
}

TSQLiteAdapter::~TSQLiteAdapter() = default;

void TSQLiteAdapter::SetDBDirectory(const QString& Value) {
    if (Value.isEmpty() || Value == "direct") throw Error("No folder for the study database is set.");
    // "/data/db" and "/data/db/" both become "/data/db/", so the connection recognizes a folder
    // that is open already.
    const QString folder = QDir::cleanPath(Value) + '/';
    CreateDirectoryLogged(folder);
    openDatabase(FSQLiteConnection, folder);
    // Set only after success: when opening throws, the adapter keeps its former folder name.
    FDatabaseDir = folder;
}

void TSQLiteAdapter::SetIBDirectory(const QString& Value) {
    FSQLiteConnection.SetImageBoxDir(Value);
    FImageBoxDir = FSQLiteConnection.ImageBoxDir();
}

bool TSQLiteAdapter::RegisterImage() {
    // The two steps of registration. When the rows cannot be entered, EnterRows takes the placed
    // file back, so there is nothing to clean up here.
    const std::optional<PlacedFile> placed = PlaceFile(Filename, {FImageBoxDir, DecompressImage});
    if (!placed) return false;
    FOutFn = placed->path;
    return bool(EnterRows(*placed));
}

bool TSQLiteAdapter::HandlePresentationStates(const QString& Filename, const QString& ImageBoxDir,
                                              const QString&) {
    return PresentationStateFiles::copyInto(ImageBoxDir, Filename);
}

void TSQLiteAdapter::LegacyImportStudy(const TStudyInfo& StudyInfo) {
    FSQLiteConnection.InsertStudy(StudyInfo);
}

void TSQLiteAdapter::UpdateStudyModalities(const QString& StudyInstanceUID) {
    // RefreshStudy renews modalities and institution names together, so this method and the next
    // do the same work.
    FSQLiteConnection.RefreshStudy(StudyInstanceUID);
}

void TSQLiteAdapter::UpdateStudyInstitutionNames(const QString& StudyInstanceUID) {
    FSQLiteConnection.RefreshStudy(StudyInstanceUID);
}

void TSQLiteAdapter::UpdateStudyFileCount(const QString& StudyInstanceUID) {
    // Counts at once, whereas RefreshStudy only clears the number. A study that is not in the
    // cache is left alone.
    if (const auto study = FSQLiteConnection.ORMCache().KVListStudy.value(StudyInstanceUID))
        study->NumberOfFiles = FSQLiteConnection.GetFileCountStudy(StudyInstanceUID);
}

void TSQLiteAdapter::UpdateSeriesFileCount(const QString& SeriesInstanceUID) {
    FSQLiteConnection.RefreshSeries(SeriesInstanceUID);
}

bool TSQLiteAdapter::DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                                 const QString& SOPInstanceUID) {
    return runDeletion(FDatabaseDir, "Image", SOPInstanceUID, [&] {
        return FSQLiteConnection.DeleteImage(StudyInstanceUID, SeriesInstanceUID, SOPInstanceUID);
    });
}

bool TSQLiteAdapter::DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) {
    return runDeletion(FDatabaseDir, "Series", SeriesInstanceUID,
                       [&] { return FSQLiteConnection.DeleteSeries(StudyInstanceUID, SeriesInstanceUID); });
}

bool TSQLiteAdapter::DeleteStudy(const QString& StudyInstanceUID) {
    return runDeletion(FDatabaseDir, "Study", StudyInstanceUID,
                       [&] { return FSQLiteConnection.DeleteStudy(StudyInstanceUID); });
}

QString TSQLiteAdapter::StudyToLogString(const QString& SUID) {
    const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(SUID);
    if (!study) return {};
    // The body parts come from the series, which the cache may not have yet.
    if (study->Series.isEmpty()) FSQLiteConnection.LoadSeriesFromDB(SUID);
    QStringList bodyParts;
    for (const TSeries* series : std::as_const(study->Series))
        if (!series->body_part.isEmpty()) bodyParts.append(series->body_part);
    // Patient 4711 with accession number A12, modality CT and the series HEAD and CHEST gives
    // "4711;A12;CT;HEAD,CHEST". Two series of the same body part name it twice.
    return QStringList{study->Row->patient_id, study->Row->accession_number, study->Modalities,
                       bodyParts.join(',')}
        .join(';');
}

void TSQLiteAdapter::UpdateLockFlag(const QString& SUID, bool LockStudy) {
    // A failure is only logged, so the caller does not learn that the flag has stayed as it was.
    try {
        logFlag(*this, SUID, LockStudy ? " locked." : " unlocked.");
        FSQLiteConnection.UpdateLockFlag(SUID, LockStudy);
    } catch (const std::exception& e) {
        logger()->LogException("UpdateLockFlag", e);
    }
}

void TSQLiteAdapter::UpdateReadFlag(const QString& SUID, bool MarkAsRead) {
    try {
        logFlag(*this, SUID, MarkAsRead ? " marked as read" : " marked as NOT read");
        FSQLiteConnection.UpdateReadFlag(SUID, MarkAsRead);
    } catch (const std::exception& e) {
        logger()->LogException("UpdateReadFlag", e);
    }
}

void TSQLiteAdapter::ManageStudyOverflow(unsigned NumberOfDays, const std::function<void(int)>& OnProgressMax,
                                         const std::function<void()>& OnProgressUpdate,
                                         const std::function<bool(const QString&)>& mayDelete) {
    const QString source = "Imagebox overflow";
    logger()->Log(LOG_BASIC, source, "Starting database overflow management.");
    const QStringList studies = FSQLiteConnection.GetStudiesForOverflowManagement(int(NumberOfDays));
    // At least 1, so that a progress bar gets a usable range even when there is nothing to delete.
    if (OnProgressMax) OnProgressMax(int(qMax(1, studies.size())));
    for (const QString& study : studies) {
        if (!mayDelete || mayDelete(study)) {
            // Logged before the deletion, because StudyToLogString needs the rows. If the deletion
            // then fails, runDeletion adds an error entry.
            logger()->Log(LOG_BASIC, source,
                          "Deleted, since it was received more than " + QString::number(NumberOfDays) +
                              " days ago: " + StudyToLogString(study) + ", study " + study);
            DeleteStudy(study);
        }
        // Also called for studies that are kept, so that the progress reaches its maximum.
        if (OnProgressUpdate) OnProgressUpdate();
    }
    logger()->Log(LOG_BASIC, source, "Database overflow management finished.");
}

QString TSQLiteAdapter::AllowNumbersOnlyAndPad(const QString& inputNr) {
    if (inputNr.isEmpty()) return {};
    // "AB-12 34" becomes "00000000001234" and then "0000001234"; "123456789012" is cut to
    // "3456789012". A text without digits gives ten zeros, but an empty one stays empty.
    QString digits = "0000000000";
    for (const QChar c : inputNr)
        if (c >= '0' && c <= '9') digits += c;
    return digits.right(10);
}

bool TSQLiteAdapter::EqualOrEmpty(const QString& Filter, const QString& FileIs) {
    return Filter.isEmpty() || Filter == FileIs;
}
