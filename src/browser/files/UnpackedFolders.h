#pragma once

#include "database/StudyInfo.h"

/// Folders of this program for what comes out of archives and encrypted folders: one for each, so that
/// nothing of two patients mixes. All of them go with this object. For the UI thread.
class UnpackedFolders {
public:
    /// Below the temporary folder when no other place is given.
    explicit UnpackedFolders(const QString& within = {}) : m_within(within) {}
    ~UnpackedFolders();
    UnpackedFolders(const UnpackedFolders&) = delete;
    UnpackedFolders& operator=(const UnpackedFolders&) = delete;

    /// A new, empty one, with "/" at its end; itself empty when there can be none.
    QString Add(const QString& origin);
    /// The path as people know it: "disc.zip/IM/1" for a file that came out of "disc.zip".
    QString PathForPeople(const QString& path) const;
    /// These studies have been read; some may lie here.
    void Remember(const TArrStudyInfo& studies);
    /// For when no list names their files any more. What is open, being burnt or sent stays, and `listed`.
    void RemoveUnused(const QString& listed = {});

private:
    struct Folder {
        QString path, origin, within;
        QStringList studies;
    };
    const QString m_within;
    QList<Folder> m_folders;
};
