#pragma once

#include <QString>

/// Whether this installation has the outside module that takes still pictures of a video source.
bool HasVideoCapture();
/// Opens the window of the module, and returns when it has been closed. The stills are then in `folder`, as
/// bitmaps. UI thread.
void CaptureStills(const QString& folder, const QString& moduleName = "capture.dll");
