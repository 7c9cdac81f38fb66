#pragma once

#include <QImage>
#include <QWidget>
#include <functional>
#include <optional>

#include "viewer/hanging/ProtocolDraft.h"

/// A small map of the reader's screen: the views of one monitor or two, and each series where it will hang.
///
/// A click chooses a series. A series that is dragged to another view changes places with the one there; one
/// that is dragged out of the screen is taken away. Series can also be dropped here from a thumbnail bar.
class ScreenMap : public QWidget {
    Q_OBJECT
public:
    struct Series {
        QImage picture;  ///< null until it is made
        QString description;
    };
    static constexpr int betweenScreens = 14;

    /// Without `series` it shows the empty views. The draft outlives this widget; call update() when it
    /// changes. `monitor`: the size of a monitor's area for views, which gives the map its shape.
    ScreenMap(const ProtocolDraft& draft, QSize monitor, std::function<Series(int series)> series = {});

    void SetChosen(int series);
    /// The middle of a view; tests click there.
    QPoint PointOf(const ProtocolDraft::Place& place) const { return areaOf(place).center(); }

    QSize sizeHint() const override { return {600, 292}; }
    QSize minimumSizeHint() const override { return {300, 120}; }

signals:
    void SeriesChosen(int series);
    /// The user has moved a series. Number 0 means that it was taken away.
    void SeriesPlaced(int series, ProtocolDraft::Place place);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    QRect screenOf(int monitor) const;
    QRect areaOf(const ProtocolDraft::Place& place) const;
    std::optional<ProtocolDraft::Place> placeAt(QPoint point) const;
    void paintSeries(QPainter& painter, const QRect& area, int series) const;

    const ProtocolDraft& m_draft;
    QSize m_monitor;
    std::function<Series(int)> m_series;
    int m_chosen = -1;
    int m_pressed = -1;  ///< the series under the mouse button
    QPoint m_pressedAt;
    std::optional<QPoint> m_draggedTo;
};
