/*
 * Finds, starts, recognises and ends programs, with /proc as the source for what is running.
 * start() resolves the name with find() and hands a prepared QProcess to startAlone(). running()
 * and end() share isRunning(), so an ended process that its parent has not yet collected counts as
 * gone for both.
 */
#include "platform/Program.h"

#include <signal.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <QStandardPaths>
#include <QThread>

#include "platform/Folders.h"

namespace {

constexpr int pauseMs = 50;

bool isRunning(qint64 process) {
    if (kill(pid_t(process), 0) != 0) return false;
    // A child that has ended still answers until its parent has asked for its result. Its state is "Z" then.
    QFile status(QStringLiteral("/proc/%1/stat").arg(process));
    if (!status.open(QFile::ReadOnly)) return false;
    const QByteArray text = status.readAll();
    // The program's name stands in brackets before the state and may itself hold spaces and
    // brackets. So the last ")" counts: in "42 (a) b) Z 1" the state is two characters behind it.
    return text.mid(text.lastIndexOf(')') + 2, 1) != "Z";
}

bool isGoneAfter(qint64 process, int timeoutMs) {
    const QDeadlineTimer deadline(timeoutMs);
    while (isRunning(process)) {
        if (deadline.hasExpired()) return false;
        QThread::msleep(pauseMs);
    }
    return true;
}

}  // namespace

QString Program::find(const QString& name) {
    const QString path = QString(name).replace('\\', '/');
    // An absolute path that is not executable gives an empty result; the search path is not tried
    // for it.
    if (QDir::isAbsolutePath(path)) return QFileInfo(path).isExecutable() ? path : QString();
    QString plain = path.section('/', -1);
    if (plain.endsWith(".exe", Qt::CaseInsensitive)) plain.chop(4);
    if (plain.isEmpty()) return {};
    const QFileInfo own(Folders::program() + plain);
    if (own.isFile() && own.isExecutable()) return own.filePath();
    return QStandardPaths::findExecutable(plain);
}

qint64 Program::start(const QString& name, const QStringList& arguments, QString* error,
                      const QString& workingFolder) {
    QProcess process;
    process.setProgram(find(name));
    process.setArguments(arguments);
    process.setWorkingDirectory(workingFolder);
    qint64 number = 0;
    if (process.program().isEmpty()) {
        if (error) *error = name + " is not installed";
        return 0;
    }
    if (startAlone(process, &number)) return number;
    if (error) *error = process.program() + ": " + process.errorString();
    return 0;
}

bool Program::startAlone(QProcess& process, qint64* number) {
    process.setStandardInputFile(QProcess::nullDevice());
    process.setStandardOutputFile(QProcess::nullDevice());
    process.setStandardErrorFile(QProcess::nullDevice());
    // Marks the descriptors from 3 upwards instead of closing them. They stay usable here and
    // close in the child when it executes the program.
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);  // libraries open sockets without this flag
    return process.startDetached(number);
}

qint64 Program::running(const QString& name) {
    // The exe link in /proc shows the resolved path, so links in our own path must be resolved
    // before the two are compared.
    const QString file = QFileInfo(find(name)).canonicalFilePath();
    if (file.isEmpty()) return 0;
    for (const QString& entry : QDir("/proc").entryList(QDir::Dirs)) {
        bool isProcess = false;
        const qint64 process = entry.toLongLong(&isProcess);
        if (!isProcess || process == getpid()) continue;
        if (QFileInfo("/proc/" + entry).ownerId() != getuid()) continue;
        if (QFile::symLinkTarget("/proc/" + entry + "/exe") == file && isRunning(process)) return process;
    }
    return 0;
}

bool Program::end(qint64 process, int timeoutMs) {
    // To kill(), 0 and negative numbers mean whole groups of processes, and 1 is the system's
    // first process. None of them is ever signalled.
    if (process <= 1 || !isRunning(process)) return true;
    kill(pid_t(process), SIGTERM);
    if (isGoneAfter(process, timeoutMs)) return true;
    kill(pid_t(process), SIGKILL);
    // The time limit applies to each signal, so with the default of 5000 ms the call can take
    // about 10 seconds.
    return isGoneAfter(process, timeoutMs);
}
