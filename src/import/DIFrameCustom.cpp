/*
 * Fills the patient and study fields from a study row, a worklist order or a stored file, and
 * turns them into DICOM elements for the import. The constructor makes the shared widgets, an
 * edition's constructor then adds its own to m_wanted, m_personal and m_studyLevel, and Complete()
 * has to come last. ShowStudy() and ShowWorklistEntry() end by handing the shown texts to
 * m_orders, which ForgetFormerPatient() later asks what each field should keep. These texts travel
 * as plain lists whose positions follow OrderFields(). m_nameAsSet and m_stored remember what code
 * put into fields, to tell it apart from what was typed.
 */
#include "import/DIFrameCustom.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QStandardItemModel>
#include <QTabWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "core/Config.h"
#include "core/Dates.h"
#include "database/Archive.h"
#include "database/HeaderClass.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "import/ImageFields.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/InputFilters.h"
#include "ui/controls/DateField.h"
#include "ui/controls/SmallControls.h"
#include "ui/language/Language.h"

namespace {

const QString entries = QStringLiteral("Entries");
constexpr int longestName = 64;

// A button gives "1" or nothing, so an empty text means "no value" for every kind of field. The
// last cast is unchecked: only line edits, combo boxes and buttons may be passed.
QString textOf(const QWidget* field) {
    if (auto* edit = qobject_cast<const QLineEdit*>(field)) return edit->text();
    if (auto* list = qobject_cast<const QComboBox*>(field)) return list->currentText();
    return static_cast<const QAbstractButton*>(field)->isChecked() ? "1" : "";
}

void setText(QWidget* field, const QString& text) {
    // Setting the same text again would still move the cursor and drop the undo history of a line
    // edit.
    if (textOf(field) == text) return;
    if (auto* edit = qobject_cast<QLineEdit*>(field)) return edit->setText(text);
    if (qobject_cast<QAbstractButton*>(field)) {  // one of two choices, of which exactly one is on
        // With an empty text the test holds for the other button, with "1" for the field itself.
        // Switching off rbRespOrg thus checks its neighbour, since a radio button in a group
        // cannot simply be unchecked.
        for (auto* choice : field->parentWidget()->findChildren<QRadioButton*>())
            if ((choice == field) != text.isEmpty()) choice->setChecked(true);
        return;
    }
    auto* list = static_cast<QComboBox*>(field);
    if (list->isEditable()) return list->setEditText(text);
    // findText() gives -1 for an unknown or empty text, which becomes entry 0, such as "O" in
    // cbSex.
    list->setCurrentIndex(std::max(0, list->findText(text)));
}

// The name in DICOM's form, "Doe^John". Rows of the study list have names as people read them.
QString personName(const QString& name) {
    return name.contains('^') ? name : DisplayNameToPN(name);
}

}  // namespace

// The file name is appended directly, so IniDirectory must end with a separator. dtpBirth and
// cbSex are created here but placed by the edition, each in a row of its own choice.
TDIFrameCustom::TDIFrameCustom(const QString& IniDirectory, QWidget* AOwner)
    : QWidget(AOwner), m_ini(IniDirectory + "ImportToDicom.ini") {
    setObjectName("DicomImportFrame");
    Image = new ImageFields(this);
    Image->hide();
    // This assignment must stay ahead of MakeStudy(), whose calls of MakeList() append to the same
    // list. Complete() fills all of them from the ini file.
    m_lists = {Image->cbBodyPart, Image->cbLaterality, Image->cbViewPosition};
    dtpBirth = new TDateField;
    dtpBirth->setObjectName("dtpBirth");
    dtpStudy = new TDateField;
    dtpStudy->setObjectName("dtpStudy");
    dtpStudy->AllowComingDays();
    SetStudyDate(QDate::currentDate());
    cbSex = new QComboBox;
    cbSex->setObjectName("cbSex");
    // Index 0 counts as "not chosen": TakeStoredPatient() replaces only this entry, and clearing
    // returns to it. TakeInto() writes the text as it stands, so the entries have to be DICOM
    // codes.
    cbSex->addItems({"O", "M", "F"});
    cbSex->setProperty("translated", false);
    m_patient = new QVBoxLayout;
    m_patient->setSpacing(10);

    cbDependencies = new QComboBox;
    cbDependencies->setObjectName("cbDependencies");
    cbDependencies->addItems({"different studies", "same study but different series", "same series"});
    cbDependencies->setCurrentIndex(2);

    auto* all = m_all = new QVBoxLayout;
    all->setContentsMargins(16, 12, 16, 16);
    all->setSpacing(10);
    all->addLayout(MakeHeading());
    lbAdded = MakeLabel("note", "The images are added to this study.", "lbAdded");
    lbAdded->hide();
    all->addWidget(lbAdded);
    all->addWidget(MakeLabel("heading", "Patient", "gbPatient"));
    all->addLayout(m_patient);
    lbWrong = MakeLabel("danger");
    lbWrong->setWordWrap(true);
    lbWrong->hide();
    all->addWidget(lbWrong);
    // textEdited is sent for typing only, so a message stays when code changes a date. The other
    // line edits get the same connection in MakeEdit().
    for (const TDateField* date : {dtpBirth, dtpStudy})
        connect(date, &QLineEdit::textEdited, lbWrong, &QWidget::hide);
    all->addSpacing(8);
    all->addLayout(MakeStudy());
    all->addStretch();
    all->addLayout(MakeField("lbDependencies", "Images belong to", cbDependencies));
    m_studyLevel = {btnWorklist,        btnClear, edAccession, edReferringPhys,
                    edStudyDescription, dtpStudy, dtpBirth,    cbSex};
    // Editions append to this list. Its final size is also the position of the study date in
    // Texts(), so it must not grow after Complete().
    m_personal = {dtpBirth, cbSex, edAccession, edReferringPhys, edStudyDescription};
}

QLayout* TDIFrameCustom::MakeHeading() {
    btnWorklist = new QPushButton("Worklist");
    btnWorklist->setObjectName("btnWorklist");
    btnWorklist->setIcon(NyIcon("worklist"));
    btnClear = new QPushButton("Clear");
    btnClear->setObjectName("btnClear");
    // Push buttons in a dialog are auto-default otherwise, and Enter in a text field could then
    // press one of them.
    for (QPushButton* button : {btnWorklist, btnClear}) button->setAutoDefault(false);
    connect(btnWorklist, &QPushButton::clicked, this, &TDIFrameCustom::WorklistImportClicked);
    // The virtual call also empties the edition's fields. Cleared() follows it, so that receivers
    // find an empty form, and the focus is set last.
    connect(btnClear, &QPushButton::clicked, this, [this] {
        ClearInputMaskContent();
        emit Cleared();
        AskForPatient();
    });
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addWidget(MakeLabel("heading", "DICOM"), 1);
    row->addWidget(btnWorklist);
    row->addWidget(btnClear);
    return row;
}

QLayout* TDIFrameCustom::MakeStudy() {
    cbModality = MakeList("cbModality");
    FilterInput(cbModality, TInputKind::AETitle);
    // An emptied modality falls back to "OT" when the field is left, not while typing, so the old
    // text can be deleted before a new one is entered.
    connect(cbModality->lineEdit(), &QLineEdit::editingFinished, this, [this] {
        if (cbModality->currentText().trimmed().isEmpty()) cbModality->setEditText("OT");
    });
    edAccession = MakeEdit("edAccession");
    edStudyDescription = MakeEdit("edStudyDescription");
    edReferringPhys = MakeEdit("edReferringPhys");
    cbPerformingPhys = MakeList("cbPerformingPhys");
    cbPerformingRad = MakeList("cbPerformingRad");
    cbInstitution = MakeList("cbInstitution");
    FilterInput(edAccession, TInputKind::ShortString);
    FilterInput(edStudyDescription, TInputKind::LongString);
    FilterInput(edReferringPhys, TInputKind::LongString);
    for (QComboBox* list : {cbPerformingPhys, cbPerformingRad, cbInstitution})
        FilterInput(list, TInputKind::LongString);

    auto* study = new QVBoxLayout;
    study->setSpacing(10);
    study->addWidget(MakeLabel("heading", "Study", "gbStudy"));
    study->addLayout(MakeRow({{MakeField("lbStudyDate", "Study date", dtpStudy), 0},
                              {MakeField("lbModality", "Modality", cbModality), 0},
                              {MakeField("lbAccession", "Accession number", edAccession), 1}}));
    study->addLayout(MakeField("lbStudyDescription", "Study Description", edStudyDescription));
    study->addLayout(MakeField("lbReferringPhys", "Referring physician", edReferringPhys));
    study->addLayout(MakeEditableField("lbPerformingPhys", "Performing physician", cbPerformingPhys));
    study->addLayout(MakeEditableField("lbPerformingRad", "Performing radiographer", cbPerformingRad));
    study->addLayout(MakeEditableField("lbInstitution", "Institution", cbInstitution));
    return study;
}

QLayout* TDIFrameCustom::MakeRow(std::initializer_list<std::pair<QLayout*, int>> fields) {
    auto* row = new QHBoxLayout;
    row->setSpacing(12);
    for (const auto& [field, share] : fields) row->addLayout(field, share);
    return row;
}

QLineEdit* TDIFrameCustom::MakeEdit(const char* name) {
    auto* edit = new QLineEdit;
    edit->setObjectName(name);
    // textChanged is also sent when code sets a text, so the marks follow filling and clearing.
    // The handler repeats the last value given to MarkMissing().
    connect(edit, &QLineEdit::textChanged, this, [this] { MarkMissing(m_hasItems); });
    connect(edit, &QLineEdit::textEdited, this, [this] { lbWrong->hide(); });
    return edit;
}

QComboBox* TDIFrameCustom::MakeList(const char* name) {
    auto* list = new QComboBox;
    list->setObjectName(name);
    list->setEditable(true);
    // Enter adds nothing to the list; entries are kept only through ComboBoxAddClick().
    list->setInsertPolicy(QComboBox::NoInsert);
    list->setProperty("translated", false);
    list->setMaxVisibleItems(30);
    list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    list->setMinimumWidth(70);
    // Being in m_lists is what makes Complete() load the entries.
    m_lists << list;
    return list;
}

QLayout* TDIFrameCustom::MakeEditableField(const char* label, const char* caption, QComboBox* list) {
    // cbInstitution leads to the button names "btnAddInstitution" and "btnRemoveInstitution".
    const QString name = list->objectName().mid(2);
    QToolButton* add = MakeSmallButton("btnAdd" + name, "add", "Keep this entry");
    QToolButton* remove = MakeSmallButton("btnRemove" + name, "remove", "Remove this entry");
    connect(add, &QToolButton::clicked, this, [this, list] { ComboBoxAddClick(list); });
    connect(remove, &QToolButton::clicked, this, [this, list] { ComboBoxRemoveClick(list); });
    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    row->addLayout(MakeField(label, caption, list), 1);
    row->addWidget(add, 0, Qt::AlignBottom);
    row->addWidget(remove, 0, Qt::AlignBottom);
    return row;
}

// --- lists

QString TDIFrameCustom::SectionOf(const QComboBox* list) const {
    // Cuts off the two-letter prefix, so cbModality reads the section "Modality". Renaming a
    // widget therefore separates it from the entries stored so far.
    return list->objectName().mid(2);
}

void TDIFrameCustom::FillList(QComboBox* list) {
    // The entries are the names in the section, not their values; ComboBoxAddClick() writes them
    // with an empty value.
    QStringList texts = m_ini.ReadSection(SectionOf(list));
    texts.sort(Qt::CaseInsensitive);
    list->clear();
    if (!list->isEditable()) list->addItem({});  // an empty entry, to take back a choice made by mistake
    list->addItems(texts);
    // A combo box selects the first item added to an empty list. An editable one is therefore set
    // back to no choice, the others to their empty entry.
    list->setCurrentIndex(list->isEditable() ? -1 : 0);
}

// Must run from an edition's constructor: TextsAreGiven() needs the pure virtual PatientID(), and
// FillList() the edition's SectionOf(), neither of which can be reached while the base class is
// being constructed.
void TDIFrameCustom::Complete() {
    setLayout(m_all);
    for (QComboBox* list : std::as_const(m_lists)) FillList(list);
    // Restores what PrepareDestruction() stored. The number is a position in the sorted list, so
    // it can be applied only after FillList(), which also resets the choice.
    for (QComboBox* list : {cbPerformingPhys, cbPerformingRad, cbInstitution})
        list->setCurrentIndex(m_ini.ReadInteger(entries, SectionOf(list), -1));
    cbModality->setEditText("OT");
    TextsAreGiven();
}

void TDIFrameCustom::ComboBoxAddClick(QComboBox* list) {
    const QString text = list->currentText().trimmed();
    // Blank texts and texts that are stored already are ignored, which leaves the list and its
    // choice untouched.
    if (text.isEmpty() || m_ini.ValueExists(SectionOf(list), text)) return;
    m_ini.WriteString(SectionOf(list), text, {});
    m_ini.UpdateFile();
    FillList(list);
    // FillList() has dropped the choice, so the new entry is selected again at its sorted place.
    list->setCurrentText(text);
}

void TDIFrameCustom::ComboBoxRemoveClick(QComboBox* list) {
    // The entry is named by the text in the field, whether picked or typed. It has to be read
    // before FillList() empties the field.
    m_ini.DeleteKey(SectionOf(list), list->currentText().trimmed());
    m_ini.UpdateFile();
    FillList(list);
    list->clearEditText();
}

void TDIFrameCustom::PrepareDestruction() {
    // A file that could not be read is left as it is, rather than written over with only the three
    // choices below.
    if (m_ini.FileState() == IniFile::Unreadable) return;
    // A text that was typed but not added to the list gives -1, so the next start shows the field
    // empty.
    for (QComboBox* list : {cbPerformingPhys, cbPerformingRad, cbInstitution})
        m_ini.WriteInteger(entries, SectionOf(list), list->findText(list->currentText()));
    m_ini.UpdateFile();
}

// --- values

void TDIFrameCustom::SplitAndFillNames(const QString& name, QLineEdit* family, QLineEdit* given) {
    // A caret takes precedence over a comma. "Doe^John^M" gives "Doe" and "John^M", since the
    // second part runs to the end; "Doe, John" gives "Doe" and "John". Without a separator all
    // goes to the family name and the given name is emptied.
    const QChar separator = name.contains('^') ? '^' : ',';
    family->setText(name.section(separator, 0, 0).trimmed());
    given->setText(name.section(separator, 1).trimmed());
}

QString TDIFrameCustom::JoinNames(const QLineEdit* family, const QLineEdit* given) {
    // The parts are joined as "Doe,John" and then converted. Stripping the carets keeps a missing
    // given name from leaving a separator at the end.
    return StripTrailingCarets(DisplayNameToPN(family->text() + ',' + given->text()));
}

QString TDIFrameCustom::PatientName() const {
    const auto [family, given] = GetNameControls();
    // The name as set is returned while both fields show what they showed at that time, which
    // avoids losses from splitting and joining. Changing a field and changing it back counts as
    // unchanged. With nothing set and both fields empty, the comparison holds too and the name is
    // empty.
    const bool isAsSet = family->text() == m_nameAsSet.family && given->text() == m_nameAsSet.given;
    return isAsSet ? m_nameAsSet.name : JoinNames(family, given);
}

void TDIFrameCustom::SetPatientName(const QString& name) {
    const auto [family, given] = GetNameControls();
    SplitAndFillNames(name, family, given);
    // Has to follow the splitting, because it notes the texts that the fields show by then.
    KeepPatientName(name);
}

void TDIFrameCustom::KeepPatientName(const QString& name) {
    const auto [family, given] = GetNameControls();
    // The texts are read from the fields instead of being split again, so an edition can fill them
    // in its own way and call this afterwards.
    m_nameAsSet = {StripTrailingCarets(personName(name)), family->text(), given->text()};
}

bool TDIFrameCustom::HasFamilyName() const {
    return !GetNameControls().first->text().trimmed().isEmpty();
}

QString TDIFrameCustom::FamilyNameCaption() const {
    // m_wanted has the name's field first and the ID's field last; Missing() relies on this as
    // well.
    return m_wanted.first()->accessibleName();
}

QStringList TDIFrameCustom::Missing(bool needsFamilyName) const {
    QStringList captions;
    if (PatientName().isEmpty()) captions << m_wanted.first()->accessibleName();
    if (needsFamilyName && !HasFamilyName()) captions << FamilyNameCaption();
    if (PatientID().isEmpty()) captions << m_wanted.last()->accessibleName();
    // In an edition whose wanted name field is the family name itself, both tests above can add
    // the same caption.
    captions.removeDuplicates();
    return captions;
}

// Searches by ID and then compares names, so a reused or mistyped ID does not bring in another
// patient's data.
void TDIFrameCustom::TakeStoredPatient() {
    const QString id = PatientID(), name = ComparableName(PatientName());
    const QString asked = id + '\n' + name;
    // The same pair is not searched twice. Leaving a field without a change costs nothing, and a
    // value that the user has removed does not come back.
    if (asked == m_stored.asked) return;
    // Takes back the values of the former pair first. It also resets m_stored, so the new pair may
    // be noted only after it.
    GiveUpStoredPatient();
    m_stored.asked = asked;
    if (id.isEmpty() || name.isEmpty()) return;
    QSet<QDate> births;
    QSet<QString> sexes;
    for (const TStudyInfo& study : Archive::Instance().Find(TStudyKeys{.PatientIDs = {id}})) {
        if (ComparableName(study.PatientName) != name) continue;
        if (const std::optional<QDate> birth = study.BirthDay()) births << *birth;
        // Other values count as unknown, so "O" in one study does not contradict "F" in another.
        if (study.PatientSex == "M" || study.PatientSex == "F") sexes << study.PatientSex;
    }
    // Two different birth dates, say 1980 and 1981, prevent the sex from being filled in too, even
    // when all studies agree on it.
    if (births.size() > 1 || sexes.size() > 1) return;  // perhaps the ID belongs to two patients
    if (!births.isEmpty() && dtpBirth->text().isEmpty()) {
        dtpBirth->SetDate(*births.begin());
        // The text is kept as the field shows it, because GiveUpStoredPatient() compares it with
        // the field's text.
        m_stored.birth = dtpBirth->text();
    }
    if (!sexes.isEmpty() && cbSex->currentIndex() == 0) {
        m_stored.sex = *sexes.begin();
        cbSex->setCurrentText(m_stored.sex);
    }
}

void TDIFrameCustom::GiveUpStoredPatient() {
    // A value is removed only while the field still shows it; whatever was typed over it stays.
    if (!m_stored.birth.isEmpty() && dtpBirth->text() == m_stored.birth) dtpBirth->clear();
    if (!m_stored.sex.isEmpty() && cbSex->currentText() == m_stored.sex) cbSex->setCurrentIndex(0);
    m_stored = {};
}

QDate TDIFrameCustom::PatientBirthDate() const {
    return dtpBirth->Date();
}

QDate TDIFrameCustom::StudyDate() const {
    return dtpStudy->Date();
}

void TDIFrameCustom::SetStudyDate(const QDate& date) {
    dtpStudy->SetDate(date);
}

QString TDIFrameCustom::PatientAge() const {
    const QDate birth = PatientBirthDate();
    // Both days are passed as their start, so no time of day influences the age.
    return birth.isValid() ? CalcDicomAge(StudyDate().startOfDay(), birth.startOfDay()) : QString();
}

void TDIFrameCustom::ClearInputMaskContent() {
    Image->Clear();
    // The performing physician, the radiographer and the institution are not cleared; they carry
    // over to the next patient.
    for (QLineEdit* edit : {edStudyDescription, edAccession, edReferringPhys}) edit->clear();
    cbModality->setEditText("OT");
    dtpBirth->clear();
    cbSex->setCurrentIndex(0);
    SetStudyDate(QDate::currentDate());
    FStudyTime.clear();
    // Otherwise typing the same two parts again would bring back the former name with its hidden
    // parts.
    m_nameAsSet = {};
    TextsAreGiven();
}

void TDIFrameCustom::AskForPatient() {
    // Editions without tabs have no such child. The name's field is the focus proxy, which each
    // edition must set to a QLineEdit, as the cast below is unchecked.
    if (auto* pages = findChild<QTabWidget*>()) pages->setCurrentIndex(0);
    auto* name = static_cast<QLineEdit*>(focusProxy());
    name->setFocus();
    name->selectAll();
}

void TDIFrameCustom::SwitchStudyLevelTags(bool enable) {
    for (QWidget* field : std::as_const(m_studyLevel)) field->setEnabled(enable);
    lbAdded->setVisible(!enable);
    // When the pictures join a stored study, they cannot make several studies.
    static_cast<QStandardItemModel*>(cbDependencies->model())->item(0)->setEnabled(enable);
    // Entry 0 has just been disabled, so a choice of "different studies" moves to "same study but
    // different series", and the flag notes that this happened.
    if (!enable && cbDependencies->currentIndex() == 0) {
        cbDependencies->setCurrentIndex(1);
        m_makesSeveralStudies = true;
    }
    // The exchange clears the flag, so the choice is restored once; further calls with true leave
    // the list alone.
    if (enable && std::exchange(m_makesSeveralStudies, false)) cbDependencies->setCurrentIndex(0);
}

void TDIFrameCustom::ShowStudy(const TStudyInfo& study) {
    // Also empties fields of an edition that a row has no value for. It must precede
    // SetPatientName(), since it can change which fields GetNameControls() returns.
    for (QWidget* field : std::as_const(m_personal)) setText(field, {});
    SetPatientName(study.PatientName);
    SetPatientID(study.PatientID);
    cbSex->setCurrentIndex(std::max(0, cbSex->findText(study.PatientSex)));
    dtpBirth->SetDate(study.BirthDay().value_or(QDate()));
    const std::optional<QTime> clock = study.StudyClock();
    // Five minutes past nine becomes "090500"; without a time in the row the text is empty.
    FStudyTime = clock ? clock->toString("HHmmss") : QString();
    edAccession->setText(study.AccessionNumber);
    edReferringPhys->setText(PNToDisplayName(study.PhysiciansName));
    edStudyDescription->setText(study.StudyDescription);
    SetStudyDate(study.StudyDay().value_or(QDate::currentDate()));
    cbModality->setEditText("OT");
    TextsAreGiven();
    // The modality counts as that of an order, so that a patient who is typed next does not keep it.
    if (const QString modality = study.Modalities.section('\\', 0, 0); !modality.isEmpty())
        cbModality->setEditText(modality);
    m_orders.Taken(Texts());
}

QList<QWidget*> TDIFrameCustom::OrderFields() const {
    // The patient's fields come first, then the study date and the modality. For humans these are
    // 5 shared and 3 own fields at 0 to 7, the date at 8 and the modality at 9.
    return m_personal + QList<QWidget*>{dtpStudy, cbModality};
}

QStringList TDIFrameCustom::Texts() const {
    QStringList texts;
    for (const QWidget* field : OrderFields()) texts << textOf(field);
    return texts;
}

void TDIFrameCustom::TextsAreGiven() {
    // Forgets the looked-up values without removing them: from here on they count as given texts,
    // and the next lookup searches again.
    m_stored = {};
    QStringList texts = Texts();
    texts[m_personal.size()].clear();  // the next study gets the date of its day
    m_orders.Begin(texts, Patient());
    m_orders.Taken(Texts());
}

void TDIFrameCustom::ForgetFormerPatient(const PatientKey& next) {
    // Must come first: these values came from the database, and m_orders should not take them for
    // texts that were typed.
    GiveUpStoredPatient();
    QSet<int> personal;
    // The positions 0 to size - 1 in Texts() belong to the patient; the study date and the
    // modality behind them are left out of the set.
    for (int i = 0; i < m_personal.size(); ++i) personal << i;
    const QList<QWidget*> fields = OrderFields();
    const QStringList cleared = m_orders.Clear(Texts(), next, personal);
    // The result has one text per field in the same order. Texts that stay are equal to what is
    // shown, so setText() does not touch those fields.
    for (int i = 0; i < fields.size(); ++i) setText(fields[i], cleared[i]);
    if (dtpStudy->text().isEmpty()) SetStudyDate(QDate::currentDate());
    FStudyTime.clear();
}

void TDIFrameCustom::ShowWorklistEntry(const TStudyInfo& entry, const TWorklistSettings& settings) {
    // A value that the settings do not take over is treated like one that the order lacks.
    const QString name = settings.QueryPatName ? entry.PatientName : QString();
    const QString id = settings.QueryPatID ? entry.PatientID : QString();
    // The qualified call bypasses the editions' overrides. TDIFrameHuman's would put the family
    // name back and look up the stored patient, which is meant for typing and not for an order.
    TDIFrameCustom::ForgetFormerPatient({id, name});

    // An empty value leaves the field as ForgetFormerPatient() left it, so a typed text can fill a
    // gap in the order.
    const auto show = [](QWidget* field, bool isWanted, const QString& text) {
        if (isWanted && !text.isEmpty()) setText(field, text);
    };
    if (!name.isEmpty()) SetPatientName(name);
    if (!id.isEmpty()) SetPatientID(id);
    show(cbSex, settings.QueryPatSex, entry.PatientSex);
    show(edAccession, settings.QueryAccNo, entry.AccessionNumber);
    // Only the first of several modalities is used: "CT\SR" gives "CT".
    show(cbModality, settings.QueryModality, entry.Modalities.section('\\', 0, 0));
    show(edReferringPhys, settings.QueryRefPhys, PNToDisplayName(entry.PhysiciansName));
    show(edStudyDescription, settings.QueryStudyDescr, entry.StudyDescription);
    if (settings.QueryPatBD && entry.BirthDay()) dtpBirth->SetDate(*entry.BirthDay());
    if (settings.QueryStudyDate && entry.StudyDay()) SetStudyDate(*entry.StudyDay());
    m_orders.Taken(Texts());
}

void TDIFrameCustom::ShowFile(const TdcmHdrObj& file) {
    TStudyInfo study;
    // The header becomes a row like that of the study list, so files and stored studies take the
    // same way through ShowStudy().
    THeaderClass().ReadImageHeader(file, study, false);
    ShowStudy(study);
}

void TDIFrameCustom::TakeInto(FinalObject& object) const {
    const QDate birth = PatientBirthDate();
    const QString institution = cbInstitution->currentText().trimmed();
    // Values that are absent are added as empty elements. Without a birth date both the date and
    // the age are empty.
    object.elements << Elements{
        {Tag::PatientName, PatientName()},
        {Tag::PatientID, PatientID()},
        {Tag::PatientsBirthDate, birth.isValid() ? EncodeDicomDate(birth) : QString()},
        {Tag::PatientsAge, PatientAge()},
        {Tag::PatientsSex, cbSex->currentText()},
        {Tag::AccessionNumber, edAccession->text().trimmed()},
        {Tag::ReferringPhysiciansName, personName(edReferringPhys->text().trimmed())},
        {Tag::StudyDate, EncodeDicomDate(StudyDate())},
        {Tag::StudyDescription, edStudyDescription->text().trimmed()},
        {Tag::StudyID, "1"},
        {Tag::InstitutionName, TConfig::GetInstance()->GetInfo()->GetCustomSettings()->InstitutionName}};
    object.ofPicture << Elements{
        {Tag::PerformingPhysiciansName, personName(cbPerformingPhys->currentText().trimmed())},
        {Tag::OperatorsName, personName(cbPerformingRad->currentText().trimmed())},
        {Tag::Modality, cbModality->currentText().trimmed()}};
    // With an empty field only the name from the settings, added above, is handed over.
    if (!institution.isEmpty()) object.ofPicture << std::pair(Tag::InstitutionName, institution);
}

void TDIFrameCustom::MarkMissing(bool hasItems) {
    // Kept for the handler in MakeEdit(), which runs on text changes and has no other way to know
    // it.
    m_hasItems = hasItems;
    for (QLineEdit* edit : std::as_const(m_wanted))
        Mark(edit, "marked", hasItems && edit->isEnabled() && edit->text().trimmed().isEmpty());
}

bool TDIFrameCustom::Check() {
    QLineEdit* const name = GetNameControls().first;
    // Removes the marks of an earlier check from all three fields, since the problem may now be in
    // a different one.
    for (QLineEdit* field : std::initializer_list<QLineEdit*>{name, dtpBirth, dtpStudy})
        ShowFieldError(field, lbWrong, {});
    QLineEdit* wrong = nullptr;
    QString problem;
    // The joined name counts with its separators: "Doe^John" has 8 characters. 64 are accepted, 65
    // are not.
    if (PatientName().size() > longestName) {
        wrong = name;
        problem = TNyLocalize::Localize("ImportNameTooLong", "A name has at most 64 letters in all.");
    } else if (TDateField* date = dtpBirth->IsWrong() ? dtpBirth : dtpStudy;
               !date->WhatIsMissing().isEmpty()) {
        // Only one problem is shown at a time, and the study date is looked at only when the birth
        // date is not wrong.
        wrong = date;
        problem = date->WhatIsMissing();
    }
    lbWrong->setVisible(wrong);
    if (!wrong) return true;
    auto* pages = findChild<QTabWidget*>();
    // A field on a hidden page cannot take the focus, so its page is brought to the front before
    // the error is shown. Without tabs the loop ends at once.
    for (int i = 0; pages && i < pages->count(); ++i)
        if (pages->widget(i)->isAncestorOf(wrong)) pages->setCurrentIndex(i);
    ShowFieldError(wrong, lbWrong, problem);
    return false;
}

// ------------------------------------------------------------------------------------------------- human

TDIFrameHuman::TDIFrameHuman(const QString& IniDirectory, QWidget* AOwner)
    : TDIFrameCustom(IniDirectory, AOwner) {
    edPatientLastName = MakeEdit("edPatientLastName");
    edPatientFirstName = MakeEdit("edPatientFirstName");
    edPatientID = MakeEdit("edPatientID");
    for (QLineEdit* edit : {edPatientLastName, edPatientFirstName, edPatientID}) {
        FilterInput(edit, TInputKind::LongString);
        m_studyLevel << edit;
        m_personal << edit;
        // editingFinished comes with Enter or when the field is left, so the database is not
        // searched at every key.
        connect(edit, &QLineEdit::editingFinished, this, &TDIFrameHuman::TakeStoredPatient);
    }
    // The given name is not wanted: a patient may have just one name.
    m_wanted = {edPatientLastName, edPatientID};
    m_patient->addLayout(MakeRow({{MakeField("lbPatientLastName", "Last Name", edPatientLastName), 1},
                                  {MakeField("lbPatientFirstName", "First Name", edPatientFirstName), 1}}));
    m_patient->addLayout(MakeRow({{MakeField("lbPatientID", "Patient ID", edPatientID), 1},
                                  {MakeField("lbBirth", "Date of birth", dtpBirth), 0},
                                  {MakeField("lbSex", "Sex", cbSex), 0}}));
    setFocusProxy(edPatientLastName);
    Complete();
}

QString TDIFrameHuman::PatientID() const {
    return edPatientID->text().trimmed();
}

void TDIFrameHuman::SetPatientID(const QString& id) {
    edPatientID->setText(id);
}

void TDIFrameHuman::ClearInputMaskContent() {
    TDIFrameCustom::ClearInputMaskContent();
    for (QLineEdit* edit : {edPatientLastName, edPatientFirstName, edPatientID}) edit->clear();
    // The base class has recorded the texts while name and ID were still filled, so they are
    // recorded again now that all are empty.
    TextsAreGiven();
}

void TDIFrameHuman::ForgetFormerPatient(const PatientKey& next) {
    // Read before the base call, which may remove it. After "Doe", "John" somebody types "Jane":
    // "Doe" goes as a given text, "Jane" stays as typed, and "Doe" is put back below.
    const QString family = edPatientLastName->text();
    TDIFrameCustom::ForgetFormerPatient(next);
    // For a brother or sister only the given name is typed.
    if (!edPatientFirstName->text().isEmpty()) edPatientLastName->setText(family);
    // The base call has given up the former patient's values; this looks for those of the new one.
    TakeStoredPatient();
}

std::pair<QLineEdit*, QLineEdit*> TDIFrameHuman::GetNameControls() const {
    return {edPatientLastName, edPatientFirstName};
}
