/*
 * Sets the default colours and derives others from them. Dimming goes from the packed number to
 * channels, then to hue, saturation and value, lowers the value alone, and goes all the way back,
 * so the hue stays about the same. Desktop colours leave before this path, since their low byte is
 * a number and no channel.
 */
#include "core/ColorSettings.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using Channels = std::array<int, 3>;  // red, green, blue

Channels toChannels(TColor color) {
    return {int(color & 0xFF), int(color >> 8 & 0xFF), int(color >> 16 & 0xFF)};
}

TColor fromChannels(const Channels& c) {
    return TColor(c[0]) | TColor(c[1]) << 8 | TColor(c[2]) << 16;
}

struct HueSaturationValue {
    int hue;         // 0 to 359
    int saturation;  // 0 to 99
    int value;       // 0 to 99
};

HueSaturationValue toHsv(const Channels& c) {
    const auto [low, high] = std::minmax_element(c.begin(), c.end());
    const double span = *high - *low;
    double hue = 0;
    if (span > 0) {
        const auto largest = size_t(high - c.begin());
        // The largest channel gives the base 0, 120 or 240. 0x87C4F6 has red 246, green 196 and
        // blue 135: 60 * 61 / 111 gives 33. The 360 below lifts a negative hue, as of red with
        // more blue than green.
        hue = 120.0 * double(largest) + 60.0 * (c[(largest + 1) % 3] - c[(largest + 2) % 3]) / span;
    }
    return {(int(std::lround(hue)) + 360) % 360, *high == 0 ? 0 : int(std::lround(span * 99 / *high)),
            int(std::lround(*high * 99 / 255.0))};
}

Channels fromHsv(const HueSaturationValue& color) {
    // The further the hue is from a channel, and the higher the saturation, the darker the channel.
    const auto channel = [&](double offset) {
        // For red the offset is 5: hue 0 gives place 5 and away 0, full brightness; hue 120 gives
        // place 1 and away 1, the darkest.
        const double place = std::fmod(offset + color.hue / 60.0, 6.0);
        const double away = std::clamp(std::min(place, 4 - place), 0.0, 1.0);
        return int(std::lround(color.value * (1 - color.saturation / 99.0 * away) * 255 / 99.0));
    };
    return {channel(5), channel(3), channel(1)};
}

}  // namespace

// Members are set in the order of their declaration, so a colour must be declared before those
// derived from it.
TColorSettings::TColorSettings()
    : NetworkColor(0x87C4F6),
      NetworkColorLight(GetLightColor(NetworkColor)),
      ImageBoxColor(0xF5DDAD),
      ImageBoxColorLight(GetLightColor(ImageBoxColor)),
      FileSystemColor(ImageBoxColor),
      FileSystemColorLight(GetLightColor(FileSystemColor)),
      TableColumnColor(0xE7E7E7),
      TableColumnLightColor(0xF0F0F0),
      TableFont(clWindowText),
      TableBorder(0xC0C0C0),
      TableFace(clBtnFace),
      TableHeader(clBtnFace),
      TableSelection(NetworkColor),
      ViewerOverlay(clBtnFace),
      TabControl(clBtnFace) {}

TColor TColorSettings::GetAlternateColor(int row) const {
    return row % 2 != 0 ? TableColumnColor : TableColumnLightColor;
}

TColor TColorSettings::GetDimmedColor(TColor color) const {
    // Returning early also spares an undimmed colour the rounding to 0 to 99.
    if (FTableDimFactor == 0 || IsSystemColor(color)) return color;
    HueSaturationValue hsv = toHsv(toChannels(color));
    hsv.value = std::clamp(hsv.value - FTableDimFactor, 0, 99);
    return fromChannels(fromHsv(hsv));
}

TColor TColorSettings::GetLightColor(TColor color) {
    if (IsSystemColor(color)) return color;
    Channels channels = toChannels(color);
    for (int& channel : channels) channel = std::max(channel - 10, 0);
    return fromChannels(channels);
}
