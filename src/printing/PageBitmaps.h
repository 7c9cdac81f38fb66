#pragma once

#include <QByteArray>
#include <QImage>
#include <QString>
#include <optional>

/// Prepares pictures of pages for printers.

/// Pulls the values of all channels away from the middle, a negative amount towards it.
void BitmapContrast(QImage& Bitmap, int Amount);
/// Moves the values towards white, a negative amount towards black. 255 is all the way.
void BitmapBrightness(QImage& Bitmap, int Amount);
/// One grey byte for each pixel, row by row without gaps, as film printers need it.
QByteArray ConvertBitmapToMonochrome2(const QImage& Bitmap);

/// A bitmap file in memory, as printers take it: the header with its colours, and the rows of pixels.
struct TDIB {
    QByteArray Header, Bits;
    int Width = 0, Height = 0;

    QImage ToImage() const;
};
/// Nothing for a file that is no bitmap, is damaged or ends too early. Never takes more than the file holds.
std::optional<TDIB> ReadDIBFromStream(QIODevice& stream);
std::optional<TDIB> LoadBitmapFileAsDIB(const QString& FileName);
