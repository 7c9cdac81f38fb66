#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/oflog/oflog.h>

#include <string>

#include "toolkit/tolvane_api.h"

namespace Logging {

inline constexpr const char* dcmtkName = "dcmtk";
inline constexpr const char* dicomName = "orv.dicom";

/// The module's own logger.
OFLogger& dicom();

/// Sends what the named logger writes to the callback only. With null it writes nowhere.
void sendTo(const std::string& logger, TolvaneLogCallback callback, const std::string& pattern);
void setLevel(const std::string& logger, std::uint32_t level);

}  // namespace Logging
