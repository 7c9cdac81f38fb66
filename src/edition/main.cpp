// The viewer: study browser and diagnostic window. When the viewer runs already, a second call only hands
// over its command line.
#include <QApplication>
#include <QFile>
#include <QMessageBox>
#include <QTextStream>
#include <clocale>

#include "browser/ProgramStart.h"
#include "companions/RemoteCall.h"
#include "core/Config.h"
#include "edition/Edition.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "ui/Desktop.h"

namespace {

int fail(const QString& reason) {
    QTextStream(stderr) << reason << Qt::endl;
    return 1;
}

// Reports a failure before the program has a window, also to people who started it from a menu and see no
// terminal.
int failBeforeStart(int argc, char** argv, const QString& reason) {
    fail(reason);
    if (!qEnvironmentVariableIsSet("DISPLAY") && !qEnvironmentVariableIsSet("WAYLAND_DISPLAY")) return 1;
    QApplication application(argc, argv);
    if (QGuiApplication::platformName() != "offscreen")
        QMessageBox::critical(nullptr, Folders::productName(), reason);
    return 1;
}

// The parameters of the command line, or those of Relay. Relay puts them into the environment, where no other
// user can read them.
QStringList parametersOf(const QCoreApplication& application) {
    QStringList parameters = application.arguments().mid(1);
    if (const QString call = qEnvironmentVariable(Messages::callVariable); !call.isEmpty())
        parameters = call.split(Messages::callSeparator);
    qunsetenv(Messages::callVariable);
    return parameters;
}

// Hands the command line to the running viewer. Needs neither a window nor a display.
int callRunningViewer(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    TRemoteCall::ActivateRunningInstance(TConfig::GetInstance()->GetInfo()->GetApplicationIniPath());
    QString error;
    const bool taken =
        TRemoteCall::HandleCommandLineParameters(Edition::Parameters(parametersOf(application)), &error);
    FreeAllSingletons();
    return taken ? 0 : fail(error);
}

int runViewer(int argc, char** argv) {
    const std::unique_ptr<QApplication> application = OpenDisplay(argc, argv);
    std::setlocale(LC_NUMERIC, "C");  // the application object has set the user's locale
    QApplication::setQuitOnLastWindowClosed(false);
    int status = 1;
    {
        const QStringList parameters = parametersOf(*application);
        TStudyBrowserForm* window = nullptr;
        ProgramStart program([&window](TStudyBrowserForm& browser, TLogForm& log) {
            Edition::Furnish(browser, log);
            window = &browser;
        });
        if (program.Begin(parameters)) {
            // The start ends with an empty study list, so the disc's studies can be read only now.
            if (parameters.isEmpty()) Edition::ShowOwnStudies(*window);
            status = QApplication::exec();
            program.End();
        }
    }
    FreeAllSingletons();
    return status;
}

}  // namespace

int main(int argc, char** argv) {
    std::setlocale(LC_NUMERIC, "C");
    qputenv("TCP_NODELAY", "1");  // for the DICOM toolkit; set before other threads start
    QStringList parameters;
    for (int i = 1; i < argc; ++i) parameters << QFile::decodeName(argv[i]);
    if (TRemoteCall::AsksForHelp(parameters)) {
        QTextStream(stdout) << "Shows studies: those of its list, or what these name.\n\n"
                            << TRemoteCall::Usage;
        return 0;
    }
    Edition::Begin();
    QString error;
    if (!Installation::prepare(&error)) return failBeforeStart(argc, argv, error);
    InstanceLock lock(Messages::viewerLock);
    // Waits for a viewer that has the lock but no window: it is ending and may still print pages, or it is
    // just starting.
    constexpr int pauseMs = 200, attempts = 600;
    for (int i = 0; i < attempts && !lock.lock(i > 0 ? pauseMs : 0) && lock.errorString().isEmpty(); ++i)
        if (Mailbox::find(Messages::studyBrowser)) break;
    if (lock.isLocked()) return runViewer(argc, argv);
    return lock.errorString().isEmpty() ? callRunningViewer(argc, argv)
                                        : failBeforeStart(argc, argv, lock.errorString());
}
