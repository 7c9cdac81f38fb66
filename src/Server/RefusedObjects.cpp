#include "Server/RefusedObjects.h"

#include "serveradmin/model/ServerNotices.h"

void RefusedObjects::Add(uint32_t associationId, const std::string& sender, const std::string& reason) {
    const std::lock_guard lock(m_mutex);
    Refused& refused = m_associations[associationId];
    refused = {sender, reason, refused.count + 1};
    if (refused.count == 1) tell(refused);
}

void RefusedObjects::AssociationEnded(uint32_t associationId) {
    const std::lock_guard lock(m_mutex);
    const auto refused = m_associations.find(associationId);
    if (refused == m_associations.end()) return;
    if (refused->second.count > 1) tell(refused->second);
    m_associations.erase(refused);
}

void RefusedObjects::tell(const Refused& refused) {
    ServerNotice::Tell(ServerNotice::objectsRefused,
                       {QString::fromStdString(refused.sender), QString::number(refused.count),
                        QString::fromStdString(refused.reason)});
}
