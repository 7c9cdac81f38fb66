/*
 * Sends scan requests to the scanning program and turns its answers into signals. Texts go through
 * a named pipe and short messages through a mailbox, so a request needs both, and WhenReady waits
 * until the other side has them. m_isScanning spans the time from Scan to the answer, a failure or
 * Close, and SetScanning alone changes it, to keep it in step with the watch timer and Changed.
 */
#include "import/ScannerLink.h"

#include <QDeadlineTimer>
#include <QJsonArray>
#include <QJsonDocument>

#include "core/Logger.h"
#include "platform/Messages.h"
#include "platform/Program.h"

namespace {

// Milliseconds: with a pause of 100, about 50 attempts fit into the 5000 allowed for the start.
constexpr int startTime = 5000, attemptPause = 100, pipeDelay = 2000, watchInterval = 1000;

QStringList namesOf(const QString& json) {
    QStringList names;
    for (const QJsonValue& name : QJsonDocument::fromJson(json.toUtf8()).array()) names << name.toString();
    if (names.isEmpty()) TLogger::getInstance()->LogError("Unable to parse JSON: " + json, "WMTwainNative");
    return names;
}

}  // namespace

ScannerLink::ScannerLink(QObject* parent)
    : QObject(parent), m_mailbox(Messages::importForm, [this](const MailMessage& message) {
          TakeAnswer(message.number);
          return qint64(1);
      }) {
    m_watch.setInterval(watchInterval);
    connect(&m_watch, &QTimer::timeout, this, [this] {
        if (Mailbox::find(Messages::scanner)) return;
        // This also stops the watch, so the end of the program is reported once and not at every
        // tick.
        SetScanning(false);
        emit Failed("Brisk has ended.");
    });
}

void ScannerLink::Open() {
    if (!m_mailbox.open()) TLogger::getInstance()->LogError(m_mailbox.errorString(), "Import");
    // A running instance is used as it is. After a start nothing is awaited here; WhenReady does
    // that when a request comes.
    if (Mailbox::find(Messages::scanner)) return;
    QString error;
    if (!Program::start("Brisk", {}, &error))
        TLogger::getInstance()->LogError("Failed to start Brisk. " + error, "Import");
}

void ScannerLink::Close() {
    // Without a prefix IsOwn() accepts no file.
    m_prefix.clear();
    m_mailbox.close();
    m_pipe.reset();
    SetScanning(false);
}

void ScannerLink::WhenReady(const std::function<void(quint32)>& request) {
    auto* attempt = new QTimer(this);
    // The deadline is made once, when the lambda is created, so it counts from the request and not
    // from each attempt.
    connect(attempt, &QTimer::timeout, this, [this, attempt, request, deadline = QDeadlineTimer(startTime)] {
        const quint32 brisk = Mailbox::find(Messages::scanner);
        // An existing pipe is kept while it is connected; one left from an ended program is
        // replaced.
        if (brisk && (!m_pipe || !m_pipe->isConnected()))
            m_pipe = MessagePipe::connectTo(UserPipe(Messages::scannerPipe), 0);
        const bool isReady = brisk && m_pipe;
        // Tries again at the next tick, unless time is up or Close() was called. In the latter
        // case the wait ends without Failed.
        if (!isReady && !deadline.hasExpired() && m_mailbox.isOpen()) return;
        // Deleted later, because this code runs inside the timer's own signal. Stopping it keeps
        // the request from being made twice.
        attempt->deleteLater();
        attempt->stop();
        if (isReady) return request(brisk);
        SetScanning(false);
        if (m_mailbox.isOpen()) emit Failed("Failed to open the named pipe.");
    });
    attempt->start(attemptPause);
}

void ScannerLink::Scan(const QString& prefix, bool isOneFile) {
    if (m_isScanning) return;
    TLogger::getInstance()->Log(LOG_DEBUG, isOneFile ? "Starting TWAIN FILE mode acquisition."
                                                     : "Starting TWAIN NATIVE mode acquisition.");
    m_prefix = prefix;
    // Set before the wait, so that another Scan() is refused while the program is still starting.
    SetScanning(true);
    // The watch begins after the message was posted. During the start the program cannot be found
    // yet, and the watch would take that for its end.
    WhenReady([this, prefix, isOneFile](quint32 brisk) {
        // The text is written first, since Brisk reads it when the message comes.
        if (m_pipe->write(MailMessage::withText(0, prefix).bytes, pipeDelay) &&
            Mailbox::post(brisk, {.number = isOneFile ? Messages::scanToFile : Messages::scan}))
            return m_watch.start();
        SetScanning(false);
        emit Failed("Failed to write to the named pipe.");
    });
}

void ScannerLink::SelectSource() {
    if (m_isScanning) return;
    WhenReady([](quint32 brisk) { Mailbox::post(brisk, {.number = Messages::selectSource}); });
}

void ScannerLink::TakeAnswer(quint32 number) {
    // The message just announces the text, which has to be fetched from the pipe even when the
    // answer turns out to be for another window.
    const std::optional<QByteArray> bytes = m_pipe ? m_pipe->read(pipeDelay) : std::nullopt;
    if (!bytes) return;
    const QString text = MailMessage{number, bytes->size() / 2, 0, *bytes}.text();
    // scanDone brings a JSON list of files; other answers that are no error bring a single file
    // name as plain text.
    if (number != Messages::scanError) {
        // Brisk also finishes a scan for a window that has been closed: its pages are another patient's.
        QStringList files = number == Messages::scanDone ? namesOf(text) : QStringList(text);
        files.removeIf([this](const QString& file) { return !IsOwn(file); });
        // Returns before SetScanning(false), so another window's pages do not end the scan that
        // this one waits for.
        if (files.isEmpty()) return;
        SetScanning(false);
        return emit Scanned(files);
    }
    SetScanning(false);
    if (!text.isEmpty()) TLogger::getInstance()->LogError(text, "Brisk");
    emit Failed(text);
}

void ScannerLink::SetScanning(bool isScanning) {
    if (!isScanning) m_watch.stop();
    // Changed is emitted on a real change alone, since Close() and the failure paths may switch
    // off what is off already.
    if (std::exchange(m_isScanning, isScanning) != isScanning) emit Changed();
}
