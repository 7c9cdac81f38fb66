#pragma once

#include <QProcess>
#include <QStringList>

#include "support/FreePort.h"

// One of DCMTK's servers on a port of its own, answering when the constructor returns, ended by the
// destructor.
class PeerProgram {
public:
    // "PORT" in the arguments becomes the port. folder: where it runs.
    PeerProgram(const QString& program, QStringList arguments, const QString& folder, const FreePort& port);
    ~PeerProgram();

    quint16 port() const { return quint16(portNumber); }

private:
    QProcess process;
    int portNumber;
};

// A query and retrieve server with an empty archive below folder, called "ARCHIVE"; it knows "TARGET" at
// targetPort.
class Archive {
public:
    Archive(const QString& folder, int targetPort);

    quint16 port() const { return program.port(); }

private:
    FreePort freePort;
    PeerProgram program;
};
