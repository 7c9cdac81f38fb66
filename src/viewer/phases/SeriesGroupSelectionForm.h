#pragma once

#include "ui/NyForm.h"
#include "viewer/StudyModel.h"

class QListWidget;
class QListWidgetItem;

/// Asks which series of a study, or sub-sequences of one, are its phases.
class TSeriesGroupSelectionForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TSeriesGroupSelectionForm(QWidget* AOwner = nullptr);

    void AddSelectionItem(const SeriesPlace& place, const QString& caption, bool isGrouped);
    /// The ticked series, from top to bottom.
    QList<SeriesPlace> Chosen() const;

private:
    void SeriesListBoxClick(QListWidgetItem* item);
    void TickAll(Qt::CheckState state);

    QListWidget* SeriesListBox;
    QList<SeriesPlace> FSelectionItems;  ///< the series in each line
    int FLastSelectedIndex = -1;
    /// State of the line under the mouse before the click.
    Qt::CheckState m_pressed = Qt::Unchecked;
};
