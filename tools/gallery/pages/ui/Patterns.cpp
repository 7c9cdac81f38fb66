// Gallery pages: how dialogs and main windows are put together.
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QMenuBar>
#include <QProgressBar>
#include <QStatusBar>
#include <QTabWidget>
#include <QTableWidget>
#include <QTreeWidget>

#include "Gallery.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/NyForm.h"
#include "ui/controls/CellButtonDelegate.h"
#include "ui/controls/DateField.h"
#include "ui/controls/SmallControls.h"
#include "ui/controls/ToolBar.h"

namespace {

// Fills the table from strings with seven parts each, separated by bars. The eighth column, at the
// front, is the one drawn by the button delegate.
QTableWidget* nodes() {
    const QStringList rows{
        "Main archive|NGARCH01|10.20.4.11|104|1.2.840.10008.1.2.4.70|ISO_IR 192|Server",
        "Harbour Clinic|HARBOUR|10.31.0.20|11112|1.2.840.10008.1.2.4.70|ISO_IR 100|Server",
        "Night archive|NIGHTSTORE|10.20.4.12|104|1.2.840.10008.1.2.1|ISO_IR 192|Server",
        "Reading room 2|READING2|10.20.6.52|11112|1.2.840.10008.1.2.1|ISO_IR 192|Workstation"};
    auto* table = new QTableWidget(int(rows.size()), 8);
    SetUpTable(table);
    table->setProperty("framed", true);
    table->setHorizontalHeaderLabels({"C-ECHO", "Name", "DICOM AE title", "IP address", "Port number",
                                      "Preferred transfer syntax", "Character set", "Type"});
    for (int row = 0; row < rows.size(); ++row) {
        table->setItem(row, 0, new QTableWidgetItem("ECHO"));
        // Column 0 is the button, so the parts are shifted by one: column 4 takes part 3, which is
        // port 104 in the first row. A new part needs a wider table, a header and a higher limit
        // here.
        for (int column = 1; column < 8; ++column)
            table->setItem(row, column, new QTableWidgetItem(rows[row].section('|', column - 1, column - 1)));
    }
    // The view does not take ownership of a delegate, so the table is made its parent to have it
    // deleted along with the table.
    table->setItemDelegateForColumn(0, new TCellButtonDelegate(table));
    // The widths are measured from the contents, so this has to follow the filling of the cells.
    table->resizeColumnsToContents();
    // Row 3 is "Reading room 2", the node whose values the dialog page repeats in the fields below
    // the table.
    table->selectRow(3);
    return table;
}

QLineEdit* edit(const QString& text = {}) {
    return new QLineEdit(text);
}

// A combo box that was empty selects the first text it gets, so the first entry of the list is the
// one shown.
QComboBox* list(const QStringList& texts) {
    auto* box = new QComboBox;
    box->addItems(texts);
    return box;
}

// The tree gets no items, so that the text for an empty list can be seen.
QWidget* studies() {
    auto* tree = new QTreeWidget;
    tree->setHeaderLabels(
        {"Modality", "Status", "Patient Name", "Patient ID", "Study Date", "Study Description"});
    SetUpTree(tree);
    SetEmptyText(tree, "No studies found");
    return tree;
}

QLayout* searchMask() {
    auto* mask = new QGridLayout;
    mask->setContentsMargins(16, 8, 16, 12);
    mask->setHorizontalSpacing(16);
    mask->setVerticalSpacing(6);
    const QStringList captions{"Patient name", "Patient ID", "Referring physician", "Accession number"};
    // Two captions go in each row: 0 and 1 fill row 0, 2 and 3 fill row 1. Columns 2 and 3 stay
    // free for the fields placed below.
    for (int i = 0; i < captions.size(); ++i)
        mask->addLayout(MakeField({}, captions[i], edit()), i / 2, i % 2);
    auto* from = new QCheckBox("From:");
    auto* date = new TDateField;
    date->SetDate({2025, 5, 14});
    mask->addLayout(MakeOptionalField(from, date), 0, 2);
    mask->addLayout(MakeField({}, "Status", list({"All", "Read", "Unread"})), 1, 2);
    auto* chips = new QHBoxLayout;
    chips->setSpacing(8);
    for (const char* modality : {"US", "CT", "MR", "DR", "CR", "XA", "MG"}) {
        auto* chip = new TChip(modality);
        chip->setChecked(modality == QString("CT"));
        chips->addWidget(chip);
    }
    mask->addLayout(chips, 0, 3, Qt::AlignBottom);
    auto* buttons = new TButtonRow;
    buttons->AddButton({}, "Clear entries");
    buttons->AddMainButton({}, "Search");
    mask->addWidget(buttons, 1, 3, Qt::AlignBottom);
    // Column 3, with the chips and the buttons, is the one column with a stretch factor, so it
    // takes the extra width when the window grows.
    mask->setColumnStretch(3, 1);
    return mask;
}

// Each command uses its caption as its name too, and the tool bar of the window page asks for
// commands by these names. A changed caption must therefore be changed there as well. The commands
// all go into the "Study" menu.
void addCommands(CommandTable& table) {
    table.AddMenu("File", "&File");
    table.AddMenu("Study", "&Study");
    table.AddMenu("Help", "&Help");
    const QStringList rows{"Viewer|viewer",    "Send|send",     "Send by e-mail|email",
                           "Create disc|disc", "Import|import", "Modify|modify",
                           "Jobs|jobs",        "Log|log",       "Manual|manual"};
    for (const QString& row : rows) {
        const QString caption = row.section('|', 0, 0);
        // The enabled state is a function, which may be called after this loop has ended, so it
        // holds its own copy of the caption. It returns false for "Modify" alone, which gives one
        // disabled command to look at.
        table.Add({.names = {caption},
                   .caption = caption,
                   .icon = row.section('|', 1),
                   .menu = "Study",
                   .enabled = [caption] { return caption != "Modify"; }});
    }
}

}  // namespace

// Shows a settings dialog with a table above and the fields of the selected row beneath it. The
// parts are built from the inside out: content, tab pages, button row, and then the form that
// joins them.
static const GalleryPage dialog("pattern-dialog", [] {
    auto* form = new TNyCustomForm;
    form->setWindowTitle("DICOM configuration");
    auto* fields = new QGridLayout;
    fields->setHorizontalSpacing(16);
    fields->addLayout(MakeField({}, "Logical name", edit("Reading room 2")), 0, 0);
    fields->addLayout(MakeField({}, "DICOM AE title", edit("READING2")), 0, 1);
    fields->addLayout(MakeField({}, "IP address", edit("10.20.6.52")), 0, 2);
    auto* port = edit("port");
    fields->addLayout(MakeField({}, "Port number", port), 0, 3);
    fields->addLayout(MakeField({}, "Type", list({"Workstation"})), 1, 0);
    fields->addLayout(MakeField({}, "Character set", list({"ISO_IR 192"})), 1, 1);
    // This field spans columns 2 and 3, so that three fields fill the width of the four in the row
    // above.
    fields->addLayout(MakeField({}, "Preferred transfer syntax", list({"1.2.840.10008.1.2.1"})), 1, 2, 1, 2);
    // The label is created without text, because ShowFieldError receives it together with the
    // field. It joins the layout later, beneath the fields. The field holds the word "port", which
    // is no number and so fits the message.
    auto* error = MakeLabel("danger");
    ShowFieldError(port, error, "A port is a number from 1 to 65535.");

    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    // The table alone has a stretch factor here, so it takes the spare height while the fields and
    // the message keep theirs.
    content->addWidget(nodes(), 1);
    content->addLayout(fields);
    content->addWidget(error);
    auto* pages = new QTabWidget;
    pages->addTab(MakePage("tsQuery", content), "DICOM Query/Retrieve");
    pages->addTab(MakePage("tsPrint", new QVBoxLayout), "DICOM Print");
    auto* buttons = new TButtonRow;
    buttons->AddButton({}, "Cancel");
    buttons->AddMainButton({}, "Save and exit");
    LayOutDialog(form, pages, buttons);
    form->resize(1000, 480);
    return form;
});

// Puts together a main window from menu, tool bar, search mask, study list and status bar. One
// command table feeds both the menu and the tool bar.
static const GalleryPage window("pattern-window", [] {
    auto* widget = new QWidget;
    // The table is a child of the window, so it lasts as long as the menu and the tool bar made
    // from it.
    auto* table = new CommandTable(widget);
    // The commands must be in the table before the menu bar is filled and the tool bar looks them
    // up.
    addCommands(*table);
    auto* menu = new QMenuBar;
    table->FillMenuBar(menu);
    auto* status = new QStatusBar;
    status->setSizeGripEnabled(false);
    status->addWidget(new QLabel("0 studies"));
    status->addWidget(MakeLabel("note", "Main archive: search finished"));
    auto* progress = new QProgressBar;
    progress->setFixedWidth(120);
    progress->setTextVisible(false);
    // Three of eight is 37.5 percent, so 37 fits the text beside the bar.
    progress->setValue(37);
    // Permanent widgets sit at the right end, where temporary messages of the status bar do not
    // hide them.
    status->addPermanentWidget(new QLabel("Retrieving 3 of 8"));
    status->addPermanentWidget(progress);

    auto* whole = new QVBoxLayout(widget);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->setMenuBar(menu);
    whole->addWidget(new TToolBar(*table, {"Viewer", "", "Send", "Send by e-mail", "Create disc", "",
                                           "Import", "Modify", "", "Jobs", "Log", "", "Manual"}));
    whole->addWidget(MakeLine());
    whole->addLayout(searchMask());
    whole->addWidget(MakeLine());
    // The list takes the height that the bars and the search mask leave over.
    whole->addWidget(studies(), 1);
    whole->addWidget(MakeLine());
    whole->addWidget(status);
    widget->resize(1150, 560);
    return widget;
});
