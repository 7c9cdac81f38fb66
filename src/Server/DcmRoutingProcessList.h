#pragma once

#include <QDir>
#include <list>
#include <memory>
#include <mutex>

#include "Server/DcmRoutingProcess.h"
#include "ServerLib/DcmThreadList.h"
#include "platform/WakeEvent.h"

/// The routing processes of all associations, and the threads in which they send. Associations announce
/// themselves from their own threads; ProcessList and End belong to one thread, the routing thread.
class DcmRoutingProcessList {
public:
    /// Call once, before everything else. Goes on with what a former server has not sent. Files without a
    /// rule are reported and deleted.
    void Init(const DcmConfiguration& configuration);

    /// Makes a process for each of these rules.
    void RegisterAssociation(uint32_t id, const DcmRoutingList& matches);
    /// False when the association has no process that takes files.
    bool AssociationIsRegistered(uint32_t id) const;
    /// See DcmAutoRouting::AddFile.
    bool AddFile(uint32_t id, const std::shared_ptr<const std::string>& link, bool isLaterVersion);
    /// Lets the association's processes send. True when one of them has something to send.
    bool AssociationFinished(uint32_t id);

    /// Starts the processes that are due, up to the allowed number, and removes finished ones.
    void ProcessList();
    /// Ends the running processes. What is left is sent by the next server.
    void End();

    /// The event that ends running attempts. Set it before End.
    WakeEvent& StopRequest() { return m_stop; }

private:
    using Processes = std::list<std::shared_ptr<DcmRoutingProcess>>;

    void takeOver(const std::vector<DcmRoutingRule>& rules);
    std::shared_ptr<DcmRoutingProcess> makeProcess(const QString& folder, uint32_t associationId,
                                                   unsigned number, const DcmRoutingRule& rule);
    Processes processes(uint32_t associationId) const;
    bool startProcess(const std::shared_ptr<DcmRoutingProcess>& process);
    void CleanUpProcessList();

    /// These settings do not change after Init.
    DcmStoreSCU::Settings m_settings;
    DcmRoutingList m_limits;
    std::string m_ownAETitle;
    QDir m_folder;  ///< has a folder for each process
    unsigned m_maxAssociations = 1;

    WakeEvent m_stop;
    KnownNodes m_nodes;
    mutable std::mutex m_mutex;
    Processes m_processes;  ///< guarded by m_mutex, which is held for moments only
    DcmThreadList m_threads;
};
