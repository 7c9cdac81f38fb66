#pragma once

#include <string>

/// Operations on sockets that are read and written by a library.
class Sockets {
public:
    /// Wakes a thread that waits for data, as if the peer had closed the connection. Writing still works.
    static void endReading(int socket);
    /// Ends a connection in both directions, which wakes the threads that read or write.
    static void endAll(int socket);
    static void close(int socket);

    /// Ends each TCP connection of this process like endAll, also those that are still being opened.
    /// Listening sockets stay. For a process that is about to end. A thread may be just about to connect, so
    /// repeat the call until all threads have ended.
    static void endAllConnections();

    /// Makes the system confirm the next data at once. A sender with Nagle's algorithm holds back the rest of
    /// a message until then. The effect ends when something is sent, so repeat the call after each answer.
    static void acknowledgeAtOnce(int socket);

    /// The name that belongs to a numeric address, the address itself when there is none. Can take a minute.
    static std::string hostName(const std::string& address);
};
