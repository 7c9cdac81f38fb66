#pragma once

#include <QString>

/// Files that survive a power cut. Flush a file's content first, then give the file its final name, then
/// flush the folder that lists it. The operations return false when they fail. Any thread may call them.
class DurableFiles {
public:
    /// Waits until the content of a file or the entries of a folder are on the disc.
    static bool flush(const QString& path);
    /// Waits until everything written to this folder's disc is on it. For many files this is quicker than a
    /// flush of each.
    static bool flushDisc(const QString& folder);
    /// Begins to bring a written part of an open file onto the disc, without waiting for it.
    static void beginWriteOut(int handle, qint64 offset, qint64 size);
    /// Waits until the disc has taken a file's content. Call before a rename, so that the new name never
    /// stands for a file without content. Only flush() makes sure that the file survives a power cut.
    static bool writeOut(const QString& path);
    /// Moves a file to its final name, in place of a former one.
    static bool rename(const QString& from, const QString& to);
    /// Creates a folder below an existing one, which is then flushed. True when the folder exists afterwards.
    static bool makeFolder(const QString& path);
    /// Makes a file of at least this size, or enlarges it, and reserves the space on the disc, so that other
    /// files cannot take it. False when there is no room; the file is then as it was.
    static bool allocate(const QString& path, qint64 size);
};
