#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QSaveFile>
#include <algorithm>
#include <string>

#include "platform/Folders.h"
#include "serveradmin/model/ServerControl.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "serveradmin/model/TextUtilities.h"
#include "servercontrol/halvex_api.h"

#define HALVEX_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr int longestStartMs = 5000;

uint32_t answer(uint32_t status, const std::string& text, char16_t* error, uint32_t errlen) {
    if (!error || errlen == 0) return status;
    const std::u16string wide = Utf8ToWide(text);
    const size_t length = std::min<size_t>(wide.size(), errlen - 1);
    std::copy_n(wide.begin(), length, error);
    error[length] = u'\0';
    return status;
}

uint32_t ask(DcmPipeCommand command, char16_t* error, uint32_t errlen) {
    std::string text;
    const uint32_t status = AskServer(command, &text);
    return answer(status, text, error, errlen);
}

}  // namespace

HALVEX_EXPORT uint32_t GetStatus(char16_t* error, uint32_t errlen) {
    return ask(PipeIsRunning, error, errlen);
}

HALVEX_EXPORT uint32_t GetProcessType(char16_t* error, uint32_t errlen) {
    return ask(PipeMode, error, errlen);
}

HALVEX_EXPORT uint32_t Start(char16_t* error, uint32_t errlen) {
    if (IsServerThere()) return ask(PipeIsRunning, error, errlen);
    ServerControl control;
    const ServerControl::Result launched = control.LaunchServer(ServerControl::InstalledMode());
    if (!launched.succeeded()) return answer(serverUnreachable, launched.reason, error, errlen);
    if (control.WaitForServer(longestStartMs)) return ask(PipeIsRunning, error, errlen);
    const std::string reason = control.StartFailure();
    return answer(serverUnreachable, reason.empty() ? "The server does not answer." : reason, error, errlen);
}

HALVEX_EXPORT uint32_t Stop(char16_t* error, uint32_t errlen) {
    std::string text;
    const uint32_t mode = AskServer(PipeMode, &text);
    if (mode == PipeApplicationMode) return ask(PipeStop, error, errlen);
    if (mode != PipeServiceMode) return answer(mode, text, error, errlen);
    const ServerControl::Result stopped = ServerControl().StopServer();
    return stopped.succeeded() ? answer(0, {}, error, errlen)
                               : answer(serverUnreachable, stopped.reason, error, errlen);
}

// One for each call, as long as there are some. What a user has heard stands in his own folder, so that the
// next viewer does not tell it again.
HALVEX_EXPORT uint32_t GetNotice(char16_t* notice, uint32_t length) {
    constexpr qint64 dayMs = 24 * 3600 * 1000;
    static const QString file = Folders::userConfig() + "ServerNotices";
    static qint64 heard = [] {
        QFile former(file);
        const qint64 time = former.open(QFile::ReadOnly) ? former.readAll().toLongLong() : 0;
        return std::max(time, QDateTime::currentMSecsSinceEpoch() - dayMs);
    }();
    const QList<ServerNotice> notices = ServerNotice::After(heard);
    if (notices.isEmpty()) return answer(0, {}, notice, length);
    heard = notices.first().time;
    QDir().mkpath(Folders::userConfig());
    QSaveFile now(file);
    if (now.open(QFile::WriteOnly) && now.write(QByteArray::number(heard)) > 0) now.commit();
    return answer(1, (QStringList(notices.first().kind) + notices.first().values).join('\n').toStdString(),
                  notice, length);
}
