#pragma once

#include "platform/ServiceHost.h"
#include "platform/ServiceManager.h"

/// Runs services without systemd. Each has three files in the run folder: its description (.service), its
/// last report (.status), and one that it keeps locked while it lives (.alive), so that a crashed service
/// counts as stopped.
class OwnSupervisor : public ServiceManager::Backend {
public:
    using Error = ServiceManager::Error;

    Error create(const ServiceDescription& service) override;
    Error remove(const QString& name) override;
    Error query(const QString& name, ServiceStatus& status) override;
    Error start(const QString& name) override;
    Error requestStop(const QString& name) override;
};

/// Used within a service that OwnSupervisor has started.
class SupervisedHost : public ServiceHost {
public:
    /// Null when the service runs already.
    static std::unique_ptr<SupervisedHost> make(const QString& name);
    ~SupervisedHost() override;

    bool report(const ServiceStatus& status) override;

private:
    SupervisedHost(const QString& name, int lock) : m_name(name), m_lock(lock) {}

    const QString m_name;
    const int m_lock;
};
