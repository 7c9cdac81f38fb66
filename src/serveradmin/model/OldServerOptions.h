#pragma once

#include <string>

class DcmConfiguration;

/// Applies the command line of the old server, its name in front and its port at the end. False when it
/// cannot be understood; the configuration is unchanged then.
bool ApplyOldServerOptions(DcmConfiguration& configuration, const std::string& commandLine);
