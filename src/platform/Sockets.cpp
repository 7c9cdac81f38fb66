#include "platform/Sockets.h"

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
    for (const QString& name : QDir("/proc/self/fd").entryList(QDir::AllEntries | QDir::System)) {
        bool isNumber = false;
        const int descriptor = name.toInt(&isNumber);
        tcp_info info = {};
        socklen_t size = sizeof(info);
        if (isNumber && getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
            info.tcpi_state != TCP_LISTEN)
            endAll(descriptor);
    }
}

void Sockets::acknowledgeAtOnce(int socket) {
    const int value = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_QUICKACK, &value, sizeof value);
}
