#include "core/Processes.h"

#include <QEventLoop>
#include <QProcess>
#include <memory>

#include "platform/Machine.h"
#include "platform/Program.h"

bool RunProcess(const QString& program, const QStringList& arguments, const QString& folder) {
    return Program::start(program, arguments, nullptr, folder) != 0;
}

bool IsProcessRunning(const QString& exeName) {
    return Program::running(exeName) != 0;
}

void TerminateProcessesByName(const QString& exeName) {
    while (const qint64 process = Program::running(exeName)) {
        if (!Program::end(process)) return;
    }
}

void ShellExecuteAndWait(const QString& folder, const QString& fileName, const QStringList& arguments) {
    const QString file = Program::find(fileName);
    if (file.isEmpty()) return;
    auto process = std::make_unique<QProcess>();
    process->setWorkingDirectory(folder);
    process->setProcessChannelMode(QProcess::ForwardedChannels);
    process->setStandardInputFile(QProcess::nullDevice());

    QEventLoop loop;
    QObject::connect(process.get(), &QProcess::finished, &loop, &QEventLoop::quit);
    QObject::connect(process.get(), &QProcess::errorOccurred, &loop, &QEventLoop::quit);
    process->start(file, arguments);
    if (process->state() != QProcess::NotRunning) loop.exec();
    // This application is closing. The program goes on, since its object is not destroyed.
    if (process->state() != QProcess::NotRunning) process.release();
}

quint64 GetAvailablePhysicalMemoryMB() {
    return Machine::availableMemoryMB();
}

bool IsFixedDrive(const QString& path) {
    return Machine::isFixedDrive(path);
}
