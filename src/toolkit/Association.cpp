/*
 * Requests an association through DCMTK, exchanges commands and datasets over it, and turns each
 * failure into words for the request. open() has to succeed first; accepted() and contextFor()
 * then read the negotiated contexts, whose ids send() needs. receive() waits in steps of one
 * second so that it notices a cancellation, and receiveDataset() fetches the data that follow an
 * answer. release() and abort() both end in drop(), which frees the association and the network.
 * The flags m_isOpening and m_isAborting are shared with the transport layer, whose callbacks read
 * them during the DCMTK calls.
 */
#include "toolkit/Association.h"

#include <dcmtk/dcmdata/dcostrma.h>
#include <dcmtk/dcmnet/cond.h>

#include <algorithm>
#include <cstdio>

#include "codec/CharacterSets.h"
#include "codec/Codecs.h"
#include "toolkit/Texts.h"

namespace {

// Limits both the set-up of the network and the wait for the peer's reply to the association
// request.
constexpr int acseSeconds = 30;
constexpr int datasetSeconds = 60;
// The grace a peer gets to answer after a cancellation; it replaces whatever is left of the normal
// limit.
constexpr int cancelSeconds = 5;
// Answers to queries have some hundred bytes.
constexpr std::size_t longestAnswer = 16 * 1024 * 1024;

// Strips spaces but no tabs or line ends. A text of blanks alone is empty after the loop; the
// search then yields npos, which min() turns into 0, so nothing is erased.
std::string trimmed(std::string text) {
    while (!text.empty() && text.back() == ' ') text.pop_back();
    text.erase(0, std::min(text.find_first_not_of(' '), text.size()));
    return text;
}

// Looks at the reason alone, not at whether the peer calls the rejection permanent or transient.
// Reasons without a case of their own share the last text.
const char* rejection(const T_ASC_RejectParameters& parameters) {
    switch (parameters.reason) {
        case ASC_REASON_SU_CALLEDAETITLENOTRECOGNIZED:
            return "Called AE title not recognized";
        case ASC_REASON_SU_CALLINGAETITLENOTRECOGNIZED:
            return "Calling AE title not recognized";
        case ASC_REASON_SU_APPCONTEXTNAMENOTSUPPORTED:
            return "Application context not supported";
        case ASC_REASON_SP_PRES_TEMPORARYCONGESTION:
            return "The peer is busy";
        case ASC_REASON_SP_PRES_LOCALLIMITEXCEEDED:
            return "The peer has too many associations";
        default:
            return "Association rejected";
    }
}

// Returns an empty text when there is no detail, no comment in it, or a comment that cannot be
// converted to UTF-8, so a bad comment does not turn an answer into a failure.
std::string commentIn(DcmDataset* detail) {
    OFString comment;
    if (!detail || detail->findAndGetOFString(DCM_ErrorComment, comment).bad()) return {};
    return trimmed(CharacterSets().toUtf8(comment.c_str()).value_or(""));
}

// Collects the bytes received, up to a limit.
class MemoryConsumer : public DcmConsumer {
public:
    OFBool good() const override { return OFTrue; }
    OFCondition status() const override { return EC_Normal; }
    OFBool isFlushed() const override { return OFTrue; }
    // The room left shrinks with each block. Since write() refuses what exceeds it, the difference
    // cannot become negative.
    offile_off_t avail() const override { return offile_off_t(longestAnswer - bytes.size()); }
    // Takes a block whole or not at all: with 16,777,000 bytes held, 216 are left, and a block of
    // 300 is answered with 0 and leaves the bytes as they were.
    offile_off_t write(const void* from, offile_off_t size) override {
        if (size > avail()) return 0;
        bytes.append(static_cast<const char*>(from), std::size_t(size));
        return size;
    }
    void flush() override {}

    std::string bytes;
};

// DcmOutputStream can be constructed only by a derived class, hence this one. It keeps a pointer
// to the consumer, which must therefore outlive the stream.
class MemoryStream : public DcmOutputStream {
public:
    explicit MemoryStream(MemoryConsumer& consumer) : DcmOutputStream(&consumer) {}
};

}  // namespace

Peer Peer::from(const char16_t* callingAE, const char16_t* calledAE, const char16_t* host,
                std::uint16_t port) {
    // A station without a title calls with a blank, since DCMTK refuses an empty title.
    const std::string calling = trimmed(fromCaller(callingAE));
    // A calling title of blanks alone is trimmed to nothing and becomes one blank; the called
    // title and the host may stay empty.
    return {calling.empty() ? " " : calling, trimmed(fromCaller(calledAE)), trimmed(fromCaller(host)), port};
}

// An association still open here is aborted, not released, so destruction does not wait for the
// peer's consent. The drop() afterwards matters when open() failed early and left a network
// without an association.
Association::~Association() {
    if (m_association) abort();
    drop();
}

// The association goes first because it runs over the network. Both DCMTK calls set the pointer to
// null, so a second drop() does nothing, and isOpen() answers false from then on.
void Association::drop() {
    if (m_association) ASC_destroyAssociation(&m_association);
    if (m_network) ASC_dropNetwork(&m_network);
}

// A cancellation can break the connection and so surface as some network error; the request is
// asked first so that the user reads "Cancelled" and not that error. The association stays
// allocated until release(), abort() or the destructor.
bool Association::explain(const OFCondition& condition) {
    return m_request.fail(m_request.isCancelled() ? "Cancelled" : connectionProblem(condition));
}

// Proposes the contexts in their given order and returns true once the peer has accepted at least
// one. On failure no association is left open. The caller may pass at most 128 contexts, since the
// ids are odd numbers from 1 to 255.
bool Association::open(const Peer& peer, const std::vector<Context>& contexts) {
    OFCondition result = ASC_initializeNetwork(NET_REQUESTOR, 0, acseSeconds, &m_network);
    T_ASC_Parameters* parameters = nullptr;
    // The last argument 0 leaves the transport layer in the ownership of this object, where it is
    // a plain member.
    if (result.good()) result = ASC_setTransportLayer(m_network, &m_transport, 0);
    if (result.good()) result = ASC_createAssociationParameters(&parameters, ASC_DEFAULTMAXPDU);
    if (result.bad()) return explain(result);
    ASC_setAPTitles(parameters, peer.callingAE.c_str(), peer.calledAE.c_str(), nullptr);
    const std::string address = peer.host + ":" + std::to_string(peer.port);
    result = ASC_setPresentationAddresses(parameters, OFStandard::getHostName().c_str(), address.c_str());
    // DICOM demands odd context ids: the first context gets 1, the second 3, the third 5.
    // accepted() relies on this numbering.
    int id = 1;
    for (const Context& context : contexts) {
        // Holds pointers into the strings of the context, which stay unchanged until DCMTK has
        // taken the proposal.
        std::vector<const char*> syntaxes;
        for (const std::string& syntax : context.transferSyntaxes) syntaxes.push_back(syntax.c_str());
        if (result.good())
            result = ASC_addPresentationContext(parameters, T_ASC_PresentationContextID(id),
                                                context.abstractSyntax.c_str(), syntaxes.data(),
                                                int(syntaxes.size()));
        id += 2;
    }
    // Within this window the transport gives up as soon as the request is cancelled. It has to be
    // closed again before any exchange of messages, otherwise receive() could not use the
    // connection to tell the peer of a cancellation.
    m_isOpening = true;
    if (result.good())
        result = ASC_requestAssociation(m_network, parameters, &m_association, nullptr, nullptr, DUL_NOBLOCK,
                                        acseSeconds);
    m_isOpening = false;
    if (result.bad()) {
        // The reasons of a rejection are stored in the parameters, so they must be read before
        // either of the next two steps frees these.
        T_ASC_RejectParameters reasons = {};
        const bool isRejected = result == DUL_ASSOCIATIONREJECTED;
        if (isRejected) ASC_getRejectParameters(parameters, &reasons);
        // Once an association exists it owns the parameters, and drop() frees them with it.
        // Without one they still belong to this method.
        if (!m_association) ASC_destroyAssociationParameters(&parameters);
        drop();
        return isRejected ? m_request.fail(rejection(reasons)) : explain(result);
    }
    // A peer can accept the association and yet refuse every context. Nothing could be sent then,
    // so it is ended in the orderly way and reported as a failure.
    if (ASC_countAcceptedPresentationContexts(m_association->params) > 0) return true;
    release();
    return m_request.fail("No presentation context accepted");
}

std::vector<Association::Accepted> Association::accepted(const std::string& abstractSyntax) const {
    std::vector<Accepted> found;
    // Walks through all odd ids that open() can have given, in rising order, which keeps the order
    // of the proposal. Without an association the loop does not start and the result is empty.
    for (int id = 1; m_association && id < 256; id += 2) {
        T_ASC_PresentationContext context = {};
        const auto number = T_ASC_PresentationContextID(id);
        if (ASC_findAcceptedPresentationContext(m_association->params, number, &context).bad()) continue;
        if (context.resultReason != ASC_P_ACCEPTANCE || abstractSyntax != context.abstractSyntax) continue;
        found.push_back({number, DcmXfer(context.acceptedTransferSyntax).getXfer()});
    }
    return found;
}

T_ASC_PresentationContextID Association::contextFor(const std::string& abstractSyntax) const {
    const std::vector<Accepted> found = accepted(abstractSyntax);
    return found.empty() ? T_ASC_PresentationContextID(0) : found.front().id;
}

// The counter lives in the association, so this may be called only while isOpen() is true.
DIC_US Association::nextMessageId() {
    return m_association->nextMsgID++;
}

bool Association::send(T_ASC_PresentationContextID context, T_DIMSE_Message& message, DcmDataset* dataset) {
    const OFCondition result = DIMSE_sendMessageUsingMemoryData(m_association, context, &message, nullptr,
                                                                dataset, nullptr, nullptr);
    return result.good() || explain(result);
}

// Polls for a command until one arrives, the connection fails or the time is over. With a limit of
// 30 s and a cancellation after 10 s, the next round calls onCancel and the wait ends about 5 s
// later. An answer that arrives within this grace still returns true, so callers must look at the
// request themselves.
bool Association::receive(T_DIMSE_Message& answer, int seconds,
                          const std::function<void(T_ASC_Association*)>& onCancel) {
    using Clock = std::chrono::steady_clock;
    Clock::time_point end = Clock::now() + std::chrono::seconds(seconds);
    while (true) {
        // m_cancelEnd outlives this call: a later receive() neither calls onCancel again nor
        // grants another 5 seconds.
        if (m_request.isCancelled() && !m_cancelEnd) {
            if (onCancel) onCancel(m_association);
            m_cancelEnd = Clock::now() + std::chrono::seconds(cancelSeconds);
        }
        // The end can also move back: a cancellation after 28 of 30 seconds lets the wait last
        // until about 33, so that the peer can confirm it.
        if (m_cancelEnd) end = *m_cancelEnd;
        if (Clock::now() >= end) {
            // This frees the association, so a caller must not send or receive after a timeout.
            abort();
            if (m_request.isCancelled()) return m_request.fail("Cancelled");
            return m_request.fail("No answer within " + std::to_string(seconds) + " s");
        }
        T_ASC_PresentationContextID context = 0;
        DcmDataset* detail = nullptr;
        const OFCondition result =
            DIMSE_receiveCommand(m_association, DIMSE_NONBLOCKING, 1, &context, &answer, &detail);
        // The temporary pointer takes over the detail and deletes it after the comment is read.
        // Each round overwrites the comment, so that of an earlier answer does not stick to this
        // one.
        m_comment = commentIn(std::unique_ptr<DcmDataset>(detail).get());
        if (result.good()) return true;
        // Having no data after one second is the normal course and leads to the next round; any
        // other condition ends the wait.
        if (result != DIMSE_NODATAAVAILABLE) return explain(result);
    }
}

// Collects the raw bytes first and parses them afterwards. Returns null after a failure, which is
// then already reported to the request.
std::unique_ptr<DcmDataset> Association::receiveDataset() {
    MemoryConsumer memory;
    MemoryStream stream(memory);
    T_ASC_PresentationContextID id = 0;
    OFCondition result = DIMSE_receiveDataSetInFile(m_association, DIMSE_NONBLOCKING, datasetSeconds, &id,
                                                    &stream, nullptr, nullptr);
    T_ASC_PresentationContext context = {};
    // The bytes carry no mark of their encoding. It follows from the context on which they
    // arrived, so that context is looked up by the id just received.
    if (result.good()) result = ASC_findAcceptedPresentationContext(m_association->params, id, &context);
    auto dataset = std::make_unique<DcmDataset>();
    if (result.good())
        result = Codecs::readDataset(*dataset, memory.bytes.data(), memory.bytes.size(),
                                     DcmXfer(context.acceptedTransferSyntax).getXfer());
    if (result.good()) return dataset;
    explain(result);
    return nullptr;
}

// The result of the release is not looked at: whether or not the peer agrees, the association is
// freed and cannot be used again.
void Association::release() {
    if (m_association) ASC_releaseAssociation(m_association);
    drop();
}

void Association::abort() {
    // Must be set before the call below, during which the transport asks for it. It is not reset,
    // so the transport of this object stays in this state.
    m_isAborting = true;
    if (m_association) ASC_abortAssociation(m_association);
    drop();
}

// Compares with known conditions first and falls back to the text of DCMTK, cut down to its
// telling part.
std::string connectionProblem(const OFCondition& condition) {
    if (condition == DUL_PEERABORTEDASSOCIATION) return "Association aborted";
    if (condition == DUL_PEERREQUESTEDRELEASE) return "The peer ended the association";
    if (condition == DUL_ASSOCIATIONREJECTED) return "Association rejected";
    if (condition == DIMSE_NOVALIDPRESENTATIONCONTEXTID) return "No presentation context accepted";
    if (condition == DUL_READTIMEOUT) return "No answer in time";
    // DCMTK compares conditions without their texts, so the empty one here matches whatever host
    // name the real condition mentions.
    if (condition == makeDcmnetCondition(DULC_UNKNOWNHOST, OF_error, "")) return "Unknown host";
    std::string text = condition.text();
    if (text.find("(Timeout)") != std::string::npos) return "The connection was not made in time";
    // Removes each prefix with all that stands before it: "TCP Initialization Error: Connection
    // refused" becomes "Connection refused".
    for (const std::string_view prefix : {"Failed to establish association", "TCP Initialization Error: "}) {
        const std::size_t found = text.find(prefix);
        if (found != std::string::npos) text.erase(0, found + prefix.size());
    }
    // Keeps the first line alone. If nothing is left, as when the text was just "Failed to
    // establish association", the general words are returned.
    text = trimmed(text.substr(0, text.find('\n')));
    return text.empty() ? "The connection failed" : text;
}

std::string statusWords(std::uint16_t status) {
    struct Words {
        std::uint16_t status, mask;
        const char* text;
    };
    // The first match wins, so exact codes must stand before the ranges that contain them. 0xA801
    // finds the move destination, while 0xA802 masked with 0xFF00 gives 0xA800 and finds the SOP
    // class. Behind that range, the entry for 0xA801 would not be reached.
    static constexpr Words all[] = {
        {0x0000, 0xFFFF, "Success"},
        {0x0105, 0xFFFF, "No such attribute"},
        {0x0106, 0xFFFF, "Invalid attribute value"},
        {0x0110, 0xFFFF, "Processing failure"},
        {0x0111, 0xFFFF, "Duplicate SOP instance"},
        {0x0112, 0xFFFF, "No such SOP instance"},
        {0x0117, 0xFFFF, "Invalid SOP instance"},
        {0x0118, 0xFFFF, "No such SOP class"},
        {0x0119, 0xFFFF, "Class and instance do not fit"},
        {0x0120, 0xFFFF, "Missing attribute"},
        {0x0121, 0xFFFF, "Missing attribute value"},
        {0x0122, 0xFFFF, "SOP class not supported"},
        {0x0124, 0xFFFF, "Not authorized"},
        {0x0211, 0xFFFF, "Unrecognized operation"},
        {0x0213, 0xFFFF, "Resource limitation"},
        {0xA801, 0xFFFF, "Move destination unknown"},
        {0xA700, 0xFF00, "Out of resources"},
        {0xA800, 0xFF00, "SOP class not supported"},
        {0xA900, 0xFF00, "The data do not fit the SOP class"},
        {0xB000, 0xF000, "Done with a warning"},
        {0xC000, 0xF000, "Unable to process"},
        {0xFE00, 0xFFFF, "Cancelled"},
    };
    for (const Words& words : all)
        if ((status & words.mask) == words.status) return words.text;
    char text[32];
    // Codes outside the table keep their number, so that they can be looked up: 0x0107 becomes
    // "Status 0x0107".
    std::snprintf(text, sizeof(text), "Status 0x%04X", unsigned(status));
    return text;
}
