#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/assoc.h>

#include <cstdint>
#include <memory>
#include <string>

#include "ServerLib/TlsSettings.h"
#include "codec/GuardedTransport.h"

/// Opens an association to a node, over which a derived class sends. One object can open several, one after
/// the other, and belongs to one thread at a time. All messages begin with "<tag> ".
class DcmBaseSCU {
public:
    explicit DcmBaseSCU(const std::string& logTag);
    /// An association that is still open is closed without a release.
    virtual ~DcmBaseSCU();
    DcmBaseSCU(const DcmBaseSCU&) = delete;
    DcmBaseSCU& operator=(const DcmBaseSCU&) = delete;

    /// Sets the time-out for negotiation and release, in seconds, and the maximum PDU. A maximum PDU outside
    /// 4096 to 131072 is refused with a warning.
    void SetDULNetworkParameter(uint32_t acseTimeout, uint32_t maxPDU);

    /// Opens an association. The result is good also when the peer accepted no presentation context: then no
    /// association is left, and the functions below find nothing. After a failure nothing stays open.
    OFCondition RequestAssociation(const std::string& callingAETitle, const std::string& calledAETitle,
                                   const std::string& host, uint16_t port);

    /// Ends the association, with a release if the last exchange was good. Does nothing without an
    /// association.
    OFCondition CloseAssociation(const OFCondition& lastExchange);

    /// Aborts the association at once, for an exchange that was given up in the middle.
    void AbortAssociation();

    /// The context's syntaxes, both empty when it was not accepted.
    void FindPresentationContext(T_ASC_PresentationContextID id, std::string& abstractSyntax,
                                 std::string& transferSyntax) const;
    /// The first accepted context for this class, in this transfer syntax unless it is empty. 0 when there is
    /// none.
    T_ASC_PresentationContextID FindPresentationContextID(const std::string& sopClassUID,
                                                          const std::string& transferSyntaxUID) const;

protected:
    /// Proposes the contexts for the next association.
    virtual OFCondition AddPresentationContexts(T_ASC_Parameters* parameters) = 0;
    virtual bool IsTLSEnabled() const { return false; }
    virtual TlsSettings GetTLSSettings() const { return {}; }

    /// The open association, null when there is none.
    T_ASC_Association* Association() const { return m_association; }
    const std::string& LogTag() const { return m_logTag; }
    /// Whether the peer rejected the last request for the moment only, as when all its places are taken.
    bool IsRejectedForNow() const { return m_isRejectedForNow; }

private:
    OFCondition openNetwork();
    void setUpTls();
    OFCondition prepareParameters(T_ASC_Parameters* parameters, const std::string& callingAETitle,
                                  const std::string& calledAETitle, const std::string& peerAddress);
    OFCondition request(T_ASC_Parameters* parameters, const std::string& calledAETitle,
                        const std::string& peerAddress);
    OFCondition endExchange(const OFCondition& lastExchange, const std::string& peer);
    OFCondition dropAll();

    const std::string m_logTag;
    uint32_t m_acseTimeout = 30;
    uint32_t m_maxPDU = 16384;
    GuardedTransportLayer m_plainLayer;
    T_ASC_Network* m_network = nullptr;
    T_ASC_Association* m_association = nullptr;
    bool m_isRejectedForNow = false;
    std::unique_ptr<DcmTLSTransportLayer> m_tlsLayer;
};
