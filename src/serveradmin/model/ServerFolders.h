#pragma once

#include <string>

/// Folders are absolute, written with "/" and end with one.

/// The machine's setting for the configuration folder, else the shared data folder.
std::string GetConfigurationPath();
/// The folder of server.xml.
std::string GetServerPath();
std::string GetLogPath();
/// Folder of the running program.
std::string GetProgramPath();
/// The folder of received images and their database, unless another one was configured.
std::string GetDefaultDatabasePath();
/// The file that Quorin and Steward share.
std::string GetConfigurationFile();

/// The text with a "/" at its end, unless it is empty or has one.
std::string AddTrailingBackslash(const std::string& folder);
/// A stored folder as the file system takes it: "\" becomes "/", with one at the end. Empty stays empty.
std::string StoredFolder(const std::string& text);
/// A stored file name as the file system takes it: "\" becomes "/".
std::string StoredPath(std::string text);
/// The path of a stored file name. It is the file of that name in `folder` when the stored one is relative,
/// or comes from another system or from the data folder that this one is a copy of.
std::string StoredFile(const std::string& text, const std::string& folder);
/// Creates the folder, and its parents if `withParents` is set. True when it exists afterwards and can be
/// written. A relative folder is refused.
bool CreateDirectoryPath(const std::string& folder, bool withParents = true);
