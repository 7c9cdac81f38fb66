#include "ui/Colors.h"

#include <cmath>

#include "ui/Styles.h"

namespace {

QColor desktopColor(int number) {
    const StyleColors& colors = StyleColors::Current();
    switch (number) {
        case 5:
            return colors.Base;
        case 4:
            return colors.Menu;
        case 13:
            return colors.Highlight;
        case 14:
            return colors.HighlightText;
        case 15:
            return colors.Window;
        case 16:
            return colors.BevelShadow;
        case 17:
            return colors.Disabled;
        case 20:
            return colors.BevelLight;
        case 24:
            return colors.ToolTip;
        default:
            return colors.Text;
    }
}

double luminance(const QColor& color) {
    const auto linear = [](double c) {
        return c <= 0.04045 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

}  // namespace

QColor ToQColor(TColor color) {
    if (IsSystemColor(color)) return desktopColor(color & 0xFF);
    return QColor(color & 0xFF, (color >> 8) & 0xFF, (color >> 16) & 0xFF);
}

TColor ToTColor(const QColor& color) {
    return TColor(color.red()) | TColor(color.green()) << 8 | TColor(color.blue()) << 16;
}

QColor Blend(const QColor& top, const QColor& ground, double share) {
    const auto mix = [share](int a, int b) { return qRound(a * share + b * (1 - share)); };
    return QColor(mix(top.red(), ground.red()), mix(top.green(), ground.green()),
                  mix(top.blue(), ground.blue()));
}

double Contrast(const QColor& a, const QColor& b) {
    const double first = luminance(a), second = luminance(b);
    return (qMax(first, second) + 0.05) / (qMin(first, second) + 0.05);
}
