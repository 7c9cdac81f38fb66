#pragma once

#include <QMouseEvent>
#include <QTreeView>

/// A tree that highlights the row that was pressed, and no other while the mouse slips. Only a press and the
/// keys move the highlight.
class SteadyTree : public QTreeView {
public:
    using QTreeView::QTreeView;

protected:
    // Leaves out moves with a pressed button that cannot begin a drag, since Qt would highlight each row that
    // they cross.
    void mouseMoveEvent(QMouseEvent* event) override {
        const bool isPressed = event->buttons() != Qt::NoButton, mayDrag = state() == DraggingState;
        if (isPressed == mayDrag) QTreeView::mouseMoveEvent(event);
    }
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& row,
                                                         const QEvent* event) const override {
        const bool isRelease = event && event->type() == QEvent::MouseButtonRelease;
        return isRelease ? QItemSelectionModel::NoUpdate : QTreeView::selectionCommand(row, event);
    }
};
