#pragma once

#include "picture/DicomData.h"

/// The corner texts of an installation, from its "OverlayMapping.script". A missing file gives none. A line
/// that cannot be understood is logged and passed over.
TdcmOverlayArray LoadOverlayMapping(const QString& fileName);

/// The text behind "=" up to and including the first ";", without comment; empty when there is no ";".
QString ParseOverlayValue(const QString& line);
