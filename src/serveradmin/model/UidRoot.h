#pragma once

#include <string>

/// The root for the UIDs that this installation makes: its own, else the toolkit's. It has no dot at the end.
std::string GetUidRoot();

/// Makes a valid UID below the root. The same text gives the same UID in every installation with this root.
std::string MakeUidFrom(const std::string& text);
