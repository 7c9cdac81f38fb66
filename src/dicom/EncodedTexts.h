#pragma once

#include <QByteArray>
#include <QString>

#include "dicom/Vr.h"

class TdcmHdrObj;

/// Texts of DICOM elements: bytes in the character set that Specific Character Set (0008,0005) names. The VR
/// tells where within a value the set starts afresh.

/// Sets the character set for texts that name none and whose bytes fit it. Call at the start of a program,
/// and when the user chooses another one.
void ReadUnnamedTextsIn(const QString& characterSet);
/// The character set that an object has to name when it receives texts from an object that names none. Empty
/// when all texts are ASCII.
QByteArray CharacterSetOfUnnamed(const QByteArray& texts);

/// The character set that a copy of the object's texts has to name: the object's own, or the one in which its
/// texts are read. Empty when the copy needs none.
QByteArray CharacterSetOfCopies(const TdcmHdrObj& object);

/// Never fails: a text that does not fit its character set is read in "ISO_IR 100" or, when it does not fit
/// that either, like a text that names no set.
QString DecodeWithCharacterSet(const QByteArray& bytes, const QString& characterSet, Vr vr = "LO");
/// Empty when the set lacks a character of the text.
QByteArray EncodeWithCharacterSet(const QString& text, const QString& characterSet, Vr vr = "LO");

/// Convert each character to the low byte of its code, and such bytes back to a text of `count` characters.
/// The text is empty when there are fewer bytes.
QByteArray StringToRawBytes(const QString& text);
QString RawBytesToString(const QByteArray& bytes, qsizetype count);

/// The value as it is shown, without blanks and control characters at both ends.
QString TrimmedValue(const QString& text);
QByteArray TrimmedValue(const QByteArray& bytes);
