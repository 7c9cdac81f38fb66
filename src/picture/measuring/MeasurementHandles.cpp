#include "picture/measuring/MeasurementHandles.h"

#include <QPolygon>
#include <cmath>

#include "picture/measuring/MeasurementValues.h"

namespace {

constexpr double reach = 8;  // screen pixels

QPointF center(const QList<QPoint>& points) {
    const QRect box = QPolygon(points).boundingRect();
    return QPointF(box.left() + box.right(), box.top() + box.bottom()) / 2;
}

}  // namespace

QList<MeasurementHandle> HandlesOf(const MeasurementEntry& entry) {
    QList<MeasurementHandle> handles;
    const auto add = [&](int point) { handles += MeasurementHandle{point, QPointF(entry.points[point])}; };
    const auto addWhole = [&](QPointF at) { handles += MeasurementHandle{MeasurementHandle::Whole, at}; };

    if (entry.norbergPart >= 3) {
        add(3);
        return handles;
    }
    switch (entry.kind) {
        case Measurement::Rectangle:
        case Measurement::Ellipse:
        case Measurement::Shutter:
        case Measurement::Polygon:
            for (int i = 0; i < entry.points.size(); ++i) add(i);
            addWhole(center(entry.points));
            break;
        case Measurement::Perpendicular:
            if (entry.pointToLine) {
                add(3);
                addWhole(entry.points[2]);
            } else {
                for (int i : {0, 1, 2, 3}) add(i);
            }
            addWhole(entry.points[4]);
            break;
        case Measurement::Annotation:
            // Without an arrow there is one place, and it moves the text.
            if (entry.points[0] == entry.points[1])
                addWhole(entry.points[0]);
            else
                for (int i : {0, 1}) add(i);
            break;
        default:
            for (int i : OwnPoints(entry)) add(i);
    }
    return handles;
}

std::optional<GrabbedHandle> HitTestHandle(const ViewMarks& marks, const ViewGeometry& geometry,
                                           QPoint screen) {
    if (!QRect(QPoint(0, 0), geometry.clientSize()).contains(screen)) return std::nullopt;
    for (const ViewMarks::Mark& mark : marks.entries)
        for (const MeasurementHandle& handle : HandlesOf(mark.entry)) {
            const QPointF away = geometry.screenFromImage(handle.image) - screen;
            if (std::abs(away.x()) < reach && std::abs(away.y()) < reach)
                return GrabbedHandle{mark.id, handle.point};
        }
    return std::nullopt;
}
