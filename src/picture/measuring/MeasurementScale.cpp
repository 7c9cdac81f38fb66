#include "picture/measuring/MeasurementScale.h"

#include <algorithm>
#include <cmath>

#include "picture/HeaderData.h"
#include "picture/ViewMarks.h"
#include "picture/ViewState.h"

MeasurementScale::MeasurementScale(const ViewState& state)
    : MeasurementScale(state.data, state.marks ? CalibrationOf(*state.marks) : std::nullopt) {}

MeasurementScale::MeasurementScale(const DICOMdata& data, std::optional<QPointF> calibration) {
    const QString mm = QStringLiteral("mm");
    if (calibration) {
        m_general = {calibration->x(), calibration->y(), mm};
        return;
    }
    // Without a size the proportion still counts: angles are those on the screen, and a calibration keeps it.
    const TPixelSpacing shape = PixelShape(data);
    const double side = std::min(shape.X, shape.Y);
    m_general.x = shape.X / side;
    m_general.y = shape.Y / side;
    if (data.HasUSRegion)
        m_regions = data.USRegion;
    else if (data.PixelSpacingPresent && data.PixelSpacing.X > 0 && data.PixelSpacing.Y > 0)
        m_general = {data.PixelSpacing.X, data.PixelSpacing.Y, mm};
}

PixelUnit MeasurementScale::For(const QList<QPointF>& points) const {
    for (const TUSRegion& region : m_regions) {
        const QRectF area(region.RegionRect);
        const bool holdsAll =
            std::all_of(points.begin(), points.end(), [&](QPointF point) { return area.contains(point); });
        if (holdsAll) return {std::abs(region.SpacingX), std::abs(region.SpacingY), region.PhysicalUnit};
    }
    return m_general;
}

double PixelDistanceMM(QPointF p1, QPointF p2, double spacingX, double spacingY) {
    return PixelUnit{spacingX, spacingY, {}}.Length(p1, p2);
}

double RatioDeviation(double a, double b) {
    return a > 0 && b > 0 ? 1 - std::min(a, b) / std::max(a, b) : 0;
}
