#pragma once

#include <QString>

/// What objects made by this installation say of their maker, as installation.ini has it.
QString UidRoot();  ///< without a final dot
QString InstallationManufacturer();
QString ImplementationClassUid();  // the root with ".0"
inline constexpr const char* ImplementationVersionName = "ORV_367";
