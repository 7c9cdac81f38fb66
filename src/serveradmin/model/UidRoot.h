#pragma once

#include <string>

/// The root for the UIDs that this installation makes: its own, else the toolkit's. It has no dot at the end.
std::string GetUidRoot();

/// A valid UID below the root that is the same for the same text, in every installation with this root.
std::string MakeUidFrom(const std::string& text);
