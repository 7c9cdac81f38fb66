#pragma once

#include <QObject>
#include <QPointer>
#include <QThreadPool>
#include <QTimer>

#include "companions/ScanForm.h"
#include "platform/Mailbox.h"
#include "platform/MessagePipe.h"

/// Scans for the viewer's import window. Requests come through a mailbox, the places for their files and the
/// answers through a pipe; one request at a time, others are dropped.
class ScanRequests : public QObject {
    Q_OBJECT
public:
    explicit ScanRequests(QObject* parent = nullptr);
    ~ScanRequests() override;

    bool Open(QString* error);

signals:
    /// The import window has gone.
    void Unneeded();

private:
    void Take(quint32 number);
    void Handle(quint32 number, const QString& prefix);
    /// Asks for scanner and settings; `then` hears whether the user has chosen.
    void Choose(bool scans, std::function<void(bool chosen)> then);
    void Scan(const QString& prefix, bool isOneFile);
    void Reply(quint32 number, const QString& text);

    Mailbox m_mailbox;
    MessagePipeServer m_pipe;
    QPointer<MessagePipe> m_client;
    QString m_prefix;  ///< the newest one that has come
    bool FLocked = false;
    std::optional<ScanChoice> m_choice;
    TScanForm* m_form = nullptr;
    QTimer m_heartbeat;
    QThreadPool m_pool;  ///< of one thread, as SANE wants it
};
