#include <QCoreApplication>
#include <clocale>
#include <csignal>
#include <cstdio>

#include "Server/QuorinService.h"
#include "platform/Installation.h"
#include "platform/Machine.h"
#include "platform/TerminationSignals.h"

int main(int argc, char** argv) {
    TerminationSignals::block();
    signal(SIGPIPE, SIG_IGN);
    // A limit of the file size must not end the server: the write fails instead, and the sender hears of it.
    signal(SIGXFSZ, SIG_IGN);
    // With Nagle's algorithm every object waits 40 ms for nothing. The toolkit reads this variable at each
    // association.
    qputenv("TCP_NODELAY", "1");
    Machine::keepFreedMemory();

    QCoreApplication application(argc, argv);
    setlocale(LC_NUMERIC, "C");
    Installation::closeFilesToOthers();
    QString error;
    if (!Installation::prepare(&error)) {
        fprintf(stderr, "%s\n", qPrintable(error));
        return 1;
    }
    return QuorinService().ProcessCommandLine(application.arguments().mid(1));
}
