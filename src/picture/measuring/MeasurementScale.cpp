/*
 * Works out how large an image pixel is for a given set of points. The constructor settles what
 * can apply to the image: the curves in the header, the bare proportion of a pixel, and one source
 * of real sizes. For() then chooses by where the points lie: a region first, then a curve, then
 * the general size.
 */
#include "picture/measuring/MeasurementScale.h"

#include <algorithm>
#include <cmath>

#include "dicom/DcmHdrObj.h"
#include "picture/HeaderData.h"
#include "picture/ViewMarks.h"
#include "picture/ViewState.h"

namespace {

// Keeps the regions where at least one axis has a unit other than mm. A number outside the table
// counts as no unit.
QList<UltrasoundCurve> curvesOf(const TdcmHdrObj& header) {
    // Units by their number in the file; centimetres are shown as millimetres.
    static const QStringList units{"", "%", "dB", "mm", "s", "Hz", "dB/s", "cm/s"};
    QList<UltrasoundCurve> curves;
    for (int i = 1; const TdcmHdrObj* region = header.GetSubSequenceItem({0x0018, 0x6011}, i); ++i) {
        const auto number = [region](int element) {
            return region->ReadTagValue(0x0018, element).toDouble();
        };
        // A step of 0.05 cm becomes 0.5 mm; the sign is dropped, so sizes are not negative.
        const auto step = [&](int element, const QString& unit) {
            return std::abs(number(element)) * (unit == "mm" ? 10 : 1);
        };
        const QString across = units.value(int(number(0x6024))), up = units.value(int(number(0x6026)));
        const auto isOwn = [](const QString& unit) { return !unit.isEmpty() && unit != "mm"; };
        if (!isOwn(across) && !isOwn(up)) continue;
        const QPointF first(number(0x6018), number(0x601A)), last(number(0x601C), number(0x601E));
        // The last pixel belongs to the area: columns 100 to 199 give a rectangle from 100 to 200.
        curves.append(
            {QRectF(first, last + QPointF(1, 1)), step(0x602C, across), step(0x602E, up), across, up});
    }
    return curves;
}

}  // namespace

MeasurementScale::MeasurementScale(const ViewState& state)
    : MeasurementScale(state.data, state.marks ? CalibrationOf(*state.marks) : std::nullopt,
                       state.image ? state.image->header.get() : nullptr) {}

MeasurementScale::MeasurementScale(const DICOMdata& data, std::optional<QPointF> calibration,
                                   const TdcmHdrObj* header) {
    const QString mm = QStringLiteral("mm");
    if (header) m_curves = curvesOf(*header);
    // Pixels of unknown size keep their proportion, so that angles are those on the screen.
    const TPixelSpacing shape = PixelShape(data);
    // The shorter side becomes 1: a pixel of 0.2 by 0.3 counts as 1 by 1.5.
    const double side = std::min(shape.X, shape.Y);
    m_pixels.x = shape.X / side;
    m_pixels.y = shape.Y / side;
    m_general = m_pixels;
    // A calibration leaves m_regions empty, so it holds inside ultrasound regions too. Where
    // regions are used, points outside them stay in pixels, whatever spacing the header has.
    if (calibration)
        m_general = {calibration->x(), calibration->y(), mm};
    else if (data.HasUSRegion)
        m_regions = data.USRegion;
    else if (data.PixelSpacingPresent && data.PixelSpacing.X > 0 && data.PixelSpacing.Y > 0)
        m_general = {data.PixelSpacing.X, data.PixelSpacing.Y, mm};
}

PixelUnit MeasurementScale::For(const QList<QPointF>& points) const {
    const auto liesIn = [&points](const QRectF& area) {
        return std::all_of(points.begin(), points.end(), [&](QPointF point) { return area.contains(point); });
    };
    for (const TUSRegion& region : m_regions)
        if (liesIn(QRectF(region.RegionRect)))
            return {std::abs(region.SpacingX), std::abs(region.SpacingY), region.PhysicalUnit};
    // all_of is true for an empty list, which would otherwise count as lying in the first curve.
    for (const UltrasoundCurve& curve : m_curves)
        if (!points.isEmpty() && liesIn(curve.place)) return {m_pixels.x, m_pixels.y, m_pixels.name, curve};
    return m_general;
}

double PixelDistanceMM(QPointF p1, QPointF p2, double spacingX, double spacingY) {
    return PixelUnit{spacingX, spacingY, {}}.Length(p1, p2);
}

// Lengths of 8 and 10 give 1 - 0.8 = 0.2, in either order.
double RatioDeviation(double a, double b) {
    return a > 0 && b > 0 ? 1 - std::min(a, b) / std::max(a, b) : 0;
}
