#pragma once

#include <QString>

/// Whether this installation has the outside module that takes still pictures of a video source.
bool HasVideoCapture();
/// Returns when the module's window has closed; the stills then lie in the folder as bitmaps. UI thread.
void CaptureStills(const QString& folder, const QString& moduleName = "capture.dll");
