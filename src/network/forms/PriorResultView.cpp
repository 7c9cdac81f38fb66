/*
 * Shows the result model as a list with tick boxes, where the selection itself is the ticked
 * state. The delegate draws a box from the selected state, and selectionCommand turns a press on
 * that box into a toggle of the row. Each change of the selection passes through KeepOrder, which
 * records the rows in the order of their choice for SelectedStudies. A reset of the model empties
 * that record and marks the headings anew.
 */
#include "network/forms/PriorResultView.h"

#include <QHeaderView>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QStyledItemDelegate>
#include <QToolTip>

#include "network/forms/PriorResultModel.h"
#include "ui/Lists.h"

namespace {

class RowDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                   const QModelIndex& index) override {
        const QString hint = index.data(Qt::ToolTipRole).toString();
        if (event->type() != QEvent::ToolTip || hint.isEmpty())
            return QStyledItemDelegate::helpEvent(event, view, option, index);
        // The duration is given explicitly because a hint can hold several paragraphs. The
        // rectangle of the cell makes the hint disappear once the mouse leaves it.
        constexpr int longEnoughToRead = 15000;  // ms
        QToolTip::showText(event->globalPos(), hint, view, view->visualRect(index), longEnoughToRead);
        return true;
    }

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        // Headings are not selectable and so get no box. The model supplies no check state; the
        // box only mirrors the selection.
        if (index.column() != PriorResultModel::Modality || !(index.flags() & Qt::ItemIsSelectable)) return;
        option->features |= QStyleOptionViewItem::HasCheckIndicator;
        option->checkState = option->state & QStyle::State_Selected ? Qt::Checked : Qt::Unchecked;
    }
};

}  // namespace

PriorResultView::PriorResultView(PriorResultModel* model, QWidget* parent)
    : QTreeView(parent), m_model(model) {
    setObjectName("vstResults");
    setProperty("framed", true);
    setModel(model);
    // A view does not take ownership of its delegate, so the delegate gets the view as its parent.
    setItemDelegate(new RowDelegate(this));
    setRootIsDecorated(false);
    setIndentation(0);
    setIconSize({14, 14});
    SetUpTree(this);
    setSelectionMode(QAbstractItemView::ExtendedSelection);
    header()->setStretchLastSection(false);
    header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    header()->setSectionResizeMode(PriorResultModel::Information, QHeaderView::Stretch);

    // The selection model exists only since setModel and belongs to that model, so this connection
    // must come after it.
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, &PriorResultView::KeepOrder);
    // A reset clears the selection without selectionChanged, so the remembered rows must be
    // dropped here. Being connected after setModel, this runs after the view's own reset, which
    // forgets the spanned rows.
    connect(model, &QAbstractItemModel::modelReset, this, [this] {
        m_order.clear();
        for (int row = 0; row < m_model->rowCount(); ++row)
            setFirstColumnSpanned(row, {}, m_model->IsHeading(row));
    });
    connect(this, &QTreeView::doubleClicked, this, [this](const QModelIndex& index) {
        if (!m_model->IsHeading(index.row())) emit StudyDoubleClicked(m_model->Study(index.row()));
    });
}

void PriorResultView::KeepOrder(const QItemSelection& selected, const QItemSelection& deselected) {
    // The lists hold one index for each column of a row, so a row turns up several times. Further
    // removals find nothing, and the check below keeps a row from being added twice. Selecting
    // rows 4 and 2, then toggling 4 off and on, leaves the order 2, 4.
    for (const QModelIndex& index : deselected.indexes()) m_order.removeOne(index.row());
    for (const QModelIndex& index : selected.indexes())
        if (!m_order.contains(index.row())) m_order << index.row();
}

void PriorResultView::Select(const TArrStudyInfo& studies) {
    // Adds to the present selection and passes over studies that are not listed. Selecting one row
    // at a time makes the remembered order follow the given list.
    for (const TStudyInfo& study : studies)
        if (const int row = m_model->RowOf(study.StudyInstanceUID); row >= 0)
            selectionModel()->select(m_model->index(row, 0),
                                     QItemSelectionModel::Select | QItemSelectionModel::Rows);
}

TArrStudyInfo PriorResultView::SelectedStudies() const {
    TArrStudyInfo studies;
    for (const int row : m_order) studies << m_model->Study(row);
    return studies;
}

// Asks the style for the box's rectangle with the same check indicator feature that the delegate
// sets, so the sensitive area follows the drawn box. The place is in viewport coordinates, as are
// visualRect and the position of a mouse event.
bool PriorResultView::IsOnBox(const QModelIndex& index, const QPoint& place) const {
    if (!index.isValid() || index.column() != PriorResultModel::Modality) return false;
    QStyleOptionViewItem option;
    initViewItemOption(&option);
    option.rect = visualRect(index);
    option.features |= QStyleOptionViewItem::HasCheckIndicator;
    return style()->subElementRect(QStyle::SE_ItemViewItemCheckIndicator, &option, this).contains(place);
}

QItemSelectionModel::SelectionFlags PriorResultView::selectionCommand(const QModelIndex& index,
                                                                      const QEvent* event) const {
    const auto toggle = QItemSelectionModel::Toggle | QItemSelectionModel::Rows;
    if (event && event->type() == QEvent::KeyPress &&
        static_cast<const QKeyEvent*>(event)->key() == Qt::Key_Space)
        return toggle;
    const bool isMouse =
        event && (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonRelease);
    // The press has already toggled the row. The release must change nothing, because the base
    // class can reduce an extended selection to the clicked row at that point.
    if (isMouse && IsOnBox(index, static_cast<const QMouseEvent*>(event)->position().toPoint()))
        return event->type() == QEvent::MouseButtonPress ? toggle : QItemSelectionModel::NoUpdate;
    return QTreeView::selectionCommand(index, event);
}
