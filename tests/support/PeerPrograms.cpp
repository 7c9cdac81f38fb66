/*
 * Runs DCMTK's server programs as peers for tests. A configuration file is written first where one
 * is needed, then PeerProgram starts the process and waits until its port accepts connections.
 * ArchiveProgram and PrinterProgram only choose the program, its configuration and its arguments.
 */
#include "support/PeerPrograms.h"

#include <QDir>
#include <QFile>
#include <QTcpSocket>
#include <stdexcept>

namespace {

bool answers(int port) {
    QTcpSocket socket;
    socket.connectToHost("127.0.0.1", quint16(port));
    return socket.waitForConnected(200);
}

QString writeArchiveConfiguration(const QString& folder, int targetPort) {
    QDir().mkpath(folder + "/images");
    QFile file(folder + "/archive.cfg");
    if (!file.open(QIODevice::WriteOnly)) throw std::runtime_error("cannot write archive.cfg");
    // The archive keeps its images below the folder and lets any caller read and write. A retrieve
    // to the title TARGET is sent to targetPort on this computer.
    file.write(QStringLiteral("MaxPDUSize = 16384\nMaxAssociations = 16\n"
                              "HostTable BEGIN\ntarget = (TARGET, localhost, %1)\nHostTable END\n"
                              "VendorTable BEGIN\nVendorTable END\n"
                              "AETable BEGIN\nARCHIVE %2/images RW (200, 1024mb) ANY\nAETable END\n")
                   .arg(targetPort)
                   .arg(folder)
                   .toUtf8());
    return file.fileName();
}

QString writePrinterConfiguration(const QString& folder, int port) {
    QDir().mkpath(folder);
    QFile file(folder + "/printer.cfg");
    if (!file.open(QIODevice::WriteOnly)) throw std::runtime_error("cannot write printer.cfg");
    // Unlike the archive, the printer gets its port from this file, so it must be the one that
    // PeerProgram waits for.
    file.write(QStringLiteral("[[GENERAL]]\n[DATABASE]\nDirectory = %1\n[PRINT]\nDirectory = %1\n"
                              "[[COMMUNICATION]]\n[FILM]\nType = LOCALPRINTER\nHostname = localhost\n"
                              "Aetitle = FILM\nPort = %2\nDisplayFormat = 1,1\nFilmSizeID = 14INX17IN\n"
                              "MediumType = PAPER\\CLEAR FILM\\BLUE FILM\nMagnificationType = NONE\n"
                              "FilmDestination = MAGAZINE\\PROCESSOR\nBorderDensity = 150\\BLACK\n"
                              "EmptyImageDensity = 0\\BLACK\nMaxDensity = 320\nMinDensity = 20\n"
                              "SupportsTrim = true\nSupportsDecimateCrop = false\nSupportsImageSize = true\n"
                              "Supports12Bit = true\n")
                   .arg(folder)
                   .arg(port)
                   .toUtf8());
    return file.fileName();
}

}  // namespace

PeerProgram::PeerProgram(const QString& program, QStringList arguments, const QString& folder,
                         const FreePort& port)
    : m_port(quint16(int(port))) {
    QDir().mkpath(folder);
    // The text is replaced anywhere in an argument, also within a longer one, so a folder's path
    // must not contain PORT in capitals.
    arguments.replaceInStrings("PORT", QString::number(m_port));
    m_process.setWorkingDirectory(folder);
    m_process.setStandardOutputFile(QProcess::nullDevice());
    m_process.setStandardErrorFile(folder + "/errors.txt");
    m_process.start(program, arguments);
    if (!m_process.waitForStarted()) throw std::runtime_error("cannot start " + program.toStdString());
    // The wait of 50 ms is both the gap between two tries and the check that the program still
    // runs. A program that ends early, for example over a bad configuration, is thus reported at
    // once. With connections refused immediately, 1200 tries take about a minute.
    for (int i = 0; i < 1200 && !answers(m_port); ++i)
        if (m_process.waitForFinished(50)) throw std::runtime_error(program.toStdString() + " has ended");
}

PeerProgram::~PeerProgram() {
    m_process.kill();
    // Waits until the process is really gone, so that its port and files are no longer in use
    // afterwards.
    m_process.waitForFinished();
}

// The configuration is written while the arguments are put together, hence before the program
// starts. Since m_port is passed on here, it must be initialised before m_program.
ArchiveProgram::ArchiveProgram(const QString& folder, int targetPort)
    : m_program("dcmqrscp", {"-c", writeArchiveConfiguration(folder, targetPort), "PORT"}, folder, m_port) {}

// The name after -p selects the [FILM] section of the configuration. The port is written into that
// file, so m_port must be ready before m_program here as well.
PrinterProgram::PrinterProgram(const QString& folder)
    : m_program("dcmprscp", {"-c", writePrinterConfiguration(folder, m_port), "-p", "FILM"}, folder, m_port) {
}
