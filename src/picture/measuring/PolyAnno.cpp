#include "picture/measuring/PolyAnno.h"

#include <QPolygon>
#include <cstdlib>

#include "picture/measuring/PlanarMath.h"

namespace {

bool isNear(QPoint a, QPoint b, int distance) {
    return std::abs(a.x() - b.x()) < distance && std::abs(a.y() - b.y()) < distance;
}

}  // namespace

bool TPolyAnno::AddPoint(int x, int y, int closeDistance) {
    if (!isOpen) return false;
    points += QPoint(x, y);
    if (points.size() >= 3 && isNear(points.last(), points.first(), closeDistance)) {
        isOpen = false;
        points.resize(points.size() - 2);
    }
    return true;
}

bool TPolyAnno::ReplaceLastPoint(int x, int y) {
    if (!isOpen || points.isEmpty()) return false;
    points.last() = {x, y};
    return true;
}

void TPolyAnno::SetAIifNearPolyPoint(int x, int y) {
    activeIndex = -1;
    for (int i = 0; i < points.size() && activeIndex < 0; ++i)
        if (isNear(points[i], {x, y}, 5)) activeIndex = i;
}

void TPolyAnno::ReplaceActivePoint(int x, int y) {
    if (activeIndex >= 0 && activeIndex < points.size()) points[activeIndex] = {x, y};
}

void TPolyAnno::ClosePolygon() {
    if (points.size() > 2) isOpen = false;
}

bool TPolyAnno::PointInPoly(QPoint point) const {
    TPlanarPolygon polygon;
    for (QPoint corner : points) polygon.push_back(QPointF(corner));
    return PlanarMath::Contains(polygon, QPointF(point));
}

QPoint TPolyAnno::GetCenterPoint() const {
    if (points.isEmpty()) return {};
    const QRect box = QPolygon(points).boundingRect();
    return {(box.left() + box.right()) / 2, (box.top() + box.bottom()) / 2};
}
