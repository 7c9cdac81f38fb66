/*
 * Goes through the process's own descriptors in /proc and shuts down both directions of those that
 * answer as TCP sockets and do not listen; the descriptors themselves stay open.
 */
#include "platform/TcpConnections.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <QDir>

void EndTcpConnections() {
    for (const QString& name : QDir("/proc/self/fd").entryList(QDir::AllEntries | QDir::System)) {
        bool isNumber = false;
        const int descriptor = name.toInt(&isNumber);
        tcp_info info = {};
        socklen_t size = sizeof(info);
        if (isNumber && getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
            info.tcpi_state != TCP_LISTEN)
            shutdown(descriptor, SHUT_RDWR);
    }
}
