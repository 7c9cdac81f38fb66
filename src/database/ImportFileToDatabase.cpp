#include "database/ImportFileToDatabase.h"

#include "core/Config.h"
#include "core/Logger.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"

namespace {

// Empty when it could not be registered.
QString registerFile(const QString& file) {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const TServerSettings* server = info->GetServerSettings();
    if (server->DatabaseDir == "direct") return {};
    TSQLiteAdapter database;
    database.SetIBDirectory(server->ImageBoxDir);
    database.SetDBDirectory(server->DatabaseDir);
    database.Filename = file;
    database.DecompressImage = !info->GetCustomSettings()->NoTSConversionOnImport;
    return database.RegisterImage() ? database.FilenameInDatabase() : QString();
}

}  // namespace

QString ImportFileToDatabase(const QString& File, bool Refresh) {
    TLogger* log = TLogger::getInstance();
    if (File.isEmpty()) {
        log->LogError("Filename is empty", "Database");
        return {};
    }
    QString stored;
    try {
        stored = registerFile(File);
    } catch (const std::exception& e) {
        log->LogException("Database", e, File);
    }
    if (stored.isEmpty()) {
        log->LogError("Import of file " + File + " into database failed.", "Database");
        return {};
    }
    log->Log(LOG_BASIC, "Database", "Import of file " + File + " into database successful.");
    if (Refresh) emit TSQLiteConnection::GetInstance()->Notices()->allChanged();
    return stored;
}
