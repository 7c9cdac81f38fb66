#pragma once

#include <QString>

/// A patient's age as DICOM writes it ("76Y", "3M", "2W", "5D") in the words of the program's language; "N/A"
/// for an empty one.
QString AgeText(const QString& age);
