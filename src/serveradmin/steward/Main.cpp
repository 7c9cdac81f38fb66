// Steward: configures the storage server. With arguments it may do its work without a window.
#include <QApplication>
#include <QFile>
#include <QMessageBox>
#include <clocale>
#include <cstdio>

#include "core/Config.h"
#include "core/Logger.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "platform/Program.h"
#include "serveradmin/steward/AdminSheet.h"
#include "serveradmin/steward/CommandLine.h"
#include "ui/Desktop.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

namespace {

constexpr char mailboxClass[] = "CAdminSheet";

bool hasDisplay() {
    const auto isSet = [](const char* name) { return qEnvironmentVariableIsSet(name); };
    return isSet("DISPLAY") || isSet("WAYLAND_DISPLAY") || isSet("QT_QPA_PLATFORM");
}

/// Reports a failure before there is a window. A user who has started the program from a menu sees no
/// terminal, and gets a message. When there are arguments, a program has started this one and waits for its
/// end, so no message appears.
int fail(int argc, char** argv, const QString& reason) {
    fprintf(stderr, "%s\n", qPrintable(reason));
    if (argc > 1 || !hasDisplay()) return 1;
    QApplication application(argc, argv);
    QMessageBox::critical(nullptr, "Steward", reason);
    return 1;
}

qint64 bringToFront(const MailMessage& message) {
    QWidget* front = QApplication::activeModalWidget();
    if (message.number != Messages::bringToFront || !front) return 0;
    front->raise();
    front->activateWindow();
    return 1;
}

/// Shows the settings or, while another user of this computer has them open, a message.
int runWindows(int argc, char** argv, bool isOpenElsewhere) {
    const std::unique_ptr<QApplication> application = OpenDisplay(argc, argv);
    setlocale(LC_NUMERIC, "C");  // the application object has set the user's number format
    Mailbox mailbox(mailboxClass, bringToFront);
    if (!mailbox.open()) TLogger::getInstance()->LogError(mailbox.errorString(), "Mailbox");
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    ApplyVCLStyle();
    ReadLanguageIni(info->GetCustomIniPath());
    QApplication::setWindowIcon(NyIcon("server"));
    if (isOpenElsewhere)
        ShowMessage(nullptr, {.text = TNyLocalize::Localize(
                                  "StewardIsOpen", "Another user of this computer has Steward open."),
                              .type = QMessageBox::Warning});
    else
        CAdminSheet().ShowModal();
    FreeAllSingletons();
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    setlocale(LC_NUMERIC, "C");
    QString error;
    if (!Installation::prepare(&error)) return fail(argc, argv, error);
    TLogger::getInstance()->SetDailyFile(TConfig::GetInstance()->GetInfo()->LogDir(), "Steward");
    TLogger::getInstance()->AddDestination(TLogger::ToFile);
    // Only one Steward runs. A second one shows the window of the first and ends.
    InstanceLock lock(Messages::stewardLock);
    const bool isOpen = !lock.lock();
    if (isOpen) {
        if (!lock.errorString().isEmpty()) return fail(argc, argv, lock.errorString());
        if (argc > 1) return fail(argc, argv, "Steward is open. Please close it first.");
        const bool isOwn = Mailbox::post(Mailbox::find(mailboxClass), {.number = Messages::bringToFront});
        if (isOwn || Program::running("Steward") != 0) return 0;
    }

    QStringList arguments;
    for (int i = 1; i < argc; ++i) arguments += QFile::decodeName(argv[i]);
    if (const std::optional<int> code = CommandLine::HandleCommandLine(arguments)) return *code;
    if (!hasDisplay())
        return fail(argc, argv, "Steward needs a display; \"Steward -h\" tells what it does without one.");
    return runWindows(argc, argv, isOpen);
}
