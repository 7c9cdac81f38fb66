#pragma once

/// What is done to a socket from outside of the library that reads and writes it.
class Sockets {
public:
    /// Wakes whoever waits for data on it: the connection looks closed by the peer. Writing still works.
    static void endReading(int socket);
    /// Wakes whoever reads or writes.
    static void endAll(int socket);
    static void close(int socket);

    /// Confirms what arrives next without the usual delay. A sender with Nagle's algorithm holds the rest of a
    /// message back until then. Lasts only until something is sent: to be repeated after each answer.
    static void acknowledgeAtOnce(int socket);
};
