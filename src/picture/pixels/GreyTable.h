#pragma once

#include <QColor>
#include <vector>

#include "dicom/Frames.h"
#include "picture/ViewState.h"

/// The colour of every stored value of a frame: modality and VOI table, window and colour scheme in one
/// look-up. Colour frames have one table for their three samples. Made anew for each window, in
/// well under a millisecond.
class GreyTable {
public:
    GreyTable(const PixelFrame& frame, const GreyScale& grey);

    /// The colours for a frame with one sample per pixel. The index is the stored value, read as a number
    /// without a sign.
    const std::vector<QRgb>& colors() const { return m_colors; }
    const std::vector<quint8>& levels() const { return m_levels; }  ///< table for colour frames

private:
    std::vector<QRgb> m_colors;
    std::vector<quint8> m_levels;
};

/// The VOI LUT Function that holds for a window. LINEAR counts whole units, so a width below 1 gets
/// LINEAR_EXACT.
QString FunctionOf(double width, const QString& function);

/// Whether the values of a frame with one sample per pixel are greys already, so that it needs no window.
bool HoldsGreys(const PixelFrame& frame, const GreyScale& grey);

/// Grey of a modality value by the standard's window, 0 to 1.
double WindowLevel(double value, double width, double center, const QString& function);

/// The modality value of a stored one, by the slope or table of `grey`.
double GreyScaleValue(const PixelFrame& frame, const GreyScale& grey, int stored);
