#pragma once

#include <string>

/// The root below which this installation makes its UIDs: its own, else the toolkit's. Without a dot at the
/// end.
std::string GetUidRoot();

/// A valid UID below the root that is the same for the same text, in every installation with this root.
std::string MakeUidFrom(const std::string& text);
