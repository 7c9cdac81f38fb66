// The viewer on exported discs: it shows what lies beside it, and leaves nothing on the machine.
#include <QBoxLayout>
#include <QCoreApplication>
#include <QFileInfo>
#include <QMenu>

#include "browser/BrowserPages.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/dialogs/ProvidedWindows.h"
#include "core/Config.h"
#include "edition/Edition.h"
#include "edition/InstitutionBanner.h"
#include "platform/Folders.h"
#include "ui/CommandTable.h"

void Edition::Begin() {
    Folders::useDiscEdition();
    QCoreApplication::addLibraryPath(Folders::library() + "plugins");
}

QStringList Edition::Parameters(const QStringList& given) {
    const QString directory = Folders::program() + "DICOMDIR";
    if (!given.isEmpty() || !QFileInfo::exists(directory)) return given;
    return {"/l", directory};
}

void Edition::Furnish(TStudyBrowserForm& browser, TLogForm& log) {
    ProvideReading(browser, log);
    // There is neither server nor database, and nobody to send to.
    for (const char* command : {"btnTransfer", "miTakeOver", "miLock", "miUnlock", "SetStatusRead1",
                                "SetStatusUnread1", "miDelete", "miDicomSettings"})
        browser.Commands()->Find(command)->setVisible(false);
    browser.Commands()->Menu("Settings1")->menuAction()->setVisible(false);
    browser.Actions()->ArrangeLines(browser.ToolBar());
    browser.findChild<QWidget*>("btnStatusServer")->hide();
    BrowserPages* pages = browser.Parts().pages;
    for (const BrowserPage page : {BrowserPage::Network, BrowserPage::Database})
        pages->setTabVisible(int(page), false);
    pages->ShowPage(BrowserPage::Filesystem);
    TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->ImportPath = Folders::program();
    LoadInstitutionBanner(*qobject_cast<QBoxLayout*>(browser.layout()),
                          Folders::program() + "IHE_PDI/BANNER.JPG");
}
