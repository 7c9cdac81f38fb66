#include <QCoreApplication>
#include <clocale>
#include <csignal>
#include <cstdio>

#include "Server/DcmStoreSCP.h"
#include "platform/Installation.h"

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    setlocale(LC_NUMERIC, "C");
    signal(SIGPIPE, SIG_IGN);
    // With Nagle's algorithm every object waits 40 ms for nothing; the toolkit reads this at each
    // association.
    qputenv("TCP_NODELAY", "1");
    QString error;
    if (!Installation::prepare(&error)) {
        fprintf(stderr, "%s\n", qPrintable(error));
        return 1;
    }
    DcmStoreSCP server;
    return server.Start() ? 0 : 1;
}
