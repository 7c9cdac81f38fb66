#pragma once

#include <functional>
#include <thread>

#include "platform/WakeEvent.h"

/// What asks a program without windows to end (Ctrl+C, Ctrl+Break, a closed terminal, the service manager) as
/// a call in an ordinary thread, free to do anything.
class TerminationSignals {
public:
    /// First of all in main, before any thread exists: from then on they no longer end the program by
    /// themselves.
    static void block();

    /// Calls the handler for each of them while the object lives.
    explicit TerminationSignals(std::function<void()> handler);
    ~TerminationSignals();
    TerminationSignals(const TerminationSignals&) = delete;
    TerminationSignals& operator=(const TerminationSignals&) = delete;

private:
    void wait(const std::function<void()>& handler);

    WakeEvent m_end;
    std::thread m_thread;
};
