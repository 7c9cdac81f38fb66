#pragma once

#include <string>

namespace UniqueIdentifiers {

/// Sets the root of all UIDs made from now on; empty means DCMTK's own.
void setRoot(const std::string& root);

/// Root, a random number and the suffix, at most 64 characters; empty when too little room is left for the
/// number.
std::string make(const std::string& suffix = {});

}  // namespace UniqueIdentifiers
