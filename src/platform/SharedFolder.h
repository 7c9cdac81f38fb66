#pragma once

#include <sys/types.h>

#include <QFile>
#include <QSaveFile>

/// The data folder that all users of a machine write. Any of them can put a link there, to the start script
/// of another one's shell, and wait until that one's programs write through it. So below this folder no link
/// is followed but root's to a folder. Elsewhere, and in an installation for one user, people link as they
/// like.
class SharedFolder {
public:
    /// Whether the path lies below it; never in an installation for one user.
    static bool holds(const QString& path);
    /// open(2), anywhere. In there neither the file nor a folder on its way may be a user's link.
    static int open(const QString& path, int flags, mode_t mode = 0);
    /// The same for a file that is written in place: Append or ReadWrite.
    static bool open(QFile& file, QIODevice::OpenMode mode);
};

/// QSaveFile for everything that may lie in there: in place of a link it puts a file, which the group can
/// write.
class SavedFile : public QSaveFile {
public:
    explicit SavedFile(const QString& path) : QSaveFile(path) {}
    ~SavedFile() override;

    bool open(OpenMode mode) override;
    bool commit();

private:
    bool fail();

    int m_folder = -1;  ///< where it goes, when that is in there
    QByteArray m_name;
};
