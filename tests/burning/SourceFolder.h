#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>

#include "support/FileContent.h"

/// The name of 7zip's program, which is "7zz" from Debian 13 on.
inline QString sevenZip() {
    return QStandardPaths::findExecutable("7zz").isEmpty() ? "7z" : "7zz";
}

/// A folder that is written to a disc image, and the comparison of both.
class SourceFolder {
public:
    QString path(const QString& name = {}) const { return m_folder.filePath(name); }

    void add(const QString& name, const QByteArray& content) const {
        QDir().mkpath(QFileInfo(path(name)).path());
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    /// Adds a file of zeros. It takes no space here, but its full size on a disc.
    void addZeros(const QString& name, qint64 size) const {
        add(name, {});
        ASSERT_TRUE(QFile::resize(path(name), size));
    }

    /// Opens an image with another program and compares every file. `fileSystem` is "udf" or "iso".
    void expectOn(const QString& image, const QString& fileSystem) const {
        const QTemporaryDir unpacked;
        QProcess program;
        program.start(sevenZip(), {"x", "-t" + fileSystem, image, "-o" + unpacked.path()});
        ASSERT_TRUE(program.waitForFinished(-1));
        EXPECT_EQ(program.exitCode(), 0) << program.readAll().constData();
        program.start("diff", {"-r", path(), unpacked.path()});
        ASSERT_TRUE(program.waitForFinished(-1));
        EXPECT_EQ(program.readAll(), "") << qPrintable(fileSystem);
    }

private:
    QTemporaryDir m_folder;
};
