// The viewer on exported discs: it shows what lies beside it, and leaves nothing on the machine.
#include <fcntl.h>
#include <sys/socket.h>

#include <QBoxLayout>
#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QSettings>
#include <QTimer>
#include <cstdlib>

#include "browser/StudyBrowserForm.h"
#include "browser/dialogs/ProvidedWindows.h"
#include "core/Config.h"
#include "edition/DiscBrowser.h"
#include "edition/Edition.h"
#include "edition/InstitutionBanner.h"
#include "edition/StarterNews.h"
#include "platform/Folders.h"

namespace {

int startersSign = -1;

void tellStarter(char news) {
    if (startersSign >= 0) send(startersSign, &news, 1, MSG_NOSIGNAL);
}

QString directoryOfDisc() {
    return Folders::program() + "DICOMDIR";
}

}  // namespace

void Edition::Begin() {
    if (qEnvironmentVariableIsSet("PELLAM_SIGN")) {
        startersSign = qEnvironmentVariableIntValue("PELLAM_SIGN");
        fcntl(startersSign, F_SETFD, FD_CLOEXEC);
        tellStarter(ViewerIsRunning);
        qunsetenv("PELLAM_SIGN");
    }
    // This function is registered before the disc viewer's folders are made, so it runs after they have been
    // removed.
    std::atexit([] { tellStarter(ViewerHasClearedUp); });
    Folders::useDiscEdition();
    if (qEnvironmentVariableIsSet(clearsUp)) std::exit(0);
    // Qt stores the last folders of its file dialogs, and the graphics driver what it has compiled. Neither
    // may stay on this computer.
    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, Folders::data());
    qputenv("MESA_SHADER_CACHE_DISABLE", "true");
    if (!qEnvironmentVariableIsSet("XDG_RUNTIME_DIR"))  // otherwise Qt makes one in /tmp
        qputenv("XDG_RUNTIME_DIR", QFile::encodeName(Folders::data()));
    qputenv("DCMDICTPATH", QFile::encodeName(Folders::library() + "dicom.dic"));
    QCoreApplication::addLibraryPath(Folders::library() + "plugins");
}

QStringList Edition::Parameters(const QStringList& given) {
    if (!given.isEmpty() || !QFileInfo::exists(directoryOfDisc())) return given;
    return {"/l", directoryOfDisc()};
}

void Edition::Furnish(TStudyBrowserForm& browser, TLogForm& log) {
    tellStarter(ViewerIsShown);
    ProvideReading(browser, log);
    ArrangeForDisc(browser);
    TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->ImportPath = Folders::program();
    LoadInstitutionBanner(*qobject_cast<QBoxLayout*>(browser.layout()),
                          Folders::program() + "IHE_PDI/BANNER.JPG");
}

void Edition::ShowOwnStudies(TStudyBrowserForm& browser) {
    if (!QFileInfo::exists(directoryOfDisc())) return;
    QTimer::singleShot(0, &browser, [&browser] { ShowStudiesOfDisc(browser, directoryOfDisc()); });
}
