#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/assoc.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "ServerLib/DcmThreadList.h"
#include "ServerLib/OpenAssociations.h"
#include "ServerLib/TlsSettings.h"
#include "codec/GuardedTransport.h"

namespace Dicom {

/// Why an association request is refused.
enum RefuseReasonType {
    RefuseMaxAssociations,
    RefuseThreadFailure,
    RefuseBadApplicationContext,
    RefuseBadCallingAETitle,
    RefuseBadCalledAETitle,
    RefuseServiceUnavailable,
    RefuseNoImplementationClassUID,
    RefuseNoPresentationContext,
    RefuseProtocolViolation
};

}  // namespace Dicom

/// True when something answers on this port of the own computer.
bool IsPortInUse(uint16_t port);

/// A DICOM listener: accepts associations on its port and serves each with a thread of its own, until it is
/// asked to stop. A derived class says what is accepted and what the commands do. There is one listener at a
/// time in a process, and each object runs once.
///
/// Start and all virtual operations but one belong to the thread that calls Start; ReceiveAndHandleCommands
/// runs on the association's thread, several at once. The object outlives these threads: Start returns only
/// when they ended.
class DcmBaseSCP {
public:
    DcmBaseSCP();
    virtual ~DcmBaseSCP();
    DcmBaseSCP(const DcmBaseSCP&) = delete;
    DcmBaseSCP& operator=(const DcmBaseSCP&) = delete;

    /// Listens until a stop is requested. False when the start or the shutdown has failed; the log tells why.
    bool Start();

    /// Asks the listener to stop and waits up to `milliseconds` for it. True when it has stopped. From any
    /// thread.
    static bool RequestStop(uint32_t milliseconds);
    static bool IsStopRequested();
    /// True from the moment when the port is open. From any thread.
    bool IsListening() const { return m_isListening; }

    bool IsInsecureNetworkEnabled() const { return m_insecureEnabled; }
    uint16_t GetPort() const { return m_port; }
    bool IsSecureNetworkEnabled() const { return m_secureEnabled; }
    uint16_t GetSecurePort() const { return m_securePort; }
    const std::string& GetAETitle() const { return m_aetitle; }
    uint32_t GetACSETimeout() const { return m_acseTimeout; }
    uint32_t GetMaxPDU() const { return m_maxPDU; }
    bool IsImplementationClassUIDRequired() const { return m_implementationClassUIDRequired; }
    bool IsMultiThreaded() const { return m_multiThreaded; }
    uint32_t GetMaxAssociations() const { return m_maxAssociations; }
    uint32_t GetMaxAssociationsPerEntity() const { return m_maxAssociationsPerEntity; }

    /// Call before Start. Invalid values are ignored, with a warning in the log.
    void SetGeneralNetworkParameter(const std::string& aetitle, bool insecureEnabled, uint16_t port,
                                    bool secureEnabled, uint16_t securePort);
    void SetDULNetworkParameter(uint32_t acseTimeout, uint32_t maxPDU, bool implementationClassUIDRequired,
                                bool multiThreaded, uint32_t maxAssociations,
                                uint32_t maxAssociationsPerEntity);

protected:
    /// Called before the port is opened. A bad result ends Start.
    virtual OFCondition Init() = 0;
    /// Called when the port is open, before the first association is accepted.
    virtual void OnListening() {}
    /// Called when the port cannot be opened.
    virtual void OnPortRefused(const std::string& /*reason*/) {}
    /// Called at the end of Start, when no association is left; also after a failed Init.
    virtual OFCondition Clean() = 0;
    /// Accepts the presentation contexts of a request.
    virtual OFCondition NegotiateAssociation(uint32_t id, T_ASC_Association* association) = 0;
    /// Serves an association until it ends, and returns how it ended. Must hold a Command object for each
    /// command, and begin no new one once a stop is requested.
    virtual OFCondition ReceiveAndHandleCommands(uint32_t id, T_ASC_Association* association) = 0;
    virtual std::string GetRespondingAETitle(uint32_t id, T_ASC_Association* association) = 0;
    virtual bool VerifyCallingAETitle(const std::string& aetitle) = 0;
    virtual bool VerifyCalledAETitle(const std::string& aetitle) = 0;
    virtual bool VerifyServiceAvailability(T_ASC_Parameters* parameters) = 0;
    virtual bool CheckDULParams(uint32_t id, const DUL_ASSOCIATESERVICEPARAMETERS& parameters) const;
    /// The settings of the secure port. Called only when this port is enabled.
    virtual TlsSettings GetTLSSettings() const { return {}; }

    /// Exists while a command is worked on, so that a stop gives the command time to finish.
    class Command {
    public:
        Command(DcmBaseSCP& server, uint32_t id) : m_associations(server.m_openAssociations), m_id(id) {
            m_associations.SetBusy(m_id, true);
        }
        ~Command() { m_associations.SetBusy(m_id, false); }
        Command(const Command&) = delete;
        Command& operator=(const Command&) = delete;

    private:
        OpenAssociations& m_associations;
        const uint32_t m_id;
    };

private:
    /// How long the peer may take to close its connection at the end. Until then the association counts
    /// against the limit of open ones.
    static constexpr int closingSeconds = 5;

    OFCondition openNetworks();
    OFCondition openSecureNetwork();
    void acceptUntilStopped();
    void endAssociations();
    OFCondition dropNetworks();

    void AcceptAssociation(T_ASC_Network* network, int socket, bool secure);
    std::optional<Dicom::RefuseReasonType> verify(uint32_t id, T_ASC_Association* association);
    bool limitReached(uint32_t id, const std::string& callingAETitle);
    void serve(uint32_t id, T_ASC_Association* association, int socket);
    void RejectAssociation(uint32_t id, T_ASC_Association*& association, Dicom::RefuseReasonType reason);
    OFCondition serveCommands(uint32_t id, T_ASC_Association* association);
    void HandleAssociation(uint32_t id, T_ASC_Association* association);
    void UpdateTLSSeed();

    bool m_insecureEnabled = true;
    uint16_t m_port = 104;
    bool m_secureEnabled = false;
    uint16_t m_securePort = 2762;
    std::string m_aetitle = "DCMBASESCP";
    uint32_t m_acseTimeout = 30;
    uint32_t m_maxPDU = 16384;
    bool m_implementationClassUIDRequired = true;
    bool m_multiThreaded = true;
    uint32_t m_maxAssociations = 10;
    uint32_t m_maxAssociationsPerEntity = 10;

    std::atomic<bool> m_isListening = false;
    GuardedTransportLayer m_plainLayer;
    T_ASC_Network* m_network = nullptr;
    T_ASC_Network* m_secureNetwork = nullptr;
    std::unique_ptr<DcmTLSTransportLayer> m_tlsLayer;
    uint32_t m_associationCounter = 0;
    OpenAssociations m_openAssociations;
    DcmThreadList m_threads;  ///< the last member, since its threads use all others
};
