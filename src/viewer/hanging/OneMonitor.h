#pragma once

#include "viewer/hanging/HangingProtocolFile.h"

/// Protocols that were made on two monitors, where there is one.

/// Whether the protocol has places on the second monitor.
bool NeedsTwoMonitors(const HangingProtocol& protocol);

/// The smallest grid for so many views, 25 at most.
QPoint SmallestGrid(int views);

/// The same series in one grid: those of the first monitor, then those of the second. Another protocol comes
/// back as it is.
HangingProtocol OnOneMonitor(HangingProtocol protocol);
