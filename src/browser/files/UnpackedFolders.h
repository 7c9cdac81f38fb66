#pragma once

#include "database/StudyInfo.h"

/// Folders for files out of archives and encrypted folders: one for each, so that files of two patients never
/// mix. All of them are deleted with this object. For the UI thread.
class UnpackedFolders {
public:
    /// `within`: where the folders are made; empty: below the temporary folder.
    explicit UnpackedFolders(const QString& within = {}) : m_within(within) {}
    ~UnpackedFolders();
    UnpackedFolders(const UnpackedFolders&) = delete;
    UnpackedFolders& operator=(const UnpackedFolders&) = delete;

    /// Makes a new folder and returns its path, with "/" at the end; empty when that fails.
    QString Add(const QString& origin);
    /// The path as people know it: "disc.zip/IM/1" for a file that came out of "disc.zip".
    QString PathForPeople(const QString& path) const;
    /// Notes which of these studies have files in the folders.
    void Remember(const TArrStudyInfo& studies);
    /// Deletes all folders except `listed` and those whose studies are in use.
    void RemoveUnused(const QString& listed = {});

private:
    struct Folder {
        QString path, origin, within;
        QStringList studies;
    };
    const QString m_within;
    QList<Folder> m_folders;
};
