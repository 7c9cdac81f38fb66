#pragma once

#include <QObject>
#include <QPointer>
#include <QTimer>

#include "platform/Mailbox.h"
#include "platform/MessagePipe.h"

/// Receives the viewer's requests in a companion program. The viewer writes a text into a pipe, then posts a
/// message to a mailbox. Only programs of the same user can do so. platform/Messages.h has the names of pipes
/// and mailboxes.
class RequestInbox : public QObject {
    Q_OBJECT
public:
    /// `partner` is the mailbox of the window that the companion works for.
    RequestInbox(const QString& mailbox, const QString& pipe, const QString& partner);

    bool Open(QString* error);
    /// Writes a text back; false when the viewer does not take it.
    bool Answer(const QString& text);

signals:
    /// `text` is the newest one that was not read yet; older ones are dropped. Empty when there is none.
    void Requested(quint32 number, const QString& text);
    /// The window that the companion works for has been closed.
    void Unneeded();

private:
    void Take(quint32 number);

    Mailbox m_mailbox;
    MessagePipeServer m_pipe;
    QPointer<MessagePipe> m_client;
    QString m_text;
    QTimer m_heartbeat;
};
