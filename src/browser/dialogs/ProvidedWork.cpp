// ProvideWork has a file of its own, so that a program without these windows does not link their libraries.
#include "browser/LocalStudies.h"
#include "browser/ServerWatch.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/StudyModification.h"
#include "browser/dialogs/DiscWindow.h"
#include "browser/dialogs/FirstStartDialog.h"
#include "browser/dialogs/ImportWindow.h"
#include "browser/dialogs/MailWindows.h"
#include "browser/dialogs/ProvidedWindows.h"

namespace {

// Leaves everything as it was unless the dialog is accepted. The server is restarted only when the
// dialog reports a change to it, and before the browser is told of the configuration.
void showFirstStart(TStudyBrowserForm& browser) {
    TFirstStartDialog dialog(&browser);
    if (dialog.ShowModal() != QDialog::Accepted) return;
    if (dialog.ServerHasChanged()) browser.Parts().server->Restart();
    browser.ServerConfigurationChanged(false);
}

}  // namespace

void ProvideWork(TStudyBrowserForm& browser) {
    StudyActions& actions = *browser.Actions();
    ProvideDiscs(browser);
    ProvideImport(browser);
    ProvideMail(browser);
    // The functions below share this one object and keep it alive. Thus the check on closing asks
    // the same object that the commands work with.
    const auto modification = std::make_shared<StudyModification>(&browser);
    browser.RefuseClosingWhile([modification] { return modification->IsWorking(); });
    actions.Provide("miModify", [modification] { modification->Modify(); });
    actions.Provide("miMerge", [modification] { modification->Merge(); });
    // LocalStudies gets the renaming as a function and receives its result unchanged.
    browser.Parts().local->RenameStored = [modification](const TArrStudyInfo& rows, bool clearsViewer) {
        return modification->RenameStored(rows, clearsViewer);
    };
    browser.AllowConfiguration([&browser] { showFirstStart(browser); });
}
