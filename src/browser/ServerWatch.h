#pragma once

#include <QDateTime>
#include <QObject>
#include <QTimer>
#include <functional>
#include <memory>

class TServerCtrl;

/// Looks every ten seconds whether the local storage server answers, and starts it when it does not. The
/// calls run beside the UI thread, one at a time.
class ServerWatch : public QObject {
    Q_OBJECT
public:
    explicit ServerWatch(QObject* parent = nullptr);
    ~ServerWatch() override;

    void Start();
    bool IsRunning() const { return FServerHasStarted; }
    /// What the server says, for people.
    QString Text() const { return m_text; }
    /// On which it listens; its settings can name another one by now.
    QString Port() const { return m_port; }
    /// What it has told since the last look, a line for each. What kept it from its work goes when it runs
    /// again.
    QStringList News() const;
    /// Somebody has looked at them: no viewer tells them again.
    void ForgetNews();
    /// For news of studies: the name that people know one by.
    std::function<QString(const QString& studyUid)> NameOfStudy;
    /// Answers at once when the last beat found the server; otherwise makes one more.
    void Ensure(const std::function<void(bool running)>& then);
    /// After a change of its configuration.
    void Restart();

signals:
    void Changed();
    void Told(const QString& news);
    void Beaten();                ///< after each beat, whatever it found
    void ConfigurationChanged();  ///< its settings are others now, or its configuration program has run

private:
    struct Answer {
        bool running = false;
        QString text, port;
        QList<QStringList> notices;
    };
    void TimerServerHeartbeatTimer();
    void Take(const Answer& answer);
    void TakeNews(const QList<QStringList>& notices);

    QTimer TimerServerHeartbeat;
    std::shared_ptr<TServerCtrl> FServerCtrl;
    QList<std::function<void(bool)>> m_waiting;
    QString m_text, m_port;
    QList<QStringList> m_news;
    QDateTime m_configured;  ///< the time of its settings
    bool m_beating = false;
    bool m_isConfigured = false;  ///< by the server's configuration program, right now
    bool FServerHasStarted = false;
    bool FServerErrorLogged = false;
    bool FServerIgnoreError = true;  ///< the server may need one more beat to start
};
