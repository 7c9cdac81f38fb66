#include "imageview/PdfPageArea.h"

#include <QLabel>
#include <QMouseEvent>
#include <QRubberBand>
#include <QScrollBar>

PdfPageArea::PdfPageArea(QWidget* parent)
    : QScrollArea(parent), m_sheet(new QLabel), m_mark(new QRubberBand(QRubberBand::Rectangle, m_sheet)) {
    setWidget(m_sheet);
    setAlignment(Qt::AlignCenter);
    setFrameShape(QFrame::NoFrame);
    QPalette ground = palette();
    ground.setColor(QPalette::Window, QColor(128, 128, 128));
    setPalette(ground);
    m_sheet->setAlignment(Qt::AlignCenter);
    m_sheet->installEventFilter(this);
}

void PdfPageArea::SetPicture(const QImage& picture) {
    ClearSelection();
    m_sheet->setText({});
    m_sheet->setPixmap(QPixmap::fromImage(picture));
    m_sheet->resize((QSizeF(picture.size()) / picture.devicePixelRatio()).toSize());
}

void PdfPageArea::SetNote(const QString& text) {
    ClearSelection();
    m_sheet->setPixmap({});
    m_sheet->setText(text);
    m_sheet->adjustSize();
}

QRectF PdfPageArea::Selection() const {
    if (m_mark->isHidden() || m_sheet->size().isEmpty()) return {};
    const QRectF part = m_mark->geometry();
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
            m_mark->setGeometry(QRect(m_begin, move->pos()).normalized() & m_sheet->rect());
            m_mark->show();
        }
    }
    return QScrollArea::eventFilter(watched, event);
}

void PdfPageArea::wheelEvent(QWheelEvent* event) {
    const QScrollBar* bar = verticalScrollBar();
    const int turn = event->angleDelta().y();
    if (turn < 0 && bar->value() == bar->maximum())
        emit PageWanted(1, event);
    else if (turn > 0 && bar->value() == bar->minimum())
        emit PageWanted(-1, event);
    else
        QScrollArea::wheelEvent(event);
    event->accept();
}
