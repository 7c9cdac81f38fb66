/*
 * Works out the colour of each possible stored value once, so that it need not be computed per
 * pixel. A grey value passes through the rescale or modality table, the VOI table, the window, the
 * presentation table and the colour scheme, in this order. completed() supplies a missing window
 * beforehand, and shapeOf() picks the curve that levelIn() follows. Colour frames take a shorter
 * way and get just 256 levels.
 */
#include "picture/pixels/GreyTable.h"

#include <algorithm>
#include <cmath>

#include "picture/pixels/ColorSchemes.h"

namespace {

// The window that leaves 8-bit values as they are.
constexpr double neutralWidth = 255, neutralCenter = 127;

// Both window formulas below would turn 127 into 128 with the neutral window, so it has to be
// recognised and passed over.
bool changesNothing(const GreyScale& grey) {
    return grey.width <= 0 || (grey.width == neutralWidth && grey.center == neutralCenter);
}

// Adds a window for the whole range of values when there is none. Without one 16-bit values would have no
// grey at all.
GreyScale completed(const PixelFrame& frame, GreyScale grey) {
    if (grey.width > 0) return grey;
    if (grey.voiTable) {
        // The window applies to what the table puts out: 12 bits give width 4096 and centre 2048.
        grey.width = std::ldexp(1.0, grey.voiTable->bits);
        grey.center = grey.width / 2;
        return grey;
    }
    // Unsigned 12-bit values with slope 1, intercept -1024 and no shift run from -1024 to 3071,
    // which gives width 4096 and centre 1024.
    const int half = 1 << (frame.bitsStored - 1);
    const double lowest = GreyScaleValue(frame, grey, frame.isSigned ? -half : 0);
    const double highest = GreyScaleValue(frame, grey, frame.isSigned ? half - 1 : 2 * half - 1);
    // A negative slope swaps the two ends, hence the absolute value and the minimum.
    grey.width = std::abs(highest - lowest) + 1;
    grey.center = std::min(lowest, highest) + grey.width / 2;
    return grey;
}

enum class Shape { Linear, LinearExact, Sigmoid };

Shape shapeOf(double width, const QString& given) {
    const QString function = FunctionOf(width, given);
    if (function == QLatin1String("SIGMOID")) return Shape::Sigmoid;
    return function == QLatin1String("LINEAR_EXACT") ? Shape::LinearExact : Shape::Linear;
}

double levelIn(double value, double width, double center, Shape shape) {
    if (shape == Shape::Sigmoid) return 1 / (1 + std::exp(-4 * (value - center) / width));
    if (shape == Shape::LinearExact) return std::clamp((value - center) / width + 0.5, 0.0, 1.0);
    // A step instead of a ramp, which also keeps the next line from dividing by zero at width 1.
    if (width <= 1) return value <= center - 0.5 ? 0 : 1;
    // With width 400 and centre 40, the value -160 gives 0 and 239 gives 1.
    return std::clamp((value - (center - 0.5)) / (width - 1) + 0.5, 0.0, 1.0);
}

std::vector<quint8> levelsOfColorFrame(const GreyScale& grey) {
    std::vector<quint8> levels(256);
    // A factor in 65536ths, cut to a whole number. Width 128 gives 131072, so with centre 100 the
    // value 132 becomes 64 + 128 = 192. Widths below 1 count as 1.
    const double factor = std::trunc(65536 * (256.0 / std::max(1.0, grey.width)));
    for (int v = 0; v < 256; ++v)
        levels[v] = changesNothing(grey)
                        ? v
                        : std::clamp(int(std::trunc((v - grey.center) * factor / 65536)) + 128, 0, 255);
    return levels;
}

}  // namespace

double GreyScaleValue(const PixelFrame& frame, const GreyScale& grey, int stored) {
    const double value = std::ldexp(double(stored), frame.shift);
    return grey.modalityTable ? grey.modalityTable->at(value) : grey.slope * value + grey.intercept;
}

QString FunctionOf(double width, const QString& function) {
    const bool linear = function.isEmpty() || function == QLatin1String("LINEAR");
    // LINEAR would make a hard step of so narrow a window. LINEAR_EXACT keeps the grades between:
    // with width 0.5 and centre 0.25, the value 0.25 gives 0.5.
    return linear && width < 1 ? QStringLiteral("LINEAR_EXACT") : function;
}

bool HoldsGreys(const PixelFrame& frame, const GreyScale& grey) {
    return frame.bitsStored == 8 && !frame.isSigned && !grey.modalityTable && grey.slope == 1 &&
           grey.intercept == 0;
}

double WindowLevel(double value, double width, double center, const QString& function) {
    return levelIn(value, width, center, shapeOf(width, function));
}

GreyTable::GreyTable(const PixelFrame& frame, const GreyScale& given) {
    // Colour frames fill m_levels and leave m_colors empty.
    if (frame.samples == 3) {
        m_levels = levelsOfColorFrame(given);
        return;
    }
    const GreyScale grey = completed(frame, given);
    const ColorTable& scheme = ColorsOf(grey.scheme);
    const ValueTable* presentation = grey.presentationTable.get();
    const auto color = [&](double level) {
        level = std::clamp(level, 0.0, 1.0);
        if (presentation)  // level 0 gets the first entry, whatever value that is for
            level = presentation->at(presentation->first + level * double(presentation->entries.size() - 1)) /
                    (std::ldexp(1.0, presentation->bits) - 1);
        // Adding 0.5 rounds to the nearest entry, and the clamp keeps the index within 0 to 255.
        return scheme[size_t(255 * std::clamp(level, 0.0, 1.0) + 0.5)];
    };
    const Shape shape = shapeOf(grey.width, grey.function);
    const double unit = std::ldexp(1.0, frame.shift);
    // Looks at the given window, since completed() has put one in place of a missing window that
    // changesNothing() would not recognise.
    const bool neutral = HoldsGreys(frame, grey) && changesNothing(given) && !grey.voiTable;
    // One entry for each bit pattern of the allocated size, not just for the stored bits, so that
    // any raw value is a valid index.
    m_colors.resize(frame.bitsAllocated == 8 ? 256 : 65536);
    for (size_t raw = 0; raw < m_colors.size(); ++raw) {
        // In a signed 16-bit frame, index 65535 stands for -1 and index 32768 for -32768.
        const double stored = unit * (frame.isSigned && frame.bitsAllocated == 16 ? qint16(raw) : int(raw));
        double level = stored / 255;
        if (!neutral) {
            double value =
                grey.modalityTable ? grey.modalityTable->at(stored) : grey.slope * stored + grey.intercept;
            if (grey.voiTable) value = grey.voiTable->at(value);
            level = levelIn(value, grey.width, grey.center, shape);
        }
        m_colors[raw] = color(level);
    }
}
