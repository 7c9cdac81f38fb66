#include "platform/Machine.h"

#include <malloc.h>

#include <QFile>
#include <QFileInfo>
#include <QStorageInfo>

QString Machine::programFile() {
    return QFileInfo("/proc/self/exe").canonicalFilePath();
}

quint64 Machine::availableMemoryMB() {
    QFile file("/proc/meminfo");
    if (!file.open(QIODevice::ReadOnly)) return 0;
    // "MemFree" would leave out the cache of files, which the system gives up at once.
    for (const QByteArray& line : file.readAll().split('\n')) {
        if (line.startsWith("MemAvailable:"))
            return line.simplified().split(' ').value(1).toULongLong() / 1024;
    }
    return 0;
}

void Machine::keepFreedMemory() {
    mallopt(M_MMAP_THRESHOLD, 1 << 20);
    mallopt(M_TRIM_THRESHOLD, 4 << 20);
}

void Machine::returnFreeMemory() {
    malloc_trim(0);
}

bool Machine::isFixedDrive(const QString& path) {
    const QStorageInfo volume(path);
    const QString device = QFileInfo(QString::fromLocal8Bit(volume.device())).canonicalFilePath();
    if (!device.startsWith("/dev/")) return volume.isValid() && volume.fileSystemType() == "overlay";
    // The file "removable" is in the folder of the disc, and a partition's folder is inside that one.
    const QString block = QFileInfo("/sys/class/block/" + device.mid(5)).canonicalFilePath();
    for (const QString& place : {block, QFileInfo(block).path()}) {
        QFile removable(place + "/removable");
        if (removable.open(QIODevice::ReadOnly)) return removable.readAll().trimmed() == "0";
    }
    return true;
}
