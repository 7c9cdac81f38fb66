#pragma once

#include <QList>
#include <QString>
#include <functional>

class ImageBox;

/// Takes files out of the image box together with their rows. Within the transaction that deletes the rows,
/// files and folders are moved into the folder ".deleted" of the image box; after the commit a worker erases
/// them. Without the commit they go back to their places, after a crash at the next start.
///
/// Declare the object after the database's Change. It is then destroyed first, so that the files are back
/// before other processes may write.
class DeletedFiles {
public:
    explicit DeletedFiles(const ImageBox& box);
    ~DeletedFiles();
    DeletedFiles(const DeletedFiles&) = delete;
    DeletedFiles& operator=(const DeletedFiles&) = delete;

    /// Moves a file or folder out of its place in the image box. False when that fails, but true when there
    /// is none.
    bool take(const QString& path);
    /// Call after the commit. A worker erases the files and calls `then` when the space is free. `then` is
    /// not called when there are no files.
    void eraseAfterCommit(std::function<void()> then);

    static bool anyIn(const ImageBox& box);
    /// Settles what killed programs left behind: files that are still registered go back to their places
    /// unless a newer one is there, the rest is erased. Call it within a Change, since another process may
    /// just be deleting.
    static void settle(const ImageBox& box,
                       const std::function<bool(const QString& study, const QString& sop)>& isRegistered);

private:
    struct Moved {
        QString from, to;
    };
    QString m_boxFolder, m_folder;
    QList<Moved> m_moved;
};
