/*
 * Ties commands of the study browser to the windows they open. ProvideReading registers a function
 * under each command's name and passes the browser's image signals and the server's beats on to
 * the log form. Windows shown with ShowModal live on the stack and end with their function, while
 * the one from OfferMigration is on the heap and is still open when the function returns.
 */
#include "browser/dialogs/ProvidedWindows.h"

#include "browser/ServerWatch.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/dialogs/AboutForm.h"
#include "browser/dialogs/DBMigrationForm.h"
#include "browser/dialogs/DBRegeneratorForm.h"
#include "browser/dialogs/ImageBoxDeletion.h"
#include "browser/dialogs/LocalSettingsForm.h"
#include "browser/dialogs/LogForm.h"
#include "browser/dialogs/PreviewImageForm.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/SeriesListing.h"
#include "ui/CommandTable.h"

namespace {

void offerDatabaseWork(TLocaleSettingsForm& form, TStudyBrowserForm& browser) {
    // The owner comes with the call, so the new window can lie above the settings form. The view
    // is refreshed however the dialog ended, as its result is not looked at.
    const auto regenerate = [&browser](TNyCustomForm* owner) {
        TDBRegeneratorForm(owner).ShowModal();
        browser.RefreshDatabaseView();
    };
    const auto deleteAll = [&browser](TNyCustomForm* owner) {
        ImageBoxDeletion(owner).ShowModal();
        browser.RefreshDatabaseView();
    };
    form.SetDatabaseWork(regenerate, deleteAll);
}

void showLocalSettings(TStudyBrowserForm& browser) {
    TLocaleSettingsForm form(&browser);
    // With no open archive the form never receives the two functions.
    if (Archive::Instance().IsOpen()) offerDatabaseWork(form, browser);
    // Connected before the handler below. Qt calls slots in the order of their connection, so the
    // browser learns of the new configuration before a migration is offered.
    QObject::connect(&form, &TLocaleSettingsForm::ServerConfigurationRead, &browser,
                     &TStudyBrowserForm::ServerConfigurationChanged);
    // The handler refers to the local `form`. The connection ends when that form, its sender, is
    // destroyed at the end of this function.
    QObject::connect(
        &form, &TLocaleSettingsForm::ServerConfigurationRead, &browser, [&](bool foldersChanged) {
            // Read when the signal comes, not when the form opens, so it is the folder configured
            // at that moment.
            const QString folder = TConfig::GetInstance()->GetInfo()->GetServerSettings()->DatabaseDir;
            if (!foldersChanged || !Archive::Instance().IsOpen() || Migration::TableIn(folder).isEmpty())
                return;
            TDBMigrationForm(folder, &form).ShowModal();
            browser.RefreshDatabaseView();
        });
    form.ShowModal();
    browser.Commands()->Refresh();
}

// Shows product and version above the window that is in front.
void showAbout(TStudyBrowserForm& browser) {
    QWidget* caller = browser.TopmostWindow();
    TAboutForm form(caller ? caller : &browser);
    if (form.IsLoaded()) form.ShowModal();
}

void showPreview(TStudyBrowserForm& browser) {
    const TImageInfo image = browser.ImageToPreview();
    // No file name means that there is nothing to preview, and the command ends without a message.
    if (image.ImgFilename.isEmpty()) return;
    if (kindOfObject(image.SopClassUID) == ObjectKind::Report)
        TReportReaderForm(image.ImgFilename, &browser).ShowModal();
    else
        TPreviewImageForm(image.ImgFilename, &browser).ShowModal();
}

}  // namespace

void ProvideReading(TStudyBrowserForm& browser, TLogForm& log) {
    StudyActions& actions = *browser.Actions();
    actions.Provide("btnJobs", [&log] {
        log.ActivateJobTab();
        log.ShowInFront();
    });
    actions.Provide("btnLog", [&log] {
        log.ActivateLogTab();
        log.ShowInFront();
    });
    actions.Provide("miLocalSettings", [&browser] { showLocalSettings(browser); });
    actions.Provide("miAbout", [&browser] { showAbout(browser); });
    actions.Provide("miPreview", [&browser] { showPreview(browser); });

    QObject::connect(&browser, &TStudyBrowserForm::ImageReceived, &log, &TLogForm::ImageReceived);
    QObject::connect(&browser, &TStudyBrowserForm::ImagesStored, &log, &TLogForm::ImagesStored);
    const ServerWatch* server = browser.Parts().server;
    // Each beat asks for the state anew. With the log form as context, the connection ends when
    // either side is deleted.
    QObject::connect(server, &ServerWatch::Beaten, &log,
                     [&log, server] { log.SetServerRunning(server->IsRunning()); });
}

void OfferMigration(TStudyBrowserForm& browser) {
    const QString folder = TConfig::GetInstance()->GetInfo()->GetServerSettings()->DatabaseDir;
    if (!Archive::Instance().IsOpen() || Migration::TableIn(folder).isEmpty()) return;
    auto* form = new TDBMigrationForm(folder, &browser);
    form->setAttribute(Qt::WA_DeleteOnClose);
    // This check stays registered after the form has deleted itself. The QPointer is null by then,
    // so the answer becomes false and the browser can close; a plain pointer would dangle.
    browser.RefuseClosingWhile([form = QPointer(form)] { return form && form->IsWorking(); });
    QObject::connect(form, &TDBMigrationForm::Ended, &browser, &TStudyBrowserForm::RefreshDatabaseView);
    form->show();
}
