#pragma once

#include "viewer/hanging/HangingProtocolFile.h"

/// Functions for protocols that were made on two monitors and are shown on one.

/// Whether the protocol has places on the second monitor.
bool NeedsTwoMonitors(const HangingProtocol& protocol);

/// The smallest grid with room for this number of views, 25 at most.
QPoint SmallestGrid(int views);

/// The protocol with all its series in one grid: those of the first monitor, then those of the second. A
/// protocol for one monitor is returned unchanged.
HangingProtocol OnOneMonitor(HangingProtocol protocol);
