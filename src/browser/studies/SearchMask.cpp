/*
 * Holds the search fields above the study list and turns what is typed or ticked into a filter for
 * a network or a local search. It does not search itself: Search, Return and the day buttons emit
 * SearchWanted, and the owner then fetches the filter it needs. The line edits and date fields
 * send their events through eventFilter, which handles the search keys and takes studies dragged
 * from the list. Values set by the program and values typed by the user are told apart by the
 * modified flag of the line edits, which decides what a newly typed name clears.
 */
#include "browser/studies/SearchMask.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDropEvent>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPushButton>
#include <QSignalBlocker>

#include "browser/studies/StudyTableModel.h"
#include "core/SettingsRecords.h"
#include "dicom/DicomDates.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/controls/DateField.h"
#include "ui/controls/SmallControls.h"

namespace {

// The order fixes the object names, which count from CheckBox4: US is CheckBox4, CT is CheckBox5.
// The texts are also the codes in the filter and in the stored settings.
constexpr const char* modalityCodes[] = {"US", "CT", "MR", "DR", "OT", "SC",
                                         "SR", "RF", "NM", "CR", "XA", "MG"};
// Proportions rather than pixels: a third becomes the minimum width and a tenth the stretch, so
// 280 gives 93 and 28.
constexpr int columnWidths[] = {280, 200, 170, 280};

// A label with a question mark whose tool tip tells how to search for names.
class NameHelp : public QLabel {
public:
    explicit NameHelp(const char* name) {
        setObjectName(name);
        setToolTip(
            "Use “Smith” to search for last name.\n"
            "Use “*, John” or “^, John” to search for first name.\n"
            "Use “*, *, Paul” to search for middle name.");
        setPixmap(NyIcon("help").pixmap(QSize(14, 14)));
    }

protected:
    // Draws the question mark anew in the colours of a new style.
    void changeEvent(QEvent* event) override {
        QLabel::changeEvent(event);
        if (event->type() == QEvent::PaletteChange) setPixmap(NyIcon("help").pixmap(QSize(14, 14)));
    }
};

}  // namespace

// ---------------------------------------------------------------------------------------------- criteria

QString SearchCriteria::Name(const QString& typed) {
    // Typed carets become wildcards first, as they would otherwise be mixed up with the separators
    // that the commas turn into. "Smith, John" gives "Smith^John*", and both "*, John" and "^,
    // John" give "*^John*". The comma with a blank is replaced before the bare comma, or the blank
    // would stay in front of the first name.
    if (typed.isEmpty()) return {};
    QString name = typed;
    name = name.replace('^', '*').trimmed();
    name = name.replace(", ", "^").trimmed();
    return name.replace(',', '^').trimmed() + '*';
}

QString SearchCriteria::Beginning(const QString& typed) {
    // "chest" and "chest*" both give "chest*", because the doubled asterisk is reduced to one.
    return typed.isEmpty() ? QString() : QString(typed.trimmed() + '*').replace("**", "*");
}

QString SearchCriteria::DateRange(const QDate& from, const QDate& to) {
    // Without any date the result is empty, so no lone hyphen gets into the filter.
    if (!from.isValid() && !to.isValid()) return {};
    return EncodeDicomDate(from) + '-' + EncodeDicomDate(to);
}

bool SearchCriteria::IsEmptyOrWildcard(const QString& typed) {
    // The comparison is exact: a blank or "**" counts as an entry.
    return typed.isEmpty() || typed == "*" || typed == "?";
}

// -------------------------------------------------------------------------------------------------- mask

// Patient name          Patient ID          From:              Modality Filter                        All
// Referring physician   Date of birth       To:                Accession number      Study UID
// Study description     Institution name    Today Yesterday    Status                Clear entries  Search
SearchMask::SearchMask(QWidget* parent) : QWidget(parent) {
    edPatientName = MakeEdit("edPatientName");
    edPatientID = MakeEdit("edPatientID");
    edRefPhysician = MakeEdit("edRefPhysician");
    edAccNumber = MakeEdit("edAccNumber");
    edStudyUID = MakeEdit("edStudyUID");
    edStudyDesc = MakeEdit("edStudyDesc");
    edInstitutionName = MakeEdit("edInstitutionName");
    // A typed name is that of the next patient. Numbers that nobody has typed are those of a call before.
    connect(edPatientName, &QLineEdit::textEdited, this, [this] {
        // textEdited comes from editing and not from setText, so SetPatient can fill in both ID
        // and name without losing the ID. setText also resets the modified flag, which marks
        // numbers from SetIdentities as not typed.
        for (QLineEdit* number : {edPatientID, edAccNumber, edStudyUID})
            if (!number->isModified()) number->clear();
    });
    StatusBox = new QComboBox;
    StatusBox->setObjectName("StatusBox");
    // The order matters: Status converts the index to StatusFilter, the settings store it as a
    // number, and index 0 is the state after clearing.
    StatusBox->addItems({"All", "Unread", "Read", "Locked", "Local"});
    // Connected after the entries are added, because the first entry becomes current then and
    // would already report a change.
    connect(StatusBox, &QComboBox::currentIndexChanged, this, &SearchMask::StatusChanged);

    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(16, 8, 16, 12);
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(6);
    grid->addLayout(MakeNameField("lbPatientName", "Patient name", edPatientName, "imPatientNameHelpIcon"), 0,
                    0);
    grid->addLayout(MakeField("lbPatientID", "Patient ID", edPatientID), 0, 1);
    grid->addLayout(MakeDate(m_isFrom, m_from, "CheckBox1", "DateTimePicker1", "From:"), 0, 2);
    // Spans the two columns that hold accession number and study UID in the row below.
    grid->addLayout(MakeModalities(), 0, 3, 1, 2);
    grid->addLayout(
        MakeNameField("lbRefPhysician", "Referring physician", edRefPhysician, "imRefPhysicianHelpIcon"), 1,
        0);
    grid->addLayout(MakeDate(m_hasBirthDate, m_birthDate, "CheckBox3", "DateTimePicker3", "Date of birth"), 1,
                    1);
    grid->addLayout(MakeDate(m_isTo, m_to, "CheckBox2", "DateTimePicker2", "To:"), 1, 2);
    grid->addLayout(MakeField("lbAccNumber", "Accession number", edAccNumber), 1, 3);
    grid->addLayout(MakeField("lbStudyUID", "Study UID", edStudyUID), 1, 4);
    grid->addLayout(MakeField("lbStudyDesc", "Study description", edStudyDesc), 2, 0);
    grid->addLayout(MakeField("lbInstitutionName", "Institution name", edInstitutionName), 2, 1);
    grid->addWidget(MakeDayButtons(), 2, 2, Qt::AlignBottom);
    grid->addLayout(MakeField("lbStatus", "Status", StatusBox), 2, 3);
    grid->addWidget(MakeSearchButtons(), 2, 4, Qt::AlignBottom);
    for (int column = 0; column < 4; ++column) {
        grid->setColumnMinimumWidth(column, columnWidths[column] / 3);
        grid->setColumnStretch(column, columnWidths[column] / 10);
    }
    // The fifth column has no entry in the width table and gets its stretch here.
    grid->setColumnStretch(4, 57);
    grid->setRowStretch(3, 1);
    // Studies may be planned ahead, so both ends of the range accept future days. The date of
    // birth does not get this.
    for (TDateField* date : {m_from, m_to}) date->AllowComingDays();
    // Replaces today's date, which MakeDate has put into the field.
    m_birthDate->SetDate(QDate(1970, 1, 1));
    // The filter box starts unticked and has not emitted toggled, so the chips are disabled by
    // this direct call.
    ModalityFilterClick();
}

QLineEdit* SearchMask::MakeEdit(const char* name) {
    auto* edit = new QLineEdit;
    edit->setObjectName(name);
    // Return, Escape, Down and dropped studies reach the mask through this filter.
    edit->installEventFilter(this);
    return edit;
}

QLayout* SearchMask::MakeNameField(const char* name, const char* caption, QLineEdit* edit,
                                   const char* iconName) {
    QLayout* field = MakeField(name, caption, edit);
    // Relies on MakeField returning a box layout with the label as its first item. The label is
    // taken out and put back in a line together with the help icon.
    auto* label = qobject_cast<QLabel*>(field->itemAt(0)->widget());
    auto* line = new QHBoxLayout;
    line->setSpacing(5);
    field->removeWidget(label);
    line->addWidget(label);
    line->addWidget(new NameHelp(iconName));
    line->addStretch();
    static_cast<QBoxLayout*>(field)->insertLayout(0, line);
    return field;
}

// Sets the caller's two pointers as well as returning the layout, so the members are usable as
// soon as the call is done.
QLayout* SearchMask::MakeDate(QCheckBox*& box, TDateField*& date, const char* boxName, const char* dateName,
                              const char* caption) {
    box = new QCheckBox(caption);
    box->setObjectName(boxName);
    date = new TDateField;
    date->setObjectName(dateName);
    date->SetDate(QDate::currentDate());
    date->installEventFilter(this);
    return MakeOptionalField(box, date);
}

QLayout* SearchMask::MakeModalities() {
    m_filtersModalities = new QCheckBox("Modality Filter");
    m_filtersModalities->setObjectName("CheckBox16");
    m_allModalities = new QCheckBox("All");
    m_allModalities->setObjectName("CheckBox17");
    auto* top = new QHBoxLayout;
    top->addWidget(m_filtersModalities);
    top->addStretch();
    top->addWidget(m_allModalities);
    auto* chips = new QHBoxLayout;
    chips->setSpacing(4);
    for (size_t i = 0; i < m_modalities.size(); ++i) {
        auto* chip = m_modalities[i] = new TChip(modalityCodes[i]);
        chip->setObjectName(QString("CheckBox%1").arg(i + 4));
        // The text of a chip must stay the plain code, since BuildModalityFilterValue and
        // RestoreSettings read it back.
        chip->setProperty("translated", false);
        connect(chip, &QCheckBox::toggled, this, &SearchMask::ModalityCheckBoxClick);
        chips->addWidget(chip, 1);
    }
    // toggled also follows changes made by the program, such as clearing the mask. The All box
    // below uses clicked, so when ModalityCheckBoxClick adjusts it, the chips are not changed in
    // return.
    connect(m_filtersModalities, &QCheckBox::toggled, this, &SearchMask::ModalityFilterClick);
    connect(m_allModalities, &QCheckBox::clicked, this, &SearchMask::AllModalitiesClick);
    auto* field = new QVBoxLayout;
    field->setSpacing(2);
    field->addLayout(top);
    field->addLayout(chips);
    return field;
}

QWidget* SearchMask::MakeDayButtons() {
    auto* box = new QWidget;
    auto* line = new QHBoxLayout(box);
    line->setContentsMargins(0, 0, 0, 0);
    line->setSpacing(8);
    auto* today = new QPushButton("Today");
    today->setObjectName("SearchTodayBtn");
    auto* yesterday = new QPushButton("Yesterday");
    yesterday->setObjectName("SearchYesterdayBtn");
    line->addWidget(today, 1);
    line->addWidget(yesterday, 1);
    // The date is taken at the click, so the buttons stay right when the program runs past
    // midnight.
    connect(today, &QPushButton::clicked, this, [this] { SearchDay(QDate::currentDate()); });
    connect(yesterday, &QPushButton::clicked, this, [this] { SearchDay(QDate::currentDate().addDays(-1)); });
    return box;
}

QWidget* SearchMask::MakeSearchButtons() {
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("ClearFieldsBtn", "Clear entries"), &QPushButton::clicked, this, [this] {
        // The fields are empty before Cleared is emitted, so a receiver that builds a filter gets
        // the cleared state.
        ClearSearchFilterMask();
        FocusFirst();
        emit Cleared();
    });
    QPushButton* search = buttons->AddMainButton("SearchAllBtn", "Search");
    search->setDefault(false);
    connect(search, &QPushButton::clicked, this, &SearchMask::SearchWanted);
    return buttons;
}

// Sets both ends of the range to the same day and searches at once. The other fields stay in
// force.
void SearchMask::SearchDay(const QDate& day) {
    m_isFrom->setChecked(true);
    m_isTo->setChecked(true);
    m_from->SetDate(day);
    m_to->SetDate(day);
    emit SearchWanted();
}

// ------------------------------------------------------------------------------------------------ filter

TStudyInfo SearchMask::BuildNetworkFilter() const {
    TStudyInfo filter;
    filter.PatientID = edPatientID->text().trimmed();
    filter.AccessionNumber = edAccNumber->text().trimmed();
    filter.StudyInstanceUID = edStudyUID->text();
    // All boxes ticked mean every modality, also one without a box. Digital radiographs are DR or DX.
    if (m_filtersModalities->isChecked() && !AllModalityBoxesChecked())
        filter.Modalities = BuildModalityFilterValue().replace("DR", "DR\\DX");
    filter.PatientName = SearchCriteria::Name(edPatientName->text());
    filter.PhysiciansName = SearchCriteria::Name(edRefPhysician->text());
    filter.StudyDescription = SearchCriteria::Beginning(edStudyDesc->text());
    filter.InstitutionName = SearchCriteria::Beginning(edInstitutionName->text());
    if (m_hasBirthDate->isChecked()) filter.PatientBD = EncodeDicomDate(m_birthDate->Date());
    // An end whose box is not ticked goes in as an invalid date, whatever its field shows.
    filter.StudyDate = SearchCriteria::DateRange(m_isFrom->isChecked() ? m_from->Date() : QDate(),
                                                 m_isTo->isChecked() ? m_to->Date() : QDate());
    return filter;
}

TStudyInfo SearchMask::BuildLocalFilter() const {
    TStudyInfo filter = BuildNetworkFilter();
    // Replaces the network form of the description. Each caret becomes a wildcard for one
    // character, so "a^b" gives "a?b*", and an empty field gives "*".
    filter.StudyDescription = edStudyDesc->text().replace('^', '?') + '*';
    return filter;
}

// Looks at the text fields and the date boxes. Modality filter and status do not count here.
bool SearchMask::IsUnfiltered() const {
    for (const QLineEdit* edit : {edPatientID, edAccNumber, edPatientName, edStudyUID, edRefPhysician,
                                  edStudyDesc, edInstitutionName})
        if (!SearchCriteria::IsEmptyOrWildcard(edit->text())) return false;
    return !m_isFrom->isChecked() && !m_isTo->isChecked() && !m_hasBirthDate->isChecked();
}

QString SearchMask::MissingDate() const {
    // Reports the first field with something missing, in the order from, to, date of birth.
    for (const TDateField* date : {m_from, m_to, m_birthDate})
        if (const QString text = date->WhatIsMissing(); !text.isEmpty()) return text;
    return {};
}

StatusFilter SearchMask::Status() const {
    // A combo box without a current entry has index -1, which counts as the first entry.
    return StatusFilter(qMax(0, StatusBox->currentIndex()));
}

void SearchMask::ClearSearchFilterMask() {
    for (QLineEdit* edit : {edPatientID, edAccNumber, edPatientName, edStudyUID, edRefPhysician, edStudyDesc,
                            edInstitutionName})
        edit->clear();
    // Unticking the modality filter disables the chips through its signal, but their ticks remain
    // for the next use. The dates in the fields remain as well.
    for (QCheckBox* box : {m_isFrom, m_isTo, m_hasBirthDate, m_filtersModalities}) box->setChecked(false);
    StatusBox->setCurrentIndex(0);
}

void SearchMask::SetPatient(const QString& patientID, const QString& patientName) {
    edPatientID->setText(patientID);
    // The shorter form makes no difference to the search, as SearchCriteria::Name turns "," and ",
    // " into the same separator.
    edPatientName->setText(QString(patientName).replace(", ", ","));
}

// These values count as not typed, so the next name that the user types clears them.
void SearchMask::SetIdentities(const QString& patientID, const QString& accessionNumber,
                               const QString& studyUID) {
    edPatientID->setText(patientID);
    edAccNumber->setText(accessionNumber);
    edStudyUID->setText(studyUID);
}

void SearchMask::ClearStudyUID() {
    edStudyUID->clear();
}

void SearchMask::FocusFirst() {
    edPatientName->setFocus();
}

// Starts a new search from typed letters: a leading digit goes to the patient ID, anything else to
// the name. The letters must not be empty, because the first one is read without a check.
void SearchMask::BeginName(const QString& letters) {
    const bool filtersModalities = m_filtersModalities->isChecked();
    ClearSearchFilterMask();
    // Clearing has switched the modality filter off, so its state is put back.
    m_filtersModalities->setChecked(filtersModalities);
    QLineEdit* field = letters.front().isDigit() ? edPatientID : edPatientName;
    field->setFocus();
    // insert, unlike setText, marks the text as typed, and the user can go on typing behind it.
    field->insert(letters);
}

// -------------------------------------------------------------------------------------------- modalities

void SearchMask::ModalityFilterClick() {
    const bool on = m_filtersModalities->isChecked();
    m_allModalities->setEnabled(on);
    for (TChip* chip : m_modalities) chip->setEnabled(on);
}

void SearchMask::AllModalitiesClick() {
    for (TChip* chip : m_modalities) {
        // Without the blocker the first chip would call ModalityCheckBoxClick, which finds the
        // others still unticked and unticks All. The remaining chips would then read the wrong
        // state from it.
        const QSignalBlocker quiet(chip);
        chip->setChecked(m_allModalities->isChecked());
        chip->update();
    }
}

// Keeps the All box in step: it is ticked exactly while each chip is.
void SearchMask::ModalityCheckBoxClick() {
    const QSignalBlocker quiet(m_allModalities);
    m_allModalities->setChecked(AllModalityBoxesChecked());
}

bool SearchMask::AllModalityBoxesChecked() const {
    return std::all_of(m_modalities.begin(), m_modalities.end(),
                       [](const TChip* chip) { return chip->isChecked(); });
}

QString SearchMask::BuildModalityFilterValue() const {
    QStringList codes;
    for (const TChip* chip : m_modalities)
        if (chip->isChecked()) codes << chip->text();
    // The backslash is DICOM's separator for multiple values, and RestoreSettings splits at it.
    return codes.join('\\');
}

void SearchMask::RestoreSettings(const TCustomSettings& settings) {
    // A stored index outside the list is moved to its nearest end: with five entries 9 becomes 4
    // and -1 becomes 0.
    StatusBox->setCurrentIndex(qBound(0, settings.StatusFilterIndex, StatusBox->count() - 1));
    const QStringList codes = settings.ModalityFilter.split('\\');
    for (TChip* chip : m_modalities) chip->setChecked(codes.contains(chip->text()));
    m_filtersModalities->setChecked(settings.ModalityFilterIsActive);
    // setChecked emits toggled only when the state changes, so the chips are brought in line here
    // in either case.
    ModalityFilterClick();
}

void SearchMask::KeepSettings(TCustomSettings& settings) const {
    settings.StatusFilterIndex = StatusBox->currentIndex();
    // Stored without the added DX, for which there is no chip. The ticks are kept even while the
    // filter is off.
    settings.ModalityFilter = BuildModalityFilterValue();
    settings.ModalityFilterIsActive = m_filtersModalities->isChecked();
}

// ---------------------------------------------------------------------------------------- keys and drops

bool SearchMask::eventFilter(QObject* watched, QEvent* event) {
    auto* target = static_cast<QWidget*>(watched);
    if (auto* edit = qobject_cast<QLineEdit*>(target); edit && event->type() == QEvent::KeyPress) {
        const auto* press = static_cast<QKeyEvent*>(event);
        const int key = press->key();
        if (key == Qt::Key_Down && press->modifiers() & Qt::AltModifier) return false;  // opens a calendar
        if (key == Qt::Key_Return || key == Qt::Key_Enter) {
            // The line edit never sees this key, since the filter swallows it below, so its signal
            // is emitted here before the search starts.
            emit edit->editingFinished();
            emit SearchWanted();
        }
        if (key == Qt::Key_Down) emit ResultsWanted();
        // Swallows the keys handled here, and Escape as well. Other keys go on to the line edit.
        return key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape || key == Qt::Key_Down;
    }
    const bool isDrag = event->type() == QEvent::DragEnter || event->type() == QEvent::DragMove;
    if (!isDrag && event->type() != QEvent::Drop) return false;
    // Drag enter and drag move events derive from QDropEvent, so the cast holds for each of the
    // three types.
    auto* drop = static_cast<QDropEvent*>(event);
    const QByteArray uid = drop->mimeData()->data(StudyTableModel::StudyMimeType);
    // Null when the drag carries no study UID, no lookup function is set, or the lookup finds
    // nothing.
    const TStudyInfo* study = uid.isEmpty() || !FindStudy ? nullptr : FindStudy(QString::fromUtf8(uid));
    if (!study) {
        event->ignore();
        // Returning true keeps the field from handling the drag itself and inserting its plain
        // text.
        return true;
    }
    // While the study is only dragged over the field, it is accepted but nothing is written.
    if (event->type() == QEvent::Drop) TakeDrop(target, *study);
    drop->acceptProposedAction();
    return true;
}

// The field under the mouse decides which value of the study is taken. The other fields keep
// theirs.
void SearchMask::TakeDrop(QWidget* target, const TStudyInfo& study) {
    const auto compact = [](QString name) { return name.replace(", ", ","); };
    const std::pair<QLineEdit*, QString> texts[] = {
        {edPatientID, study.PatientID},        {edPatientName, compact(study.PatientName)},
        {edAccNumber, study.AccessionNumber},  {edRefPhysician, compact(study.PhysiciansName)},
        {edStudyDesc, study.StudyDescription}, {edInstitutionName, study.InstitutionName}};
    for (const auto& [edit, text] : texts) {
        if (edit != target) continue;
        // Selecting first makes insert replace the old text. A dropped name therefore also clears
        // the numbers that nobody has typed.
        edit->selectAll();
        edit->insert(text);  // counts as typed
    }
    const std::pair<TDateField*, QString> dates[] = {
        {m_from, study.StudyDate}, {m_to, study.StudyDate}, {m_birthDate, study.PatientBD}};
    QDate date;
    for (const auto& [edit, text] : dates)
        if (edit == target && TryDicomDateToDate(text, date)) edit->SetDate(date);
}
