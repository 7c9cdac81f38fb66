#pragma once

#include <cstdint>
#include <string>

/// Draws the first frame of a stored image, `width` pixels wide, into a bitmap file. Failures are logged.
void CreateThumbnail(uint32_t associationId, const std::string& dicomFile, const std::string& thumbnailFile,
                     int width);
