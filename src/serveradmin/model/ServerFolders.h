#pragma once

#include <string>

/// All folders here are absolute, written with "/", and end with "/".

/// The machine's setting for the configuration folder, else the shared data folder.
std::string GetConfigurationPath();
/// The folder of server.xml.
std::string GetServerPath();
std::string GetLogPath();
/// Folder of the running program.
std::string GetProgramPath();
/// The folder of received images and their database, unless another one was configured.
std::string GetDefaultDatabasePath();
/// The path of server.xml, the settings that Quorin and Steward share.
std::string GetConfigurationFile();

/// Adds a "/" at the end, unless the text is empty or has one.
std::string AddTrailingBackslash(const std::string& folder);
/// Makes a stored folder readable for the file system: "\" becomes "/", and one is at the end. Empty stays
/// empty.
std::string StoredFolder(const std::string& text);
/// Makes a stored file name readable for the file system: "\" becomes "/".
std::string StoredPath(std::string text);
/// The path of a stored file name. It is the file of that name in `folder` when the stored path is relative,
/// comes from another system, or is in the data folder from which the present one was copied.
std::string StoredFile(const std::string& text, const std::string& folder);
/// Creates the folder, and its parents if `withParents` is set. True when it exists afterwards and can be
/// written. A relative folder is refused.
bool CreateDirectoryPath(const std::string& folder, bool withParents = true);
