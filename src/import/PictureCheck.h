#pragma once

#include <QString>

/// Whether a picture file has all of its picture. Readers fill what is missing with grey, or leave out pages,
/// and say nothing. Any thread.

/// Whether a JPEG has all of its rows. A missing end mark does not matter.
bool IsWholeJpeg(const QString& file);
/// Whether the chain of pages in a TIFF reaches the last one.
bool IsWholeTiff(const QString& file);
