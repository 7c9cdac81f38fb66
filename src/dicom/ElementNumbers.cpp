/*
 * Converts the binary numbers of DICOM elements to texts joined by backslashes, and back. The VR
 * selects the number type in both directions. Reading accepts either byte order, while writing
 * gives little endian only, so a caller that needs big endian has to turn the bytes afterwards,
 * which SwapBytes can do in place.
 */
#include "dicom/ElementNumbers.h"

#include <QList>
#include <QtEndian>
#include <algorithm>
#include <charconv>
#include <cstdio>

#include "core/Error.h"

namespace {

template <class Number>
void appendNumber(QByteArray& text, Number number) {
    // The longest text of a double, such as -2.2250738585072014e-308, has 24 characters, so the
    // buffer is large enough and the error code needs no check.
    char buffer[32];
    const auto end = std::to_chars(buffer, buffer + sizeof buffer, number).ptr;
    text.append(buffer, end - buffer);
}

template <class Number>
QByteArray joined(const uchar* bytes, qint64 count, bool bigEndian) {
    QByteArray text;
    // Six characters per number is only an estimate to save reallocations; the text can grow
    // beyond it.
    if (count > 8) text.reserve(qsizetype(count) * 6);
    for (qint64 i = 0; i < count; ++i, bytes += sizeof(Number)) {
        if (i) text.append('\\');
        appendNumber(text, bigEndian ? qFromBigEndian<Number>(bytes) : qFromLittleEndian<Number>(bytes));
    }
    return text;
}

// A tag is two 16-bit numbers, each with its own byte order, not one of 32 bits. In little endian
// the bytes 10 00 20 00 give "0010,0020".
QByteArray joinedTags(const uchar* bytes, qint64 count, bool bigEndian) {
    QByteArray text;
    for (qint64 i = 0; i < count; ++i, bytes += 4) {
        const auto part = [&](int at) {
            return bigEndian ? qFromBigEndian<quint16>(bytes + at) : qFromLittleEndian<quint16>(bytes + at);
        };
        char buffer[16];
        std::snprintf(buffer, sizeof buffer, "%s%04X,%04X", i ? "\\" : "", part(0), part(2));
        text.append(buffer);
    }
    return text;
}

template <class Number>
void appendBinary(QByteArray& bytes, Number number) {
    const Number little = qToLittleEndian(number);
    bytes.append(reinterpret_cast<const char*>(&little), sizeof little);
}

// std::from_chars accepts neither blanks nor a plus sign in front, so " +5 " is reduced to "5".
QByteArray trimmedPart(const QByteArray& part) {
    const QByteArray text = part.trimmed();
    return text.startsWith('+') ? text.mid(1) : text;
}

template <class Number>
bool parse(const QByteArray& text, Number& number) {
    const auto result = std::from_chars(text.begin(), text.end(), number);
    // The number must fill the whole text: "12a" fails although 12 could be read.
    return result.ec == std::errc() && result.ptr == text.end();
}

// Encodes whole numbers. A number that does not fit keeps its low bits, so that 65535 and -1 are the same SS.
template <class Number>
QByteArray wholeNumbers(const QList<QByteArray>& parts) {
    QByteArray bytes;
    for (const QByteArray& part : parts) {
        const QByteArray text = trimmedPart(part);
        qint64 number = 0;
        quint64 large = 0;
        // An empty part leaves number at 0. The second attempt, as unsigned, is for values above
        // 9223372036854775807, which only UV can hold in full. In 16 bits, 70000 becomes 4464.
        if (text.isEmpty() || parse(text, number))
            appendBinary(bytes, Number(number));
        else if (parse(text, large))
            appendBinary(bytes, Number(large));
        else
            throw Error(QStringLiteral("\"%1\" is no whole number").arg(QString::fromLatin1(text)));
    }
    return bytes;
}

template <class Number>
QByteArray realNumbers(const QList<QByteArray>& parts) {
    QByteArray bytes;
    for (const QByteArray& part : parts) {
        Number number = 0;
        // A part left out shortens the result, so the values behind it move up by one place.
        if (parse(trimmedPart(part), number)) appendBinary(bytes, number);
    }
    return bytes;
}

QByteArray tags(const QList<QByteArray>& parts) {
    QByteArray bytes;
    for (const QByteArray& part : parts) {
        const QByteArray text = part.trimmed();
        bool isGroup = false, isElement = false;
        const quint16 group = text.left(4).toUShort(&isGroup, 16),
                      element = text.mid(5).toUShort(&isElement, 16);
        // Exactly nine characters, four digits on each side of a separator.
        if (!isGroup || !isElement || text.size() != 9) continue;
        appendBinary(bytes, group);
        appendBinary(bytes, element);
    }
    return bytes;
}

}  // namespace

// The VR must be one with a number size, since the length is divided by it. Every VR not named
// here is read as double.
QByteArray NumbersToText(const uchar* bytes, qint64 length, Vr vr, bool bigEndian) {
    const int size = vr.numberSize();
    const qint64 count = length / size;
    if (vr == "US") return joined<quint16>(bytes, count, bigEndian);
    if (vr == "SS") return joined<qint16>(bytes, count, bigEndian);
    if (vr == "UL") return joined<quint32>(bytes, count, bigEndian);
    if (vr == "SL") return joined<qint32>(bytes, count, bigEndian);
    if (vr == "UV") return joined<quint64>(bytes, count, bigEndian);
    if (vr == "SV") return joined<qint64>(bytes, count, bigEndian);
    if (vr == "AT") return joinedTags(bytes, count, bigEndian);
    // Whole numbers and tags ignore an incomplete one at the end, so 5 bytes of US give two
    // numbers. Floating-point data of a wrong length gives no text at all.
    if (length % size) return {};
    return vr == "FL" ? joined<float>(bytes, count, bigEndian) : joined<double>(bytes, count, bigEndian);
}

QByteArray TextToNumbers(const QByteArray& text, Vr vr) {
    const QList<QByteArray> parts = text.split('\\');
    // Signed and unsigned numbers of one width have the same low bits: -2 as SS and 65534 as US
    // are both FE FF.
    if (vr == "US" || vr == "SS") return wholeNumbers<quint16>(parts);
    if (vr == "UL" || vr == "SL") return wholeNumbers<quint32>(parts);
    if (vr == "UV" || vr == "SV") return wholeNumbers<quint64>(parts);
    if (vr == "AT") return tags(parts);
    return vr == "FL" ? realNumbers<float>(parts) : realNumbers<double>(parts);
}

void SwapBytes(QByteArray& bytes, int unit) {
    // Bytes that fill no whole unit stay as they are: with units of 2, 01 02 03 04 05 becomes 02
    // 01 04 03 05.
    for (char* at = bytes.data(); unit > 1 && bytes.data() + bytes.size() - at >= unit; at += unit)
        std::reverse(at, at + unit);
}
