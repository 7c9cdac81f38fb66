/*
 * Paints panels with a tiled picture, and lets several of them share one through a holder whose
 * OnChange signal repaints them.
 */
#include "ui/controls/BitmapPanel.h"

#include <QPainter>

void TBitmapHolder::SetBitmap(const QPixmap& Value) {
    FBitmap = Value;
    emit OnChange();
}

void TPaneles::SetBitmap(const QPixmap& Value) {
    FBitmap = Value;
    update();
}

void TPaneles::SetBitmapHolder(TBitmapHolder* Value) {
    // Cuts only the old holder's connections to this panel; other panels keep theirs.
    if (FBitmapHolder) disconnect(FBitmapHolder, nullptr, this, nullptr);
    FBitmapHolder = Value;
    if (Value) connect(Value, &TBitmapHolder::OnChange, this, qOverload<>(&QWidget::update));
    update();
}

void TPaneles::paintEvent(QPaintEvent*) {
    const QPixmap picture = !FBitmap.isNull() || !FBitmapHolder ? FBitmap : FBitmapHolder->Bitmap();
    QPainter painter(this);
    if (picture.isNull())
        painter.fillRect(rect(), palette().window());
    else
        painter.drawTiledPixmap(rect(), picture);
}
