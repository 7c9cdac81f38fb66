/*
 * Runs the dialog that saves and deletes the stored hanging protocols of the open study. The
 * general and the specific page work on one shared draft of the screen's layout, while `m_file`
 * holds the protocols in memory, with `m_older` beside it for an older file. Changes go into these
 * objects first and reach the disc through write(); deleteAtOnce() alone goes to the disc without
 * closing the window. The substrings decide which section fits the study, so they must be in
 * `m_file` before a section is looked up. `Result` and `Saved()` hand the stored protocol back to
 * the caller.
 */
#include "viewer/hanging/HangingProtocolForm.h"

#include <QHBoxLayout>
#include <QPushButton>
#include <QTabWidget>

#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/hanging/GeneralPage.h"
#include "viewer/hanging/SetupPage.h"

namespace {

const QString Form = QStringLiteral("HangingProtocolForm");
enum Text { AskDelete, AskAlternative, NoInformation, NoRemoves, AllGo, AllOf };

// The study's modalities for people: "CT and MR".
QString modalitiesOf(const TStudyInfo& study) {
    QStringList modalities;
    for (const TSeriesInfo& series : study.Series)
        if (THangingProtocolClass::Counts(series, study)) modalities << series.SerModality;
    // Without a series that counts, the study's own list serves: "CT\SR" is split into CT and SR.
    if (modalities.isEmpty()) modalities = study.Modalities.split('\\', Qt::SkipEmptyParts);
    modalities.removeAll(QString());
    modalities.removeDuplicates();
    modalities.sort();
    return modalities.join(' ' + LocalizeLines(Form, "And", {"and"})[0] + ' ');
}

}  // namespace

// The pages come first, then makeButtons(), then showSection(): makeButtons() connects the pages'
// signals, and showSection() ends in showButtons(), which needs the tabs and both buttons.
THangingProtocolForm::THangingProtocolForm(const Material& material, QWidget* AOwner)
    : TNyCustomForm(AOwner),
      Messages(LocalizeLines(
          Form, "Messages",
          {"Delete these hanging protocols?",
           "There already exists a specific HP for this study. Press “Yes” to add this new HP as an "
           "alternative. Press “No” to overwrite the existing HP with the new configuration.",
           "No appropriate information available", "“No” removes: %1",
           "removes everything stored for %1, the protocols too", "Everything for %1 studies:"})),
      m_material(material),
      m_file(material.file),
      m_draft(material.layout),
      m_modalities(modalitiesOf(material.study)) {
    setWindowTitle("Hanging Protocols");
    m_general = new GeneralPage(m_draft, material.pictures.monitor, m_modalities);
    m_specific = new SpecificPage(m_draft, m_material.study, material.pictures, m_modalities);
    if (!material.olderFile.isEmpty()) m_older.emplace(material.olderFile);
    m_setup = new SetupPage(m_file.SubStrings(), m_modalities);
    m_setup->ShowProtocols(files());
    pcMain = new QTabWidget;
    // The order must be that of the enum `Page`, since the index of the current tab is compared
    // with its values.
    const std::tuple<QWidget*, const char*, const char*> pages[] = {{m_general, "tsGeneral", "General"},
                                                                    {m_specific, "tsSpecific", "Specific"},
                                                                    {m_setup, "tsSetup", "Setup"}};
    for (const auto& [page, name, caption] : pages) {
        auto* content = new QVBoxLayout;
        content->addWidget(page);
        page->layout()->setContentsMargins({});
        pcMain->addTab(MakePage(name, content), caption);
    }
    makeButtons();
    showSection();
    pcMain->setCurrentIndex(m_section.isEmpty() ? General : Specific);
    showButtons();
    resize(928, 684);
    (m_section.isEmpty() ? m_general->FirstField() : m_specific->FirstField())->setFocus();
    UpdateLanguage();
}

// Builds the bottom row and connects all signals. Needs `pcMain` and the three pages to exist
// already.
void THangingProtocolForm::makeButtons() {
    btDelete = new QPushButton("Delete");
    btDelete->setObjectName("btDelete");
    btDelete->setAutoDefault(false);
    btDelete->setMinimumWidth(112);
    m_whatGoes = MakeLabel("note", Messages[AllGo].arg(m_modalities));
    auto* left = new QWidget;
    auto* row = new QHBoxLayout(left);
    row->setContentsMargins({});
    row->setSpacing(10);
    row->addWidget(btDelete, 0, Qt::AlignLeft);  // at the left also when it is the only button
    row->addWidget(m_whatGoes, 1);
    left->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(left);
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnSave = buttons->AddMainButton("btnSave", "Save");
    LayOutDialog(this, pcMain, buttons);

    connect(btnSave, &QPushButton::clicked, this, &THangingProtocolForm::saveClick);
    connect(btDelete, &QPushButton::clicked, this, &THangingProtocolForm::deleteClick);
    connect(pcMain, &QTabWidget::currentChanged, this, &THangingProtocolForm::showButtons);
    connect(m_general, &GeneralPage::GridChanged, m_specific, &SpecificPage::Refresh);
    connect(m_specific, &SpecificPage::TextChanged, this, &THangingProtocolForm::showButtons);
    connect(m_setup, &SetupPage::DeleteWanted, this, &THangingProtocolForm::deleteAtOnce);
    connect(m_setup, &SetupPage::SubStringsChanged, this, [this] {
        m_file.WriteSubStrings(m_setup->SubStrings());  // written to the disc by "Save"
        showSection();
    });
}

// Shows the hanging description of the open study and the name of its protocol.
void THangingProtocolForm::showSection() {
    m_section = m_file.SectionFor(m_material.study);
    m_setup->ShowDescription(m_section);
    m_specific->setEnabled(!m_section.isEmpty());
    m_specific->SetDescription(m_section.isEmpty() ? Messages[NoInformation] : m_section);
    const std::optional<StoredProtocol> protocol = protocolOfStudy();
    // A name that the user has typed stays as long as the study has no stored protocol. The name
    // of a stored one replaces it, for instance when new substrings lead to another section.
    if (m_specific->Name().isEmpty() || protocol)
        m_specific->SetName(protocol ? nameOf(*protocol) : m_section);
    showButtons();
}

// The number of the alternative on the screen counts only if it comes from `m_file`; otherwise the
// first one is meant. With 2 alternatives stored, a shown number of 3 becomes 1. Without any, the
// inner max keeps the upper bound at 0, as clamp needs a range that is not reversed.
int THangingProtocolForm::shownAlternative() const {
    const int count = m_file.Has(m_section) ? int(m_file.Alternatives(m_section).size()) : 0;
    const bool isShown = m_material.shown && m_material.shown->file == m_file.Path();
    return std::clamp(isShown ? m_material.shown->alternative : 0, 0, std::max(0, count - 1));
}

// The study's own section goes before the protocol on the screen, which may come from the older
// file. The latter counts only while its section is still stored.
std::optional<StoredProtocol> THangingProtocolForm::protocolOfStudy() {
    if (m_file.Has(m_section)) return StoredProtocol{m_file.Path(), m_section, shownAlternative()};
    const std::optional<StoredProtocol>& shown = m_material.shown;
    return shown && fileOf(*shown).Has(shown->section) ? shown : std::nullopt;
}

// Any path other than that of the older file leads to `m_file`.
HangingProtocolFile& THangingProtocolForm::fileOf(const StoredProtocol& protocol) {
    return m_older && protocol.file == m_older->Path() ? *m_older : m_file;
}

// value() gives an empty text, not an error, for a number that is out of range.
QString THangingProtocolForm::nameOf(const StoredProtocol& protocol) {
    return fileOf(protocol).Alternatives(protocol.section).value(protocol.alternative);
}

// The pointers lead to members of the form, so they must not outlive it.
QList<const HangingProtocolFile*> THangingProtocolForm::files() const {
    return m_older ? QList{&m_file, &*m_older} : QList{&m_file};
}

// Must run after each change of page, section, name or stored protocols, since nothing else
// updates the buttons. deleteClick() relies on "Delete" being disabled when there is nothing to
// delete.
void THangingProtocolForm::showButtons() {
    const int page = pcMain->currentIndex();
    btDelete->setVisible(page != Setup);
    const bool hasAny = m_file.HasProtocols() || (m_older && m_older->HasProtocols());
    m_whatGoes->setVisible(page == General && hasAny);
    btDelete->setEnabled(page == Specific ? protocolOfStudy().has_value() : hasAny);
    btnSave->setEnabled(page != Specific || canSaveSpecific());
    if (m_specific->IsChanged()) m_general->SetReach(m_specific->Reach());
}

// Needs a section for the study, a name, and a description that can serve as a section name.
bool THangingProtocolForm::canSaveSpecific() const {
    return !m_section.isEmpty() && !m_specific->Name().isEmpty() &&
           !m_file.SectionNamed(m_specific->Description()).isEmpty();
}

void THangingProtocolForm::saveClick() {
    m_file.WriteSubStrings(m_setup->TakeSubStrings());  // the other pages use them, too
    // A changed protocol is saved from every page, since the general one would change all other studies.
    const int page = m_specific->IsChanged() ? Specific : pcMain->currentIndex();
    if (page == Specific && !canSaveSpecific()) {
        pcMain->setCurrentIndex(Specific);
        return m_specific->FirstField()->setFocus();
    }
    // "Cancel" in the question ends here with the window still open. The substrings are then in
    // `m_file` but not on the disc.
    if (page == Specific && !saveSpecific()) return;
    if (page == General) {
        HangingProtocol general = m_draft.Protocol();
        m_general->TakeInto(general);
        m_file.WriteGeneral(general);
    }
    finish();
}

// Puts the draft into `m_file` as a new alternative or in place of one; the caller writes it to
// the disc. False when the user cancels.
bool THangingProtocolForm::saveSpecific() {
    m_saved = m_draft.Protocol();
    m_general->TakeInto(m_saved);
    m_saved.autoLayout = false;  // since each series has its place
    m_saved.name = m_specific->Name();
    THangingProtocolClass model;
    model.SetSubStrings(m_file.SubStrings());
    // The keys are stored as they read after the substring match, with the substrings that
    // saveClick() has just put into the file.
    for (HangingProtocol::Series& series : m_saved.series) series.key = model.SubStringMatch(series.key);

    const QString section = m_file.SectionNamed(m_specific->Description());
    const bool isOfStudy = section == m_section;
    // The number on the screen belongs to the study's own section. For another description,
    // counting starts at its first alternative.
    int alternative = isOfStudy ? shownAlternative() : 0;
    const QStringList names = m_file.Alternatives(section);
    // Who saves under a name that is there means that protocol.
    const bool isSameName = names.contains(m_saved.name);
    // The test of the present name comes first because names may repeat: with A, B, A and number 2
    // shown, saving as A stays at 2 instead of going to 0. The index is valid here, since a name
    // that was found means the list is not empty.
    if (isSameName && names[alternative] != m_saved.name) alternative = int(names.indexOf(m_saved.name));
    // "Yes" holds without a question when the section is new, and when a protocol for two monitors
    // is shown on one, so that the original is kept.
    auto answer = QMessageBox::Yes;
    if (m_file.Has(section) && !(isOfStudy && m_material.isOnOneMonitor))
        answer = ShowMessage(this, {.text = Messages[AskAlternative],
                                    .details = Messages[NoRemoves].arg(names.value(alternative)),
                                    .type = QMessageBox::Question,
                                    .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                                    .defaultButton = isSameName ? QMessageBox::No : QMessageBox::Yes});
    if (answer == QMessageBox::Cancel) return false;
    if (answer == QMessageBox::No)
        m_file.Replace(section, alternative, m_saved);
    else
        alternative = m_file.Add(section, m_saved);
    // Counts from 1, so the first alternative gives 1. After saving for another description it
    // stays 0, since this study's protocol has not changed.
    if (isOfStudy) Result = alternative + 1;
    return true;
}

void THangingProtocolForm::deleteClick() {
    if (pcMain->currentIndex() == Specific) {
        // There is a protocol here, because showButtons() enables the button on this page only
        // then.
        const StoredProtocol protocol = *protocolOfStudy();
        if (!isSure(nameOf(protocol))) return;
        fileOf(protocol).Erase(protocol.section, protocol.alternative);
    } else {
        // Lists the name of each alternative in both files, so the user sees all that EraseAll()
        // takes away.
        QStringList all{Messages[AllOf].arg(m_modalities)};
        for (const HangingProtocolFile* file : files())
            for (const QString& section : file->Sections()) all << file->Alternatives(section);
        if (!isSure(all.join('\n'))) return;
        m_file.EraseAll();
        if (m_older) m_older->EraseAll();
    }
    finish();
}

// Deletes a stored protocol at once, so "Cancel" does not bring it back. The window stays open.
void THangingProtocolForm::deleteAtOnce(const StoredProtocol& protocol) {
    if (!isSure(nameOf(protocol))) return;
    // A fresh copy from the disc is changed, so that substrings edited but not yet saved do not
    // get written along with the deletion.
    HangingProtocolFile stored(protocol.file);
    stored.Erase(protocol.section, protocol.alternative);
    // The copy in memory loses the protocol, too; otherwise a later "Save" would bring it back.
    fileOf(protocol).Erase(protocol.section, protocol.alternative);
    if (!stored.Save()) write();
    m_setup->ShowProtocols(files());
    showButtons();
}

// "No" is the default, so that pressing Enter deletes nothing.
bool THangingProtocolForm::isSure(const QString& whatGoes) {
    return ShowMessage(this, {.text = Messages[AskDelete],
                              .details = whatGoes,
                              .type = QMessageBox::Question,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

// `Result` may be set before the write fails, so it counts only when the dialog was accepted.
void THangingProtocolForm::finish() {
    if (write())
        accept();
    else
        reject();
}

bool THangingProtocolForm::write() {
    // The older file is written only after the main one has been written.
    if (m_file.Save() && (!m_older || m_older->Save())) return true;
    ShowMessage(this, {.text = TNyLocalize::Localize("StateNotWritten", "The file could not be written."),
                       .details = m_file.Path(),
                       .type = QMessageBox::Warning});
    return false;
}
