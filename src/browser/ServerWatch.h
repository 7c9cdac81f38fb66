#pragma once

#include <QDateTime>
#include <QObject>
#include <QTimer>
#include <functional>
#include <memory>

class TServerCtrl;

/// Looks every ten seconds whether the local storage server answers, and starts it when it does not,
/// unless an administrator has to (halvex_api.h). The calls run beside the UI thread, one at a time.
class ServerWatch : public QObject {
    Q_OBJECT
public:
    explicit ServerWatch(QObject* parent = nullptr);
    ~ServerWatch() override;

    void Start();
    bool IsRunning() const { return FServerHasStarted; }
    /// The server's status as a text for people.
    QString Text() const;
    /// The port on which the server listens. The settings can already name another one.
    QString Port() const { return m_port; }
    /// The server's notices since the user last looked, a line for each. Reasons why the server cannot work
    /// are dropped when it runs again.
    QStringList News() const;
    /// Call when the user has seen the news: no viewer shows them again.
    void ForgetNews();
    /// Gives the name by which people know a study, for news about it.
    std::function<QString(const QString& studyUid)> NameOfStudy;
    /// Tells `then` whether the server runs: at once when the last check has found it running, else after
    /// another check.
    void Ensure(const std::function<void(bool running)>& then);
    /// Restarts the server. Call after a change of its configuration.
    void Restart();

signals:
    void Changed();
    void Told(const QString& news);
    void Beaten();  ///< after each check of the server, whatever it found
    /// The server's settings have changed, or its configuration program has run.
    void ConfigurationChanged();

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
    QDateTime m_configured;  ///< when the server's settings were last written
    bool m_beating = false;
    bool m_isConfigured = false;  ///< Steward, which configures the server, ran at the last check
    bool FServerHasStarted = false;
    bool FServerErrorLogged = false;
    bool FServerIgnoreError = true;  ///< the next failure is not logged, since the server may be starting
};
