#pragma once

#include <functional>

#include "database/HeaderClass.h"

/// Reads the headers of files into study records. Images are merged into series and studies by their UIDs;
/// paths are in ImgFilename, and Server is "Filesystem". Files that are not DICOM are left out.
///
/// Call it in a worker, since it returns when all files have been read. `goOn` is called in the same thread
/// with the number of files done. When it returns false, the result is what has been read so far. With `sort`
/// series and images are in the order in which they are displayed. A study's IsReadable is Yes when `reader`
/// supports at least one of its images.
TArrStudyInfo ReadStudies(const QStringList& files, bool sort,
                          const std::function<bool(int done)>& goOn = nullptr,
                          const THeaderClass& reader = {});
