#pragma once

#include <QByteArray>

#include "dicom/Vr.h"

/// Binary numbers and their decimal texts, for the VRs whose values are kept as texts. Several are joined by
/// "\".

/// The numbers as text. A floating-point number gets the shortest text that reads back as the same number.
QByteArray NumbersToText(const uchar* bytes, qint64 length, Vr vr, bool bigEndian);
/// Encodes numbers in little endian. An empty whole number becomes 0, and a part that is no whole number
/// throws Error. Among tags (AT) and floating-point numbers such parts are left out.
QByteArray TextToNumbers(const QByteArray& text, Vr vr);
/// Reverses the order of the bytes in each unit of this size.
void SwapBytes(QByteArray& bytes, int unit);
