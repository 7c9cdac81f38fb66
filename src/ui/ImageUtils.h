#pragma once

#include <QImage>
#include <QString>

/// Functions for pictures in windows: thumbnails, previews, captures. Not for pixels that are measured.

/// Changes the size. Method 0 repeats or drops pixels, every other one smooths. False, and no change, for an
/// empty picture.
bool ResampleBitmap(QImage& Bitmap, int NewWidth, int NewHeight, int Method);

/// Puts the picture, its proportions kept, into the middle of one of the given size. An empty picture becomes
/// a black one of 200 x 200.
void FitBitmapToSize(QImage& Bitmap, int Width, int Height, const QColor& BackColor = Qt::black,
                     bool DrawFrame = true);
/// Like FitBitmapToSize, but an empty picture becomes one of the given size that says "No Image".
void DrawNoImagePlaceholder(QImage& Bitmap, int Width, int Height, const QColor& BackColor = Qt::black,
                            bool DrawFrame = true);

/// Turns a colour picture into one of 256 greys. False, and no change, for a picture that is grey or empty.
bool ConvertTo8BitGray(QImage& Bitmap);

/// Replaces an existing file. False when it cannot be written; the old file is then still there.
bool SaveBitmapAsJpeg(const QImage& Bitmap, const QString& FileName, int Quality = 100);

/// Moves files that match the mask and were last changed more than `Days` days ago to the recycle bin.
/// Folders stay, and so does what cannot be deleted.
void DeleteFilesOlderThan(const QString& Folder, const QString& Mask, int Days);
