/*
 * Builds and fills the window that lists earlier studies, and turns the reader's clicks into
 * signals or stored settings. The constructor creates the controls, then UpdateLanguage loads the
 * texts that the other methods take from Localize by number. UpdateReferenceInformation has to
 * supply a configuration before the list is reset or filled, because both dereference
 * FCurrentConfig. A search then runs through ShowQueryInProgress and FillTableWithData, which swap
 * the list's contents and the text shown while it is empty. Archive, similar patients and prior
 * action are written to the custom settings as soon as the reader changes them.
 */
#include "network/forms/PriorQueryForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QVBoxLayout>

#include "core/Config.h"
#include "network/forms/PriorConfigurationForm.h"
#include "network/forms/PriorReferencePanel.h"
#include "network/forms/PriorResultModel.h"
#include "network/forms/PriorResultView.h"
#include "network/forms/RequestErrors.h"
#include "network/priors/PriorFunctions.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/language/Language.h"

namespace {

// Positions in Localize. Columns stands for a block of five headings (14 to 18) and Differences
// for a block of eight warnings (20 to 27), so Subsequent is 19, NoData 28 and Default 29. A text
// added to a block needs its offset raised here, or the later names point at the wrong lines.
enum Text {
    ID,
    StudyDescription,
    SeriesDescription,
    BodyPart,
    AccessionNumber,
    StudyDate,
    Modality,
    Imagebox,
    InProgress,
    Relevant,
    Further,
    Local,
    Remote,
    ActiveConfiguration,
    Columns,
    Subsequent = Columns + 5,
    Differences,
    NoData = Differences + 8,
    Default
};

}  // namespace

// The layout of the window:
//   patient and study                                     Configure
//   archive  Query archive  Include similar patients
//   vstResults
//   prior action                               Close  Load Selected
TPriorQueryForm::TPriorQueryForm(TPriorConfigManager& ConfigManager, QWidget* AOwner)
    : TNyForm(AOwner),
      FConfigManager(ConfigManager),
      m_model(new PriorResultModel(this)),
      vstResults(new PriorResultView(m_model)),
      m_reference(new PriorReferencePanel),
      m_failure(MakeLabel("warning")) {
    setWindowTitle("Query previous studies");
    // A dialog stays above the window that owns it, also when somebody opens a menu in that window.
    setWindowFlags(Qt::Dialog | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint);
    SetCloseOnEscape(true);
    auto* btnConfigure = new QPushButton("Configure");
    btnConfigure->setObjectName("btnConfigure");
    connect(btnConfigure, &QPushButton::clicked, this, &TPriorQueryForm::btnConfigureClick);
    auto* reference = new QHBoxLayout;
    reference->setSpacing(16);
    reference->addWidget(m_reference, 1);
    reference->addWidget(btnConfigure, 0, Qt::AlignBottom);

    // A failure text can be long, so it wraps. The label stays hidden until FillTableWithData gets
    // a reason.
    m_failure->setWordWrap(true);
    m_failure->hide();
    auto* content = new QVBoxLayout;
    content->setSpacing(16);
    content->addLayout(reference);
    content->addWidget(MakeLine());
    content->addLayout(MakeSearchRow());
    content->addWidget(vstResults, 1);
    content->addWidget(m_failure);
    LayOutDialog(this, content, MakeButtons());
    setMinimumSize(742, 514);
    resize(1128, 640);
    // A double click asks for that one study, whatever else is selected, and the form does not
    // close itself as it does after "Load Selected".
    connect(vstResults, &PriorResultView::StudyDoubleClicked, this,
            [this](const TStudyInfo& study) { emit OnRetrievePriorStudy({study}); });
    // Has to follow the building of the controls: it fills cbArchive and sets captions in the
    // reference panel. FCurrentConfig is still empty here, so the part that shows the study is
    // skipped.
    UpdateLanguage();
    FormCreate();
}

QLayout* TPriorQueryForm::MakeSearchRow() {
    cbArchive = new QComboBox;
    cbArchive->setObjectName("cbArchive");
    // The entries are archive names from the settings, plus one text that FillArchives localizes
    // itself.
    cbArchive->setProperty("translated", false);
    cbArchive->setAccessibleName("Archive");
    cbArchive->setMinimumWidth(200);
    btnQuery = new QPushButton("Query archive");
    btnQuery->setObjectName("btnQuery");
    chkSimilarPatients = new QCheckBox("Include similar patients");
    chkSimilarPatients->setObjectName("chkSimilarPatients");
    TCustomSettings* settings = GetInfo()->GetCustomSettings();
    // The activated signal comes only from the reader's choice, not from setCurrentIndex, so
    // refilling the list in FillArchives never overwrites the stored archive. It also comes when
    // the same entry is picked again; the comparison with the former value then keeps the results
    // from being thrown away.
    connect(cbArchive, &QComboBox::activated, this, [this, settings] {
        const QString chosen = cbArchive->currentData().toString();
        if (std::exchange(settings->PriorQueryArchive, chosen) != chosen) emit ArchiveChosen();
    });
    // With clicked instead of toggled, the setChecked call in InitializeControls does not write
    // the setting back.
    connect(chkSimilarPatients, &QCheckBox::clicked, this,
            [settings](bool isOn) { settings->IncludeSimilarPatientNames = isOn; });
    connect(btnQuery, &QPushButton::clicked, this, &TPriorQueryForm::OnQueryPriorArchive);
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addWidget(cbArchive);
    row->addWidget(btnQuery);
    row->addSpacing(8);
    row->addWidget(chkSimilarPatients);
    row->addStretch();
    return row;
}

TButtonRow* TPriorQueryForm::MakeButtons() {
    cbPriorAction = new QComboBox;
    cbPriorAction->setObjectName("cbPriorAction");
    cbPriorAction->setAccessibleName("When a study opens");
    // The position of an entry is the number stored as the prior action, here and in
    // InitializeControls, so the order must follow the values of that setting.
    cbPriorAction->addItems({"No query action", "Automatic query", "Automatic query with result display"});
    TCustomSettings* settings = GetInfo()->GetCustomSettings();
    connect(cbPriorAction, &QComboBox::activated, this,
            [settings](int action) { settings->SetPriorAction(action); });
    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(cbPriorAction);
    btnClose = buttons->AddButton("btnClose", "Close");
    btnLoadSelected = buttons->AddMainButton("btnLoadSelected", "Load Selected");
    connect(btnClose, &QPushButton::clicked, this, &QDialog::reject);
    connect(btnLoadSelected, &QPushButton::clicked, this, &TPriorQueryForm::btnLoadSelectedClick);
    const auto selectionChanged = [this] {
        btnLoadSelected->setEnabled(vstResults->selectionModel()->hasSelection());
    };
    connect(vstResults->selectionModel(), &QItemSelectionModel::selectionChanged, this, selectionChanged);
    // A model reset clears the selection without a selectionChanged signal. Without this
    // connection the button could stay enabled with nothing selected.
    connect(m_model, &QAbstractItemModel::modelReset, this, selectionChanged);
    // Sets the state for the start, before either signal has come.
    selectionChanged();
    return buttons;
}

void TPriorQueryForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->PriorQueryForm;
}

void TPriorQueryForm::InitializeControls() {
    const TCustomSettings* settings = GetInfo()->GetCustomSettings();
    cbPriorAction->setCurrentIndex(settings->PriorAction());
    chkSimilarPatients->setChecked(settings->IncludeSimilarPatientNames);
    // Archives can be added, renamed or removed in the settings while this window exists, so the
    // box is rebuilt on each notice.
    GetInfo()->Observers()->AddDicomSettingsObserver(this, [this] { FillArchives(); });
}

void TPriorQueryForm::UpdateCompProperties() {
    SetListFonts(vstResults, *GetInfo()->GetLocalSettings(), PriorResultModel::Information);
}

void TPriorQueryForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    // The order must match the enum above. The eight warnings start with the patient ID; after it
    // the position is a sum of name 1, sex 2 and date of birth 4. Position 5, for example, is name
    // and date of birth, and position 7 is all three.
    Localize = LocalizeLines(objectName(), "Localize",
                             {"ID",
                              "Study description",
                              "Series description",
                              "Body part",
                              "Accession number",
                              "Study date",
                              "Modality",
                              "Imagebox",
                              "Query in progress ...",
                              "Relevant studies",
                              "Further studies",
                              "Local",
                              "Remote",
                              "Active configuration",
                              "Modality",
                              "Study information",
                              "Study date",
                              "Accession no.",
                              "Status",
                              "This study is subsequent to the current reference study.",
                              "Different patient ID. Potential patient mix!",
                              "Different patient name. Potential patient mix!",
                              "Different patient sex identifier. Potential patient mix!",
                              "Different patient name and sex. Potential patient mix!",
                              "Different date of birth. Potential patient mix!",
                              "Different patient name and date of birth. Potential patient mix!",
                              "Different date of birth and sex. Potential patient mix!",
                              "Different patient name, date of birth and sex. Potential patient mix!",
                              "No Data",
                              "Default"});
    // The blocks are cut out by the distance to the next name: five headings from 14, eight
    // warnings from 20.
    m_model->SetTexts({.columns = Localize.mid(Columns, Subsequent - Columns),
                       .relevant = Localize[Relevant],
                       .further = Localize[Further],
                       .local = Localize[Local],
                       .remote = Localize[Remote],
                       .subsequent = Localize[Subsequent],
                       .differences = Localize.mid(Differences, NoData - Differences)});
    // The caption of the matching tag is missing here because it depends on the configuration;
    // UpdateReferenceInformation sets it.
    const std::pair<PriorReferencePanel::Value, Text> captions[] = {
        {PriorReferencePanel::PatientID, ID},
        {PriorReferencePanel::Modality, Modality},
        {PriorReferencePanel::BodyPart, BodyPart},
        {PriorReferencePanel::StudyDate, StudyDate},
        {PriorReferencePanel::AccessionNumber, AccessionNumber},
        {PriorReferencePanel::Configuration, ActiveConfiguration}};
    for (const auto& [value, text] : captions) m_reference->SetCaption(value, Localize[text]);
    SetEmptyText(vstResults, Localize[NoData]);
    // Both calls repeat work to replace texts in the former language: the entry for the local
    // database, the caption of the matching tag and the name of the default configuration.
    FillArchives();
    UpdateReferenceInformation(FCurrentConfig);
}

void TPriorQueryForm::FillArchives() {
    cbArchive->clear();
    for (const QString& name : GetInfo()->GetDicomSettings()->GetArchiveNames())
        cbArchive->addItem(name, name);
    cbArchive->addItem(Localize[Imagebox]);  // the local database alone
    // A stored name that is not in the list selects the last entry, the local database. With three
    // archives the box has four entries, and the index becomes 3.
    const int chosen = cbArchive->findData(GetInfo()->GetCustomSettings()->PriorQueryArchive);
    cbArchive->setCurrentIndex(chosen >= 0 ? chosen : cbArchive->count() - 1);
}

void TPriorQueryForm::UpdateReferenceInformation(const TPriorConfigManager::Config& Config) {
    if (!Config) return;
    FCurrentConfig = Config;
    // Indexed by the number of the matching tag, which must therefore be 0 to 3. Tags 0 and 1
    // share a caption; 2 gives the body part and 3 the series description.
    static const Text tagCaptions[] = {StudyDescription, StudyDescription, BodyPart, SeriesDescription};
    m_reference->SetCaption(PriorReferencePanel::MatchingTag, Localize[tagCaptions[Config->MatchingTag()]]);
    // Only the built-in name is translated; other configurations appear under their own names.
    const bool isDefault = Config->Name() == TPriorConfig::DefaultName;
    m_reference->Show(*Config, isDefault ? Localize[Default] : Config->Name());
}

void TPriorQueryForm::ShowBesideWork() {
    setAttribute(Qt::WA_ShowWithoutActivating);
    show();
    // The attribute is taken back at once, so that a later normal show can activate the window
    // again.
    setAttribute(Qt::WA_ShowWithoutActivating, false);
}

void TPriorQueryForm::ShowQueryInProgress() {
    // ResetResults also sets the empty text, so the progress text has to come after it.
    ResetResults();
    SetEmptyText(vstResults, Localize[InProgress]);
}

void TPriorQueryForm::ResetResults() {
    m_model->SetStudies({}, {}, *FCurrentConfig);
    m_failure->hide();
    SetEmptyText(vstResults, Localize[NoData]);
}

void TPriorQueryForm::ShowNotAsked() {
    SetEmptyText(vstResults, TNyLocalize::Localize("PriorsNotAsked", "This archive has not been asked yet."));
}

void TPriorQueryForm::FillTableWithData(const TArrStudyInfo& RelevantStudies,
                                        const TArrStudyInfo& IrrelevantStudies, const QString& Failure) {
    m_model->SetStudies(RelevantStudies, IrrelevantStudies, *FCurrentConfig);
    // The rows must be in the model before they can be selected. The filter sees the relevant
    // studies alone, so further studies are left for the reader to pick.
    vstResults->Select(TDownloadFilter(FCurrentConfig->MaxNumberOfPriors, false)
                           .DetermineDownloadStudies(RelevantStudies, FCurrentConfig->QueryParams()));
    m_failure->setText(LocalizedNodeReason(Failure));
    m_failure->setVisible(!Failure.isEmpty());
    SetEmptyText(vstResults, Localize[NoData]);
    // The keyboard focus goes to the likely next step. With no relevant but three further studies
    // it is "Close"; with no studies at all it is "Query archive".
    QPushButton* next = !RelevantStudies.isEmpty()     ? btnLoadSelected
                        : !IrrelevantStudies.isEmpty() ? btnClose
                                                       : btnQuery;
    next->setFocus();
}

void TPriorQueryForm::btnLoadSelectedClick() {
    // The selection is copied before the window closes, and listeners are told last. They may
    // apply another study, which empties the list.
    const TArrStudyInfo studies = vstResults->SelectedStudies();
    accept();
    emit OnRetrievePriorStudy(studies);
}

void TPriorQueryForm::btnConfigureClick() {
    // The dialog edits the manager's configurations directly, so they are reloaded before it
    // opens.
    FConfigManager.ReloadConfigurations();
    TPriorConfigurationForm form(FConfigManager, this);
    if (FCurrentConfig) form.SetConfig(FCurrentConfig->QueryParams().Modality);
    // The new rules may find other studies.
    if (form.ShowModal() != QDialog::Accepted) return;
    cbPriorAction->setCurrentIndex(GetInfo()->GetCustomSettings()->PriorAction());
    // Takes the same path as the query button, so the study is applied again under the changed
    // rules before the search.
    emit OnQueryPriorArchive();
}
