/*
 * Turns short lists of colour stops into tables with one colour for each of the 256 grey levels,
 * and finds them by number. The stops in schemes() go through tableThrough(), allTables() adds
 * reversed copies, and ColorsOf() keeps the result from its first call on. PaletteOf() stands
 * apart: it builds a new table from the image's own palette on each call.
 */
#include "picture/pixels/ColorSchemes.h"

#include <QHash>
#include <algorithm>
#include <cmath>
#include <vector>

#include "dicom/ValueTables.h"

namespace {

struct Point {
    int value, red, green, blue;
};

// The stops of a scheme must rise strictly from 0 to 255. Two equal values would divide by zero in
// tableThrough(), and levels outside the first and last stop would keep the zero of the empty
// table.
const QHash<int, std::vector<Point>>& schemes() {
    static const QHash<int, std::vector<Point>> all = {
        {1, {{0, 0, 0, 0}, {255, 255, 255, 255}}},
        {2, {{0, 0, 0, 0}, {96, 255, 0, 0}, {192, 255, 255, 0}, {255, 255, 255, 255}}},
        {3,
         {{0, 0, 0, 0},
          {48, 64, 0, 136},
          {96, 0, 72, 232},
          {136, 0, 184, 120},
          {176, 192, 208, 0},
          {216, 255, 136, 0},
          {255, 255, 255, 255}}},
        {4,
         {{0, 0, 0, 0},
          {48, 0, 112, 112},
          {96, 80, 64, 224},
          {144, 224, 0, 104},
          {192, 255, 144, 0},
          {232, 255, 240, 64},
          {255, 255, 255, 255}}},
        {5, {{0, 0, 0, 0}, {96, 120, 72, 8}, {176, 224, 168, 40}, {255, 255, 248, 200}}},
        {6,
         {{0, 0, 0, 0}, {64, 0, 56, 136}, {144, 56, 168, 232}, {208, 176, 232, 255}, {255, 255, 255, 255}}},
        {7, {{0, 0, 0, 0}, {80, 112, 0, 40}, {144, 224, 40, 40}, {200, 255, 168, 120}, {255, 255, 255, 255}}},
        {8, {{0, 0, 0, 0}, {128, 255, 0, 0}, {192, 255, 128, 0}, {255, 255, 255, 255}}},
        {9,
         {{0, 0, 0, 0},
          {40, 0, 0, 168},
          {104, 0, 168, 168},
          {152, 56, 200, 0},
          {200, 240, 224, 0},
          {255, 224, 0, 0}}},
        {10, {{0, 0, 0, 0}, {96, 84, 84, 116}, {192, 168, 200, 200}, {255, 255, 255, 255}}},
        {11, {{0, 0, 0, 0}, {72, 128, 24, 0}, {144, 232, 88, 0}, {208, 255, 208, 80}, {255, 255, 255, 255}}},
        {13,
         {{0, 0, 0, 0},
          {24, 128, 0, 200},
          {72, 0, 0, 255},
          {120, 0, 255, 255},
          {160, 0, 255, 0},
          {208, 255, 255, 0},
          {255, 255, 0, 0}}},
    };
    return all;
}

ColorTable tableThrough(const std::vector<Point>& points) {
    ColorTable table{};
    for (size_t i = 1; i < points.size(); ++i) {
        const Point &a = points[i - 1], &b = points[i];
        // Both ends are included, so an inner stop is written twice, with the same colour: at t =
        // 1 of one stretch and t = 0 of the next.
        for (int v = a.value; v <= b.value; ++v) {
            const double t = double(v - a.value) / (b.value - a.value);
            // In scheme 2, level 48 lies halfway between the stops 0 and 96, so t is 0.5 and red
            // becomes 127.5, rounded to 128.
            const auto mix = [t](int from, int to) { return int(std::nearbyint(from + t * (to - from))); };
            table[v] = qRgb(mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue));
        }
    }
    return table;
}

QHash<int, ColorTable> allTables() {
    QHash<int, ColorTable> tables;
    for (auto scheme = schemes().cbegin(); scheme != schemes().cend(); ++scheme)
        tables.insert(scheme.key(), tableThrough(scheme.value()));
    for (int scheme : {1, 2}) {
        // A copy, so that the positive scheme keeps its order. After reversing, level 0 has the
        // colour that level 255 had.
        ColorTable negative = tables[scheme];
        std::reverse(negative.begin(), negative.end());
        tables.insert(-scheme, negative);
    }
    return tables;
}

}  // namespace

const ColorTable& ColorsOf(int scheme) {
    static const QHash<int, ColorTable> tables = allTables();
    const auto found = tables.constFind(scheme);
    // Grey has to stay in schemes(), as its entry is dereferenced without a check. A number such
    // as 12 ends up here.
    return *(found != tables.cend() ? found : tables.constFind(ColorScheme::Grey));
}

std::shared_ptr<const ColorTable> PaletteOf(const TdcmHdrObj& header) {
    const auto palette = ColorPalette::Read(header);
    if (!palette) return nullptr;
    auto table = std::make_shared<ColorTable>();
    for (int v = 0; v < 256; ++v) {
        const size_t place = palette->Place(v);
        (*table)[v] = qRgb(palette->red[place], palette->green[place], palette->blue[place]);
    }
    return table;
}
