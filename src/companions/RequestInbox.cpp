/*
 * Joins a pipe, which brings texts, with a mailbox, whose messages say that a text is to be
 * handled. The newest text is kept until a message arrives, then handed out once with the
 * message's number. Answers go back through the same pipe client.
 */
#include "companions/RequestInbox.h"

#include <sys/stat.h>

#include <utility>

namespace {

constexpr int heartbeat = 10000;
constexpr int pipeDelay = 2000;

}  // namespace

RequestInbox::RequestInbox(const QString& mailbox, const QString& pipe, const QString& partner)
    : m_mailbox(mailbox,
                [this](const MailMessage& message) {
                    // The work is queued, so the sender gets its 1 at once and does not wait for
                    // it.
                    QTimer::singleShot(0, this, [this, number = message.number] { Take(number); });
                    return qint64(1);
                }),
      m_pipe(UserPipe(pipe)) {
    connect(&m_pipe, &MessagePipeServer::connected, this, [this](MessagePipe* client) {
        m_client = client;
        m_text.clear();
    });
    connect(&m_pipe, &MessagePipeServer::received, this, [this](MessagePipe* client, const QByteArray& text) {
        // Texts from a client that a newer one has replaced are ignored.
        if (client == m_client) m_text = MailMessage{0, text.size() / 2, 0, text}.text();
    });
    connect(&m_heartbeat, &QTimer::timeout, this, [this, partner] {
        if (!Mailbox::find(partner)) emit Unneeded();
    });
    m_heartbeat.start(heartbeat);
}

bool RequestInbox::Open(QString* error) {
    const mode_t before = umask(077);  // the texts name patients and places for files
    const bool isServing = m_pipe.listen();
    // The mask holds for the whole process, so it is restored at once.
    umask(before);
    if (!isServing) {
        *error = m_pipe.errorString();
        return false;
    }
    if (m_mailbox.open()) return true;
    *error = m_mailbox.errorString();
    return false;
}

void RequestInbox::Take(quint32 number) {
    // The viewer has written the text before it posted the message, but Qt may not have delivered the text
    // yet.
    m_pipe.takeWaiting();
    if (m_client) m_client->read(0);
    // Emptying the text keeps a second message from repeating the same request.
    emit Requested(number, std::exchange(m_text, {}));
}

bool RequestInbox::Answer(const QString& text) {
    return m_client && m_client->write(MailMessage::withText(0, text).bytes, pipeDelay);
}
