#pragma once

#include <QString>

/// Whether a picture file is complete. Libraries that read pictures fill missing parts with grey, or leave
/// out pages, without an error. Any thread.

/// Whether a JPEG has all of its rows. A missing end mark does not matter.
bool IsWholeJpeg(const QString& file);
/// Whether the chain of pages in a TIFF reaches the last one.
bool IsWholeTiff(const QString& file);
