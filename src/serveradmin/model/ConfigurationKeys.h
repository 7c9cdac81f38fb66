#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>

class DcmConfiguration;

/// One value of server.xml: its place in the file, where it lives in a configuration, and what it may hold.
struct ConfigurationKey {
    using Value = std::variant<std::string*, bool*, int*, uint16_t*>;

    const char* section;
    const char* group;
    const char* attribute;
    Value (*value)(DcmConfiguration&);
    int lower = 0;  ///< bounds of a number, both included
    int upper = 0;
    std::optional<int> absent = {};  ///< replaces a missing or refused number; without it the value stays
    bool flagAsDigit = false;        ///< written as "1" or "0" in place of "true" or "false"
};

/// Every key but the password and the routing rules, in the order of the file.
std::span<const ConfigurationKey> ConfigurationKeys();
/// Null when there is no such key.
const ConfigurationKey* FindConfigurationKey(const std::string& section, const std::string& group,
                                             const std::string& attribute);
