#pragma once

#include <QProcess>
#include <QStringList>

#include "support/FreePort.h"

/// One of DCMTK's servers. It answers when the constructor returns, and ends with this object.
class PeerProgram {
public:
    /// The port replaces "PORT" in the arguments. The program runs in `folder`, which is made when missing.
    PeerProgram(const QString& program, QStringList arguments, const QString& folder, const FreePort& port);
    ~PeerProgram();

    quint16 port() const { return m_port; }

private:
    quint16 m_port;
    QProcess m_process;
};

/// A DICOM printer called "FILM", which takes films of 14INX17IN only and leaves each as "HG_*.dcm" in the
/// folder.
class PrinterProgram {
public:
    explicit PrinterProgram(const QString& folder);

    quint16 port() const { return m_program.port(); }

private:
    FreePort m_port;
    PeerProgram m_program;
};

/// A query and retrieve server with an empty archive below folder, called "ARCHIVE". It sends to "TARGET" at
/// targetPort.
class ArchiveProgram {
public:
    ArchiveProgram(const QString& folder, int targetPort);

    quint16 port() const { return m_program.port(); }

private:
    FreePort m_port;
    PeerProgram m_program;
};
