#pragma once

#include <QAbstractListModel>
#include <QBasicTimer>
#include <QListView>
#include <vector>

#include "ui/ThumbBar.h"

/// The thumbnails in order of addition. What was added since the last Reset is not shown yet.
class ThumbModel : public QAbstractListModel {
public:
    using QAbstractListModel::QAbstractListModel;

    std::vector<TThumbImage> Thumbs;
    bool ShowDescriptions = true;

    void Reset(std::vector<TThumbImage> thumbs);
    int rowCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;

private:
    int m_shown = 0;
};

/// The view inside a TThumbBar: paints the cells and turns what the mouse does on them into the bar's
/// signals.
class ThumbList : public QListView {
    Q_OBJECT
public:
    explicit ThumbList(TThumbBar* bar);

    ThumbModel* Model() { return &m_model; }
    /// Lays the cells out anew. Call when the bar's size or its number of thumbnails has changed.
    void FitCells();
    void PictureChanged(int row);
    void SetFramed(int row);

    bool ShowCounts = true;
    bool ShowCaptions = false;

    QSize CellSize() const;
    int CaptionHeight() const;
    void PaintCell(QPainter* painter, const QRect& cell, int row) const;

protected:
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    void FitPicture(size_t row);
    void TurnRings();
    int RowAt(const QPoint& position) const;
    QRect PictureRect(const QRect& cell) const;
    QRect PhasesRect(const QRect& cell) const;
    int PhasesAt(const QPoint& position) const;  ///< row whose multi-phase button lies there, else -1
    void StartDrag(int row);
    void Open(int row);
    void PaintPicture(QPainter* painter, const QRect& area, const TThumbImage& thumb, int row) const;
    void PaintRing(QPainter* painter, const QRect& area) const;

    TThumbBar* m_bar;
    ThumbModel m_model;
    std::vector<QPixmap> m_fitted;
    QBasicTimer m_ringTimer;
    int m_ringAngle = 0;
    int m_framed = -1;
    int m_hotPhases = -1;
    int m_pressedRow = -1;
    QPoint m_pressedAt;
};
