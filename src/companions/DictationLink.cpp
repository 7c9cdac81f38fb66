/*
 * Hands studies from the viewer to Murmel, a separate program. Dictate keeps one study and a timer
 * tries to send it until Murmel has taken it or the deadline has passed. Send writes the study
 * into a pipe and then posts a message to Murmel's mailbox; answers come back through the same
 * pipe to TakeAnswer.
 */
#include "companions/DictationLink.h"

#include <utility>

#include "core/Logger.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "platform/Program.h"

namespace {

// All in milliseconds.
constexpr int startTime = 10000, attemptPause = 100, pipeDelay = 2000, endTime = 2000;

}  // namespace

DictationLink::DictationLink(QObject* parent) : QObject(parent) {
    m_murmel.setProcessChannelMode(QProcess::ForwardedChannels);
    m_attempts.setInterval(attemptPause);
    connect(&m_attempts, &QTimer::timeout, this, &DictationLink::Attempt);
}

DictationLink::~DictationLink() {
    if (m_murmel.state() == QProcess::NotRunning) return;
    m_murmel.terminate();
    // If Murmel has not ended by then, the destructor of QProcess kills it.
    m_murmel.waitForFinished(endTime);
}

void DictationLink::StartMurmel() {
    // The process state covers the time in which Murmel starts but has no mailbox yet; the mailbox
    // covers a Murmel that someone else has started.
    if (m_murmel.state() != QProcess::NotRunning || Mailbox::find(Messages::dictation)) return;
    const QString program = Program::find("Murmel");
    m_murmel.start(program, QStringList());
    TLogger::getInstance()->Log(LOG_DEBUG, "Murmel has been started from: " + program);
}

void DictationLink::Dictate(const TDictateData& data) {
    StartMurmel();
    // A study still waiting is overwritten, and the new one gets the full ten seconds.
    m_waiting = data;
    m_deadline.setRemainingTime(startTime);
    m_attempts.start();
    Attempt();
}

// Runs only while a study is waiting: the timer is stopped before m_waiting is emptied.
void DictationLink::Attempt() {
    const bool isSent = Send(DictateDataToJSON(*m_waiting));
    if (!isSent && !m_deadline.hasExpired()) return;
    m_attempts.stop();
    // The study is taken out before Failed is emitted, so a receiver can call Dictate at once
    // without its new study being erased.
    const TDictateData data = *std::move(m_waiting);
    m_waiting.reset();
    if (isSent) return;
    TLogger::getInstance()->LogError("Murmel does not answer; nothing was dictated.", "Dictation");
    emit Failed(data.DictationName);
}

// Reads all answers before it emits any: a receiver may dictate again, which can replace the pipe.
void DictationLink::TakeAnswer() {
    QList<TDictateAnswer> problems;
    while (const std::optional<QByteArray> bytes = m_pipe->read(0)) {
        const auto answer = JSONToDictateAnswer(MailMessage{0, bytes->size() / 2, 0, *bytes}.text());
        if (answer && answer->problem != TDictateAnswer::None) problems << *answer;
    }
    for (const TDictateAnswer& answer : std::as_const(problems)) emit Refused(answer);
}

bool DictationLink::Send(const QString& text) {
    const quint32 murmel = Mailbox::find(Messages::dictation);
    // Without a mailbox Murmel is not ready yet; the timer tries again.
    if (!murmel) return false;
    if (!m_pipe || !m_pipe->isConnected()) {
        m_pipe = MessagePipe::connectTo(UserPipe(Messages::dictationPipe), 0);
        if (m_pipe) connect(m_pipe.get(), &MessagePipe::messageReady, this, &DictationLink::TakeAnswer);
    }
    // The text is written first, since Murmel reads it when the message comes.
    if (m_pipe && m_pipe->write(MailMessage::withText(0, text).bytes, pipeDelay))
        return Mailbox::post(murmel, {.number = Messages::dictate});
    // A pipe that failed is dropped, so that the next attempt connects anew.
    m_pipe.reset();
    return false;
}
