#include "core/Processes.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QStorageInfo>
#include <memory>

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
    // This application is closing. The program goes on, which it would not if its object were destroyed.
    if (process->state() != QProcess::NotRunning) process.release();
}

quint64 GetAvailablePhysicalMemoryMB() {
    QFile file("/proc/meminfo");
    if (!file.open(QIODevice::ReadOnly)) return 0;
    // What a program can get without swapping; "MemFree" leaves out the cache of files.
    for (const QByteArray& line : file.readAll().split('\n')) {
        if (line.startsWith("MemAvailable:"))
            return line.simplified().split(' ').value(1).toULongLong() / 1024;
    }
    return 0;
}

bool IsFixedDrive(const QString& path) {
    const QStorageInfo volume(path);
    const QString device = QFileInfo(QString::fromLocal8Bit(volume.device())).canonicalFilePath();
    if (!device.startsWith("/dev/")) return volume.isValid() && volume.fileSystemType() == "overlay";
    // A partition lies in the folder of its disc.
    const QString block = QFileInfo("/sys/class/block/" + device.mid(5)).canonicalFilePath();
    for (const QString& place : {block, QFileInfo(block).path()}) {
        QFile removable(place + "/removable");
        if (removable.open(QIODevice::ReadOnly)) return removable.readAll().trimmed() == "0";
    }
    return true;
}
