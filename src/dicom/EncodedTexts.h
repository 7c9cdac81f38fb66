#pragma once

#include <QByteArray>
#include <QString>

// Texts of DICOM elements: bytes in the character set that Specific Character Set (0008,0005) names.

// Never fails: bytes that the set does not know are read in "ISO_IR 100", and without a set as Windows-1252.
// personName: the set starts afresh behind "^" and "=" too.
QString DecodeWithCharacterSet(const QByteArray& bytes, const QString& characterSet, bool personName = false);
// Empty when the set lacks a character of the text.
QByteArray EncodeWithCharacterSet(const QString& text, const QString& characterSet, bool personName = false);

// One byte for each character, and back.
QByteArray StringToRawBytes(const QString& text);
QString RawBytesToString(const QByteArray& bytes, qsizetype count);
