#pragma once

/// A TCP port that nobody listens on and no other test takes while this object lives. It lies below the ports
/// that the system hands out, so it stays free even while a test restarts its server.
class FreePort {
public:
    /// Throws std::runtime_error when there is none.
    FreePort();
    ~FreePort();
    FreePort(const FreePort&) = delete;
    FreePort& operator=(const FreePort&) = delete;

    operator int() const { return m_port; }

private:
    bool take(int port);

    int m_port = 0;
    int m_lock = -1;
};
