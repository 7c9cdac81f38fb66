// Gallery pages: the windows around the study browser.
#include "Gallery.h"
#include "browser/dialogs/AboutForm.h"
#include "browser/dialogs/DBMigrationForm.h"
#include "browser/dialogs/DBRegeneratorForm.h"
#include "browser/dialogs/FirstStartDialog.h"
#include "browser/dialogs/ImageBoxDeletion.h"
#include "browser/dialogs/LocalSettingsForm.h"
#include "browser/dialogs/LogForm.h"
#include "browser/dialogs/PreviewImageForm.h"
#include "browser/dialogs/Questions.h"
#include "browser/dialogs/SplashScreen.h"
#include "core/Config.h"
#include "network/DcmNetThreadHandler.h"

namespace {

// Builds the log window for both of its pages: with `jobs` false it shows the log tab with sample
// entries, otherwise the job tab with two finished calls of UpdateHistoryWith.
QWidget* MakeLog(bool jobs) {
    auto* form = new TLogForm;
    if (!jobs) {
        form->ActivateLogTab();
        TLogger* log = TLogger::getInstance();
        // Destination and limit are set before the first entry, so that all five entries are
        // logged under the same settings. The limit is the level of the last entry, LOG_DEBUG.
        log->SetLogDestination(TLogger::ToCallback);
        log->SetLogLimit(LOG_DEBUG);
        log->Log(LOG_BASIC, "CONNECTION VERIFY", "[ARCHIVE] C-ECHO successful.");
        log->Log(LOG_DICOM, "receiving image from AET CT1");
        log->Log(LOG_WARNING, "Style Old.vsf is not valid");
        log->LogError("Night archive (NIGHTSTORE, 10.20.4.12:104): Connection refused", "C-FIND");
        log->Log(LOG_DEBUG, "Showing the local settings dialog.");
        return form;
    }
    form->ActivateJobTab();
    form->ImageReceived();
    // One job of each kind, the retrieval from NGARCH01 first and then the sending to READING2.
    // Each job is destroyed at the end of its turn, so the form must not hold on to its address.
    for (const int kind : {TDCMNetThrdClass::Retrieve, TDCMNetThrdClass::Send}) {
        TDCMNetThrdClass job;
        job.ProcessType = kind;
        job.SetRemoteAET(kind == TDCMNetThrdClass::Send ? "READING2" : "NGARCH01");
        form->UpdateHistoryWith(job);
    }
    return form;
}

QWidget* MakeLocalSettings() {
    TConfig::GetInstance()->GetInfo()->GetServerSettings()->ReadServerConfig();
    auto* form = new TLocaleSettingsForm;
    // Both functions are empty: whatever the form calls them for, no database work is done from
    // this page.
    form->SetDatabaseWork([](TNyCustomForm*) {}, [](TNyCustomForm*) {});
    return form;
}

QWidget* MakeConfirmation() {
    auto* form = new TMultipleConfirmationDlg;
    form->SetMessage(
        "The DICOM format of the study Lindqvist, Maren: Lumbar spine is not fully supported. Try to import "
        "anyway?");
    return form;
}

}  // namespace

// Constructing these objects enters the pages into the list before main() runs; the functions run
// only when a page is made. The names must differ from those of all other pages, because Find
// returns the first match and `--all` uses the name as the file name.
static const GalleryPage logPage("log", [] { return MakeLog(false); });
static const GalleryPage jobs("log-jobs", [] { return MakeLog(true); });
static const GalleryPage settings("local-settings", MakeLocalSettings);
// The server settings are read before the dialog is constructed, as for the local settings, so
// that its constructor already finds them.
static const GalleryPage firstStart("first-start", [] {
    TConfig::GetInstance()->GetInfo()->GetServerSettings()->ReadServerConfig();
    return new TFirstStartDialog;
});
static const GalleryPage about("about", [] { return new TAboutForm; });
static const GalleryPage queryAlert("query-alert", [] { return new TQueryAlertDialog; });
static const GalleryPage dicomDir("dicomdir", [] { return new TDcmDirFoundDialog("/media/disc/DICOMDIR"); });
static const GalleryPage confirmation("multiple-confirmation", MakeConfirmation);
static const GalleryPage splash("splash", [] { return new TSplashScreen("Tessaro"); });
static const GalleryPage preview("preview-image", [] { return new TPreviewImageForm({}); });
static const GalleryPage report("report-reader", [] { return new TReportReaderForm({}); });
static const GalleryPage deletion("delete-imagebox", [] { return new ImageBoxDeletion; });
static const GalleryPage migration("migrate", [] { return new TDBMigrationForm("/media/old/Database/"); });
static const GalleryPage regeneration("regenerate", [] { return new TDBRegeneratorForm; });
