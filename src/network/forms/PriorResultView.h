#pragma once

#include <QTreeView>

#include "database/StudyInfo.h"

class PriorResultModel;

/// The list of found studies. A row is ticked when it is selected. Its box, the space bar and Ctrl-click
/// toggle it; a click elsewhere selects this row alone.
class PriorResultView : public QTreeView {
    Q_OBJECT
public:
    explicit PriorResultView(PriorResultModel* model, QWidget* parent = nullptr);

    void Select(const TArrStudyInfo& studies);
    TArrStudyInfo SelectedStudies() const;  ///< in the order in which they were selected

signals:
    void StudyDoubleClicked(const TStudyInfo& study);

protected:
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;

private:
    bool IsOnBox(const QModelIndex& index, const QPoint& place) const;
    void KeepOrder(const QItemSelection& selected, const QItemSelection& deselected);

    PriorResultModel* m_model;
    QList<int> m_order;  ///< selected rows, in the order in which they were selected
};
