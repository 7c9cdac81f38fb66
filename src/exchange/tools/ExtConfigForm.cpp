/*
 * Edits a working copy of the external tool configurations: a list on the left, the fields of the
 * chosen entry on the right. Showing the window loads the stored entries into m_configs, and
 * Show() puts one of them into the fields. Typed values stay in the fields until Keep() writes
 * them back to the row in m_shown, so selecting, adding, moving and saving go through Keep() first
 * and stop when it refuses. SaveClick() hands the copy to the setup object. m_shown, the list's
 * current row and the order of m_configs must agree whenever the list's signals can fire.
 */
#include "exchange/tools/ExtConfigForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QSignalBlocker>
#include <QToolButton>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Positions in Texts. The order must match the list of lines in UpdateLanguage(), otherwise a
// wrong message appears.
enum Text { NewName, Overwrite, LeaveUnsaved, NameTaken, SelectDirectory };

constexpr int listWidth = 216, spacing = 12;

QLineEdit* makeEdit(const char* name) {
    auto* edit = new QLineEdit;
    edit->setObjectName(name);
    return edit;
}

// The order of the items matters: Show() and Input() convert between the index in the box and the
// enum value without a table.
QComboBox* makeBox(const char* name, const QStringList& items) {
    auto* box = new QComboBox;
    box->setObjectName(name);
    box->setProperty("translated", false);  // names, as they stand in the manuals of such programs
    box->addItems(items);
    return box;
}

}  // namespace

TExtConfigForm::TExtConfigForm(TExtToolConfigSetup& setup, QWidget* AOwner)
    : TNyCustomForm(AOwner), ExternalConfigSetup(setup) {
    setWindowTitle("External Configuration");
    auto* content = new QHBoxLayout;
    content->setSpacing(24);
    content->addLayout(MakeList());
    content->addLayout(MakeFields(), 1);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnClose", "Close"), &QPushButton::clicked, this, &QDialog::reject);
    QPushButton* save = buttons->AddMainButton("btnSave", "Save");
    connect(save, &QPushButton::clicked, this, &TExtConfigForm::SaveClick);
    LayOutDialog(this, content, buttons);
    resize(784, 370);
    // Fills Texts, which the messages and NewClick() index without a check, so it has to run
    // before the form is used.
    UpdateLanguage();
}

QLayout* TExtConfigForm::MakeList() {
    ConfigList = new QListWidget;
    ConfigList->setObjectName("ConfigList");
    ConfigList->setProperty("translated", false);
    ConfigList->setProperty("framed", true);
    ConfigList->setFixedWidth(listWidth);
    ConfigList->installEventFilter(this);
    // Mouse presses reach a scroll area's viewport and key presses the list itself, so
    // eventFilter() has to watch both.
    ConfigList->viewport()->installEventFilter(this);
    connect(ConfigList, &QListWidget::currentRowChanged, this, &TExtConfigForm::ConfigListSelect);

    const auto makeButton = [this](const char* name, const char* caption, void (TExtConfigForm::*run)()) {
        auto* button = new QPushButton(caption);
        button->setObjectName(name);
        // In a dialog a push button is otherwise an auto-default one, and Enter could trigger New
        // or Delete while the user is typing.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, run);
        return button;
    };
    btnUp = MakeSmallButton("btnUp", "arrow-up", "Move up (Ctrl+Up)");
    btnDown = MakeSmallButton("btnDown", "arrow-down", "Move down (Ctrl+Down)");
    connect(btnUp, &QToolButton::clicked, this, [this] { Move(-1); });
    connect(btnDown, &QToolButton::clicked, this, [this] { Move(1); });
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addWidget(makeButton("btnNew", "New", &TExtConfigForm::NewClick));
    row->addWidget(makeButton("btnDelete", "Delete", &TExtConfigForm::DeleteClick));
    row->addStretch();
    row->addWidget(btnUp);
    row->addWidget(btnDown);

    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(ConfigList, 1);
    column->addLayout(row);
    return column;
}

QLayout* TExtConfigForm::MakeFields() {
    edName = makeEdit("edName");
    edTarget = makeEdit("edTarget");
    edExternalCall = makeEdit("edExternalCall");
    cbTransferType = makeBox("cbTransferType", {"FileTransfer", "ApplicationCall"});
    cbTransferLevel =
        makeBox("cbTransferLevel", {"TL_Image", "TL_Selection", "TL_Series", "TL_Study", "TL_ImageToJPEG"});
    chkDICOMDIR = new QCheckBox("Write DICOMDIR");
    chkDICOMDIR->setObjectName("chkDICOMDIR");
    // textEdited, like activated and clicked below, is emitted for the user's actions but not for
    // setText() or setCurrentIndex(). Show() can therefore fill the fields without marking the
    // content as changed. Code that changes a field on the user's behalf must call InputEdited()
    // itself.
    for (QLineEdit* edit : {edName, edTarget, edExternalCall})
        connect(edit, &QLineEdit::textEdited, this, &TExtConfigForm::InputEdited);
    // Here textChanged is right, because the tooltip must also follow texts set by Show() and the
    // selection buttons.
    for (QLineEdit* edit : {edTarget, edExternalCall})  // often longer than the field
        connect(edit, &QLineEdit::textChanged, edit,
                [edit](const QString& text) { edit->setToolTip(ToolTipText(text)); });
    for (QComboBox* box : {cbTransferType, cbTransferLevel})
        connect(box, &QComboBox::activated, this, &TExtConfigForm::InputEdited);
    connect(chkDICOMDIR, &QCheckBox::clicked, this, &TExtConfigForm::InputEdited);
    btnSelectTarget = MakeSmallButton("btnSelectTarget", "folder-open", "Select an output folder");
    connect(btnSelectTarget, &QToolButton::clicked, this, &TExtConfigForm::SelectTargetClick);
    btnSelectExtProg = MakeSmallButton("btnSelectExtProg", "folder-open", "Select the external program");
    connect(btnSelectExtProg, &QToolButton::clicked, this, &TExtConfigForm::SelectProgramClick);

    auto* variables = new QToolButton;
    variables->setObjectName("lbVariables");
    variables->setText("Add variables");
    variables->setProperty("link", true);
    variables->setFocusPolicy(Qt::TabFocus);
    variables->setPopupMode(QToolButton::InstantPopup);
    variables->setCursor(Qt::PointingHandCursor);
    auto* menu = new QMenu(variables);
    for (const QString& variable : TExtToolConfig::Variables())
        connect(menu->addAction(variable), &QAction::triggered, this, [this, variable] {
            // The variable goes to the end of the call, after a space. Trimming removes that space
            // when the field was empty.
            edExternalCall->setText((edExternalCall->text() + ' ' + variable).trimmed());
            InputEdited();
        });
    variables->setMenu(menu);

    auto* first = new QHBoxLayout;
    first->setSpacing(spacing);
    first->addLayout(MakeField("lbName", "Name", edName), 4);
    first->addLayout(MakeField("lbTransferType", "Transfer type", cbTransferType), 3);
    first->addLayout(MakeField("lbTransferLevel", "Transfer level", cbTransferLevel), 3);
    const auto beside = [](QLayout* field, QWidget* button) {
        auto* row = new QHBoxLayout;
        row->setSpacing(4);
        row->addLayout(field, 1);
        row->addWidget(button, 0, Qt::AlignBottom);
        return row;
    };
    m_nameTaken = MakeLabel("danger");
    m_nameTaken->hide();
    auto* call = new QVBoxLayout;
    call->setSpacing(2);
    auto* caption = new QHBoxLayout;
    QLabel* label = MakeLabel("field", "External call", "lbExternalCall");
    // The buddy also ties the label's enabled state to the field, see UpdateInputStates().
    label->setBuddy(edExternalCall);
    edExternalCall->setAccessibleName("External call");
    caption->addWidget(label, 1);
    caption->addWidget(variables);
    call->addLayout(caption);
    call->addWidget(edExternalCall);

    auto* column = new QVBoxLayout;
    column->setSpacing(spacing);
    column->addLayout(first);
    column->addWidget(m_nameTaken);
    column->addLayout(beside(MakeField("lbTarget", "Target", edTarget), btnSelectTarget));
    column->addWidget(chkDICOMDIR);
    column->addLayout(beside(call, btnSelectExtProg));
    column->addStretch();
    return column;
}

void TExtConfigForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Texts = LocalizeLines(
        objectName(), "Texts",
        {"New Configuration", "Do you want to overwrite existing configuration?",
         "Do you want to leave without saving your configurations?",
         "A configuration with the same name exists. Please choose a unique name.", "Select directory"});
}

void TExtConfigForm::showEvent(QShowEvent* event) {
    // Spontaneous show events come from the window system, for example when a minimized window is
    // restored. Loading then would throw away the edits in progress. Any other showing starts
    // again from the stored entries.
    if (!event->spontaneous()) {
        ExternalConfigSetup.LoadExternalToolConfigurations();
        m_configs = ExternalConfigSetup.Configurations;
        ShowConfigurations();
        ContentHasChanged = false;
        edName->setFocus();
    }
    TNyCustomForm::showEvent(event);
}

// Save, Close and Escape all end up here. SaveClick() leaves ContentHasChanged set, so the test
// for Accepted is what spares the user the question after saving. If the answer is No, the base
// class is not called and the window stays open.
void TExtConfigForm::done(int result) {
    const bool leaves = result == Accepted || !ContentHasChanged ||
                        ShowMessage(this, {.text = Texts[LeaveUnsaved],
                                           .type = QMessageBox::Warning,
                                           .buttons = QMessageBox::Yes | QMessageBox::No,
                                           .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
    if (leaves) TNyCustomForm::done(result);
}

// ------------------------------------------------------------------------------------------- list and fields

void TExtConfigForm::ShowConfigurations() {
    // When the window is shown again, m_shown may still point to a row from last time. Without the
    // blocker, clearing the list would run ConfigListSelect(), and Keep() would write the old
    // fields into the freshly loaded entries.
    const QSignalBlocker quiet(ConfigList);
    ConfigList->clear();
    for (const TExtToolConfig& config : std::as_const(m_configs)) ConfigList->addItem(config.FName);
    ConfigList->setCurrentRow(-1);
    m_shown = -1;
    Show({});
}

void TExtConfigForm::Show(const TExtToolConfig& config) {
    edName->setText(config.FName);
    // Index -1 leaves the box without a choice when the stored number is not a valid type. The
    // level is treated alike.
    cbTransferType->setCurrentIndex(config.HasValidTransferType() ? config.FTransferType : -1);
    cbTransferLevel->setCurrentIndex(config.HasValidTransferLevel() ? config.FTransferLevel : -1);
    edTarget->setText(config.Target);
    edExternalCall->setText(config.ExternalCall);
    chkDICOMDIR->setChecked(config.DICOMDIRShallBeWritten);
    m_nameTaken->hide();
    ShowFieldError(edName, m_nameTaken, {});
    // Comes last because it works on the values just set: for an ApplicationCall it empties the
    // target again and sets the level to TL_Image.
    UpdateInputStates();
}

// Only the name is trimmed, so names that differ just by outer spaces count as equal in the checks
// for duplicates.
TExtToolConfig TExtConfigForm::Input() const {
    return {.FName = edName->text().trimmed(),
            .FTransferType = TTransferType(cbTransferType->currentIndex()),
            .FTransferLevel = TTransferLevel(cbTransferLevel->currentIndex()),
            .Target = edTarget->text(),
            .ExternalCall = edExternalCall->text(),
            .DICOMDIRShallBeWritten = chkDICOMDIR->isChecked()};
}

// Makes the fields consistent with the transfer type and level, then enables what applies. The
// changes made here do not emit the signals that lead to InputEdited(), so it does not call
// itself.
void TExtConfigForm::UpdateInputStates() {
    const bool isCall = cbTransferType->currentIndex() == ApplicationCall;
    if (isCall) {
        edTarget->clear();
        cbTransferLevel->setCurrentIndex(TL_Image);
    }
    // Read after the reset above: switching to ApplicationCall while TL_ImageToJPEG is chosen has
    // already turned the level into TL_Image.
    const bool isPicture = cbTransferLevel->currentIndex() == TL_ImageToJPEG;
    if (isCall || isPicture) chkDICOMDIR->setChecked(false);
    for (QWidget* widget : std::initializer_list<QWidget*>{edTarget, btnSelectTarget, cbTransferLevel})
        widget->setEnabled(!isCall);
    chkDICOMDIR->setEnabled(!isCall && !isPicture);
    // Must follow the enabling of the fields, as each label with a buddy copies its buddy's state.
    for (QLabel* label : findChildren<QLabel*>())
        if (label->buddy()) label->setEnabled(label->buddy()->isEnabled());
    // With three entries, row 0 can only go down, and row 2 only up, since 2 + 1 < 3 fails. With
    // m_shown at -1 both buttons are off.
    btnUp->setEnabled(m_shown > 0);
    btnDown->setEnabled(m_shown >= 0 && m_shown + 1 < m_configs.size());
}

// Notes a change by the user and withdraws the message about a taken name, which may no longer
// hold. The entry in m_configs stays as it is until Keep() runs.
void TExtConfigForm::InputEdited() {
    ContentHasChanged = true;
    m_nameTaken->hide();
    Mark(edName, "wrong", false);
    UpdateInputStates();
}

// Compares exactly, including upper and lower case. The row `except` is skipped so that an entry
// does not collide with its own name.
bool TExtConfigForm::IsNameFree(int except) {
    const QString name = edName->text().trimmed();
    for (int row = 0; row < m_configs.size(); ++row) {
        if (row == except || m_configs[row].FName != name) continue;
        m_nameTaken->show();
        ShowFieldError(edName, m_nameTaken, Texts[NameTaken]);
        return false;
    }
    return true;
}

bool TExtConfigForm::Keep(int row) {
    if (row < 0) return true;
    // An emptied name falls back to the entry's former one, so an existing entry cannot lose its
    // name. This happens before the check, which reads the field.
    if (edName->text().trimmed().isEmpty()) edName->setText(m_configs[row].FName);
    if (!IsNameFree(row)) return false;
    m_configs[row] = Input();
    ConfigList->item(row)->setText(m_configs[row].FName);
    return true;
}

void TExtConfigForm::ConfigListSelect(int row) {
    // Also ends the queued return to the former row below: that call arrives with row equal to
    // m_shown, so the fields keep the rejected input for correction.
    if (row == m_shown) return;
    // The list has already moved on, but the fields still belong to m_shown. They must be kept
    // before m_shown and the fields change.
    if (!Keep(m_shown)) {
        // The list is still changing its row, so the former row is chosen again a moment later.
        QMetaObject::invokeMethod(
            this, [this] { ConfigList->setCurrentRow(m_shown); }, Qt::QueuedConnection);
        return;
    }
    m_shown = row;
    Show(row < 0 ? TExtToolConfig() : m_configs[row]);
}

bool TExtConfigForm::eventFilter(QObject* watched, QEvent* event) {
    if (watched == ConfigList && event->type() == QEvent::KeyPress) {
        const auto* key = static_cast<QKeyEvent*>(event);
        const int step = key->key() == Qt::Key_Up ? -1 : key->key() == Qt::Key_Down ? 1 : 0;
        if (step != 0 && key->modifiers() & Qt::ControlModifier) {
            Move(step);
            // Consuming the key prevents the list from also moving its current row.
            return true;
        }
    }
    // A click below the entries chooses the last one.
    if (watched == ConfigList->viewport() && event->type() == QEvent::MouseButtonPress &&
        !ConfigList->itemAt(static_cast<QMouseEvent*>(event)->position().toPoint())) {
        // In an empty list this is row -1, so nothing is chosen.
        ConfigList->setCurrentRow(ConfigList->count() - 1);
        return true;
    }
    return TNyCustomForm::eventFilter(watched, event);
}

// -------------------------------------------------------------------------------------------------- commands

void TExtConfigForm::NewClick() {
    // Comes first so that the search for a free name sees the name just typed, and so that nothing
    // is added when that name is taken.
    if (!Keep(m_shown)) return;
    const auto isTaken = [this](const QString& name) {
        return std::any_of(m_configs.begin(), m_configs.end(),
                           [&](const auto& config) { return config.FName == name; });
    };
    TExtToolConfig config;
    config.FName = Texts[NewName];
    // If "New Configuration" and "New Configuration 1" exist, the loop ends with "New
    // Configuration 2".
    for (int number = 1; isTaken(config.FName); ++number)
        config.FName = Texts[NewName] + QString(" %1").arg(number);
    m_configs << config;
    ConfigList->addItem(config.FName);
    // Runs ConfigListSelect(), which reads m_configs at this row, so the entry has to be there
    // already.
    ConfigList->setCurrentRow(int(m_configs.size()) - 1);
    ContentHasChanged = true;
    edName->setFocus();
    edName->selectAll();
}

void TExtConfigForm::DeleteClick() {
    const int row = m_shown;
    if (row < 0) return;
    m_configs.removeAt(row);
    // Tells ConfigListSelect() that the fields belong to no row. Otherwise the selection below
    // would write the deleted values into the entry that moved up.
    m_shown = -1;
    {
        const QSignalBlocker quiet(ConfigList);
        // takeItem() hands the item over to the caller, who has to delete it.
        delete ConfigList->takeItem(row);
        // Makes the selection below a real change of row, so that it emits the signal that fills
        // the fields.
        ConfigList->setCurrentRow(-1);
    }
    Show({});
    // Chooses the entry that moved up, or the new last one: of three entries, deleting row 2 gives
    // min(2, 1) = 1. After the last deletion it is -1 and the fields stay empty.
    ConfigList->setCurrentRow(qMin(row, int(m_configs.size()) - 1));
    ConfigList->setFocus();
    ContentHasChanged = true;
}

void TExtConfigForm::Move(int step) {
    const int from = m_shown, to = from + step;
    // The values are kept under the old row before anything moves. A taken name stops the move.
    if (from < 0 || to < 0 || to >= m_configs.size() || !Keep(from)) return;
    m_configs.move(from, to);
    const QSignalBlocker quiet(ConfigList);
    // The target row counts after the removal, as in QList::move(): moving A in A, B, C from 0 to
    // 1 gives B, A, C in both lists. The signals are blocked because the fields already show the
    // right entry.
    ConfigList->insertItem(to, ConfigList->takeItem(from));
    ConfigList->setCurrentRow(to);
    m_shown = to;
    ContentHasChanged = true;
    UpdateInputStates();
}

void TExtConfigForm::SaveClick() {
    const TExtToolConfig input = Input();
    if (m_shown >= 0) {
        if (!Keep(m_shown)) return;
    } else if (!input.FName.isEmpty()) {
        const auto same = std::find_if(m_configs.begin(), m_configs.end(),
                                       [&](const auto& config) { return config.FName == input.FName; });
        if (same == m_configs.end())
            m_configs << input;
        else if (ShowMessage(this, {.text = Texts[Overwrite],
                                    .type = QMessageBox::Question,
                                    .buttons = QMessageBox::Yes | QMessageBox::No}) == QMessageBox::Yes)
            *same = input;
        else
            return;
    }
    ExternalConfigSetup.Configurations = m_configs;
    if (!ExternalConfigSetup.SaveConfigurations()) {
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("ToolsNotSaved", "The configurations could not be saved."),
                     .details = ExternalConfigSetup.GetExternalFilePath(),
                     .type = QMessageBox::Critical});
        // The window stays open with its edits, so saving can be tried again.
        return;
    }
    accept();
    // Called last, when the entries are stored and the dialog has been accepted.
    if (FOnConfigChanged) FOnConfigChanged();
}

void TExtConfigForm::SelectTargetClick() {
    QString folder = edTarget->text();
    if (!SelectFolder(Texts[SelectDirectory], {}, folder)) return;
    edTarget->setText(folder);
    InputEdited();
}

void TExtConfigForm::SelectProgramClick() {
    const QString program = OpenFileName(this, btnSelectExtProg->toolTip());
    if (program.isEmpty()) return;
    // The quotes hold a path with spaces together. With "-a" in the field, choosing C:/My
    // Tools/view.exe gives "C:/My Tools/view.exe" -a.
    edExternalCall->setText(('"' + program + "\" " + edExternalCall->text()).trimmed());
    InputEdited();
}
