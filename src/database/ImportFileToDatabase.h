#pragma once

#include <QString>

/// Registers a DICOM file in the study database and puts it into the image box, by the folders and the
/// decompression of the current settings. For the UI thread.
///
/// Returns the file's path in the image box. Empty when it was not registered: the file is as it was, and
/// the log has the reason. `Refresh`: the study list is read again, and not only this study.
QString ImportFileToDatabase(const QString& File, bool Refresh);
