/*
 * Starts and ends a real server process for the tests and looks at its results from outside: in
 * its folders, its log and its database. The constructor writes the configuration before it calls
 * start(), which returns only when the server answers, so a test can send at once. stop(), kill()
 * and start() can follow each other on the same installation, and the data stays in between.
 */
#include "QuorinProcess.h"

#include <signal.h>

#include <QCoreApplication>
#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QThread>
#include <stdexcept>

#include "ServerLib/DcmBaseSCP.h"
#include "codec/Codecs.h"
#include "platform/Installation.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/StatusPipeClient.h"

QuorinProcess::QuorinProcess(const std::function<void(DcmConfiguration&)>& change)
    : QuorinProcess(change, 0) {}

QuorinProcess::QuorinProcess(const std::function<void(DcmConfiguration&)>& change, int largestFileKb)
    : m_largestFileKb(largestFileKb) {
    Installation::prepare();
    DcmConfiguration configuration;
    configuration.server.general.port = uint16_t(m_freePort);
    configuration.server.logging.loglevel = 20000;
    if (change) change(configuration);
    // Read back after `change` has run, since a test may set a port of its own, as two servers
    // that know each other must.
    m_port = configuration.server.general.port;
    configuration.Save(GetConfigurationFile());
    start();
}

QuorinProcess::~QuorinProcess() {
    if (!stop()) kill();
}

void QuorinProcess::start() {
    const QString program = QCoreApplication::applicationDirPath() + "/Quorin";
    m_process.setStandardOutputFile(QProcess::nullDevice());
    m_process.setStandardErrorFile(QProcess::nullDevice());
    // The shell sets the limit and then becomes the server by exec, so the process ID and the
    // signals of m_process belong to the server. The program's path is passed as $0.
    if (m_largestFileKb > 0)
        m_process.start("bash",
                        {"-c", QString("ulimit -f %1; exec \"$0\" -c").arg(m_largestFileKb), program});
    else
        m_process.start(program, {"-c"});
    m_process.waitForStarted();
    QElapsedTimer timer;
    timer.start();
    // The port and the status pipe can answer in either order.
    while (!IsPortInUse(uint16_t(m_port)) || !IsServerThere()) {
        // The check with a timeout of 0 ends the wait as soon as the server exits, not only after
        // 60 seconds.
        if (timer.elapsed() > 60000 || m_process.waitForFinished(0))
            throw std::runtime_error("Quorin does not answer");
        QThread::msleep(20);
    }
}

bool QuorinProcess::stop(int timeoutMs) {
    // A server that has ended before counts as stopped, however it ended.
    if (!isRunning()) return true;
    m_process.terminate();
    return m_process.waitForFinished(timeoutMs) && m_process.exitStatus() == QProcess::NormalExit;
}

int QuorinProcess::exitCode() {
    return isRunning() && !m_process.waitForFinished(60000) ? -1 : m_process.exitCode();
}

void QuorinProcess::kill() {
    m_process.kill();
    m_process.waitForFinished();
}

QStringList QuorinProcess::storedFiles() const {
    QStringList files;
    // Without QDir::Hidden the iterator does not enter hidden folders, so the copies that wait in
    // .forwarding are not counted as stored.
    for (QDirIterator it(path("Tessaro_Database"), {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
         it.hasNext();)
        files += it.next();
    files.sort();
    return files;
}

QStringList QuorinProcess::leftovers() const {
    QStringList files;
    // The server deletes the received bytes a moment after it has answered the sender.
    for (int attempt = 0; attempt < 3000; ++attempt, QThread::msleep(20)) {
        // Each attempt begins anew, so the result is what the last look has found.
        files.clear();
        for (QDirIterator it(path("Tessaro_Database"), QDir::Files | QDir::Hidden,
                             QDirIterator::Subdirectories);
             it.hasNext();) {
            const QString file = it.next();
            // In .received the server notes for its next start which studies it writes to.
            if (!file.endsWith(".dcm") && !file.contains("Tessaro_Database.db") &&
                !file.contains("/.received/") && !file.endsWith("/.tessaro-storage"))
                files += file;
        }
        if (files.isEmpty()) break;
    }
    return files;
}

QString QuorinProcess::log() const {
    QFile file(path("Logs/dicom.log"));
    return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

QStringList QuorinProcess::query(const QString& sql) const {
    QProcess sqlite;
    sqlite.start("sqlite3", {path("Tessaro_Database/Tessaro_Database.db"), sql});
    sqlite.waitForFinished();
    return QString::fromUtf8(sqlite.readAllStandardOutput()).split('\n', Qt::SkipEmptyParts);
}

int QuorinProcess::send(const QStringList& files, const QStringList& options) const {
    return QProcess::execute(
        "storescu", QStringList{"-q"} + options + QStringList{"localhost", QString::number(m_port)} + files);
}

// An empty result means that the file could not be loaded or decoded, or has no pixels.
QByteArray decodedPixels(const QString& file) {
    Codecs::registerAll();
    DcmFileFormat object;
    if (object.loadFile(file.toUtf8().constData()).bad() ||
        object.getDataset()->chooseRepresentation(EXS_LittleEndianExplicit, nullptr).bad())
        return {};
    const Uint16* words = nullptr;
    const Uint8* bytes = nullptr;
    unsigned long count = 0;
    // Here `count` is in words of 16 bits, hence twice as many bytes. Pixels that are stored as
    // single bytes are found by the second call.
    if (object.getDataset()->findAndGetUint16Array(DCM_PixelData, words, &count).good() && words)
        return QByteArray(reinterpret_cast<const char*>(words), qsizetype(count * 2));
    if (object.getDataset()->findAndGetUint8Array(DCM_PixelData, bytes, &count).good() && bytes)
        return QByteArray(reinterpret_cast<const char*>(bytes), qsizetype(count));
    return {};
}
