#pragma once

#include <QSet>
#include <QWidget>

#include "viewer/phases/MultiPhaseManager.h"

/// Curves over time with their axes. When there are several, each has its number at its end.
class CurveChart : public QWidget {
    Q_OBJECT
public:
    explicit CurveChart(QWidget* parent = nullptr);

    void SetCurves(const QList<TimeCurve>& curves);
    void SetCurveVisible(int curve, bool visible);
    /// Draws the same curves in colours for white paper.
    void DrawOnPaper(QPainter& painter, const QRect& area) const;
    static QColor CurveColor(int curve, bool isDark);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QList<TimeCurve> m_curves;
    QSet<int> m_hidden;
};
