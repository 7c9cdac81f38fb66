#include "core/FolderContents.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>
#include <algorithm>

#include "core/Error.h"
#include "core/Logger.h"
#include "platform/OutsideNames.h"

namespace {

constexpr QDir::Filters Everything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;

QString WithSeparator(const QString& folder) {
    return folder.endsWith('/') ? folder : folder + '/';
}

QFileInfoList Entries(const QString& folder, const QString& mask, QDir::Filters filters = Everything) {
    const QStringList masks =
        mask.isEmpty() || mask == "*.*" || mask == "*" ? QStringList() : QStringList(mask);
    return QDir(folder).entryInfoList(masks, filters, QDir::Name | QDir::IgnoreCase);
}

// A link to a folder counts as a file: it can be deleted, but nobody goes through it.
bool IsFolder(const QFileInfo& entry) {
    return entry.isDir() && !entry.isSymLink();
}

bool IsDatabase(const QFileInfo& entry) {
    return entry.fileName().startsWith(LocalDatabaseName);
}

bool Exists(const QString& path) {
    const QFileInfo info(path);
    return info.exists() || info.isSymLink();
}

void AllowChanges(const QString& path) {
    QFile::setPermissions(path,
                          QFile::permissions(path) | QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

// Removes an entry with all that lies in it, and goes on past what cannot be removed.
bool Remove(const QFileInfo& entry) {
    const QString path = entry.absoluteFilePath();
    if (!IsFolder(entry)) return QFile::remove(path);
    AllowChanges(path);
    for (const QFileInfo& inside : Entries(path, "*")) Remove(inside);
    return QDir().rmdir(path);
}

bool SameContent(const QString& one, const QString& other) {
    QFile a(one), b(other);
    if (!a.open(QIODevice::ReadOnly) || !b.open(QIODevice::ReadOnly) || a.size() != b.size()) return false;
    while (!a.atEnd()) {
        if (a.read(1 << 20) != b.read(1 << 20)) return false;
    }
    return a.error() == QFileDevice::NoError && b.error() == QFileDevice::NoError;
}

bool CopyEntry(const QFileInfo& source, const QString& target) {
    const QString path = source.absoluteFilePath();
    if (source.isSymLink()) {
        QFile::remove(target);
        return QFile::link(source.symLinkTarget(), target);
    }
    if (IsFolder(source)) {
        bool complete = QDir().mkpath(target);
        for (const QFileInfo& inside : Entries(path, "*"))
            complete = CopyEntry(inside, target + '/' + inside.fileName()) && complete;
        return complete;
    }
    if (QFileInfo(target).canonicalFilePath() == source.canonicalFilePath()) return false;
    QFile::remove(target);
    return QFile::copy(path, target);
}

bool SameEntry(const QFileInfo& source, const QString& target) {
    if (source.isSymLink()) return QFileInfo(target).symLinkTarget() == source.symLinkTarget();
    if (!IsFolder(source)) return SameContent(source.absoluteFilePath(), target);
    const QFileInfoList inside = Entries(source.absoluteFilePath(), "*");
    return std::all_of(inside.begin(), inside.end(), [&](const QFileInfo& entry) {
        return SameEntry(entry, target + '/' + entry.fileName());
    });
}

bool MoveEntry(const QFileInfo& source, const QString& target) {
    if (Exists(target)) return false;
    if (QDir().rename(source.absoluteFilePath(), target)) return true;
    // Another file system: the source goes only when its copy has been read back.
    if (CopyEntry(source, target) && SameEntry(source, target)) return Remove(source);
    Remove(QFileInfo(target));
    return false;
}

}  // namespace

bool SafeDirectoryExists(const QString& folder) {
    return !folder.isEmpty() && QFileInfo(folder).isDir();
}

bool CreateDirectoryLogged(const QString& folder) {
    if (folder.isEmpty()) {
        TLogger::getInstance()->LogError("No directory specified.");
        return false;
    }
    if (QDir().mkpath(folder)) return true;
    TLogger::getInstance()->LogError("Creation of directory " + folder + " failed. " + qt_error_string());
    return false;
}

QString FindEntryIgnoringCase(const QString& folder, const QStringList& names) {
    const QDir dir(folder);
    // All capitals or all small letters is the rule; looking for them spares the listing of a large folder.
    for (const QString& name : names)
        for (const QString& spelling : {name, name.toLower(), name.toUpper()})
            if (QFileInfo::exists(dir.filePath(spelling))) return dir.filePath(spelling);
    const QStringList entries =
        dir.entryList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
    for (const QString& name : names)
        for (const QString& entry : entries)
            if (entry.compare(name, Qt::CaseInsensitive) == 0) return dir.filePath(entry);
    return {};
}

void FindFilesToList(const QString& folder, const QString& mask, QStringList& list) {
    for (const QFileInfo& entry : Entries(folder, mask)) list += WithSeparator(folder) + entry.fileName();
}

void FindFoldersToList(const QString& folder, const QString& mask, QStringList& list) {
    for (const QFileInfo& entry : Entries(folder, mask)) {
        if (entry.isDir()) list += WithSeparator(folder) + entry.fileName();
    }
}

void ScanSubFolder(const QString& folder, const QString& mask, QStringList& list) {
    if (!SafeDirectoryExists(folder)) {
        const Error missing("The folder " + folder + " does not exist");
        TLogger::getInstance()->LogException("ScanSubFolder", missing);
        return;
    }
    for (const QFileInfo& entry : Entries(folder, mask)) {
        if (!entry.isDir()) list += WithSeparator(folder) + entry.fileName();
    }
    for (const QFileInfo& entry : Entries(folder, "*")) {
        if (IsFolder(entry)) ScanSubFolder(WithSeparator(folder) + entry.fileName(), mask, list);
    }
}

void DeleteFilesByMask(const QString& folder, const QString& mask) {
    DeleteFilesInFolder(folder, mask, false);
}

void DeleteFilesInFolder(const QString& folder, const QString& mask, bool recursive) {
    if (folder.isEmpty()) return;
    for (const QFileInfo& entry : Entries(folder, mask)) {
        if (!IsFolder(entry) && !IsDatabase(entry)) QFile::remove(entry.absoluteFilePath());
    }
    if (!recursive) return;
    for (const QFileInfo& entry : Entries(folder, "*")) {
        if (!IsFolder(entry) || IsDatabase(entry)) continue;
        DeleteFilesInFolder(entry.absoluteFilePath(), mask, true);
        QDir().rmdir(entry.absoluteFilePath());
    }
}

bool DeleteFolder(const QString& folder, const QString& within) {
    const QFileInfo entry(QDir::cleanPath(QFileInfo(folder).absoluteFilePath()));
    if (folder.trimmed().isEmpty() || !entry.isDir()) return false;

    // By its real place; a link is an entry of the folder in which it lies.
    const QString place = WithSeparator(QFileInfo(entry.path()).canonicalFilePath()) + entry.fileName();
    const QString area = within.isEmpty() ? QString() : QFileInfo(within).canonicalFilePath();
    const QString home = WithSeparator(QFileInfo(QDir::homePath()).canonicalFilePath());
    const bool isBelow =
        !area.isEmpty() && !entry.fileName().isEmpty() && place.startsWith(WithSeparator(area));
    if (!isBelow || home.startsWith(place + '/')) {
        TLogger::getInstance()->LogError(
            "Refused to delete " + folder + ", which does not belong to " + within, "DeleteFolder");
        return false;
    }
    return Remove(entry);
}

bool MoveFolderContents(const QString& source, const QString& target) {
    bool complete = true;
    for (const QFileInfo& entry : Entries(source, "*")) {
        if (entry.fileName().startsWith('.') || IsDatabase(entry)) continue;
        complete = MoveEntry(entry, WithSeparator(target) + entry.fileName()) && complete;
    }
    return complete;
}

bool ShellCopyFiles(const QStringList& sources, const QString& target) {
    const bool asNewName = sources.size() == 1 && !SafeDirectoryExists(target);
    bool complete = !sources.isEmpty() && (asNewName || QDir().mkpath(target));
    for (const QString& source : sources) {
        const QFileInfo entry(QDir::cleanPath(source));
        const QString copy = asNewName ? QDir::cleanPath(target) : WithSeparator(target) + entry.fileName();
        complete = Exists(entry.filePath()) && CopyEntry(entry, copy) && complete;
    }
    return complete;
}

bool DeleteToRecycleBin(const QString& path) {
    if (path.isEmpty() || !Exists(path)) return false;
    // Without the user's data folder Qt would take the current folder for the recycle bin.
    if (!QDir().mkpath(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation))) return false;
    return QFile::moveToTrash(path);
}
