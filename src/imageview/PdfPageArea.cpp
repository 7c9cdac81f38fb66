/*
 * Scrolls one page and lets the user mark a part of it. m_sheet has the size of the whole page,
 * while m_picture on top holds just the part that was drawn. When scrolling or resizing uncovers
 * more, checkPart emits PartWanted; the owner then asks PartToDraw, draws, and returns the result
 * through SetPicture.
 */
#include "imageview/PdfPageArea.h"

#include <QLabel>
#include <QMouseEvent>
#include <QRubberBand>
#include <QScrollBar>

// Up to this size, such as 2000 x 2000, the page is drawn whole and scrolling needs no new
// drawing.
constexpr qint64 smallPage = 4'000'000;  // pixels

PdfPageArea::PdfPageArea(QWidget* parent)
    : QScrollArea(parent),
      m_sheet(new QLabel),
      m_picture(new QLabel(m_sheet)),
      m_mark(new QRubberBand(QRubberBand::Rectangle, m_sheet)) {
    setWidget(m_sheet);
    setAlignment(Qt::AlignCenter);
    setFrameShape(QFrame::NoFrame);
    QPalette ground = palette();
    ground.setColor(QPalette::Window, QColor(128, 128, 128));
    setPalette(ground);
    m_sheet->setAlignment(Qt::AlignCenter);
    m_sheet->installEventFilter(this);
    m_picture->setObjectName("PagePicture");
    m_picture->setScaledContents(true);
    // Presses fall through to m_sheet, whose event filter marks in coordinates of the whole page.
    m_picture->setAttribute(Qt::WA_TransparentForMouseEvents);
    for (const QScrollBar* bar : {verticalScrollBar(), horizontalScrollBar()})
        connect(bar, &QScrollBar::valueChanged, this, &PdfPageArea::checkPart);
}

void PdfPageArea::SetPage(QSize size) {
    ClearSelection();
    m_sheet->setText({});
    // The old picture is stretched along until the new one arrives: when the sheet grows from 800
    // to 1600, a part at 100 with width 400 moves to 200 with width 800.
    const double across = double(size.width()) / std::max(1, m_sheet->width()),
                 down = double(size.height()) / std::max(1, m_sheet->height());
    const QRect part = m_picture->geometry();
    m_sheet->resize(size);
    m_picture->setGeometry(
        QRectF(part.x() * across, part.y() * down, part.width() * across, part.height() * down)
            .toAlignedRect());
}

QRect PdfPageArea::inSight() const {
    return QRect(m_sheet->mapFrom(viewport(), QPoint(0, 0)), viewport()->size()) & m_sheet->rect();
}

QRect PdfPageArea::PartToDraw() const {
    const QSize page = m_sheet->size(), around = viewport()->size() / 4;
    if (qint64(page.width()) * page.height() <= smallPage) return m_sheet->rect();
    // A quarter of the viewport is added on each side, so that short scrolling stays within the
    // picture.
    return inSight().adjusted(-around.width(), -around.height(), around.width(), around.height()) &
           m_sheet->rect();
}

void PdfPageArea::SetPicture(const QImage& picture, const QRect& part) {
    m_picture->setPixmap(QPixmap::fromImage(picture));
    m_picture->setGeometry(part);
    m_picture->show();
    // The user may have scrolled away while this part was drawn.
    checkPart();
}

void PdfPageArea::SetNote(const QString& text) {
    ClearSelection();
    m_picture->clear();
    // Hidden, it also keeps checkPart from asking for parts while there is only a note.
    m_picture->hide();
    m_sheet->setText(text);
    m_sheet->adjustSize();
}

void PdfPageArea::checkPart() {
    if (!m_picture->isHidden() && !m_picture->geometry().contains(inSight())) emit PartWanted();
}

void PdfPageArea::resizeEvent(QResizeEvent* event) {
    QScrollArea::resizeEvent(event);
    checkPart();
}

QRectF PdfPageArea::Selection() const {
    if (m_mark->isHidden() || m_sheet->size().isEmpty()) return {};
    const QRectF part = m_mark->geometry();
    // Shares of the page do not depend on the zoom.
    return {part.x() / m_sheet->width(), part.y() / m_sheet->height(), part.width() / m_sheet->width(),
            part.height() / m_sheet->height()};
}

void PdfPageArea::ClearSelection() {
    m_mark->hide();
}

bool PdfPageArea::eventFilter(QObject* watched, QEvent* event) {
    if (watched == m_sheet && event->type() == QEvent::MouseButtonPress) {
        ClearSelection();
        m_begin = static_cast<QMouseEvent*>(event)->pos();
    } else if (watched == m_sheet && event->type() == QEvent::MouseMove) {
        const auto* move = static_cast<QMouseEvent*>(event);
        if (move->buttons() & Qt::LeftButton) {
            // Normalized, since the user may drag up or to the left, and kept within the page.
            m_mark->setGeometry(QRect(m_begin, move->pos()).normalized() & m_sheet->rect());
            m_mark->show();
        }
    }
    return QScrollArea::eventFilter(watched, event);
}

void PdfPageArea::wheelEvent(QWheelEvent* event) {
    const QScrollBar* bar = verticalScrollBar();
    const int turn = event->angleDelta().y();
    // On a page that fits, minimum and maximum are equal, so every vertical turn asks for another
    // page.
    if (turn < 0 && bar->value() == bar->maximum())
        emit PageWanted(1, event);
    else if (turn > 0 && bar->value() == bar->minimum())
        emit PageWanted(-1, event);
    else
        QScrollArea::wheelEvent(event);
    event->accept();
}
