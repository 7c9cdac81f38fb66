/*
 * Turns the stored bytes of texts into Unicode and back, and trims values. The decoding itself is
 * left to CharacterSets, which needs the VR as well as the character set; plain ASCII skips it
 * when reading. The raw conversions use no character set and map one byte to one character.
 */
#include "dicom/EncodedTexts.h"

#include <algorithm>

#include "codec/CharacterSets.h"
#include "dicom/DICOM.h"

namespace {

// Whether the bytes mean the same in every character set. An escape sequence would switch to another one.
bool isPlainAscii(const QByteArray& bytes) {
    // Escape is below 0x80 and needs its own test.
    return std::none_of(bytes.begin(), bytes.end(), [](char c) { return quint8(c) > 0x7F || c == 0x1B; });
}

// The part of a text or of bytes between blanks and control characters.
template <class Text, class Code>
Text trimmed(const Text& text, Code codeOf) {
    // With nothing but blanks, both ends meet and the result is empty.
    qsizetype first = 0, end = text.size();
    while (first < end && codeOf(text[first]) <= 32) ++first;
    while (end > first && codeOf(text[end - 1]) <= 32) --end;
    return text.mid(first, end - first);
}

}  // namespace

// Two decoders hold this setting, and both must be told, or they would read the same text
// differently.
void ReadUnnamedTextsIn(const QString& characterSet) {
    CharacterSets::readUnnamedIn(characterSet.toStdString());
    TDICOM::ReadUnnamedTextsIn(characterSet);
}

QByteArray CharacterSetOfUnnamed(const QByteArray& texts) {
    // ASCII needs no character set to be named.
    if (isPlainAscii(texts)) return {};
    return QByteArray::fromStdString(CharacterSets::termOfUnnamed({texts.constData(), size_t(texts.size())}));
}

QString DecodeWithCharacterSet(const QByteArray& bytes, const QString& characterSet, Vr vr) {
    if (isPlainAscii(bytes)) return QString::fromLatin1(bytes);
    const std::string_view view(bytes.constData(), size_t(bytes.size()));
    return QString::fromStdU16String(
        CharacterSets(characterSet.toStdString()).toLikelyUtf16(view, CharacterSets::kindOf(vr.text())));
}

QByteArray EncodeWithCharacterSet(const QString& text, const QString& characterSet, Vr vr) {
    const std::u16string_view view(reinterpret_cast<const char16_t*>(text.utf16()), size_t(text.size()));
    const auto bytes =
        CharacterSets(characterSet.toStdString()).fromUtf16(view, CharacterSets::kindOf(vr.text()));
    // Empty also when the text could not be encoded.
    return bytes ? QByteArray::fromStdString(*bytes) : QByteArray();
}

// Keeps the low byte of each character, so only those up to U+00FF survive the way back through
// RawBytesToString.
QByteArray StringToRawBytes(const QString& text) {
    QByteArray bytes(text.size(), Qt::Uninitialized);
    std::transform(text.begin(), text.end(), bytes.begin(), [](QChar c) { return char(c.unicode() & 0xFF); });
    return bytes;
}

// Too few bytes give a null string, not a shorter one.
QString RawBytesToString(const QByteArray& bytes, qsizetype count) {
    return bytes.size() < count ? QString() : QString::fromLatin1(bytes.constData(), count);
}

QString TrimmedValue(const QString& text) {
    return trimmed(text, [](QChar c) { return c.unicode(); });
}

QByteArray TrimmedValue(const QByteArray& bytes) {
    // Without the cast, bytes above 0x7F could be negative and would be trimmed as blanks.
    return trimmed(bytes, [](char c) { return quint8(c); });
}
