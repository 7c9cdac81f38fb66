#pragma once

#include <QProcess>
#include <functional>

#include "serveradmin/model/DcmConfiguration.h"
#include "support/FreePort.h"
#include "support/TestInstallation.h"

/// Runs the storage server Quorin in an installation of its own, as a process that others talk to.
class QuorinProcess {
public:
    /// Writes server.xml with a free port and what `change` does to it, and starts the server. Throws
    /// std::runtime_error when it does not answer.
    explicit QuorinProcess(const std::function<void(DcmConfiguration&)>& change = {});
    /// Also limits the size of each file that the server writes, in KB, as on a full disc.
    QuorinProcess(const std::function<void(DcmConfiguration&)>& change, int largestFileKb);
    ~QuorinProcess();

    void start();
    /// Ends the server by a signal. True when it has ended normally in this time.
    bool stop(int timeoutMs = 60000);
    void kill();
    /// The server's exit code. Waits until somebody else has stopped it; -1 when it still runs after a
    /// minute.
    int exitCode();
    bool isRunning() const { return m_process.state() == QProcess::Running; }

    int port() const { return m_port; }
    qint64 pid() const { return m_process.processId(); }
    QString path(const QString& name) const { return m_installation.path("data/" + name); }
    /// Every object in the image box, in the order of the names.
    QStringList storedFiles() const;
    /// Files that are neither objects nor the database. Waits up to a minute for them to disappear.
    QStringList leftovers() const;
    QString log() const;
    /// The lines that sqlite3 prints for a statement on the study database.
    QStringList query(const QString& sql) const;

    /// Sends with DCMTK's storescu and returns its exit code.
    int send(const QStringList& files, const QStringList& options = {}) const;

private:
    TestInstallation m_installation;
    FreePort m_freePort;
    int m_port = 0;
    int m_largestFileKb = 0;
    QProcess m_process;
};

/// The pixels of a file as DCMTK decodes them, every frame, plain little endian.
QByteArray decodedPixels(const QString& file);
