/*
 * Keeps services as systemd unit files, controls them by running systemctl, and reports a
 * service's state from within it over systemd's notify socket. The unit file is also the record of
 * what is installed: create, remove, query and start look for it first. m_ofMachine chooses
 * between the machine's manager and the user's, for the commands as well as for the text of the
 * unit. The text says Type=notify, so a start is complete only when SystemdHost has sent READY=1.
 */
#include "platform/SystemdServices.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QSaveFile>
#include <QStandardPaths>
#include <algorithm>
#include <cstddef>

#include "platform/EventLog.h"
#include "platform/Folders.h"
#include "platform/Rights.h"

namespace {

// Since units are of Type=notify, "systemctl start" waits until the service is ready. A start that
// takes longer than this is answered with CannotStart.
constexpr int longestCommandMs = 60000;

// A path as one word of a unit file.
QByteArray quoted(const QString& path) {
    // Backslashes are doubled first, otherwise those put before quotation marks would be doubled
    // too. A percent sign begins a specifier in unit files, so /srv/50% becomes "/srv/50%%".
    QByteArray text = path.toUtf8();
    text.replace("\\", "\\\\").replace("\"", "\\\"").replace("%", "%%");
    return "\"" + text + "\"";
}

// Whether a text has control characters. In a unit file a line break would begin another setting.
bool hasControls(const QString& text) {
    return std::any_of(text.begin(), text.end(),
                       [](QChar sign) { return sign.category() == QChar::Other_Control; });
}

// Empty when the file cannot be read. That differs from every unit text, so create() writes the
// unit anew.
QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// Writes a unit file. Root writes it as root, not as the service account, since units belong to the system.
bool writeUnit(const QString& path, const QByteArray& text) {
    // Has to live until commit(), which renames the temporary file within the system's folder.
    // When writing fails before that, the old unit stays as it was.
    const Rights::AsRoot root;
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    return file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.flush() &&
           file.commit();
}

bool removeUnit(const QString& path) {
    const Rights::AsRoot root;
    return QFile::remove(path);
}

// False also when the program is missing, crashes or takes too long. The caller owns the process,
// so that it can read the output afterwards.
bool run(QProcess& process, const QString& program, const QStringList& arguments) {
    process.start(program, arguments);
    return process.waitForFinished(longestCommandMs) && process.exitStatus() == QProcess::NormalExit &&
           process.exitCode() == 0;
}

// The units of all mounts that these folders can be on: each folder itself, and every folder above it.
QByteArray mountsOf(const QStringList& folders) {
    // For /srv/images these are /srv/images and /srv; the loop ends at "/", whose length is 1.
    // Folders above several others are taken once.
    QStringList paths;
    for (const QString& folder : folders)
        for (QString path = QDir::cleanPath(folder); path.size() > 1; path = QFileInfo(path).path())
            if (!paths.contains(path)) paths << path;
    QProcess process;
    // Prints the names in one line, here "srv-images.mount srv.mount", which fits behind After= as
    // it is. Names without a mount unit do no harm there, since After= only sets an order.
    run(process, "systemd-escape", QStringList{"--path", "--suffix=mount"} + paths);
    return process.readAllStandardOutput().trimmed();
}

QString userUnits() {
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/systemd/user/";
}

}  // namespace

SystemdServices::SystemdServices()
    : SystemdServices(Folders::isMachineWide(),
                      Folders::isMachineWide() ? "/etc/systemd/system/" : userUnits()) {}

SystemdServices::SystemdServices(bool ofMachine, const QString& unitFolder)
    : m_ofMachine(ofMachine), m_unitFolder(unitFolder) {}

QString SystemdServices::unitFile(const QString& name) const {
    return m_unitFolder + name + ".service";
}

// create() compares this text with the file on disc, so the same description has to give the same
// text each time. Anything variable in it, such as a date, would make every call rewrite the unit.
QByteArray SystemdServices::unitText(const ServiceDescription& service) const {
    // The service waits for the mounts, but does not need them: it would not start when a share comes back
    // later than the computer.
    QByteArray text = "[Unit]\nDescription=" + service.description.toUtf8().replace("%", "%%") +
                      "\nAfter=network.target " + mountsOf(service.folders) + "\n";
    // RestartSec is so long that systemd does not give up after a few failures.
    text +=
        "\n[Service]\nType=notify\nRestart=on-failure\nRestartSec=10\nExecStart=" + quoted(service.program) +
        "\nEnvironment=" + ServiceHost::marker + "=" + service.name.toUtf8() + "\n";
    // The service runs without root's rights, so it needs the capability to listen on ports below
    // 1024. The umask gives the group access to new files and keeps all others out.
    // ProtectSystem=full makes /usr, /boot and /etc read-only for the service.
    if (m_ofMachine)
        text += QByteArray("User=") + ServiceManager::account + "\nGroup=" + ServiceManager::account +
                "\nUMask=0007\n"
                "AmbientCapabilities=CAP_NET_BIND_SERVICE\n"
                "NoNewPrivileges=yes\nPrivateTmp=yes\nProtectSystem=full\n";
    // These folders stay writable even where ProtectSystem covers them. The minus lets the service
    // start when a folder does not exist; without it systemd would refuse the start.
    if (m_ofMachine)
        for (const QString& folder : service.folders) text += "ReadWritePaths=-" + quoted(folder) + "\n";
    // A user's manager has no multi-user.target; default.target is what it starts by itself.
    return text + "\n[Install]\nWantedBy=" + (m_ofMachine ? "multi-user.target" : "default.target") + "\n";
}

bool SystemdServices::systemctl(const QStringList& arguments, QByteArray* output) const {
    QProcess process;
    const bool isDone =
        run(process, "systemctl", (m_ofMachine ? QStringList() : QStringList("--user")) + arguments);
    // The output is handed over after a failure too, so callers must look at the result first.
    if (output) *output = process.readAllStandardOutput();
    return isDone;
}

// Lets the user's services run from the computer's start on. Otherwise they run only while he is logged in.
void SystemdServices::startWithComputer() const {
    QProcess process;
    // A failure is only logged, and start() goes on: the service can still run while the user is
    // logged in.
    if (!run(process, "loginctl", {"enable-linger"}))
        EventLog::write(EventLog::Type::Error, "Services",
                        "They run only while their user is logged in. " +
                            QString::fromUtf8(process.readAllStandardError()).trimmed());
}

ServiceManager::Error SystemdServices::create(const ServiceDescription& service) {
    if (hasControls(service.program) || hasControls(service.folders.join(QString())))
        return ServiceManager::InvalidName;
    const QByteArray text = unitText(service);
    const QString unit = unitFile(service.name);
    // Has to be asked before writing, as afterwards the file is there in any case.
    const bool isThere = QFile::exists(unit);
    // An unchanged unit needs neither writing nor a reload, so this succeeds without an
    // administrator's rights.
    if (isThere && contentOf(unit) == text) return ServiceManager::Exists;
    if (!writeUnit(unit, text)) return ServiceManager::AccessDenied;
    if (isThere) {
        // Makes systemd read the new text. It does not restart the service, so a running one gets
        // a changed program only at its next start.
        systemctl({"daemon-reload"});
        return ServiceManager::Exists;
    }
    if (systemctl({"daemon-reload"}) && systemctl({"enable", service.name + ".service"}))
        return ServiceManager::NoError;
    // If the file stayed, the next create() would find it and answer Exists, although the service
    // was not enabled.
    removeUnit(unit);
    return ServiceManager::AccessDenied;
}

ServiceManager::Error SystemdServices::remove(const QString& name) {
    if (!QFile::exists(unitFile(name))) return ServiceManager::NoSuchService;
    // The file goes last, so after a failed disable the service still counts as installed and
    // remove() can be repeated.
    if (!systemctl({"disable", name + ".service"}) || !removeUnit(unitFile(name)))
        return ServiceManager::AccessDenied;
    systemctl({"daemon-reload"});
    return ServiceManager::NoError;
}

ServiceManager::Error SystemdServices::query(const QString& name, ServiceStatus& status) {
    // The file must be checked, since "systemctl show" succeeds for unknown units too and calls
    // them inactive.
    if (!QFile::exists(unitFile(name))) return ServiceManager::NoSuchService;
    QByteArray state;
    if (!systemctl({"show", "--property=ActiveState", "--value", name + ".service"}, &state))
        return ServiceManager::AccessDenied;
    state = state.trimmed();
    // Resets the state to Stopped, which remains for "inactive", "failed" and every state not
    // named below. checkPoint and waitHint stay 0, as systemd is not asked for them.
    status = {};
    if (state == "active" || state == "reloading") status.state = ServiceStatus::Running;
    if (state == "activating") status.state = ServiceStatus::StartPending;
    if (state == "deactivating") status.state = ServiceStatus::StopPending;
    return ServiceManager::NoError;
}

ServiceManager::Error SystemdServices::start(const QString& name) {
    if (!QFile::exists(unitFile(name))) return ServiceManager::NoSuchService;
    if (!m_ofMachine) startWithComputer();
    return systemctl({"start", name + ".service"}) ? ServiceManager::NoError : ServiceManager::CannotStart;
}

ServiceManager::Error SystemdServices::requestStop(const QString& name) {
    // Does not wait: ServiceManager::stop watches the service.
    return systemctl({"--no-block", "stop", name + ".service"}) ? ServiceManager::NoError
                                                                : ServiceManager::AccessDenied;
}

bool SystemdHost::report(const ServiceStatus& status) {
    // One message can have two lines. StopPending with a checkPoint of 3 and a waitHint of 5000
    // gives STOPPING=1 and EXTEND_TIMEOUT_USEC=10000000, which is twice the hint in microseconds.
    // The 64-bit product matters for hints above 2147483 ms, which would overflow 32 bits.
    QByteArray message;
    if (status.state == ServiceStatus::Running) message = "READY=1";
    if (status.state == ServiceStatus::StopPending) message = "STOPPING=1";
    // Without this line systemd ends a slow service by force.
    if (status.checkPoint > 0 && status.waitHint > 0)
        message += (message.isEmpty() ? "" : "\n") + QByteArray("EXTEND_TIMEOUT_USEC=") +
                   QByteArray::number(quint64(status.waitHint) * 2 * 1000);
    // Stopped, or StartPending without progress, has nothing to tell systemd, and that counts as
    // success.
    if (message.isEmpty()) return true;

    const QByteArray path = qgetenv("NOTIFY_SOCKET");
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    // A path may fill sun_path to its last byte, without a null at the end, because its length is
    // passed along.
    if (path.isEmpty() || size_t(path.size()) > sizeof(address.sun_path)) return false;
    std::copy(path.begin(), path.end(), address.sun_path);
    // A leading @ stands for the null byte with which abstract socket names begin.
    if (path[0] == '@') address.sun_path[0] = '\0';
    const int handle = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (handle < 0) return false;
    // Counts only the bytes in use. In an abstract name each byte matters, so the zeros behind it
    // would make it another name.
    const socklen_t length = socklen_t(offsetof(sockaddr_un, sun_path) + size_t(path.size()));
    const ssize_t sent = sendto(handle, message.constData(), size_t(message.size()), MSG_NOSIGNAL,
                                reinterpret_cast<const sockaddr*>(&address), length);
    close(handle);
    return sent == message.size();
}
