#pragma once

#include <memory>

#include "platform/ServiceStatus.h"

/// Used within a service: reports its state to the service manager that has started it.
class ServiceHost {
public:
    /// The environment variable in which a manager gives a program its name as a service.
    static constexpr char marker[] = "TESSARO_SERVICE";

    /// Null when the program was not started by a service manager. Can succeed once in a process.
    static std::unique_ptr<ServiceHost> attach();

    virtual ~ServiceHost() = default;
    /// False when the report did not reach the manager.
    virtual bool report(const ServiceStatus& status) = 0;
};
