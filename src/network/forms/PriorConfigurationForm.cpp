/*
 * Edits the rules by which previous studies count as relevant, with one configuration for each
 * modality. The controls show one configuration at a time, held in FWorkingConfig. ShowSelected
 * writes the controls back into it before it loads the next one, so choosing another modality
 * loses no input. The list of names comes from the manager and is filled again after each change
 * to it. Closing with "Save and exit" stores the controls and saves through the manager; any other
 * way of closing makes the manager reload. A small second dialog asks for the name of a new
 * configuration.
 */
#include "network/forms/PriorConfigurationForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QSignalBlocker>
#include <QVBoxLayout>

#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"
#include "ui/MessageDialog.h"
#include "ui/controls/TextEdit.h"
#include "ui/language/Language.h"

namespace {

// Returns the widget, so that it can be made, named and assigned in one expression.
template <class Widget>
Widget* named(Widget* widget, const char* name) {
    widget->setObjectName(name);
    return widget;
}

// Takes digits only, with no sign, and may be left blank. With 5 digits the pattern is \d{0,5},
// which accepts anything from an empty text to 99999. The edit owns its validator.
QLineEdit* makeNumber(const char* name, int digits) {
    auto* edit = named(new QLineEdit, name);
    edit->setValidator(
        new QRegularExpressionValidator(QRegularExpression(QStringLiteral("\\d{0,%1}").arg(digits)), edit));
    edit->setAlignment(Qt::AlignRight);
    edit->setFixedWidth(64);
    return edit;
}

// A dot beside a rule that has no check box. It is orange while the rule counts.
QFrame* makeDot(const char* name) {
    auto* dot = named(new QFrame, name);
    dot->setProperty("dot", true);
    dot->setFixedSize(8, 8);
    return dot;
}

// The text also becomes the accessible name of the field. Labels wrap by default; those that stand
// in one row with their field switch this off again.
QLabel* makeText(const char* name, const char* text, QWidget* field, const char* kind = "") {
    QLabel* label = MakeLabel(kind, text, name);
    label->setBuddy(field);
    label->setWordWrap(true);
    field->setAccessibleName(text);
    return label;
}

// A grid with columns for signs, texts and short fields.
QGridLayout* makeRules() {
    auto* rules = new QGridLayout;
    rules->setHorizontalSpacing(8);
    rules->setVerticalSpacing(10);
    // Column 0 keeps its width for the dots, so that the texts beside them line up. Column 1 takes
    // the spare width.
    rules->setColumnMinimumWidth(0, 14);
    rules->setColumnStretch(1, 1);
    return rules;
}

}  // namespace

TPriorConfigurationForm::TPriorConfigurationForm(TPriorConfigManager& ConfigManager, QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Window), FConfigManager(ConfigManager) {
    setWindowTitle("Manage previous study configurations");
    auto* content = new QVBoxLayout;
    content->setSpacing(24);
    content->addLayout(MakeChoice());
    content->addLayout(MakeRelevance(), 1);
    content->addLayout(MakeHandling());
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnSave", "Save and exit"), &QPushButton::clicked, this,
            &QDialog::accept);
    LayOutDialog(this, content, buttons);
    setMinimumSize(600, 600);
    resize(700, 640);
    // Fills the list of configurations, so it has to come before SetConfig. That call finds no
    // entry for an empty name and loads the first one.
    UpdateLanguage();
    SetConfig({});
}

QLayout* TPriorConfigurationForm::MakeChoice() {
    cbConfiguration = named(new QComboBox, "cbConfiguration");
    cbConfiguration->setProperty("translated", false);
    cbConfiguration->setMaxVisibleItems(25);
    cbConfiguration->setMinimumWidth(180);
    // Each signal stores the controls and loads a configuration. Code that fills the list or sets
    // its index therefore blocks the signals of this box.
    connect(cbConfiguration, &QComboBox::currentIndexChanged, this, &TPriorConfigurationForm::ShowSelected);
    auto* btnNew = named(new QPushButton("New"), "btnNewConfiguration");
    auto* btnDelete = named(new QPushButton("Delete"), "btnDeleteConfiguration");
    connect(btnNew, &QPushButton::clicked, this, &TPriorConfigurationForm::btnNewConfigurationClick);
    connect(btnDelete, &QPushButton::clicked, this, &TPriorConfigurationForm::btnDeleteConfigurationClick);
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    QLabel* label = makeText("lbConfiguration", "Configuration for modality", cbConfiguration);
    label->setWordWrap(false);
    row->addWidget(label);
    row->addWidget(cbConfiguration);
    row->addWidget(btnNew);
    row->addWidget(btnDelete);
    row->addStretch();
    return row;
}

// Makes the rules that decide which studies are relevant. Their check boxes and dots are in one column.
QLayout* TPriorConfigurationForm::MakeRelevance() {
    ShapePriorDays = makeDot("ShapePriorDays");
    ShapeMatch = makeDot("ShapeMatch");
    edPriorDays = makeNumber("edPriorDays", 5);
    edEqualModalities = named(new QLineEdit, "edEqualModalities");
    edEqualModalities->setFixedWidth(150);
    FilterInput(edEqualModalities, TInputKind::Modalities);
    chFilterByModality = named(new QCheckBox("Filter by modality"), "chFilterByModality");
    chSameAccNumber =
        named(new QCheckBox("Consider relevant only studies with same accession number"), "chSameAccNumber");
    cbMatchingTag = named(new QComboBox, "cbMatchingTag");
    // The position in this list is used as the number of the tag, both when a configuration is
    // shown and when the user chooses. A new entry or another order must agree with the values of
    // the tags.
    cbMatchingTag->addItems({"None", "Study Description", "Body Part", "Series Description"});
    memMatch = named(new TTextEdit, "memMatch");
    memMatch->setAccessibleName("Matching rules");
    memMatch->setTabChangesFocus(true);
    // A rule takes one line, so a long one scrolls instead of looking like two.
    memMatch->setLineWrapMode(TTextEdit::NoWrap);
    QLabel* equal =
        makeText("lbEqualDescription",
                 "Define modalities that should also match, separated by backslash (e.g. CT\\CR).",
                 edEqualModalities, "note");
    // The check box starts unchecked and reports changes only, so the disabled state has to be set
    // by hand. Later, toggled also fires when ShowSelected sets the box, and these parts follow
    // the loaded configuration.
    for (QWidget* part : std::initializer_list<QWidget*>{equal, edEqualModalities}) {
        part->setEnabled(false);
        connect(chFilterByModality, &QCheckBox::toggled, part, &QWidget::setEnabled);
    }
    connect(edPriorDays, &QLineEdit::textChanged, this, &TPriorConfigurationForm::UpdateIndicators);
    // Connected after the entries were added. The first entry changes the current index, and
    // cbMatchingTagChange would then use FWorkingConfig before there is one.
    connect(cbMatchingTag, &QComboBox::currentIndexChanged, this,
            &TPriorConfigurationForm::cbMatchingTagChange);

    QGridLayout* rules = makeRules();
    rules->addWidget(MakeLabel("heading", "Set parameters for relevance", "gbRelevance"), 0, 0, 1, 3);
    rules->addWidget(ShapePriorDays, 1, 0, Qt::AlignCenter);
    rules->addWidget(
        makeText("lbPriorDays", "Number of days considered relevant (leave blank to disable)", edPriorDays),
        1, 1);
    rules->addWidget(edPriorDays, 1, 2, Qt::AlignRight);
    rules->addWidget(chFilterByModality, 2, 0, 1, 3);
    rules->addWidget(equal, 3, 1);
    rules->addWidget(edEqualModalities, 3, 2, Qt::AlignRight);
    rules->addWidget(chSameAccNumber, 4, 0, 1, 3);
    rules->addWidget(ShapeMatch, 5, 0, Qt::AlignCenter);
    auto* tag = new QHBoxLayout;
    tag->setSpacing(8);
    QLabel* tagLabel = makeText("lbMatchingTag", "Additional matching tag", cbMatchingTag);
    tagLabel->setWordWrap(false);
    tag->addWidget(tagLabel);
    tag->addWidget(cbMatchingTag);
    tag->addStretch();
    rules->addLayout(tag, 5, 1, 1, 2);
    rules->addWidget(memMatch, 6, 1, 1, 2);
    rules->setRowStretch(6, 1);
    QLabel* note =
        MakeLabel("note",
                  "One rule a line: words of this study $> words that match too $- words that exclude. "
                  "A backslash separates words.",
                  "lbMatchNote");
    note->setWordWrap(true);
    rules->addWidget(note, 7, 1, 1, 2);
    return rules;
}

QLayout* TPriorConfigurationForm::MakeHandling() {
    edNumberOfStudies = makeNumber("edNumberOfStudies", 3);
    chAutoLoad = named(new QCheckBox("Automatically load selected relevant studies"), "chAutoLoad");
    chLoadOnlyLocal = named(new QCheckBox("Load only local studies automatically"), "chLoadOnlyLocal");
    chLoadOnlyLocal->setEnabled(false);
    connect(chAutoLoad, &QCheckBox::toggled, chLoadOnlyLocal, &QWidget::setEnabled);
    // Unlike toggled, clicked is sent for the user's own action and not when ShowSelected sets the
    // box. So this remembers the last choice of the user, whichever configuration was shown, and
    // done acts on it.
    connect(chAutoLoad, &QCheckBox::clicked, this, [this](bool on) { FLoadingWasChosen = on; });
    QGridLayout* rules = makeRules();
    rules->addWidget(MakeLabel("heading", "Automatic handling", "gbDownload"), 0, 0, 1, 3);
    rules->addWidget(makeText("lbNumberOfStudies",
                              "Number of relevant studies to select (leave blank to select all relevant)",
                              edNumberOfStudies),
                     1, 0, 1, 2);
    rules->addWidget(edNumberOfStudies, 1, 2, Qt::AlignRight);
    rules->addWidget(chAutoLoad, 2, 0, 1, 3);
    rules->addWidget(chLoadOnlyLocal, 3, 1, 1, 2);
    return rules;
}

// The entry of the default configuration has a translated caption, so the list is made anew.
void TPriorConfigurationForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    FillConfigurations();
}

// Keeps the shown configuration selected, or takes the first entry if it is gone. Without the
// blocker, clear would already trigger ShowSelected with no entry selected. The controls are not
// loaded here, so a caller that changes which configuration is shown must call SetConfig next.
void TPriorConfigurationForm::FillConfigurations() {
    const QString shown = FWorkingConfig ? FWorkingConfig->Name() : QString();
    const QSignalBlocker quiet(cbConfiguration);
    cbConfiguration->clear();
    for (const QString& name : FConfigManager.ConfigNames())
        cbConfiguration->addItem(
            name == TPriorConfig::DefaultName ? TNyLocalize::Localize("Default", name) : name, name);
    cbConfiguration->setCurrentIndex(std::max(0, cbConfiguration->findData(shown)));
}

// Finds the name without regard to case, so "ct" selects "CT"; an unknown name selects the first
// entry. ShowSelected is called directly because the box sends no signal when the index stays the
// same, as it can after a deletion.
void TPriorConfigurationForm::SetConfig(const QString& Modality) {
    const QSignalBlocker quiet(cbConfiguration);
    cbConfiguration->setCurrentIndex(
        std::max(0, cbConfiguration->findData(Modality, Qt::UserRole, Qt::MatchFixedString)));
    ShowSelected();
}

void TPriorConfigurationForm::ShowSelected() {
    // Must come before FWorkingConfig is replaced, or the input would end up in the configuration
    // chosen next.
    StoreControls();
    FWorkingConfig = FConfigManager.GetConfigurationFor(cbConfiguration->currentData().toString());
    const TPriorConfig& config = *FWorkingConfig;
    chFilterByModality->setChecked(config.FilterByModality);
    edEqualModalities->setText(config.EqualModalities);
    {
        // Without the blocker, cbMatchingTagChange would run while memMatch still holds the rules
        // of the previous configuration, and would write them into this one.
        const QSignalBlocker quiet(cbMatchingTag);
        cbMatchingTag->setCurrentIndex(config.MatchingTag());
    }
    memMatch->setPlainText(config.MatchExpression());
    chSameAccNumber->setChecked(config.SameAccessionNumber);
    chAutoLoad->setChecked(config.AutoLoad);
    chLoadOnlyLocal->setChecked(config.LoadOnlyLocal);
    edPriorDays->setText(config.MaxAgeAsText());
    edNumberOfStudies->setText(config.MaxPriorsAsText());
    // Needed here because the blocked signal did not update the dot and the rules field.
    UpdateIndicators();
}

// Does nothing before the first configuration is loaded and after one was deleted. The matching
// tag is missing here because cbMatchingTagChange hands it over as soon as it is chosen.
void TPriorConfigurationForm::StoreControls() {
    if (!FWorkingConfig) return;
    TPriorConfig& config = *FWorkingConfig;
    config.FilterByModality = chFilterByModality->isChecked();
    config.EqualModalities = edEqualModalities->text();
    config.SetMatchExpression(memMatch->toPlainText());
    config.SameAccessionNumber = chSameAccNumber->isChecked();
    config.AutoLoad = chAutoLoad->isChecked();
    config.LoadOnlyLocal = chLoadOnlyLocal->isChecked();
    config.SetMaxAgeAsText(edPriorDays->text());
    config.SetMaxPriorsAsText(edNumberOfStudies->text());
}

// The order matters: the text on the screen was typed for the old tag, so it is stored before the
// tag changes. Only then is the expression read again and shown. The other way round, the old text
// would be stored under the new tag.
void TPriorConfigurationForm::cbMatchingTagChange(int tag) {
    FWorkingConfig->SetMatchExpression(memMatch->toPlainText());
    FWorkingConfig->SetMatchingTag(tag);
    memMatch->setPlainText(FWorkingConfig->MatchExpression());
    UpdateIndicators();
}

// The dot for the days follows the text and not its value: a blank field turns it off, while "0"
// leaves it on.
void TPriorConfigurationForm::UpdateIndicators() {
    const bool hasTag = cbMatchingTag->currentIndex() > mtNone;
    memMatch->setEnabled(hasTag);
    Mark(ShapeMatch, "on", hasTag);
    Mark(ShapePriorDays, "on", !edPriorDays->text().isEmpty());
}

void TPriorConfigurationForm::btnNewConfigurationClick() {
    TNewPriorConfigDialog dialog(this);
    if (dialog.ShowModal() != QDialog::Accepted) return;
    FConfigManager.AddConfig(std::make_shared<TPriorConfig>(dialog.ConfigName()));
    // The configuration shown so far stays selected here. SetConfig then stores its controls
    // before it loads the new one.
    FillConfigurations();
    SetConfig(dialog.ConfigName());
}

// The place is remembered so that the entry that moves up is shown next. With three entries,
// deleting the one at 1 shows the former one at 2. Deleting the last leaves no data at its place,
// and SetConfig falls back to the first.
void TPriorConfigurationForm::btnDeleteConfigurationClick() {
    const int place = cbConfiguration->currentIndex();
    FConfigManager.DeleteConfiguration(cbConfiguration->currentData().toString());
    // Keeps StoreControls from writing the controls into the deleted configuration when SetConfig
    // loads the next one.
    FWorkingConfig.reset();
    FillConfigurations();
    SetConfig(cbConfiguration->itemData(place).toString());
    cbConfiguration->setFocus();
}

// Save, Cancel and closing the window all end here. When saving fails, it returns without calling
// the base class, so the dialog stays open and the input is kept. Otherwise the manager reloads on
// any result but Accepted, which drops the edits.
void TPriorConfigurationForm::done(int result) {
    if (result == Accepted) {
        StoreControls();
        if (!FConfigManager.SaveConfigurations()) {
            ShowMessage(this, {.text = TNyLocalize::Localize("PriorConfigurationsNotSaved",
                                                             "The configurations could not be saved."),
                               .type = QMessageBox::Critical});
            return;
        }
        // Only a search finds studies that can be loaded.
        TCustomSettings& settings = *GetInfo()->GetCustomSettings();
        // Runs only after a successful save, and only if the user's last click on the check box
        // turned loading on. An action that was already set is left as it is.
        if (FLoadingWasChosen && settings.PriorAction() == paNoAction) settings.SetPriorAction(paAutoQuery);
    } else {
        FConfigManager.ReloadConfigurations();
    }
    TNyCustomForm::done(result);
}

TNewPriorConfigDialog::TNewPriorConfigDialog(QWidget* AOwner)
    : TNyCustomForm(AOwner), edConfig(named(new QLineEdit, "edConfig")) {
    setWindowTitle("New configuration");
    FilterInput(edConfig, TInputKind::AETitle);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField("lbDescription", "Enter a new modality", edConfig));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    QPushButton* btnAccept = buttons->AddMainButton("btnAccept", "Accept");
    // Nothing is typed yet, and textChanged reports only later changes. A name made of spaces
    // alone keeps the button disabled, because ConfigName trims it.
    btnAccept->setEnabled(false);
    connect(btnAccept, &QPushButton::clicked, this, &QDialog::accept);
    connect(edConfig, &QLineEdit::textChanged, this,
            [this, btnAccept] { btnAccept->setEnabled(!ConfigName().isEmpty()); });
    LayOutDialog(this, content, buttons);
    setMinimumWidth(400);
    edConfig->setFocus();
    UpdateLanguage();
}

// The check of the button, the new configuration and its selection in the list all use this
// trimmed name, so they agree.
QString TNewPriorConfigDialog::ConfigName() const {
    return edConfig->text().trimmed();
}
