#pragma once

#include "dicom/DcmHdrObj.h"

class PixelAccess;

/// Frames without a window of their own get one for all of them, into the header's table: each scaled to its
/// own maximum, a kidney that empties would seem to fill. Called by whoever reads pixels, before anybody else
/// has the header. Looks at some frames only; where none is needed it costs nothing.
void GiveFramesAWindow(const TdcmHdrObj& header, PixelAccess& pixels);
