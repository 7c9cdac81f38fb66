#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <thread>

#include "Server/DcmRoutingProcessList.h"

/// Forwards what the storage server receives to further DICOM nodes, by the rules of the configuration. The
/// first GetInstance makes the one object of the process. Associations announce themselves and their files
/// from their own threads. All other calls come from the server's thread.
///
/// An association and a rule that applies to it make one DcmRoutingProcess: it collects the files until the
/// association ends, then a DcmStoreSCU sends them in a thread of its own, as often as the settings allow.
/// What is still to be sent is in the folder ".forwarding" of the image box, so that the next server goes on.
class DcmAutoRouting {
public:
    ~DcmAutoRouting();

    static DcmAutoRouting* GetInstance();
    /// Deletes the object. Call Stop first.
    static void ReleaseInstance();

    /// Takes over the settings and rules, and opens the routing log.
    bool Init(const DcmConfiguration& configuration, const std::string& productName,
              const std::string& productVersion, const std::string& fileVersion);
    bool Start();
    /// Returns when nothing is being sent any more, which takes some seconds with silent peers.
    bool Stop();
    bool IsEnabled() const { return m_enabled; }

    /// Call before the first command of an association that can store something.
    bool RegisterAssociation(uint32_t id, const std::string& callingAETitle);
    /// Whether the objects of an association are sent on.
    bool Forwards(uint32_t id) const { return m_enabled && m_processes.AssociationIsRegistered(id); }
    /// Call after each stored object, with the RoutedFile::Link of the received file. A later version takes
    /// the place of the one that still waits for a node. False when no node gets the file.
    bool AddFile(uint32_t id, const std::shared_ptr<const std::string>& link, bool isLaterVersion);
    /// Call when the association has ended, so that its files are sent.
    bool AssociationFinished(uint32_t id);

private:
    void Run();

    bool m_enabled = false;
    DcmRoutingList m_rules;
    DcmRoutingProcessList m_processes;
    std::thread m_thread;
};
