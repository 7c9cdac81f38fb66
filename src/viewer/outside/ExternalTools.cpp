/*
 * Builds the menu of configured outside programs and hands them images from the active view. The
 * configuration is read when the menu is built, again after each change in the setup form, and its
 * entries are found by name. Whether an entry can be used depends on what is on the screen, so
 * this is worked out each time the menu opens. A call gathers its files and picture first and then
 * runs in the background, and only a failure is reported.
 */
#include "viewer/outside/ExternalTools.h"

#include <QMenu>
#include <QProcess>

#include "core/Background.h"
#include "core/Config.h"
#include "exchange/tools/ExtConfigForm.h"
#include "imageview/View.h"
#include "picture/RenderView.h"
#include "platform/Folders.h"
#include "platform/Program.h"
#include "ui/CommandTable.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ActiveView.h"
#include "viewer/outside/ChosenFiles.h"
#include "viewer/outside/PostProcessing.h"

namespace {

const TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

// The picture as the view shows it, but without the patient's name and other texts.
QImage pictureOf(const TdView& view) {
    // The layers are listed one by one, so a layer that is not named here, such as the texts, does
    // not get into the picture that leaves the viewer.
    const ViewState state = StateOf(view);
    return RenderView(state, state.client,
                      ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters | ViewLayer::Drawings);
}

}  // namespace

// On a machine-wide installation the setup gets the personal folder and the administration folder;
// otherwise it gets the configuration folder and an empty second path.
ExternalTools::ExternalTools(const ViewerParts& parts)
    : m_parts(parts),
      ExternalConfigSetup(Folders::isMachineWide() ? Folders::personal() : info().ConfigDir(),
                          Folders::isMachineWide() ? Folders::administration() : QString()),
      PostProcPopup(PostProcessingMenu(parts.commands)) {
    QAction* setUp = parts.commands.Add({.names = {"miConfigurateExternalTools"},
                                         .caption = "&Configure external tools",
                                         .icon = "settings",
                                         .menu = "PostProcPopup",
                                         .run = [this] { ShowExternalToolConfiguration(); }});
    setUp->setProperty("isSetUp", true);
    connect(PostProcPopup, &QMenu::aboutToShow, this, &ExternalTools::UpdateEntries);
    // Comes after the setup command has been added, so the tools are inserted in front of the
    // actions that are already in the menu.
    BuildExternalToolMenu();
}

void ExternalTools::BuildExternalToolMenu() {
    // Deleting an action also takes it out of the menu, so only entries made here disappear and
    // the fixed commands stay.
    qDeleteAll(m_entries);
    m_entries.clear();
    ExternalConfigSetup.LoadExternalToolConfigurations();
    // Read after the old entries are gone, since it could otherwise be one of them. Inserting each
    // tool before this same action keeps the configured order: A and B give A, B, first. In an
    // empty menu it is null, and the tools are appended.
    QAction* const first = PostProcPopup->actions().value(0);
    for (const QString& name : ExternalConfigSetup.GetConfigNames()) {
        auto* entry = new QAction(NyIcon("link-external"), AsCaption(name), this);
        // Holds the unchanged name for the lookup in UpdateEntries(), since the caption is made
        // from it by AsCaption() and may differ.
        entry->setObjectName(name);
        connect(entry, &QAction::triggered, this, [this, name] { CallExternalTool(name); });
        PostProcPopup->insertAction(first, entry);
        m_entries << entry;
    }
}

void ExternalTools::UpdateEntries() {
    for (QAction* entry : std::as_const(m_entries)) {
        const TExtToolConfig* config = ExternalConfigSetup.GetConfig(entry->objectName());
        if (!config) continue;
        const QString obstacle = Obstacle(*config);
        entry->setEnabled(obstacle.isEmpty());
        entry->setToolTip(ToolTipText(obstacle.isEmpty() ? config->FName : obstacle));
    }
}

// Returns the first reason that applies, so missing images are named before a missing program.
QString ExternalTools::Obstacle(const TExtToolConfig& config) const {
    if (FilesOf(config.FTransferLevel).isEmpty())
        return TNyLocalize::Localize("ToolNoImages", "No images are shown or selected.");
    if (config.FTransferLevel == TL_ImageToJPEG && !m_parts.active.View()->GetActiveView()->HasImage())
        return TNyLocalize::Localize("ToolNoPicture", "A report or document is no picture.");
    // Takes the program from the command line and respects quotes: "/opt/my tool/run" -a in quotes
    // as shown gives /opt/my tool/run. Only application calls need it on this computer.
    const QString program = QProcess::splitCommand(config.ExternalCall).value(0);
    if (config.FTransferType == ApplicationCall && Program::find(program).isEmpty())
        return TNyLocalize::Localize("ToolNotInstalled", "%s is not installed.").replace("%s", program);
    return {};
}

QStringList ExternalTools::FilesOf(TTransferLevel level) const {
    if (level == TL_Selection) return TickedFiles(m_parts).files;
    if (level == TL_Series || level == TL_Study) return ShownFiles(m_parts, level == TL_Study).files;
    // The remaining levels, including TL_ImageToJPEG, use the one file of the active view.
    const QString file = m_parts.active.View()->GetActiveView()->Filename();
    return file.isEmpty() ? QStringList() : QStringList(file);
}

void ExternalTools::CallExternalTool(const QString& name) {
    const TExtToolConfig* found = ExternalConfigSetup.GetConfig(name);
    if (!found) return;
    // A copy, since the setup can be loaded again while the call runs in the background, and the
    // pointer might then no longer be valid.
    const TExtToolConfig config = *found;
    const TdView* view = m_parts.active.View()->GetActiveView();
    ToolTransfer transfer{.config = config,
                          .files = FilesOf(config.FTransferLevel),
                          .aeTitle = info().GetServerSettings()->AETitle,
                          .launcher = TConfig::GetInstance()->GetInfo()->GetNyLauncherPath()};
    // Drawn here and not in the background, because the view belongs to the user interface and may
    // show something else by then.
    if (config.FTransferLevel == TL_ImageToJPEG) transfer.picture = pictureOf(*view);
    RunInBackground(
        this,
        [transfer] {
            // An application gets only the first file here, or an empty path if there is none,
            // while the other kind of transfer gets them all.
            transfer.config.FTransferType == ApplicationCall
                ? CallApplication(transfer.config, transfer.files.value(0))
                : SendToTool(transfer);
        },
        [this, name](const auto& outcome) {
            if (outcome) return;
            ShowMessage(
                &m_parts.window,
                {.text = TNyLocalize::Localize("ToolFailed", "%s could not be called.").replace("%s", name),
                 .details = outcome.Problem(),
                 .type = QMessageBox::Warning});
        });
}

void ExternalTools::ShowExternalToolConfiguration() {
    TExtConfigForm form(ExternalConfigSetup, &m_parts.window);
    // Rebuilds the menu while the form is still open, so each reported change takes effect at
    // once.
    form.FOnConfigChanged = [this] { BuildExternalToolMenu(); };
    form.ShowModal();
}
