#include "database/SQLiteAdapter.h"

#include <QDir>

#include "core/Error.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/PresentationStateFiles.h"
#include "database/Registration.h"
#include "database/SQLiteConnection.h"

// Folders, registration, deleting and flags. The current study, series and image: CurrentSelection.cpp;
// finding and small questions: StudyFinds.cpp.

namespace {

TLogger* logger() {
    return TLogger::getInstance();
}

/// The log line for what could not be deleted, and whether it was.
bool report(TDeletion outcome, const char* level, const QString& uid, const char* extent = "") {
    if (outcome == TDeletion::FilesStay)
        logger()->LogError(
            QStringLiteral("%1 with UID %2 could not be deleted%3 from database. Reason: Some files are "
                           "in use by other applications.")
                .arg(level, uid, extent));
    if (outcome == TDeletion::Done)
        logger()->Log(QStringLiteral("%1 with UID %2 was deleted from database.").arg(level, uid));
    return outcome == TDeletion::Done;
}

}  // namespace

TSQLiteAdapter::TSQLiteAdapter(const QString& DBPath, const QString& IBPath, bool Server)
    : FSQLiteConnection(*TSQLiteConnection::GetInstance()) {
    if (!IBPath.isEmpty()) SetIBDirectory(IBPath);
    if (DBPath.isEmpty()) return;
    FSQLiteConnection.InitializeConnection(DBPath);
    if (!Server) FSQLiteConnection.InitializeDB();
    FDatabaseDir = DBPath;
}

TSQLiteAdapter::~TSQLiteAdapter() = default;

void TSQLiteAdapter::SetDBDirectory(const QString& Value) {
    if (Value.isEmpty() || Value == "direct") throw Error("No folder for the study database is set.");
    const QString folder = QDir::cleanPath(Value) + '/';
    CreateDirectoryLogged(folder);
    FSQLiteConnection.InitializeConnection(folder);
    FSQLiteConnection.InitializeDB();
    FDatabaseDir = folder;
}

void TSQLiteAdapter::SetIBDirectory(const QString& Value) {
    FSQLiteConnection.SetImageBoxDir(Value);
    FImageBoxDir = FSQLiteConnection.ImageBoxDir();
}

bool TSQLiteAdapter::RegisterImage() {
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
    if (const auto study = FSQLiteConnection.ORMCache().KVListStudy.value(StudyInstanceUID))
        study->Modalities = FSQLiteConnection.GetModalities(StudyInstanceUID);
}

void TSQLiteAdapter::UpdateStudyInstitutionNames(const QString& StudyInstanceUID) {
    if (const auto study = FSQLiteConnection.ORMCache().KVListStudy.value(StudyInstanceUID))
        study->InstitutionNames = FSQLiteConnection.GetInstitutionNames(StudyInstanceUID);
}

void TSQLiteAdapter::UpdateStudyFileCount(const QString& StudyInstanceUID) {
    if (const auto study = FSQLiteConnection.ORMCache().KVListStudy.value(StudyInstanceUID))
        study->NumberOfFiles = FSQLiteConnection.GetFileCountStudy(StudyInstanceUID);
}

void TSQLiteAdapter::UpdateSeriesFileCount(const QString& SeriesInstanceUID) {
    FSQLiteConnection.RefreshSeries(SeriesInstanceUID);
}

bool TSQLiteAdapter::DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                                 const QString& SOPInstanceUID) {
    try {
        return report(FSQLiteConnection.DeleteImage(StudyInstanceUID, SeriesInstanceUID, SOPInstanceUID),
                      "Image", SOPInstanceUID);
    } catch (const std::exception& e) {
        logger()->LogException("DeleteImage", e);
        return false;
    }
}

bool TSQLiteAdapter::DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) {
    try {
        return report(FSQLiteConnection.DeleteSeries(StudyInstanceUID, SeriesInstanceUID), "Series",
                      SeriesInstanceUID, " completely");
    } catch (const std::exception& e) {
        logger()->LogException("DeleteSeries", e);
        return false;
    }
}

bool TSQLiteAdapter::DeleteStudy(const QString& StudyInstanceUID) {
    try {
        return report(FSQLiteConnection.DeleteStudy(StudyInstanceUID), "Study", StudyInstanceUID,
                      " completely");
    } catch (const std::exception& e) {
        logger()->LogException("DeleteStudy", e);
        return false;
    }
}

QString TSQLiteAdapter::StudyToLogString(const QString& SUID) {
    const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(SUID);
    if (!study) return {};
    if (study->Series.isEmpty()) FSQLiteConnection.LoadSeriesFromDB(SUID);
    QStringList bodyParts;
    for (const TSeries* series : std::as_const(study->Series))
        if (!series->body_part.isEmpty()) bodyParts.append(series->body_part);
    const QString patient = study->Patient ? study->Patient->patient_id : QString();
    return QStringList{patient, study->accession_number, study->Modalities, bodyParts.join(',')}.join(';');
}

void TSQLiteAdapter::UpdateLockFlag(const QString& SUID, bool LockStudy) {
    try {
        logger()->Log(StudyToLogString(SUID) + ": Study " + SUID + (LockStudy ? " locked." : " unlocked."));
        FSQLiteConnection.UpdateLockFlag(SUID, LockStudy);
    } catch (const std::exception& e) {
        logger()->LogException("UpdateLockFlag", e);
    }
}

void TSQLiteAdapter::UpdateReadFlag(const QString& SUID, bool MarkAsRead) {
    try {
        logger()->Log(StudyToLogString(SUID) + ": Study " + SUID +
                      (MarkAsRead ? " marked as read" : " marked as NOT read"));
        FSQLiteConnection.UpdateReadFlag(SUID, MarkAsRead);
    } catch (const std::exception& e) {
        logger()->LogException("UpdateReadFlag", e);
    }
}

void TSQLiteAdapter::ManageStudyOverflow(unsigned NumberOfDays, const std::function<void(int)>& OnProgressMax,
                                         const std::function<void()>& OnProgressUpdate) {
    const QString source = "Imagebox overflow";
    logger()->Log(LOG_BASIC, source, "Starting database overflow management.");
    const QStringList studies = FSQLiteConnection.GetStudiesForOverflowManagement(int(NumberOfDays));
    if (OnProgressMax) OnProgressMax(int(qMax(1, studies.size())));
    for (const QString& study : studies) {
        logger()->Log("Study " + study + " is due for removal.");
        DeleteStudy(study);
        if (OnProgressUpdate) OnProgressUpdate();
    }
    logger()->Log(LOG_BASIC, source, "Database overflow management finished.");
}

QString TSQLiteAdapter::AllowNumbersOnlyAndPad(const QString& inputNr) {
    if (inputNr.isEmpty()) return {};
    QString digits = "0000000000";
    for (const QChar c : inputNr)
        if (c >= '0' && c <= '9') digits += c;
    return digits.right(10);
}

bool TSQLiteAdapter::EqualOrEmpty(const QString& Filter, const QString& FileIs) {
    return Filter.isEmpty() || Filter == FileIs;
}
