// Relay: other programs call it with the viewer's command line. It hands the line to the running viewer, or
// starts the viewer with it. Switches of its own: /background leaves only the study list where it is, /debug
// tells what is done.
#include <unistd.h>

#include <QCoreApplication>
#include <QTextStream>
#include <QThread>

#include "companions/RemoteCall.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "platform/Program.h"

namespace {

int fail(const QString& reason) {
    QTextStream(stderr) << reason << Qt::endl;
    TLogger::getInstance()->LogError(reason, "Relay");
    return 1;
}

int forward(const QStringList& parameters) {
    if (!TRemoteCall::HasSwitch(parameters, "background")) TRemoteCall::BringBrowserToForeground();
    QString error;
    return TRemoteCall::HandleCommandLineParameters(parameters, &error) ? 0 : fail(error);
}

int startViewer(const QStringList& parameters) {
    const QString path = TRemoteCall::GetApplicationPath();
    const QStringList forwarded = TRemoteCall::ForwardedParameters(parameters);
    if (TRemoteCall::HasSwitch(parameters, "debug"))
        QTextStream(stderr) << "application path:" << path << "\ncommand line:" << forwarded.join(' ')
                            << Qt::endl;
    // Every user of the computer can read a program's command line, and this one names a patient.
    qputenv(Messages::callVariable, forwarded.join(Messages::callSeparator).toUtf8());
    QString error;
    return Program::start(path, {}, &error) ? 0 : fail(error);
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    const QStringList parameters = application.arguments().mid(1);
    if (TRemoteCall::AsksForHelp(parameters)) {
        QTextStream(stdout) << "Relay opens studies in the viewer, and starts it when it does not run.\n\n"
                            << TRemoteCall::Usage
                            << "  /background      leaves only the study list where it is\n"
                               "  /debug           tells what is done\n";
        return 0;
    }
    TLogger::getInstance()->SetDailyFile(TConfig::GetInstance()->GetInfo()->LogDir(), "Relay");
    TLogger::getInstance()->SetLogDestination(TLogger::ToFile);
    int status = 1;
    try {
        constexpr int pauseMs = 100, attempts = 1200, attemptsToStart = 10;
        const auto runs = [] { return InstanceLock::isTaken(Messages::viewerLock); };
        // One call at a time. Otherwise a later one could overtake a call that waits for the viewer.
        InstanceLock turn("Relay." + QString::number(getuid()));
        turn.lock(pauseMs * attempts);
        // A viewer that is starting takes no calls yet. One that is ending takes no more, but may still print
        // pages.
        for (int i = 0; i < attempts && runs() && !Mailbox::find(Messages::risInterface); ++i)
            QThread::msleep(pauseMs);
        if (runs()) {
            turn.unlock();
            status = forward(parameters);
        } else {
            status = startViewer(parameters);
            for (int i = 0; i < attemptsToStart && status == 0 && !runs(); ++i) QThread::msleep(pauseMs);
        }
    } catch (const std::exception& e) {
        status = fail(QString::fromUtf8(e.what()));
    }
    FreeAllSingletons();
    return status;
}
