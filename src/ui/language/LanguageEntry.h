#pragma once

#include <QString>
#include <optional>

class IniFile;

/// A text of a language file as it stands there; none when the file or the key is missing.
std::optional<QString> LanguageEntry(const IniFile* ini, const QString& section, const QString& key);
