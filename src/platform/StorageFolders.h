#pragma once

#include <QString>
#include <QStringList>

/// Notices when a folder's disc or share is not connected, and only an empty folder is there. The server puts
/// a small hidden file into every folder that it stores in, and notes the folder beside its configuration.
/// Where a noted folder lacks that file nobody may create or write anything.
namespace StorageFolders {

/// Whether the folder's disc or share is missing. Every program asks before it makes or writes anything
/// there. Any thread.
bool isMissing(const QString& folder);
/// The text for the user when a folder is missing.
QString missingText(const QString& folder);

/// Puts the hidden file into a folder that is used from now on, and notes the folder. False when that fails.
bool mark(const QString& folder);
/// Whether a folder still has the hidden file. Quicker than isMissing, but only for folders that this process
/// has marked.
bool isMarked(const QString& folder);
/// Removes a folder from the noted ones, so that the next program may begin with an empty folder.
void forget(const QString& folder);
/// The folders that mark() has noted, the latest last.
QStringList noted();

}  // namespace StorageFolders
