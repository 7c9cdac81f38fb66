#pragma once

#include <filesystem>
#include <string>

#include "codec/CharacterSets.h"

/// Callers' texts are UTF-16 and may be null; inside the module all texts are UTF-8.
inline std::string fromCaller(const char16_t* text) {
    return text ? CharacterSets::utf8(text) : std::string();
}

/// The path for a file name in UTF-8.
inline std::filesystem::path pathOf(const std::string& name) {
    return std::filesystem::path(std::u8string(name.begin(), name.end()));
}
