#include "platform/Sockets.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

void Sockets::endReading(int socket) {
    shutdown(socket, SHUT_RD);
}

void Sockets::endAll(int socket) {
    shutdown(socket, SHUT_RDWR);
}

void Sockets::close(int socket) {
    ::close(socket);
}

void Sockets::acknowledgeAtOnce(int socket) {
    const int value = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_QUICKACK, &value, sizeof value);
}
