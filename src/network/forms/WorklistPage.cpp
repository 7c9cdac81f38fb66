/*
 * Builds the settings page for the worklist server and the query fields, and moves their values
 * between the widgets and TWorklistSettings. Load fills the widgets, and Save writes them into the
 * settings object that the caller passes; storing that object is left to the caller. Edited
 * reports input by the user, not the values that Load sets. The table of flags links each check
 * box to its setting by position.
 */
#include "network/forms/WorklistPage.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QVBoxLayout>

#include "core/DicomSettings.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"

namespace {

struct Flag {
    const char* caption;
    // Pointer to a member, so that one loop can read or write the setting in whichever object Load
    // or Save is given.
    bool TWorklistSettings::*field;
};

// The position here decides the place in the grid, the object name and the check box in m_flags,
// so the table needs as many entries as m_flags has.
constexpr Flag flags[] = {{"Patient name", &TWorklistSettings::QueryPatName},
                          {"Date of birth", &TWorklistSettings::QueryPatBD},
                          {"Sex", &TWorklistSettings::QueryPatSex},
                          {"Patient ID", &TWorklistSettings::QueryPatID},
                          {"Accession no.", &TWorklistSettings::QueryAccNo},
                          {"Modality", &TWorklistSettings::QueryModality},
                          {"Study date", &TWorklistSettings::QueryStudyDate},
                          {"Referring physician", &TWorklistSettings::QueryRefPhys},
                          {"Description", &TWorklistSettings::QueryStudyDescr},
                          {"Study UID", &TWorklistSettings::QueryStudyUID}};

}  // namespace

WorklistPage::WorklistPage(const QStringList& characterSets) : cbWorklistCharacterSet(new QComboBox) {
    const auto makeEdit = [this](const char* name) {
        auto* edit = new QLineEdit;
        edit->setObjectName(name);
        edit->setContextMenuPolicy(Qt::NoContextMenu);
        // textEdited, unlike textChanged, is not sent for setText. The signals activated and
        // clicked, used below, are likewise silent when code sets the value.
        connect(edit, &QLineEdit::textEdited, this, &WorklistPage::Edited);
        return edit;
    };
    edWorklistAET = makeEdit("edWorklistAET");
    edWorklistIP = makeEdit("edWorklistIP");
    edWorklistPort = makeEdit("edWorklistPort");
    edStationName = makeEdit("edStationName");
    FilterInput(edWorklistAET, TInputKind::DicomText);
    // DICOM limits an application entity title to 16 characters.
    edWorklistAET->setMaxLength(16);
    FilterInput(edWorklistPort, TInputKind::Port);
    for (QLineEdit* edit : {edWorklistAET, edWorklistPort}) PasteWhatFits(edit);
    cbWorklistCharacterSet->setObjectName("cbWorklistCharacterSet");
    cbWorklistCharacterSet->setProperty("translated", false);
    cbWorklistCharacterSet->setMaxVisibleItems(20);
    cbWorklistCharacterSet->addItems(characterSets);
    connect(cbWorklistCharacterSet, &QComboBox::activated, this, &WorklistPage::Edited);

    auto* server = new QHBoxLayout;
    server->setSpacing(12);
    server->addLayout(MakeField("lbWorklistAET", "AET", edWorklistAET), 5);
    server->addLayout(MakeField("lbWorklistIP", "IP", edWorklistIP), 5);
    server->addLayout(MakeField("lbWorklistPort", "Port", edWorklistPort), 3);
    server->addLayout(MakeField("lbCharacterSet", "Character set", cbWorklistCharacterSet), 5);
    server->addLayout(MakeField("lbStationName", "Station name", edStationName), 9);

    auto* fields = new QGridLayout;
    fields->setVerticalSpacing(10);
    for (size_t i = 0; i < m_flags.size(); ++i) {
        m_flags[i] = new QCheckBox(flags[i].caption);
        m_flags[i]->setObjectName(QStringLiteral("CheckBox%1").arg(i + 1));
        connect(m_flags[i], &QCheckBox::clicked, this, &WorklistPage::Edited);
        // Five to a row: the eighth box, with i = 7, goes to row 1, column 2.
        fields->addWidget(m_flags[i], int(i) / 5, int(i) % 5);
    }

    // This layout belongs to the page, so adding the others to it makes their widgets children of
    // the page, which then deletes them.
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 16, 0, 0);
    layout->setSpacing(12);
    layout->addWidget(MakeLabel("heading", "Worklist Server", "lbWorklistServer"));
    layout->addLayout(server);
    layout->addSpacing(12);
    layout->addWidget(MakeLabel("heading", "Query fields", "lbQueryFields"));
    layout->addLayout(fields);
    layout->addStretch();
}

void WorklistPage::Load(const TWorklistSettings& settings) {
    edWorklistAET->setText(settings.AETitle);
    edWorklistIP->setText(settings.IP);
    edWorklistPort->setText(settings.Port);
    edStationName->setText(settings.StationName);
    // A combo box that is not editable ignores setCurrentText with a text it does not list. Adding
    // an unlisted character set lets it be selected, and Save returns it unchanged.
    if (cbWorklistCharacterSet->findText(settings.CharacterSet) < 0)
        cbWorklistCharacterSet->addItem(settings.CharacterSet);
    cbWorklistCharacterSet->setCurrentText(settings.CharacterSet);
    for (size_t i = 0; i < m_flags.size(); ++i) m_flags[i]->setChecked(settings.*flags[i].field);
}

void WorklistPage::Save(TWorklistSettings& settings) const {
    settings.AETitle = edWorklistAET->text().trimmed();
    settings.IP = edWorklistIP->text().trimmed();
    settings.Port = edWorklistPort->text();
    settings.StationName = edStationName->text().trimmed();
    settings.CharacterSet = cbWorklistCharacterSet->currentText();
    for (size_t i = 0; i < m_flags.size(); ++i) settings.*flags[i].field = m_flags[i]->isChecked();
}
