/*
 * Projects handles to the screen and measures there, so that the reach is the same at any zoom; of
 * overlapping handles the one earlier in the marks wins.
 */
#include "picture/measuring/MeasurementHandles.h"

#include <cmath>

std::optional<GrabbedHandle> HitTestHandle(const ViewMarks& marks, const ViewGeometry& geometry,
                                           QPoint screen, double ratio) {
    // At a ratio of 1.5 the reach is 12 view pixels.
    const double reach = 8 * ratio;
    if (!QRect(QPoint(0, 0), geometry.clientSize()).contains(screen)) return std::nullopt;
    for (const ViewMarks::Mark& mark : marks.entries)
        for (const MeasurementHandle& handle : KindOf(mark.entry).Handles(mark.entry)) {
            const QPointF away = geometry.screenFromImage(handle.image) - screen;
            if (std::abs(away.x()) < reach && std::abs(away.y()) < reach)
                return GrabbedHandle{mark.id, handle.point};
        }
    return std::nullopt;
}
