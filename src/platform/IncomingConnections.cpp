#include "platform/IncomingConnections.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <thread>

#include "platform/WakeEvent.h"

namespace {

// More than this many silent connections at a time are an attack or a fault: the oldest gives way.
constexpr size_t maxWaiting = 256;
// The most connections that are accepted before complete requests are handed over. With more, new connections
// could make one give way whose request is complete.
constexpr size_t maxAtOnce = 64;

// Tells the system to report the socket as readable only when so many bytes are there (or its peer is gone).
void wakeAt(int socket, size_t bytes) {
    const int value = int(bytes);
    setsockopt(socket, SOL_SOCKET, SO_RCVLOWAT, &value, sizeof(value));
}

}  // namespace

IncomingConnections::IncomingConnections(std::vector<int> listening, size_t headerSize,
                                         MessageSize messageSize, std::chrono::seconds timeLimit)
    : m_listening(std::move(listening)),
      m_headerSize(headerSize),
      m_messageSize(std::move(messageSize)),
      m_timeLimit(timeLimit) {
    for (int socket : m_listening) {
        // A connection can vanish between poll and accept, which would then wait for the next one.
        fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
        // Makes the queue longer. A client that finds it full waits a second or more for another try.
        listen(socket, SOMAXCONN);
    }
}

IncomingConnections::~IncomingConnections() {
    for (const Waiting& waiting : m_waiting) close(waiting.connection.socket);
}

std::optional<IncomingConnections::Connection> IncomingConnections::Next(const WakeEvent& stop,
                                                                         std::chrono::milliseconds wait) {
    const Clock::time_point end = Clock::now() + wait;
    while (true) {
        std::vector<pollfd> entries{{stop.Descriptor(), POLLIN, 0}};
        for (int socket : m_listening) entries.push_back({socket, POLLIN, 0});
        const size_t firstWaiting = entries.size();
        for (const Waiting& waiting : m_waiting) entries.push_back({waiting.connection.socket, POLLIN, 0});

        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        if (poll(entries.data(), entries.size(), int(untilNextDeadline(left).count())) > 0) {
            if (entries[0].revents) return {};
            for (size_t i = 0, entry = firstWaiting; entry < entries.size(); ++entry) {
                const State state = entries[entry].revents ? examine(m_waiting[i]) : State::Incomplete;
                if (state == State::Incomplete) {
                    ++i;
                    continue;
                }
                const Connection connection = m_waiting[i].connection;
                m_waiting.erase(m_waiting.begin() + std::ptrdiff_t(i));
                if (state == State::Complete) return connection;
                close(connection.socket);
            }
            for (size_t i = 0; i < m_listening.size(); ++i)
                for (size_t n = 0; entries[i + 1].revents && n < maxAtOnce && acceptFrom(m_listening[i]);)
                    ++n;
        }
        // Expired connections are closed only after all have been read, since a request that has arrived
        // while the caller was busy still counts.
        closeExpired();
        if (Clock::now() >= end) return {};
    }
}

bool IncomingConnections::acceptFrom(int listening) {
    const int socket = accept4(listening, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) {
        if (errno != EMFILE && errno != ENFILE && errno != ENOBUFS && errno != ENOMEM) return false;
        // Descriptors or memory are used up. The connection stays in the queue, and poll reports it again at
        // once.
        if (m_waiting.empty()) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        closeOldest();
        return false;
    }
    if (m_waiting.size() >= maxWaiting) closeOldest();
    wakeAt(socket, m_headerSize);
    m_waiting.push_back({{socket, listening}, Clock::now() + m_timeLimit});
    return true;
}

void IncomingConnections::closeOldest() {
    if (m_waiting.empty()) return;
    close(m_waiting.front().connection.socket);
    m_waiting.erase(m_waiting.begin());
}

void IncomingConnections::closeExpired() {
    while (!m_waiting.empty() && m_waiting.front().deadline <= Clock::now()) closeOldest();
}

IncomingConnections::State IncomingConnections::examine(Waiting& waiting) const {
    const int socket = waiting.connection.socket;
    if (!waiting.headerSeen) {
        std::vector<uint8_t> header(m_headerSize);
        const ssize_t count = recv(socket, header.data(), header.size(), MSG_PEEK | MSG_DONTWAIT);
        if (count < 0 && errno == EAGAIN) return State::Incomplete;
        if (count != ssize_t(header.size())) return State::Useless;
        const std::optional<size_t> size = m_messageSize(waiting.connection.listening, header.data());
        if (!size) return State::Useless;
        waiting.headerSeen = true;
        wakeAt(socket, *size);
        pollfd entry{socket, POLLIN, 0};
        if (poll(&entry, 1, 0) == 0) return State::Incomplete;
    }
    wakeAt(socket, 1);
    return State::Complete;
}

std::chrono::milliseconds IncomingConnections::untilNextDeadline(std::chrono::milliseconds wait) const {
    if (!m_waiting.empty())
        wait = std::min(
            wait, std::chrono::ceil<std::chrono::milliseconds>(m_waiting.front().deadline - Clock::now()));
    return std::max(wait, std::chrono::milliseconds(0));
}
