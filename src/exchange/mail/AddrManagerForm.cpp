/*
 * Edits a list of names and e-mail addresses in a table with two fields below it. LoadAddresses
 * copies the stored book into AddressTable; adding, changing and deleting touch that copy alone,
 * until SaveDataClick writes it back. Two pieces of state steer this: m_isChanged tells whether
 * the copy has to be written, and an enabled btnAdd tells that the fields hold something the table
 * lacks. Code that fills or clears the fields must therefore set the buttons as well.
 */
#include "exchange/mail/AddrManagerForm.h"

#include <QAbstractTableModel>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QShowEvent>
#include <QTableView>
#include <QVBoxLayout>

#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {
// Indexes into Messages; the order must match the default texts in UpdateLanguage.
enum Text { NotValid, NotSaved };
}

/// The entries as rows of name and address.
class AddressTable : public QAbstractTableModel {
public:
    using QAbstractTableModel::QAbstractTableModel;

    const QList<MailAddress>& Entries() const { return m_entries; }
    void Set(const QList<MailAddress>& entries) {
        // A reset makes the view drop its selection and current row, which would otherwise refer
        // to the old entries.
        beginResetModel();
        m_entries = entries;
        endResetModel();
    }
    void SetHeaders(const QStringList& headers) {
        m_headers = headers;
        emit headerDataChanged(Qt::Horizontal, 0, 1);
    }
    void Add(const MailAddress& entry) {
        // First and last new row are the same, counted before the insertion: with three entries,
        // both are 3.
        beginInsertRows({}, rowCount(), rowCount());
        m_entries << entry;
        endInsertRows();
    }
    void Change(int row, const MailAddress& entry) {
        m_entries[row] = entry;
        emit dataChanged(index(row, 0), index(row, 1));
    }
    void Remove(int row) {
        beginRemoveRows({}, row, row);
        m_entries.removeAt(row);
        endRemoveRows();
    }

    int rowCount(const QModelIndex& parent = {}) const override {
        // Entries have no children, so a valid parent has no rows.
        return parent.isValid() ? 0 : int(m_entries.size());
    }
    int columnCount(const QModelIndex& = {}) const override { return 2; }
    QVariant data(const QModelIndex& index, int role) const override {
        if (!index.isValid()) return {};
        if (role != Qt::DisplayRole) return {};
        const MailAddress& entry = m_entries[index.row()];
        return index.column() == 0 ? entry.name : entry.address;
    }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
        if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
        // Gives an empty string while there are no headers yet, as when the constructor attaches
        // the model before UpdateLanguage has run.
        return m_headers.value(section);
    }

private:
    QList<MailAddress> m_entries;
    QStringList m_headers;
};

TAddrManagerForm::TAddrManagerForm(QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_book(GetInfo()->CommonAppDataDir() + "email_addresses.json"),
      m_entries(new AddressTable(this)),
      MailAddrGrid(new QTableView) {
    setWindowTitle("Email address manager");
    MailAddrGrid->setObjectName("MailAddrGrid");
    MailAddrGrid->setProperty("framed", true);
    MailAddrGrid->setModel(m_entries);
    SetUpTable(MailAddrGrid);
    MailAddrGrid->setSelectionMode(QAbstractItemView::SingleSelection);
    MailAddrGrid->setWordWrap(false);
    MailAddrGrid->horizontalHeader()->resizeSection(0, 190);
    // The selection model exists only once the view has its model, so this must follow setModel.
    connect(MailAddrGrid->selectionModel(), &QItemSelectionModel::currentRowChanged, this,
            [this](const QModelIndex& row) { SelectRow(row.row()); });
    connect(MailAddrGrid, &QTableView::doubleClicked, this, &TAddrManagerForm::MailAddrGridDblClick);

    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addWidget(MailAddrGrid, 1);
    content->addWidget(MakeFields());
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnApply = buttons->AddMainButton("Button4", "Apply");
    connect(btnApply, &QPushButton::clicked, this, &TAddrManagerForm::SaveDataClick);
    LayOutDialog(this, content, buttons);
    resize(600, 390);
    UpdateLanguage();
    // Must come after the buttons are made, because SetChanged reads btnAdd and sets btnApply.
    LoadAddresses();
}

QWidget* TAddrManagerForm::MakeFields() {
    const auto makeEdit = [this](const char* name) {
        auto* edit = new QLineEdit;
        edit->setObjectName(name);
        // textEdited is emitted for the user's typing but not for setText or clear. So SelectRow
        // can fill the fields without EditChange taking them for new input.
        connect(edit, &QLineEdit::textEdited, this, &TAddrManagerForm::EditChange);
        return edit;
    };
    m_name = makeEdit("Edit1");
    m_address = makeEdit("Edit2");
    auto* fields = new QHBoxLayout;
    fields->setSpacing(16);
    fields->addLayout(MakeField("lbName", "Name", m_name), 2);
    fields->addLayout(MakeField("lbAddress", "E-mail address", m_address), 3);

    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    const auto makeButton = [this, row](const char* name, const char* caption,
                                        void (TAddrManagerForm::*run)()) {
        auto* button = new QPushButton(caption);
        button->setObjectName(name);
        button->setAutoDefault(false);
        button->setMinimumWidth(96);
        connect(button, &QPushButton::clicked, this, run);
        row->addWidget(button);
        return button;
    };
    btnAdd = makeButton("Button1", "Add", &TAddrManagerForm::AddAddressClick);
    btnChange = makeButton("Button3", "Change", &TAddrManagerForm::ChangeEntryClick);
    btnDelete = makeButton("Button2", "Delete", &TAddrManagerForm::DeleteEntryClick);
    row->addStretch();

    auto* both = new QWidget;
    auto* layout = new QVBoxLayout(both);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(8);
    layout->addLayout(fields);
    layout->addLayout(row);
    return both;
}

void TAddrManagerForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"No valid email address", "An error occurred when trying to save the e-mail addresses."});
    m_entries->SetHeaders(LocalizeLines(objectName(), "HeaderCaptions", {"Name", "E-mail address"}));
}

void TAddrManagerForm::showEvent(QShowEvent* event) {
    // Spontaneous events come from the window system, for example when a minimised window is
    // restored. Only a show by the program itself starts afresh; otherwise typed text and unsaved
    // changes would be lost.
    if (!event->spontaneous()) {
        LoadAddresses();
        m_name->clear();
        m_address->clear();
        Deselect();
        m_name->setFocus();
    }
    TNyCustomForm::showEvent(event);
}

void TAddrManagerForm::LoadAddresses() {
    QList<MailAddress> entries = m_book.Load();
    // Drops an entry only when name and address are both blank; a name without an address stays.
    // This does not count as a change.
    entries.removeIf([](const MailAddress& entry) {
        return entry.name.trimmed().isEmpty() && entry.address.trimmed().isEmpty();
    });
    m_entries->Set(entries);
    SetChanged(false);
}

QStringList TAddrManagerForm::GetEMailAddresses() const {
    QStringList texts;
    // Entries that give no text are skipped, so positions in the result may differ from rows in
    // the table.
    for (const MailAddress& entry : m_entries->Entries())
        if (const QString text = FormatAddress(entry.name, entry.address); !text.isEmpty()) texts << text;
    return texts;
}

// ---------------------------------------------------------------------------------- what can be done now

int TAddrManagerForm::SelectedRow() const {
    const QModelIndexList rows = MailAddrGrid->selectionModel()->selectedRows();
    return rows.isEmpty() ? -1 : rows.first().row();
}

void TAddrManagerForm::SetChanged(bool changed) {
    m_isChanged = changed;
    // Apply is also enabled without changes, to accept a selected row or a new entry in the
    // fields. Since btnAdd and the selection are read here, callers must update them first.
    btnApply->setEnabled(changed || btnAdd->isEnabled() || SelectedRow() >= 0);
}

void TAddrManagerForm::EditChange() {
    // An entry is new unless the table holds the same pair: "Ann" with a second address is new,
    // even if "Ann" is already listed.
    const bool isNew = !m_entries->Entries().contains(MailAddress{m_name->text(), m_address->text()});
    btnAdd->setEnabled(isNew);
    btnChange->setEnabled(isNew && SelectedRow() >= 0);
    // The flag keeps its value; the call only works out the state of Apply again.
    SetChanged(m_isChanged);
}

void TAddrManagerForm::SelectRow(int row) {
    // Deselect clears the current row, which arrives here as -1.
    if (row < 0) return;
    const MailAddress& entry = m_entries->Entries()[row];
    m_name->setText(entry.name);
    m_address->setText(entry.address);
    FAddress = FormatAddress(entry.name, entry.address);
    btnDelete->setEnabled(true);
    // The fields now equal the selected entry, so there is nothing to add or change until the user
    // types.
    btnAdd->setEnabled(false);
    btnChange->setEnabled(false);
    btnApply->setEnabled(true);
}

void TAddrManagerForm::Deselect() {
    MailAddrGrid->selectionModel()->clear();
    // Comes before SetChanged, which would otherwise see btnAdd still enabled.
    for (QPushButton* button : {btnAdd, btnChange, btnDelete}) button->setEnabled(false);
    SetChanged(m_isChanged);
}

// ---------------------------------------------------------------------------------------------- commands

bool TAddrManagerForm::AddressIsValid() {
    if (AreValidAddresses(ReadMailAddresses(m_address->text()))) return true;
    MessageDlgCentered(this, Messages[NotValid]);
    return false;
}

void TAddrManagerForm::AddEntry() {
    const MailAddress entry{m_name->text(), m_address->text()};
    m_entries->Add(entry);
    FAddress = FormatAddress(entry.name, entry.address);
    m_name->clear();
    m_address->clear();
    Deselect();
    SetChanged(true);
    m_name->setFocus();
}

void TAddrManagerForm::AddAddressClick() {
    if (AddressIsValid()) AddEntry();
}

void TAddrManagerForm::ChangeEntryClick() {
    const int row = SelectedRow();
    if (row < 0) return;
    m_entries->Change(row, {m_name->text(), m_address->text()});
    // Reads the entry back, which renews FAddress and disables Add and Change, as the fields match
    // the table again.
    SelectRow(row);
    SetChanged(true);
}

void TAddrManagerForm::DeleteEntryClick() {
    const int row = SelectedRow();
    if (row < 0) return;
    m_entries->Remove(row);
    // Removing the current row can make the selection model move to a neighbour, and SelectRow
    // then fills the fields with that entry. Hence they are cleared after the removal.
    m_name->clear();
    m_address->clear();
    FAddress.clear();
    Deselect();
    SetChanged(true);
    m_name->setFocus();
}

void TAddrManagerForm::SaveDataClick() {
    // Text that was typed but not yet added is taken over first, so Apply does not lose it.
    if (btnAdd->isEnabled()) {
        if (!AddressIsValid()) return;
        // With another name and another address, somebody else was typed over the selected entry.
        const int row = SelectedRow();
        const MailAddress selected = m_entries->Entries().value(row);
        // If "Ann" is selected and only her address was edited, the names still match and her
        // entry is changed. Without a selection, value(-1) gives an empty entry that could equal
        // an empty field, so the row is tested as well.
        if (row >= 0 && (selected.name == m_name->text() || selected.address == m_address->text()))
            ChangeEntryClick();
        else
            AddEntry();
    }
    // An unchanged list is not written. After a failed save the window stays open and m_isChanged
    // stays set, so Apply tries again.
    if (m_isChanged && !m_book.Save(m_entries->Entries())) {
        MessageDlgCentered(this, Messages[NotSaved]);
        return;
    }
    accept();
}

void TAddrManagerForm::MailAddrGridDblClick() {
    // A double click on an entry works like Apply: it saves pending changes and closes the window.
    if (SelectedRow() >= 0) SaveDataClick();
}
