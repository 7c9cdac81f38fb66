#pragma once

#include <QDate>
#include <QStringList>
#include <memory>

class SharedUse;

/// Pictures that were left behind by a window whose program has ended.
struct LeftFiles {
    QString whose;  ///< the patient, as given to SetOwner
    QDate day;
    int count = 0;

    bool IsOfSameImport(const LeftFiles& other) const { return whose == other.whose && day == other.day; }
};

/// Keeps pictures that exist nowhere else, such as scans and photographs of a watched folder, until their
/// objects are stored. Each window has a folder of its own below `place`. A lock on this folder ends with the
/// program, even when that is killed, so a later window finds the pictures that were left.
class KeptFiles {
public:
    explicit KeptFiles(const QString& place);
    ~KeptFiles();  ///< deletes the window's folder when it is empty
    KeptFiles(const KeptFiles&) = delete;
    KeptFiles& operator=(const KeptFiles&) = delete;

    /// The window's folder, with "/" at the end; made when it is first asked for. Empty when it cannot be.
    QString Folder();
    /// Moves a file into Folder(). Returns its path, which is the old one when it cannot be moved.
    QString Take(const QString& file);
    /// Notes whose the pictures are, for the question that a later window asks about them.
    void SetOwner(const QString& patient);
    QList<LeftFiles> Left() const;
    /// Moves the pictures that one import has left into Folder(), and returns their paths, the oldest first.
    QStringList TakeLeft(const LeftFiles& of);

    bool Holds(const QString& file) const { return file.startsWith(m_place); }
    /// Moves a file that cannot be imported into "Failed Import". Returns its path, also when it could not be
    /// moved.
    QString PutAside(const QString& file) const;

private:
    QString m_place, m_folder, m_owner;
    std::unique_ptr<SharedUse> m_lock;
};
