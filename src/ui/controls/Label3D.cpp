/*
 * Draws a text over dark copies of itself, which give it an edge, and can act as a link. The
 * setters for the look store a value and ask for a repaint; SetCaption() and SetEscapement() also
 * call updateGeometry(), since they can change what sizeHint() returns. sizeHint() and the turned
 * case of paintEvent() both rest on TextSize(), so the room asked for and the area drawn agree.
 */
#include "ui/controls/Label3D.h"

#include <QDesktopServices>
#include <QMouseEvent>
#include <QPainter>
#include <QUrl>

#include "ui/Styles.h"

TLabel3D::TLabel3D(const QString& Caption, QWidget* parent) : QWidget(parent), FCaption(Caption) {
    setAccessibleName(Caption);
}

void TLabel3D::SetCaption(const QString& Caption) {
    FCaption = Caption;
    setAccessibleName(Caption);
    updateGeometry();
    update();
}

void TLabel3D::SetAlignment(Qt::Alignment Value) {
    FAlignment = Value;
    update();
}

// -90 becomes 270 and 725 becomes 5. 360 stays 360, so paintEvent() takes the remainder to see
// whether the text is turned.
void TLabel3D::SetEscapement(int Value) {
    while (Value < 0) Value += 360;
    while (Value > 360) Value -= 360;
    FEscapement = Value;
    updateGeometry();
    update();
}

void TLabel3D::SetTextStyle(TTextStyle Value) {
    FTextStyle = Value;
    update();
}

void TLabel3D::SetShift(int Value) {
    FShift = Value;
    update();
}

void TLabel3D::SetBorder(bool Value) {
    FBorder = Value;
    update();
}

void TLabel3D::SetEllipsis(Qt::TextElideMode Value) {
    FEllipsis = Value;
    update();
}

void TLabel3D::SetLink(TLabelStyle Style, const QString& Address) {
    FLabelStyle = Style;
    FAddress = Address;
    setCursor(Style == lsDefault ? Qt::ArrowCursor : Qt::PointingHandCursor);
}

// An empty caption is measured as a blank, which keeps the height of a line. The 2 pixels leave
// room for the copies at one pixel up left and down right.
QSize TLabel3D::TextSize() const {
    return fontMetrics().size(0, FCaption.isEmpty() ? " " : FCaption) + QSize(2, 2);
}

// The upright box around the turned text: 100 x 20 at 90 degrees gives 20 x 100.
QSize TLabel3D::sizeHint() const {
    return QTransform().rotate(-FEscapement).mapRect(QRectF(QPointF(), TextSize())).toAlignedRect().size();
}

void TLabel3D::paintEvent(QPaintEvent*) {
    const StyleColors& colors = StyleColors::Current();
    QPainter painter(this);
    if (FBorder) {
        painter.setPen(colors.BevelLight);
        painter.drawRect(rect().adjusted(0, 0, -1, -1));
    }
    QRect area = rect().adjusted(1, 1, -1, -1);
    if (FEscapement % 360) {
        // The text turns about the centre of the widget, so its area is laid around the new
        // origin. The minus is there because QPainter turns clockwise.
        painter.translate(rect().center());
        painter.rotate(-FEscapement);
        area.setSize(TextSize());
        area.moveCenter({});
    }
    const QString text =
        FEllipsis == Qt::ElideNone ? FCaption : fontMetrics().elidedText(FCaption, FEllipsis, area.width());
    const auto copy = [&](int shift, const QColor& color) {
        painter.setPen(color);
        painter.drawText(area.translated(shift, shift), int(FAlignment), text);
    };
    // The copies must be drawn before the text, which then covers their middle. FShift counts for
    // tsShadow alone.
    if (FTextStyle != tsNone) copy(FTextStyle == tsShadow ? FShift : 1, Qt::black);
    if (FTextStyle == tsLightRaised || FTextStyle == tsHeavyRecessed) copy(-1, Qt::black);

    QFont font = painter.font();
    font.setUnderline(m_hovered);
    painter.setFont(font);
    copy(0, !isEnabled()               ? colors.Disabled
            : FLabelStyle != lsDefault ? colors.Link
                                       : palette().color(foregroundRole()));
}

void TLabel3D::mouseReleaseEvent(QMouseEvent* event) {
    // Letting go outside the label cancels the click. A plain label still sends OnClick.
    if (event->button() != Qt::LeftButton || !rect().contains(event->pos())) return;
    if (FLabelStyle != lsDefault && !FAddress.isEmpty()) {
        const QString prefix = FLabelStyle == lsEMailAddress ? QStringLiteral("mailto:") : QString();
        QDesktopServices::openUrl(QUrl::fromUserInput(prefix + FAddress));
    }
    emit OnClick();
}

void TLabel3D::enterEvent(QEnterEvent*) {
    m_hovered = FLabelStyle != lsDefault;
    update();
}

void TLabel3D::leaveEvent(QEvent*) {
    m_hovered = false;
    update();
}
