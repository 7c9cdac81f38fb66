/*
 * Splits text files into lines, and older ini-like files into sections of entries.
 * ReadKeyValueFile gets its lines from ReadTextLines, and makeEntry converts each value to all its
 * forms at once, so that a reader of the entry picks the one it needs. The remaining functions
 * convert single texts and keep no state.
 */
#include "serveradmin/model/TextUtilities.h"

#include <QFile>
#include <QStringList>
#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>

#include "core/Texts.h"

namespace {

bool isBlank(char c) {
    return c == ' ' || c == '\t' || c == '\r';
}

// Changes ASCII letters only, so the bytes of other UTF-8 characters stay intact.
std::string upperCased(std::string text) {
    std::transform(text.begin(), text.end(), text.begin(),
                   [](char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; });
    return text;
}

double leadingNumber(const std::string& text) {
    const char* begin = text.c_str();
    // from_chars does not accept a plus sign. Without a number it leaves `value` at 0.
    if (*begin == '+') ++begin;
    double value = 0;
    std::from_chars(begin, text.c_str() + text.size(), value);
    return value;
}

// "PORT=104" gives the key "PORT", the text "104", 104 as both numbers, and false.
KeyValueEntry makeEntry(const std::string& line, size_t separator) {
    KeyValueEntry entry;
    entry.key = upperCased(line.substr(0, separator));
    entry.text = line.substr(separator + 1);
    entry.integer = TextToInteger(entry.text.c_str());
    entry.real = leadingNumber(entry.text);
    for (const char* word : {"1", "Y", "YES", "TRUE", "ON"}) entry.boolean |= entry.text == word;
    return entry;
}

}  // namespace

bool ReadTextLines(const std::string& path, std::vector<std::string>& lines) {
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly)) return false;
    QStringList texts = DecodeFileText(file.readAll()).split('\n');
    // A line end at the end of the file leaves one empty text behind it: "a\nb\n" splits into "a",
    // "b" and "". Only that one goes; split returns at least one text, so last() is valid even for
    // an empty file.
    if (texts.last().isEmpty()) texts.removeLast();
    for (const QString& text : std::as_const(texts))
        lines.push_back((text.endsWith('\r') ? text.chopped(1) : text).toStdString());
    return true;
}

bool ReadKeyValueFile(const std::string& path, std::vector<KeyValueSection>& sections) {
    std::vector<std::string> lines;
    if (!ReadTextLines(path, lines)) return false;

    KeyValueSection section;
    auto finishSection = [&] {
        // Entries under a section without a name, "[]", are dropped here.
        if (!section.name.empty()) sections.push_back(std::move(section));
        section = {};
    };
    bool inSection = false;
    for (std::string& line : lines) {
        // Blanks inside go too: "Data Path = a b" becomes "DataPath=ab". This comes first so that
        // indented comments and sections are recognized.
        std::erase_if(line, isBlank);
        if (line.empty() || line[0] == ';' || line[0] == '#') continue;
        const size_t end = line.find(']');
        if (line[0] == '[' && end != std::string::npos) {
            finishSection();
            section.name = upperCased(line.substr(1, end - 1));
            inSection = true;
            continue;
        }
        // A colon separates only where the line has no "=", so "A:B=C" has the key "A:B".
        size_t separator = line.find('=');
        if (separator == std::string::npos) separator = line.find(':');
        if (inSection && separator != std::string::npos)
            section.entries.push_back(makeEntry(line, separator));
    }
    finishSection();
    return true;
}

std::string GetLineValue(const std::string& line, bool compact) {
    const size_t separator = line.find('=');
    if (separator == std::string::npos) return {};
    QByteArray value = QByteArray::fromStdString(line.substr(separator + 1));
    return (compact ? value.simplified().replace(' ', "") : value.trimmed()).toStdString();
}

int TextToInteger(const char* text) {
    // strtol stops at the limits of long, which can be wider than int: "3000000000" becomes
    // 2147483647.
    return int(std::clamp<long>(std::strtol(text, nullptr, 10), INT_MIN, INT_MAX));
}

std::string WideToUtf8(std::u16string_view text) {
    return QString::fromUtf16(text.data(), qsizetype(text.size())).toStdString();
}

std::u16string Utf8ToWide(std::string_view text) {
    return QString::fromUtf8(text.data(), qsizetype(text.size())).toStdU16String();
}
