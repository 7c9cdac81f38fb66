#pragma once

#include <QString>

/// Which things, by their names, other programs of the installation have in use. A use ends with its process,
/// however that ends. Any thread.
class SharedNames {
public:
    /// `path` is a file for all of them; it is made and stays empty.
    explicit SharedNames(const QString& path);
    ~SharedNames();
    SharedNames(const SharedNames&) = delete;
    SharedNames& operator=(const SharedNames&) = delete;

    /// Once for each name; the caller counts. Waits some seconds for another program that has claimed it.
    void Use(const QString& name);
    /// For whoever does away with the thing: false when others use it, and none begins to until Use or
    /// Release.
    bool Claim(const QString& name);
    void Release(const QString& name);
    /// Not by this object.
    bool IsUsedByOthers(const QString& name) const;

private:
    int m_file;
};
