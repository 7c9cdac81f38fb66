/*
 * Finds a TCP port for a test and reserves it against other tests. The constructor tries each port
 * of a fixed range through take(), which first claims a name for the port and then checks that it
 * can be listened on. The claim lasts until the destructor closes its socket.
 */
#include "support/FreePort.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <stdexcept>
#include <string>

namespace {

constexpr int firstPort = 22000, lastPort = 32000;

bool nobodyListens(int port) {
    const int handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int reuse = 1;
    // Old connections that are still winding down do not make the port count as taken; a listening
    // socket still does.
    setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    const bool free = bind(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                      listen(handle, 1) == 0;
    close(handle);
    return free;
}

}  // namespace

FreePort::FreePort() {
    // Tests that start together begin at different places.
    const int begin = firstPort + getpid() * 7 % (lastPort - firstPort);
    // The search runs up to lastPort, which is excluded, and then wraps round. Process 5000 begins
    // at 22000 + 35000 % 10000 = 27000.
    for (int port = begin; port < lastPort; ++port)
        if (take(port)) return;
    for (int port = firstPort; port < begin; ++port)
        if (take(port)) return;
    throw std::runtime_error("no free port");
}

FreePort::~FreePort() {
    close(m_lock);
}

// The lock is the name of a Unix socket without a file. The system frees it with the process, even when that
// is killed.
bool FreePort::take(int port) {
    const std::string name = "test-port-" + std::to_string(port);
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    // The first byte of sun_path stays zero, which puts the name into Linux's abstract namespace.
    std::copy(name.begin(), name.end(), address.sun_path + 1);
    const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + name.size());
    const int lock = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // The name is claimed before the port is checked. The other way round, two tests could both
    // find the port free.
    if (bind(lock, reinterpret_cast<const sockaddr*>(&address), size) != 0 || !nobodyListens(port)) {
        close(lock);
        return false;
    }
    m_lock = lock;
    m_port = port;
    return true;
}
