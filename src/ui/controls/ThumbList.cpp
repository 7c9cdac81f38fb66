/*
 * Shows the thumbnails of a TThumbBar in one line and turns mouse and keys into signals of that
 * bar. A reset of the model makes FitCells() scale the pictures into m_fitted, which has one entry
 * per thumbnail, and the delegate hands each cell to PaintCell(). Thumbnails without a picture get
 * a turning ring, driven by a timer, until PictureChanged() brings theirs. The handlers for press,
 * move and release share m_pressedRow, which tells a click from a drag.
 */
#include "ui/controls/ThumbList.h"

#include <QApplication>
#include <QDrag>
#include <QMetaMethod>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QStyledItemDelegate>
#include <algorithm>

#include "ui/Icons.h"
#include "ui/Styles.h"
#include "ui/controls/ThumbDrag.h"
#include "ui/language/Texts.h"

namespace {

constexpr int pictureFrame = 4;  // 2 pixels of line and 2 of air around a picture
constexpr int phasesSize = 18;
constexpr int ringStep = 80;  // ms

class ThumbDelegate : public QStyledItemDelegate {
public:
    explicit ThumbDelegate(ThumbList* list) : QStyledItemDelegate(list), m_list(list) {}
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        // The look depends on state of the list, such as the framed row and the button under the
        // mouse, so the list paints the cell itself.
        m_list->PaintCell(painter, option.rect, index.row());
    }
    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
        return m_list->CellSize();
    }

private:
    ThumbList* m_list;
};

// Paints the count with a dark edge, so that it can be read on any picture.
void paintCount(QPainter* painter, QPoint topLeft, const TThumbImage& thumb) {
    QFont font = painter->font();
    font.setBold(true);
    if (thumb.Monitor > 0) {
        const int size = QFontMetrics(font).height();
        const QString icon = QStringLiteral("monitor-%1").arg(thumb.Monitor);
        painter->drawPixmap(topLeft,
                            NyIconPixmap(icon, size, Qt::white, painter->device()->devicePixelRatioF()));
        // topLeft is a copy, so moving it shifts just the text: an icon of 14 pixels moves it by
        // 16.
        topLeft.rx() += size + 2;
    }
    const QString& text = thumb.Count;
    QPainterPath path;
    // addText() wants the base line, not the upper edge, hence the ascent.
    path.addText(topLeft.x(), topLeft.y() + QFontMetrics(font).ascent(), font, text);
    // The edge is drawn before the fill, which covers the half of the line that lies inside the
    // letters.
    painter->strokePath(path, QPen(QColor(0, 0, 0, 200), 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter->fillPath(path, Qt::white);
}

}  // namespace

void ThumbModel::Reset(std::vector<TThumbImage> thumbs) {
    beginResetModel();
    Thumbs = std::move(thumbs);
    // rowCount() returns this number and not the size of Thumbs, so entries appended later stay
    // out of the view until it is raised. It must not exceed that size, since data() uses the row
    // without a check.
    m_shown = int(Thumbs.size());
    endResetModel();
}

int ThumbModel::rowCount(const QModelIndex& parent) const {
    // A list has no children, so a valid parent has no rows.
    return parent.isValid() ? 0 : m_shown;
}

QVariant ThumbModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const TThumbImage& thumb = Thumbs[index.row()];
    switch (role) {
        case Qt::ToolTipRole:
            return ShowDescriptions ? ToolTipText(thumb.Description) : QVariant();
        case Qt::DisplayRole:
        case Qt::AccessibleTextRole:
            return thumb.Description;
        default:
            return {};
    }
}

ThumbList::ThumbList(TThumbBar* bar) : QListView(bar), m_bar(bar) {
    setModel(&m_model);
    setItemDelegate(new ThumbDelegate(this));
    setFlow(LeftToRight);
    setWrapping(false);
    setUniformItemSizes(true);
    setSelectionMode(NoSelection);
    setHorizontalScrollMode(ScrollPerPixel);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Needed for move events without a pressed button, by which the phases button lights up.
    setMouseTracking(true);
    viewport()->setAutoFillBackground(false);
    connect(&m_model, &QAbstractItemModel::modelReset, this, [this] {
        // Both are rows of the former list and would point to other thumbnails.
        m_hotPhases = m_pressedRow = -1;
        FitCells();
        TurnRings();
    });
}

// Turns the rings as long as a picture is missing.
void ThumbList::TurnRings() {
    // A timer that runs is left alone: starting it again for each picture that arrives would put
    // off its next step.
    const bool loading = std::any_of(m_model.Thumbs.begin(), m_model.Thumbs.end(),
                                     [](const TThumbImage& thumb) { return thumb.Picture.isNull(); });
    if (!loading)
        m_ringTimer.stop();
    else if (!m_ringTimer.isActive())
        m_ringTimer.start(ringStep, this);
}

void ThumbList::FitCells() {
    // Empties the old pixmaps and brings the list to the length of Thumbs, on which PaintPicture()
    // relies. It must run again when the thumbnail size changes, as the pixmaps are made for that
    // size.
    m_fitted.assign(m_model.Thumbs.size(), {});
    for (size_t row = 0; row < m_fitted.size(); ++row) FitPicture(row);
    scheduleDelayedItemsLayout();
}

void ThumbList::FitPicture(size_t row) {
    const int edge = m_bar->GetThumbSize() - 2 * pictureFrame;
    const QImage& picture = m_model.Thumbs[row].Picture;
    if (edge <= 0 || picture.isNull()) return;
    const qreal ratio = devicePixelRatioF();
    // Scaled to device pixels so that it is sharp on a dense screen. A thumbnail size of 100
    // leaves an edge of 92; with a ratio of 1.5 a picture of 512 x 256 becomes 138 x 69 and is
    // shown as 92 x 46.
    m_fitted[row] = QPixmap::fromImage(
        picture.scaled(QSize(edge, edge) * ratio, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    m_fitted[row].setDevicePixelRatio(ratio);
}

void ThumbList::PictureChanged(int row) {
    // The cast turns a negative row into a huge number, so this check refuses it too.
    if (size_t(row) >= m_fitted.size()) return;  // added, but not shown yet
    FitPicture(size_t(row));
    TurnRings();
    update(m_model.index(row));
}

// A negative row takes the frame away and leaves the current row as it is. Otherwise the row also
// becomes the current one, which can send ThumbReached through currentChanged().
void ThumbList::SetFramed(int row) {
    m_framed = row;
    if (row >= 0) {
        const QModelIndex index = m_model.index(row);
        setCurrentIndex(index);
        scrollTo(index);
    }
    // Repaints the whole view, since the former row has to lose its frame as well.
    viewport()->update();
}

int ThumbList::CaptionHeight() const {
    return ShowCaptions ? fontMetrics().height() : 0;
}

QSize ThumbList::CellSize() const {
    const int size = m_bar->GetThumbSize();
    return {size, size + CaptionHeight()};
}

QRect ThumbList::PictureRect(const QRect& cell) const {
    // The picture is centred, since the view can make a cell higher than it.
    const int size = CellSize().width();
    // A cell 136 high with a CellSize() height of 116 puts the picture 10 pixels lower. A cell
    // that is too low starts at its upper edge.
    const int top = cell.y() + qMax(0, cell.height() - CellSize().height()) / 2;
    return QRect(cell.x(), top, size, size)
        .adjusted(pictureFrame, pictureFrame, -pictureFrame, -pictureFrame);
}

// Must give the same rectangle as the one in PaintPicture(), or clicks would miss the button that
// is seen. Two pixels stay free to the right and below.
QRect ThumbList::PhasesRect(const QRect& cell) const {
    const QRect picture = PictureRect(cell);
    return {picture.right() - phasesSize - 1, picture.bottom() - phasesSize - 1, phasesSize, phasesSize};
}

void ThumbList::PaintCell(QPainter* painter, const QRect& cell, int row) const {
    const StyleColors& colors = StyleColors::Current();
    const TThumbImage& thumb = m_model.Thumbs[row];
    const QRect picture = PictureRect(cell);
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    // The ground shows beside a picture that is not square, and through a pale one.
    painter->fillRect(picture, Qt::black);
    if (thumb.Picture.isNull())
        PaintRing(painter, picture);
    else
        PaintPicture(painter, picture, thumb, row);

    const QRect frame = picture.adjusted(-pictureFrame, -pictureFrame, pictureFrame, pictureFrame);
    painter->setBrush(Qt::NoBrush);
    if (row == m_framed) {
        painter->setPen(QPen(colors.ButtonHot, 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        // The line is 2 pixels wide and centred on the rectangle, so moving it in by 1 keeps it
        // inside the cell. The framed row does not get the mark of the keyboard focus as well.
        painter->drawRect(frame.adjusted(1, 1, -1, -1));
    } else if (hasFocus() && row == currentIndex().row()) {
        painter->setPen(colors.Link);
        // The half pixel puts the thin line on pixel centres, as antialiasing would otherwise
        // spread it over two pixels.
        painter->drawRect(QRectF(frame).adjusted(1.5, 1.5, -1.5, -1.5));
    }
    if (ShowCaptions) {
        const QRect line(cell.x() + 2, picture.bottom() + pictureFrame, cell.width() - 4, CaptionHeight());
        painter->setPen(thumb.IsPale ? colors.Muted : colors.Text);
        painter->drawText(line, Qt::AlignCenter | Qt::TextSingleLine,
                          fontMetrics().elidedText(thumb.Description, Qt::ElideRight, line.width()));
    }
    painter->restore();
}

void ThumbList::PaintPicture(QPainter* painter, const QRect& area, const TThumbImage& thumb, int row) const {
    const QPixmap& fitted = m_fitted[row];
    if (thumb.IsPale) painter->setOpacity(0.4);
    // The size of the pixmap is in device pixels and the area is not, so it is divided by the
    // ratio before centring.
    const QSize size = (QSizeF(fitted.size()) / fitted.devicePixelRatio()).toSize();
    painter->drawPixmap(area.x() + (area.width() - size.width()) / 2,
                        area.y() + (area.height() - size.height()) / 2, fitted);
    // The count and the phases button stay fully visible on a pale picture.
    painter->setOpacity(1);
    if (ShowCounts && !thumb.Count.isEmpty()) paintCount(painter, area.topLeft() + QPoint(3, 1), thumb);
    if (thumb.IsMemberOfSequenceGroup) {
        const QRect button(area.right() - phasesSize - 1, area.bottom() - phasesSize - 1, phasesSize,
                           phasesSize);
        painter->setPen(Qt::NoPen);
        painter->setBrush(QColor(0, 0, 0, 140));
        painter->drawRoundedRect(button, 3, 3);
        const QColor color = row == m_hotPhases ? StyleColors::Current().ButtonHot : QColor(Qt::white);
        const int icon = phasesSize - 4;
        painter->drawPixmap(button.topLeft() + QPoint(2, 2),
                            NyIconPixmap("phases", icon, color, painter->device()->devicePixelRatioF()));
    }
}

void ThumbList::PaintRing(QPainter* painter, const QRect& area) const {
    // A third of the width within limits: 92 gives 30, and 150 gives 36 instead of 50.
    const int diameter = qBound(12, area.width() / 3, 36);
    QRectF ring(0, 0, diameter, diameter);
    ring.moveCenter(QRectF(area).center());
    painter->setBrush(Qt::NoBrush);
    painter->setPen(QPen(QColor(0x404040), 3));
    painter->drawEllipse(ring);
    painter->setPen(QPen(StyleColors::Current().ButtonHot, 3, Qt::SolidLine, Qt::RoundCap));
    // drawArc() counts in sixteenths of a degree, against the clock. The minus makes the arc of 80
    // degrees run clockwise.
    painter->drawArc(ring, -m_ringAngle * 16, 80 * 16);
}

int ThumbList::RowAt(const QPoint& position) const {
    const QModelIndex index = indexAt(position);
    return index.isValid() ? index.row() : -1;
}

// Asks for the same conditions under which the button is painted, so a thumbnail that still waits
// for its picture has none to hit. The test of the row comes first because it guards the access to
// Thumbs.
int ThumbList::PhasesAt(const QPoint& position) const {
    const int row = RowAt(position);
    const bool hit = row >= 0 && m_model.Thumbs[row].IsMemberOfSequenceGroup &&
                     !m_model.Thumbs[row].Picture.isNull() &&
                     PhasesRect(visualRect(m_model.index(row))).contains(position);
    return hit ? row : -1;
}

void ThumbList::currentChanged(const QModelIndex& current, const QModelIndex& previous) {
    QListView::currentChanged(current, previous);
    // Keys, a mouse press and SetFramed() all end here when they change the current row.
    if (current.isValid()) emit m_bar->ThumbReached(m_model.Thumbs[size_t(current.row())].ID);
}

// The base class is not called, so its own handling of a press does not start. The row and the
// position are kept for the move and the release, and ThumbReached can come before OnMouseDown.
void ThumbList::mousePressEvent(QMouseEvent* event) {
    m_pressedRow = RowAt(event->pos());
    m_pressedAt = event->pos();
    if (m_pressedRow < 0) return;
    setCurrentIndex(m_model.index(m_pressedRow));
    emit m_bar->OnMouseDown(m_model.Thumbs[m_pressedRow].ID, event->button());
}

void ThumbList::mouseMoveEvent(QMouseEvent* event) {
    const int hot = PhasesAt(event->pos());
    if (hot != m_hotPhases) {
        m_hotPhases = hot;
        viewport()->update();
    }
    // With a start distance of 10, 6 pixels to the right and 5 down begin a drag.
    const bool far = (event->pos() - m_pressedAt).manhattanLength() >= QApplication::startDragDistance();
    if ((event->buttons() & Qt::LeftButton) && m_pressedRow >= 0 && far) {
        const int row = m_pressedRow;
        // Cleared before StartDrag(), so that one press starts no second drag and does not count
        // as a click afterwards.
        m_pressedRow = -1;
        StartDrag(row);
    }
}

void ThumbList::mouseReleaseEvent(QMouseEvent* event) {
    const int row = PhasesAt(event->pos());
    // The press must have been in the same cell, so a press elsewhere that ends on the button does
    // nothing.
    const bool clicked = event->button() == Qt::LeftButton && row >= 0 && row == m_pressedRow;
    m_pressedRow = -1;
    if (!clicked) return;
    m_bar->FocusThumb(m_model.Thumbs[row].ID);
    emit m_bar->OnMultiphaseButtonClick();
}

void ThumbList::mouseDoubleClickEvent(QMouseEvent* event) {
    // The phases button is left out because its click was handled at the first release. No press
    // is stored here, so the second release does nothing and a double click counts once.
    if (event->button() == Qt::LeftButton && PhasesAt(event->pos()) < 0) Open(RowAt(event->pos()));
}

void ThumbList::contextMenuEvent(QContextMenuEvent* event) {
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard && currentIndex().isValid();
    // With the keyboard the menu belongs to the current cell and not to the place of the mouse.
    emit m_bar->ContextMenuRequested(byKey ? viewport()->mapToGlobal(visualRect(currentIndex()).center())
                                           : event->globalPos());
}

void ThumbList::leaveEvent(QEvent* event) {
    // No move event comes from outside the list, so the button would stay lit.
    m_hotPhases = -1;
    QListView::leaveEvent(event);
    viewport()->update();
}

void ThumbList::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    static const QMetaMethod opened = QMetaMethod::fromSignal(&TThumbBar::OnDblClick);
    // Without a receiver of OnDblClick, opening would have no effect, and the key is passed on.
    // With no current row Open() gets -1 and returns.
    if (isEnter && m_bar->isSignalConnected(opened))
        Open(currentIndex().row());
    else if (isEnter)
        event->ignore();  // Enter presses the window's own button
    else
        QListView::keyPressEvent(event);
}

void ThumbList::timerEvent(QTimerEvent* event) {
    // The view has timers of its own, which must reach the base class.
    if (event->timerId() != m_ringTimer.timerId()) return QListView::timerEvent(event);
    // 24 degrees at each step make a turn in 15 steps, or 1.2 seconds.
    m_ringAngle = (m_ringAngle + 24) % 360;
    if (!isVisible()) return;
    // Goes by rowCount(), since entries that are not shown have no cell to repaint.
    for (int row = 0; row < m_model.rowCount(); ++row)
        if (m_model.Thumbs[row].Picture.isNull()) update(m_model.index(row));
}

void ThumbList::StartDrag(int row) {
    const TThumbImage& thumb = m_model.Thumbs[row];
    if (thumb.Picture.isNull()) return;
    auto* drag = new QDrag(m_bar);
    // The drag takes over the MIME data. What is needed from the thumbnail is read before exec(),
    // which handles events until the drop, so the list could change meanwhile.
    drag->setMimeData(ThumbDrag{thumb.ID, m_bar->StudyInstanceUID, thumb.SeriesInstanceUID}.ToMimeData());
    drag->setPixmap(m_fitted[row]);
    drag->setHotSpot({8, 8});
    drag->exec(Qt::CopyAction);
}

// Accepts -1, which RowAt() gives beside the thumbnails. FocusThumb() is called before the signal
// is sent, as for the phases button.
void ThumbList::Open(int row) {
    if (row < 0) return;
    m_bar->FocusThumb(m_model.Thumbs[row].ID);
    emit m_bar->OnDblClick();
}
