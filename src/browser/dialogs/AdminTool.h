#pragma once

#include <QObject>
#include <QTimer>

/// Starts the server's configuration program, which brings itself to the front when it runs already, and
/// tells when it has ended.
class AdminTool : public QObject {
    Q_OBJECT
public:
    explicit AdminTool(QObject* parent = nullptr);

    static bool IsInstalled();
    /// False with a line in the log when it could not be started.
    bool Start();

signals:
    void Ended();

private:
    void tmServerAdminToolTimer();

    QTimer m_tmServerAdminTool;
};
