#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>

#include "platform/ServiceStatus.h"

struct ServiceDescription {
    QString name;
    QString displayName;
    QString description;
    QString program;  ///< absolute path, started without arguments
    /// The folders in which the service writes. Under systemd it starts after their discs are mounted, or
    /// when that has failed.
    QStringList folders = {};
};

/// Services of the operating system: programs that run without a user. Under systemd they are units of the
/// machine or of the user, depending on the installation. Elsewhere, and in every installation under
/// TESSARO_ROOT, a supervisor of our own keeps them with the same behaviour.
///
/// An operation that fails answers false and leaves a number in error(). To be used by one thread at a time;
/// calls can take seconds.
class ServiceManager {
public:
    /// The account, and its group, under which the services of a machine-wide installation run.
    static constexpr char account[] = "tessaro";

    enum Error {
        NoError = 0,
        AccessDenied = 5,
        InvalidName = 123,
        CannotStart = 1053,
        NoSuchService = 1060,
        NotActive = 1062,
        Exists = 1073
    };

    /// What a kind of service manager does; each operation answers an Error.
    class Backend {
    public:
        virtual ~Backend() = default;
        virtual Error create(const ServiceDescription& service) = 0;
        virtual Error remove(const QString& name) = 0;
        virtual Error query(const QString& name, ServiceStatus& status) = 0;
        virtual Error start(const QString& name) = 0;
        virtual Error requestStop(const QString& name) = 0;
    };

    /// The manager that belongs to this installation.
    ServiceManager();
    explicit ServiceManager(std::unique_ptr<Backend> backend);

    /// Creates a service. An existing one is updated, and the result is then false with the error Exists.
    bool create(const ServiceDescription& service) { return succeeded(m_backend->create(service)); }
    bool remove(const QString& name) { return succeeded(m_backend->remove(name)); }
    std::optional<ServiceStatus> query(const QString& name);
    bool start(const QString& name) { return succeeded(m_backend->start(name)); }
    /// Asks the service to stop and waits until it has. `stillWaiting` is called about every 250 ms.
    bool stop(const QString& name, int timeoutMs = 30000, const std::function<void()>& stillWaiting = {});

    Error error() const { return m_error; }
    static QString errorText(Error error);

private:
    bool succeeded(Error error);

    std::unique_ptr<Backend> m_backend;
    Error m_error = NoError;
};
