// The viewer as a program: how it starts, is called again and ends.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QTest>

#include "core/Files.h"
#include "core/Texts.h"
#include "network/ServerCtrl.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "support/TestInstallation.h"

namespace {

class ViewerProgram : public testing::Test {
protected:
    ViewerProgram() {
        EXPECT_TRUE(Installation::prepare());
        const QJsonObject screen{{"name", "test"}, {"x", 0},           {"y", 0},  {"width", 1600},
                                 {"height", 1000}, {"logicalDpi", 96}, {"dpr", 1}};
        WriteFile(installation.path("screen.json"),
                  QJsonDocument(QJsonObject{{"screens", QJsonArray{screen}}}).toJson());
    }
    // The storage server that the viewer has started would live on.
    ~ViewerProgram() override { TServerCtrl("halvex.dll").Stop(nullptr, 0); }

    std::unique_ptr<QProcess> Run(const QString& program, const QStringList& arguments) {
        auto process = std::make_unique<QProcess>();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + installation.path("screen.json"));
        environment.insert("TESSARODEBUGLEVEL", "DEBUG");  // calls of other programs
        process->setProcessEnvironment(environment);
        process->setProcessChannelMode(QProcess::ForwardedChannels);
        process->start(QCoreApplication::applicationDirPath() + "/" + program, arguments);
        EXPECT_TRUE(process->waitForStarted());
        return process;
    }
    QString Log() const {
        QString text;
        const QDir folder(Folders::logs());
        for (const QString& name : folder.entryList({"Tessaro*.log"})) {
            QFile file(folder.filePath(name));
            if (file.open(QFile::ReadOnly)) text += DecodeFileText(file.readAll());
        }
        return text;
    }
    bool WasCalledWith(const QString& parameters) const {
        return QTest::qWaitFor([&] { return Log().contains("start parameters [" + parameters + "]"); },
                               60000);
    }

    const TestInstallation installation;
};

}  // namespace

TEST_F(ViewerProgram, TwoStartsAtOnceGiveOneWindowAndLoseNoRequest) {
    const auto first = Run("Tessaro", {"/pid", "one"}), second = Run("Tessaro", {"/pid", "two"});
    EXPECT_TRUE(WasCalledWith("/pid one"));
    EXPECT_TRUE(WasCalledWith("/pid two"));
    EXPECT_TRUE(QTest::qWaitFor([&] { return first->state() != second->state(); }, 60000));
    QProcess& caller = first->state() == QProcess::NotRunning ? *first : *second;
    QProcess& viewer = &caller == first.get() ? *second : *first;
    EXPECT_EQ(caller.exitCode(), 0);

    const auto relay = Run("Relay", {"/acc", "three"});
    EXPECT_TRUE(relay->waitForFinished());
    EXPECT_TRUE(WasCalledWith("/acc three"));

    // The system asks it to end: no questions, and its settings are saved.
    viewer.terminate();
    EXPECT_TRUE(viewer.waitForFinished());
    EXPECT_EQ(viewer.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(viewer.exitCode(), 0);
}

TEST_F(ViewerProgram, EndsWhenAskedToWhileAMessageOfTheStartIsOpen) {
    ASSERT_TRUE(QDir().mkpath(Folders::database() + "/Tessaro_Database.db/no file"));
    const auto viewer = Run("Tessaro", {});
    ASSERT_TRUE(QTest::qWaitFor([&] { return Log().contains("Directories:"); }, 60000));
    // Nor does it wait for an answer when its settings cannot be saved.
    const QString settings = Folders::data() + "Tessaro.ini";
    QFile::remove(settings);
    ASSERT_TRUE(QFile::link("/proc/no folder/file", settings));
    viewer->terminate();
    EXPECT_TRUE(viewer->waitForFinished(60000));
    EXPECT_EQ(viewer->exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(viewer->exitCode(), 0);
}
