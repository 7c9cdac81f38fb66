// Steward: configures the storage server. With arguments it may do its work without a window.
#include <QApplication>
#include <QFile>
#include <clocale>
#include <cstdio>

#include "core/Config.h"
#include "core/Logger.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "serveradmin/steward/AdminSheet.h"
#include "serveradmin/steward/CommandLine.h"
#include "ui/Language.h"
#include "ui/Styles.h"

namespace {

constexpr char kMailboxClass[] = "CAdminSheet";

qint64 bringToFront(const MailMessage& message) {
    QWidget* front = QApplication::activeModalWidget();
    if (message.number != Messages::bringToFront || !front) return 0;
    front->raise();
    front->activateWindow();
    return 1;
}

int runWindows(int argc, char** argv) {
    QApplication application(argc, argv);
    setlocale(LC_NUMERIC, "C");  // the application object has set that of the user
    Mailbox mailbox(kMailboxClass, bringToFront);
    if (!mailbox.open()) TLogger::getInstance()->LogError(mailbox.errorString(), "Mailbox");
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    ApplyVCLStyle();
    ReadLanguageIni(info->GetCustomIniPath());
    CAdminSheet().ShowModal();
    FreeAllSingletons();
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    setlocale(LC_NUMERIC, "C");
    QString error;
    if (!Installation::prepare(&error)) {
        fprintf(stderr, "%s\n", qPrintable(error));
        return 1;
    }
    // While one Steward runs, a second one shows its window and ends, whatever it was started for.
    InstanceLock lock(Messages::stewardLock);
    if (!lock.lock()) {
        Mailbox::post(Mailbox::find(kMailboxClass), {.number = Messages::bringToFront});
        return 0;
    }

    QStringList arguments;
    for (int i = 1; i < argc; ++i) arguments += QFile::decodeName(argv[i]);
    if (const std::optional<int> code = CommandLine::HandleCommandLine(arguments)) return *code;
    return runWindows(argc, argv);
}
