#pragma once

#include <QDate>
#include <QStringList>
#include <memory>

class SharedUse;

/// Pictures of a window whose program has ended.
struct LeftFiles {
    QString whose;  ///< as SetOwner was told
    QDate day;
    int count = 0;

    bool IsOfSameImport(const LeftFiles& other) const { return whose == other.whose && day == other.day; }
};

/// Keeps pictures that exist nowhere else, as scans and photographs of a watched folder, until their objects
/// are stored. They lie in a folder of the window's own below `place`, under a lock that ends with the
/// program, however that ends: what a window has left there, a later one finds.
class KeptFiles {
public:
    explicit KeptFiles(const QString& place);
    ~KeptFiles();  ///< the window's folder goes when it is empty
    KeptFiles(const KeptFiles&) = delete;
    KeptFiles& operator=(const KeptFiles&) = delete;

    /// The window's folder, with "/" at the end; made when it is first asked for. Empty when it cannot be.
    QString Folder();
    /// Moves a file there. Result: its path now, which is the old one when it cannot be moved.
    QString Take(const QString& file);
    /// Whose the pictures are, for the question on those that are left.
    void SetOwner(const QString& patient);
    QList<LeftFiles> Left() const;
    /// Moves those of one import here, in the order in which they were made.
    QStringList TakeLeft(const LeftFiles& of);

    bool Holds(const QString& file) const { return file.startsWith(m_place); }
    /// Puts a file that cannot be imported into "Failed Import". Result: where it lies now.
    QString PutAside(const QString& file) const;

private:
    QString m_place, m_folder, m_owner;
    std::unique_ptr<SharedUse> m_lock;
};
