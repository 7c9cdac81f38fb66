/*
 * Walks the widgets inside a window and collects a text for each fault. The measuring functions
 * return missing pixels, zero or less when there is room enough, and the yes-or-no functions
 * decide which tests apply to a widget. CheckWindow joins their answers and keeps nothing between
 * calls. Sizes and visibility are read as they are at the moment, so the window must be shown and
 * laid out before the call.
 */
#include "Check.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAbstractScrollArea>
#include <QAbstractSpinBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMap>
#include <QMenu>
#include <QToolButton>

namespace {

QString nameOf(const QWidget* widget) {
    return QString::fromLatin1(widget->metaObject()->className()) + " " + widget->objectName();
}

// By how many pixels the widget is too narrow for its text.
int missingWidth(const QWidget* widget) {
    if (const auto* label = qobject_cast<const QLabel*>(widget))
        return label->wordWrap() || label->text().isEmpty() ? 0 : label->sizeHint().width() - label->width();
    // Tool buttons and buttons without text count as wide enough, whatever their size.
    if (const auto* button = qobject_cast<const QAbstractButton*>(widget))
        return button->text().isEmpty() || qobject_cast<const QToolButton*>(widget)
                   ? 0
                   : button->sizeHint().width() - button->width();
    return 0;
}

int missingHeight(const QWidget* widget) {
    const auto* label = qobject_cast<const QLabel*>(widget);
    // A wrapped label is measured at its present width: if the text needs 48 pixels there and the
    // label is 30 high, 18 are missing.
    if (label && label->wordWrap()) return label->heightForWidth(label->width()) - label->height();
    const bool hasText = label && !label->text().isEmpty();
    return hasText || qobject_cast<const QLineEdit*>(widget) || qobject_cast<const QComboBox*>(widget)
               ? widget->minimumSizeHint().height() - widget->height()
               : 0;
}

bool hasName(QWidget* control, const QWidget* window) {
    if (!control->accessibleName().isEmpty() || !control->toolTip().isEmpty()) return true;
    // From here a button is judged by its text alone; a buddy label helps only the other controls.
    if (const auto* button = qobject_cast<QAbstractButton*>(control)) return !button->text().isEmpty();
    for (const QLabel* label : window->findChildren<QLabel*>())
        if (label->buddy() == control) return true;
    return false;
}

bool isField(const QWidget* widget) {
    // The line edit in a spin box or an editable combo box is part of that control and must not be
    // reported a second time. Only the direct parent is looked at.
    const bool insideField = qobject_cast<QLineEdit*>(widget->parentWidget()) ||
                             qobject_cast<QComboBox*>(widget->parentWidget()) ||
                             qobject_cast<QAbstractSpinBox*>(widget->parentWidget());
    return !insideField &&
           (qobject_cast<const QLineEdit*>(widget) || qobject_cast<const QComboBox*>(widget) ||
            qobject_cast<const QAbstractSpinBox*>(widget) || qobject_cast<const QAbstractButton*>(widget));
}

bool scrolls(const QWidget* widget) {
    for (; widget; widget = widget->parentWidget())
        if (qobject_cast<const QAbstractScrollArea*>(widget)) return true;
    return false;
}

QStringList repeatedKeys(const QMenu* menu) {
    QMap<QChar, QStringList> users;
    for (const QAction* action : menu->actions()) {
        // The shortcut after the tab goes, and so does "&&", which shows a plain ampersand.
        // "&Save\tCtrl+S" becomes "&Save" with the key "s"; "&Open" and "&Options" meet under "o"
        // and give one line.
        const QString text = action->text().section('\t', 0, 0).remove("&&");
        const qsizetype mark = text.indexOf('&');
        if (mark >= 0 && mark + 1 < text.size()) users[text[mark + 1].toLower()] << text;
    }
    QStringList found;
    for (const QStringList& texts : users)
        if (texts.size() > 1) found << "menu " + menu->title() + ": one access key for " + texts.join(", ");
    return found;
}

}  // namespace

QStringList CheckWindow(QWidget* window) {
    QStringList found;
    // When a list has no current row, "Copy" asks the model for the texts of row -1. A model that looks this
    // row up would end the program.
    for (const QAbstractItemView* list : window->findChildren<QAbstractItemView*>())
        for (int role = Qt::DisplayRole; list->model() && role <= Qt::UserRole + 2; ++role)
            list->model()->data({}, role);
    for (QWidget* widget : window->findChildren<QWidget*>()) {
        // Menus come before the test for visibility, because a menu that is not open is hidden and
        // would be skipped.
        if (const auto* menu = qobject_cast<QMenu*>(widget)) found << repeatedKeys(menu);
        if (!widget->isVisible() || widget->objectName().startsWith("qt_")) continue;
        // A difference of one pixel is tolerated, here and for the height.
        if (const int missing = missingWidth(widget); missing > 1)
            found << nameOf(widget) + ": text cut by " + QString::number(missing) + ": " +
                         widget->property("text").toString();
        if (const int missing = missingHeight(widget); missing > 1)
            found << nameOf(widget) + ": pressed together by " + QString::number(missing);
        if (!isField(widget)) continue;
        // Inside a scroll area a field may lie beyond the edge, since the user can scroll to it.
        if (!scrolls(widget) &&
            !window->rect().contains(QRect(widget->mapTo(window, QPoint()), widget->size())))
            found << nameOf(widget) + ": lies outside the window";
        if (!hasName(widget, window)) found << nameOf(widget) + ": has no name for a screen reader";
        if (widget->focusPolicy() == Qt::NoFocus && !qobject_cast<QToolButton*>(widget))
            found << nameOf(widget) + ": cannot be reached by keyboard";
    }
    return found;
}
