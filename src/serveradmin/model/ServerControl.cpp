/*
 * Starts, stops and installs the storage server and reports each step through a callback. A
 * running server is asked through the status pipe whether it is there, in which mode it runs and,
 * as an application, to stop. Services go through ServiceManager, and installing runs the server
 * program with an argument. Starting has two halves: LaunchServer notes the time and starts, then
 * WaitForServer asks until the server answers or a notice written since that time says that it
 * gave up. The calls block, with sleeps in between.
 */
#include "serveradmin/model/ServerControl.h"

#include <QDateTime>
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QProcess>
#include <QThread>

#include "platform/Folders.h"
#include "platform/Program.h"
#include "platform/ServiceManager.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/StatusPipeClient.h"

namespace {

const char* const programName = "Quorin.exe";
const char* const serviceName = "Quorin";
constexpr int longestWaitMs = 10000;
constexpr int longestServiceStopMs = 30000;
constexpr int askEveryMs = 100;
// With a question every 100 ms, progress is reported at about every fifth one.
constexpr int progressEveryMs = 500;

}  // namespace

// An empty std::function would throw when called, so a function that does nothing takes its place.
ServerControl::ServerControl(std::function<void(Caption)> progress)
    : m_progress(progress ? std::move(progress) : [](Caption) {}) {}

// Asks until the server's state is the wanted one. The state is tested before the deadline, so a
// server that is already there counts even with 0 milliseconds.
bool ServerControl::waitUntil(bool running, int milliseconds, Caption step) {
    const QDeadlineTimer deadline(milliseconds);
    QElapsedTimer sinceProgress;
    sinceProgress.start();
    while (IsServerThere() != running) {
        // When starting, a notice of failure ends the wait early. It is judged by m_launchTime, so
        // LaunchServer must have run on this object before.
        if (deadline.hasExpired() || (running && !StartFailure().empty())) return false;
        if (sinceProgress.elapsed() >= progressEveryMs) {
            sinceProgress.restart();
            m_progress(step);
        }
        QThread::msleep(askEveryMs);
    }
    return true;
}

bool ServerControl::WaitForServer(int milliseconds, Caption step) {
    return waitUntil(true, milliseconds, step);
}

ServerControl::Result ServerControl::StopServer() {
    const uint32_t mode = AskServer(PipeMode);
    if (mode == PipeCannotRead) return {CannotStop, NoCaption, "The server does not answer."};
    // Any other answer means that there is no server to stop, which counts as success.
    if (mode != PipeApplicationMode && mode != PipeServiceMode) return {};
    const Result result = mode == PipeServiceMode ? stopService() : stopApplication();
    // Catches a server that accepted the request but is still there after the wait.
    if (result.succeeded() && IsServerThere()) return {CannotStop, NoCaption, {}};
    return result;
}

ServerControl::Result ServerControl::stopApplication() {
    m_progress(StoppingApplication);
    std::string reason;
    switch (AskServer(PipeStop, &reason)) {
        case PipeStopRequested:
            // The result is not needed: StopServer asks once more whether the server has gone.
            waitUntil(false, longestWaitMs, StoppingApplication);
            return {};
        case PipeCannotStop:
            return {CannotStop, OutOfResources, {}};
        case PipeServiceRefusesStop:
            return {CannotStop, RefusesToStop, {}};
        default:
            return {CannotCommunicate, UnknownError, reason};
    }
}

ServerControl::Result ServerControl::stopService() {
    m_progress(StoppingService);
    ServiceManager manager;
    if (manager.stop(serviceName, longestServiceStopMs, [this] { m_progress(StoppingService); })) return {};
    return {CannotStopService, NoCaption, ServiceManager::errorText(manager.error()).toStdString()};
}

std::string ServerControl::StartFailure() const {
    // Only notices after the launch count, so the failure of an earlier start is not reported
    // again. The first one that fits gives the reason.
    for (const ServerNotice& notice : ServerNotice::After(m_launchTime)) {
        if (notice.kind == ServerNotice::cannotStart) return notice.values.first().toStdString();
        if (notice.kind == ServerNotice::portTaken)
            return "The port " + notice.values.first().toStdString() +
                   " might be in use by another application.";
    }
    return {};
}

ServerControl::Result ServerControl::LaunchServer(int mode) {
    // Taken before anything is started; otherwise a server that fails at once could leave its
    // notice before this time and it would be missed.
    m_launchTime = QDateTime::currentMSecsSinceEpoch();
    if (mode == 1) {
        // The installed service may still name the folder of an earlier version, so it is installed again. In
        // an installation for all users an administrator does that.
        if (InstalledMode() == 1 && !Folders::isMachineWide())
            runQuorin("--install", StartingService, CannotInstallService, StartingService);
        // Reached even when installing again failed; the start then shows whether the service can
        // be used.
        m_progress(StartingService);
        ServiceManager manager;
        if (manager.start(serviceName)) return {};
        // The server's own notice says more than the service manager's error, which is used only
        // without one.
        const std::string reason = StartFailure();
        return {CannotStartService, NoCaption,
                reason.empty() ? ServiceManager::errorText(manager.error()).toStdString() : reason};
    }
    m_progress(StartingApplication);
    QString reason;
    // A result of 0 means that the program did not start; reason is passed on then.
    if (Program::start(programName, {"-c"}, &reason) != 0) return {};
    return {CannotStart, NoCaption, reason.toStdString()};
}

ServerControl::Result ServerControl::StartServer(int mode) {
    const Result launched = LaunchServer(mode);
    if (!launched.succeeded()) return launched;
    if (WaitForServer(longestWaitMs, mode == 1 ? StartingService : StartingApplication)) return {};
    // The reason is empty when the time ran out without a notice.
    return {CannotStart, NoCaption, StartFailure()};
}

int ServerControl::InstalledMode() {
    return ServiceManager().query(serviceName) ? 1 : 0;
}

ServerControl::Result ServerControl::InstallService() {
    // Without this test the server program would be run for a service that already exists.
    if (InstalledMode() == 1) return {};
    return runQuorin("--install", InstallingService, CannotInstallService, ServiceInstalled);
}

ServerControl::Result ServerControl::UninstallService() {
    if (InstalledMode() == 0) return {};
    return runQuorin("--uninstall", UninstallingService, CannotUninstallService, ServiceUninstalled);
}

ServerControl::Result ServerControl::runQuorin(const char* argument, Caption step, Caption problem,
                                               Caption success) {
    m_progress(step);
    QProcess process;
    process.start(Program::find(programName), {argument});
    // Waits up to 60000 ms. This is false as well when the program could not be started at all. If
    // it still runs after that time, the destructor of QProcess kills it.
    const bool finished = process.waitForFinished(2 * longestServiceStopMs);
    // A crash and an exit code other than 0 also count as failure; what the program printed
    // becomes the reason.
    if (!finished || process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        return {problem, NoCaption, process.readAllStandardOutput().trimmed().toStdString()};
    m_progress(success);
    return {};
}
