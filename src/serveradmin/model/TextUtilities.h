#pragma once

#include <string>
#include <string_view>
#include <vector>

/// One "key = value" line of an older configuration file.
struct KeyValueEntry {
    std::string key;   ///< in capitals
    std::string text;  ///< without any blank
    int integer = 0;
    double real = 0;
    bool boolean = false;  ///< true for "1", "Y", "YES", "TRUE" and "ON", in capitals only
};

struct KeyValueSection {
    std::string name;  ///< in capitals
    std::vector<KeyValueEntry> entries;
};

/// Appends the sections of an ini-like file in file order; sections and keys that repeat are all kept.
/// False when the file cannot be opened.
bool ReadKeyValueFile(const std::string& path, std::vector<KeyValueSection>& sections);

/// The text behind the first "=" of a line. With `compact` it has no white space, else none at both ends.
std::string GetLineValue(const std::string& line, bool compact);

/// Appends every line of a text file, without its line end. False when the file cannot be opened.
bool ReadTextLines(const std::string& path, std::vector<std::string>& lines);

/// The number at the beginning of a text, 0 when there is none. Numbers too large for an int stop at its
/// limits.
int TextToInteger(const char* text);

std::string WideToUtf8(std::u16string_view text);
/// Converts UTF-8. Bytes that are not valid become replacement characters.
std::u16string Utf8ToWide(std::string_view text);
