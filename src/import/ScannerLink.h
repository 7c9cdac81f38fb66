#pragma once

#include <QObject>
#include <QTimer>
#include <functional>
#include <memory>

#include "platform/Mailbox.h"
#include "platform/MessagePipe.h"

/// Connects the import window with Brisk, the program that scans. Brisk runs while the link is open.
class ScannerLink : public QObject {
    Q_OBJECT
public:
    explicit ScannerLink(QObject* parent = nullptr);

    void Open();
    void Close();
    /// Scans one page to "PREFIXtwain.bmp", or all that the scanner has to "PREFIX(1).bmp" and so on.
    void Scan(const QString& prefix, bool isOneFile);
    void SelectSource();
    bool IsScanning() const { return m_isScanning; }

signals:
    void Scanned(const QStringList& files);
    /// Pages scanned before the failure come with Scanned. An empty text: the user has cancelled the scan.
    void Failed(const QString& problem);
    void Changed();  ///< a scan has begun or ended

private:
    /// Calls `request` as soon as Brisk answers; it may still be starting.
    void WhenReady(const std::function<void(quint32 brisk)>& request);
    void TakeAnswer(quint32 number);
    bool IsOwn(const QString& file) const { return !m_prefix.isEmpty() && file.startsWith(m_prefix); }
    void SetScanning(bool isScanning);

    Mailbox m_mailbox;
    std::unique_ptr<MessagePipe> m_pipe;
    QString m_prefix;  ///< beginning of the names of the files that this window has asked for
    bool m_isScanning = false;
    QTimer m_watch;  ///< checks that Brisk still runs while it scans
};
