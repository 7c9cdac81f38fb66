#include "imageview/PdfPageArea.h"

#include <QLabel>
#include <QMouseEvent>
#include <QRubberBand>
#include <QScrollBar>

PdfPageArea::PdfPageArea(QWidget* parent)
    : QScrollArea(parent), sheet(new QLabel), mark(new QRubberBand(QRubberBand::Rectangle, sheet)) {
    setWidget(sheet);
    setAlignment(Qt::AlignCenter);
    setFrameShape(QFrame::NoFrame);
    QPalette ground = palette();
    ground.setColor(QPalette::Window, QColor(128, 128, 128));
    setPalette(ground);
    sheet->setAlignment(Qt::AlignCenter);
    sheet->installEventFilter(this);
}

void PdfPageArea::SetPicture(const QImage& picture) {
    ClearSelection();
    sheet->setText({});
    sheet->setPixmap(QPixmap::fromImage(picture));
    sheet->resize((QSizeF(picture.size()) / picture.devicePixelRatio()).toSize());
}

void PdfPageArea::SetNote(const QString& text) {
    ClearSelection();
    sheet->setPixmap({});
    sheet->setText(text);
    sheet->adjustSize();
}

QRectF PdfPageArea::Selection() const {
    if (mark->isHidden() || sheet->size().isEmpty()) return {};
    const QRectF part = mark->geometry();
    return {part.x() / sheet->width(), part.y() / sheet->height(), part.width() / sheet->width(),
            part.height() / sheet->height()};
}

void PdfPageArea::ClearSelection() {
    mark->hide();
}

bool PdfPageArea::eventFilter(QObject* watched, QEvent* event) {
    if (watched == sheet && event->type() == QEvent::MouseButtonPress) {
        ClearSelection();
        begin = static_cast<QMouseEvent*>(event)->pos();
    } else if (watched == sheet && event->type() == QEvent::MouseMove) {
        const auto* move = static_cast<QMouseEvent*>(event);
        if (move->buttons() & Qt::LeftButton) {
            mark->setGeometry(QRect(begin, move->pos()).normalized() & sheet->rect());
            mark->show();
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
