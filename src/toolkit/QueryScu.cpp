#include "toolkit/QueryScu.h"

#include "toolkit/Texts.h"

namespace {

constexpr int echoSeconds = 10, findSeconds = 300, moveSeconds = 3600;

const std::vector<std::string> plainSyntaxes = {UID_LittleEndianExplicitTransferSyntax,
                                                UID_LittleEndianImplicitTransferSyntax};

void copyText(char* to, std::size_t size, const std::string& text) {
    OFStandard::strlcpy(to, text.c_str(), size);
}

bool isPending(std::uint16_t status) {
    return status == 0xFF00 || status == 0xFF01;
}

// Ends a request with the peer's final status, or as cancelled.
bool conclude(Request& request, Association& association, std::uint16_t status) {
    association.release();
    if (request.isCancelled()) return request.fail("Cancelled", status);
    return status == 0 ? request.succeed() : request.fail(statusWords(status), status);
}

bool unexpected(Request& request, Association& association) {
    association.abort();
    return request.fail("Unexpected answer");
}

}  // namespace

bool EchoScu::Echo(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                   std::uint16_t port) {
    Request request(static_cast<IDcmEchoScu*>(this));
    return request.run([&] { return exchange(request, Peer::from(callingAE, calledAE, peerHost, port)); });
}

bool EchoScu::exchange(Request& request, const Peer& peer) {
    Association association(request);
    if (!association.open(peer, {{UID_VerificationSOPClass, plainSyntaxes}})) return false;
    T_DIMSE_Message message = {}, answer = {};
    message.CommandField = DIMSE_C_ECHO_RQ;
    message.msg.CEchoRQ.MessageID = association.nextMessageId();
    message.msg.CEchoRQ.DataSetType = DIMSE_DATASET_NULL;
    copyText(message.msg.CEchoRQ.AffectedSOPClassUID, sizeof(DIC_UI), UID_VerificationSOPClass);
    if (!association.send(association.contextFor(UID_VerificationSOPClass), message, nullptr)) return false;
    if (!association.receive(answer, echoSeconds)) return false;
    if (answer.CommandField != DIMSE_C_ECHO_RSP) return unexpected(request, association);
    return conclude(request, association, answer.msg.CEchoRSP.DimseStatus);
}

bool FindScu::SetAbstractSyntax(const char16_t* syntaxUid) {
    m_abstractSyntax = fromCaller(syntaxUid);
    return true;
}

bool FindScu::SetDataset(IDcmDataset* dataset) {
    return m_query.CopyFrom(dataset);
}

void FindScu::SetCallback(TolvaneCallback function, PFindResponse findData, int) {
    m_callback = function;
    m_record = findData;
}

bool FindScu::Find(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                   std::uint16_t port) {
    Request request(static_cast<IDcmFindScu*>(this));
    return request.run([&] { return exchange(request, Peer::from(callingAE, calledAE, peerHost, port)); });
}

bool FindScu::exchange(Request& request, const Peer& peer) {
    m_count = 0;
    Association association(request);
    if (!association.open(peer, {{m_abstractSyntax, plainSyntaxes}})) return false;
    const T_ASC_PresentationContextID context = association.contextFor(m_abstractSyntax);
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_C_FIND_RQ;
    T_DIMSE_C_FindRQ& find = message.msg.CFindRQ;
    find.MessageID = association.nextMessageId();
    find.DataSetType = DIMSE_DATASET_PRESENT;
    find.Priority = DIMSE_PRIORITY_MEDIUM;
    copyText(find.AffectedSOPClassUID, sizeof(DIC_UI), m_abstractSyntax);
    if (!association.send(context, message, static_cast<DcmDataset*>(&m_query.content()))) return false;

    const auto sendCancel = [&](T_ASC_Association* open) {
        DIMSE_sendCancelRequest(open, context, find.MessageID);
    };
    while (true) {
        T_DIMSE_Message answer = {};
        if (!association.receive(answer, findSeconds, sendCancel)) return false;
        if (answer.CommandField != DIMSE_C_FIND_RSP) return unexpected(request, association);
        std::unique_ptr<DcmDataset> found;
        if (answer.msg.CFindRSP.DataSetType != DIMSE_DATASET_NULL) {
            found = association.receiveDataset();
            if (!found) return false;
        }
        const std::uint16_t status = answer.msg.CFindRSP.DimseStatus;
        if (!isPending(status)) return conclude(request, association, status);
        if (found) report(request, status, std::move(found));
    }
}

void FindScu::report(Request& request, std::uint16_t status, std::unique_ptr<DcmDataset> answer) {
    ++m_count;
    if (!m_record || !m_callback || request.isCancelled()) return;
    Dataset lent(std::move(answer), true);
    m_record->status = status;
    m_record->responsecount = m_count;
    m_record->responsedata = &lent;
    m_callback();
    m_record->responsedata = nullptr;
    if (m_record->cancel) request.cancel();
}

bool MoveScu::SetAbstractSyntax(const char16_t* syntaxUid) {
    m_abstractSyntax = fromCaller(syntaxUid);
    return true;
}

bool MoveScu::SetMoveDestination(const char16_t* aeTitle) {
    m_destination = fromCaller(aeTitle);
    return true;
}

bool MoveScu::SetDataset(IDcmDataset* dataset) {
    return m_query.CopyFrom(dataset);
}

void MoveScu::SetCallback(TolvaneCallback function, PMoveResponse moveData, int) {
    m_callback = function;
    m_record = moveData;
}

bool MoveScu::Move(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                   std::uint16_t port) {
    Request request(static_cast<IDcmMoveScu*>(this));
    return request.run([&] { return exchange(request, Peer::from(callingAE, calledAE, peerHost, port)); });
}

bool MoveScu::exchange(Request& request, const Peer& peer) {
    m_count = 0;
    m_status = 0;
    Association association(request);
    if (!association.open(peer, {{m_abstractSyntax, plainSyntaxes}})) return false;
    const T_ASC_PresentationContextID context = association.contextFor(m_abstractSyntax);
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_C_MOVE_RQ;
    T_DIMSE_C_MoveRQ& move = message.msg.CMoveRQ;
    move.MessageID = association.nextMessageId();
    move.DataSetType = DIMSE_DATASET_PRESENT;
    move.Priority = DIMSE_PRIORITY_MEDIUM;
    copyText(move.AffectedSOPClassUID, sizeof(DIC_UI), m_abstractSyntax);
    copyText(move.MoveDestination, sizeof(DIC_AE), m_destination);
    if (!association.send(context, message, static_cast<DcmDataset*>(&m_query.content()))) return false;

    const auto sendCancel = [&](T_ASC_Association* open) {
        DIMSE_sendCancelRequest(open, context, move.MessageID);
    };
    while (true) {
        T_DIMSE_Message answer = {};
        if (!association.receive(answer, moveSeconds, sendCancel)) return false;
        if (answer.CommandField != DIMSE_C_MOVE_RSP) return unexpected(request, association);
        // The list of failed objects is not used, but must be read from the connection.
        if (answer.msg.CMoveRSP.DataSetType != DIMSE_DATASET_NULL && !association.receiveDataset())
            return false;
        report(request, answer.msg.CMoveRSP);
        m_status = answer.msg.CMoveRSP.DimseStatus;
        if (isPending(m_status)) continue;
        conclude(request, association, m_status);
        return !request.isCancelled();
    }
}

void MoveScu::report(Request& request, const T_DIMSE_C_MoveRSP& answer) {
    ++m_count;
    if (!m_record || !m_callback) return;
    m_record->status = answer.DimseStatus;
    m_record->responsecount = m_count;
    // The last answer need not have this number. Then it is 0, since nothing remains.
    if (answer.opts & O_MOVE_NUMBEROFREMAININGSUBOPERATIONS || !isPending(answer.DimseStatus))
        m_record->numberOfRemainingSubOperations = answer.NumberOfRemainingSubOperations;
    if (answer.opts & O_MOVE_NUMBEROFCOMPLETEDSUBOPERATIONS)
        m_record->numberOfCompletedSubOperations = answer.NumberOfCompletedSubOperations;
    if (answer.opts & O_MOVE_NUMBEROFFAILEDSUBOPERATIONS)
        m_record->numberOfFailedSubOperations = answer.NumberOfFailedSubOperations;
    if (answer.opts & O_MOVE_NUMBEROFWARNINGSUBOPERATIONS)
        m_record->numberOfWarningSubOperations = answer.NumberOfWarningSubOperations;
    m_callback();
    if (m_record->cancel) request.cancel();
}
