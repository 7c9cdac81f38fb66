/*
 * Lists, searches, copies, moves and deletes what lies in folders. Nearly all listing goes through
 * entriesOf, and isFolder decides where recursion may enter: a link to a folder is handled as an
 * entry of its own and not followed. Entries whose name begins with LocalDatabaseName are spared
 * by DeleteFilesInFolder and MoveFolderContents, but not by DeleteFolder. Copying, moving and
 * deleting go on after a failure and report it in the result, so false can mean that part of the
 * work is done.
 */
#include "core/FolderContents.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>
#include <algorithm>

#include "core/Error.h"
#include "core/Logger.h"

namespace {

// Leaving out "." and ".." is what keeps the recursive functions from entering the same folder
// again or climbing to its parent.
constexpr QDir::Filters everything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;

QString withSeparator(const QString& folder) {
    return folder.endsWith('/') ? folder : folder + '/';
}

QFileInfoList entriesOf(const QString& folder, const QString& mask, QDir::Filters filters = everything) {
    // "*.*" stands for everything here. As a pattern it would miss names without a dot, such as
    // "README".
    const QStringList masks =
        mask.isEmpty() || mask == "*.*" || mask == "*" ? QStringList() : QStringList(mask);
    return QDir(folder).entryInfoList(masks, filters, QDir::Name | QDir::IgnoreCase);
}

// A link to a folder counts as a file: it can be deleted, but nobody goes through it.
bool isFolder(const QFileInfo& entry) {
    return entry.isDir() && !entry.isSymLink();
}

bool isDatabase(const QFileInfo& entry) {
    // Compares only the beginning, so files and folders with a longer name count as well.
    return entry.fileName().startsWith(LocalDatabaseName);
}

bool pathExists(const QString& path) {
    // exists() follows a link and is false when its target is gone, so the link itself is asked
    // for too.
    const QFileInfo info(path);
    return info.exists() || info.isSymLink();
}

void allowChanges(const QString& path) {
    QFile::setPermissions(path,
                          QFile::permissions(path) | QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

// Removes an entry with all that lies in it, and goes on past what cannot be removed.
bool removePath(const QFileInfo& entry) {
    const QString path = entry.absoluteFilePath();
    if (!isFolder(entry)) return QFile::remove(path);
    // Without these rights the owner could neither list the folder nor remove entries from it.
    allowChanges(path);
    for (const QFileInfo& inside : entriesOf(path, "*")) removePath(inside);
    // rmdir removes only an empty folder. Anything left inside makes it fail, so the results of
    // the inner calls need not be collected.
    return QDir().rmdir(path);
}

bool sameContent(const QString& one, const QString& other) {
    QFile a(one), b(other);
    if (!a.open(QIODevice::ReadOnly) || !b.open(QIODevice::ReadOnly) || a.size() != b.size()) return false;
    while (!a.atEnd()) {
        if (a.read(1 << 20) != b.read(1 << 20)) return false;
    }
    return a.error() == QFileDevice::NoError && b.error() == QFileDevice::NoError;
}

bool copyEntry(const QFileInfo& source, const QString& target) {
    const QString path = source.absoluteFilePath();
    // Must come before the other cases, since isFolder is false for a link and the code below
    // would copy the file it points to. The old target goes first because QFile::link does not
    // overwrite.
    if (source.isSymLink()) {
        QFile::remove(target);
        return QFile::link(source.symLinkTarget(), target);
    }
    if (isFolder(source)) {
        bool complete = QDir().mkpath(target);
        for (const QFileInfo& inside : entriesOf(path, "*"))
            complete = copyEntry(inside, target + '/' + inside.fileName()) && complete;
        return complete;
    }
    // If source and target are the same file, removing the target would destroy the source.
    // QFile::copy does not overwrite, so the removal itself is needed.
    if (QFileInfo(target).canonicalFilePath() == source.canonicalFilePath()) return false;
    QFile::remove(target);
    return QFile::copy(path, target);
}

bool sameEntry(const QFileInfo& source, const QString& target) {
    if (source.isSymLink()) return QFileInfo(target).symLinkTarget() == source.symLinkTarget();
    if (!isFolder(source)) return sameContent(source.absoluteFilePath(), target);
    // Checks that everything in the source is in the target too. Additional entries in the target
    // do not count, and an empty source folder passes.
    const QFileInfoList inside = entriesOf(source.absoluteFilePath(), "*");
    return std::all_of(inside.begin(), inside.end(), [&](const QFileInfo& entry) {
        return sameEntry(entry, target + '/' + entry.fileName());
    });
}

bool moveEntry(const QFileInfo& source, const QString& target) {
    // An existing target is never merged or overwritten. The clean-up at the end relies on this:
    // whatever lies at the target by then was made by copyEntry.
    if (pathExists(target)) return false;
    if (QDir().rename(source.absoluteFilePath(), target)) return true;
    // Between file systems the source is copied, and deleted only when the copy has been read back.
    if (copyEntry(source, target) && sameEntry(source, target)) return removePath(source);
    // The copy failed or did not match, so its remains are dropped while the source is still
    // whole.
    removePath(QFileInfo(target));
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
    // mkpath also creates missing parents and succeeds when the folder is already there.
    if (QDir().mkpath(folder)) return true;
    TLogger::getInstance()->LogError("Creation of directory " + folder + " failed. " + qt_error_string());
    return false;
}

QString FindEntryIgnoringCase(const QString& folder, const QStringList& names) {
    const QDir dir(folder);
    // Most names are all in capitals or all in small letters. Trying these first avoids listing a large
    // folder.
    for (const QString& name : names)
        for (const QString& spelling : {name, name.toLower(), name.toUpper()})
            if (QFileInfo::exists(dir.filePath(spelling))) return dir.filePath(spelling);
    const QStringList entries =
        dir.entryList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
    // The order of `names` is the order of preference in both passes. For "DICOMDIR" the first
    // pass tries that and "dicomdir"; an entry "DicomDir" on a file system that tells case apart
    // is found only here.
    for (const QString& name : names)
        for (const QString& entry : entries)
            if (entry.compare(name, Qt::CaseInsensitive) == 0) return dir.filePath(entry);
    return {};
}

void FindFilesToList(const QString& folder, const QString& mask, QStringList& list) {
    // Folders that match the mask are listed as well. The paths begin with `folder` as it was
    // passed, so a relative one gives relative paths.
    for (const QFileInfo& entry : entriesOf(folder, mask)) list += withSeparator(folder) + entry.fileName();
}

void FindFoldersToList(const QString& folder, const QString& mask, QStringList& list) {
    for (const QFileInfo& entry : entriesOf(folder, mask)) {
        if (entry.isDir()) list += withSeparator(folder) + entry.fileName();
    }
}

void ScanSubFolder(const QString& folder, const QString& mask, QStringList& list) {
    if (!SafeDirectoryExists(folder)) {
        const Error missing("The folder " + folder + " does not exist");
        TLogger::getInstance()->LogException("ScanSubFolder", missing);
        return;
    }
    for (const QFileInfo& entry : entriesOf(folder, mask)) {
        // A link to a folder is left out here, and the loop below does not enter it either, so a
        // link that leads back up cannot cause endless recursion.
        if (!entry.isDir()) list += withSeparator(folder) + entry.fileName();
    }
    // Listed again without the mask, since a mask such as "*.dcm" would also filter out the
    // subfolders that hold matching files.
    for (const QFileInfo& entry : entriesOf(folder, "*")) {
        if (isFolder(entry)) ScanSubFolder(withSeparator(folder) + entry.fileName(), mask, list);
    }
}

void DeleteFilesByMask(const QString& folder, const QString& mask) {
    DeleteFilesInFolder(folder, mask, false);
}

void DeleteFilesInFolder(const QString& folder, const QString& mask, bool recursive) {
    // QDir takes an empty path for the current folder, whose files would then be deleted.
    if (folder.isEmpty()) return;
    for (const QFileInfo& entry : entriesOf(folder, mask)) {
        if (!isFolder(entry) && !isDatabase(entry)) QFile::remove(entry.absoluteFilePath());
    }
    if (!recursive) return;
    for (const QFileInfo& entry : entriesOf(folder, "*")) {
        // A folder with the database's name is skipped with everything in it.
        if (!isFolder(entry) || isDatabase(entry)) continue;
        DeleteFilesInFolder(entry.absoluteFilePath(), mask, true);
        // Succeeds only for an empty folder, so one that still holds files outside the mask or a
        // database stays.
        QDir().rmdir(entry.absoluteFilePath());
    }
}

bool DeleteFolder(const QString& folder, const QString& within) {
    // cleanPath takes off a trailing slash, without which fileName() would be empty, and resolves
    // "..".
    const QFileInfo entry(QDir::cleanPath(QFileInfo(folder).absoluteFilePath()));
    if (folder.trimmed().isEmpty() || !entry.isDir()) return false;

    // Compares real paths. A link counts as an entry of the folder that holds it.
    const QString place = withSeparator(QFileInfo(entry.path()).canonicalFilePath()) + entry.fileName();
    // Empty when `within` is empty or does not exist, and then the deletion is refused.
    const QString area = within.isEmpty() ? QString() : QFileInfo(within).canonicalFilePath();
    const QString home = withSeparator(QFileInfo(QDir::homePath()).canonicalFilePath());
    // The separator at the end of the area matters: "/database/x" begins with "/data" but not with
    // "/data/". The area itself does not pass, only what lies below it.
    const bool isBelow =
        !area.isEmpty() && !entry.fileName().isEmpty() && place.startsWith(withSeparator(area));
    // Also refuses the home folder and each folder above it: with the home "/home/u/", both
    // "/home/u" and "/home" are turned down.
    if (!isBelow || home.startsWith(place + '/')) {
        TLogger::getInstance()->LogError(
            "Refused to delete " + folder + ", which does not belong to " + within, "DeleteFolder");
        return false;
    }
    // If the entry is a link, only the link goes and the folder behind it stays.
    return removePath(entry);
}

bool MoveFolderContents(const QString& source, const QString& target) {
    bool complete = true;
    for (const QFileInfo& entry : entriesOf(source, "*")) {
        // Skipped entries stay in the source and do not make the result false.
        if (entry.fileName().startsWith('.') || isDatabase(entry)) continue;
        // The call stands before `&& complete`, so the remaining entries are still moved after one
        // has failed.
        complete = moveEntry(entry, withSeparator(target) + entry.fileName()) && complete;
    }
    return complete;
}

bool ShellCopyFiles(const QStringList& sources, const QString& target) {
    // A single source with a target that is no folder yet takes the target as its new name:
    // "a/scan" copied to "b/new" becomes "b/new". If "b/new" is already a folder, or there are
    // several sources, the copy goes inside, as "b/new/scan".
    const bool asNewName = sources.size() == 1 && !SafeDirectoryExists(target);
    bool complete = !sources.isEmpty() && (asNewName || QDir().mkpath(target));
    for (const QString& source : sources) {
        // Without cleanPath a source that ends in a slash would have an empty file name.
        const QFileInfo entry(QDir::cleanPath(source));
        const QString copy = asNewName ? QDir::cleanPath(target) : withSeparator(target) + entry.fileName();
        complete = pathExists(entry.filePath()) && copyEntry(entry, copy) && complete;
    }
    return complete;
}

bool DeleteToRecycleBin(const QString& path) {
    if (path.isEmpty() || !pathExists(path)) return false;
    // Without the user's data folder Qt would take the current folder for the recycle bin.
    if (!QDir().mkpath(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation))) return false;
    return QFile::moveToTrash(path);
}
