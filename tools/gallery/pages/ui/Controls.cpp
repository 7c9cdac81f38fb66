/*
 * Builds one gallery page that shows the common input controls in their normal, disabled, marked
 * and wrong states. The helpers return layouts and widgets that have no parent yet. The page
 * function adds them to a column already installed in the page widget, or to the first tab, and Qt
 * then makes that widget their owner. The sample values are fixed, so the page looks the same each
 * time it is built.
 */
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>
#include <QTabWidget>
#include <QToolButton>
#include <QTreeWidget>

#include "Gallery.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/Lists.h"
#include "ui/controls/DateField.h"
#include "ui/controls/SmallControls.h"

namespace {

QLayout* buttons() {
    auto* row = new QHBoxLayout;
    for (const char* text : {"Usual", "Disabled", "Main", "Main, off"}) {
        auto* button = new QPushButton(text);
        // The loop variable is a plain character pointer, so the comparison goes through QString
        // to compare the characters and not the addresses. "Main, off" is caught by "off" here and
        // by "Main" below, which gives a main button that is disabled.
        button->setEnabled(!QString(text).contains("off") && text != QString("Disabled"));
        if (QString(text).startsWith("Main")) Mark(button, "main", true);
        row->addWidget(button);
    }
    for (const char* icon : {"search", "delete"}) {
        auto* button = new QToolButton;
        button->setIcon(NyIcon(icon));
        button->setToolTip(icon);
        button->setEnabled(icon != QString("delete"));
        row->addWidget(button);
    }
    return row;
}

// A null mark leaves the field in its usual look. Otherwise the named mark is switched on, such as
// "marked" or "wrong" in the grid below.
QLineEdit* edit(const QString& text, const char* mark = nullptr) {
    auto* field = new QLineEdit(text);
    if (mark) Mark(field, mark, true);
    return field;
}

QLayout* fields() {
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(16);
    auto* list = new QComboBox;
    list->addItems({"Workstation", "Server"});
    auto* typed = new QComboBox;
    typed->setEditable(true);
    typed->addItems({"ISO_IR 100", "ISO_IR 192"});
    auto* disabled = edit("10.20.4.11");
    disabled->setEnabled(false);
    auto* fixed = edit("Cannot be changed");
    fixed->setReadOnly(true);
    grid->addLayout(MakeField({}, "Logical name", edit("Main archive")), 0, 0);
    grid->addLayout(MakeField({}, "IP address", disabled), 0, 1);
    grid->addLayout(MakeField({}, "Must be filled", edit({}, "marked")), 0, 2);
    grid->addLayout(MakeField({}, "Port number", edit("123456", "wrong")), 0, 3);
    // Row 1 holds just this message. It starts in column 2 and spans two columns, so it ends
    // beneath the port field, whose 123456 is above the limit of 65535.
    grid->addWidget(MakeLabel("danger", "A port is a number from 1 to 65535."), 1, 2, 1, 2);
    grid->addLayout(MakeField({}, "Type", list), 2, 0);
    grid->addLayout(MakeField({}, "Character set", typed), 2, 1);
    grid->addLayout(MakeField({}, "Copies", new QSpinBox), 2, 2);
    auto* from = new QCheckBox("From:");
    auto* date = new TDateField;
    date->SetDate({2025, 5, 14});
    grid->addLayout(MakeOptionalField(from, date), 2, 3);
    grid->addLayout(MakeField({}, "Read only", fixed), 3, 0);
    return grid;
}

QLayout* ticks() {
    auto* row = new QHBoxLayout;
    // States 0 to 2 are the enabled boxes. States 3 and 4 repeat off and on as disabled ones.
    for (int state = 0; state < 5; ++state) {
        auto* box = new QCheckBox(QStringList{"Off", "Partly", "On", "Off", "On"}[state]);
        box->setTristate(state == 1);
        // State 1 is partly checked, the even states 2 and 4 are checked, and 0 and 3 are
        // unchecked. The extra test for a nonzero state keeps 0 out of the even case.
        box->setCheckState(state == 1                ? Qt::PartiallyChecked
                           : state % 2 == 0 && state ? Qt::Checked
                                                     : Qt::Unchecked);
        box->setEnabled(state < 3);
        row->addWidget(box);
    }
    // Radio buttons with the same parent exclude each other, so "This" and "That" form a group
    // without a QButtonGroup once the row belongs to the page.
    for (const char* text : {"This", "That"}) {
        auto* button = new QRadioButton(text);
        button->setChecked(text == QString("This"));
        row->addWidget(button);
    }
    for (const char* text : {"US", "CT", "MR"}) {
        auto* chip = new TChip(text);
        chip->setChecked(text == QString("CT"));
        row->addWidget(chip);
    }
    row->addStretch();
    return row;
}

QWidget* tree() {
    auto* tree = new QTreeWidget;
    tree->setHeaderLabels({"Modality", "Patient Name", "Study Date", "Images"});
    SetUpTree(tree);
    tree->setSortingEnabled(true);
    // The names below are already in ascending order, so sorting by column 1 leaves the indexes
    // used further down valid: 1 is Becker, the checked study, and 2 is Lindqvist. A new name may
    // shift them.
    tree->sortByColumn(1, Qt::AscendingOrder);
    for (const char* name : {"Andersson, Olle", "Becker, Lukas", "Lindqvist, Maren", "Okafor, Daniel"}) {
        auto* study = new QTreeWidgetItem(tree, {"CT", name, "14/05/2025", "97"});
        study->setCheckState(0, name[0] == 'B' ? Qt::Checked : Qt::Unchecked);
        new QTreeWidgetItem(study, {"CT", "Topogram", "14/05/2025", "2"});
    }
    tree->topLevelItem(1)->setExpanded(true);
    tree->setCurrentItem(tree->topLevelItem(2));
    return tree;
}

QWidget* rest() {
    auto* widget = new QWidget;
    auto* column = new QVBoxLayout(widget);
    column->setContentsMargins(16, 0, 0, 0);
    auto* progress = new QProgressBar;
    progress->setTextVisible(false);
    // The bar keeps Qt's default range of 0 to 100, so 40 fills two fifths of it.
    progress->setValue(40);
    auto* slider = new QSlider(Qt::Horizontal);
    slider->setValue(30);
    column->addWidget(progress);
    column->addWidget(slider);
    column->addWidget(new QPlainTextEdit("Several lines\nof text"));
    for (const char* kind : {"heading", "note", "warning", "danger", "success", "sentence", "title"})
        column->addWidget(MakeLabel(kind, QString("A text of the kind \"%1\"").arg(kind)));
    return widget;
}

}  // namespace

static const GalleryPage page("controls", [] {
    auto* widget = new QWidget;
    auto* column = new QVBoxLayout(widget);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(16);
    column->addLayout(buttons());
    column->addLayout(fields());
    column->addLayout(ticks());
    auto* tabs = new QTabWidget;
    auto* first = new QWidget;
    auto* split = new QHBoxLayout(first);
    split->setContentsMargins(0, 8, 0, 0);
    // The stretch factors 2 and 1 give the tree about two thirds of the width.
    split->addWidget(tree(), 2);
    split->addWidget(rest(), 1);
    tabs->addTab(first, "Database");
    tabs->addTab(new QWidget, "Network");
    tabs->addTab(new QWidget, "Off");
    // Tabs count from 0, so this disables "Off", which has to be added first.
    tabs->setTabEnabled(2, false);
    column->addWidget(tabs, 1);
    widget->resize(900, 720);
    return widget;
});
