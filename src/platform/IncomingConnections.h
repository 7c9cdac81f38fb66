#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

class WakeEvent;

/// Accepts connections on listening sockets and gives each one out only when its whole first message has
/// arrived, so that reading this message never waits. A peer that is silent, slow or sends something else
/// costs nobody any time; it is closed after the time limit. Belongs to one thread.
class IncomingConnections {
public:
    struct Connection {
        int socket;     ///< owned by whoever receives it
        int listening;  ///< the listening socket on which it arrived
    };

    /// The size of the whole message that begins with the bytes `header` on a connection of the socket
    /// `listening`. Nothing when they begin no valid message: the connection is then closed.
    using MessageSize = std::function<std::optional<size_t>(int listening, const uint8_t* header)>;

    /// The listening sockets stay with the caller.
    IncomingConnections(std::vector<int> listening, size_t headerSize, MessageSize messageSize,
                        std::chrono::seconds timeLimit);
    ~IncomingConnections();
    IncomingConnections(const IncomingConnections&) = delete;
    IncomingConnections& operator=(const IncomingConnections&) = delete;

    /// The next connection that is complete; nothing when the time is over or the event is set.
    std::optional<Connection> Next(const WakeEvent& stop, std::chrono::milliseconds wait);

private:
    using Clock = std::chrono::steady_clock;
    struct Waiting {
        Connection connection;
        Clock::time_point deadline;
        bool headerSeen = false;
    };
    enum class State { Incomplete, Complete, Useless };

    /// False when no connection was there, or no room for it.
    bool acceptFrom(int listening);
    void closeOldest();
    void closeExpired();
    State examine(Waiting& waiting) const;
    std::chrono::milliseconds untilNextDeadline(std::chrono::milliseconds wait) const;

    const std::vector<int> m_listening;
    const size_t m_headerSize;
    const MessageSize m_messageSize;
    const std::chrono::seconds m_timeLimit;
    std::vector<Waiting> m_waiting;  ///< the connections in the order of their deadlines
};
