#pragma once

#include <QObject>
#include <QThreadPool>

#include "companions/RequestInbox.h"
#include "companions/ScanForm.h"

/// Scans for the viewer's import window. Requests come through a mailbox, the places for their files and the
/// answers through a pipe. While one request is handled, others get the answer that the scanner is busy.
class ScanRequests : public QObject {
    Q_OBJECT
public:
    explicit ScanRequests(QObject* parent = nullptr);
    ~ScanRequests() override;

    bool Open(QString* error) { return m_inbox.Open(error); }

signals:
    /// The import window has been closed.
    void Unneeded();

private:
    void Take(quint32 number, const QString& prefix);
    void Handle(quint32 number, const QString& prefix);
    /// Asks for scanner and settings; `then` hears whether the user has chosen.
    void Choose(bool scans, std::function<void(bool chosen)> then);
    void Scan(const QString& prefix, bool isOneFile);
    void Reply(quint32 number, const QString& text);

    RequestInbox m_inbox;
    bool FLocked = false;
    std::optional<ScanChoice> m_choice;
    TScanForm* m_form = nullptr;
    QThreadPool m_pool;  ///< has one thread, since SANE must be used by one thread only
};
