#pragma once

#include <QString>
#include <optional>

class IniFile;

/// A text exactly as it is in a language file; nothing when the file or the key is missing.
std::optional<QString> LanguageEntry(const IniFile* ini, const QString& section, const QString& key);
