#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <optional>
#include <vector>

class QJsonDocument;

/// Texts and numbers, as the whole suite writes them. No state: any thread may call.

/// Puts a quotation mark at each end that has none; an empty text becomes two of them.
QString QuoteIfNeeded(const QString& text);
/// The text in quotation marks, with those inside doubled.
QString DoubleQuotedStr(const QString& text);
/// Puts a backslash before every quotation mark and backslash.
QString EscapeQuotesAndBackslashes(const QString& text);
/// Makes the name of one file from an outside text: never a path, never empty, no control characters.
QString ReplaceInvalidFileNameChars(const QString& text);
/// The text in capitals and without accents, so that an index has Ç beside C and Ø beside O.
QString PlainLetters(const QString& text);
void RemoveLineBreaks(QString& text);

/// The text as modules take it, valid as long as `text`.
inline const char16_t* Utf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

/// Convert a text to hexadecimal digits and back. Each character has four, in capitals, its low byte first.
QString TextToHex(const QString& text);
QString HexToText(const QString& hex);

/// The number that the digits of the text form, whatever stands between them; 0 when it is too large.
int StrDigitsToInt(const QString& text);
/// A number as people and older files write it, with "." or ","; nothing for any other text, "inf" and "nan"
/// among them.
std::optional<double> ReadNumber(const QString& text);
QString IntToStr5(int value);                      ///< at least five digits
QString AppendNumber(const QString& text, int n);  ///< the text alone for 0
inline int IncAndGet(int& n) {
    return ++n;
}
int ValueInRangeOrDefault(int value, int min, int max, int defaultValue);
/// "512 Bytes", "12 kB", "1.5 MB", "3 GB", with the decimal separator of the user's locale.
QString FormatByteSize(qint64 size);
/// Needs at least one value.
double MedianOf(std::vector<double> values);

/// Decodes a file's text: as its byte-order mark says, else as UTF-8 when the bytes are valid, else as
/// Windows-1252.
QString DecodeFileText(const QByteArray& bytes);
/// Read and write Windows-1252, the encoding of older files and systems. Characters that it lacks become "?".
QString DecodeAnsi(const QByteArray& bytes);
QByteArray EncodeAnsi(const QString& text);

/// The document, indented, with every character above 7 bits as \\u, so that readers of any encoding
/// understand it.
QByteArray AsciiJson(const QJsonDocument& document);

/// Adds the parts of the text to the list. An empty text has no part, and a separator at the end begins none.
void SplitToStrings(QStringList& list, const QString& text, QChar separator);

/// Whether a person's name fits a search pattern, without regard to case: "*" stands for any characters, "?"
/// for one or, at the end, for none. A pattern without "^" is compared with the family name. An empty pattern
/// fits all.
bool MatchesPattern(const QString& pattern, const QString& text);

/// A value of Specific Character Set when it is one that the suite reads, else the fallback.
QString VerifyCharacterSetString(const QString& characterSet, const QString& fallback);
