/*
 * Shows the stored protocols in a table and lets the user edit a list of substrings. The table is
 * filled from outside, and the delete button just sends a signal with the protocol of the current
 * row, so the row stays until the table is filled again. The substrings are kept in the list
 * widget itself: the text field above it is where one is typed or picked, and two buttons add or
 * remove it. To read the list at the end, use TakeSubStrings, or a text still in the field is left
 * out.
 */
#include "viewer/hanging/SetupPage.h"

#include <QHBoxLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QListWidget>
#include <QTableWidget>

#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/Lists.h"
#include "ui/controls/SmallControls.h"
#include "ui/language/Language.h"
#include "viewer/hanging/HangingProtocolFile.h"

namespace {

const QString Form = QStringLiteral("HangingProtocolForm");
constexpr int longestText = 120, subStringsWidth = 300;

TNyMaterialSpeedButton* makeIconButton(const char* name, const char* icon, const char* hint) {
    auto* button = new TNyMaterialSpeedButton;
    button->setObjectName(name);
    button->setToolTip(hint);
    button->SetIcon(icon, 18);
    return button;
}

QLabel* makeNote(const QString& text) {
    QLabel* note = MakeLabel("note", text);
    note->setWordWrap(true);
    return note;
}

}  // namespace

SetupPage::SetupPage(const QStringList& subStrings, const QString& modalities) {
    const QStringList texts = LocalizeLines(
        Form, "SetupTexts", {"What is stored for %1 studies, and how their series are recognised."});
    auto* both = new QHBoxLayout;
    both->setSpacing(24);
    both->addLayout(makeProtocols(), 1);
    both->addLayout(makeSubStrings(subStrings));
    auto* content = new QVBoxLayout(this);
    content->setSpacing(12);
    content->addWidget(MakeLabel("note", texts[0].arg(modalities)));
    content->addLayout(both, 1);
}

QLayout* SetupPage::makeProtocols() {
    cbProtocols = new QTableWidget;
    cbProtocols->setProperty("framed", true);
    cbProtocols->setColumnCount(2);
    cbProtocols->setHorizontalHeaderLabels(
        LocalizeLines(Form, "ProtocolColumns", {"Protocol Name", "Hanging Description"}));
    cbProtocols->setColumnWidth(0, 150);
    SetUpTable(cbProtocols);
    cbProtocols->setSelectionMode(QTableView::SingleSelection);
    cbProtocols->setEditTriggers(QTableView::NoEditTriggers);
    cbProtocols->setWordWrap(false);
    SetEmptyText(cbProtocols, LocalizeLines(Form, "NoProtocols", {"No protocols yet"})[0]);
    m_delete = new QPushButton("Delete");
    m_delete->setObjectName("SpeedButton2");
    m_delete->setIcon(NyIcon("delete"));
    // In a dialog, the Return key can press an auto-default button, which here would ask for a
    // protocol to be deleted.
    m_delete->setAutoDefault(false);
    connect(m_delete, &QPushButton::clicked, this, [this] {
        const int row = cbProtocols->currentRow();
        // Sends a copy, because the signal passes a reference. A receiver that deletes the
        // protocol and calls ShowProtocols clears m_protocols, and a reference into it would be
        // invalid while other receivers still use it.
        if (row >= 0) emit DeleteWanted(StoredProtocol(m_protocols[row]));
    });

    auto* remove = new QHBoxLayout;
    remove->setSpacing(10);
    remove->addWidget(m_delete);
    remove->addWidget(MakeLabel("note", LocalizeLines(Form, "AtOnce", {"takes effect at once"})[0]), 1);
    auto* protocols = new QVBoxLayout;
    protocols->setSpacing(8);
    protocols->addWidget(MakeLabel("heading", "Available Protocols", "lbProtocols"));
    protocols->addWidget(cbProtocols, 1);
    protocols->addLayout(remove);
    return protocols;
}

QLayout* SetupPage::makeSubStrings(const QStringList& texts) {
    const QStringList notes = LocalizeLines(
        Form, "SubStringTexts",
        {"A substring stands for all descriptions that contain it: with “PD.sag”, series “PD sag 3mm” and "
         "“PD sag 2.5mm” count as the same."});
    cbSubStrings = new QListWidget;
    cbSubStrings->setProperty("framed", true);
    cbSubStrings->addItems(texts);
    m_subString = new QLineEdit;
    m_subString->setMaxLength(longestText);
    QLabel* heading = MakeLabel("heading", "Substrings", "lbSubStrings");
    heading->setBuddy(m_subString);
    m_subString->setAccessibleName(heading->text());
    cbSubStrings->setObjectName("cbSubStrings");
    cbSubStrings->setProperty("translated", false);
    cbSubStrings->setAccessibleName(heading->text());
    auto* plus = makeIconButton("PlusBtn1", "add", "Add this text");
    auto* minus = makeIconButton("MinusBtn1", "remove", "Remove this text");
    // Picking a line puts its text into the field, so that the minus button, which works on the
    // field, removes that line.
    connect(cbSubStrings, &QListWidget::currentTextChanged, m_subString, &QLineEdit::setText);
    connect(plus, &QToolButton::clicked, this, &SetupPage::PlusBtn1Click);
    connect(minus, &QToolButton::clicked, this, &SetupPage::MinusBtn1Click);
    m_description = MakeLabel("");
    m_description->setWordWrap(true);

    auto* text = new QHBoxLayout;
    text->setSpacing(4);
    text->addWidget(m_subString, 1);
    text->addWidget(plus);
    text->addWidget(minus);
    // A layout cannot have a fixed width, so a widget holds the column, and a plain layout around
    // it is returned for the caller to add.
    auto* column = new QWidget;
    column->setFixedWidth(subStringsWidth);
    auto* subStrings = new QVBoxLayout(column);
    subStrings->setContentsMargins({});
    subStrings->setSpacing(8);
    subStrings->addWidget(heading);
    subStrings->addLayout(text);
    subStrings->addWidget(cbSubStrings, 1);
    subStrings->addWidget(makeNote(notes[0]));
    subStrings->addWidget(MakeLabel("field", "This study counts as", "lbCountsAs"));
    subStrings->addWidget(m_description);
    auto* layout = new QHBoxLayout;
    layout->addWidget(column);
    return layout;
}

// Row numbers and indexes in m_protocols must stay the same, as the delete button looks up the
// protocol by its row. An alternative is counted within its section: sections with 2 and 1
// alternatives give rows 0, 1 and 2 with the alternatives 0, 1 and 0.
void SetupPage::ShowProtocols(const QList<const HangingProtocolFile*>& files) {
    cbProtocols->setRowCount(0);
    m_protocols.clear();
    for (const HangingProtocolFile* file : files)
        for (const QString& section : file->Sections()) {
            const QStringList names = file->Alternatives(section);
            for (int alternative = 0; alternative < names.size(); ++alternative) {
                const int row = int(m_protocols.size());
                m_protocols.append({file->Path(), section, alternative});
                cbProtocols->insertRow(row);
                cbProtocols->setItem(row, 0, new QTableWidgetItem(names[alternative]));
                cbProtocols->setItem(row, 1, new QTableWidgetItem(section));
            }
        }
    if (cbProtocols->rowCount() > 0) cbProtocols->setCurrentCell(0, 0);
    m_delete->setEnabled(cbProtocols->rowCount() > 0);
}

QStringList SetupPage::SubStrings() const {
    QStringList texts;
    for (int i = 0; i < cbSubStrings->count(); ++i) texts << cbSubStrings->item(i)->text();
    return texts;
}

// Works like a click on the plus button, so it empties the field and can send SubStringsChanged. A
// text that is already in the list is not added twice.
QStringList SetupPage::TakeSubStrings() {
    PlusBtn1Click();
    return SubStrings();
}

void SetupPage::ShowDescription(const QString& description) {
    // Word wrap needs spaces to break a line at: "A,B" is shown as "A, B".
    m_description->setText(QString(description).replace(",", ", "));
}

// Adds the typed text in the form that series descriptions have in protocols, since it would not be found
// otherwise.
void SetupPage::PlusBtn1Click() {
    const QString text = THangingProtocolClass::NormalizeSeriesDescription(m_subString->text());
    // MatchFixedString ignores case, so a text that differs from a listed one just in capitals is
    // not new.
    const bool isNew = !text.isEmpty() && cbSubStrings->findItems(text, Qt::MatchFixedString).isEmpty();
    if (isNew) cbSubStrings->addItem(text);
    m_subString->clear();
    if (isNew) emit SubStringsChanged();
}

void SetupPage::MinusBtn1Click() {
    const auto gone = cbSubStrings->findItems(m_subString->text().trimmed(), Qt::MatchFixedString);
    // Deleting an item also takes it out of the list widget. If it was the current one, another
    // line becomes current and its text lands in the field, so the field is cleared after this and
    // not before. The pointers in `gone` are dead from here on.
    qDeleteAll(gone);
    m_subString->clear();
    if (!gone.isEmpty()) emit SubStringsChanged();
}
