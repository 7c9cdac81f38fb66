#pragma once

#include "dicom/DcmHdrObj.h"

class PixelAccess;

/// Gives frames without a window of their own a common one, in the header's table. If each were scaled to its
/// own maximum, a kidney that empties would seem to fill. Call before any other thread has the header. Reads
/// some frames only, and none when there is a window.
void GiveFramesAWindow(const TdcmHdrObj& header, PixelAccess& pixels);
