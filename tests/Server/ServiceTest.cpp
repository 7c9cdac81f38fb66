/*
 * Runs the built Quorin program in its own process and checks how it is installed, started,
 * stopped and uninstalled as a service. The fixture holds a server that has been stopped, and the
 * tests bring it back through the command line, ServerControl, the loaded module or m_server
 * itself. What happened is then read from exit codes, the status pipe, the port, the log, the
 * notices and the configuration files. The systemd tests at the end do without the fixture: they
 * put shell scripts in the place of systemctl, or a socket in the place of the manager. Starting
 * and stopping take time, so the tests poll with an upper bound instead of expecting a state at
 * once.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QTcpServer>
#include <QThread>

#include "QuorinProcess.h"
#include "ServerLib/DcmBaseSCP.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/Module.h"
#include "platform/ServiceHost.h"
#include "platform/ServiceManager.h"
#include "platform/SystemdServices.h"
#include "serveradmin/model/ServerControl.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "servercontrol/halvex_api.h"
#include "support/FileContent.h"
#include "support/SharedInstallation.h"

namespace {

// Exit code and output are compared in one step, so a failed check shows both.
struct Outcome {
    int exitCode;
    QString output;
    bool operator==(const Outcome&) const = default;
};

// GoogleTest finds this by its name and the argument's namespace. Without it a failed comparison
// would print the bytes of the struct instead of the text.
void PrintTo(const Outcome& outcome, std::ostream* stream) {
    *stream << outcome.exitCode << " " << qPrintable(outcome.output);
}

// Starts the program that lies beside the test program with one argument and waits until it has
// ended, for at most the 30 seconds that are Qt's default. What it writes to standard error is not
// part of the result.
Outcome quorin(const QString& argument) {
    QProcess process;
    process.start(QCoreApplication::applicationDirPath() + "/Quorin", {argument});
    process.waitForFinished();
    return {process.exitCode(), QString::fromUtf8(process.readAllStandardOutput())};
}

// An installed server that does not run yet.
class ServiceTest : public testing::Test {
protected:
    // The member is constructed before this body runs, so there is already a server to stop here.
    ServiceTest() { EXPECT_TRUE(m_server.stop()); }
    // This body runs before m_server is destroyed, so a service that a test has left running is
    // stopped first.
    ~ServiceTest() override { ServerControl().StopServer(); }
    QuorinProcess m_server;
};

}  // namespace

// The steps build on each other: nothing is there, then the service is installed, run, stopped,
// run again and uninstalled. A step that is moved meets another state and gets another message.
TEST_F(ServiceTest, LifeOfAService) {
    EXPECT_EQ(quorin("--stop"), (Outcome{0, "No storage server runs here.\n"}));
    EXPECT_EQ(quorin("--uninstall"), (Outcome{0, "There is no service.\n"}));
    EXPECT_EQ(quorin("-I"), (Outcome{0, "Service installed.\n"}));
    // The second installation finds the name taken. It must fail with exit code 1 and leave the
    // first service usable, which is started next.
    EXPECT_EQ(quorin("--install"),
              (Outcome{1,
                       "Installing the service failed.\nFailed call to CreateService, Error: "
                       "1073 - The service is installed already.\n"}));
    ServerControl control;
    ASSERT_TRUE(control.StartServer(1).succeeded());
    // No expected mode has this value, so the 1 below must come from the server's answer.
    int mode = -1;
    EXPECT_TRUE(GetServerMode(mode));
    EXPECT_EQ(mode, 1);
    // The server answers a moment before the service manager reports that it runs.
    const auto state = [] { return ServiceManager().query("Quorin")->state; };
    // Waits at most 1200 times 50 milliseconds, which is one minute.
    for (int i = 0; i < 1200 && state() != ServiceStatus::Running; ++i) QThread::msleep(50);
    EXPECT_EQ(state(), ServiceStatus::Running);
    // A server that runs as a service does not obey a stop through the pipe. The command line in
    // the next step does stop it.
    EXPECT_EQ(AskServer(PipeStop), PipeServiceRefusesStop);
    EXPECT_EQ(quorin("--stop"), (Outcome{0, "Service stopped. A viewer that is open starts it again.\n"}));
    EXPECT_FALSE(IsServerRunning());

    // The service runs again here so that uninstalling has to stop a running server as well.
    ASSERT_TRUE(control.StartServer(1).succeeded());
    EXPECT_EQ(quorin("--uninstall"), (Outcome{0, "Service uninstalled.\n"}));
    EXPECT_FALSE(IsServerRunning());
    // The start can fail now because no service is left that could be started.
    EXPECT_FALSE(control.StartServer(1).succeeded());
}

// Makes the unit file point to a folder that does not exist, then expects a start to write the
// file anew for the present folder.
TEST_F(ServiceTest, ServiceOfAFormerFolderStartsFromThisOne) {
    ASSERT_EQ(quorin("--install").exitCode, 0);
    const QString path = Folders::run() + "Quorin.service";
    const QByteArray record = contentOf(path), here = QCoreApplication::applicationDirPath().toUtf8();
    QFile file(path);
    // The search comes before the opening because WriteOnly empties the file. If the folder were
    // not in the record, the replacement below would change nothing and the test would prove
    // nothing.
    ASSERT_TRUE(record.contains(here) && file.open(QFile::WriteOnly));
    // Replaces in a copy, as the untouched record is needed for the comparison at the end.
    file.write(QByteArray(record).replace(here, "/gone"));
    // Closing writes the buffered bytes out, so the start below reads the changed record.
    file.close();
    EXPECT_TRUE(ServerControl().StartServer(1).succeeded());
    // The start has brought back the former content byte for byte.
    EXPECT_EQ(contentOf(path), record);
    EXPECT_EQ(quorin("--uninstall").exitCode, 0);
}

// An argument that the program answers with silence and exit code 0 must not start a server
// either.
TEST_F(ServiceTest, WithoutManagerNothingHappens) {
    EXPECT_EQ(quorin("/x"), (Outcome{0, ""}));
    EXPECT_FALSE(IsServerRunning());
}

TEST_F(ServiceTest, ModuleStartsAndStopsTheServer) {
    Module module("halvex.dll");
    ASSERT_TRUE(module.load()) << qPrintable(module.errorString());
    // The text from the beginning shows whether a call has written to the buffer: a failure
    // replaces it by a message, a success by an empty text.
    char16_t error[256] = u"before";
    // Every call shares the one buffer, so its text must be looked at before the next call.
    const auto call = [&](const char* name) { return module.resolve<ServerFunction>(name)(error, 256); };
    EXPECT_EQ(call("GetStatus"), serverUnreachable);
    EXPECT_NE(QString::fromUtf16(error), "before");
    EXPECT_EQ(call("Start"), 1u);
    EXPECT_EQ(QString::fromUtf16(error), "");
    EXPECT_EQ(call("GetStatus"), 1u);
    EXPECT_EQ(call("GetProcessType"), 4u);
    // Starting a server that runs already counts as success.
    EXPECT_EQ(call("Start"), 1u);
    EXPECT_EQ(call("Stop"), 0u);
    // Stop can return before the server has gone, so the test gives it up to one minute.
    for (int i = 0; i < 1200 && IsServerRunning(); ++i) QThread::msleep(50);
    EXPECT_EQ(call("GetStatus"), serverUnreachable);
}

TEST_F(ServiceTest, StopAlsoEndsAServerThatIsNoService) {
    // Starts the program directly, without installing a service, so the stop cannot go through the
    // service manager.
    m_server.start();
    EXPECT_EQ(quorin("--stop").exitCode, 0);
    EXPECT_FALSE(IsServerRunning());
    EXPECT_EQ(m_server.exitCode(), 0) << "its socket has gone, and its data folder has not";
}

TEST_F(ServiceTest, SecondServerLeavesThePortAlone) {
    // The first server holds the port. The second one, started with -c, must end with an error
    // that names the port, and the first must go on answering.
    m_server.start();
    EXPECT_EQ(quorin("-c").exitCode, 1);
    EXPECT_TRUE(
        m_server.log().contains(QString("Cannot bind server to network port %1 (network port in use by other "
                                        "application)")
                                    .arg(m_server.port())));
    EXPECT_TRUE(IsServerRunning());
}

// The viewer learns through the module that another program has the server's port.
TEST_F(ServiceTest, WhoTakesThePortIsNoServer) {
    // The fixture has stopped its server, so the port is free for this listener, which takes it on
    // all addresses.
    QTcpServer other;
    ASSERT_TRUE(other.listen(QHostAddress::Any, quint16(m_server.port())));
    Module module("halvex.dll");
    ASSERT_TRUE(module.load()) << qPrintable(module.errorString());
    char16_t text[256] = u"";
    const auto call = [&](const char* name) { return module.resolve<ServerFunction>(name)(text, 256); };
    const QString port = QString::number(m_server.port());
    // The failed start gives a sentence for people in the buffer. The notice below gives the same
    // fact as a kind and a value, separated by a line break.
    EXPECT_EQ(call("Start"), serverUnreachable);
    EXPECT_EQ(QString::fromUtf16(text), "The port " + port + " might be in use by another application.");
    ASSERT_EQ(call("GetNotice"), 1u);
    EXPECT_EQ(QString::fromUtf16(text), "PortTaken\n" + port);
    // A notice is handed out once, so the second question finds none.
    EXPECT_EQ(call("GetNotice"), 0u);
    // With the port free again the same loaded module can start the server.
    other.close();
    EXPECT_EQ(call("Start"), 1u);
}

TEST_F(ServiceTest, DamagedConfigurationGivesWayToTheLastOne) {
    QFile file(QString::fromStdString(GetConfigurationFile()));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    // The elements are not closed, so this is no complete XML document.
    file.write("<Quorin><server>");
    file.close();
    m_server.start();  // the server uses the last good settings
    EXPECT_TRUE(m_server.stop());
    // The server did run, but it has left word that its configuration was damaged.
    EXPECT_EQ(ServerNotice::After(0).last().kind, ServerNotice::configurationDamaged);

    // Without the copy of the last good settings there is nothing to fall back on. The start must
    // then fail rather than go on with defaults.
    ASSERT_TRUE(QFile::remove(Folders::lastServerConfiguration()));
    EXPECT_EQ(quorin("-c").exitCode, 1) << "with other settings it would store somewhere else";
    EXPECT_EQ(ServerNotice::After(0).last().kind, ServerNotice::cannotStart);
}

TEST_F(ServiceTest, SettingsWithWhichNoServerStartsAreNotKept) {
    QTcpServer other;
    // Without arguments listen() picks a free port, which is then taken for the server.
    ASSERT_TRUE(other.listen());
    DcmConfiguration configuration;
    ASSERT_TRUE(configuration.LoadOwn());
    configuration.server.general.port = other.serverPort();
    ASSERT_TRUE(configuration.Save(GetConfigurationFile()));
    EXPECT_EQ(quorin("-c").exitCode, 1);
    // Reads the kept copy into the same object, which replaces the port that was set above. The
    // copy must still have the port with which the server once started.
    ASSERT_TRUE(configuration.Load(Folders::lastServerConfiguration().toStdString()));
    EXPECT_EQ(configuration.server.general.port, m_server.port());
}

// Somebody who deletes the configuration wants to begin anew, or has forgotten the password.
TEST_F(ServiceTest, WithoutConfigurationTheDefaultsHold) {
    DcmConfiguration configuration;
    ASSERT_TRUE(configuration.LoadOwn());
    configuration.server.general.aetitle = "MINE";
    configuration.SetPassword("forgotten");
    ASSERT_TRUE(configuration.Save(GetConfigurationFile()));
    // The server runs once with these settings, so a copy that it keeps of them could come back
    // later. The checks below show that it does not.
    m_server.start();
    ASSERT_TRUE(m_server.stop());
    ASSERT_TRUE(QFile::remove(QString::fromStdString(GetConfigurationFile())));
    EXPECT_EQ(quorin("--help").exitCode, 0);
    DcmConfiguration now;
    ASSERT_TRUE(now.LoadOwn());
    EXPECT_EQ(now.server.general.aetitle, "SERVER");
    EXPECT_FALSE(now.HasPassword());
    // A missing configuration is not reported as a damaged one.
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
}

TEST_F(ServiceTest, SettingsOfAnOlderServerAreTakenOverByWhoComesFirst) {
    // Both the configuration and its last good copy go, so the values below can come from the
    // older file alone.
    ASSERT_TRUE(QFile::remove(QString::fromStdString(GetConfigurationFile())));
    ASSERT_TRUE(QFile::remove(Folders::lastServerConfiguration()));
    QFile older(Folders::server() + "server.ini");
    ASSERT_TRUE(older.open(QFile::WriteOnly));
    // The lines mix keys with and without a leading dash, as both forms have to be understood.
    older.write("-aet=RECEIVER\r\nPort=10400\r\n-od=/images\r\nAdminPassword=secret\r\n");
    older.close();
    EXPECT_EQ(quorin("--help").exitCode, 0);
    DcmConfiguration configuration;
    // Reads the configuration file itself, so the run with --help must have written the older
    // settings there.
    ASSERT_TRUE(configuration.Load(GetConfigurationFile()));
    EXPECT_EQ(configuration.server.general.aetitle, "RECEIVER");
    EXPECT_EQ(configuration.server.general.port, 10400);
    EXPECT_EQ(configuration.server.general.imagebox, "/images");
    // The password is compared through CheckPassword, not as plain text like the other values.
    EXPECT_TRUE(DcmConfiguration::CheckPassword(configuration.GetPassword(), "secret"));
}

TEST_F(ServiceTest, FilesAreTheUsersAlone) {
    m_server.start();
    const QFile::Permissions others = QFile::ReadGroup | QFile::ExeGroup | QFile::ReadOther | QFile::ExeOther;
    // The intersection is empty if none of these rights is given. One right for the group or for
    // others makes the check fail.
    EXPECT_FALSE(QFileInfo(m_server.path("Tessaro_Database/.incoming")).permissions() & others);
}

// Somebody replaces the data folder by a backup while the server runs. The server would go on storing in the
// old folder, where nobody looks.
TEST_F(ServiceTest, ServerEndsWhenItsDataFolderIsReplaced) {
    m_server.start();
    // Without its last character the path can be extended to a name beside the data folder, such
    // as one that ends in ".former0", instead of a name inside it.
    const QString data = m_server.path("").chopped(1);
    const auto port = uint16_t(m_server.port());
    // The server answers a moment before it first looks at its folder. If the first copy comes earlier, the
    // server notices the second one.
    for (int copies = 0; copies < 3 && IsPortInUse(port); ++copies) {
        const QString former = data + ".former" + QString::number(copies);
        ASSERT_TRUE(QDir().rename(data, former));
        // The copy has the same contents, rights and times as the former folder, but it is another
        // directory.
        ASSERT_EQ(QProcess::execute("cp", {"--archive", former, data}), 0);
        // Each copy gets up to 20 seconds, as 400 times 50 milliseconds.
        for (int i = 0; i < 400 && IsPortInUse(port); ++i) QThread::msleep(50);
    }
    EXPECT_FALSE(IsPortInUse(port));
    ASSERT_TRUE(m_server.stop());
    // The new start finds its data in the copy.
    m_server.start();
    EXPECT_TRUE(IsServerRunning());
}

// The server runs on when Tessaro is closed. Somebody may delete the images then, and open Tessaro again to
// begin anew.
TEST_F(ServiceTest, ServerEndsWhenItsDeletedImageFolderIsMadeAnew) {
    m_server.start();
    const auto port = uint16_t(m_server.port());
    QThread::msleep(1000);  // the server answers a moment before it first looks at the folder
    ASSERT_TRUE(QDir(Folders::database()).removeRecursively());
    QThread::msleep(1000);
    EXPECT_TRUE(IsPortInUse(port)) << "the folder can be on its way to another disc";
    // The folder exists again, but it is not the one with which the server began. That is what
    // must end it, while the missing folder alone did not.
    ASSERT_TRUE(Installation::prepare());
    for (int i = 0; i < 400 && IsPortInUse(port); ++i) QThread::msleep(50);
    EXPECT_FALSE(IsPortInUse(port));
}

// With its former settings the server would go on storing where no viewer looks any more.
TEST_F(ServiceTest, ServerEndsWhenItsSettingsAreDeleted) {
    m_server.start();
    const auto port = uint16_t(m_server.port());
    ASSERT_TRUE(QFile::remove(m_server.path("Server/server.xml")));
    // The server looks after its settings by itself; nothing tells it of the deletion. It has 20
    // seconds to notice.
    for (int i = 0; i < 400 && IsPortInUse(port); ++i) QThread::msleep(50);
    EXPECT_FALSE(IsPortInUse(port));
}

TEST_F(ServiceTest, CrashedServerIsReplaced) {
    m_server.start();
    // A killed process cannot tidy up. The next start has to cope with whatever it has left.
    m_server.kill();
    EXPECT_FALSE(IsServerRunning());
    m_server.start();
    EXPECT_TRUE(IsServerRunning());
}

TEST(SystemdTest, UnitIsWrittenAndCommandsAreGiven) {
    const TestInstallation folder;
    // The first script adds its arguments as a line to a file beside it and answers "deactivating"
    // when it is asked to show a unit. The second drops its first two arguments and prints the
    // others with ".mount" behind them, unescaped, so the expected text stays readable.
    for (const auto& [command, text] :
         {std::pair("systemctl",
                    "echo \"$*\" >> \"$(dirname \"$0\")/calls\"\n"
                    "case \"$*\" in *show*) echo deactivating;; esac\n"),
          std::pair("systemd-escape", "shift 2; for path; do printf '%s.mount ' \"$path\"; done\n")}) {
        QFile script(folder.path(command));
        ASSERT_TRUE(script.open(QFile::WriteOnly));
        script.write(QByteArray("#!/bin/sh\n") + text);
        script.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    const QByteArray searchPath = qgetenv("PATH");
    // The scripts' folder comes first in the search path, so they are found before the real
    // commands.
    qputenv("PATH", folder.path().toUtf8() + ":" + searchPath);

    ServiceManager manager(std::make_unique<SystemdServices>(true, folder.path() + "/"));
    // The per cent sign, the spaces and the trailing slash of one folder are there because a unit
    // file needs care with them.
    const ServiceDescription service{
        "Quorin", "Quorin", "100 % DICOM", "/opt/my suite/Quorin", {"/my images/ct/", "/my images/rows"}};
    EXPECT_TRUE(manager.create(service));
    EXPECT_FALSE(manager.create(service));
    EXPECT_EQ(manager.error(), ServiceManager::Exists);
    ServiceDescription dangerous = service;
    // The quote and the line break would end the folder's line in the unit file and begin a line
    // of their own, with a command. Such a name must be refused before anything is written.
    dangerous.folders = {"/my images/\"\nExecStartPre=+/bin/sh"};
    EXPECT_FALSE(manager.create(dangerous));
    EXPECT_EQ(manager.error(), ServiceManager::InvalidName);
    EXPECT_TRUE(manager.start("Quorin"));
    EXPECT_EQ(manager.query("Quorin")->state, ServiceStatus::StopPending);
    // The script goes on answering "deactivating", so the manager does not see the service stopped
    // and gives up.
    EXPECT_FALSE(manager.stop("Quorin", 100));

    QFile unit(folder.path("Quorin.service"));
    ASSERT_TRUE(unit.open(QFile::ReadOnly));
    const QByteArray text = unit.readAll();
    // The per cent sign is doubled because systemd expands single ones. The folders give the mount
    // units of themselves and their parents: "/my images/ct/" gives ct.mount and that of "/my
    // images", and "/my images/rows" adds just its own, as the shared parent is there already.
    for (const char* line :
         {"Type=notify\n", "ExecStart=\"/opt/my suite/Quorin\"\n", "Description=100 %% DICOM\n",
          "Environment=TESSARO_SERVICE=Quorin\n", "User=tessaro\n", "WantedBy=multi-user.target\n",
          "AmbientCapabilities=CAP_NET_BIND_SERVICE\n", "Restart=on-failure\n",
          "After=network.target /my images/ct.mount /my images.mount /my images/rows.mount\n",
          "ReadWritePaths=-\"/my images/ct/\"\n", "NoNewPrivileges=yes\n"})
        EXPECT_TRUE(text.contains(line)) << line;
    EXPECT_FALSE(text.contains("Requires")) << "a share can come back later than the computer";
    EXPECT_TRUE(manager.remove("Quorin"));
    EXPECT_FALSE(manager.query("Quorin"));

    // The copy lies in the same folder, so its calls are recorded in the same file.
    ASSERT_TRUE(QFile::copy(folder.path("systemctl"), folder.path("loginctl")));
    // With false the manager works for one user instead of the whole computer.
    ServiceManager ofUser(std::make_unique<SystemdServices>(false, folder.path() + "/"));
    EXPECT_TRUE(ofUser.create(service));
    EXPECT_TRUE(ofUser.start("Quorin"));
    qputenv("PATH", searchPath);

    QFile calls(folder.path("calls"));
    ASSERT_TRUE(calls.open(QFile::ReadOnly));
    const QByteArrayList lines = calls.readAll().split('\n');
    // The two refused attempts to create a service have left no call between "enable" and "start".
    EXPECT_EQ(lines.mid(0, 3),
              QByteArrayList({"daemon-reload", "enable Quorin.service", "start Quorin.service"}));
    EXPECT_TRUE(lines.contains("disable Quorin.service"));
    // The manager of the whole computer has not asked for this, or there would be two such lines.
    EXPECT_EQ(lines.count("enable-linger"), 1) << "nobody needs to log in";
}

// Of a service that ends at once systemctl says only that it did not start.
TEST(SystemdTest, TheServerSaysWhyItDidNotStart) {
    const QByteArray program = QCoreApplication::applicationDirPath().toUtf8() + "/Quorin";
    const bool isPossible = RunInSharedInstallation([&] {
        // The text becomes the shell commands behind systemctl. Here each call runs the server
        // itself, which ends at once because of the folder that is set below.
        InstallService("exec '" + program + "' --console\n");
        ASSERT_TRUE(Installation::prepare());
        DcmConfiguration configuration;
        ASSERT_TRUE(configuration.LoadOwn());
        configuration.server.general.imagebox = "/run/systemctl/";
        ASSERT_TRUE(configuration.Save(GetConfigurationFile()));
        const ServerControl::Result started = ServerControl().StartServer(1);
        EXPECT_EQ(started.problem, ServerControl::CannotStartService);
        // The reason is the server's own sentence, not what systemctl reports.
        EXPECT_EQ(started.reason, "cannot access imagebox folder /run/systemctl/");
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

// After a backup every user's desktop would ask for an administrator's password, again and again.
TEST(SystemdTest, AViewerStartsTheServiceOfAllUsersOnlyAfterItHasStoppedIt) {
    const FreePort port;
    const QByteArray program = QCoreApplication::applicationDirPath().toUtf8() + "/Quorin";
    const bool isPossible = RunInSharedInstallation([&] {
        // The script keeps the server's process number in /run/server. "show" tests whether that
        // process lives, "stop" ends it, and "start" launches it. If /run/refusal exists, "start"
        // removes that file and fails, so one file refuses exactly one start.
        InstallService(
            "case \"$*\" in\n"
            "*show*) kill -0 $(cat /run/server) 2>/dev/null && echo active || echo inactive;;\n"
            "*stop*) kill $(cat /run/server);;\n"
            "start*) rm /run/refusal 2>/dev/null && exit 1\n"
            "TESSARO_SERVICE=Quorin '" +
            program + "' >/dev/null 2>&1 & echo $! >/run/server;;\nesac\n");
        ASSERT_TRUE(Installation::prepare());
        DcmConfiguration configuration;
        ASSERT_TRUE(configuration.LoadOwn());
        configuration.server.general.port = uint16_t(int(port));
        ASSERT_TRUE(configuration.Save(GetConfigurationFile()));
        Module module("halvex.dll");
        ASSERT_TRUE(module.load()) << qPrintable(module.errorString());
        const auto call = [&](const char* name) { return module.resolve<ServerFunction>(name)(nullptr, 0); };
        // Goes past the module straight to systemctl, so the module does not learn of this start.
        const auto startAsAdministrator = [] {
            ASSERT_EQ(QProcess::execute("systemctl", {"start", "Quorin.service"}), 0);
            for (int i = 0; i < 1200 && !IsServerRunning(); ++i) QThread::msleep(50);
        };
        EXPECT_EQ(call("Start"), serverUnreachable);
        // The script writes this file when it starts a server. Its absence shows that the module
        // has not even tried.
        EXPECT_FALSE(QFile::exists("/run/server"));

        startAsAdministrator();
        // From here on the viewer itself has stopped the service, and this allows it the start
        // that follows.
        EXPECT_EQ(call("Stop"), 0u);
        EXPECT_EQ(call("Start"), 1u);

        EXPECT_EQ(call("Stop"), 0u);
        ASSERT_TRUE(QFile("/run/refusal").open(QFile::WriteOnly));
        EXPECT_EQ(call("Start"), serverUnreachable);
        // The refusal was used up by the call before. If the module asked again, the script would
        // start the server, so the failure shows that it does not ask.
        EXPECT_EQ(call("Start"), serverUnreachable) << "who has refused the password is asked again";
        startAsAdministrator();

        EXPECT_EQ(quorin("--stop"),
                  (Outcome{0,
                           "Service stopped. An administrator starts it again: sudo systemctl start "
                           "Quorin\n"}));
        // The stop came from the command line and not from this viewer, so the viewer leaves the
        // service alone.
        EXPECT_EQ(call("Start"), serverUnreachable);
        EXPECT_FALSE(IsServerRunning());
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

TEST(SystemdTest, ReportsReachTheManager) {
    const TestInstallation folder;
    const QByteArray path = folder.path("notify").toUtf8();
    // Takes the place of the service manager: a datagram socket, of which each received packet is
    // one whole message.
    const int receiver = socket(AF_UNIX, SOCK_DGRAM, 0);
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    // The path must leave room for a zero at its end. The address is filled with zeros above, so
    // the terminator is there if the path is shorter than the field.
    ASSERT_LT(size_t(path.size()), sizeof(address.sun_path));
    std::copy(path.begin(), path.end(), address.sun_path);
    ASSERT_EQ(bind(receiver, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
    qputenv("NOTIFY_SOCKET", path);
    EXPECT_EQ(ServiceHost::attach(), nullptr) << "not without the marker";
    qputenv(ServiceHost::marker, "Quorin");
    const std::unique_ptr<ServiceHost> host = ServiceHost::attach();
    ASSERT_TRUE(host);
    // Attaching takes the marker out of the environment, so processes that are started later do
    // not inherit it.
    EXPECT_FALSE(qEnvironmentVariableIsSet(ServiceHost::marker));

    // Does not wait. The report has returned by then, so its message is already in the queue. If
    // there is none, the size is -1 and the result is empty.
    const auto received = [&] {
        char buffer[200];
        const ssize_t size = recv(receiver, buffer, sizeof(buffer), MSG_DONTWAIT);
        return QByteArray(buffer, std::max<ssize_t>(size, 0));
    };
    EXPECT_TRUE(host->report({ServiceStatus::Running, 0, 0}));
    EXPECT_EQ(received(), "READY=1");
    EXPECT_TRUE(host->report({ServiceStatus::StopPending, 2, 10000}));
    // The manager reads this number in microseconds, so it is asked for 20 more seconds.
    EXPECT_EQ(received(), "STOPPING=1\nEXTEND_TIMEOUT_USEC=20000000");
    // Otherwise later tests in this process, and the programs they start, would report to a socket
    // that is closed.
    qunsetenv("NOTIFY_SOCKET");
    close(receiver);
}
