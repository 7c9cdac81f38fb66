/*
 * Puts one interface over two kinds of service manager. The constructor picks the backend once,
 * and succeeded() then stores each answer of the backend for error() and turns it into a bool.
 * stop() builds on this: it sends one request and polls query() until the service has stopped, a
 * query fails or the time is over.
 */
#include "platform/ServiceManager.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QThread>

#include "platform/OwnSupervisor.h"
#include "platform/SystemdServices.h"

namespace {

constexpr int lookEveryMs = 250;

std::unique_ptr<ServiceManager::Backend> backendOfInstallation() {
    // This folder exists only while systemd runs as the init process, so a machine that merely has
    // systemd's programs gets the other backend.
    const bool systemdRuns = QDir("/run/systemd/system").exists();
    if (systemdRuns && qEnvironmentVariableIsEmpty("TESSARO_ROOT"))
        return std::make_unique<SystemdServices>();
    return std::make_unique<OwnSupervisor>();
}

}  // namespace

ServiceManager::ServiceManager() : ServiceManager(backendOfInstallation()) {}

ServiceManager::ServiceManager(std::unique_ptr<Backend> backend) : m_backend(std::move(backend)) {}

bool ServiceManager::succeeded(Error error) {
    m_error = error;
    return error == NoError;
}

std::optional<ServiceStatus> ServiceManager::query(const QString& name) {
    ServiceStatus status;
    if (!succeeded(m_backend->query(name, status))) return {};
    return status;
}

bool ServiceManager::stop(const QString& name, int timeoutMs, const std::function<void()>& stillWaiting) {
    const QDeadlineTimer deadline(timeoutMs);
    std::optional<ServiceStatus> status = query(name);
    if (!status) return false;
    if (status->state == ServiceStatus::Stopped) return true;
    // A service that is stopping already is not asked again, only waited for.
    if (status->state != ServiceStatus::StopPending && !succeeded(m_backend->requestStop(name))) return false;
    // A failed query ends the loop too. Its reason is then in error() and status is empty, so the
    // last line answers false.
    while ((status = query(name)) && status->state != ServiceStatus::Stopped) {
        // The time is checked after a query, so a service that has just stopped counts as stopped
        // even with a timeout of 0.
        if (deadline.hasExpired()) return succeeded(NotActive);
        if (stillWaiting) stillWaiting();
        QThread::msleep(lookEveryMs);
    }
    return status.has_value();
}

QString ServiceManager::errorText(Error error) {
    switch (error) {
        case NoError:
            return "No error.";
        case AccessDenied:
            return "This needs the rights of an administrator.";
        case InvalidName:
            return "The name of a folder that it works with has control characters.";
        case CannotStart:
            return "The service did not start.";
        case NoSuchService:
            return "There is no service of this name.";
        case NotActive:
            return "The service does not answer.";
        case Exists:
            return "The service is installed already.";
    }
    return {};
}
