#pragma once

#include <QString>

/// A folder that belongs to this process while the object lives. A lock tells it from folders that killed
/// processes have left behind. For work that is moved to its place when it is complete, and for data that
/// nobody needs afterwards.
class OwnedFolder {
public:
    OwnedFolder() = default;
    /// Removes the folder with all it holds, unless it was given away.
    ~OwnedFolder();
    OwnedFolder(const OwnedFolder&) = delete;
    OwnedFolder& operator=(const OwnedFolder&) = delete;

    /// Makes a new folder whose path is this text and a number, for this user alone. False when it cannot be
    /// made.
    bool make(const QString& prefix);
    /// Ends with "/"; empty when there is none.
    const QString& path() const { return m_path; }
    /// Call when the folder shall stay, or has been moved away.
    void giveAway();

    /// Removes the folders that processes made with this prefix and left when they were killed. Where the
    /// file system keeps no locks nothing is removed.
    static void removeAbandoned(const QString& prefix);

private:
    QString m_path;
    int m_handle = -1;
};
