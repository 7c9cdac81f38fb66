#pragma once

#include <QObject>
#include <QPointer>
#include <QTimer>

#include "platform/Mailbox.h"
#include "platform/MessagePipe.h"

/// Takes the viewer's requests to a companion program: the viewer writes a text into a pipe, then posts a
/// message. Only programs of the same user can do so. The names are in platform/Messages.h.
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
    /// The partner has gone.
    void Unneeded();

private:
    void Take(quint32 number);

    Mailbox m_mailbox;
    MessagePipeServer m_pipe;
    QPointer<MessagePipe> m_client;
    QString m_text;
    QTimer m_heartbeat;
};
