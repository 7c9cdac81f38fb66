#pragma once

#include <QString>

/// Registers a DICOM file in the study database and puts it into the image box, by the folders and the
/// decompression of the current settings. For the UI thread.
///
/// Returns the file's path in the image box. Empty when it was not registered: the caller keeps its file and
/// tells the user; the reason is in the log. Refresh asks for the study list's refresh at once, otherwise the
/// gathered one follows within a moment.
QString ImportFileToDatabase(const QString& File, bool Refresh);
