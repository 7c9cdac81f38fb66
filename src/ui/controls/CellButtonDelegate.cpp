/*
 * Paints the cells of a view as buttons and turns mouse and keyboard events into Clicked. A press
 * stores the cell's index in m_pressed, paint shows that cell as held down, and the release
 * decides whether it was a click. Cells without text get no button and keep the standard
 * behaviour. Painting and hit testing share buttonIn, so the visible button is also the area that
 * reacts.
 */
#include "ui/controls/CellButtonDelegate.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>

#include "ui/Styles.h"

namespace {

const QColor action(166, 202, 240);  // text in a dark style, ground in a light one
constexpr int air = 3;

// A cell of 100 x 30 gives a button of 90 x 24.
QRect buttonIn(const QRect& cell) {
    return cell.adjusted(air + 2, air, -air - 2, -air);
}

}  // namespace

void TCellButtonDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                                const QModelIndex& index) const {
    QStyleOptionViewItem cell(option);
    initStyleOption(&cell, index);
    const QString text = cell.text;
    // Without its text, the style draws just the cell's ground and selection; the text follows on
    // the button.
    cell.text.clear();
    QApplication::style()->drawControl(QStyle::CE_ItemViewItem, &cell, painter, option.widget);
    if (text.isEmpty()) return;

    const StyleColors& colors = StyleColors::Current();
    const bool dark = colors.IsDark(), enabled = option.state & QStyle::State_Enabled;
    // Half a pixel inwards, so that the smoothed outline lies on whole pixels and stays sharp.
    const QRectF button = QRectF(buttonIn(option.rect)).adjusted(0.5, 0.5, -0.5, -0.5);
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(option.state & QStyle::State_Selected && dark ? colors.HighlightText : colors.BevelLight);
    painter->setBrush(m_pressed == index ? colors.Base : dark ? colors.Button : action);
    painter->drawRoundedRect(button, 3, 3);
    QFont font = option.font;
    font.setBold(true);
    // Never below 7 points, which also covers a font set in pixels, whose point size is -1.
    font.setPointSizeF(qMax(7.0, font.pointSizeF() - 1));
    painter->setFont(font);
    painter->setPen(!enabled ? colors.Disabled : dark ? action : colors.Text);
    painter->drawText(button, Qt::AlignCenter, text);
    painter->restore();
}

QSize TCellButtonDelegate::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const {
    return QStyledItemDelegate::sizeHint(option, index) + QSize(24, 0);
}

bool TCellButtonDelegate::editorEvent(QEvent* event, QAbstractItemModel* model,
                                      const QStyleOptionViewItem& option, const QModelIndex& index) {
    if (index.data().toString().isEmpty())
        return QStyledItemDelegate::editorEvent(event, model, option, index);
    const auto inButton = [&] {
        return buttonIn(option.rect).contains(static_cast<QMouseEvent*>(event)->position().toPoint());
    };
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            if (inButton()) m_pressed = index;
            break;
        case QEvent::MouseButtonRelease: {
            const bool clicked = m_pressed == index && inButton();
            // Cleared wherever the release falls, so leaving the button cancels the click. A
            // double click counts once, since its second press comes as another event type that
            // sets nothing here.
            m_pressed = QModelIndex();
            if (clicked) emit Clicked(index);
            return clicked;
        }
        case QEvent::KeyPress:
            if (static_cast<QKeyEvent*>(event)->key() != Qt::Key_Space) break;
            emit Clicked(index);
            return true;
        default:
            break;
    }
    return QStyledItemDelegate::editorEvent(event, model, option, index);
}
