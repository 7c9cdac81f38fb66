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

/// Writes the server.xml of this installation with all defaults but these two; a title or port that is none
/// keeps its default too. False when the file cannot be written.
bool CreateNewConfiguration(const std::string& aetitle, const std::string& port);
