#pragma once

#include <QString>

/// Whether a picture file has all of its picture. Readers fill what is missing with grey, or leave out pages,
/// and say nothing. Any thread.

/// All rows of a JPEG. Without its end mark it is whole all the same.
bool IsWholeJpeg(const QString& file);
/// Whether the pages of a TIFF lead on to its last one.
bool IsWholeTiff(const QString& file);
