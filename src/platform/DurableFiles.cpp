/*
 * Wraps the Linux calls that bring file content and folder entries to the disc. No state is kept
 * between calls, so the order of writing, flushing and renaming rests with the caller. makeFolder
 * joins two steps itself: after creating a folder it flushes the parent through flush().
 */
#include "platform/DurableFiles.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <cstdio>

namespace {

// Opens read-only, because a folder cannot be opened for writing, and fsync and syncfs both accept
// such a handle.
bool flushBy(int (*flush)(int), const QString& path) {
    const int handle = open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC);
    if (handle < 0) return false;
    const bool flushed = flush(handle) == 0;
    close(handle);
    return flushed;
}

}  // namespace

bool DurableFiles::flush(const QString& path) {
    return flushBy(&fsync, path);
}

bool DurableFiles::flushDisc(const QString& folder) {
    return flushBy(&syncfs, folder);
}

void DurableFiles::beginWriteOut(int handle, qint64 offset, qint64 size) {
    sync_file_range(handle, offset, size, SYNC_FILE_RANGE_WRITE);
}

bool DurableFiles::writeOut(const QString& path) {
    const int handle = open(QFile::encodeName(path).constData(), O_RDWR | O_CLOEXEC);
    if (handle < 0) return false;
    // With offset 0 and size 0 the call below covers the file to its end.
    constexpr unsigned all = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
    // Not every file system has sync_file_range.
    const bool written = sync_file_range(handle, 0, 0, all) == 0 || fsync(handle) == 0;
    close(handle);
    return written;
}

bool DurableFiles::rename(const QString& from, const QString& to) {
    return ::rename(QFile::encodeName(from).constData(), QFile::encodeName(to).constData()) == 0;
}

bool DurableFiles::makeFolder(const QString& path) {
    if (mkdir(QFile::encodeName(path).constData(), 0777) == 0)
        return flush(QFileInfo(QDir::cleanPath(path)).path());
    // A folder that another process made first counts as success, a file of that name does not.
    return errno == EEXIST && QFileInfo(path).isDir();
}

bool DurableFiles::allocate(const QString& path, qint64 size) {
    const int handle =
        open(QFile::encodeName(path).constData(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (handle < 0) return false;
    struct stat before = {};
    fstat(handle, &before);
    const bool allocated = posix_fallocate(handle, 0, size) == 0;
    // A failed reservation can leave the file partly enlarged, so one that had content is cut back
    // to its former length.
    const bool stays = allocated || (before.st_size > 0 && ftruncate(handle, before.st_size) == 0);
    close(handle);
    if (!stays) QFile::remove(path);
    return allocated;
}
