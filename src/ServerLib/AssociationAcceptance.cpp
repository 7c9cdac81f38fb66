/*
 * Takes a connected socket through the DICOM association handshake and then serves the peer on a
 * thread of its own. A request is received, verified, negotiated and acknowledged in this order,
 * and a failure on the way ends it there. Until the thread starts, the accepting side must drop
 * and destroy the association; afterwards the thread does. The open associations and the named
 * threads are shared between both sides and are what the limits are counted from.
 */
#include <dcmtk/dcmdata/dcerror.h>
#include <dcmtk/dcmnet/diutil.h>

#include <cerrno>
#include <exception>
#include <system_error>

#include "ServerLib/DcmBaseSCP.h"
#include "ServerLib/Loggers.h"
#include "ServerLib/MessageTexts.h"
#include "platform/Sockets.h"

namespace {

// Translates a reason into the result, source and reason code of the rejection message.
// RefuseMaxAssociations, for example, becomes a transient rejection with "local limit exceeded",
// which tells the peer that a later attempt may succeed.
T_ASC_RejectParameters rejectParameters(Dicom::RefuseReasonType reason) {
    using namespace Dicom;
    constexpr auto permanent = ASC_RESULT_REJECTEDPERMANENT;
    constexpr auto transient = ASC_RESULT_REJECTEDTRANSIENT;
    constexpr auto user = ASC_SOURCE_SERVICEUSER;
    constexpr auto provider = ASC_SOURCE_SERVICEPROVIDER_PRESENTATION_RELATED;
    switch (reason) {
        case RefuseMaxAssociations:
            return {transient, provider, ASC_REASON_SP_PRES_LOCALLIMITEXCEEDED};
        case RefuseThreadFailure:
            return {permanent, provider, ASC_REASON_SP_PRES_TEMPORARYCONGESTION};
        case RefuseBadApplicationContext:
            return {transient, user, ASC_REASON_SU_APPCONTEXTNAMENOTSUPPORTED};
        case RefuseBadCallingAETitle:
            return {permanent, user, ASC_REASON_SU_CALLINGAETITLENOTRECOGNIZED};
        case RefuseBadCalledAETitle:
            return {permanent, user, ASC_REASON_SU_CALLEDAETITLENOTRECOGNIZED};
        // These reasons have no code of their own here and go out as "no reason given". They are
        // listed instead of a default, so that a compiler can warn about a reason added later.
        case RefuseServiceUnavailable:
        case RefuseNoImplementationClassUID:
        case RefuseNoPresentationContext:
        case RefuseProtocolViolation:
            break;
    }
    return {permanent, user, ASC_REASON_SU_NOREASON};
}

}  // namespace

void DcmBaseSCP::AcceptAssociation(T_ASC_Network* network, int socket, bool secure) {
    // The number is used up by failed requests, too, so that their log entries can be told apart.
    const uint32_t id = ++m_associationCounter;
    T_ASC_Association* association = nullptr;
    // Makes the toolkit take this connected socket instead of accepting a connection itself.
    dcmExternalSocketHandle.set(socket);
    OFCondition result =
        ASC_receiveAssociation(network, &association, long(GetMaxPDU()), nullptr, nullptr, secure);
    // Reset on success and failure alike, or the next request would be read from this socket
    // again.
    dcmExternalSocketHandle.set(-1);
    if (result.bad()) {
        SCP_LOG(ERROR, id, "Receiving association request failed (" << result.text() << ")");
        // The toolkit closes the socket itself once it has a connection for it.
        if (!association || !association->DULassociation) Sockets::close(socket);
        ASC_dropSCPAssociation(association, 0);
        ASC_destroyAssociation(&association);
        return;
    }
    SCP_LOG(DEBUG, id, "Incoming Association Request:\n" << messageText(association->params, ASC_ASSOC_RQ));
    // The null arguments leave the calling and called titles as the peer sent them. Only the
    // responding title is set.
    ASC_setAPTitles(association->params, nullptr, nullptr, GetRespondingAETitle(id, association).c_str());

    // RejectAssociation also drops and destroys the association, so nothing is left to clean up
    // here.
    if (const auto reason = verify(id, association)) return RejectAssociation(id, association, *reason);

    SCP_LOG(TRACE, id, "Negotiate association request");
    result = NegotiateAssociation(id, association);
    if (result.bad()) {
        SCP_LOG(ERROR, id, "Negotiation failed (" << result.text() << ")");
        ASC_dropSCPAssociation(association, 0);
        ASC_destroyAssociation(&association);
        return;
    }
    // Negotiation can succeed without a single accepted context. The peer could then send nothing,
    // so it is rejected while that is still possible, before the acknowledgement.
    if (ASC_countAcceptedPresentationContexts(association->params) == 0) {
        SCP_LOG(ERROR, id, "Reject association (no accepted presentation context)");
        return RejectAssociation(id, association, Dicom::RefuseNoPresentationContext);
    }
    if (ASC_acknowledgeAssociation(association).bad()) {
        ASC_dropSCPAssociation(association, 0);
        ASC_destroyAssociation(&association);
        return;
    }
    SCP_LOG(INFO, id, "Association Acknowledged (Max Send PDV: " << association->sendPDVLength << ")");
    SCP_LOG(DEBUG, id,
            "Association Acknowledge Response:\n"
                << messageText(association->params, ASC_ASSOC_AC));
    // The association must not be touched after this call: the new thread may have destroyed it
    // already, or serve has done so because no thread could be started.
    serve(id, association, socket);
}

// Returns the reason of the first check that fails, or nothing when the request may go on to
// negotiation. The numbers in the log follow the order of the checks. Steps 3 and 4 are logged by
// limitReached, so they are absent when the server is not multi-threaded.
std::optional<Dicom::RefuseReasonType> DcmBaseSCP::verify(uint32_t id, T_ASC_Association* association) {
    T_ASC_Parameters* parameters = association->params;
    const DUL_ASSOCIATESERVICEPARAMETERS& dul = parameters->DULparams;
    // Logs the text and passes the reason through, so that a check can refuse in one statement.
    auto refuse = [id](const char* text, Dicom::RefuseReasonType reason) {
        SCP_LOG(ERROR, id, "Reject association (" << text << ")");
        return reason;
    };

    SCP_LOG(TRACE, id, "Verify association request");
    SCP_LOG(TRACE, id, "(1) Verify application context");
    char context[512] = "";
    if (ASC_getApplicationContextName(parameters, context, sizeof(context)).bad() ||
        std::string(context) != UID_StandardApplicationContext)
        return refuse("bad application context", Dicom::RefuseBadApplicationContext);

    SCP_LOG(TRACE, id, "(2) Verify implementation class UID");
    if (IsImplementationClassUIDRequired() && parameters->theirImplementationClassUID[0] == '\0')
        return refuse("unknown implementation class UID", Dicom::RefuseNoImplementationClassUID);

    // Returns without the helper, since limitReached has logged the cause itself.
    if (IsMultiThreaded() && limitReached(id, dul.callingAPTitle)) return Dicom::RefuseMaxAssociations;

    SCP_LOG(TRACE, id, "(5) Verify DICOM Upper Layer parameter (DUL parameter)");
    if (!CheckDULParams(id, dul)) return refuse("protocol violation", Dicom::RefuseProtocolViolation);

    SCP_LOG(TRACE, id, "(6) Verify calling AE title");
    if (!VerifyCallingAETitle(dul.callingAPTitle))
        return refuse("bad AE sender", Dicom::RefuseBadCallingAETitle);

    SCP_LOG(TRACE, id, "(7) Verify called AE title");
    if (!VerifyCalledAETitle(dul.calledAPTitle))
        return refuse("bad AE receiver", Dicom::RefuseBadCalledAETitle);

    SCP_LOG(TRACE, id, "(8) Verify service is available (e.g. internal access control)");
    if (!VerifyServiceAvailability(parameters))
        return refuse("bad AE service", Dicom::RefuseServiceUnavailable);
    return {};
}

// Checks the limit for the whole server first, then the one for the calling title. The two counts
// have different sources: the open associations, and the threads that serve started under that
// title.
bool DcmBaseSCP::limitReached(uint32_t id, const std::string& callingAETitle) {
    // Threads that have ended are cleared away before the threads are counted by name below.
    m_threads.RemoveFinished();
    SCP_LOG(TRACE, id, "(3) Verify maximum association allowed (only in multi threaded mode)");
    unsigned count = m_openAssociations.Count();
    SCP_LOG(TRACE, id,
            "Open associations: " << count << " (max associations allowed: " << GetMaxAssociations() << ")");
    // The request being checked is not in the count yet. With a maximum of 10, it is accepted
    // while 9 are open and refused at 10.
    if (count >= GetMaxAssociations()) {
        SCP_LOG(ERROR, id, "Reject association (maximum associations reached)");
        return true;
    }
    SCP_LOG(TRACE, id, "(4) Verify maximum association allowed per entity (only in multi threaded mode)");
    count = m_threads.CountByName(callingAETitle);
    SCP_LOG(TRACE, id,
            "Open associations for AE '" << callingAETitle << "': " << count << " (max associations allowed: "
                                         << GetMaxAssociationsPerEntity() << ")");
    if (count < GetMaxAssociationsPerEntity()) return false;
    SCP_LOG(ERROR, id, "Reject association (maximum associations per reached)");
    return true;
}

// DICOM allows at most 16 characters in an AE title: 16 pass, 17 are refused. Only the length is
// checked here; whether a title is accepted is decided later in verify.
bool DcmBaseSCP::CheckDULParams(uint32_t id, const DUL_ASSOCIATESERVICEPARAMETERS& parameters) const {
    if (std::string(parameters.callingAPTitle).size() > 16) {
        SCP_LOG(ERROR, id, "Calling AE title exceeds limit [16]");
        return false;
    }
    if (std::string(parameters.calledAPTitle).size() > 16) {
        SCP_LOG(ERROR, id, "Called AE title exceeds limit [16]");
        return false;
    }
    return true;
}

// Registers the association and starts its thread. The thread's name is the calling title, which
// limitReached counts by.
void DcmBaseSCP::serve(uint32_t id, T_ASC_Association* association, int socket) {
    // Must come before the thread starts. A short association could otherwise be removed by its
    // thread before it is added, and its entry would then stay and count against the limit.
    m_openAssociations.Add(id, socket);
    try {
        m_threads.Add([this, id, association] { HandleAssociation(id, association); },
                      association->params->DULparams.callingAPTitle);
    } catch (const std::system_error& error) {
        SCP_LOG(ERROR, id,
                "Failed spawning new association thread (error: "
                    << error.code().value() << " - " << GetErrnoText(error.code().value()) << ")");
        // No thread will run HandleAssociation, so its cleanup is done here. The peer already has
        // the acknowledgement, so the association can only be aborted, no longer rejected.
        m_openAssociations.Remove(id);
        ASC_abortAssociation(association);
        ASC_destroyAssociation(&association);
        return;
    }
    SCP_LOG(TRACE, id, "Thread spawned for new association");
}

// Sends the rejection and frees the association. The pointer is passed by reference, so the
// caller's copy is null afterwards.
void DcmBaseSCP::RejectAssociation(uint32_t id, T_ASC_Association*& association,
                                   Dicom::RefuseReasonType reason) {
    const T_ASC_RejectParameters parameters = rejectParameters(reason);
    OFCondition result = ASC_rejectAssociation(association, &parameters);
    if (result.good()) {
        SCP_LOG(INFO, id, "Association rejected");
        SCP_LOG(DEBUG, id,
                "Association Rejection Response:\n"
                    << messageText(association->params, ASC_ASSOC_RJ));
    } else {
        SCP_LOG(WARN, id, "Reject failed (" << result.text() << ")");
    }
    // Runs even when the rejection could not be sent, since connection and memory must be released
    // anyway. The 0 means not waiting for the peer to close its side, which would hold up the
    // accepting thread.
    result = ASC_dropSCPAssociation(association, 0);
    if (result.bad()) SCP_LOG(WARN, id, result.text());
    result = ASC_destroyAssociation(&association);
    if (result.bad()) SCP_LOG(WARN, id, result.text());
}

// Turns an exception into an error result, which HandleAssociation answers by aborting this one
// association. An exception that left the thread's function would end the whole process.
OFCondition DcmBaseSCP::serveCommands(uint32_t id, T_ASC_Association* association) {
    // An error with one peer must not end the service for all.
    try {
        return ReceiveAndHandleCommands(id, association);
    } catch (const std::exception& error) {
        SCP_LOG(ERROR, id, "Unexpected error: " << error.what());
        return EC_InternalError;
    }
}

// Runs on the association's own thread and owns the association until it is destroyed at the end.
// The result of the command loop decides how the connection is ended.
void DcmBaseSCP::HandleAssociation(uint32_t id, T_ASC_Association* association) {
    const OFCondition result = serveCommands(id, association);
    // Once the connection is closed, the system may give its socket number to a new one, so the
    // number is forgotten first. The entry itself stays until Remove.
    m_openAssociations.ForgetSocket(id);
    // Tested before the stop request, so a peer that asks for release gets its proper answer even
    // while the server stops.
    if (result == DUL_PEERREQUESTEDRELEASE) {
        SCP_LOG(INFO, id, "Peer requested release (releasing association)");
        ASC_acknowledgeRelease(association);
    } else if (IsStopRequested()) {
        SCP_LOG(INFO, id, "Server stops. Aborting association.");
        ASC_abortAssociation(association);
    } else if (result == DUL_PEERABORTEDASSOCIATION) {
        // No abort is sent, since the peer has ended the association itself.
        SCP_LOG(WARN, id, "Peer aborted association");
    } else {
        SCP_LOG(ERROR, id, "DIMSE Failure. Aborting association.");
        ASC_abortAssociation(association);
    }
    // Unlike a rejection, this gives the peer some time to close its side. The association counts
    // as open until that is over.
    ASC_dropSCPAssociation(association, closingSeconds);
    m_openAssociations.Remove(id);
    ASC_destroyAssociation(&association);
}
