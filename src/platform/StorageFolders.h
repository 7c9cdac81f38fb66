#pragma once

#include <QString>
#include <QStringList>

/// Tells a folder that is there from the bare place where a disc or a share is missing. The server puts a
/// small hidden file into every folder that it stores in, and notes the folder beside its configuration.
/// Where a noted folder lacks that file nobody may create or write anything.
namespace StorageFolders {

/// Before anything is made or written there, by every program. Any thread.
bool isMissing(const QString& folder);
/// What to tell people then.
QString missingText(const QString& folder);

/// For a folder that is in use from now on. False when it cannot be written.
bool mark(const QString& folder);
/// Whether the hidden file is there: for a folder that this process has marked, and quicker than isMissing.
bool isMarked(const QString& folder);
/// The next program may begin anew there.
void forget(const QString& folder);
/// All that are noted, the latest last.
QStringList noted();

}  // namespace StorageFolders
