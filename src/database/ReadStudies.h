#pragma once

#include <functional>

#include "database/HeaderClass.h"

/// Reads the headers of files into study records: images merged into series and studies by their UIDs, paths
/// in ImgFilename, Server "Filesystem". What is no DICOM file is passed over.
///
/// For a worker thread: returns when all is read. Several files are read side by side; goOn is called in the
/// calling thread with the number of files done, and false from it cancels (what was read so far comes back).
/// sort orders series and images, as they are displayed. A study of which the reader's profile has no image
/// is marked.
TArrStudyInfo ReadStudies(const QStringList& files, bool sort,
                          const std::function<bool(int done)>& goOn = nullptr,
                          const THeaderClass& reader = {});
