#pragma once

#include <string>

namespace StructuredReports {

/// The report in a file as an HTML page in UTF-8; empty after a failure, which is logged. The flags are those
/// of DCMTK's DSRTypes.
std::string toHtml(const std::string& file, const std::string& cssFile, int readFlags, int renderFlags);

}  // namespace StructuredReports
