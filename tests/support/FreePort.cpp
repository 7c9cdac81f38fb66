#include "support/FreePort.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

namespace {

constexpr int firstPort = 22000, lastPort = 32000;

bool nobodyListens(int port) {
    const int handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int reuse = 1;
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
    for (int port = begin; port < lastPort; ++port)
        if (take(port)) return;
    for (int port = firstPort; port < begin; ++port)
        if (take(port)) return;
    throw std::runtime_error("no free port");
}

FreePort::~FreePort() {
    close(m_lock);
}

bool FreePort::take(int port) {
    const std::string path = "/tmp/test-port-" + std::to_string(port) + ".lock";
    const int lock = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (lock < 0) return false;
    if (flock(lock, LOCK_EX | LOCK_NB) != 0 || !nobodyListens(port)) {
        close(lock);
        return false;
    }
    m_lock = lock;
    m_port = port;
    return true;
}
