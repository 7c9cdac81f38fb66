#pragma once

#include <string>

class DcmConfiguration;

/// Applies the command line of the old server, which begins with its name and ends with its port. False when
/// it cannot be understood; the configuration is unchanged then.
bool ApplyOldServerOptions(DcmConfiguration& configuration, const std::string& commandLine);
