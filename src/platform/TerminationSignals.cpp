/*
 * Reads blocked signals from a signalfd in a thread of its own, so that the handler runs as
 * ordinary code. Blocking comes first: a signal that is not blocked takes its usual effect instead
 * of waiting for the descriptor.
 */
#include "platform/TerminationSignals.h"

#include <poll.h>
#include <pthread.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <csignal>

namespace {

sigset_t terminationSignals() {
    sigset_t ending;
    sigemptyset(&ending);
    for (int number : {SIGINT, SIGQUIT, SIGHUP, SIGTERM}) sigaddset(&ending, number);
    return ending;
}

}  // namespace

void TerminationSignals::block() {
    const sigset_t ending = terminationSignals();
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);
}

// m_end is declared before m_thread, so it exists when the thread begins to poll it.
TerminationSignals::TerminationSignals(std::function<void()> handler)
    : m_thread([this, handler = std::move(handler)] { wait(handler); }) {}

TerminationSignals::~TerminationSignals() {
    m_end.Set();
    // Waits for a handler that is still running, so the handler must not destroy this object.
    m_thread.join();
}

void TerminationSignals::wait(const std::function<void()>& handler) {
    const sigset_t ending = terminationSignals();
    const int received = signalfd(-1, &ending, SFD_CLOEXEC);
    while (true) {
        pollfd entries[] = {{m_end.Descriptor(), POLLIN, 0}, {received, POLLIN, 0}};
        if (poll(entries, 2, -1) < 0) continue;
        if (entries[0].revents) break;
        signalfd_siginfo information;
        if (read(received, &information, sizeof(information)) == sizeof(information)) handler();
    }
    close(received);
}
