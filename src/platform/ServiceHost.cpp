#include "platform/ServiceHost.h"

#include "platform/OwnSupervisor.h"
#include "platform/SystemdServices.h"

std::unique_ptr<ServiceHost> ServiceHost::attach() {
    const QString name = qEnvironmentVariable(marker);
    // Programs that this one starts must not take themselves for the service.
    qunsetenv(marker);
    if (name.isEmpty()) return nullptr;
    if (qEnvironmentVariableIsSet("NOTIFY_SOCKET")) return std::make_unique<SystemdHost>();
    return SupervisedHost::make(name);
}
