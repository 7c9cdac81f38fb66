#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

#include "core/Texts.h"

namespace {

QStringList dataFolders(const QString& home) {
    return QDir(home + "/.cache/Pellam/temp").entryList({"data-*"}, QDir::Dirs);
}

TEST(DiscViewer, LeavesNoDataOnTheMachine) {
    const QTemporaryDir home;
    QProcess viewer;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char* name : {"TESSARO_ROOT", "XDG_CACHE_HOME"}) environment.remove(name);
    environment.insert("HOME", home.path());
    const QString screen = home.filePath("screen.json");
    QFile file(screen);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(R"({"screens": [{"name": "0", "x": 0, "y": 0, "width": 1600, "height": 1000}]})");
    file.close();
    environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + screen);
    viewer.setProcessEnvironment(environment);
    viewer.start(QCoreApplication::applicationDirPath() + "/Pellam/Pellam", {});
    ASSERT_TRUE(viewer.waitForStarted());

    // Told when the windows stand.
    const auto isReady = [&home] {
        QDirIterator logs(home.path() + "/.cache/Pellam/temp", {"*.log"}, QDir::Files | QDir::Hidden,
                          QDirIterator::Subdirectories);
        while (logs.hasNext()) {
            QFile log(logs.next());
            if (log.open(QFile::ReadOnly) && DecodeFileText(log.readAll()).contains("Directories:"))
                return true;
        }
        return false;
    };
    EXPECT_TRUE(QTest::qWaitFor(isReady, 60000)) << viewer.readAllStandardError().toStdString();
    EXPECT_EQ(dataFolders(home.path()).size(), 1);
    viewer.terminate();
    ASSERT_TRUE(viewer.waitForFinished(30000));
    EXPECT_EQ(viewer.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(dataFolders(home.path()), QStringList());
}

}  // namespace
