/*
 * Exports C functions that let another program start, stop and query the storage server and fetch
 * its notices. Each returns a number and can put a text into a UTF-16 buffer of the caller.
 * Queries go to the running server through AskServer, while starting and stopping a service use
 * ServerControl. Two variables last as long as the process: the time of the last notice handed
 * out, and whether Stop has ended the service.
 */
#include <QDateTime>
#include <QFile>
#include <algorithm>
#include <string>
#include <utility>

#include "platform/Folders.h"
#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/ServerControl.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "serveradmin/model/TextUtilities.h"
#include "servercontrol/halvex_api.h"

#define HALVEX_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr int longestStartMs = 5000;

// The time of the last notice that this process got. A notice that nobody has seen is given to the next
// process again.
qint64 lastTold = 0;

// Whether this process has stopped the service, and has not tried to start it since.
bool isStoppedHere = false;

// The length counts char16_t units, including the terminator: with 10, at most 9 units of text are
// copied and the rest is cut off. Without a buffer the text is dropped and the status still
// returned.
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
    // After a successful Stop in this process, one Start gets past the check below. std::exchange
    // clears the flag even if the launch then fails, so the next attempt gets the message.
    const int mode = ServerControl::InstalledMode();
    // The desktop would ask every user for an administrator's password.
    if (mode == 1 && Folders::isMachineWide() && !std::exchange(isStoppedHere, false))
        return answer(serverUnreachable,
                      "The storage server does not run. An administrator starts it: "
                      "sudo systemctl start Quorin",
                      error, errlen);
    ServerControl control;
    const ServerControl::Result launched = control.LaunchServer(mode);
    if (!launched.succeeded()) return answer(serverUnreachable, launched.reason, error, errlen);
    // Blocks the caller for up to five seconds.
    if (control.WaitForServer(longestStartMs)) return ask(PipeIsRunning, error, errlen);
    const std::string reason = control.StartFailure();
    return answer(serverUnreachable, reason.empty() ? "The server does not answer." : reason, error, errlen);
}

HALVEX_EXPORT uint32_t Stop(char16_t* error, uint32_t errlen) {
    std::string text;
    // The result is either a mode or an error status; the latter is returned with its text.
    const uint32_t mode = AskServer(PipeMode, &text);
    if (mode == PipeApplicationMode) return ask(PipeStop, error, errlen);
    if (mode != PipeServiceMode) return answer(mode, text, error, errlen);
    const ServerControl::Result stopped = ServerControl().StopServer();
    if (!stopped.succeeded()) return answer(serverUnreachable, stopped.reason, error, errlen);
    isStoppedHere = true;
    return answer(0, {}, error, errlen);
}

HALVEX_EXPORT uint32_t GetNotice(char16_t* notice, uint32_t length) {
    constexpr qint64 dayMs = 24 * 3600 * 1000;
    // Taking the later time skips notices already handed out here as well as those marked as seen.
    QList<ServerNotice> notices = ServerNotice::After(std::max(lastTold, ServerNotice::LastSeen()));
    // Notices that are older than a day are dropped, except those of copies that were not forwarded.
    notices.removeIf([yesterday = QDateTime::currentMSecsSinceEpoch() - dayMs](const ServerNotice& old) {
        return old.time < yesterday && old.kind != ServerNotice::notForwarded;
    });
    if (notices.isEmpty()) return answer(0, {}, notice, length);
    // Moves on by one notice per call, so a caller repeats until it gets 0. The notice counts as
    // told even if the buffer was too short for it.
    lastTold = notices.first().time;
    return answer(1, (QStringList(notices.first().kind) + notices.first().values).join('\n').toStdString(),
                  notice, length);
}

HALVEX_EXPORT uint32_t ForgetNotices(char16_t* error, uint32_t errlen) {
    // The maximum keeps the stored time from going back, for instance when this process has
    // fetched no notice and lastTold is still 0.
    ServerNotice::SetSeen(std::max(lastTold, ServerNotice::LastSeen()));
    return answer(0, {}, error, errlen);
}

// The port is the return value itself, with 0 if the last configuration is missing or cannot be
// loaded. The server is not asked, so it need not be running.
HALVEX_EXPORT uint32_t GetPort(char16_t* error, uint32_t errlen) {
    DcmConfiguration running;
    const QString last = Folders::lastServerConfiguration();
    const bool isRead = QFile::exists(last) && running.Load(last.toStdString());
    return answer(isRead ? running.server.general.port : 0, {}, error, errlen);
}
