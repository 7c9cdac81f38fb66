/*
 * Imitates disc recorders by folders: the constructor announces their paths in an environment
 * variable, insert() describes a disc in a folder, and the destructor withdraws the variable.
 */
#include "support/FileRecorders.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QStringList>

FileRecorders::FileRecorders(int count) {
    QStringList devices;
    for (int recorder = 0; recorder < count; ++recorder) devices.append(device(recorder));
    qputenv("TESSARO_RECORDERS", devices.join(':').toLocal8Bit());
}

FileRecorders::~FileRecorders() {
    qunsetenv("TESSARO_RECORDERS");
}

QString FileRecorders::device(int recorder) const {
    return m_folder.filePath(QString("recorder%1").arg(recorder));
}

void FileRecorders::insert(int profile, int recorder, int size) {
    QDir().mkpath(device(recorder));
    // A disc written earlier would otherwise remain, and the new one would not be blank.
    QFile::remove(image(recorder));
    QFile medium(device(recorder) + "/medium.ini");
    ASSERT_TRUE(medium.open(QIODevice::WriteOnly));
    // The profile becomes two hexadecimal digits, 0x1A giving "1a". One MiB holds 512 sectors of
    // 2048 bytes, so 100 MiB give 51200.
    medium.write(QString("[Medium]\nProfile=%1\nSectors=%2\nTray=closed\n")
                     .arg(profile, 2, 16, QChar('0'))
                     .arg(size * 512)
                     .toLatin1());
}
