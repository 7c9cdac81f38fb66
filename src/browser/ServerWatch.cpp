#include "browser/ServerWatch.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QPointer>
#include <QThreadPool>
#include <array>

#include "browser/ServerNews.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "network/ServerCtrl.h"
#include "network/forms/RequestErrors.h"
#include "platform/InstanceLock.h"
#include "platform/Messages.h"
#include "ui/MessageDialog.h"

namespace {

constexpr char source[] = "Server Communication";

// One thread for all calls of the server, so that there are never two at a time.
QThreadPool& worker() {
    static QThreadPool pool;
    pool.setMaxThreadCount(1);
    return pool;
}

QDateTime timeOfSettings() {
    return QFileInfo(TConfig::GetInstance()->GetInfo()->ServerConfigFilePath()).lastModified();
}

}  // namespace

ServerWatch::ServerWatch(QObject* parent)
    : QObject(parent),
      FServerCtrl(std::make_shared<TServerCtrl>("halvex.dll")),
      m_configured(timeOfSettings()) {
    TimerServerHeartbeat.setInterval(10000);
    connect(&TimerServerHeartbeat, &QTimer::timeout, this, &ServerWatch::TimerServerHeartbeatTimer);
}

// Waits for a call under way, which must not outlive what it uses. Starting the server takes some seconds at
// most.
ServerWatch::~ServerWatch() {
    worker().waitForDone();
}

void ServerWatch::Start() {
    TimerServerHeartbeat.start();
    TimerServerHeartbeatTimer();
}

void ServerWatch::Ensure(const std::function<void(bool)>& then) {
    if (FServerHasStarted) return then(true);
    m_waiting.append(then);
    TimerServerHeartbeatTimer();
}

// Stops the server. The next check does not find it, and starts it again.
void ServerWatch::Restart() {
    worker().start([server = FServerCtrl] { server->Stop(nullptr, 0); });
    FServerHasStarted = false;
    TimerServerHeartbeatTimer();
}

void ServerWatch::TimerServerHeartbeatTimer() {
    // While Steward runs, it alone starts and stops the server.
    const bool mayStart = !InstanceLock::isTaken(Messages::stewardLock);
    if (!mayStart) {
        m_isConfigured = true;
    } else {
        // The time of the settings also shows changes by a Steward that ran only between two checks.
        const QDateTime now = timeOfSettings();
        const bool hasNewSettings = std::exchange(m_configured, now) != now;
        if (std::exchange(m_isConfigured, false) || hasNewSettings) {
            FServerHasStarted = false;  // so that its present port is logged
            emit ConfigurationChanged();
        }
    }
    if (m_beating) return;
    m_beating = true;
    worker().start([server = FServerCtrl, mayStart, self = QPointer<ServerWatch>(this)] {
        std::array<char16_t, 256> text{};
        quint32 status = server->GetStatus(text.data(), quint32(text.size()));
        if (mayStart && TServerCtrl::IsError(status))
            status = server->Start(text.data(), quint32(text.size()));
        text.back() = 0;
        Answer answer{status == TServerCtrl::IsReady, QString::fromUtf16(text.data()), {}, {}};
        if (const quint32 port = answer.running ? server->GetPort() : 0) answer.port = QString::number(port);
        for (QStringList notice = server->GetNotice(); !notice.isEmpty(); notice = server->GetNotice())
            answer.notices << notice;
        QMetaObject::invokeMethod(
            qApp,
            [self, answer] {
                if (self) self->Take(answer);
            },
            Qt::QueuedConnection);
    });
}

void ServerWatch::Take(const Answer& answer) {
    m_beating = false;
    TLogger* log = TLogger::getInstance();
    const QString planned = TConfig::GetInstance()->GetInfo()->GetServerSettings()->ServerPort,
                  port = answer.port.isEmpty() ? planned : answer.port;
    const bool changed = answer.running != FServerHasStarted || answer.text != m_text || port != m_port;
    if (answer.running) {
        if (!FServerHasStarted)
            log->Log(LOG_BASIC, source,
                     "The server is running on port " + port + "." +
                         (port == planned ? "" : " Port " + planned + " counts from its next start."));
        FServerErrorLogged = FServerIgnoreError = false;
    } else if (FServerIgnoreError) {
        FServerIgnoreError = false;
    } else if (!FServerErrorLogged) {
        if (answer.notices.isEmpty()) log->LogError(answer.text, source);
        FServerErrorLogged = true;
    }
    if (answer.running) m_news.removeIf(&IsAboutServersState);
    FServerHasStarted = answer.running;
    m_text = answer.text;
    m_port = port;
    if (changed) emit Changed();
    TakeNews(answer.notices);
    for (const auto& then : std::exchange(m_waiting, {})) then(answer.running);
    emit Beaten();
}

void ServerWatch::TakeNews(const QList<QStringList>& notices) {
    for (const QStringList& notice : notices) {
        // A server that cannot start gives its reason at each attempt. The reason is listed once, and no
        // longer counts when the server runs.
        if (IsAboutServersState(notice) && (FServerHasStarted || m_news.contains(notice))) continue;
        m_news.removeIf([&](const QStringList& former) { return IsContinuedBy(former, notice); });
        m_news << notice;
        TLogger::getInstance()->LogError(ServerNewsText(notice), source);
        emit Told(ServerNewsText(notice, NameOfStudy));
        if (IsAboutFullDisc(notice)) ShowWorkFailure(ServerNewsText(notice));
    }
}

QString ServerWatch::Text() const {
    return LocalizedReason(m_text);
}

QStringList ServerWatch::News() const {
    QStringList texts;
    for (const QStringList& notice : m_news) texts << ServerNewsText(notice, NameOfStudy);
    return texts;
}

void ServerWatch::ForgetNews() {
    if (m_news.isEmpty()) return;
    m_news.clear();
    worker().start([server = FServerCtrl] { server->ForgetNotices(); });
    emit Changed();
}
