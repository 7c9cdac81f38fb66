/*
 * Passes the command line through unchanged and adds the reading and work windows to the new study
 * browser.
 */
#include "browser/dialogs/ProvidedWindows.h"
#include "edition/Edition.h"

void Edition::Begin() {}

QStringList Edition::Parameters(const QStringList& given) {
    return given;
}

void Edition::Furnish(TStudyBrowserForm& browser, TLogForm& log) {
    ProvideReading(browser, log);
    ProvideWork(browser);
}

void Edition::ShowOwnStudies(TStudyBrowserForm&) {}
