/*
 * Collects the corners of a polygon during drawing and later moves single ones. Adding and
 * replacing the last point work only while it is open; moving a corner needs an active index, set
 * by a search beforehand.
 */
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
    if (!m_isOpen) return false;
    m_points += QPoint(x, y);
    if (m_points.size() >= 3 && isNear(m_points.last(), m_points.first(), closeDistance)) {
        m_isOpen = false;
        // Of A, B, C, the mouse point and a click near A, only A, B and C remain.
        m_points.resize(m_points.size() - 2);
    }
    return true;
}

bool TPolyAnno::ReplaceLastPoint(int x, int y) {
    if (!m_isOpen || m_points.isEmpty()) return false;
    m_points.last() = {x, y};
    return true;
}

void TPolyAnno::SetAIifNearPolyPoint(int x, int y) {
    // Also the loop condition: the search ends at the first hit.
    m_activeIndex = -1;
    for (int i = 0; i < m_points.size() && m_activeIndex < 0; ++i)
        if (isNear(m_points[i], {x, y}, 5)) m_activeIndex = i;
}

void TPolyAnno::ReplaceActivePoint(int x, int y) {
    // The list may have shrunk since the index was set.
    if (m_activeIndex >= 0 && m_activeIndex < m_points.size()) m_points[m_activeIndex] = {x, y};
}

void TPolyAnno::ClosePolygon() {
    if (m_points.size() > 2) m_isOpen = false;
}

bool TPolyAnno::PointInPoly(QPoint point) const {
    TPlanarPolygon polygon;
    for (QPoint corner : m_points) polygon.push_back(QPointF(corner));
    return PlanarMath::Contains(polygon, QPointF(point));
}

QPoint TPolyAnno::GetCenterPoint() const {
    if (m_points.isEmpty()) return {};
    const QRect box = QPolygon(m_points).boundingRect();
    // QRect's right and bottom are the largest coordinates themselves, so 10 and 20 give 15.
    return {(box.left() + box.right()) / 2, (box.top() + box.bottom()) / 2};
}
