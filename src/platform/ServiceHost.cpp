#include "platform/ServiceHost.h"

#include "platform/OwnSupervisor.h"
#include "platform/SystemdServices.h"

std::unique_ptr<ServiceHost> ServiceHost::attach() {
    const QString name = qEnvironmentVariable(marker);
    // What this program starts is no service.
    qunsetenv(marker);
    if (name.isEmpty()) return nullptr;
    if (qEnvironmentVariableIsSet("NOTIFY_SOCKET")) return std::make_unique<SystemdHost>();
    return SupervisedHost::make(name);
}
