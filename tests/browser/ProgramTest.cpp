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
#include "database/DatabaseFile.h"
#include "network/ServerCtrl.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "support/TestInstallation.h"

namespace {

// Runs the viewer as a process of its own in a test installation. The tests judge it from outside:
// by its exit code, its logs, its files and the database.
class ViewerProgram : public testing::Test {
protected:
    // The screen file has to exist before Run, because the offscreen platform of Qt reads it when
    // the program starts.
    ViewerProgram() {
        EXPECT_TRUE(Installation::prepare());
        const QJsonObject screen{{"name", "test"}, {"x", 0},           {"y", 0},  {"width", 1600},
                                 {"height", 1000}, {"logicalDpi", 96}, {"dpr", 1}};
        WriteFile(installation.path("screen.json"),
                  QJsonDocument(QJsonObject{{"screens", QJsonArray{screen}}}).toJson());
    }
    // Otherwise the storage server that the viewer has started would go on running.
    ~ViewerProgram() override { TServerCtrl("halvex.dll").Stop(nullptr, 0); }

    // Looks for the program beside the test binary. The caller has to hold on to the result as
    // long as the program should run, because the destructor of QProcess kills a process that has
    // not ended.
    std::unique_ptr<QProcess> Run(const QString& program, const QStringList& arguments) {
        auto process = std::make_unique<QProcess>();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + installation.path("screen.json"));
        environment.insert("TESSARODEBUGLEVEL", "DEBUG");  // logs the calls of other programs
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
    // Reads the logs again and again for up to a minute. The brackets belong to the text that is
    // sought, so "/pid one" is not found in a line with further parameters.
    bool WasCalledWith(const QString& parameters) const {
        return QTest::qWaitFor([&] { return Log().contains("start parameters [" + parameters + "]"); },
                               60000);
    }

    // As a member it exists before the constructor's body prepares it and still exists while the
    // destructor's body stops the server.
    const TestInstallation installation;
};

}  // namespace

TEST_F(ViewerProgram, TwoStartsAtOnceGiveOneWindowAndLoseNoRequest) {
    const auto first = Run("Tessaro", {"/pid", "one"}), second = Run("Tessaro", {"/pid", "two"});
    EXPECT_TRUE(WasCalledWith("/pid one"));
    EXPECT_TRUE(WasCalledWith("/pid two"));
    // Either process may become the viewer. Equal states mean that both still run or both have
    // ended, so the roles can be given out only once the states differ.
    EXPECT_TRUE(QTest::qWaitFor([&] { return first->state() != second->state(); }, 60000));
    QProcess& caller = first->state() == QProcess::NotRunning ? *first : *second;
    QProcess& viewer = &caller == first.get() ? *second : *first;
    EXPECT_EQ(caller.exitCode(), 0);

    const auto relay = Run("Relay", {"/acc", "three"});
    EXPECT_TRUE(relay->waitForFinished());
    EXPECT_TRUE(WasCalledWith("/acc three"));

    // When the system asks the viewer to end, it asks no questions and saves its settings.
    viewer.terminate();
    EXPECT_TRUE(viewer.waitForFinished());
    EXPECT_EQ(viewer.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(viewer.exitCode(), 0);
}

TEST_F(ViewerProgram, EndsWhenAskedToWhileAMessageOfTheStartIsOpen) {
    // A directory takes the place of the database file, so it cannot be opened as one. The folder
    // inside keeps it from being empty.
    ASSERT_TRUE(QDir().mkpath(Folders::database() + "/Tessaro_Database.db/no file"));
    const auto viewer = Run("Tessaro", {});
    ASSERT_TRUE(QTest::qWaitFor([&] { return Log().contains("Directories:"); }, 60000));
    // The viewer does not wait for an answer even when its settings cannot be saved.
    const QString settings = Folders::data() + "Tessaro.ini";
    // A link cannot be made where a file stands, so the settings go first. The link points into a
    // folder that cannot be created under /proc, which makes saving fail even for root.
    QFile::remove(settings);
    ASSERT_TRUE(QFile::link("/proc/no folder/file", settings));
    viewer->terminate();
    EXPECT_TRUE(viewer->waitForFinished(60000));
    EXPECT_EQ(viewer->exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(viewer->exitCode(), 0);
}

TEST_F(ViewerProgram, ThrowsOldLogsAwayButNotThoseOfTheServer) {
    const auto make = [](const QString& name) {
        QFile file(Folders::logs() + name);
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write("a line\n") > 0);
        // The line is written out here. If it were still buffered when the time is set, writing it
        // later would make the file new again. setFileTime needs an open file, hence the second
        // open.
        file.close();
        EXPECT_TRUE(file.open(QFile::ReadWrite));
        file.setFileTime(QDateTime(QDate(2020, 1, 1), QTime()), QFile::FileModificationTime);
        return file.fileName();
    };
    const QString dated = make("Tessaro_2020-01-01.log"), server = make("autoroute.log");
    const auto viewer = Run("Tessaro", {});
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(dated); }, 60000));
    viewer->terminate();
    EXPECT_TRUE(viewer->waitForFinished());
    // The dated log has gone by now, so the clearing has taken place and the server's log has had
    // its chance to be lost.
    QFile kept(server);
    EXPECT_TRUE(kept.open(QFile::ReadOnly) && kept.readLine() == "a line\n");  // the server makes a new one
}

// Three of the four studies are older than the 30 days of the configuration, so the first run has
// to ask and, without an answer, deletes none. Then 1.1 gets a date in 2999. Now two of four are
// old, which is no longer most, and 1.2 and 1.3 go without a question.
TEST_F(ViewerProgram, AsksBeforeMostStudiesGoByTheirAge) {
    WriteFile(Folders::server() + "server.xml",
              R"(<Quorin><server><general port="11112"/><control mode="0"/></server>)"
              R"(<overflow><general mode="1" maxdayslocal="30"/></overflow></Quorin>)");
    DatabaseFile database(Folders::database());
    database.execute(
        "INSERT INTO patient (patient_id, patient_name) VALUES ('P1', 'Doe');"
        "INSERT INTO study (study_iuid, local_patient_id, created_time, locked) VALUES "
        "('1.1', 1, '2020-01-01', 0), ('1.2', 1, '2020-01-01', 0), ('1.3', 1, '2020-01-01', 0), "
        "('1.4', 1, '2999-01-01', 1)");
    const auto studies = [&] {
        Query all(database, "SELECT study_iuid FROM study ORDER BY study_iuid");
        return all.texts().join(' ');
    };
    auto viewer = Run("Tessaro", {});
    EXPECT_TRUE(QTest::qWaitFor([&] { return Log().contains("Server Communication"); }, 60000))
        << "devices do not wait for the answer";
    viewer->terminate();
    EXPECT_TRUE(viewer->waitForFinished());
    EXPECT_EQ(studies(), "1.1 1.2 1.3 1.4");

    database.execute("UPDATE study SET created_time = '2999-01-01' WHERE study_iuid = '1.1'");
    viewer = Run("Tessaro", {});
    EXPECT_TRUE(QTest::qWaitFor([&] { return studies() == "1.1 1.4"; }, 60000)) << studies().toStdString();
    viewer->terminate();
    EXPECT_TRUE(viewer->waitForFinished());
}
