/*
 * Carries out the DIMSE-N operations of film printing over an open association. Each public
 * operation fills in a request of its kind and hands it to exchange, which sends it and waits for
 * the answer. Event reports that arrive in between are acknowledged there and do not reach the
 * caller. One message is under way at a time, so the association must not be used elsewhere during
 * an exchange.
 */
#include "toolkit/PrinterMessages.h"

namespace {

// Holds for each message waited for, so an event report starts the time anew.
constexpr int answerSeconds = 120;

// The array has a fixed size; a longer UID is cut to fit and still ends with a zero.
void copyUid(DIC_UI& to, const std::string& uid) {
    OFStandard::strlcpy(to, uid.c_str(), sizeof(DIC_UI));
}

// Fits the requests that name an existing object, which have these fields in common. It also
// declares that no data set follows, so a request with one must change that afterwards.
template <class Message>
void address(Message& message, const char* sopClass, const std::string& instance) {
    copyUid(message.RequestedSOPClassUID, sopClass);
    copyUid(message.RequestedSOPInstanceUID, instance);
    message.DataSetType = DIMSE_DATASET_NULL;
}

}  // namespace

// The meta class stands for session, film box, image box and printer together. One context
// therefore serves all the messages, whatever class each of them names.
const std::vector<Association::Context> PrinterMessages::contexts = {
    {UID_BasicGrayscalePrintManagementMetaSOPClass,
     {UID_LittleEndianExplicitTransferSyntax, UID_LittleEndianImplicitTransferSyntax}}};

std::optional<PrinterMessages::Answer> PrinterMessages::create(const char* sopClass, DcmDataset& values) {
    // Zeroed, so that the optional fields count as absent. Among them is the instance UID, which
    // leaves its choice to the printer.
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_N_CREATE_RQ;
    T_DIMSE_N_CreateRQ& create = message.msg.NCreateRQ;
    create.MessageID = m_association.nextMessageId();
    // The flag and the pointer below must agree, or the printer would wait for a data set that
    // does not come. A session for which the caller gave no values is sent without one.
    create.DataSetType = values.isEmpty() ? DIMSE_DATASET_NULL : DIMSE_DATASET_PRESENT;
    copyUid(create.AffectedSOPClassUID, sopClass);
    return exchange(message, values.isEmpty() ? nullptr : &values);
}

std::optional<PrinterMessages::Answer> PrinterMessages::set(const char* sopClass, const std::string& instance,
                                                            DcmDataset& values) {
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_N_SET_RQ;
    message.msg.NSetRQ.MessageID = m_association.nextMessageId();
    address(message.msg.NSetRQ, sopClass, instance);
    // Must come after address, which has just declared that there is no data set.
    message.msg.NSetRQ.DataSetType = DIMSE_DATASET_PRESENT;
    return exchange(message, &values);
}

std::optional<PrinterMessages::Answer> PrinterMessages::get(const char* sopClass,
                                                            const std::string& instance) {
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_N_GET_RQ;
    message.msg.NGetRQ.MessageID = m_association.nextMessageId();
    address(message.msg.NGetRQ, sopClass, instance);
    return exchange(message);
}

std::optional<PrinterMessages::Answer> PrinterMessages::act(const char* sopClass, const std::string& instance,
                                                            std::uint16_t action) {
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_N_ACTION_RQ;
    message.msg.NActionRQ.MessageID = m_association.nextMessageId();
    message.msg.NActionRQ.ActionTypeID = action;
    address(message.msg.NActionRQ, sopClass, instance);
    return exchange(message);
}

std::optional<PrinterMessages::Answer> PrinterMessages::remove(const char* sopClass,
                                                               const std::string& instance) {
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_N_DELETE_RQ;
    message.msg.NDeleteRQ.MessageID = m_association.nextMessageId();
    address(message.msg.NDeleteRQ, sopClass, instance);
    return exchange(message);
}

// The steps depend on their order: send, skip event reports, then read the data set that belongs
// to the answer. An answer is returned whatever its status is; judging it is left to the caller.
std::optional<PrinterMessages::Answer> PrinterMessages::exchange(T_DIMSE_Message& request,
                                                                 DcmDataset* values) {
    const auto context = m_association.contextFor(contexts.front().abstractSyntax);
    if (!m_association.send(context, request, values)) return {};
    T_DIMSE_Message message = {};
    // Each round overwrites the message. The loop ends with the first message that is not an event
    // report, or with a report whose acknowledgement failed; that one is still in the message and
    // is sorted out below.
    do {
        if (!m_association.receive(message, answerSeconds)) return {};
    } while (message.CommandField == DIMSE_N_EVENT_REPORT_RQ && acknowledge(message.msg.NEventReportRQ));

    Answer answer;
    const auto take = [&](const auto& response) -> std::optional<Answer> {
        answer.status = response.DimseStatus;
        answer.comment = m_association.comment();
        // An announced data set is read even when the status is a failure. Left on the connection,
        // it would stand before the next answer.
        if (response.DataSetType != DIMSE_DATASET_NULL && !(answer.values = m_association.receiveDataset()))
            return {};
        // An Answer owns its data set and cannot be copied, so it is moved out. Whatever belongs
        // in it must be set before take is called.
        return std::move(answer);
    };
    switch (message.CommandField) {
        case DIMSE_N_CREATE_RSP:
            // Of the answers handled here, only this one passes on a UID, that of the new object.
            answer.instance = message.msg.NCreateRSP.AffectedSOPInstanceUID;
            return take(message.msg.NCreateRSP);
        case DIMSE_N_SET_RSP:
            return take(message.msg.NSetRSP);
        case DIMSE_N_GET_RSP:
            return take(message.msg.NGetRSP);
        case DIMSE_N_ACTION_RSP:
            return take(message.msg.NActionRSP);
        case DIMSE_N_DELETE_RSP:
            return take(message.msg.NDeleteRSP);
        case DIMSE_N_EVENT_REPORT_RQ:  // the notice could not be acknowledged
            return {};
        default:
            m_request.fail("Unexpected answer");
            return {};
    }
}

bool PrinterMessages::acknowledge(const T_DIMSE_N_EventReportRQ& event) {
    // The content of the report is dropped, but it has to be read before the next message can be.
    if (event.DataSetType != DIMSE_DATASET_NULL && !m_association.receiveDataset()) return false;
    T_DIMSE_Message message = {};
    message.CommandField = DIMSE_N_EVENT_REPORT_RSP;
    T_DIMSE_N_EventReportRSP& response = message.msg.NEventReportRSP;
    // Ties the response to the report. The event still lies in the message of exchange, which is
    // why the response has one of its own.
    response.MessageIDBeingRespondedTo = event.MessageID;
    response.DataSetType = DIMSE_DATASET_NULL;
    response.DimseStatus = STATUS_Success;
    return m_association.send(m_association.contextFor(contexts.front().abstractSyntax), message, nullptr);
}
