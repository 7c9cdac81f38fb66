#include "Server/QuorinService.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <cstdio>
#include <system_error>
#include <utility>

#include "Server/DcmStoreSCP.h"
#include "Server/ServiceEvents.h"
#include "platform/Folders.h"
#include "platform/Messages.h"
#include "platform/StorageFolders.h"
#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/ServerControl.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/StatusPipeClient.h"

namespace {

constexpr int startStepMs = 20;
constexpr int lookEveryMs = 500;
constexpr int stopStepMs = 1000;
constexpr quint32 maxStopSteps = 200;

// The storage server with the thread that it runs in.
class ServerThread {
public:
    explicit ServerThread(bool asService) : m_server(std::make_unique<DcmStoreSCP>()), m_running(true) {
        m_server->SetServiceMode(asService);
        m_thread = std::thread([this] {
            m_hasFailed = !m_server->Start();
            m_running = false;
            dcmtk::log4cplus::threadCleanup();
        });
    }

    ~ServerThread() {
        if (m_thread.joinable()) m_thread.join();
    }

    // Gives up a server that hangs. Its thread still uses the server object, which is therefore never
    // deleted. Both end with the process.
    void Abandon() {
        m_thread.detach();
        m_server.release();
    }

    // Closes the server's status pipe. Call while the port is still taken. Later the pipe of this name may be
    // the next server's, and must not be removed.
    void CloseStatusPipe() { m_server->StopStatusServer(); }

    bool IsRunning() const { return m_running; }
    bool IsListening() const { return m_server->IsListening(); }
    // Waits for the thread's end. True when the server has failed.
    bool HasFailed() {
        if (m_thread.joinable()) m_thread.join();
        return m_hasFailed;
    }
    bool WaitForStop(uint32_t milliseconds) { return !m_running || DcmBaseSCP::RequestStop(milliseconds); }

private:
    std::unique_ptr<DcmStoreSCP> m_server;
    std::atomic<bool> m_running;
    bool m_hasFailed = false;  ///< read after the thread's end
    std::thread m_thread;
};

// Identifies the socket through which viewers find this server. When the socket has changed or is gone, so
// has the data folder, and objects would be stored where nobody looks. While a network share does not answer,
// the result is `former`.
std::pair<dev_t, ino_t> placeOfSocket(const std::pair<dev_t, ino_t>& former = {}) {
    struct stat file = {};
    if (stat(QFile::encodeName(Folders::run() + Messages::statusPipe).constData(), &file) != 0 &&
        errno != ENOENT && errno != ENOTDIR)
        return former;
    return {file.st_dev, file.st_ino};
}

// Whether server.xml is gone. Viewers then use the default folders, and a server with its former settings
// would store where nobody looks.
bool areSettingsDeleted() {
    return access(GetConfigurationFile().c_str(), F_OK) != 0 && errno == ENOENT;
}

// Whether the default image folder was deleted, and a program that has started since has made it anew. This
// server still has the former one open.
bool isImageFolderNew() {
    const QString folder = QDir::cleanPath(Folders::database());
    return !StorageFolders::noted().contains(folder) && QFileInfo::exists(folder) &&
           !StorageFolders::isMarked(folder);
}

}  // namespace

QuorinService::QuorinService()
    : CService("Quorin", "Quorin", "The DICOM SCP application of Tessaro and Ombrel (DICOM Server)") {}

bool QuorinService::Stop(QString& errorText, int timeoutMs) {
    if (!IsServerThere() && ServerControl::InstalledMode() == 0) {
        errorText = "No storage server runs here.\n";
        return true;
    }
    if (AskServer(PipeMode) != PipeApplicationMode) return CService::Stop(errorText, timeoutMs);
    const ServerControl::Result stopped = ServerControl().StopServer();
    if (!stopped.succeeded()) errorText = QString::fromStdString(stopped.reason) + "\n";
    return stopped.succeeded();
}

void QuorinService::PrintUsage() {
    fputs(
        "\n"
        "Quorin (STORE-SCP)\n"
        "Veltmark\n"
        "\n"
        "Usage: Quorin [options]\n"
        "Options:\n"
        "  --install\t-i\t\tStart with the computer, as a service\n"
        "  --uninstall\t-u\t\tStart with the computer no more\n"
        "  --stop\t-s\t\tStop the server, however it was started\n"
        "  --console\t-c\t\tRun as (normal) application\n"
        "  --help\t-?\t\tShow this help\n",
        stdout);
}

QStringList QuorinService::Folders() const {
    DcmConfiguration configuration;
    configuration.LoadOwn();
    QStringList folders;
    for (const std::string& folder : {configuration.ImageBoxFolder(), configuration.DatabaseFolder()})
        if (const QString path = QString::fromStdString(StoredFolder(folder));
            path.startsWith('/') && !folders.contains(path))
            folders << path;
    return folders;
}

void QuorinService::OnStop() {
    m_stopRequested.Set();
    SetStatus(ServiceStatus::StopPending, 1, 10000);
}

bool QuorinService::Run() {
    SetStatus(ServiceStatus::StartPending, 1, 5000);
    std::unique_ptr<ServerThread> server;
    try {
        server = std::make_unique<ServerThread>(!IsConsoleMode());
    } catch (const std::system_error&) {
        SetStatus(ServiceStatus::StopPending);
        LogEvent(EventLog::Type::Error, ServiceEvents::CannotStart, "server thread not started");
        return false;
    }
    while (server->IsRunning() && !server->IsListening() && !m_stopRequested.Wait(startStepMs)) {
    }
    if (server->IsListening()) {
        SetStatus(ServiceStatus::Running);
        LogEvent(EventLog::Type::Information, ServiceEvents::Started, DisplayName());
    }
    const auto place = placeOfSocket();
    const bool isImageFolderUsed = StorageFolders::isMarked(Folders::database());
    bool isMoved = false;
    // A server that was asked to stop removes its socket itself, so a missing socket then means nothing.
    while (server->IsRunning() && !isMoved && !m_stopRequested.Wait(lookEveryMs))
        isMoved = (placeOfSocket(place) != place || areSettingsDeleted() ||
                   (isImageFolderUsed && isImageFolderNew())) &&
                  !DcmBaseSCP::IsStopRequested();
    if (isMoved) {
        LogEvent(EventLog::Type::Error, ServiceEvents::Notice,
                 "The server ends: its folders or settings were deleted, moved away or replaced");
        server->CloseStatusPipe();
    }
    quint32 checkPoint = 1;
    SetStatus(ServiceStatus::StopPending, checkPoint, 10000);
    while (!server->WaitForStop(stopStepMs)) {
        SetStatus(ServiceStatus::StopPending, ++checkPoint, 10000);
        if (checkPoint <= maxStopSteps) continue;
        LogEvent(EventLog::Type::Error, ServiceEvents::CannotStop, "timeout reached");
        server.release()->Abandon();
        return false;
    }
    if (server->HasFailed()) {
        LogEvent(EventLog::Type::Error, ServiceEvents::CannotStart, "see the server's log");
        return false;
    }
    LogEvent(EventLog::Type::Information, ServiceEvents::Stopped, DisplayName());
    return !isMoved;
}
