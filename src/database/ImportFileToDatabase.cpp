/*
 * Imports one file by placing it in the image box and then entering it in the archive, which is
 * opened on demand; only when both steps succeed does the caller get a path and, if asked for, the
 * list a notice.
 */
#include "database/ImportFileToDatabase.h"

#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"

namespace {

// Registers a file and returns its path in the image box; empty when that fails.
QString registerFile(const QString& file) {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    Archive& archive = Archive::Instance();
    if (!archive.IsOpen()) archive.Open();
    // Asked again because Open may have failed; nothing has been placed at this point.
    if (!archive.IsOpen()) return {};
    const std::optional<PlacedFile> placed =
        PlaceFile(file, {archive.Box().folder(), !info->GetCustomSettings()->NoTSConversionOnImport});
    // Enter returns the files that it refused, so an empty list means success.
    return placed && archive.Enter({*placed}).isEmpty() ? placed->path : QString();
}

}  // namespace

QString ImportFileToDatabase(const QString& File, bool Refresh) {
    TLogger* log = TLogger::getInstance();
    if (File.isEmpty()) {
        log->LogError("Filename is empty", "Database");
        return {};
    }
    const QString stored = registerFile(File);
    if (stored.isEmpty()) {
        log->LogError("Import of file " + File + " into database failed.", "Database");
        return {};
    }
    log->Log(LOG_BASIC, "Database", "Import of file " + File + " into database successful.");
    if (Refresh) emit Archive::Instance().Notices().allChanged();
    return stored;
}
