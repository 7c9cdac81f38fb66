#pragma once

#include <QString>

/// The keyword of a SOP class, transfer syntax or other well-known UID; the UID itself when the table lacks
/// it.
QString SOPClassUIDToName(const QString& uid);
