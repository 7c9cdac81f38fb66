/*
 * Turns the general study browser into the one for a disc, by hiding and moving parts of a
 * finished window instead of building another. ArrangeForDisc does this for the commands, the
 * viewer's menus, the folder page and two table columns. ShowStudiesOfDisc then has a directory
 * scanned, and continues in a callback that chooses the first study and reports how many were
 * read. Commands and widgets are found by their names as strings, so the compiler does not notice
 * when one is renamed elsewhere.
 */
#include "edition/DiscBrowser.h"

#include <QHeaderView>
#include <QMenu>
#include <QTabBar>
#include <QVBoxLayout>

#include "browser/BrowserPages.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/studies/StudyTable.h"
#include "ui/CommandTable.h"
#include "ui/controls/FoldPanel.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

namespace {

constexpr int foldedWidth = 344;

// Hides commands that need a server, a database or somebody to send to.
void hideCommands(TStudyBrowserForm& browser) {
    CommandTable& commands = *browser.Commands();
    for (const char* command :
         {"btnTransfer", "miTakeOver", "miLock", "miUnlock", "SetStatusRead1", "SetStatusUnread1", "miDelete",
          "miOpenWithSecViewer", "miDicomSettings", "btnJobs"})
        commands.Find(command)->setVisible(false);
    // Follows the hiding, so that the tool bar is arranged when it is settled which commands are
    // visible.
    browser.Actions()->ArrangeLines(browser.ToolBar());
    for (const char* button : {"btnStatusServer", "btnStatusJobs"})
        browser.findChild<QWidget*>(button)->hide();
}

// Hides commands that store or send images, since the disc viewer does neither.
void hideStoring(TViewerForm& viewer) {
    CommandTable& commands = *viewer.Commands();
    for (const char* menu : {"popupStore", "CreateSecondaryCaptureImage1", "TransPopup"}) {
        commands.Menu(menu)->menuAction()->setVisible(false);
        // Hiding the menu's own action removes only the entry that opens it. Its commands are
        // hidden one by one, because an action can also appear in other places.
        for (QAction* command : commands.Menu(menu)->actions()) command->setVisible(false);
    }
    for (const char* command : {"Report1", "TransferBtn", "JobsBtn", "btnRead"})
        commands.Find(command)->setVisible(false);
}

// Moves the folder page into the patients' panel at the left, and folds it.
void foldFolders(TStudyBrowserForm& browser) {
    const BrowserParts& parts = browser.Parts();
    // Must come before insertWidget() below, which gives the pages a new parent. Afterwards this
    // line would hide the contents of the panel, and the pages with them.
    parts.pages->parentWidget()->hide();  // also has the search mask
    parts.pages->ShowPage(BrowserPage::Filesystem);
    parts.pages->tabBar()->hide();
    parts.pages->setMaximumWidth(QWIDGETSIZE_MAX);
    auto* panel = browser.findChild<TFoldPanel*>("fpPatientList");
    // Position 0 puts the pages above what the panel already holds, and the stretch of 1 lets them
    // take the spare height. The layout has to be a QVBoxLayout, or the cast gives null.
    qobject_cast<QVBoxLayout*>(panel->ContentsWidget()->layout())->insertWidget(0, parts.pages, 1);
    browser.UpdateLanguage();  // gives the panel the name of the page
    panel->SetLastDim(foldedWidth);
    panel->Collaps();
}

}  // namespace

void ArrangeForDisc(TStudyBrowserForm& browser) {
    hideCommands(browser);
    // The browser may have no viewer; then there are no menus to hide.
    if (TViewerForm* viewer = browser.Parts().viewer) hideStoring(*viewer);
    foldFolders(browser);
    for (const int column : {colStatus, colRegistration})
        browser.Parts().table->header()->hideSection(column);
    browser.findChild<TFoldPanel*>("fpPreviews")->Expand();
}

void ShowStudiesOfDisc(TStudyBrowserForm& browser, const QString& directory) {
    // The callback holds a reference to the browser, which must therefore still exist when the
    // scan reports its result.
    browser.ScanFolder({directory}, [&browser](bool found) {
        if (!found) return;
        StudyTable* table = browser.Parts().table;
        const QModelIndex first = table->model()->index(0, 0);
        table->ChooseOnly(first);
        table->expand(first);
        table->setFocus();
        const int count = browser.Parts().list->Count();
        // The text for one study has no placeholder. For any other count the number replaces %d,
        // so 3 gives "3 studies were read from this disc."
        browser.ShowStatus(
            count == 1
                ? TNyLocalize::Localize("DiscReadOne",
                                        "1 study was read from this disc. Open it with a double click.")
                : FillPlaceholders(
                      TNyLocalize::Localize(
                          "DiscRead", "%d studies were read from this disc. Open one with a double click."),
                      {QString::number(count)}));
    });
}
