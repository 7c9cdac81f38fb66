#pragma once

#include <QString>

/// Fields of the comma-separated study tables of older installations.

bool IsLatin1Text(const QString& text);
QString EncodeAsCharCodes(const QString& text, QChar separator);  // "{{65\66\}}"
QString EncodeNameField(const QString& text, QChar separator);
/// Throws Error for a coded field with a part that is no number.
QString DecodeNameField(const QString& text, QChar separator);
QString SanitizeFieldText(const QString& text);
