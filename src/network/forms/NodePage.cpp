/*
 * Shows a list of nodes or printers in a table, with fields below it in which an entry is typed.
 * Selecting a row copies it into the fields; what is typed reaches the list through Add and
 * Change. Changes of the fields and of the selection lead to DicomChange, which finds the problem
 * to show and decides which buttons can be pressed. The button handlers rely on this and check
 * nothing themselves. An owner has to call TakePendingEntry before it reads Rows, or an entry that
 * was typed but not added is left out.
 */
#include "network/forms/NodePage.h"

#include <QComboBox>
#include <QDropEvent>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QTableView>
#include <QVBoxLayout>
#include <algorithm>

#include "ui/DialogParts.h"
#include "ui/InputFilters.h"
#include "ui/Lists.h"
#include "ui/controls/CellButtonDelegate.h"
#include "ui/language/Language.h"

// A table whose rows are put into another order with the mouse.
class NodeGrid : public QTableView {
public:
    explicit NodeGrid(NodeModel* model, std::function<void()> moved)
        : m_model(model), m_moved(std::move(moved)) {
        setModel(model);
        SetUpTable(this);
        setSelectionMode(SingleSelection);
        setProperty("framed", true);
        setDragDropMode(InternalMove);
        // Makes a drop aim at a row and not at the gap between two rows, as Move puts the dragged
        // row at the place of another one.
        setDragDropOverwriteMode(true);
        setWordWrap(false);
        horizontalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
        connect(model, &QAbstractItemModel::rowsInserted, this,
                [this] { horizontalHeader()->resizeSections(QHeaderView::ResizeToContents); });
    }

protected:
    void dropEvent(QDropEvent* event) override {
        const int from = currentIndex().row(), to = indexAt(event->position().toPoint()).row();
        // With any other action the view would take the row away after the move.
        event->setDropAction(Qt::IgnoreAction);
        event->accept();
        // Only a drop from this grid onto another of its rows moves anything. Below the last row
        // indexAt finds no cell, so the target is -1 and the order stays.
        if (event->source() != this || from < 0 || to < 0 || from == to) return;
        m_model->Move(from, to);
        m_moved();
    }

private:
    NodeModel* m_model;
    std::function<void()> m_moved;
};

// The layout of the page:
//   m_grid
//   Name  AE title  IP  Port | Add     Change
//   the three choices        | Delete  Clear fields
NodePage::NodePage(const QString& gridName, const QString& prefix, const std::array<Choice, 3>& choices)
    : m_choices(choices),
      m_model(new NodeModel(this)),
      m_grid(new NodeGrid(m_model, [this] { emit Edited(); })),
      m_problem(MakeLabel("note")) {
    m_grid->setObjectName(gridName);
    MakeFields(prefix, choices);
    const auto makeButton = [](const char* name, const char* caption) {
        auto* button = new QPushButton(caption);
        button->setObjectName(name);
        button->setMinimumWidth(96);
        return button;
    };
    btnAdd = makeButton("btnAdd", "Add");
    btnChange = makeButton("btnChange", "Change");
    btnDelete = makeButton("btnDelete", "Delete");
    btnClear = makeButton("btnClear", "Clear fields");

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 16, 0, 0);
    layout->setSpacing(16);
    layout->addWidget(m_grid, 1);
    // Places the four buttons as well, so they must have been made before.
    layout->addLayout(LayOutFields());
    layout->addWidget(m_problem);

    connect(btnAdd, &QPushButton::clicked, this, &NodePage::btnAddClick);
    connect(btnChange, &QPushButton::clicked, this, &NodePage::btnChangeClick);
    connect(btnDelete, &QPushButton::clicked, this, &NodePage::btnDeleteClick);
    connect(btnClear, &QPushButton::clicked, this, &NodePage::ClearFields);
    connect(m_grid->selectionModel(), &QItemSelectionModel::selectionChanged, this, &NodePage::SelectRow);
    auto* tests = new TCellButtonDelegate(m_grid);
    m_grid->setItemDelegateForColumn(0, tests);
    // One row at a time is marked as tested. A click on its button cancels the test and removes
    // the mark; a click on another row moves the mark there and asks for a new test. The mark is
    // set before the signal is sent, so a receiver that calls EchoEnded at once still clears it.
    connect(tests, &TCellButtonDelegate::Clicked, this, [this](const QModelIndex& cell) {
        if (cell.row() == m_model->Tested()) {
            emit EchoCancelled();
            return EchoEnded();
        }
        m_model->SetTested(cell.row());
        emit EchoRequested(Entry());  // the fields hold this row, and what was corrected in it since
    });
}

QLineEdit* NodePage::MakeEdit(const QString& name) {
    auto* edit = new QLineEdit;
    edit->setObjectName(name);
    edit->setContextMenuPolicy(Qt::NoContextMenu);
    connect(edit, &QLineEdit::textChanged, this, &NodePage::DicomChange);
    return edit;
}

void NodePage::MakeFields(const QString& prefix, const std::array<Choice, 3>& choices) {
    // The order is that of NodeRow::Field, because Take, Entry and the checks use the field number
    // as the index.
    m_edits = {MakeEdit(prefix + "Name"), MakeEdit(prefix + "AET"), MakeEdit(prefix + "IP"),
               MakeEdit(prefix + "Port")};
    FilterInput(m_edits[NodeRow::AETitle], TInputKind::DicomText);
    // DICOM allows an AE title 16 characters at most.
    m_edits[NodeRow::AETitle]->setMaxLength(16);
    FilterInput(m_edits[NodeRow::Port], TInputKind::Port);
    for (const int field : {NodeRow::AETitle, NodeRow::Port}) PasteWhatFits(m_edits[field]);
    for (size_t i = 0; i < choices.size(); ++i) {
        QComboBox* box = m_boxes[i] = new QComboBox;
        box->setObjectName(choices[i].name);
        box->addItems(choices[i].values);
        box->setMaxVisibleItems(20);
        box->setEditable(choices[i].isEditable);
        // Text confirmed with Enter stays in the box but is not added to its list.
        box->setInsertPolicy(QComboBox::NoInsert);
        box->setProperty("translated", false);
        // Connected after addItems, which already changes the current text of an empty box.
        // DicomChange would then run before all boxes and the buttons exist.
        connect(box, &QComboBox::currentTextChanged, this, &NodePage::DicomChange);
    }
}

QGridLayout* NodePage::LayOutFields() {
    auto* fields = new QGridLayout;
    fields->setHorizontalSpacing(12);
    fields->setVerticalSpacing(12);
    fields->addLayout(MakeField("lbName", "Logical name", m_edits[NodeRow::Name]), 0, 0);
    fields->addLayout(MakeField("lbAETitle", "DICOM AE title", m_edits[NodeRow::AETitle]), 0, 1);
    auto* address = new QHBoxLayout;
    address->setSpacing(12);
    address->addLayout(MakeField("lbIP", "IP address", m_edits[NodeRow::IP]), 3);
    address->addLayout(MakeField("lbPort", "Port number", m_edits[NodeRow::Port]), 2);
    fields->addLayout(address, 0, 2);
    for (size_t i = 0; i < m_choices.size(); ++i) {
        QLayout* field = MakeField(m_choices[i].label, m_choices[i].caption, m_boxes[i]);
        // The first item of the field is its label. It is kept because SetTexts uses its text as
        // the caption of a column.
        m_boxLabels[i] = qobject_cast<QLabel*>(field->itemAt(0)->widget());
        fields->addLayout(field, 1, m_choices[i].place);
    }
    for (int column = 0; column < 3; ++column) fields->setColumnStretch(column, 1);
    fields->setColumnMinimumWidth(3, 8);
    fields->addWidget(btnAdd, 0, 4, Qt::AlignBottom);
    fields->addWidget(btnChange, 0, 5, Qt::AlignBottom);
    fields->addWidget(btnDelete, 1, 4, Qt::AlignBottom);
    fields->addWidget(btnClear, 1, 5, Qt::AlignBottom);
    return fields;
}

// A reset of the model drops the selection without a signal, so the fields have to be cleared
// here.
void NodePage::SetRows(const QList<NodeRow>& rows) {
    m_model->SetRows(rows);
    ClearFields();
}

void NodePage::SetTexts(const QStringList& headers, const QString& whenEmpty) {
    // Takes five captions, for the button and the four typed fields. With the three labels of the
    // choices that makes eight, one for each column of the model.
    QStringList all = headers.mid(0, NodeRow::First + 1);
    for (const QLabel* label : m_boxLabels) all << label->text();
    m_model->SetHeaders(all);
    SetEmptyText(m_grid, whenEmpty);
}

// The selection goes first, so that the emptied fields are not judged as a change to the selected
// row. The last call is needed when the fields were already empty: then no signal reports a
// change, and the buttons would keep their old state.
void NodePage::ClearFields() {
    m_grid->clearSelection();
    m_grid->setCurrentIndex({});
    NodeRow empty;
    for (size_t i = 0; i < m_choices.size(); ++i) empty[NodeRow::First + int(i)] = m_choices[i].preset;
    Take(empty);
    DicomChange();
}

void NodePage::FocusName() {
    m_edits[NodeRow::Name]->setFocus();
}

void NodePage::Take(const NodeRow& row) {
    for (size_t i = 0; i < m_edits.size(); ++i) m_edits[i]->setText(row[int(i)]);
    for (size_t i = 0; i < m_boxes.size(); ++i) {
        const QString& text = row[NodeRow::First + int(i)];
        // A stored value that is not in the list would be lost at the next change.
        if (!m_choices[i].isEditable && m_boxes[i]->findText(text) < 0) m_boxes[i]->addItem(text);
        // In an editable box this sets the text itself. In a fixed one it selects the entry of
        // that text and does nothing if there is none.
        m_boxes[i]->setCurrentText(text);
    }
}

// Typed fields lose the spaces around them, while the text of the boxes is taken as it is.
NodeRow NodePage::Entry() const {
    NodeRow entry;
    for (size_t i = 0; i < m_edits.size(); ++i) entry[int(i)] = m_edits[i]->text().trimmed();
    for (size_t i = 0; i < m_boxes.size(); ++i) entry[NodeRow::First + int(i)] = m_boxes[i]->currentText();
    return entry;
}

int NodePage::SelectedIndex() const {
    const QModelIndexList selected = m_grid->selectionModel()->selectedRows();
    return selected.isEmpty() ? -1 : selected.first().row();
}

// Whether another row has this name. Nodes are looked up by name, so each needs its own.
bool NodePage::NameIsTaken(const QString& name, int exceptRow) const {
    // Upper and lower case count as different here. With exceptRow -1 no row is left out.
    for (int i = 0; i < Rows().size(); ++i)
        if (i != exceptRow && Rows()[i][NodeRow::Name].trimmed() == name) return true;
    return false;
}

// Why the typed entry cannot be taken over. Empty for a valid one, and when nothing was typed.
QString NodePage::Problem(const NodeRow& entry, int selected) const {
    QStringList missing;
    for (const QLineEdit* edit : m_edits)
        if (edit->text().trimmed().isEmpty()) missing << edit->accessibleName();
    // A blank form is no mistake as long as no row is selected. With a selected row, emptied
    // fields are reported, since the entry would lose its data.
    if (missing.size() == qsizetype(m_edits.size()) && selected < 0) return {};
    if (!missing.isEmpty())
        return TNyLocalize::Localize("StillNeeded", "Still needed: %s").replace("%s", missing.join(", "));
    if (!m_edits[NodeRow::Port]->hasAcceptableInput())
        return TNyLocalize::Localize("PortMissing", "A port is a number from 1 to 65535.");
    // The selected row is left out, so an entry that keeps its own name can still be changed.
    return NameIsTaken(entry[NodeRow::Name], selected)
               ? TNyLocalize::Localize("NameIsTaken", "There is already an entry of this name.")
               : QString();
}

// Add needs a name that no row has, not even the selected one. Change needs a selected row and an
// entry that differs from all rows. With row "CT1" selected, a new port enables Change alone; a
// new name as well enables both. The name is tested apart from the problem, because a blank form
// reports none. Setting the kind back to "note" ends the emphasis that TakePendingEntry gave.
void NodePage::DicomChange() {
    const NodeRow entry = Entry();
    const int selected = SelectedIndex();
    const QString problem = Problem(entry, selected);
    const bool isGood = problem.isEmpty() && !entry[NodeRow::Name].isEmpty();
    btnAdd->setEnabled(isGood && !NameIsTaken(entry[NodeRow::Name], -1));
    btnChange->setEnabled(isGood && selected >= 0 && !Rows().contains(entry));
    btnDelete->setEnabled(selected >= 0);
    m_problem->setText(problem);
    Mark(m_problem, "kind", "note");
    if (btnAdd->isEnabled() || btnChange->isEnabled()) emit Edited();
}

// When the selection is lost, the fields keep their texts and only the buttons are judged again.
void NodePage::SelectRow() {
    const int selected = SelectedIndex();
    if (selected >= 0) Take(Rows()[selected]);
    DicomChange();
}

void NodePage::btnAddClick() {
    m_model->Append(Entry());
    ClearFields();
    FocusName();
    // Has to be sent here: the cleared fields leave Add and Change disabled, so DicomChange does
    // not send it.
    emit Edited();
}

void NodePage::btnChangeClick() {
    m_model->Replace(SelectedIndex(), Entry());
    // The list now contains the entry, so this disables Change until something else is typed.
    DicomChange();
    emit Edited();
}

// Clearing afterwards leaves no row selected, so a second click cannot delete the neighbour by
// accident.
void NodePage::btnDeleteClick() {
    m_model->Remove(SelectedIndex());
    ClearFields();
    emit Edited();
}

// Does what a click on Add or Change would have done. If "CT1" gets only a new name, the row is
// renamed; with a new name and a new IP, a second row is added; with a new IP alone, Add is
// disabled and the row is changed. Both handlers judge the fields again, so a text left in
// m_problem means that the entry was not taken. Returns true as well when nothing was pending.
bool NodePage::TakePendingEntry() {
    const int selected = SelectedIndex();
    const NodeRow entry = Entry();
    // With a new name and another title, address or port, a second node was typed over the selected one.
    const bool isSecond = selected < 0 || entry[NodeRow::AETitle] != Rows()[selected][NodeRow::AETitle] ||
                          entry[NodeRow::IP] != Rows()[selected][NodeRow::IP] ||
                          entry[NodeRow::Port] != Rows()[selected][NodeRow::Port];
    if (btnAdd->isEnabled() && isSecond)
        btnAddClick();
    else if (btnChange->isEnabled())
        btnChangeClick();
    if (m_problem->text().isEmpty()) return true;
    Mark(m_problem, "kind", "danger");
    FocusName();
    return false;
}

// Also used when the user cancels. Without it the button would go on showing "STOP".
void NodePage::EchoEnded() {
    m_model->SetTested(-1);
}
