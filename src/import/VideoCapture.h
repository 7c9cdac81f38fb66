#pragma once

#include <QString>

/// Still pictures of a video source are taken by an outside module with a window of its own. The installation
/// need not have it.
bool HasVideoCapture();
/// Returns when the module's window has closed; the stills then lie in the folder as bitmaps. UI thread.
void CaptureStills(const QString& folder, const QString& moduleName = "capture.dll");
