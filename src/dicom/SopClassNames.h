#pragma once

#include <QString>

/// The keyword of a SOP class, transfer syntax or other well-known UID; the UID itself when it has none here.
QString SOPClassUIDToName(const QString& uid);
