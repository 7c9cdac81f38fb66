#pragma once

#include <QString>
#include <QStringList>

/// Listing, moving and deleting what lies in folders. Masks know "*" and "?"; "*.*" means every name, also
/// one without a dot. Hidden entries count. Lists are sorted by name without regard to case.

/// The study database's file. Entries whose names begin so are left alone by DeleteFilesByMask,
/// DeleteFilesInFolder and MoveFolderContents: viewer and server have them open.
inline const char* const LocalDatabaseName = "Tessaro_Database.db";

bool SafeDirectoryExists(const QString& folder);
/// Creates a folder, and missing ones above it. False, and a line in the log, when that fails.
bool CreateDirectoryLogged(const QString& folder);

/// The path of the folder's entry with one of these names, tried in this order. An exact match comes first,
/// but case does not count, since a mounted disc can show its names in another case. Empty when there is
/// none.
QString FindEntryIgnoringCase(const QString& folder, const QStringList& names);

/// Appends the full paths of the folder's files and folders.
void FindFilesToList(const QString& folder, const QString& mask, QStringList& list);
/// Appends the full paths of the folder's subfolders.
void FindFoldersToList(const QString& folder, const QString& mask, QStringList& list);
/// Appends the files of the folder and of all its subfolders. Links to folders are not followed. A folder
/// that does not exist is logged and adds nothing.
void ScanSubFolder(const QString& folder, const QString& mask, QStringList& list);

/// Deletes the files of a folder that match `mask`. Files that cannot be deleted stay.
void DeleteFilesByMask(const QString& folder, const QString& mask);
/// Deletes files in the folder, with `recursive` also in its subfolders, which are deleted when they are
/// empty.
void DeleteFilesInFolder(const QString& folder, const QString& mask, bool recursive);

/// The one routine that deletes a folder with all it holds. It refuses an empty path, the root, the home
/// folder and everything that does not lie below `within`, which the caller names as the area that belongs to
/// it; links are removed, not followed. True when the folder is gone; false when it was not there, was
/// refused or something in it stayed.
bool DeleteFolder(const QString& folder, const QString& within);

/// Moves everything but the database and hidden entries. True when each entry has arrived; nothing in the
/// target is replaced.
bool MoveFolderContents(const QString& source, const QString& target);

/// Copies files and folders into the folder `target`. Files of the same name are replaced. When `target` does
/// not exist, a single source is copied to that path and so gets a new name. Links are copied as links. True
/// when everything has been copied.
bool ShellCopyFiles(const QStringList& sources, const QString& target);
/// False when there is no such path or it could not be moved to the recycle bin.
bool DeleteToRecycleBin(const QString& path);
