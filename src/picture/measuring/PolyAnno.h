#pragma once

#include <QList>
#include <QPoint>

/// A polygon while it is drawn: points are added until one comes near the first again.
class TPolyAnno {
public:
    /// Adds a point; false when the polygon was closed before. A third or later point closes the polygon when
    /// its x and its y are both less than `closeDistance` away from the first point. It is then dropped, and
    /// so is the point before it, which only followed the mouse.
    bool AddPoint(int x, int y, int closeDistance = 8);
    /// Moves the last point, which follows the mouse. False when the polygon is closed or empty.
    bool ReplaceLastPoint(int x, int y);
    /// Makes the first point active that is less than 5 pixels away in both directions, else none.
    void SetAIifNearPolyPoint(int x, int y);
    void ReplaceActivePoint(int x, int y);

    void ClosePolygon();  ///< without effect below three points
    bool IsOpen() const { return m_isOpen; }
    int GetPointCount() const { return int(m_points.size()); }
    QPoint getPoint(int index) const { return m_points.value(index); }
    const QList<QPoint>& Points() const { return m_points; }
    int ActiveIndex() const { return m_activeIndex; }  ///< -1: none

    bool PointInPoly(QPoint point) const;
    QPoint GetCenterPoint() const;  ///< the middle of the box around the polygon

private:
    QList<QPoint> m_points;
    bool m_isOpen = true;
    int m_activeIndex = -1;
};
