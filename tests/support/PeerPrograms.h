#pragma once

#include <QProcess>
#include <QStringList>

#include "support/FreePort.h"

/// One of DCMTK's servers on a port of its own: it answers when the constructor returns, and ends with the
/// object.
class PeerProgram {
public:
    /// "PORT" in the arguments becomes the port. folder: where it runs; made when missing.
    PeerProgram(const QString& program, QStringList arguments, const QString& folder);
    ~PeerProgram();

    int port() const { return m_port; }

private:
    FreePort m_port;
    QProcess m_process;
};

/// A query and retrieve server with an empty archive below folder, called "ARCHIVE". It sends to "TARGET" at
/// targetPort.
class ArchiveProgram : public PeerProgram {
public:
    ArchiveProgram(const QString& folder, int targetPort);
};
