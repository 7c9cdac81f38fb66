/*
 * Moves, sizes and raises the controls of a container by watching the events of the whole
 * application. While enabled, the event filter passes mouse moves to DragTo, which remembers the
 * control and the last position between calls. Handled events are swallowed, so the control under
 * the mouse does not react to them itself.
 */
#include "ui/controls/CompCtrl.h"

#include <QApplication>
#include <QCursor>
#include <QKeyEvent>
#include <QMouseEvent>

TCompCtrl::TCompCtrl(QWidget* container) : QObject(container), m_container(container) {}

QWidget* TCompCtrl::CurrentControl() {
    return QApplication::widgetAt(QCursor::pos());
}

void TCompCtrl::SetEnabled(bool Value) {
    if (Value == m_enabled) return;
    m_enabled = Value;
    if (Value)
        qApp->installEventFilter(this);
    else
        qApp->removeEventFilter(this);
}

// The container's direct child at this point, so that parts of a control stay together.
QWidget* TCompCtrl::ControlAt(const QPoint& globalPosition) const {
    // childAt gives the innermost widget, or null beside the controls; the loop climbs from there.
    QWidget* control = m_container->childAt(m_container->mapFromGlobal(globalPosition));
    while (control && control->parentWidget() != m_container) control = control->parentWidget();
    return control;
}

bool TCompCtrl::DragTo(const QPoint& position, Qt::KeyboardModifiers keys) {
    // The keys must match exactly: Shift and Ctrl together do neither and end the drag.
    const bool moves = EnableMove && keys == Qt::ShiftModifier,
               sizes = EnableSize && keys == Qt::ControlModifier;
    if (!moves && !sizes) {
        m_dragged = nullptr;
        return false;
    }
    if (!m_dragged) {
        m_dragged = ControlAt(position);
        // The first move only picks the control and notes the position; changes begin with the
        // next one.
        m_lastPosition = position;
        return m_dragged != nullptr;
    }
    // From (100, 100) to (110, 105) the way is (10, 5): a control of 80 x 20 is sized to 90 x 25.
    // Neither edge goes below 8.
    const QPoint way = position - m_lastPosition;
    m_lastPosition = position;
    if (moves)
        m_dragged->move(m_dragged->pos() + way);
    else
        m_dragged->resize((m_dragged->size() + QSize(way.x(), way.y())).expandedTo({8, 8}));
    emit OnChange(m_dragged);
    return true;
}

bool TCompCtrl::eventFilter(QObject* watched, QEvent* event) {
    auto* widget = qobject_cast<QWidget*>(watched);
    // The filter sees every window of the program, so events from other windows pass untouched.
    if (!widget || widget->window() != m_container->window()) return false;
    if (event->type() == QEvent::MouseMove) {
        const auto* mouse = static_cast<QMouseEvent*>(event);
        return DragTo(mouse->globalPosition().toPoint(), mouse->modifiers());
    }
    if (event->type() == QEvent::KeyRelease) m_dragged = nullptr;
    if (event->type() == QEvent::KeyPress && EnableFront &&
        static_cast<QKeyEvent*>(event)->key() == Qt::Key_F12) {
        QWidget* control = ControlAt(QCursor::pos());
        if (!control) return false;
        control->raise();
        emit OnChange(control);
        return true;
    }
    return false;
}
