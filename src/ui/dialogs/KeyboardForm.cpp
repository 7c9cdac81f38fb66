/*
 * Lets the user bind keys to commands and lists the bindings there are. The constructor reloads
 * the shortcuts and builds the lists and the grid; UpdateLanguage() fills them, as their texts are
 * translated. Adding takes the chosen key, additional key and command, asks when the window itself
 * uses that combination, and hands them to TShortCuts; deleting hands over a row number. Both fill
 * the grid again after success. Its rows must therefore begin with the bindings in the order of
 * TShortCuts, with the window's own keys after them.
 */
#include "ui/dialogs/KeyboardForm.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QHeaderView>
#include <QListWidget>
#include <QRadioButton>
#include <QTableWidget>

#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/Shortcuts.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {
enum Column { AdditionalKey, Key, Function };
}

// lbShortCuts | lbFunctions | btnAdd    | ShortCutsGrid
// rgAddKeys   |             | btnDelete |
TKeyboardForm::TKeyboardForm(QWidget* AOwner, CommandTable* commands, TShortCuts* shortCuts)
    : TNyCustomForm(AOwner), m_commands(commands), m_shortCuts(shortCuts) {
    m_shortCuts->Reload();
    setWindowTitle("Keyboard Shortcuts");
    lbShortCuts = new QListWidget;
    lbFunctions = new QListWidget;
    ShortCutsGrid = new QTableWidget(0, 3);
    ShortCutsGrid->setSelectionMode(QTableView::SingleSelection);
    for (QAbstractItemView* view :
         std::initializer_list<QAbstractItemView*>{lbShortCuts, lbFunctions, ShortCutsGrid})
        view->setProperty("framed", true);
    SetUpTable(ShortCutsGrid);

    auto* keys = new QVBoxLayout;
    keys->setSpacing(6);
    keys->addWidget(MakeLabel("heading", "Additional Key", "lbAddKeys"));
    auto* choice = new QHBoxLayout;
    m_rgAddKeys = new QButtonGroup(this);
    for (const auto& [name, text] :
         {std::pair("rbNone", "None"), std::pair("rbCtrl", "Ctrl"), std::pair("rbAlt", "Alt")}) {
        auto* button = new QRadioButton(text);
        button->setObjectName(name);
        // The ids count from 0: None is 0, Ctrl 1 and Alt 2. They are passed to TShortCuts as the
        // additional key and come back in Binding::AddKey, so the order of the buttons must stay.
        m_rgAddKeys->addButton(button, m_rgAddKeys->buttons().size());
        choice->addWidget(button);
    }
    m_rgAddKeys->button(0)->setChecked(true);
    keys->addLayout(choice);

    btnAdd = new QPushButton("Add");
    btnAdd->setObjectName("btnAdd");
    btnAdd->setIcon(NyIcon("arrow-right"));
    btnDelete = new QPushButton("Delete");
    btnDelete->setObjectName("btnDelete");
    btnDelete->setIcon(NyIcon("delete"));
    auto* actions = new QVBoxLayout;
    actions->setSpacing(8);
    actions->addStretch();
    actions->addWidget(btnAdd);
    actions->addWidget(btnDelete);
    actions->addStretch();

    auto* content = new QGridLayout;
    content->setHorizontalSpacing(16);
    content->setVerticalSpacing(16);
    content->addLayout(MakeField("lbKey", "Key", lbShortCuts), 0, 0);
    content->addLayout(keys, 1, 0);
    content->addLayout(MakeField("lbFunction", "Function", lbFunctions), 0, 1, 2, 1);
    content->addLayout(actions, 0, 2, 2, 1);
    content->addLayout(MakeField("TntLabel4", "Shortcut", ShortCutsGrid), 0, 3, 2, 1);
    content->setColumnStretch(1, 1);
    content->setColumnStretch(3, 1);
    auto* buttons = new TButtonRow;
    QPushButton* close = buttons->AddButton("btnClose", "Close");
    LayOutDialog(this, content, buttons);
    resize(1200, 600);

    connect(btnAdd, &QPushButton::clicked, this, &TKeyboardForm::btnAddClick);
    connect(btnDelete, &QPushButton::clicked, this, &TKeyboardForm::btnDeleteClick);
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    // btnAddClick() reads the current key without a check and relies on Add being disabled while
    // no key or no command is chosen.
    const auto enable = [this] {
        btnAdd->setEnabled(lbShortCuts->currentItem() && SelectedFunction());
        btnDelete->setEnabled(ShortCutsGrid->currentRow() >= 0);
    };
    connect(lbShortCuts, &QListWidget::currentRowChanged, this, enable);
    connect(lbFunctions, &QListWidget::currentRowChanged, this, enable);
    connect(ShortCutsGrid, &QTableWidget::itemSelectionChanged, this, enable);
    // Fills the lists and the grid, so it needs the widgets and the button ids from above.
    UpdateLanguage();
    enable();
}

void TKeyboardForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    // Localize[0] stands in front of commands that have no menu path; Localize[1] is the message
    // for a key that could not be added.
    Localize = LocalizeLines(
        objectName(), "Localize",
        {"LeftToolbar", "This shortcut is already in use. Please choose another key combination"});
    // The grid's headers repeat the captions of labels found by object name. A label renamed in
    // the constructor would make findChild() return null here.
    const auto text = [this](const char* label) { return findChild<QLabel*>(label)->text(); };
    ShortCutsGrid->setHorizontalHeaderLabels({text("lbAddKeys"), text("lbKey"), text("lbFunction")});
    lbShortCuts->clear();
    for (const QString& name : TShortCuts::FillKeyList()) {
        // The number is kept with the item because the shown name can depend on the language.
        const int key = TShortCuts::GetKeyValue(name);
        (new QListWidgetItem(KeyName(key), lbShortCuts))->setData(Qt::UserRole, key);
    }
    FillFunctions();
    FillGrid();
}

// Letters, digits and function keys have the same name in every language.
QString TKeyboardForm::KeyName(int key) const {
    const QString name = TShortCuts::GetKeyString(key).trimmed();
    // "F12" has three characters and is returned as it is; a longer name is looked up under the
    // key's number.
    if (name.size() <= 3) return name;
    return TNyLocalize::Localize(objectName(), QStringLiteral("%1.Key%2").arg(objectName()).arg(key), name);
}

void TKeyboardForm::FillFunctions() {
    lbFunctions->clear();
    m_commands->Refresh();
    for (QAction* action : m_commands->All()) {
        if (!action->isVisible()) continue;
        QStringList path = m_commands->MenuPath(action);
        if (path.isEmpty()) path << Localize[0];
        path << WithoutAccessKey(CommandTable::Caption(action));
        // Takes what follows a tab in the action's text, as "Ctrl+O" after "Open", and falls back
        // on the action's own shortcut when nothing does.
        const QString menuKey = action->text().section('\t', 1),
                      key =
                          menuKey.isEmpty() ? action->shortcut().toString(QKeySequence::NativeText) : menuKey;
        const QString text = path.join(": ") + (key.isEmpty() ? QString() : QStringLiteral(" (%1)").arg(key));
        auto* item = new QListWidgetItem(text, lbFunctions);
        item->setToolTip(ToolTipText(item->text()));
        // Holds a plain pointer, so the action must outlive the item. SelectedFunction() casts it
        // back.
        item->setData(Qt::UserRole, QVariant::fromValue<QObject*>(action));
    }
}

void TKeyboardForm::FillGrid() {
    // Drops all cells first. Setting the new count alone would keep old texts in the rows that
    // remain, also in those skipped below.
    ShortCutsGrid->setRowCount(0);
    ShortCutsGrid->setRowCount(m_shortCuts->Count());
    for (int row = 0; row < ShortCutsGrid->rowCount(); ++row) {
        const TShortCuts::Binding binding = m_shortCuts->GetSCAtIndex(row);
        // The row stays, but empty, so that the numbers of the rows after it still match the
        // indexes in TShortCuts.
        if (!binding.Item) continue;
        const QAbstractButton* additional = m_rgAddKeys->button(binding.AddKey);
        const QStringList texts{additional ? additional->text() : QString(), KeyName(binding.Key),
                                binding.Description};
        for (int column = 0; column < texts.size(); ++column)
            ShortCutsGrid->setItem(row, column, new QTableWidgetItem(texts[column]));
    }
    // Has to follow the bindings: rows put before them would shift the numbers that
    // btnDeleteClick() passes on.
    AddBuiltIn();
    ShortCutsGrid->resizeColumnsToContents();
}

// Adds the window's own keys, greyed, as nobody can delete them.
void TKeyboardForm::AddBuiltIn() {
    for (QAbstractButton* additional : m_rgAddKeys->buttons())
        for (const QString& name : TShortCuts::FillKeyList()) {
            const int key = TShortCuts::GetKeyValue(name), addKey = m_rgAddKeys->id(additional);
            const QString use = m_commands->UseOf(TShortCuts::ToSequence(key, addKey));
            // Leaves out combinations without a use and those bound in TShortCuts, which have
            // their row already.
            if (use.isEmpty() || m_shortCuts->FindShortCut(key, addKey)) continue;
            const int row = ShortCutsGrid->rowCount();
            ShortCutsGrid->insertRow(row);
            const QStringList texts{additional->text(), KeyName(key), use};
            for (int column = 0; column < texts.size(); ++column) {
                auto* item = new QTableWidgetItem(texts[column]);
                // Keeps the cell from being selected, as its row stands for no binding that Delete
                // could remove.
                item->setFlags(Qt::NoItemFlags);
                item->setForeground(ShortCutsGrid->palette().placeholderText());
                ShortCutsGrid->setItem(row, column, item);
            }
        }
}

QAction* TKeyboardForm::SelectedFunction() const {
    const QListWidgetItem* item = lbFunctions->currentItem();
    return item ? qobject_cast<QAction*>(item->data(Qt::UserRole).value<QObject*>()) : nullptr;
}

// Whether the key may be bound. When the window uses it itself, the user decides.
bool TKeyboardForm::mayTake(int key) {
    const QString use = m_commands->UseOf(TShortCuts::ToSequence(key, m_rgAddKeys->checkedId()));
    if (use.isEmpty()) return true;
    const QString text = TNyLocalize::Localize(objectName(), objectName() + ".BuiltIn",
                                               "This key is in use already: %1. Do you want to replace it?");
    // No is the default, and any answer but Yes leaves the key as it is.
    return ShowMessage(this, {.text = text.arg(use),
                              .type = QMessageBox::Warning,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

void TKeyboardForm::btnAddClick() {
    const int key = lbShortCuts->currentItem()->data(Qt::UserRole).toInt();
    // A combination already bound in TShortCuts skips the question; AddShortCut() then decides,
    // and a false from it leads to the message.
    if (!m_shortCuts->FindShortCut(key, m_rgAddKeys->checkedId()) && !mayTake(key)) return;
    if (m_shortCuts->AddShortCut(key, m_rgAddKeys->checkedId(), SelectedFunction()))
        FillGrid();
    else
        ShowMessageDialog(Localize[1], {}, QMessageBox::Warning, QMessageBox::Ok, QMessageBox::Ok, true);
}

void TKeyboardForm::btnDeleteClick() {
    // The row number serves as the index of the binding, so the grid must be filled anew before
    // the next deletion.
    if (m_shortCuts->DeleteIndex(ShortCutsGrid->currentRow())) FillGrid();
}
