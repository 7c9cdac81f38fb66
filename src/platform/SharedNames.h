#pragma once

#include <QString>

/// Lets the programs of an installation see which things others are using, such as studies. Each thing has a
/// name. A use ends with its process, even when that is killed. Any thread.
class SharedNames {
public:
    /// `path` is the file that holds the locks of all names. It is made when missing, and stays empty.
    explicit SharedNames(const QString& path);
    ~SharedNames();
    SharedNames(const SharedNames&) = delete;
    SharedNames& operator=(const SharedNames&) = delete;

    /// Marks a name as used. Uses are not counted: one Release ends them all. Waits up to ten seconds for
    /// another program that has claimed the name.
    void Use(const QString& name);
    /// Call before the named thing is deleted. False when others use it. After true nobody can begin to use
    /// it until this object calls Use or Release.
    bool Claim(const QString& name);
    void Release(const QString& name);
    /// Whether others than this object use or claim the name.
    bool IsUsedByOthers(const QString& name) const;

private:
    int m_file;
};
