/*
 * Keeps the flag as the counter of an eventfd: above zero means set, and waiting polls without
 * reading, so one Set() wakes all waiters.
 */
#include "platform/WakeEvent.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

WakeEvent::WakeEvent() : m_descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (m_descriptor < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

WakeEvent::~WakeEvent() {
    close(m_descriptor);
}

void WakeEvent::Set() {
    eventfd_write(m_descriptor, 1);
}

// One read clears the counter, however often Set() was called; at zero it fails at once instead of
// blocking.
void WakeEvent::Reset() {
    eventfd_t value = 0;
    eventfd_read(m_descriptor, &value);
}

bool WakeEvent::IsSet() const {
    return Wait(0);
}

bool WakeEvent::Wait(int milliseconds) const {
    pollfd entry{m_descriptor, POLLIN, 0};
    return poll(&entry, 1, milliseconds) > 0;
}
