#pragma once

#include <QImage>
#include <QScrollArea>
#include <QWheelEvent>

class QLabel;
class QRubberBand;

/// The page of a document in its scrolling area: turns to the next page at the end of this one, and lets the
/// user mark a part of it.
class PdfPageArea : public QScrollArea {
    Q_OBJECT
public:
    explicit PdfPageArea(QWidget* parent);

    void SetPicture(const QImage& picture);
    void SetNote(const QString& text);
    /// The marked part in shares of the page, null when nothing is marked.
    QRectF Selection() const;
    void ClearSelection();

signals:
    /// The wheel was turned at the end of the page.
    void PageWanted(int step, QWheelEvent* event);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    QLabel* m_sheet;
    QRubberBand* m_mark;
    QPoint m_begin;
};
