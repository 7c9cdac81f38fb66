#pragma once

#include <QByteArray>

#include "dicom/Vr.h"

/// Binary numbers and their decimal texts, for the VRs whose values are kept as texts. Several are joined by
/// "\".

/// Floating-point numbers get the shortest text that reads back as the same number.
QByteArray NumbersToText(const uchar* bytes, qint64 length, Vr vr, bool bigEndian);
/// Little endian. An empty text becomes one 0, except for AT and floating-point numbers, of which a part that
/// is no number is left out. Throws Error for a part that is no whole number where one belongs.
QByteArray TextToNumbers(const QByteArray& text, Vr vr);
/// Reverses the order of the bytes in each unit of this size.
void SwapBytes(QByteArray& bytes, int unit);
