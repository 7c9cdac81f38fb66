#pragma once

#include <QImage>
#include <QScrollArea>
#include <QWheelEvent>

class QLabel;
class QRubberBand;

/// The page of a document in its scrolling area. Turns to the next page at the end of this one, and lets the
/// user mark a part of it. Only the visible part of a large page has to be drawn.
class PdfPageArea : public QScrollArea {
    Q_OBJECT
public:
    explicit PdfPageArea(QWidget* parent);

    /// Sets the size for another page, or a new size for the same one. The old picture is stretched until
    /// SetPicture.
    void SetPage(QSize size);
    /// The part of the page that has to be drawn: all of a small page, else the visible part and some space
    /// around it.
    QRect PartToDraw() const;
    /// Shows the picture of a part that PartToDraw has named.
    void SetPicture(const QImage& picture, const QRect& part);
    void SetNote(const QString& text);
    /// The marked part in shares of the page, null when nothing is marked.
    QRectF Selection() const;
    void ClearSelection();

signals:
    /// The wheel was turned at the end of the page.
    void PageWanted(int step, QWheelEvent* event);
    /// A part that is not drawn yet has become visible.
    void PartWanted();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    QRect inSight() const;
    void checkPart();

    QLabel* m_sheet;
    QLabel* m_picture;  ///< the part that is drawn
    QRubberBand* m_mark;
    QPoint m_begin;
};
