#pragma once

#include <string>

class DcmConfiguration;

/// Older installations kept the server's settings as lines of a file server.ini, most of them as the command
/// line of the old server.

/// Turns an old server.ini into the server.xml of this installation, in place of a former one. False when the
/// old file cannot be read or the new one cannot be written.
bool ConvertOldConfiguration(const std::string& path);

/// Applies what an old server.ini says. False when it cannot be opened; the configuration is unchanged then.
bool ReadOldServerIni(DcmConfiguration& configuration, const std::string& path);

/// Applies an old routing file to the routing list. Rules that are incomplete or refused are skipped, and a
/// file that cannot be opened changes nothing.
void ReadOldAutoRoutingFile(DcmConfiguration& configuration, const std::string& path);

/// Whether both are valid: a title of 1 to 16 letters, a port from 1 to 65535.
bool AreTitleAndPort(const std::string& aetitle, const std::string& port);
/// Gives the server of this installation another title and port; all else in its server.xml stays. False, and
/// nothing has changed, when title or port are not valid, or when the file cannot be read or written.
bool CreateNewConfiguration(const std::string& aetitle, const std::string& port);
