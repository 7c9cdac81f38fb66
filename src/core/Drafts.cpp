/*
 * Keeps each draft as one file in a personal folder, named by a hash of the study's UID, and
 * replaces it by writing a new file and renaming that.
 */
#include "core/Drafts.h"

#include <QCryptographicHash>
#include <QDir>

#include "core/Logger.h"
#include "platform/DurableFiles.h"
#include "platform/Folders.h"

namespace {

QString folder() {
    return Folders::personal() + "Drafts/";
}

}  // namespace

// A study's UID comes from outside, so it must not become part of a path.
QString Drafts::fileOf(const QString& studyUid, const QString& kind) {
    const QByteArray name = QCryptographicHash::hash(studyUid.toUtf8(), QCryptographicHash::Sha256);
    return folder() + QString::fromLatin1(name.toHex().left(32)) + '.' + kind;
}

QStringList Drafts::filesOf(const QString& kind) {
    QStringList files;
    for (const QFileInfo& file : QDir(folder()).entryInfoList({"*." + kind}, QDir::Files, QDir::Time))
        files << file.filePath();
    return files;
}

void Drafts::write(const QString& path, const QByteArray& content) {
    QDir().mkpath(folder());
    // The former draft stays whole until the rename. A leftover "x.report.new" does not match
    // "*.report", so filesOf does not list it.
    QFile file(path + ".new");
    // flush brings out write errors that the buffer has hidden so far.
    const bool isWritten =
        file.open(QFile::WriteOnly | QFile::Truncate, QFile::ReadOwner | QFile::WriteOwner) &&
        file.write(content) == content.size() && file.flush();
    file.close();
    if (isWritten && DurableFiles::rename(file.fileName(), path)) return;
    file.remove();
    TLogger::getInstance()->LogError("Unsaved work is not kept: " + path, "Drafts");
}
