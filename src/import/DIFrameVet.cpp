/*
 * Extends the form for animals with tabs for the animal, its owner and its studbook entry. The
 * patient's name consists of owner and animal: GetNameControls() returns the organization or the
 * person's last name as its first part, depending on the radio buttons, which lets the base class
 * split, join and compare names as for humans. Breeds are stored per species, and a change of the
 * species empties the breed, so code that fills both must set the species first. m_ownerInName
 * notes an owner known only from the patient's name, so that ResponsiblePerson() does not report
 * it as a statement of its own.
 */
#include "import/DIFrameVet.h"

#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QTabBar>
#include <QTabWidget>
#include <QVBoxLayout>

#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"
#include "ui/controls/DateField.h"

namespace {

// Must match the order of the addTab() calls in the constructor.
constexpr int ownerPage = 1;

QWidget* makePage(const char* name, std::initializer_list<QLayout*> rows) {
    auto* content = new QVBoxLayout;
    content->setSpacing(10);
    for (QLayout* row : rows) content->addLayout(row);
    content->addStretch();
    QWidget* page = MakePage(name, content);
    // Set after MakePage(), so that these margins are the ones that stay.
    content->setContentsMargins(0, 12, 0, 0);
    return page;
}

// The button goes out through the reference, while the returned row lets the caller put a field
// below the button.
QLayout* makeChoice(QRadioButton*& choice, const char* name, const char* caption) {
    choice = new QRadioButton(caption);
    choice->setObjectName(name);
    auto* row = new QVBoxLayout;
    row->addWidget(choice);
    return row;
}

// Fields of a page in the order of Tab.
QList<QWidget*> fieldsOf(QWidget* page) {
    QList<QWidget*> fields;
    // The focus chain is a ring through the whole window, so the walk ends when it is back at the
    // page, and widgets outside it have to be sorted out. Disabled fields and those that pass
    // their focus on are left out too.
    for (QWidget* field = page->nextInFocusChain(); field != page; field = field->nextInFocusChain())
        if (page->isAncestorOf(field) && field->focusPolicy() & Qt::TabFocus && field->isEnabled() &&
            !field->focusProxy())
            fields << field;
    return fields;
}

}  // namespace

TDIFrameVet::TDIFrameVet(const QString& IniDirectory, QWidget* AOwner)
    : TDIFrameCustom(IniDirectory, AOwner) {
    edAnimalName = MakeEdit("edAnimalName");
    edAnimalID = MakeEdit("edAnimalID");
    m_wanted = {edAnimalName, edAnimalID};
    m_patient->addLayout(MakeRow({{MakeField("lbAnimalName", "Animal name", edAnimalName), 1},
                                  {MakeField("lbAnimalID", "Animal ID", edAnimalID), 1}}));
    m_pages = new QTabWidget;
    m_pages->setObjectName("pcPatient");
    m_pages->addTab(MakeAnimal(), "Animal");
    m_pages->addTab(MakeOwner(), "Owner");
    m_pages->addTab(MakeStudbook(), "Studbook");
    m_patient->addWidget(m_pages);

    for (QLineEdit* edit : {edAnimalName, edAnimalID, edRespPersonLast, edResPersonFirst, edRespOrg,
                            edOwnerMail, edStudbookName, edAID})
        FilterInput(edit, TInputKind::LongString);
    for (QComboBox* list : {cbSpecies, cbBreed, cbAIDIssuer}) FilterInput(list, TInputKind::LongString);
    for (QComboBox* list : {cbSexNeutered, cbAIDType}) FilterInput(list, TInputKind::AETitle);
    // The tabs are switched as a whole, which leaves the states that SwitchOwner() gives to the
    // single fields untouched.
    for (QWidget* field : std::initializer_list<QWidget*>{edAnimalName, edAnimalID, m_pages})
        m_studyLevel << field;
    // The order matters when fields are set one after another. rbRespOrg comes first because it
    // decides which owner fields are in use, and cbSpecies stands before cbBreed because its
    // change empties the breed.
    m_personal << QList<QWidget*>{rbRespOrg,     edAnimalName,     edAnimalID,       cbSpecies, cbBreed,
                                  cbSexNeutered, edRespPersonLast, edResPersonFirst, edRespOrg, edOwnerMail,
                                  cbAIDIssuer,   edStudbookName,   cbAIDType,        edAID};
    setFocusProxy(edAnimalName);
    connect(cbSpecies, &QComboBox::currentTextChanged, this, &TDIFrameVet::LoadBreeds);
    for (QRadioButton* choice : {rbRespPerson, rbRespOrg})
        connect(choice, &QRadioButton::toggled, this, &TDIFrameVet::SwitchOwner);
    // Comes after the connections, so that SwitchOwner() runs once at the start and disables the
    // organization's field.
    rbRespPerson->setChecked(true);
    Complete();
}

QWidget* TDIFrameVet::MakeAnimal() {
    cbSexNeutered = MakeList("cbSexNeutered");
    cbSpecies = MakeList("cbSpecies");
    cbBreed = MakeList("cbBreed");
    return makePage("tsAnimal", {MakeRow({{MakeField("lbSex", "Sex", cbSex), 0},
                                          {MakeField("lbBirth", "Date of birth", dtpBirth), 0},
                                          {MakeField("lbSexNeutered", "Sex neutered", cbSexNeutered), 1}}),
                                 MakeEditableField("lbSpecies", "Species", cbSpecies),
                                 MakeEditableField("lbBreed", "Breed Description", cbBreed)});
}

QWidget* TDIFrameVet::MakeOwner() {
    edRespPersonLast = MakeEdit("edRespPersonLast");
    edResPersonFirst = MakeEdit("edResPersonFirst");
    edRespOrg = MakeEdit("edRespOrg");
    // This field has no label of its own, as the radio button above serves as its caption, so its
    // name is set by hand.
    edRespOrg->setAccessibleName("Responsible organization");
    edOwnerMail = MakeEdit("edOwnerMail");
    QLayout* person = makeChoice(rbRespPerson, "rbRespPerson", "Responsible person");
    QLayout* organization = makeChoice(rbRespOrg, "rbRespOrg", "Responsible organization");
    organization->addWidget(edRespOrg);
    return makePage("tsOwner", {person,
                                MakeRow({{MakeField("lbRespPersonLast", "Last name", edRespPersonLast), 1},
                                         {MakeField("lbResPersonFirst", "First name", edResPersonFirst), 1}}),
                                organization, MakeField("lbOwnerMail", "Contact e-mail", edOwnerMail)});
}

QWidget* TDIFrameVet::MakeStudbook() {
    cbAIDIssuer = MakeList("cbAIDIssuer");
    edStudbookName = MakeEdit("edStudbookName");
    cbAIDType = MakeList("cbAIDType");
    edAID = MakeEdit("edAID");
    return makePage("tsStudbook", {MakeEditableField("lbAIDIssuer", "Issuer of ID", cbAIDIssuer),
                                   MakeField("lbStudbookName", "Studbook name", edStudbookName),
                                   MakeRow({{MakeField("lbAIDType", "Type of ID", cbAIDType), 1},
                                            {MakeField("lbAID", "Additional ID", edAID), 2}})});
}

// Lets Tab run through the pages as if they were one: from the last field of a page to the first
// of the next, and backwards with Shift+Tab.
bool TDIFrameVet::focusNextPrevChild(bool next) {
    const QList<QWidget*> fields = fieldsOf(m_pages->currentWidget());
    const int page = m_pages->currentIndex() + (next ? 1 : -1);
    // Inside a page, with the focus elsewhere or beyond the outer pages, Qt's usual order applies.
    // From the last field of page 2, Tab would lead to page 3, which equals count(). The test for
    // an empty list comes first, as last() and first() need an entry.
    if (fields.isEmpty() || QApplication::focusWidget() != (next ? fields.last() : fields.first()) ||
        page < 0 || page >= m_pages->count())
        return TDIFrameCustom::focusNextPrevChild(next);
    m_pages->tabBar()->setFocus();  // otherwise the hidden page would pass its focus on
    m_pages->setCurrentIndex(page);
    // Collected after the change of page. Every page must have an enabled field, since the list is
    // used without a test.
    const QList<QWidget*> there = fieldsOf(m_pages->currentWidget());
    (next ? there.first() : there.last())->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

// --- lists: breeds belong to their species

QString TDIFrameVet::SectionOf(const QComboBox* list) const {
    // "Dog" keeps its breeds in the section "DogBreed". The result changes with the text in
    // cbSpecies, so it must not be remembered across a change of the species.
    return list == cbBreed ? cbSpecies->currentText().trimmed() + "Breed" : TDIFrameCustom::SectionOf(list);
}

void TDIFrameVet::LoadBreeds() {
    // Runs at every change of the species' text, also at each typed letter, so the list always
    // belongs to the text shown.
    FillList(cbBreed);
    cbBreed->clearEditText();
}

void TDIFrameVet::ComboBoxAddClick(QComboBox* list) {
    // A breed without a species would end up in a section of no species; the user is led to the
    // missing field instead.
    if (list == cbBreed && cbSpecies->currentText().trimmed().isEmpty()) return cbSpecies->setFocus();
    TDIFrameCustom::ComboBoxAddClick(list);
}

void TDIFrameVet::ComboBoxRemoveClick(QComboBox* list) {
    // Removes the breeds along with their species. It has to come first, because SectionOf() reads
    // the species' text, which the base call clears.
    if (list == cbSpecies) m_ini.EraseSection(SectionOf(cbBreed));
    TDIFrameCustom::ComboBoxRemoveClick(list);
}

void TDIFrameVet::SwitchOwner() {
    // The fields of the other kind of owner are disabled but keep their texts, so switching back
    // loses nothing. TakeInto() reads the chosen kind only.
    const bool isPerson = rbRespPerson->isChecked();
    edRespPersonLast->setEnabled(isPerson);
    edResPersonFirst->setEnabled(isPerson);
    edRespOrg->setEnabled(!isPerson);
}

// --- values

std::pair<QLineEdit*, QLineEdit*> TDIFrameVet::GetNameControls() const {
    return {rbRespOrg->isChecked() ? edRespOrg : edRespPersonLast, edAnimalName};
}

QString TDIFrameVet::FamilyNameCaption() const {
    // A missing owner is reported by the name of the tab on which it is entered, whichever of the
    // two owner fields is in use.
    return m_pages->tabText(ownerPage);
}

void TDIFrameVet::SetPatientName(const QString& name) {
    const QString owner = edRespPersonLast->text();
    if (name.contains('^') || name.contains(',')) {
        TDIFrameCustom::SetPatientName(name);
        // "Smith^Rex" puts "Smith" into the last name and notes it here. When the field had this
        // text before, it may have been typed as the owner, so nothing is noted.
        if (edRespPersonLast->text() != owner) m_ownerInName = edRespPersonLast->text();
        return;
    }
    // A name without a separator is the animal's. The base class would put it into the owner's
    // field and empty the animal's.
    edAnimalName->setText(name.trimmed());
    KeepPatientName(name);
}

QString TDIFrameVet::PatientID() const {
    return edAnimalID->text().trimmed();
}

void TDIFrameVet::SetPatientID(const QString& id) {
    edAnimalID->setText(id);
}

QString TDIFrameVet::ResponsiblePerson() const {
    // An owner taken from the patient's name is not reported until a first name is added or the
    // last name is changed.
    if (edResPersonFirst->text().trimmed().isEmpty() && edRespPersonLast->text() == m_ownerInName) return {};
    return JoinNames(edRespPersonLast, edResPersonFirst);
}

void TDIFrameVet::ClearInputMaskContent() {
    TDIFrameCustom::ClearInputMaskContent();
    for (QComboBox* list : {cbSpecies, cbBreed, cbSexNeutered, cbAIDIssuer, cbAIDType}) {
        list->setCurrentIndex(-1);
        list->clearEditText();
    }
    for (QLineEdit* edit : {edAnimalName, edAnimalID, edRespPersonLast, edResPersonFirst, edRespOrg,
                            edOwnerMail, edStudbookName, edAID})
        edit->clear();
    rbRespPerson->setChecked(true);
    m_ownerInName.clear();
    // Replaces what the base class recorded while the animal's fields were still filled.
    TextsAreGiven();
}

void TDIFrameVet::ForgetFormerPatient(const PatientKey& next) {
    // May switch back to the person although the name of an organization was typed since and
    // stays.
    TDIFrameCustom::ForgetFormerPatient(next);
    if (!edRespOrg->text().isEmpty()) rbRespOrg->setChecked(true);  // this owner was typed first
}

void TDIFrameVet::ShowFile(const TdcmHdrObj& file) {
    // Empties the fields and fills those that a study's row covers; the rest is read from the file
    // below.
    TDIFrameCustom::ShowFile(file);
    const auto value = [&file](TTagArray tag) { return file.ReadTagValue(tag); };
    const QString organization = value(Tag::ResponsibleOrganization);
    (organization.isEmpty() ? rbRespPerson : rbRespOrg)->setChecked(true);
    // A file without this sequence gives a null pointer, and the three fields are emptied.
    const TdcmHdrObj* other = file.GetSubSequenceItem(Tag::OtherPatientIDsSequence, 1);
    edAID->setText(other ? other->ReadTagValue(Tag::PatientID) : QString());
    cbAIDType->setEditText(other ? other->ReadTagValue(Tag::TypeOfPatientID) : QString());
    cbAIDIssuer->setEditText(other ? other->ReadTagValue(Tag::IssuerOfPatientID) : QString());
    cbSexNeutered->setEditText(value(Tag::PatientsSexNeutered));
    // Must precede the breed, which LoadBreeds() empties when the species changes.
    cbSpecies->setEditText(value(Tag::PatientSpeciesDescription));
    cbBreed->setEditText(value(Tag::PatientBreedDescription));
    edRespOrg->setText(organization);
    // The contact e-mail is kept in the address element, and the studbook name below in the other
    // names; TakeInto() writes them to the same places.
    edOwnerMail->setText(value(Tag::PatientsAddress));
    edStudbookName->setText(value(Tag::OtherPatientNames));
    if (const QString person = value(Tag::ResponsiblePerson); !person.isEmpty()) {
        SplitAndFillNames(person, edRespPersonLast, edResPersonFirst);
        // The file names the owner explicitly, so ResponsiblePerson() has to report it even when
        // it equals the one in the patient's name.
        m_ownerInName.clear();
    }
    // The owner's fields may have changed since the base call set the name. Noting their texts
    // again makes PatientName() return the file's own name.
    KeepPatientName(value(Tag::PatientName));
    TextsAreGiven();
}

void TDIFrameVet::TakeInto(FinalObject& object) const {
    TDIFrameCustom::TakeInto(object);
    // Unlike the base class, this adds no empty elements.
    const auto add = [](Elements& elements, TTagArray tag, const QString& text) {
        if (!text.trimmed().isEmpty()) elements << std::pair(tag, text.trimmed());
    };
    add(object.elements, Tag::PatientsSexNeutered, cbSexNeutered->currentText());
    add(object.elements, Tag::PatientSpeciesDescription, cbSpecies->currentText());
    add(object.elements, Tag::PatientBreedDescription, cbBreed->currentText());
    add(object.elements, Tag::PatientsAddress, edOwnerMail->text());
    add(object.elements, Tag::OtherPatientNames, edStudbookName->text());
    if (rbRespOrg->isChecked()) {
        add(object.elements, Tag::ResponsibleOrganization, edRespOrg->text());
    } else if (!ResponsiblePerson().isEmpty()) {
        // The role is written only together with a person, and neither when the owner is known
        // from the patient's name alone.
        add(object.elements, Tag::ResponsiblePerson, ResponsiblePerson());
        add(object.elements, Tag::ResponsiblePersonRole, "OWNER");
    }
    // Type and issuer only describe the additional ID, so without it they are not written, even
    // when filled in.
    if (edAID->text().trimmed().isEmpty()) return;
    add(object.otherPatientId, Tag::PatientID, edAID->text());
    add(object.otherPatientId, Tag::TypeOfPatientID, cbAIDType->currentText());
    add(object.otherPatientId, Tag::IssuerOfPatientID, cbAIDIssuer->currentText());
}
