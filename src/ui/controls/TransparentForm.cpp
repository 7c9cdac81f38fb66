/*
 * Lays a translucent child widget with a caption over part of its window. Cover() works out the
 * place; it runs when the control or the region is set, at each showing and, through an event
 * filter, when the control moves or is resized.
 */
#include "ui/controls/TransparentForm.h"

#include <QEvent>
#include <QPainter>
#include <QVBoxLayout>

#include "ui/DialogParts.h"

namespace {
constexpr int freeEdge = 9;
}

TTransparentForm::TTransparentForm(QWidget* AOwner)
    : QWidget(AOwner->window()), FCaptionLabel(MakeLabel("cover")) {
    hide();
    setFocusPolicy(Qt::NoFocus);
    FCaptionLabel->setAlignment(Qt::AlignCenter);
    FCaptionLabel->setWordWrap(true);
    (new QVBoxLayout(this))->addWidget(FCaptionLabel);
    SetCoveredControl(AOwner);
}

void TTransparentForm::SetCoveredControl(QWidget* Control) {
    if (FCoveredControl) FCoveredControl->removeEventFilter(this);
    FCoveredControl = Control;
    FCoveredControl->installEventFilter(this);
    Cover();
}

void TTransparentForm::SetCoveredRegion(const QRect& Region) {
    FCoveredRegion = Region;
    Cover();
}

void TTransparentForm::Cover() {
    // A region that is not empty wins over the control.
    if (!FCoveredRegion.isEmpty()) {
        setGeometry(FCoveredRegion);
    } else if (FCoveredControl) {
        const QPoint origin =
            FCoveredControl == parentWidget() ? QPoint() : FCoveredControl->mapTo(parentWidget(), QPoint());
        // A control of 200 by 100 at (10, 20) gets a cover of 182 by 91 at (19, 20).
        setGeometry(QRect(origin, FCoveredControl->size()).adjusted(freeEdge, 0, -freeEdge, -freeEdge));
    }
    layout()->setContentsMargins(width() / 5, 0, width() / 5, 0);
}

void TTransparentForm::showEvent(QShowEvent*) {
    // A control gets no Move event when one of its parents moves, so the place is worked out again
    // here.
    Cover();
    raise();
}

void TTransparentForm::paintEvent(QPaintEvent*) {
    QColor ground = palette().color(QPalette::Window);
    ground.setAlpha(190);
    QPainter(this).fillRect(rect(), ground);
}

bool TTransparentForm::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize || event->type() == QEvent::Move) Cover();
    return false;
}
