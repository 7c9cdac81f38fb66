#pragma once

#include <sys/types.h>

#include <QFile>
#include <QSaveFile>

/// The data folder, when all users of a machine write in it. Any of them can put a link there that leads to
/// another user's start script, and wait until that user's programs write through it. So below this folder
/// only root's links to folders are followed. Elsewhere, and in an installation for one user, all links are.
class SharedFolder {
public:
    /// Whether the path is below the shared data folder; always false in an installation for one user.
    static bool holds(const QString& path);
    /// Opens any path like open(2). Below the shared folder it fails when the file or a folder above it is a
    /// user's link.
    static int open(const QString& path, int flags, mode_t mode = 0);
    /// Opens a file that is read, or written in place, and follows no more links than the other open().
    /// `mode` is ReadOnly, Append or ReadWrite. When it fails below the shared folder, only errno tells the
    /// reason.
    static bool open(QFile& file, QIODevice::OpenMode mode);
};

/// QSaveFile for files that may be in the shared folder. There it replaces a link by a file, which the group
/// can write.
class SavedFile : public QSaveFile {
public:
    explicit SavedFile(const QString& path) : QSaveFile(path) {}
    ~SavedFile() override;

    bool open(OpenMode mode) override;
    bool commit();

private:
    bool fail();

    int m_folder = -1;  ///< the file's folder, when it is below the shared one
    QByteArray m_name;
};
