#pragma once

#include <QList>
#include <QPoint>

/// A polygon while it is drawn: points are added until one comes near the first again.
class TPolyAnno {
public:
    /// Adds a point; false when the polygon was closed before. From the third point on, one less than
    /// `closeDistance` from the first in both directions closes it: that point and the one before it, which
    /// only followed the mouse, are dropped.
    bool AddPoint(int x, int y, int closeDistance = 8);
    /// Moves the last point, which follows the mouse. False when the polygon is closed or empty.
    bool ReplaceLastPoint(int x, int y);
    /// Makes the first point active that is less than 5 pixels away in both directions, else none.
    void SetAIifNearPolyPoint(int x, int y);
    void ReplaceActivePoint(int x, int y);

    void ClosePolygon();  ///< with three points or more
    bool IsOpen() const { return m_isOpen; }
    int GetPointCount() const { return int(m_points.size()); }
    QPoint getPoint(int index) const { return m_points.value(index); }
    const QList<QPoint>& Points() const { return m_points; }
    int ActiveIndex() const { return m_activeIndex; }  ///< -1: none

    bool PointInPoly(QPoint point) const;
    QPoint GetCenterPoint() const;  ///< of the box around it

private:
    QList<QPoint> m_points;
    bool m_isOpen = true;
    int m_activeIndex = -1;
};
