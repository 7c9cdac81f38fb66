/*
 * Lets the user edit the header values of a study, of selected series or of series that move into
 * another study, and has the result written. LoadStudy comes first, as LoadSeries looks up its
 * files in that study, and SetTargetStudyForMerge then lays the target's values over the loaded
 * ones. The worklist, anonymizing and splitting change values in the two tables, and
 * btnAcceptClick checks them and asks what has to be asked. MakeOrder compares shown with stored
 * values to get a ModificationOrder, which Run hands to m_run. RunEnded closes the window, reports
 * a failure or asks and goes on, and until then m_isWorking keeps the window open.
 */
#include "import/ModifyDcmForm.h"

#include <QCheckBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QProgressBar>
#include <QVBoxLayout>

#include "core/Background.h"
#include "core/Config.h"
#include "core/LocalSettings.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "dicom/TextFields.h"
#include "dicom/Uids.h"
#include "import/AttributeTable.h"
#include "network/forms/WorklistBrowserForm.h"
#include "picture/layers/CornerTextTemplate.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

using Rule = AttributeRule;

// The rule of a row decides how its text is treated: dates are shown in the local form and
// converted back, and UID rows are not written as elements. MakeOrder passes the UIDs on as the
// new study UID or as a pair of old and new series UID.
const QList<Attribute> studyRows = {
    {Tag::PatientName, "Patient's name", Rule::PersonName},
    {Tag::PatientID, "Patient ID", Rule::LongString},
    {Tag::OtherPatientIDs, "Other patient ID", Rule::LongString},
    {Tag::AccessionNumber, "Accession number", Rule::ShortString},
    {Tag::PatientsBirthDate, "Patient's date of birth", Rule::Date},
    {Tag::PatientsSex, "Patient's sex", Rule::Sex},
    {Tag::PatientsSize, "Patient's size", Rule::DecimalString},
    {Tag::PatientsWeight, "Patient's weight", Rule::DecimalString},
    {Tag::StudyDate, "Study date", Rule::Date},
    {Tag::StudyTime, "Study time", Rule::Time},
    {Tag::StudyDescription, "Study description", Rule::LongString},
    {Tag::AdmittingDiagnosesDescription, "Admitting diagnoses", Rule::LongString},
    {Tag::ReferringPhysiciansName, "Referring physician's name", Rule::PersonName},
    {Tag::NameOfPhysiciansReadingStudy, "Reading physician's name", Rule::PersonName},
    {Tag::InstitutionName, "Institution name", Rule::LongString},
    {Tag::StudyInstanceUID, "Study instance UID", Rule::Uid}};

// The institution is in both lists. Arrange takes it out of the study table when this one is
// shown, so that there is one field for it.
const QList<Attribute> seriesRows = {
    {Tag::Modality, "Modality", Rule::CodeString},
    {Tag::InstitutionName, "Institution name", Rule::LongString},
    {Tag::SeriesNumber, "Series number", Rule::IntegerString},
    {Tag::SeriesDate, "Series date", Rule::Date},
    {Tag::SeriesTime, "Series time", Rule::Time},
    {Tag::SeriesDescription, "Series description", Rule::LongString},
    {Tag::PatientPosition, "Patient position", Rule::CodeString},
    {Tag::BodyPartExamined, "Body part examined", Rule::CodeString},
    {Tag::Laterality, "Laterality", Rule::CodeString},
    {Tag::PerformingPhysiciansName, "Performing physician's name", Rule::PersonName},
    {Tag::OperatorsName, "Operator's name", Rule::PersonName},
    {Tag::SeriesInstanceUID, "Series instance UID", Rule::Uid}};

// The English name is part of the key and also the text to fall back on. The translated name goes
// on into messages and into the elements of an order.
QList<Attribute> translated(QList<Attribute> rows) {
    for (Attribute& row : rows) row.name = TNyLocalize::Localize("Attribute " + row.name, row.name);
    return rows;
}

// One file stands for the whole series when values are shown. LookForDifferences reads the others
// later, in the background. The result is empty when the series has no images.
QString firstFile(const QString& study, const QString& series) {
    const QList<TImageInfo> images = Archive::Instance().ImagesOf(study, series);
    return images.isEmpty() ? QString()
                            : Archive::Instance().Box().imageFile(study, series, images.first().SopInstUID);
}

// The side as pictures show it.
QString sideOf(const TdcmHdrObj& header, int frame = 1) {
    return GetTagText("0020,0060", header, frame);
}

// Shows the values of a header: the side as pictures show it, dates in the local form, all others as the file
// has them.
void load(AttributeModel& values, const TdcmHdrObj& header, bool asStored) {
    // Goes through a copy of the rows, since setting a value changes the model's own list during
    // the loop.
    for (const Attribute& row : QList<Attribute>(values.Rows())) {
        const QString text = row.tag == Tag::Laterality ? sideOf(header) : header.ReadTagValue(row.tag);
        const QString shown = row.rule == Rule::Date ? FormatDicomDate(text) : text;
        // SetStored enters what the file has, against which changes are judged. SetValue enters a
        // text like an edit, so the values of a merge target count as changes.
        asStored ? values.SetStored(row.tag, shown) : values.SetValue(row.tag, shown);
    }
}

// The attributes that say whose the images are. When one is written, all are, as they are shown.
constexpr TTagArray identity[] = {Tag::PatientName, Tag::PatientID, Tag::PatientsBirthDate, Tag::PatientsSex};

template <class Tags>
bool contains(const Tags& tags, TTagArray tag) {
    return std::find(std::begin(tags), std::end(tags), tag) != std::end(tags);
}

// The attributes that depend on the patient. An order for another patient replaces or empties them, and
// images that become another patient's get them as they are shown.
constexpr TTagArray ofPatient[] = {Tag::PatientName,     Tag::PatientID,
                                   Tag::OtherPatientIDs, Tag::PatientsBirthDate,
                                   Tag::PatientsSex,     Tag::PatientsSize,
                                   Tag::PatientsWeight,  Tag::AdmittingDiagnosesDescription,
                                   Tag::AccessionNumber, Tag::ReferringPhysiciansName};

// The pointer to a member chooses between the text that is shown and the one that was stored, so
// MakeOrder can compare the patient before and after.
PatientIdentity patientOf(const QList<Attribute>& rows, QString Attribute::*text) {
    PatientIdentity patient;
    for (const Attribute& row : rows) patient.Take(row.tag, row.*text);
    return patient;
}

// Each patient and each side that the files name, once.
struct Named {
    QStringList patients;
    QSet<QString> sides;
};
Named namedIn(const QStringList& files) {
    Named named;
    QStringList& patients = named.patients;
    for (const QString& file : files) {
        const TdcmHdrObj header(file);
        // A header without a number of frames gives 0 here and counts as one frame. Each frame is
        // asked, since frames of one file can have different sides.
        const int frames = std::max(1, header.ReadTagValue({0x0028, 0x0008}).toInt());
        for (int frame = 1; frame <= frames; ++frame)
            if (const QString side = sideOf(header, frame); !side.isEmpty()) named.sides << side;
        QStringList values;
        for (const TTagArray tag : identity) values << header.ReadTagValue(tag);
        // Name and date are converted by their position in `identity`. Empty values may go only
        // after that, because removing them shifts the rest.
        values[0] = PNToDisplayName(values[0]);
        values[2] = FormatDicomDate(values[2]);
        values.removeAll(QString());
        // A file that cannot be read does not count as a patient, or it would add an empty one and
        // bring up the note about differences.
        if (const QString patient = values.join(", "); header.IsValid() && !patients.contains(patient))
            patients << patient;
    }
    return named;
}

// The dot at the end of the prefix matters: a class ending in `.104.1` fits, while one ending in
// `.1041` does not.
bool isDocument(const QString& sopClass) {
    return sopClass.startsWith("1.2.840.10008.5.1.4.1.1.104.");
}

QString dicomText(const Attribute& row) {
    // Dates are converted even when unchanged, since load has put them into the local form. Other
    // unchanged texts go back exactly as the file had them.
    if (row.rule == Rule::Date) return LocalDateToDicomDate(row.value);
    if (!row.IsChanged()) return row.value;
    if (row.tag != Tag::PatientName && row.tag != Tag::ReferringPhysiciansName) return row.value;
    // In a name with "^" a comma belongs to its part: "Meier, geb. Huber^Anna".
    const bool isDicom = row.value.contains('^');
    // A space after "^" is removed in both cases: "Meier^ Anna" becomes "Meier^Anna". Only a name
    // without "^" goes through SanitizeFieldText.
    return QString(isDicom ? row.value : SanitizeFieldText(row.value)).replace("^ ", "^");
}

}  // namespace

TModifyDcmForm::TModifyDcmForm(QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_studyValues(new AttributeModel(translated(studyRows), "DICOM attribute (study level)", this)),
      m_seriesValues(new AttributeModel(translated(seriesRows), "DICOM attributes (series level)", this)),
      ModifyGridStudy(new AttributeTable(m_studyValues)),
      ModifyGridSeries(new AttributeTable(m_seriesValues)),
      lblSeriesNotification(MakeLabel("")),
      lblSeriesList(MakeLabel("note")),
      m_target(MakeLabel("", "They move into this study:", "lblTargetStudy")),
      m_note(MakeLabel("note")),
      m_conversion(MakeLabel("note")),
      m_step(MakeLabel("")),
      m_count(MakeLabel("note")),
      chkConversion(new QCheckBox("Convert character set")),
      pbModify(new QProgressBar),
      m_lastLine(new QWidget),
      m_progress(new QWidget),
      m_run(new ModificationRun(this)) {
    setWindowTitle("Modify DICOM header data");
    ModifyGridStudy->setObjectName("ModifyGridStudy");
    ModifyGridSeries->setObjectName("ModifyGridSeries");
    ModifyGridStudy->SetNeighbours(nullptr, ModifyGridSeries);
    ModifyGridSeries->SetNeighbours(ModifyGridStudy, nullptr);
    chkConversion->setObjectName("chkConversion");
    pbModify->setTextVisible(false);

    const auto tool = [](const char* name, const char* caption, const char* icon, const char* hint) {
        auto* button = new QPushButton(NyIcon(icon), caption);
        button->setObjectName(name);
        button->setToolTip(hint);
        // In a dialog, push buttons are auto-default from the start, and Enter in a field could
        // press one of them.
        button->setAutoDefault(false);
        return button;
    };
    btnWorkList = tool("btnWorkList", "Worklist", "worklist", "DICOM Modality Worklist");
    btnAnonymize = tool("btnAnonymize", "Anonymize", "anonymize", "Anonymize");
    auto* tools = new QHBoxLayout;
    tools->setSpacing(8);
    tools->addWidget(btnWorkList);
    tools->addWidget(btnAnonymize);
    tools->addStretch();

    auto* tables = new QHBoxLayout;
    tables->setSpacing(16);
    tables->addWidget(ModifyGridStudy, 0, Qt::AlignTop);
    tables->addWidget(ModifyGridSeries, 0, Qt::AlignTop);

    // The checkbox line and the progress lines each have a widget around them, so that ShowWork
    // can exchange one for the other as a whole.
    auto* conversion = new QHBoxLayout(m_lastLine);
    conversion->setContentsMargins(0, 0, 0, 0);
    conversion->addWidget(chkConversion);
    conversion->addStretch();
    conversion->addWidget(m_conversion);

    auto* progress = new QVBoxLayout(m_progress);
    progress->setContentsMargins(0, 0, 0, 0);
    auto* step = new QHBoxLayout;
    step->addWidget(m_step);
    step->addStretch();
    step->addWidget(m_count);
    progress->addLayout(step);
    progress->addWidget(pbModify);
    m_progress->hide();
    m_note->setWordWrap(true);
    m_note->hide();

    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addLayout(tools);
    content->addWidget(lblSeriesNotification);
    content->addWidget(lblSeriesList);
    content->addWidget(m_target);
    content->addLayout(tables);
    content->addWidget(m_note);
    content->addWidget(m_lastLine);
    content->addWidget(m_progress);

    auto* buttons = new TButtonRow;
    btnCancel = buttons->AddButton("btnCancel", "Cancel");
    btnSplit = buttons->AddButton("btnSplit", "Save as new study");
    btnSplit->setToolTip("Save as new study (split series)");
    btnAccept = buttons->AddMainButton("btnAccept", "Accept");
    connect(btnWorkList, &QPushButton::clicked, this, &TModifyDcmForm::btnWorkListClick);
    connect(btnAnonymize, &QPushButton::clicked, this, &TModifyDcmForm::btnAnonymizeClick);
    connect(btnCancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(btnSplit, &QPushButton::clicked, this, &TModifyDcmForm::btnSplitClick);
    connect(btnAccept, &QPushButton::clicked, this, &TModifyDcmForm::btnAcceptClick);
    connect(chkConversion, &QCheckBox::toggled, this, &TModifyDcmForm::ShowConversion);
    connect(m_run, &ModificationRun::Finished, this, &TModifyDcmForm::RunEnded);
    connect(m_run, &ModificationRun::Progress, this, [this](int done, int all) {
        // The last copy is not the end: the files still have to take their places and the rows to
        // be replaced. The caption changes so that a full bar does not look stuck.
        if (done == all)
            m_step->setText(TNyLocalize::Localize("ModifyRegistering", "Registering modified images..."));
        pbModify->setRange(0, all);
        pbModify->setValue(done);
        m_count->setText(FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                          {QString::number(done), QString::number(all)}));
    });
    // The signal also comes when code sets a value, not only when the user types. TakeOrder and
    // ForgetOrderOfAnother therefore empty the taken UID and number before they set values.
    connect(m_studyValues, &QAbstractItemModel::dataChanged, this, &TModifyDcmForm::ForgetOrderOfAnother);
    chkConversion->setChecked(GetInfo()->GetLocalSettings() &&
                              GetInfo()->GetLocalSettings()->ConvertCharacterSet);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
}

void TModifyDcmForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    const QString value = TNyLocalize::Localize("ModifyValue", "Value");
    m_studyValues->SetTitle(TNyLocalize::Localize("ModifyStudyLevel", "DICOM attribute (study level)"),
                            value);
    m_seriesValues->SetTitle(TNyLocalize::Localize("ModifySeriesLevel", "DICOM attributes (series level)"),
                             value);
}

void TModifyDcmForm::LoadStudy(const TStudyInfo& StudyInfo) {
    FStudy = StudyInfo;
    // An empty m_series stands for the whole study in LookForDifferences, so a list from an
    // earlier LoadSeries must not remain.
    m_series.clear();
    const QList<TSeriesInfo> all = Archive::Instance().SeriesOf(FStudy.StudyInstanceUID);
    const TdcmHdrObj header(all.isEmpty() ? QString()
                                          : firstFile(FStudy.StudyInstanceUID, all.first().SerInstUID));
    load(*m_studyValues, header, true);
    FOriginalCharSet = header.ReadTagValue(Tag::SpecificCharacterSet);
    // Without local settings the target equals the original character set, and ShowConversion then
    // has nothing to announce.
    FTargetCharSet = GetInfo()->GetLocalSettings()
                         ? GetInfo()->GetLocalSettings()->GetCharSetAccordingToBehavior(FOriginalCharSet)
                         : FOriginalCharSet;
    Arrange();
    LookForDifferences();
}

void TModifyDcmForm::LoadSeries(const QList<TSeriesInfo>& SeriesInfo) {
    m_series = SeriesInfo;
    // MakeOrder needs this for a merge. When all series move, the order names none of them and so
    // also covers series that arrive later.
    m_hasAllSeries = m_series.size() == Archive::Instance().SeriesOf(FStudy.StudyInstanceUID).size();
    // The values of the series itself are shown, since these are written. The row of the study can name
    // another patient.
    const TdcmHdrObj header(firstFile(FStudy.StudyInstanceUID, m_series.value(0).SerInstUID));
    load(*m_studyValues, header, true);
    // The series table has values for one series only. With several, it stays hidden and its
    // values are not used.
    if (m_series.size() == 1) load(*m_seriesValues, header, true);
    Arrange();
    LookForDifferences();
}

void TModifyDcmForm::LookForDifferences() {
    // The file names are collected here and only the headers are read by the worker, so the worker
    // needs neither the archive nor this window.
    QStringList files;
    const QList<TSeriesInfo> all = Archive::Instance().SeriesOf(FStudy.StudyInstanceUID);
    for (const TSeriesInfo& series : m_series.isEmpty() ? all : m_series)
        for (const TImageInfo& image :
             Archive::Instance().ImagesOf(FStudy.StudyInstanceUID, series.SerInstUID))
            files << image.ImgFilename;
    RunInBackground(
        this, [files] { return namedIn(files); },
        [this, look = ++m_looks](const auto& outcome) {
            // LoadStudy and a LoadSeries after it both start a look. The first one has read other
            // files, so its result is dropped: with m_looks at 2, the look numbered 1 returns
            // here.
            if (look != m_looks) return;
            const Named named = outcome.ValueOr();
            m_patients = named.patients;
            // One side for all images would be wrong for some of them.
            if (named.sides.size() > 1) m_seriesValues->Remove(Tag::Laterality);
            ShowNote();
        });
}

void TModifyDcmForm::ShowNote() {
    QStringList lines;
    // In a merge the values of the target are written in any case, so differences are not
    // reported. At most four patients are listed, which keeps the window small.
    if (m_patients.size() > 1 && !IsMerge())
        lines << TNyLocalize::Localize(
                     "ModifyDifferences",
                     "The images do not all name the same patient. All of them get the values "
                     "shown here.") +
                     '\n' + m_patients.mid(0, 4).join('\n');
    if (m_isAnonymous)
        lines << TNyLocalize::Localize(
            "ModifyAnonymous",
            "All that names the patient, the institution and its people goes from "
            "the images, too. What is written into the pictures stays. Reports keep "
            "physicians, places and dates in their text. The study itself is "
            "changed, not a copy: afterwards nobody can tell whose it was.");
    m_note->setText(lines.join('\n'));
    m_note->setVisible(!lines.isEmpty());
    layout()->activate();
    adjustSize();
}

// The values come in as edits over those of the moving series. The study UID is among them, and
// MakeOrder takes the new study from that row.
void TModifyDcmForm::SetTargetStudyForMerge(const TStudyInfo& Study) {
    FTargetStudyInstanceUID = Study.StudyInstanceUID;
    const QList<TSeriesInfo> all = Archive::Instance().SeriesOf(Study.StudyInstanceUID);
    if (!all.isEmpty())
        load(*m_studyValues, TdcmHdrObj(firstFile(Study.StudyInstanceUID, all.first().SerInstUID)), false);
    Arrange();
}

QStringList TModifyDcmForm::ModifiedStudies() const {
    // The new study is listed first. The former one follows only while it still has a row, as
    // after single series have left it. Once everything has moved, it is not named.
    QStringList studies{m_order.newStudyUid};
    if (m_order.newStudyUid != m_order.studyUid && Archive::Instance().Row(m_order.studyUid))
        studies << m_order.studyUid;
    return studies;
}

// Shows only the fields and buttons that can be used for this study, these series or this merge.
void TModifyDcmForm::Arrange() {
    const bool isOneSeries = m_series.size() == 1 && !IsMerge();
    btnWorkList->setVisible(!IsMerge());
    btnAnonymize->setVisible(IsStudyLevel());
    btnSplit->setVisible(!IsStudyLevel() && !IsMerge());
    ModifyGridSeries->setVisible(isOneSeries);
    m_lastLine->setVisible(!IsMerge());
    // Both tables would otherwise offer the institution, and two different texts could be entered
    // for the same images.
    if (isOneSeries) m_studyValues->Remove(Tag::InstitutionName);
    if (IsMerge()) {
        // Series that move take on the values of their new study. These are shown for checking and
        // cannot be edited here.
        m_studyValues->SetReadOnly(true);
        ModifyGridStudy->HideEmpty();
    }
    // A single series is described by its own table. The list of names is for several series, or
    // for a merge, where that table is hidden.
    const bool listsSeries = m_series.size() > 1 || IsMerge();
    for (QLabel* label : {lblSeriesNotification, lblSeriesList}) label->setVisible(listsSeries);
    m_target->setVisible(IsMerge());
    if (listsSeries) {
        QStringList names;
        for (const TSeriesInfo& series : m_series) names << series.SeriesNumber + ": " + series.SerDesc;
        lblSeriesNotification->setText(
            m_series.size() == 1 ? TNyLocalize::Localize("ModifyOneSeries", "One series is selected:")
                                 : FillPlaceholders(TNyLocalize::Localize("ModifySelectedSeries",
                                                                          "There are %s selected series:"),
                                                    {QString::number(m_series.size())}));
        lblSeriesList->setText(names.join("; "));
        lblSeriesList->setWordWrap(true);
    }
    ShowConversion();
    layout()->activate();
    adjustSize();
}

void TModifyDcmForm::showEvent(QShowEvent* event) {
    TNyCustomForm::showEvent(event);
    if (m_isWorking) return;  // GiveTo uses the window only to show the progress
    if (IsMerge()) return btnAccept->setFocus();
    ModifyGridStudy->Open(0);
}

// Enter leads on in the tables and presses a button that has the cursor, but does not accept an anonymous
// study by itself, whose name would be gone for good.
void TModifyDcmForm::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (!m_isAnonymous || !isEnter || qobject_cast<QPushButton*>(focusWidget()))
        TNyCustomForm::keyPressEvent(event);
}

// Changes only the text beside the checkbox. When both sets are equal nothing is shown, but
// MakeOrder still passes on the target set while the box is checked.
void TModifyDcmForm::ShowConversion() {
    const bool converts = chkConversion->isChecked() && FOriginalCharSet != FTargetCharSet;
    m_conversion->setText(
        converts ? FillPlaceholders(TNyLocalize::Localize("ModifyConverting", "Converting \"%s\" to \"%s\""),
                                    {FOriginalCharSet, FTargetCharSet})
                 : QString());
}

void TModifyDcmForm::btnWorkListClick() {
    TWorklistBrowserForm* worklist = TWorklistBrowserForm::GetInstance();
    worklist->CenterInRect(GetAbsoluteClientRect());
    if (worklist->ShowModal() != QDialog::Accepted) return;
    TakeOrder(worklist->SelectedWorklistStudy());
}

void TModifyDcmForm::TakeOrder(const TStudyInfo& entry) {
    const TWorklistSettings& wanted = GetInfo()->GetDicomSettings()->Worklist;
    // An empty text means that the order does not set this value, either because the settings do
    // not ask for it or because the entry lacks it. The order of the entries matters, since name,
    // ID, accession number and study UID are taken by position below.
    std::pair<TTagArray, QString> values[] = {
        {Tag::PatientName, wanted.QueryPatName ? entry.PatientName : QString()},
        {Tag::PatientID, wanted.QueryPatID ? entry.PatientID : QString()},
        {Tag::AccessionNumber, wanted.QueryAccNo ? entry.AccessionNumber : QString()},
        {Tag::PatientsBirthDate, wanted.QueryPatBD ? FormatDicomDate(entry.PatientBD) : QString()},
        {Tag::PatientsSex, wanted.QueryPatSex ? entry.PatientSex : QString()},
        {Tag::StudyDate, wanted.QueryStudyDate ? FormatDicomDate(entry.StudyDate) : QString()},
        {Tag::StudyDescription, wanted.QueryStudyDescr ? entry.StudyDescription : QString()},
        {Tag::ReferringPhysiciansName, wanted.QueryRefPhys ? entry.PhysiciansName : QString()},
        {Tag::StudyInstanceUID, wanted.QueryStudyUID ? entry.StudyInstanceUID : QString()}};
    const PatientKey patient{values[1].second, values[0].second};
    const QList<Attribute> rows = m_studyValues->Rows();

    // The number, date, description and UID of an order belong to its examination. A study of another day
    // gets only the patient from it, and keeps all the rest when it was this patient's before.
    const QString day = FormatDicomDate(entry.StudyDate), studyDay = m_studyValues->Value(Tag::StudyDate);
    // Both days are compared in the local form. When one of them is missing, the study counts as
    // one of the same day and gets all values of the order.
    const bool isOfAnotherDay = !day.isEmpty() && !studyDay.isEmpty() && day != studyDay;
    // This also empties the accession number and the study UID for another day, so neither is
    // remembered as taken at the end.
    for (auto& [tag, text] : values)
        if (isOfAnotherDay && !contains(identity, tag)) text.clear();
    const bool keepsRest =
        isOfAnotherDay && Compare({entry.PatientName, entry.PatientID, entry.BirthDay().value_or(QDate())},
                                  patientOf(rows, &Attribute::stored)) != PatientMatch::Another;

    QStringList texts;
    // Holds positions in `texts`, which has one entry for each row in the same order. Clear gets
    // both and returns a list that is read by the same positions.
    QSet<int> personal;
    for (const Attribute& row : rows) {
        if (contains(ofPatient, row.tag) && !keepsRest) personal << int(texts.size());
        texts << row.value;
    }
    // Begun only with the first order in this window, with the values of the file. A second order
    // is thus still handled against what was stored, not against the first one's values.
    if (!m_orders) {
        QStringList stored;
        for (const Attribute& row : rows) stored << row.stored;
        m_orders.emplace().Begin(stored, {FStudy.PatientID, FStudy.PatientName});
    }
    // Emptied before any value is set, because a new name brings up ForgetOrderOfAnother, which
    // would act on the former order. Both are set again at the end, when the table and m_takenFor
    // agree.
    m_takenStudy.clear();
    m_takenNumber.clear();
    const QStringList cleared = m_orders->Clear(texts, patient, personal);
    for (int i = 0; i < rows.size(); ++i) m_studyValues->SetValue(rows[i].tag, cleared[i]);
    // The values of the order go in after the clearing, so they win over whatever Clear has left
    // in their rows.
    for (const auto& [tag, text] : values)
        if (!text.isEmpty()) m_studyValues->SetValue(tag, text);
    texts.clear();
    for (const Attribute& row : m_studyValues->Rows()) texts << row.value;
    m_orders->Taken(texts);
    m_takenFor = Patient();
    m_takenStudy = values[8].second;
    m_takenNumber = values[2].second;
}

// Gives the study to the patient in `row`. The images keep their UIDs, whatever the settings say, since the
// archive knows them by these.
bool TModifyDcmForm::GiveTo(const TStudyInfo& row) {
    LoadStudy(row);
    const bool isOfArchive = !row.ServerIP.isEmpty();
    const std::pair<TTagArray, QString> values[] = {{Tag::PatientName, DisplayNameToPN(row.PatientName)},
                                                    {Tag::PatientID, row.PatientID},
                                                    {Tag::PatientsBirthDate, FormatDicomDate(row.PatientBD)},
                                                    {Tag::PatientsSex, row.PatientSex},
                                                    {Tag::AccessionNumber, row.AccessionNumber}};
    // From a row with a server, an empty field leaves the present value as it is. From any other
    // row it is an answer too and empties the value.
    for (const auto& [tag, text] : values)
        if (!isOfArchive || !text.isEmpty()) m_studyValues->SetValue(tag, text);
    ModificationOrder order = MakeOrder();
    order.makeNewUids = false;
    if (!isOfArchive) {
        // Replaces the elements that MakeOrder found by comparison. All rows except the UID are
        // written here, whether they have changed or not.
        order.elements.clear();
        for (const Attribute& value : m_studyValues->Rows())
            if (value.rule != Rule::Uid)
                order.elements << ModifiedElement{value.tag, value.name, dicomText(value)};
        // What the device sends stays as it is, since the device can correct the patient again.
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(row.StudyInstanceUID))
            if (IsOwnUID(series.SerInstUID)) order.series << series.SerInstUID;
    }
    // Slots run in the order of their connection, so RunEnded has already acted. After a success
    // the window is hidden, and after a yes m_isWorking is set again, so reject() is left for a
    // failure or a no.
    connect(m_run, &ModificationRun::Finished, this, [this] {
        if (!m_isWorking && isVisible()) reject();  // the correction has failed, or the user has given it up
    });
    // Started before the window opens, so that showEvent finds m_isWorking set and does not open a
    // field.
    Run(order);
    return ShowModal() == Accepted;
}

PatientKey TModifyDcmForm::Patient() const {
    return {m_studyValues->Value(Tag::PatientID), m_studyValues->Value(Tag::PatientName)};
}

// Takes back the study UID and number of an order when the user has typed another patient since.
void TModifyDcmForm::ForgetOrderOfAnother() {
    if ((m_takenStudy.isEmpty() && m_takenNumber.isEmpty()) || !AreDifferent(m_takenFor, Patient())) return;
    // The exchange empties both members before the first SetValue. That call emits dataChanged and
    // leads back into this method, which then returns in its first line.
    const std::pair<TTagArray, QString> taken[] = {{Tag::StudyInstanceUID, std::exchange(m_takenStudy, {})},
                                                   {Tag::AccessionNumber, std::exchange(m_takenNumber, {})}};
    for (const auto& [tag, text] : taken)
        for (const Attribute& row : QList<Attribute>(m_studyValues->Rows()))
            if (row.tag == tag && !text.isEmpty() && row.value == text)
                m_studyValues->SetValue(tag, row.stored);
}

void TModifyDcmForm::btnAnonymizeClick() {
    m_studyValues->SetValue(Tag::PatientName, GenerateAnonymousName());
    for (const TTagArray tag : {Tag::PatientID, Tag::AccessionNumber})
        m_studyValues->SetValue(tag, GenerateAnonymousID());
    // An additional ID is replaced only where there is one, while patient ID and accession number
    // get a new value even when they were empty.
    if (!m_studyValues->Value(Tag::OtherPatientIDs).isEmpty())
        m_studyValues->SetValue(Tag::OtherPatientIDs, GenerateAnonymousID());
    // The lists below mix tags of both tables, so a model has to pass over a tag for which it has
    // no row. Names of staff are replaced only where one is given.
    for (AttributeModel* values : {m_studyValues, m_seriesValues}) {
        for (const TTagArray tag : {Tag::PatientsBirthDate, Tag::StudyDate, Tag::SeriesDate})
            values->SetValue(tag, AnonymizeBirthDate(values->Value(tag)));
        for (const TTagArray tag :
             {Tag::PatientsSize, Tag::PatientsWeight, Tag::StudyTime, Tag::InstitutionName})
            values->SetValue(tag, {});
        for (const TTagArray tag : {Tag::ReferringPhysiciansName, Tag::NameOfPhysiciansReadingStudy,
                                    Tag::PerformingPhysiciansName, Tag::OperatorsName})
            if (!values->Value(tag).isEmpty()) values->SetValue(tag, GenerateAnonymousName());
    }
    // Kept also when the user types a pseudonym over the generated name. It makes btnAcceptClick
    // ask about documents and MakeOrder add an anonymizer.
    m_isAnonymous = true;
    ShowNote();
    ModifyGridStudy->Open(0);  // a pseudonym can be typed at once
}

void TModifyDcmForm::btnSplitClick() {
    // When the user has already typed another study UID, that one is used and m_splitUid stays as
    // it is.
    if (m_studyValues->Value(Tag::StudyInstanceUID) == FStudy.StudyInstanceUID) {
        m_splitUid = GenerateUID(2);
        m_studyValues->SetValue(Tag::StudyInstanceUID, m_splitUid);
    }
    // Set only during the call below, where ConfirmNewStudy chooses its question by it.
    m_splits = true;
    btnAcceptClick();
    m_splits = false;
    // btnAcceptClick returns while the run is still going on. If m_isWorking is not set, a check
    // or an answer has stopped it and the UID goes back now. Otherwise RunEnded takes it back when
    // nothing was modified.
    if (!m_isWorking) TakeSplitBack();
}

// Takes back the UID of a new study that was not made, so that "Accept" changes the present one.
void TModifyDcmForm::TakeSplitBack() {
    // Compares first, since the user can have typed a UID of his own over the generated one. That
    // one is left alone.
    if (!m_splitUid.isEmpty() && m_studyValues->Value(Tag::StudyInstanceUID) == m_splitUid)
        m_studyValues->SetValue(Tag::StudyInstanceUID, FStudy.StudyInstanceUID);
    m_splitUid.clear();
}

void TModifyDcmForm::btnAcceptClick() {
    setFocus();
    // This has to come before the checks, which would otherwise see the text from before the last
    // edit.
    for (AttributeTable* table : {ModifyGridStudy, ModifyGridSeries})
        table->setCurrentIndex({});  // an open field hands over its text
    if (!DatesAreValid() || !FillMandatoryValues()) return;
    const auto changed = [this](TTagArray tag) {
        for (const Attribute& row : m_studyValues->Rows())
            if (row.tag == tag) return row.IsChanged();
        return false;
    };
    // Worked out before a new UID is generated further down, since that changes the field compared
    // here.
    const bool isSame = m_studyValues->Value(Tag::StudyInstanceUID) == FStudy.StudyInstanceUID;
    const bool isOtherPatient = changed(Tag::PatientName) || changed(Tag::PatientID);
    const bool alwaysNew = GetInfo()->GetCustomSettings()->ModifyAlwaysGenerateNewUIDs;
    // A study has one patient: series that get another one leave it.
    const bool leaves = isSame && !IsMerge() && !IsStudyLevel() && isOtherPatient;
    if (!ConfirmNewStudy(leaves) || !ChooseDocuments()) return;
    const bool isRenumbered = m_series.size() == 1 && !IsMerge() &&
                              m_seriesValues->Value(Tag::SeriesInstanceUID) != m_series[0].SerInstUID;
    // True as soon as objects can end up in another study or with other UIDs. MayModify is
    // optional and gets this to decide; without one, nothing is refused here.
    const bool moves = !isSame || leaves || IsMerge() || alwaysNew || isRenumbered || m_isAnonymous;
    if (MayModify && !MayModify(moves)) return;
    // The UID is made only after the questions and MayModify, so a refusal leaves the field as it
    // was. A UID that the user has typed, or that of a merge target, is not replaced even when the
    // settings ask for new ones.
    if (leaves || (isSame && !IsMerge() && alwaysNew)) {
        m_splitUid = GenerateUID(2);
        m_studyValues->SetValue(Tag::StudyInstanceUID, m_splitUid);
    }
    // Remembered so that the next window starts with the same choice, as the constructor reads it.
    GetInfo()->GetLocalSettings()->ConvertCharacterSet = chkConversion->isChecked();
    Run(MakeOrder());
}

bool TModifyDcmForm::DatesAreValid() {
    for (AttributeTable* table : {ModifyGridStudy, ModifyGridSeries}) {
        const QList<Attribute>& rows = (table == ModifyGridStudy ? m_studyValues : m_seriesValues)->Rows();
        // Only dates that were changed and are not empty are checked. An odd date that the file
        // already had does not block other changes, and a date can be deleted.
        const auto wrong = std::find_if(rows.begin(), rows.end(), [](const Attribute& row) {
            QDate date;
            return row.rule == Rule::Date && !row.value.isEmpty() && row.IsChanged() &&
                   !TryDicomDateToDate(row.value, date);
        });
        // A hidden table is passed over, since the user could not correct its fields.
        if (!table->isVisible() || wrong == rows.end()) continue;
        ShowMessage(this, {.text = wrong->name + ": " +
                                   TNyLocalize::Localize(
                                       "ModifyWrongDate",
                                       "Wrong date format! Please use your current system format.") +
                                   " (" + FormatDicomDate(DateToDicomDate(QDate::currentDate())) + ')',
                           .type = QMessageBox::Warning});
        // Opens the wrong field, so that typing corrects it.
        table->Open(int(wrong - rows.begin()));
        return false;
    }
    return true;
}

bool TModifyDcmForm::FillMandatoryValues() {
    // Fills only what is empty. The generator is passed as a function, so it runs just when its
    // value is needed.
    const auto fill = [](AttributeModel& values, TTagArray tag, auto make) {
        if (values.Value(tag).isEmpty()) values.SetValue(tag, make());
    };
    if (IsStudyLevel()) {  // a new name would take single series out of the study
        fill(*m_studyValues, Tag::PatientName, GenerateAnonymousName);
        fill(*m_studyValues, Tag::PatientID, GenerateAnonymousID);
    }
    fill(*m_studyValues, Tag::StudyInstanceUID, [] { return GenerateUID(2); });
    // Collects the UIDs that will be used. The one of the series joins them only while its table
    // is visible, so a hidden value cannot stop the user.
    QStringList uids{m_studyValues->Value(Tag::StudyInstanceUID)};
    if (ModifyGridSeries->isVisible()) {
        fill(*m_seriesValues, Tag::Modality, [] { return QStringLiteral("OT"); });
        fill(*m_seriesValues, Tag::SeriesNumber, [] { return QStringLiteral("1"); });
        fill(*m_seriesValues, Tag::SeriesInstanceUID, [] { return GenerateUID(3); });
        uids << m_seriesValues->Value(Tag::SeriesInstanceUID);
    }
    if (std::all_of(uids.begin(), uids.end(), IsValidUID)) return true;
    ShowMessage(this, {.text = TNyLocalize::Localize(
                           "ModifyInvalidUid",
                           "Invalid UID string. Please refer to the DICOM standard regarding "
                           "the correct UID format."),
                       .type = QMessageBox::Warning});
    return false;
}

bool TModifyDcmForm::ConfirmNewStudy(bool isOtherPatient) {
    const bool isOtherUid = m_studyValues->Value(Tag::StudyInstanceUID) != FStudy.StudyInstanceUID;
    if (IsMerge() || (!isOtherUid && !isOtherPatient)) return true;
    // Looks for a study that already has the typed UID. With an unchanged UID this would find the
    // study itself, so it is not asked then.
    const std::optional<TStudyInfo> joined =
        isOtherUid ? Archive::Instance().Row(m_studyValues->Value(Tag::StudyInstanceUID)) : std::nullopt;
    // Joining a study of another patient is refused outright instead of asked, as a study has one
    // patient. Joining one of the same patient goes on to the question below.
    if (const PatientKey owner = joined ? PatientKey{joined->PatientID, joined->PatientName} : PatientKey();
        joined && AreDifferent(owner, Patient())) {
        ShowMessage(this, {.text = TNyLocalize::Localize("ModifyJoinsAnother",
                                                         "The study with this UID is here already, and of "
                                                         "another patient: %s")
                                       .replace("%s", NamesOf({owner})),
                           .type = QMessageBox::Warning});
        return false;
    }
    // Another patient comes before splitting: when both apply, the question tells about the
    // patient, which is the less expected consequence.
    const QString question =
        isOtherPatient
            ? TNyLocalize::Localize("ModifyOtherPatient",
                                    "A study has one patient: what you have selected becomes a study "
                                    "of its own. Do you want to go on?")
        : m_splits ? TNyLocalize::Localize("ModifySplit",
                                           "What you have selected leaves this study and becomes one of its "
                                           "own. Do you want to go on?")
                   : TNyLocalize::Localize("ModifyOtherStudy",
                                           "Attention: Changing the Study Instance UID of a study may "
                                           "result in inconsistent data. Do you really wish to proceed "
                                           "anyway?");
    return ShowMessage(this, {.text = question,
                              .type = QMessageBox::Warning,
                              .buttons = QMessageBox::Yes | QMessageBox::No}) == QMessageBox::Yes;
}

// Asks about documents, since a name cannot be removed from their pages.
bool TModifyDcmForm::ChooseDocuments() {
    // Both members are reset first, since an earlier attempt that was stopped later can have
    // filled them. For a study that is not anonymous the list stays empty and nothing is asked.
    m_documents.clear();
    m_keepsDocuments = false;
    const Archive& archive = Archive::Instance();
    for (const TSeriesInfo& series : archive.SeriesOf(FStudy.StudyInstanceUID))
        for (const TImageInfo& image : archive.ImagesOf(FStudy.StudyInstanceUID, series.SerInstUID))
            if (m_isAnonymous && isDocument(image.SopClassUID)) m_documents << image.ImgFilename;
    if (m_documents.isEmpty()) return true;
    const auto answer = ShowMessage(
        this, {.text = TNyLocalize::Localize("ModifyDocuments",
                                             "The study has documents, which can show the patient's name."),
               .type = QMessageBox::Question,
               .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
               .defaultButton = QMessageBox::Cancel,
               .captions = {TNyLocalize::Localize("ModifyDeleteDocuments", "Delete documents"),
                            TNyLocalize::Localize("ModifyKeepDocuments", "Keep documents")}});
    // Yes deletes the documents, No keeps them, and Cancel stops the whole action.
    // m_keepsDocuments later tells the run not to ask about documents that arrive meanwhile.
    if (answer != QMessageBox::Yes) m_documents.clear();
    m_keepsDocuments = answer == QMessageBox::No;
    return answer == QMessageBox::Yes || answer == QMessageBox::No;
}

ModificationOrder TModifyDcmForm::MakeOrder() const {
    ModificationOrder order;
    order.studyUid = FStudy.StudyInstanceUID;
    order.newStudyUid = m_studyValues->Value(Tag::StudyInstanceUID);
    // An order without a list of series is for the whole study, also for series that the device has sent
    // since.
    if (!IsStudyLevel() && (!IsMerge() || !m_hasAllSeries))
        for (const TSeriesInfo& series : m_series) order.series << series.SerInstUID;
    const QList<Attribute>& shown = m_studyValues->Rows();
    // Compares the patient shown with the one in the file. A corrected spelling that Compare still
    // takes for the same patient does not rewrite the attributes in `ofPatient`.
    const bool isForAnother = Compare(patientOf(shown, &Attribute::value),
                                      patientOf(shown, &Attribute::stored)) == PatientMatch::Another;
    // The device can correct the patient while the window is open. A new description alone leaves that as it
    // is.
    const bool givesPatient = m_patients.size() != 1 || order.newStudyUid != order.studyUid ||
                              std::any_of(shown.begin(), shown.end(), [](const Attribute& row) {
                                  return contains(identity, row.tag) && row.IsChanged();
                              });
    // A changed row is written even when it is now empty, which deletes the value; an unchanged
    // one only when it has a text. With a new description and one known patient, just the
    // description is written. When the images name two patients, name, ID, birth date and sex go
    // along. The same holds while m_patients is still empty because the look has not ended.
    const auto isWritten = [&](const Attribute& row) {
        return row.IsChanged() || (!row.value.isEmpty() && ((givesPatient && contains(identity, row.tag)) ||
                                                            (isForAnother && contains(ofPatient, row.tag))));
    };
    const auto take = [&](const AttributeModel& values, const QString& series = {}) {
        for (const Attribute& row : values.Rows())
            if (row.rule != Rule::Uid && isWritten(row))
                order.elements << ModifiedElement{row.tag, row.name, dicomText(row), series};
    };
    take(*m_studyValues);
    if (m_series.size() == 1 && !IsMerge()) {
        const QString before = m_series.first().SerInstUID,
                      after = m_seriesValues->Value(Tag::SeriesInstanceUID);
        // An order for the whole study has no list of series, so the values of this table are
        // bound to their series by its former UID. Otherwise order.series limits them already, and
        // no series is given.
        take(*m_seriesValues, IsStudyLevel() ? before : QString());
        if (before != after) order.newUids[before] = after;
    }
    // In a merge the checkbox is hidden, so its state must not decide anything.
    if (chkConversion->isChecked() && !IsMerge()) order.characterSet = FTargetCharSet;
    if (m_isAnonymous) {
        order.anonymizer.emplace();
        // The anonymizer gets the values as they are shown now, including a pseudonym typed after
        // the button was pressed. The last name is a fresh one that appears in no field.
        order.anonymizer->SetNames({m_studyValues->Value(Tag::PatientName),
                                    m_studyValues->Value(Tag::PatientID),
                                    m_studyValues->Value(Tag::AccessionNumber), GenerateAnonymousName()});
        // The field has the local form, so the date takes the way over the DICOM form, such as
        // 20240131, into a QDate. An empty field gives an invalid date.
        order.anonymizer->SetNewStudyDate(
            QDate::fromString(LocalDateToDicomDate(m_studyValues->Value(Tag::StudyDate)), "yyyyMMdd"));
        order.keepDocuments = m_keepsDocuments;
        order.deleted = m_documents;
    }
    order.makeNewUids = GetInfo()->GetCustomSettings()->ModifyAlwaysGenerateNewUIDs;
    return order;
}

void TModifyDcmForm::Run(const ModificationOrder& order) {
    // Kept for ModifiedStudies, which is asked about the result after the run.
    m_order = order;
    ShowWork(true);
    m_step->setText(TNyLocalize::Localize("ModifyHeaders", "Modifying headers..."));
    m_run->Start(order);
}

void TModifyDcmForm::ShowWork(bool works) {
    m_isWorking = works;
    // Cancel is disabled as well, since a run cannot be stopped from here. The list needs its
    // explicit type because the pointers are of different classes.
    for (QWidget* widget : std::initializer_list<QWidget*>{btnWorkList, btnAnonymize, btnSplit, btnAccept,
                                                           btnCancel, ModifyGridStudy, ModifyGridSeries})
        widget->setEnabled(!works);
    m_lastLine->setVisible(!works && !IsMerge());
    m_progress->setVisible(works);
}

void TModifyDcmForm::RunEnded(ModificationRun::Outcome outcome, const QString& text) {
    // This comes first, because done() ignores any closing while m_isWorking is set, and accept()
    // below would do nothing.
    ShowWork(false);
    if (outcome == ModificationRun::Done) return accept();
    if (outcome == ModificationRun::Failed) {
        // The generated UID goes back before the message is shown, so a further "Accept" refers to
        // the present study again.
        TakeSplitBack();
        ShowMessage(this, {.text = TNyLocalize::Localize("ModifyFailed", "Nothing was modified."),
                           .details = text,
                           .type = QMessageBox::Critical});
        return;
    }
    if (ShowMessage(this, {.text = text,
                           .type = QMessageBox::Warning,
                           .buttons = QMessageBox::Yes | QMessageBox::No}) != QMessageBox::Yes) {
        GetLogger()->Log(LOG_WARNING, "Modify", "User chose to abort the modification.");
        return TakeSplitBack();
    }
    GetLogger()->Log(LOG_WARNING, "Modify", "User chose to go on.");
    ShowWork(true);
    // Starts again with the order to which the user has agreed. That run also ends in this method,
    // so another question can follow.
    m_run->GoOn();
}

// In QDialog, accept(), reject(), Escape and the close button all come through here. Ignoring them
// during a run keeps the window open until RunEnded has cleared m_isWorking.
void TModifyDcmForm::done(int result) {
    if (!m_isWorking) TNyCustomForm::done(result);
}
