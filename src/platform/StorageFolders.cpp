/*
 * Tells a folder whose disc is missing from one that is new, by comparing two records: a hidden
 * file in the folder itself and a list of folders kept with the server's configuration. mark()
 * writes both, forget() changes only the list, and isMissing() is true when the list has the
 * folder but the hidden file is not there. Paths are cleaned before they are compared, so "/a/b/"
 * and "/a/b" are one folder.
 */
#include "platform/StorageFolders.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "platform/Folders.h"
#include "platform/SharedFolder.h"

namespace {

constexpr char markName[] = ".tessaro-storage";

QString noteFile() {
    return Folders::server() + "folders";
}

QString cleaned(const QString& folder) {
    return QDir::cleanPath(folder);
}

bool note(const QStringList& folders) {
    SavedFile file(noteFile());
    return file.open(QFile::WriteOnly) && file.write(folders.join('\n').toUtf8()) >= 0 && file.commit();
}

}  // namespace

QStringList StorageFolders::noted() {
    QFile file(noteFile());
    if (!file.open(QFile::ReadOnly)) return {};
    return QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts);
}

bool StorageFolders::isMarked(const QString& folder) {
    return QFileInfo::exists(cleaned(folder) + '/' + markName);
}

bool StorageFolders::isMissing(const QString& folder) {
    return !isMarked(folder) && noted().contains(cleaned(folder));
}

QString StorageFolders::missingText(const QString& folder) {
    return "The folder " + cleaned(folder) +
           " is not the one that was used before. Is its disc or share connected? To begin with an empty "
           "folder, choose \"Start server\" in Steward.";
}

bool StorageFolders::mark(const QString& folder) {
    const QString path = cleaned(folder);
    // The file comes before the note: if noting fails, the folder does not look missing. Append
    // makes the file and keeps an existing one.
    if (!isMarked(path) && !QFile(path + '/' + markName).open(QFile::Append)) return false;
    QStringList folders = noted();
    if (!folders.isEmpty() && folders.last() == path) return true;
    // A folder used again moves to the end: from A, B marking A makes B, A.
    folders.removeAll(path);
    return note(folders << path);
}

void StorageFolders::forget(const QString& folder) {
    QStringList folders = noted();
    if (folders.removeAll(cleaned(folder)) > 0) note(folders);
}
