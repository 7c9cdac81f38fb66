/*
 * Builds the settings dialog in two columns, where the right one is hidden as a whole on a disc
 * edition. Style, language and dim factor go through m_preview as soon as they change, while the
 * other values wait in their controls until done() either calls Save() or undoes the preview. The
 * server part keeps the folders on display as its memory of the former configuration and compares
 * them with what is read after the admin tool has ended. The two database actions are functions
 * handed in through SetDatabaseWork(), and both run only after the password dialog has granted
 * access.
 */
#include "browser/dialogs/LocalSettingsForm.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QToolTip>
#include <algorithm>

#include "browser/dialogs/AdminTool.h"
#include "browser/dialogs/DisplaySizes.h"
#include "browser/dialogs/PathButton.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/legacy/Migration.h"
#include "dicom/EncodedTexts.h"
#include "platform/Folders.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/controls/SmallControls.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// These are positions in Messages, so their order must match the list that UpdateLanguage() passes
// to LocalizeLines().
enum Line { DeleteQuestion, RegenerateQuestion };

// Makes a list of values that are not translated.
QComboBox* makeList(const char* name, const QStringList& items) {
    auto* box = new QComboBox;
    box->setObjectName(name);
    box->setProperty("translated", false);
    box->addItems(items);
    return box;
}

// Makes a group of the dialog with its heading. The fields are added to the returned layout.
QVBoxLayout* makeGroup(const char* name, const QString& heading) {
    auto* group = new QVBoxLayout;
    group->setSpacing(8);
    group->addWidget(MakeLabel("heading", heading, name));
    return group;
}

// A field with a help button beside it, whose tool tip explains the field.
QLayout* makeExplained(const char* name, const QString& caption, QWidget* field, const QString& hint) {
    auto* sign = new TNyMaterialSpeedButton;
    sign->SetIcon("help", 16);
    sign->setObjectName(QString(name) + "Info");
    sign->setToolTip(hint);
    // Tab reaches the button but a mouse click does not move the focus to it, so the focus stays
    // in the field being edited.
    sign->setFocusPolicy(Qt::TabFocus);
    // A click shows the same text as hovering, just below the button's lower left corner, which
    // also makes the hint available from the keyboard.
    QObject::connect(sign, &QToolButton::clicked, sign, [sign] {
        QToolTip::showText(sign->mapToGlobal(QPoint(0, sign->height())), sign->toolTip(), sign);
    });
    auto* line = new QHBoxLayout;
    line->setSpacing(4);
    line->addLayout(MakeField(name, caption, field), 1);
    line->addWidget(sign, 0, Qt::AlignBottom);
    return line;
}

}  // namespace

TLocaleSettingsForm::TLocaleSettingsForm(QWidget* AOwner)
    : TNyCustomForm(AOwner), m_adminTool(new AdminTool(this)) {
    setWindowTitle("Local settings");
    auto* left = new QVBoxLayout;
    left->setSpacing(24);
    left->addLayout(MakeAppearance());
    auto* sizes = makeGroup("gbResolution", "Display Resolution");
    sizes->addWidget(m_sizes = new DisplaySizes);
    left->addLayout(sizes);
    left->addStretch();
    // The right column is a widget rather than a bare layout, so that one call can hide all of it.
    // Its controls exist even when hidden, which lets Load() and Save() use them without asking
    // for the edition.
    auto* work = new QWidget;
    auto* right = new QVBoxLayout(work);
    right->setContentsMargins(0, 0, 0, 0);
    right->setSpacing(24);
    right->addLayout(MakeServerData());
    right->addLayout(MakeCharacterSets());
    right->addLayout(MakeRetrieval());
    right->addStretch();
    auto* content = new QHBoxLayout;
    content->setSpacing(32);
    content->addLayout(left, 3);
    content->addWidget(work, 4);
    work->setVisible(!Folders::isDiscEdition());  // a disc has no server, archives or new objects

    auto* buttons = new TButtonRow;
    QPushButton* cancel = buttons->AddButton("btnCancel", "Cancel");
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnSaveSettings", "Save settings"), &QPushButton::clicked, this,
            &QDialog::accept);
    LayOutDialog(this, content, buttons);
    connect(m_adminTool, &AdminTool::Ended, this, &TLocaleSettingsForm::AdminToolEnded);
    GetLogger()->Log(LOG_DEBUG, "Showing the local settings dialog.");
    // The order of these two calls matters: UpdateLanguage() puts the entries into
    // cbCharacterSetBehavior, and Load() then selects one by its index. The other way round, the
    // index would be set on an empty list and be lost.
    UpdateLanguage();
    Load();
    // With the focus here, an arrow key or the space bar pressed right after opening does not
    // change a setting.
    cancel->setFocus();
}

TLocaleSettingsForm::~TLocaleSettingsForm() = default;

// ---------------------------------------------------------------------------------------------- construction

QVBoxLayout* TLocaleSettingsForm::MakeAppearance() {
    cbStyles = makeList("cbStyles", GetInfo()->VCLStyleList());
    cbLanguage = makeList("cbLanguage", GetInfo()->LanguageFileList());
    tbDimFactor = new QSlider(Qt::Horizontal);
    tbDimFactor->setObjectName("tbDimFactor");
    // The slider cuts values to this range, so a stored factor of 90 would be shown as 80.
    tbDimFactor->setRange(0, 80);
    tbDimFactor->setPageStep(6);
    // textActivated comes only from a choice by the user, so the selections that Load() makes in
    // the two lists start no preview.
    connect(cbStyles, &QComboBox::textActivated, this,
            [this](const QString& name) { m_preview.ShowStyle(name); });
    connect(cbLanguage, &QComboBox::textActivated, this,
            [this](const QString& name) { m_preview.ShowLanguage(name); });
    // Unlike the lists, the slider also reports values set by the program. When Load() sets a
    // stored factor of 30, the preview gets 30 at once; with a stored 0 nothing is reported, since
    // the slider already stands at 0.
    connect(tbDimFactor, &QSlider::valueChanged, this,
            [this](int factor) { m_preview.ShowDimFactor(factor); });

    auto* fields = new QHBoxLayout;
    fields->setSpacing(16);
    fields->addLayout(MakeField("lbStyles", "Visual Style", cbStyles), 1);
    fields->addLayout(MakeField("lbLanguage", "Language of the user interface", cbLanguage), 1);
    auto* group = makeGroup("gbAppearance", "Appearance");
    group->addLayout(fields);
    group->addLayout(MakeField("lbDimFactor", "Dim factor (light to dark):", tbDimFactor));
    return group;
}

QVBoxLayout* TLocaleSettingsForm::MakeServerData() {
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(4);
    grid->setColumnStretch(1, 1);
    const auto add = [grid](const char* name, const QString& caption, QWidget* value) {
        // An empty QGridLayout already counts one row, so the five fields land in rows 1 to 5 and
        // row 0 stays empty without taking space.
        const int row = grid->rowCount();
        grid->addWidget(MakeLabel("note", caption, name), row, 0);
        grid->addWidget(value, row, 1);
    };
    add("lbServerAET", "AE title and port", lbServerAETData = MakeLabel(""));
    add("lbInstallDir", "Program", lbInstallDirData = new PathButton("lbInstallDirData"));
    add("lbImageBoxDir", "Imagebox", lbImageBoxDirData = new PathButton("lbImageBoxDirData"));
    add("lbDatabaseDir", "Database", lbDatabaseDirData = new PathButton("lbDatabaseDirData"));
    add("lbCommonAppDir", "Settings", lbCommonAppData = new PathButton("lbCommonAppData"));

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    const auto addButton = [this, buttons](const char* name, const QString& caption,
                                           void (TLocaleSettingsForm::*clicked)()) {
        auto* button = new QPushButton(caption);
        button->setObjectName(name);
        connect(button, &QPushButton::clicked, this, clicked);
        buttons->addWidget(button);
        return button;
    };
    btnServerAdmin =
        addButton("btnServerAdmin", "Server Admin Tool", &TLocaleSettingsForm::ServerAdminToolClick);
    // The button is still created when the tool is missing, so that the member points to a widget
    // in either case.
    if (!AdminTool::IsInstalled()) btnServerAdmin->hide();
    btnRegeneration =
        addButton("btnRegeneration", "Regenerate database", &TLocaleSettingsForm::DBRegenerationClick);
    btnDeleteImagebox = addButton("btnDeleteImagebox", "Delete local imagebox",
                                  &TLocaleSettingsForm::DeleteLocalImageBoxClick);
    buttons->addStretch();
    // Both buttons stay hidden until SetDatabaseWork() hands in their functions. This keeps a
    // click from calling an empty std::function, which would throw.
    btnRegeneration->hide();
    btnDeleteImagebox->hide();

    auto* group = makeGroup("gbServer", "Local DICOM settings");
    group->addLayout(grid);
    group->addLayout(buttons);
    return group;
}

QVBoxLayout* TLocaleSettingsForm::MakeCharacterSets() {
    cbDefaultCharacterSet = makeList("cbDefaultCharacterSet", TLocalSettings::CharacterSets());
    // The list opens at full length, so that no character set has to be scrolled to.
    cbDefaultCharacterSet->setMaxVisibleItems(int(TLocalSettings::CharacterSets().size()));
    // The list stays empty here because its entries are translated texts, which UpdateLanguage()
    // fills in.
    cbCharacterSetBehavior = makeList("cbCharacterSetBehavior", {});
    auto* group = makeGroup("gbCharacterSets", "Character set configuration");
    group->addLayout(makeExplained("lbDefaultCharacterSet",
                                   "Application's default character set:", cbDefaultCharacterSet,
                                   "For texts that are typed in when objects are imported, modified or "
                                   "reported on,\nand for new objects "
                                   "when this is chosen below or there is no original."));
    group->addLayout(makeExplained(
        "lbCharacterSetBehavior",
        "Character set for creation/ modification of DICOM objects:", cbCharacterSetBehavior,
        "For captures, reports and presentation states that are added to a study,\nfor imported objects, and "
        "for patient and study data that are modified."));
    return group;
}

QVBoxLayout* TLocaleSettingsForm::MakeRetrieval() {
    auto* group = makeGroup("gbAdditionalSettings", "Additional settings");
    m_rgAdditionalSettings = new QButtonGroup(this);
    const std::pair<const char*, const char*> choices[] = {{"rbShowAfter", "Show after retrieval"},
                                                           {"rbShowWhile", "Show while retrieving"},
                                                           {"rbJustRetrieve", "Just retrieve"}};
    auto* line = new QHBoxLayout;
    line->setSpacing(24);
    for (const auto& [name, caption] : choices) {
        auto* choice = new QRadioButton(caption);
        choice->setObjectName(name);
        // The size is taken before the button is added, so the ids become 0, 1 and 2 in the order
        // of the choices. Load() and Save() use these ids as TRetrievalOption values, so a new or
        // moved choice must agree with that type. Without explicit ids, Qt would hand out negative
        // ones.
        m_rgAdditionalSettings->addButton(choice, int(m_rgAdditionalSettings->buttons().size()));
        line->addWidget(choice);
    }
    line->addStretch();
    group->addLayout(line);
    return group;
}

void TLocaleSettingsForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"Delete all studies with their images?",
         "You need to regenerate the database to complete the process of moving the imagebox/database. Would "
         "you like to do this now?"});
    // The list is rebuilt for each language, and clear() drops the selection, so the index is
    // carried over. In the constructor's call it is -1, as the list is still empty, and Load()
    // sets the real one afterwards.
    const int chosen = cbCharacterSetBehavior->currentIndex();
    cbCharacterSetBehavior->clear();
    // The position of each text is its TCharSetBehavior value, because Save() converts the index
    // directly. Translations may change the words but not the order.
    cbCharacterSetBehavior->addItems(
        LocalizeLines(objectName(), "Localize",
                      {"Same as original dataset, if existent", "Application's default character set",
                       "Always as Unicode (ISO_IR 192)"}));
    cbCharacterSetBehavior->setCurrentIndex(chosen);
}

void TLocaleSettingsForm::SetDatabaseWork(std::function<void(TNyCustomForm*)> regenerate,
                                          std::function<void(TNyCustomForm*)> deleteAll) {
    m_regenerate = std::move(regenerate);
    m_deleteAll = std::move(deleteAll);
    // A button is visible exactly when its function is set, which DBRegenerationClick() and
    // DeleteLocalImageBoxClick() rely on, since they call the functions unchecked.
    btnRegeneration->setVisible(m_regenerate != nullptr);
    btnDeleteImagebox->setVisible(m_deleteAll != nullptr);
}

// -------------------------------------------------------------------------------------------------- settings

void TLocaleSettingsForm::Load() {
    const TLocalSettings& settings = *GetInfo()->GetLocalSettings();
    // Selects the stored text or, if the list no longer has it, the fallback. A visual style that
    // has been removed thus becomes "Windows". The comparison is exact and heeds upper and lower
    // case; if neither text is found, the index is -1 and the box shows no choice.
    const auto choose = [](QComboBox* box, const QString& text, const QString& otherwise) {
        const int index = box->findText(text);
        box->setCurrentIndex(index >= 0 ? index : box->findText(otherwise));
    };
    choose(cbStyles, settings.VisualStyle, "Windows");
    choose(cbLanguage, GetInfo()->CurrentLanguage(), {});
    choose(cbDefaultCharacterSet, settings.DefaultCharacterSet, "ISO_IR 100");
    cbCharacterSetBehavior->setCurrentIndex(settings.CharSetBehavior());
    // The stored option must be one of the ids 0 to 2 given in MakeRetrieval(), as button()
    // returns null for other ids.
    m_rgAdditionalSettings->button(settings.RetrievalOption)->setChecked(true);
    tbDimFactor->setValue(GetInfo()->GetColorSettings()->TableDimFactor());
    m_sizes->Load(settings);
    ShowServerData();
}

// Copies the controls into the shared settings objects, settles the preview and writes the file.
// The result is true only if both the preview was kept and the file was written.
bool TLocaleSettingsForm::Save() {
    TLocalSettings& settings = *GetInfo()->GetLocalSettings();
    settings.DefaultCharacterSet = cbDefaultCharacterSet->currentText();
    ReadUnnamedTextsIn(settings.DefaultCharacterSet);
    settings.SetCharSetBehavior(TCharSetBehavior(cbCharacterSetBehavior->currentIndex()));
    settings.RetrievalOption = TRetrievalOption(m_rgAdditionalSettings->checkedId());
    m_sizes->Store(settings);
    const bool isKept = m_preview.Keep();
    // A look that could not be kept is taken back, so that the screen does not show something that
    // was not stored.
    if (!isKept) m_preview.Undo();
    ApplyVCLStyle();
    // WriteIni() stands on the left of && on purpose: the other settings are written even when the
    // preview could not be kept.
    return TConfig::GetInstance()->WriteIni() && isKept;
}

// Every way out but "Save settings" brings the old look back.
void TLocaleSettingsForm::done(int result) {
    if (result == Accepted) {
        // A failed save only leads to a warning. The dialog still closes as accepted, and the
        // settings objects in memory keep the new values for this run.
        if (!Save())
            ShowMessage(
                this, {.text = TNyLocalize::Localize("SettingsNotSaved", "The settings could not be saved."),
                       .details = GetInfo()->CommonAppDataDir(),
                       .type = QMessageBox::Warning});
        GetLogger()->Log(LOG_DEBUG, "The local settings dialog is being closed.");
    } else {
        GetLogger()->Log(LOG_DEBUG, "The local settings dialog is being cancelled.");
        m_preview.Undo();
    }
    // The base class ends the dialog, so this comes last, after the preview has been either kept
    // or undone.
    TNyCustomForm::done(result);
}

// --------------------------------------------------------------------------------------------------- server

void TLocaleSettingsForm::ShowServerData() {
    // The paths set here are also what AdminToolEnded() later takes as the former folders, so a
    // call in between changes the outcome of that comparison.
    const TServerSettings& server = *GetInfo()->GetServerSettings();
    // An AE title STORE with port 104 reads "STORE (104)".
    lbServerAETData->setText(server.AETitle + " (" + server.ServerPort + ")");
    lbInstallDirData->SetPath(GetInfo()->InstallDir());
    lbImageBoxDirData->SetPath(server.ImageBoxDir);
    lbDatabaseDirData->SetPath(server.DatabaseDir);
    lbCommonAppData->SetPath(GetInfo()->CommonAppDataDir());
}

void TLocaleSettingsForm::ServerAdminToolClick() {
    // Only a failed start is reported here. What the user did in the tool is handled in
    // AdminToolEnded(), which the Ended signal calls.
    if (!m_adminTool->Start())
        ShowMessage(this, {.text = TNyLocalize::Localize("AdminToolFailed",
                                                         "The Server Admin Tool could not be started."),
                           .type = QMessageBox::Warning});
}

// Reads the server's configuration again after the admin tool has ended and offers to regenerate
// the database if a folder has changed.
void TLocaleSettingsForm::AdminToolEnded() {
    TServerSettings& server = *GetInfo()->GetServerSettings();
    // The former folders are those that this window shows, since the browser may have read the new ones
    // already.
    const QString imageBox = lbImageBoxDirData->Path(), database = lbDatabaseDirData->Path();
    // The former paths must have been copied before this point, because ShowServerData()
    // overwrites the buttons with the new ones.
    server.ReadServerConfig();
    ShowServerData();
    const bool changed = server.ImageBoxDir != imageBox || server.DatabaseDir != database;
    // The tables of an older installation are taken over, as they hold more than the files.
    const bool isOlder = !Migration::TableIn(server.DatabaseDir).isEmpty();
    // The signal goes out in every case, even with false, and before the question, so its
    // receivers know about the new folders before a regeneration can begin.
    emit ServerConfigurationRead(changed);
    // If, for example, only the imagebox moved from D:/images to E:/images, changed is true and
    // the question follows. It is left out for an older installation's tables, unchanged folders,
    // a missing function, or an imagebox and database in the same folder.
    if (isOlder || !changed || !m_regenerate || server.ImageBoxDir == server.DatabaseDir) return;
    if (ShowMessage(this, {.text = Messages[RegenerateQuestion],
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::Yes,
                           .topMost = true}) == QMessageBox::Yes)
        DBRegenerationClick();
}

bool TLocaleSettingsForm::AccessIsGranted() {
    // A new password dialog is made for each call and this form does not remember the answer, so
    // each action asks for access separately.
    return TEnterPwdDialog(this).UserAccessIsGranted(this);
}

void TLocaleSettingsForm::DBRegenerationClick() {
    // The function must be set. The button is visible only then, and AdminToolEnded() checks it
    // before calling. A "Yes" to its question still leads through the password.
    if (AccessIsGranted()) m_regenerate(this);
}

void TLocaleSettingsForm::DeleteLocalImageBoxClick() {
    // Access is checked first, so the number of studies is not shown to somebody without the
    // password.
    if (!AccessIsGranted()) return;
    const SharedStudies studies = Archive::Instance().Find(TStudyInfo());
    // The locked studies are counted only to inform the user; the number does not change what
    // m_deleteAll is asked to do. With 120 studies and 3 locked ones, the text says "120 studies,
    // 3 of them locked".
    const auto locked =
        std::count_if(studies.begin(), studies.end(), [](const TStudyInfo& study) { return study.Locked; });
    const QString count =
        FillPlaceholders(TNyLocalize::Localize("StudiesAndLocked", "%d studies, %d of them locked"),
                         {QString::number(studies.size()), QString::number(locked)});
    // "No" is the default here, unlike in the question about regeneration, so that a hasty Enter
    // deletes nothing.
    if (ShowMessage(this, {.text = Messages[DeleteQuestion],
                           .details = GetInfo()->GetServerSettings()->ImageBoxDir + '\n' + count,
                           .type = QMessageBox::Warning,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::No}) == QMessageBox::Yes)
        m_deleteAll(this);
}
