/*
 * Requests, looks after and ends one outgoing association at a time. RequestAssociation opens a
 * network, fills in the parameters and sends the request; CloseAssociation or AbortAssociation
 * ends what it has set up. A non-null m_association marks an open association, and the lookups of
 * presentation contexts find nothing without it. Cleanup goes through dropAll, which can be called
 * in any state.
 */
#include "ServerLib/DcmBaseSCU.h"

#include <dcmtk/dcmnet/diutil.h>
#include <dcmtk/dcmtls/tlslayer.h>

#include <QString>
#include <QSysInfo>

#include "ServerLib/Loggers.h"
#include "ServerLib/MessageTexts.h"

DcmBaseSCU::DcmBaseSCU(const std::string& logTag) : m_logTag(logTag) {}

// Frees the association without sending a release or an abort. For an orderly end, call
// CloseAssociation first.
DcmBaseSCU::~DcmBaseSCU() {
    dropAll();
}

void DcmBaseSCU::SetDULNetworkParameter(uint32_t acseTimeout, uint32_t maxPDU) {
    m_acseTimeout = acseTimeout;
    if (maxPDU >= 4096 && maxPDU <= 131072)
        m_maxPDU = maxPDU;
    else
        SCU_LOG(WARN, m_logTag, "Cannot set maxPDU to " << maxPDU << " (not in range between 4096-131072)");
}

OFCondition DcmBaseSCU::RequestAssociation(const std::string& callingAETitle,
                                           const std::string& calledAETitle, const std::string& host,
                                           uint16_t port) {
    // This check comes before dropAll, so a call with an empty argument leaves an existing
    // association untouched.
    if (callingAETitle.empty() || calledAETitle.empty() || host.empty()) return ASC_NULLKEY;
    dropAll();
    OFCondition result = openNetwork();
    if (result.bad()) return result;

    T_ASC_Parameters* parameters = nullptr;
    result = ASC_createAssociationParameters(&parameters, long(m_maxPDU));
    if (result.bad()) {
        SCU_LOG(ERROR, m_logTag, "Can't create association parameter (" << result.text() << ")");
    } else {
        // The toolkit takes host and port as one string: "archive" and 104 become "archive:104".
        const std::string peerAddress = host + ":" + std::to_string(port);
        result = prepareParameters(parameters, callingAETitle, calledAETitle, peerAddress);
        // The parameters belong to this method until request is called, which then passes them on
        // or frees them. Only a failed preparation has to free them here.
        if (result.good())
            result = request(parameters, calledAETitle, peerAddress);
        else
            ASC_destroyAssociationParameters(&parameters);
    }
    // Without an association the network is of no use. After a failure inside request it may be
    // gone already, and the second dropAll then does nothing.
    if (!m_association) dropAll();
    return result;
}

// A requestor does not listen, hence port 0. The plain layer is set first, and setUpTls replaces
// it when TLS is enabled and its configuration succeeds.
OFCondition DcmBaseSCU::openNetwork() {
    const OFCondition result = ASC_initializeNetwork(NET_REQUESTOR, 0, int(m_acseTimeout), &m_network);
    if (result.bad()) {
        SCU_LOG(ERROR, m_logTag, "Cannot initialize default network (" << result.text() << ")");
        return result;
    }
    ASC_setTransportLayer(m_network, &m_plainLayer, 0);
    if (IsTLSEnabled()) setUpTls();
    return result;
}

void DcmBaseSCU::setUpTls() {
    const TlsSettings settings = GetTLSSettings();
    m_tlsLayer =
        std::make_unique<DcmTLSTransportLayer>(NET_REQUESTOR, settings.randomSeedInputFile.c_str(), OFTrue);
    if (ConfigureTlsLayer(*m_tlsLayer, settings, getScuLogger(), "<" + m_logTag + "> ").bad()) return;
    // The 0 keeps ownership in m_tlsLayer. The network holds a bare pointer to the layer, so the
    // layer has to outlive it.
    const OFCondition result = ASC_setTransportLayer(m_network, m_tlsLayer.get(), 0);
    if (result.good())
        SCU_LOG(DEBUG, m_logTag, "TLS: Secure transport layer initialized");
    else
        SCU_LOG(WARN, m_logTag, "TLS: Failed to set secure transport layer (" << result.text() << ")");
}

// Stops at the first step that fails and logs it. The parameters are not freed here, even on
// failure; that is left to the caller.
OFCondition DcmBaseSCU::prepareParameters(T_ASC_Parameters* parameters, const std::string& callingAETitle,
                                          const std::string& calledAETitle, const std::string& peerAddress) {
    // The last title is that of the responding side, which a request leaves empty.
    OFCondition result = ASC_setAPTitles(parameters, callingAETitle.c_str(), calledAETitle.c_str(), "");
    if (result.bad()) {
        SCU_LOG(ERROR, m_logTag, "Can't set application entity titles (" << result.text() << ")");
        return result;
    }
    result = ASC_setTransportLayerType(parameters, IsTLSEnabled());
    if (result.bad()) {
        SCU_LOG(ERROR, m_logTag, "Can't set transport layer type (" << result.text() << ")");
        return result;
    }
    const std::string localHost = QSysInfo::machineHostName().toStdString();
    result = ASC_setPresentationAddresses(parameters, localHost.c_str(), peerAddress.c_str());
    if (result.bad()) {
        SCU_LOG(ERROR, m_logTag, "Can not set presentation addresses (" << result.text() << ")");
        return result;
    }
    result = AddPresentationContexts(parameters);
    if (result.bad()) SCU_LOG(ERROR, m_logTag, "Can not set presentation contexts (" << result.text() << ")");
    return result;
}

OFCondition DcmBaseSCU::request(T_ASC_Parameters* parameters, const std::string& calledAETitle,
                                const std::string& peerAddress) {
    const std::string peer = calledAETitle + "@" + peerAddress;
    SCU_LOG(INFO, m_logTag, "Requesting Association to " << peer);
    SCU_LOG(DEBUG, m_logTag, "Association Request:\n" << messageText(parameters, ASC_ASSOC_RQ));
    const OFCondition result = ASC_requestAssociation(m_network, parameters, &m_association);
    if (result.bad()) {
        if (result == DUL_ASSOCIATIONREJECTED) {
            // The reasons are read and logged before the cleanup below, which frees the parameters
            // that hold them.
            T_ASC_RejectParameters rejection;
            ASC_getRejectParameters(parameters, &rejection);
            // A transient rejection means that the same request may succeed later, while a
            // permanent one gives false.
            m_isRejectedForNow = rejection.result == ASC_RESULT_REJECTEDTRANSIENT;
            SCU_LOG(WARN, m_logTag, "Association request rejected by " << calledAETitle);
            SCU_LOG(DEBUG, m_logTag,
                    "Association Rejection Response:\n"
                        << messageText(parameters, ASC_ASSOC_RJ));
        } else {
            SCU_LOG(ERROR, m_logTag,
                    "Association request to " << peer << " failed (" << result.text() << ")");
        }
        // Once an association object exists, it owns the parameters and dropAll frees both.
        // Destroying them here as well would free them twice, so that is done only when no object
        // was created.
        if (m_association)
            dropAll();
        else
            ASC_destroyAssociationParameters(&parameters);
        return result;
    }
    // The peer has accepted the association but none of its contexts, so nothing could be sent
    // over it. It is released properly and dropped. The result stays good, so that alone does not
    // tell a caller that an association is open.
    if (ASC_countAcceptedPresentationContexts(parameters) == 0) {
        SCU_LOG(WARN, m_logTag, "No accepted presentation contexts found");
        SCU_LOG(INFO, m_logTag, "Release association");
        ASC_releaseAssociation(m_association);
        dropAll();
        return result;
    }
    SCU_LOG(INFO, m_logTag,
            "Association accepted by " << calledAETitle << " (max send PDV: " << m_association->sendPDVLength
                                       << ")");
    SCU_LOG(DEBUG, m_logTag, "Association Acknowledged:\n" << messageText(parameters, ASC_ASSOC_AC));
    return result;
}

// Takes the result of the last exchange, which decides how the association is ended. An error from
// ending it comes before one from freeing it, and without an association the call does nothing and
// succeeds.
OFCondition DcmBaseSCU::CloseAssociation(const OFCondition& lastExchange) {
    if (!m_association) return EC_Normal;
    const OFCondition result = endExchange(lastExchange, m_association->params->DULparams.calledAPTitle);
    const OFCondition dropped = dropAll();
    return result.bad() ? result : dropped;
}

// Sends a release after a good exchange and an abort when the peer has asked for release. The
// other cases send nothing and are only logged. The result tells how the ending went, not the
// exchange: after an abort by the peer it is EC_Normal.
OFCondition DcmBaseSCU::endExchange(const OFCondition& lastExchange, const std::string& peer) {
    OFCondition result = EC_Normal;
    if (lastExchange.good()) {
        SCU_LOG(INFO, m_logTag, "Release association from " << peer);
        result = ASC_releaseAssociation(m_association);
        if (result.bad())
            SCU_LOG(ERROR, m_logTag,
                    "Releasing the association from " << peer << " failed (" << result.text() << ")");
    } else if (lastExchange == DUL_PEERREQUESTEDRELEASE) {
        SCU_LOG(ERROR, m_logTag, "Peer requested release (aborting)");
        result = ASC_abortAssociation(m_association);
        if (result.bad())
            SCU_LOG(ERROR, m_logTag, "Aborting the association failed (" << result.text() << ")");
    } else if (lastExchange == DUL_PEERABORTEDASSOCIATION) {
        SCU_LOG(WARN, m_logTag, "Peer aborted association");
    } else if (lastExchange == DUL_ASSOCIATIONREJECTED) {
        SCU_LOG(WARN, m_logTag, "Peer rejected association");
    } else {
        SCU_LOG(WARN, m_logTag, "Association protocol error (" << lastExchange.text() << ")");
    }
    return result;
}

// The result of the abort is ignored, since everything is freed whether or not the peer can still
// be told.
void DcmBaseSCU::AbortAssociation() {
    if (!m_association) return;
    ASC_abortAssociation(m_association);
    dropAll();
}

// Frees in order of dependence: the association, then its network, then the TLS layer the network
// points to. The pointers are cleared even after an error, so a repeated call does nothing, and
// the first error is returned.
OFCondition DcmBaseSCU::dropAll() {
    OFCondition result = EC_Normal;
    if (m_association) {
        result = ASC_destroyAssociation(&m_association);
        if (result.bad()) SCU_LOG(WARN, m_logTag, "Destroying association failed (" << result.text() << ")");
        m_association = nullptr;
    }
    if (m_network) {
        const OFCondition dropped = ASC_dropNetwork(&m_network);
        if (result.good()) result = dropped;
        m_network = nullptr;
    }
    m_tlsLayer.reset();
    return result;
}

void DcmBaseSCU::FindPresentationContext(T_ASC_PresentationContextID id, std::string& abstractSyntax,
                                         std::string& transferSyntax) const {
    // Both outputs are cleared first, so empty strings tell the caller that no accepted context
    // has this ID.
    abstractSyntax.clear();
    transferSyntax.clear();
    T_ASC_PresentationContext context;
    if (!m_association || ASC_findAcceptedPresentationContext(m_association->params, id, &context).bad())
        return;
    abstractSyntax = context.abstractSyntax;
    transferSyntax = context.acceptedTransferSyntax;
}

// Returns the first accepted context in list order; an empty transferSyntaxUID matches whichever
// syntax was accepted. If contexts 1, 3 and 5 offer the class and the peer refused 1, the result
// is 3. Valid IDs are odd numbers from 1, so 0 can stand for no match.
T_ASC_PresentationContextID DcmBaseSCU::FindPresentationContextID(
    const std::string& sopClassUID, const std::string& transferSyntaxUID) const {
    if (!m_association || sopClassUID.empty()) return 0;
    const int count = ASC_countPresentationContexts(m_association->params);
    for (int i = 0; i < count; ++i) {
        T_ASC_PresentationContext context;
        if (ASC_getPresentationContext(m_association->params, i, &context).bad()) continue;
        // Acceptance is tested first, since a refused context has no accepted transfer syntax to
        // compare.
        if (context.resultReason == ASC_P_ACCEPTANCE && sopClassUID == context.abstractSyntax &&
            (transferSyntaxUID.empty() || transferSyntaxUID == context.acceptedTransferSyntax))
            return context.presentationContextID;
    }
    return 0;
}
