/*
 * Lets the reader tick lines in a list and gives back the places that belong to the ticked ones.
 * The caller adds the lines one by one, runs the dialog and then asks for Chosen. The list widget
 * holds the ticks and FSelectionItems the places, joined only by the row number. A click is
 * handled in two halves: the state is noted when the mouse goes down and compared when the click
 * is complete.
 */
#include "viewer/phases/SeriesGroupSelectionForm.h"

#include <QGuiApplication>
#include <QHBoxLayout>
#include <QListWidget>
#include <QVBoxLayout>

#include "ui/DialogParts.h"

TSeriesGroupSelectionForm::TSeriesGroupSelectionForm(QWidget* AOwner)
    : TNyCustomForm(AOwner), SeriesListBox(new QListWidget) {
    setWindowTitle("Group series");
    SeriesListBox->setSelectionMode(QAbstractItemView::NoSelection);
    SeriesListBox->setMinimumSize(420, 240);
    // The list switches a box between these two signals, so a state that differs in
    // SeriesListBoxClick means that the click hit the box itself.
    connect(SeriesListBox, &QListWidget::itemPressed, this,
            [this](const QListWidgetItem* item) { m_pressed = item->checkState(); });
    connect(SeriesListBox, &QListWidget::itemClicked, this, &TSeriesGroupSelectionForm::SeriesListBoxClick);

    auto* all = new QWidget;
    auto* allLayout = new QHBoxLayout(all);
    allLayout->setContentsMargins(0, 0, 0, 0);
    const auto addAll = [&](const char* name, const char* caption, Qt::CheckState state) {
        auto* button = new QPushButton(caption);
        button->setObjectName(name);
        // Push buttons in a dialog are auto-default, so without this Enter could tick or untick
        // all lines.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, state] { TickAll(state); });
        allLayout->addWidget(button);
    };
    addAll("SelectButton", "Select All", Qt::Checked);
    addAll("DeselectButton", "Unselect All", Qt::Unchecked);

    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(all);
    connect(buttons->AddButton("CancelButton", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("GroupButton", "Group"), &QPushButton::clicked, this, &QDialog::accept);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField("lbSeries", "Select multiple series", SeriesListBox));
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
}

void TSeriesGroupSelectionForm::AddSelectionItem(const SeriesPlace& place, const QString& caption,
                                                 bool isGrouped) {
    auto* item = new QListWidgetItem(caption, SeriesListBox);
    item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsUserCheckable);
    item->setCheckState(isGrouped ? Qt::Checked : Qt::Unchecked);
    // Has to land at the index of the line's row, on which Chosen relies. Sorting the list or
    // removing a line from it alone would give wrong places.
    FSelectionItems << place;
}

QList<SeriesPlace> TSeriesGroupSelectionForm::Chosen() const {
    QList<SeriesPlace> chosen;
    for (int row = 0; row < SeriesListBox->count(); ++row)
        if (SeriesListBox->item(row)->checkState() == Qt::Checked) chosen << FSelectionItems[row];
    return chosen;
}

void TSeriesGroupSelectionForm::TickAll(Qt::CheckState state) {
    for (int row = 0; row < SeriesListBox->count(); ++row) SeriesListBox->item(row)->setCheckState(state);
}

// Ticks a line after a click anywhere on it, since the list itself only reacts to the box. With Shift all
// lines since the last click are ticked.
void TSeriesGroupSelectionForm::SeriesListBoxClick(QListWidgetItem* item) {
    const int row = SeriesListBox->row(item);
    // Before the first click the index is -1, and Shift makes no difference. After a click on row
    // 5, Shift and a click on row 2 tick rows 2 to 5, row 2 even if the click has just cleared its
    // box.
    if (QGuiApplication::keyboardModifiers() & Qt::ShiftModifier && FLastSelectedIndex >= 0) {
        for (int i = qMin(row, FLastSelectedIndex); i <= qMax(row, FLastSelectedIndex); ++i)
            SeriesListBox->item(i)->setCheckState(Qt::Checked);
    } else if (item->checkState() == m_pressed) {
        // Reached only when the list has not switched the box; doing it after a hit on the box
        // would undo the click.
        item->setCheckState(m_pressed == Qt::Checked ? Qt::Unchecked : Qt::Checked);
    }
    FLastSelectedIndex = row;
}
