#pragma once

#include "platform/ServiceHost.h"
#include "platform/ServiceManager.h"

/// Services as units of systemd: of the machine when the installation serves all users, else of the user's
/// own manager, which needs no administrator.
class SystemdServices : public ServiceManager::Backend {
public:
    using Error = ServiceManager::Error;

    /// The manager that belongs to this installation.
    SystemdServices();
    SystemdServices(bool ofMachine, const QString& unitFolder);

    Error create(const ServiceDescription& service) override;
    Error remove(const QString& name) override;
    Error query(const QString& name, ServiceStatus& status) override;
    Error start(const QString& name) override;
    Error requestStop(const QString& name) override;

private:
    QString unitFile(const QString& name) const;
    QByteArray unitText(const ServiceDescription& service) const;
    bool systemctl(const QStringList& arguments, QByteArray* output = nullptr) const;
    void startWithComputer() const;

    const bool m_ofMachine;
    const QString m_unitFolder;
};

/// Used within a service that systemd has started.
class SystemdHost : public ServiceHost {
public:
    bool report(const ServiceStatus& status) override;
};
