#pragma once

#include <QString>

/// Files that survive a power cut. Flush a file's content first, then give the file its final name, then
/// flush the folder that lists it. Safe in any thread.
class DurableFiles {
public:
    /// Waits until the content of a file or the entries of a folder are on the disc.
    static bool flush(const QString& path);
    /// Waits until all that programs have written to the disc of this folder is there: quicker than a flush
    /// of each of many files.
    static bool flushDisc(const QString& folder);
    /// Tells the disc to begin with a part of an open file that has just been written, and waits for nothing.
    static void beginWriteOut(int handle, qint64 offset, qint64 size);
    /// Waits until a file's content is on its way out of the memory. What is renamed after that never has its
    /// new name without its content; to survive a power cut it still wants a flush.
    static bool writeOut(const QString& path);
    /// Moves a file to its final name, in place of a former one.
    static bool rename(const QString& from, const QString& to);
    /// Creates one folder below an existing one and flushes this one. True when the folder exists afterwards.
    static bool makeFolder(const QString& path);
    /// Makes a file of at least this size, or enlarges it, and reserves the space on the disc, so that other
    /// files cannot take it. False when there is no room; the file is then as it was.
    static bool allocate(const QString& path, qint64 size);
};
