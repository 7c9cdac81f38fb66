#pragma once

#include <QString>

/// What objects made by this installation say about their maker, from installation.ini.
QString UidRoot();  ///< without a final dot
QString InstallationManufacturer();
QString ImplementationClassUid();  // the root with ".0"
inline constexpr const char* ImplementationVersionName = "ORV_367";
