/*
 * Lets the user edit window presets in a table with three fields below it. Selecting a row copies
 * it into the fields, Add and Change copy the fields into the table, and Save merges the table
 * into the shared file and takes the result as m_saved. Until then the table is a draft, which
 * Cancel drops. The signal textChanged runs editChanged also when code fills or clears the fields,
 * so methods that do this set the buttons afterwards.
 */
#include "viewer/display/WinSettingsDialog.h"

#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QTableWidget>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

// The full key is, for example, "WinSettingsDialog.lbName.Caption".
QString text(const char* key, const char* english) {
    return TNyLocalize::Localize("WinSettingsDialog", QString("WinSettingsDialog.") + key, english);
}

// Accepts whatever can still become a number while it is typed: "-400" and "0,5", but also "-" or
// nothing. isComplete therefore checks again before a row is written.
QLineEdit* numberEdit() {
    auto* edit = new QLineEdit;
    edit->setValidator(new QRegularExpressionValidator(QRegularExpression("-?[0-9]*[.,]?[0-9]*"), edit));
    return edit;
}

}  // namespace

TWinSettingsDialog::TWinSettingsDialog(QWidget* AOwner)
    : TNyCustomForm(AOwner),
      WindowGrid(new QTableWidget(0, 3)),
      edName(new QLineEdit),
      edCenter(numberEdit()),
      edWidth(numberEdit()) {
    setWindowTitle("Window settings");
    WindowGrid->setObjectName("WindowGrid");
    SetUpTable(WindowGrid);
    WindowGrid->setProperty("framed", true);
    WindowGrid->setSelectionMode(QAbstractItemView::SingleSelection);
    WindowGrid->horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
    WindowGrid->horizontalHeader()->setSectionsClickable(true);
    // A click on the header leaves the selected row. Clearing the selection runs selectRow without
    // a row, which empties the fields for a new preset.
    connect(WindowGrid->horizontalHeader(), &QHeaderView::sectionClicked, WindowGrid,
            &QTableWidget::clearSelection);
    connect(WindowGrid, &QTableWidget::itemSelectionChanged, this, &TWinSettingsDialog::selectRow);

    auto* fields = new QHBoxLayout;
    fields->setSpacing(16);
    fields->addLayout(MakeField("lbName", "Window name", edName), 2);
    fields->addLayout(MakeField("lbCenter", "Window centre", edCenter), 1);
    fields->addLayout(MakeField("lbWidth", "Window width", edWidth), 1);
    for (QLineEdit* edit : {edName, edCenter, edWidth})
        connect(edit, &QLineEdit::textChanged, this, &TWinSettingsDialog::editChanged);

    auto* changes = new TButtonRow;
    btnDelete = changes->AddButton("btnDelete", "Delete");
    btnChange = changes->AddButton("btnChange", "Change");
    btnAdd = changes->AddButton("btnAdd", "Add");
    connect(btnDelete, &QPushButton::clicked, this, &TWinSettingsDialog::remove);
    connect(btnChange, &QPushButton::clicked, this, &TWinSettingsDialog::change);
    connect(btnAdd, &QPushButton::clicked, this, &TWinSettingsDialog::add);

    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnSave = buttons->AddMainButton("btnSave", "Save");
    connect(btnSave, &QPushButton::clicked, this, &TWinSettingsDialog::save);

    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addWidget(WindowGrid, 1);
    content->addLayout(fields);
    content->addWidget(changes);
    LayOutDialog(this, content, buttons);
    resize(520, 460);
    // Loads m_saved, which the next line needs. The signal sent meanwhile reaches nobody, as no
    // one can have connected yet; WindowLevels builds its menu itself after creating the dialog.
    UpdateLanguage();
    show(m_saved);
}

void TWinSettingsDialog::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    WindowGrid->setHorizontalHeaderLabels({text("lbName.Caption", "Window name"),
                                           text("lbCenter.Caption", "Window centre"),
                                           text("lbWidth.Caption", "Window width")});
    // The built-in presets have translated names, so the list is read again for the new language.
    // The table is not filled here; the constructor and ShowModal do that.
    m_saved = WindowPresets::Load();
    emit PresetsChanged();
}

int TWinSettingsDialog::ShowModal() {
    m_saved = WindowPresets::Load();  // other users may have changed the presets
    // Sent before the dialog opens, so the menu of presets is up to date even if the user cancels.
    emit PresetsChanged();
    show(m_saved);
    // The fields are cleared before the buttons are disabled. Clearing runs editChanged, which
    // enables Add because an empty preset is normally not in the table.
    for (QLineEdit* edit : {edName, edCenter, edWidth}) edit->clear();
    for (QPushButton* button : {btnAdd, btnChange, btnDelete, btnSave}) button->setEnabled(false);
    edName->setFocus();
    return TNyCustomForm::ShowModal();
}

// --- the table

void TWinSettingsDialog::setRow(int row, const WindowPreset& preset) {
    // shown() reads the columns back in this same order. The table owns the new items and deletes
    // those they replace.
    int column = 0;
    for (const QString& cell : {preset.name, preset.center, preset.width})
        WindowGrid->setItem(row, column++, new QTableWidgetItem(cell));
}

void TWinSettingsDialog::show(const QList<WindowPreset>& presets) {
    WindowGrid->clearSelection();
    WindowGrid->setRowCount(int(presets.size()));
    for (int row = 0; row < presets.size(); ++row) setRow(row, presets[row]);
}

// Relies on three items in every row. A row made by setRowCount has none, so it must be filled by
// setRow before this is called.
QList<WindowPreset> TWinSettingsDialog::shown() const {
    QList<WindowPreset> presets;
    for (int row = 0; row < WindowGrid->rowCount(); ++row)
        presets.append({WindowGrid->item(row, 0)->text(), WindowGrid->item(row, 1)->text(),
                        WindowGrid->item(row, 2)->text()});
    return presets;
}

void TWinSettingsDialog::selectRow() {
    const int row = selectedRow();
    // Set before the fields are filled, since editChanged reads the state of Delete to decide
    // about Change.
    btnDelete->setEnabled(row >= 0);
    const WindowPreset preset = shown().value(row);  // empty without a row, for a new preset
    edName->setText(preset.name);
    edCenter->setText(preset.center);
    edWidth->setText(preset.width);
    // The fields change one after the other. From Brain to Lung, the new name first stands beside
    // the old 50 and 80; that mix is not in the table, so editChanged enables both buttons for a
    // moment. Without a row, the empty fields would even leave Add enabled.
    btnAdd->setEnabled(false);
    btnChange->setEnabled(false);
    // Letters typed into the table would choose the preset that begins with them.
    if (row < 0) edName->setFocus();
}

// --- the fields

WindowPreset TWinSettingsDialog::typed() const {
    return {edName->text(), edCenter->text(), edWidth->text()};
}

void TWinSettingsDialog::editChanged() {
    // Compares texts, not numbers, so "50" and "50.0" are different presets. With Brain, 50 and 80
    // selected, a width of 90 enables Add and Change, and going back to 80 disables them.
    const bool isNew = !shown().contains(typed());
    btnAdd->setEnabled(isNew);
    btnChange->setEnabled(isNew && btnDelete->isEnabled());
    btnSave->setEnabled((isNew && typed() != WindowPreset{}) || shown() != m_saved);
}

bool TWinSettingsDialog::isComplete(const WindowPreset& preset) {
    if (preset.name.trimmed().isEmpty() || preset.center.isEmpty() || preset.width.isEmpty()) {
        ShowMessage(this, {.text = TNyLocalize::Localize("NoBlankFields", "No blank fields allowed")});
        return false;
    }
    // The field accepts a width of "0" or "-5", but ValuesOf returns nothing for it.
    if (ValuesOf(preset)) return true;
    ShowMessage(this, {.text = TNyLocalize::Localize("WindowNumbers",
                                                     "Centre and width are numbers, the width above 0.")});
    return false;
}

int TWinSettingsDialog::selectedRow() const {
    // The table keeps its current row after clearSelection, so currentRow alone would report a row
    // that is no longer selected.
    return WindowGrid->selectedItems().isEmpty() ? -1 : WindowGrid->currentRow();
}

bool TWinSettingsDialog::add() {
    if (!isComplete(typed())) return false;
    const int row = WindowGrid->rowCount();
    WindowGrid->setRowCount(row + 1);
    setRow(row, typed());
    // Must follow setRow, which still reads the fields. If no row was selected, this sends no
    // signal and selectRow does not run, so the fields are also cleared directly.
    WindowGrid->clearSelection();
    for (QLineEdit* edit : {edName, edCenter, edWidth}) edit->clear();
    btnAdd->setEnabled(false);
    btnChange->setEnabled(false);
    btnSave->setEnabled(true);
    edName->setFocus();
    return true;
}

bool TWinSettingsDialog::change() {
    const int row = selectedRow();
    if (row < 0 || !isComplete(typed())) return false;
    setRow(row, typed());
    btnAdd->setEnabled(false);
    btnChange->setEnabled(false);
    btnSave->setEnabled(true);
    return true;
}

void TWinSettingsDialog::remove() {
    WindowGrid->removeRow(WindowGrid->currentRow());
    btnSave->setEnabled(true);
    // Comes last, because a removal that leaves no selection can run selectRow, which moves the
    // focus to the name field.
    WindowGrid->setFocus();
}

void TWinSettingsDialog::save() {
    // Add is also enabled when the user has just emptied the fields. The second test keeps that
    // from stopping the save with a message about blank fields.
    if (btnAdd->isEnabled() && typed() != WindowPreset{}) {  // typed values are not in the table yet
        const int row = selectedRow();
        // The name decides. With Lung selected and only its width edited, that row is changed;
        // with the name edited to "Lung 2", a new row is added and Lung stays.
        const bool isSame = row >= 0 && WindowGrid->item(row, 0)->text() == edName->text();
        if (!(isSame ? change() : add())) return;
    }
    const auto saved = WindowPresets::Change(m_saved, shown());
    if (!saved) {
        ShowMessage(this, {.text = TNyLocalize::Localize(
                               "WindowNotSaved", "An error occurred when trying to save the window values."),
                           .type = QMessageBox::Critical});
        return;
    }
    // The result may hold changes of other users, so it can differ from the table. After a failure
    // m_saved is untouched and the dialog stays open, so the user can try again.
    m_saved = *saved;
    accept();
}
