/*
 * Carries a signal into the event loop: received() adds to an eventfd, a socket notifier wakes up,
 * and its slot calls the handler. The descriptor is global because a signal handler gets no
 * object.
 */
#include "platform/QuitSignals.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QSocketNotifier>
#include <atomic>
#include <csignal>

namespace {

std::atomic<int> wakeUp = -1;

constexpr int signalNumbers[] = {SIGINT, SIGHUP, SIGTERM};

// A signal handler may do hardly anything. This one writes a number, which wakes the event loop.
void received(int) {
    const std::uint64_t one = 1;
    const auto written = write(wakeUp, &one, sizeof(one));
    static_cast<void>(written);
}

}  // namespace

QuitSignals::QuitSignals(std::function<void()> handler, QObject* parent) : QObject(parent) {
    wakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    auto* notifier = new QSocketNotifier(wakeUp, QSocketNotifier::Read, this);
    connect(notifier, &QSocketNotifier::activated, this, [handler = std::move(handler)] {
        std::uint64_t count = 0;
        // Reading sets the counter back to 0, so several signals that arrive before it lead to one
        // call.
        if (read(wakeUp, &count, sizeof(count)) == sizeof(count)) handler();
    });
    // Comes last, when the descriptor that received() writes to exists.
    for (const int number : signalNumbers) std::signal(number, received);
}

QuitSignals::~QuitSignals() {
    // The default actions return before the descriptor closes, so that no later signal writes to a
    // closed one.
    for (const int number : signalNumbers) std::signal(number, SIG_DFL);
    close(wakeUp.exchange(-1));
}
