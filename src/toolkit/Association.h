#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/assoc.h>
#include <dcmtk/dcmnet/dimse.h>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "codec/GuardedTransport.h"
#include "toolkit/Request.h"

/// The caller and the peer of an association.
struct Peer {
    std::string callingAE, calledAE, host;
    std::uint16_t port = 0;

    static Peer from(const char16_t* callingAE, const char16_t* calledAE, const char16_t* host,
                     std::uint16_t port);
};

/// An association that this side requests. Every failure is reported to the request, in words for people, and
/// ends the use of the association. Waiting can be cancelled and has a limit between two answers.
class Association {
public:
    struct Context {
        std::string abstractSyntax;
        std::vector<std::string> transferSyntaxes;
    };

    explicit Association(Request& request)
        : m_request(request),
          m_transport([this] { return m_isAborting || (m_isOpening && m_request.isCancelled()); },
                      [this] { return m_request.isCancelled(); }) {}
    ~Association();
    Association(const Association&) = delete;
    Association& operator=(const Association&) = delete;

    bool open(const Peer& peer, const std::vector<Context>& contexts);
    bool isOpen() const { return m_association != nullptr; }

    /// A context that the peer has accepted.
    struct Accepted {
        T_ASC_PresentationContextID id;
        E_TransferSyntax transferSyntax;
    };
    /// The accepted contexts of a SOP class, in the order of the proposal.
    std::vector<Accepted> accepted(const std::string& abstractSyntax) const;
    /// The first accepted context of a SOP class; 0, on which nothing can be sent, when there is none.
    T_ASC_PresentationContextID contextFor(const std::string& abstractSyntax) const;

    DIC_US nextMessageId();
    bool send(T_ASC_PresentationContextID context, T_DIMSE_Message& message, DcmDataset* dataset);

    /// Waits for the next answer, at most `seconds`. After a cancellation it calls onCancel once and then
    /// gives the peer 5 seconds.
    bool receive(T_DIMSE_Message& answer, int seconds,
                 const std::function<void(T_ASC_Association*)>& onCancel = {});
    /// The peer's own words on the status of its last answer; mostly empty.
    const std::string& comment() const { return m_comment; }
    /// The dataset that follows an answer.
    std::unique_ptr<DcmDataset> receiveDataset();

    void release();
    void abort();

private:
    bool explain(const OFCondition& condition);
    void drop();

    Request& m_request;
    std::string m_comment;
    bool m_isOpening = false;   ///< while this is true, cancelling ends the connection at once
    bool m_isAborting = false;  ///< abort() has begun: the peer is not waited for
    GuardedTransportLayer m_transport;
    T_ASC_Network* m_network = nullptr;
    T_ASC_Association* m_association = nullptr;
    std::optional<std::chrono::steady_clock::time_point> m_cancelEnd;  ///< when a cancelled request gives up
};

/// Why an association failed, in a few words.
std::string connectionProblem(const OFCondition& condition);

/// A DIMSE status in a few words.
std::string statusWords(std::uint16_t status);

/// Success, or a warning: the peer did what it was asked.
inline bool isDone(std::uint16_t status) {
    return status == 0 || (status & 0xF000) == 0xB000;
}
