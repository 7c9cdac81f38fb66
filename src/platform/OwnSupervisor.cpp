/*
 * Controls services through files in the run folder, seen from both sides. OwnSupervisor works in
 * the programs that manage a service, SupervisedHost in the service itself. start() launches the
 * program with the service's name in its environment and waits until somebody holds the lock,
 * which SupervisedHost::make() takes. From then on report() writes the status that query() reads,
 * and requestStop() signals the process that holds the lock. The lock alone decides whether a
 * service lives; the status file counts only while it is held.
 */
#include "platform/OwnSupervisor.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QThread>
#include <csignal>

#include "platform/Folders.h"
#include "platform/Program.h"
#include "platform/Rights.h"
#include "platform/SharedFolder.h"

namespace {

constexpr int longestStartMs = 10000;

QString recordFile(const QString& name) {
    return Folders::run() + name + ".service";
}
QString statusFile(const QString& name) {
    return Folders::run() + name + ".status";
}
QString lockFile(const QString& name) {
    return Folders::run() + name + ".alive";
}

bool writeObject(const QString& path, const QJsonObject& object) {
    SavedFile file(path);
    return file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(object).toJson()) > 0 &&
           file.flush() && file.commit();
}

QJsonObject readObject(const QString& path) {
    QFile file(path);
    // A missing file and unreadable JSON both give an empty object, so callers fall back to their
    // default values.
    return file.open(QIODevice::ReadOnly) ? QJsonDocument::fromJson(file.readAll()).object() : QJsonObject();
}

// Start and length stay 0, which for a record lock means from the first byte to the end, however
// long the file is. So an empty file can be locked too.
struct flock wholeFile() {
    struct flock region = {};
    region.l_type = F_WRLCK;
    region.l_whence = SEEK_SET;
    return region;
}

// Makes the service run under the service account when an administrator starts it for all users. Its only
// additional right is to open the standard port.
void giveToServiceAccount(QProcess& process) {
    const QString account = ServiceManager::account;
    // The arguments must be set before setProgram() below, because the last one is the program
    // that setpriv shall run. The ambient set can hold only what the inheritable set holds as
    // well, hence both options.
    process.setArguments({"--reuid=" + account, "--regid=" + account, "--init-groups",
                          "--inh-caps=+net_bind_service", "--ambient-caps=+net_bind_service", "--",
                          process.program()});
    process.setProgram("setpriv");
}

// The process that holds the service's lock; 0 when none does. The lock knows it for certain: a number in a
// file could by now belong to another process.
pid_t livingProcess(const QString& name) {
    // Not for use within the service on its own name: F_GETLK does not report the caller's own
    // locks, and closing this descriptor would free them.
    const int file = open(QFile::encodeName(lockFile(name)).constData(), O_RDWR | O_CLOEXEC);
    if (file < 0) return 0;
    struct flock region = wholeFile();
    // F_GETLK takes no lock. It overwrites the region with the lock that stands in the way,
    // including its process number, or sets the type to F_UNLCK.
    const bool asked = fcntl(file, F_GETLK, &region) == 0;
    close(file);
    return asked && region.l_type != F_UNLCK ? region.l_pid : 0;
}

}  // namespace

// An existing record is overwritten as well, so Exists means that the new description has been
// saved. The check has to come before the write, which creates the file.
ServiceManager::Error OwnSupervisor::create(const ServiceDescription& service) {
    const bool isThere = QFile::exists(recordFile(service.name));
    const QJsonObject record{{"displayName", service.displayName},
                             {"description", service.description},
                             {"program", service.program}};
    if (!writeObject(recordFile(service.name), record)) return ServiceManager::AccessDenied;
    return isThere ? ServiceManager::Exists : ServiceManager::NoError;
}

// A running service is not stopped by this. Its .alive file stays: if it were deleted while
// locked, a second instance could make and lock a new one.
ServiceManager::Error OwnSupervisor::remove(const QString& name) {
    if (!QFile::exists(recordFile(name))) return ServiceManager::NoSuchService;
    if (!QFile::remove(recordFile(name))) return ServiceManager::AccessDenied;
    QFile::remove(statusFile(name));
    return ServiceManager::NoError;
}

ServiceManager::Error OwnSupervisor::query(const QString& name, ServiceStatus& status) {
    if (!QFile::exists(recordFile(name))) return ServiceManager::NoSuchService;
    status = {};
    if (livingProcess(name) == 0) return ServiceManager::NoError;
    const QJsonObject report = readObject(statusFile(name));
    // A service that holds its lock but has not reported yet has no status file, and so counts as
    // starting.
    status.state = ServiceStatus::State(report["state"].toInt(ServiceStatus::StartPending));
    status.checkPoint = quint32(report["checkPoint"].toInt());
    status.waitHint = quint32(report["waitHint"].toInt());
    return ServiceManager::NoError;
}

ServiceManager::Error OwnSupervisor::start(const QString& name) {
    if (!QFile::exists(recordFile(name))) return ServiceManager::NoSuchService;
    if (livingProcess(name) != 0) return ServiceManager::NoError;

    QProcess process;
    process.setProgram(readObject(recordFile(name))["program"].toString());
    if (Folders::isMachineWide()) {
        // Every user can write the record, so the program that it names is not started.
        process.setProgram(Folders::program() + name);
        // Only root can switch to the service account.
        if (geteuid() != 0) return ServiceManager::AccessDenied;
        giveToServiceAccount(process);
    }
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(ServiceHost::marker, name);
    process.setProcessEnvironment(environment);
    qint64 started = 0;
    if (!Program::startAlone(process, &started)) return ServiceManager::CannotStart;

    const QDeadlineTimer deadline(longestStartMs);
    while (livingProcess(name) == 0) {
        // Signal 0 is not delivered and only asks whether the process exists. So a program that
        // ends at once is noticed at the next look, 10 ms later, and not after the full 10
        // seconds.
        if (deadline.hasExpired() || kill(pid_t(started), 0) != 0) return ServiceManager::CannotStart;
        QThread::msleep(10);
    }
    return ServiceManager::NoError;
}

// Returns as soon as the signal is sent. The service may need time to end, and query() shows it as
// living until its lock is free.
ServiceManager::Error OwnSupervisor::requestStop(const QString& name) {
    const pid_t process = livingProcess(name);
    if (process == 0) return ServiceManager::NotActive;
    return kill(process, SIGTERM) == 0 ? ServiceManager::NoError : ServiceManager::AccessDenied;
}

std::unique_ptr<SupervisedHost> SupervisedHost::make(const QString& name) {
    // Opened once in the process: closing any other descriptor of this file would free the lock.
    const int file = Rights::openLock(lockFile(name));
    if (file < 0) return nullptr;
    struct flock region = wholeFile();
    // F_SETLK does not wait: it fails at once when another process holds the lock.
    if (fcntl(file, F_SETLK, &region) != 0) {
        close(file);
        return nullptr;
    }
    // Must follow the lock, or a second start would delete the report of the service that is
    // running.
    QFile::remove(statusFile(name));  // the report of an earlier run
    return std::unique_ptr<SupervisedHost>(new SupervisedHost(name, file));
}

SupervisedHost::~SupervisedHost() {
    // Frees the lock, so query() no longer reads the status file that stays behind.
    close(m_lock);
}

bool SupervisedHost::report(const ServiceStatus& status) {
    return writeObject(statusFile(m_name), {{"state", status.state},
                                            {"checkPoint", int(status.checkPoint)},
                                            {"waitHint", int(status.waitHint)}});
}
