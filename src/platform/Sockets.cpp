/*
 * Ends TCP connections and tunes them through their bare descriptors, and looks up host names. The
 * functions keep no state; endAllConnections() finds the sockets by listing the process's open
 * descriptors.
 */
#include "platform/Sockets.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QDir>

void Sockets::endReading(int socket) {
    shutdown(socket, SHUT_RD);
}

void Sockets::endAll(int socket) {
    shutdown(socket, SHUT_RDWR);
}

void Sockets::close(int socket) {
    ::close(socket);
}

void Sockets::endAllConnections() {
    // Links to sockets have no target in the file system, and QDir lists such broken links only
    // with System.
    for (const QString& name : QDir("/proc/self/fd").entryList(QDir::AllEntries | QDir::System)) {
        bool isNumber = false;
        const int descriptor = name.toInt(&isNumber);
        tcp_info info = {};
        socklen_t size = sizeof(info);
        // The call fails for files, pipes and other sockets, so these are left alone.
        if (isNumber && getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
            info.tcpi_state != TCP_LISTEN)
            endAll(descriptor);
    }
}

void Sockets::acknowledgeAtOnce(int socket) {
    const int value = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_QUICKACK, &value, sizeof value);
}

std::string Sockets::hostName(const std::string& address) {
    addrinfo wanted = {}, *found = nullptr;
    // Only parses the address; a host name is returned unchanged.
    wanted.ai_flags = AI_NUMERICHOST;
    if (getaddrinfo(address.c_str(), nullptr, &wanted, &found) != 0) return address;
    char name[NI_MAXHOST] = "";
    const int result = getnameinfo(found->ai_addr, found->ai_addrlen, name, sizeof name, nullptr, 0, 0);
    freeaddrinfo(found);
    return result == 0 ? name : address;
}
