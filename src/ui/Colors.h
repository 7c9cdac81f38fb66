#pragma once

#include <QColor>

#include "core/ColorSettings.h"

/// A colour of the settings as Qt paints it. Colours of the desktop are those of the style in use.
QColor ToQColor(TColor color);
TColor ToTColor(const QColor& color);

/// `top` laid over `ground` with the given share, 0 to 1.
QColor Blend(const QColor& top, const QColor& ground, double share);
/// Contrast of two opaque colours, 1 to 21, as accessibility rules count it.
double Contrast(const QColor& a, const QColor& b);
