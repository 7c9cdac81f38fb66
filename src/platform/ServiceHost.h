#pragma once

#include <memory>

#include "platform/ServiceStatus.h"

/// The service's own side: a program that a service manager has started tells it how it is getting on.
class ServiceHost {
public:
    /// The environment variable by which a manager tells a program that it is started as a service, and as
    /// which.
    static constexpr char marker[] = "TESSARO_SERVICE";

    /// Null when the program was not started by a service manager. Can succeed once in a process.
    static std::unique_ptr<ServiceHost> attach();

    virtual ~ServiceHost() = default;
    /// False when the report did not reach the manager.
    virtual bool report(const ServiceStatus& status) = 0;
};
