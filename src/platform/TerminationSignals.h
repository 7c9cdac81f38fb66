#pragma once

#include <functional>
#include <thread>

#include "platform/WakeEvent.h"

/// For programs without windows: turns the signals that ask the program to end (Ctrl+C, a closed terminal,
/// the service manager) into calls in an ordinary thread, where everything is allowed.
class TerminationSignals {
public:
    /// Call first in main, before any thread exists. From then on the signals no longer end the program by
    /// themselves.
    static void block();

    /// Calls the handler for each signal while the object lives.
    explicit TerminationSignals(std::function<void()> handler);
    ~TerminationSignals();
    TerminationSignals(const TerminationSignals&) = delete;
    TerminationSignals& operator=(const TerminationSignals&) = delete;

private:
    void wait(const std::function<void()>& handler);

    WakeEvent m_end;
    std::thread m_thread;
};
