#pragma once

#include <QStringList>

class ImageBox;

/// Marks files that are in the image box, but have no rows yet. The marks are empty files in its folder
/// ".importing", so that the next start finds what a killed program left half done. Any thread may call.
namespace UnfinishedFiles {

/// `file` is a path in the image box.
void mark(const QString& file);
void unmark(const QString& file);

/// Paths of the marked files that are there. Parts of files that were never completed are removed.
QStringList find(const ImageBox& box);

}  // namespace UnfinishedFiles
