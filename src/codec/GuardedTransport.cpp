#include "codec/GuardedTransport.h"

#include <dcmtk/dcmnet/dcmtrans.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "codec/ByteOrder.h"

namespace {

constexpr unsigned char dataPdu = 4, commandBit = 1, lastBit = 2;

constexpr int longestSilence = 60, silenceWhenCancelled = 5;  // seconds

class GuardedConnection : public DcmTCPConnection {
public:
    GuardedConnection(DcmNativeSocketType openSocket, const std::function<bool()>& isGivenUp,
                      const std::function<bool()>& isCancelled)
        : DcmTCPConnection(openSocket), m_isGivenUp(isGivenUp), m_isCancelled(isCancelled) {}

    // Waits for data before it reads, so that a request that was given up ends. DCMTK itself does not do so
    // when it opens an association. Returns 0, like a closed connection, after a minute of silence.
    ssize_t read(void* buffer, size_t size) override {
        if (m_isGivenUp && !networkDataAvailable(longestSilence)) return 0;
        // Many peers send an answer in two parts, the second one when we confirm the first.
        const int on = 1;
        setsockopt(getSocket(), IPPROTO_TCP, TCP_QUICKACK, &on, sizeof(on));
        const ssize_t count = DcmTCPConnection::read(buffer, size);
        if (count <= 0 || m_watch.pass(static_cast<const unsigned char*>(buffer), std::size_t(count)))
            return count;
        closeTransportConnection();
        return 0;
    }

    // Waits for room in steps of a second, so that a request can be cancelled. The system's own way of
    // waiting cannot.
    ssize_t write(void* buffer, size_t size) override {
        if (!m_isCancelled) return DcmTCPConnection::write(buffer, size);
        const char* const bytes = static_cast<const char*>(buffer);
        std::size_t written = 0;
        for (int silence = 0; written < size;) {
            const ssize_t count =
                send(getSocket(), bytes + written, size - written, MSG_DONTWAIT | MSG_NOSIGNAL);
            if (count > 0) {
                written += std::size_t(count);
                silence = 0;
                continue;
            }
            if (errno != EAGAIN && errno != EINTR) return -1;
            pollfd room{getSocket(), POLLOUT, 0};
            if (poll(&room, 1, 1000) != 0) continue;
            if (++silence >= (m_isCancelled() ? silenceWhenCancelled : longestSilence) ||
                (m_isGivenUp && m_isGivenUp())) {
                errno = ETIMEDOUT;
                return -1;
            }
        }
        return ssize_t(size);
    }

    // True also for a closed connection, so that nobody waits for it.
    OFBool networkDataAvailable(int timeout) override {
        if (!m_isGivenUp) return getSocket() < 0 || DcmTCPConnection::networkDataAvailable(timeout);
        do {
            if (getSocket() >= 0 && m_isGivenUp()) closeTransportConnection();
            if (getSocket() < 0 || DcmTCPConnection::networkDataAvailable(std::min(timeout, 1)))
                return OFTrue;
        } while (--timeout > 0);
        return OFFalse;
    }

private:
    const std::function<bool()> m_isGivenUp, m_isCancelled;
    CommandWatch m_watch;
};

// Lets the system end the connection when the peer has lost its power or its cable. Otherwise waiting for an
// answer would never end.
void noticeLostPeer(int socket) {
    const auto set = [&](int level, int option, int value) {
        setsockopt(socket, level, option, &value, sizeof(value));
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 60);  // seconds of silence before the first question
    set(IPPROTO_TCP, TCP_KEEPINTVL, 10);
    set(IPPROTO_TCP, TCP_KEEPCNT, 6);
}

}  // namespace

bool CommandWatch::pass(const unsigned char* bytes, std::size_t size) {
    while (size > 0) {
        const std::size_t step =
            m_contentLeft > 0 ? std::size_t(std::min<std::uint64_t>(m_contentLeft, size)) : 1;
        if (m_contentLeft == 0) {
            m_header[m_headerBytes++] = *bytes;
            if (m_headerBytes == m_header.size()) readHeader();
        } else {
            m_contentLeft -= step;
            if (m_isCommand) m_commandBytes += step;
            if (m_commandBytes > longestCommand) return false;
            if (m_isCommand && m_isLast && m_contentLeft == 0) m_commandBytes = 0;
        }
        bytes += step;
        size -= step;
    }
    return true;
}

void CommandWatch::readHeader() {
    m_headerBytes = 0;
    if (m_pduLeft == 0) {
        const std::uint32_t length = bigEndian(m_header.data() + 2);
        (m_header[0] == dataPdu ? m_pduLeft : m_contentLeft) = length;
        m_isCommand = false;
        return;
    }
    // A fragment's length also counts the last two bytes of its header.
    const std::uint64_t length = std::max<std::uint32_t>(bigEndian(m_header.data()), 2);
    m_contentLeft = length - 2;
    m_pduLeft -= std::min(m_pduLeft, length + 4);
    m_isCommand = m_header[5] & commandBit;
    m_isLast = m_header[5] & lastBit;
    if (m_isCommand && m_isLast && m_contentLeft == 0) m_commandBytes = 0;
}

DcmTransportConnection* GuardedTransportLayer::createConnection(DcmNativeSocketType openSocket,
                                                                OFBool useSecureLayer) {
    if (useSecureLayer) return nullptr;
    noticeLostPeer(openSocket);
    fcntl(openSocket, F_SETFD, FD_CLOEXEC);  // programs that are started meanwhile would keep it open
    return new GuardedConnection(openSocket, m_isGivenUp, m_isCancelled);
}
