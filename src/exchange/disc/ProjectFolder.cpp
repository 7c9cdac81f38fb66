#include "exchange/disc/ProjectFolder.h"

#include <QDir>
#include <QFile>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "core/Error.h"
#include "platform/DurableFiles.h"

namespace {

// The folder in an extended project from which the new files are moved to their places. It is complete before
// the first file is moved, so an interrupted move can be finished later.
const QString arrived = ".arrived/";

[[noreturn]] void fail(const QString& path) {
    throw Error(path + ": " + QString::fromLocal8Bit(std::strerror(errno)));
}

void move(const QString& from, const QString& to) {
    if (std::rename(QFile::encodeName(from), QFile::encodeName(to)) != 0) fail(to);
}

// Moves the content of a folder. Files are moved after the folders that they refer to, the DICOMDIR last.
void moveInto(const QString& from, const QString& to) {
    for (const QString& folder : QDir(from).entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot)) {
        if (QFileInfo::exists(to + folder))
            moveInto(from + folder + '/', to + folder + '/');
        else
            move(from + folder, to + folder);
    }
    QStringList files = QDir(from).entryList(QDir::Files | QDir::Hidden);
    if (files.removeOne("DICOMDIR")) files.append("DICOMDIR");
    for (const QString& file : std::as_const(files)) move(from + file, to + file);
    QDir().rmdir(from);
}

}  // namespace

ProjectFolder::Place ProjectFolder::Look(const QString& root) {
    for (const QString& folder : {root, root + arrived})
        if (QFileInfo::exists(folder + "DICOMDIR")) return Place::Project;
    const QFileInfo place(root.chopped(1));
    return !place.exists() || (place.isDir() && QDir(root).isEmpty()) ? Place::Free : Place::Other;
}

void ProjectFolder::Begin() {
    const QString parent = QFileInfo(m_root.chopped(1)).path(), unfinished = parent + "/.unfinished-disc-";
    if (!QDir().mkpath(parent)) fail(parent);
    OwnedFolder::removeAbandoned(unfinished);
    if (QFileInfo::exists(m_root + arrived)) moveInto(m_root + arrived, m_root);
    if (!m_work.make(unfinished)) fail(parent);
}

void ProjectFolder::Finish() {
    if (!DurableFiles::flushDisc(Work())) fail(m_root);
    if (!QFileInfo::exists(m_root) || QDir().rmdir(m_root)) {
        move(Work().chopped(1), m_root.chopped(1));
    } else {
        move(Work().chopped(1), m_root + arrived.chopped(1));
        moveInto(m_root + arrived, m_root);
    }
    m_work.giveAway();
}
