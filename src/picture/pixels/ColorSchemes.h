#pragma once

#include <QColor>
#include <array>
#include <memory>

class TdcmHdrObj;

using ColorTable = std::array<QRgb, 256>;

namespace ColorScheme {
inline constexpr int Grey = 1;
inline constexpr int GreyNegative = -1;
}  // namespace ColorScheme

/// Colours for grey levels 0 to 255. Numbers 1 to 11 and 13 are schemes, -1 and -2 the negatives of 1 and 2;
/// any other number gives plain grey. The table lives as long as the program.
const ColorTable& ColorsOf(int scheme);

/// The scheme that an image has by itself: the negative one makes a MONOCHROME1 image positive.
inline int NaturalScheme(int monochrome) {
    return monochrome == 1 ? ColorScheme::GreyNegative : ColorScheme::Grey;
}

/// The image's own palette, for the stored values 0 to 255. Null when the image has none.
std::shared_ptr<const ColorTable> PaletteOf(const TdcmHdrObj& header);
