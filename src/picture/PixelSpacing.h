#pragma once

#include <QString>

/// Size of a pixel in millimetres with the place it was read from. X lies between columns, Y between rows.
struct TPixelSpacing {
    double X = 1.0;
    double Y = 1.0;
    QString TagString;   ///< the value as the file has it, empty when there is none
    QString Identifier;  ///< "PixelSpacing" or "ImagerPixelSpacing"

    bool HasValidPixelSpacing() const { return !TagString.isEmpty() && X > 0 && Y > 0; }
    void ClearRecord() { *this = {}; }
    /// Two spacings are equal when their numbers are, wherever they come from.
    bool operator==(const TPixelSpacing& other) const { return X == other.X && Y == other.Y; }
};
