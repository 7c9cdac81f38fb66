#include "Server/Service.h"

#include <QCoreApplication>
#include <cstdio>

#include "Server/ServiceEvents.h"
#include "platform/Folders.h"
#include "platform/TerminationSignals.h"

namespace {

constexpr int longestStopMs = 30000;

void print(const QString& text) {
    fputs(qUtf8Printable(text), stdout);
    fflush(stdout);
}

}  // namespace

CService::CService(const QString& name, const QString& displayName, const QString& description)
    : m_name(name), m_displayName(displayName), m_description(description) {}

int CService::ProcessCommandLine(const QStringList& arguments) {
    const QString argument = arguments.value(0).toLower();
    QString error;
    if (argument == "--install" || argument == "-i") {
        const bool installed = Install(error);
        print(installed ? "Service installed.\n" : "Installing the service failed.\n" + error);
        return installed ? 0 : 1;
    }
    if (argument == "--uninstall" || argument == "-u") {
        const bool removed = Uninstall(error, longestStopMs);
        if (!removed) error += "Uninstalling the service failed.\n";
        print(error.isEmpty() ? "Service uninstalled.\n" : error);
        return removed ? 0 : 1;
    }
    if (argument == "--stop" || argument == "-s") {
        const bool stopped = Stop(error, longestStopMs);
        if (!stopped) error += "Stopping the service failed.\n";
        const bool isOfAllUsers = ::Folders::isMachineWide() && m_manager.query(m_name);
        const QString next = isOfAllUsers ? "An administrator starts it again: sudo systemctl start " + m_name
                                          : "A viewer that is open starts it again.";
        print(error.isEmpty() ? "Service stopped. " + next + "\n" : error);
        return stopped ? 0 : 1;
    }
    if (argument == "--console" || argument == "-c") return RunConsole() ? 0 : 1;
    if (argument != "--help" && argument != "-h" && argument != "-?") return StartDispatcher() ? 0 : 1;
    PrintUsage();
    return 0;
}

bool CService::fail(QString& errorText, const char* step, quint32 event) {
    errorText = QString("%1%2 - %3\n")
                    .arg(step)
                    .arg(int(m_manager.error()))
                    .arg(ServiceManager::errorText(m_manager.error()));
    if (event != 0) LogEvent(EventLog::Type::Error, event, errorText.trimmed());
    return false;
}

bool CService::Install(QString& errorText) {
    const ServiceDescription service{m_name, m_displayName, m_description,
                                     QCoreApplication::applicationFilePath(), Folders()};
    if (!m_manager.create(service)) return fail(errorText, "Failed call to CreateService, Error: ", 0);
    LogEvent(EventLog::Type::Information, ServiceEvents::Installed, m_displayName);
    return true;
}

bool CService::Uninstall(QString& errorText, int timeoutMs) {
    const bool isThere = m_manager.query(m_name).has_value();
    if (!isThere && m_manager.error() == ServiceManager::NoSuchService) {
        errorText = "There is no service.\n";
        return true;
    }
    if (!isThere) return fail(errorText, "Failed call to OpenService, Error: ", ServiceEvents::CannotOpen);
    if (!m_manager.stop(m_name, timeoutMs))
        return fail(errorText, "Failed to stop the service, Error: ", ServiceEvents::CannotStop);
    if (!m_manager.remove(m_name))
        return fail(errorText, "Failed call to DeleteService, Error: ", ServiceEvents::CannotDelete);
    return true;
}

bool CService::Stop(QString& errorText, int timeoutMs) {
    if (!m_manager.query(m_name))
        return fail(errorText, "Failed call to OpenService, Error: ", ServiceEvents::CannotOpen);
    if (!m_manager.stop(m_name, timeoutMs))
        return fail(errorText, "Failed to stop the service, Error: ", ServiceEvents::CannotStop);
    return true;
}

// Runs as a service. Does nothing when no service manager has started the program.
bool CService::StartDispatcher() {
    m_host = ServiceHost::attach();
    if (!m_host) return true;
    const TerminationSignals termination([this] { OnStop(); });
    const bool isDone = Run();
    SetStatus(ServiceStatus::Stopped);
    return isDone;
}

bool CService::RunConsole() {
    m_consoleMode = true;
    const TerminationSignals termination([this] { OnStop(); });
    print("console mode (debug) ...\n");
    const bool isDone = Run();
    print("stopped ...\n");
    return isDone;
}

bool CService::SetStatus(ServiceStatus::State state, quint32 checkPoint, quint32 waitHint) {
    m_statusLock.Enter(true);
    const bool reported = m_host && m_host->report({state, checkPoint, waitHint});
    m_statusLock.Leave();
    return reported;
}

void CService::LogEvent(EventLog::Type type, quint32 event, const QString& insertion) const {
    EventLog::write(type, m_displayName, ServiceEvents::text(event, insertion));
}
