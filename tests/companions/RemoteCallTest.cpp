#include <gtest/gtest.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTest>
#include <QTimer>

#include "companions/RemoteCall.h"
#include "companions/UrlScheme.h"
#include "core/Files.h"
#include "platform/Folders.h"
#include "platform/InstanceLock.h"
#include "platform/MachineSettings.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

namespace {

const QChar sep(0x7F);

class RelayTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(QDir().mkpath(Folders::run())); }

    // Runs Relay and returns its exit code. This process handles events meanwhile, as the viewer would.
    int RunRelay(const QStringList& parameters) {
        QProcess relay;
        relay.setProcessChannelMode(QProcess::ForwardedChannels);
        relay.start(Folders::program() + "Relay", parameters);
        while (relay.state() != QProcess::NotRunning)
            QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        return relay.exitCode();
    }

    const TestInstallation installation;
};

}  // namespace

TEST(RemoteCall, ForwardsWholeParametersWithoutRelaysOwn) {
    const std::pair<QStringList, QStringList> cases[] = {
        {{"/suid", "1.2.3.4"}, {"/suid", "1.2.3.4"}},
        {{"/Background", "-pid", "12", "-debug"}, {"-pid", "12"}},
        {{"/load", "/data/debug/a.dcm"}, {"/load", "/data/debug/a.dcm"}},
        {{"tessarocall:%20-A1"}, {"tessarocall: -A1"}},
        {{"/debug"}, {}},
    };
    for (const auto& [parameters, expected] : cases)
        EXPECT_EQ(TRemoteCall::ForwardedParameters(parameters), expected)
            << parameters.join(' ').toStdString();
    EXPECT_EQ(TRemoteCall::BuildForwardedParameters({"/pid", "12"}),
              ' ' + QString("/pid") + sep + "12" + sep);
    EXPECT_EQ(TRemoteCall::BuildForwardedParameters({}), QString());
}

TEST(RemoteCall, CompletesFileNamesButNoIdentities) {
    const TestInstallation installation;
    const QString before = QDir::currentPath();
    QDir::setCurrent(installation.path());
    ASSERT_TRUE(QDir().mkpath("12"));
    const QString complete = QDir::current().absoluteFilePath("12");
    EXPECT_EQ(TRemoteCall::ForwardedParameters({"12"}), QStringList(complete));
    EXPECT_EQ(TRemoteCall::ForwardedParameters({"/load", "12"}), QStringList({"/load", complete}));
    EXPECT_EQ(TRemoteCall::ForwardedParameters({"/pid", "12"}), QStringList({"/pid", "12"}));
    QDir::setCurrent(before);
}

TEST(UrlScheme, EntryQuotesTheProgram) {
    EXPECT_TRUE(UrlSchemeEntry("/opt/a $b/100%/Relay").contains("Exec=\"/opt/a \\\\$b/100%%/Relay\" %u\n"));
}

TEST_F(RelayTest, HandsALongCommandLineToTheRunningViewer) {
    InstanceLock running(Messages::viewerLock);
    ASSERT_TRUE(running.lock());
    QString seen;
    Mailbox ris(Messages::risInterface, [&seen](const MailMessage& message) {
        seen = message.text();
        return 1;
    });
    ASSERT_TRUE(ris.open());
    const QString uid = "1.2.840." + QString(52, '7');
    EXPECT_EQ(RunRelay({"/background", "/suid", uid, uid, uid, uid, uid}), 0);
    EXPECT_EQ(seen, ' ' + QStringList({"/suid", uid, uid, uid, uid, uid}).join(sep) + sep);
}

TEST_F(RelayTest, WaitsForAViewerThatIsStillStarting) {
    InstanceLock running(Messages::viewerLock);
    ASSERT_TRUE(running.lock());
    bool taken = false;
    Mailbox ris(Messages::risInterface, [&taken](const MailMessage&) { return taken = true; });
    QTimer::singleShot(300, [&ris] { ris.open(); });
    EXPECT_EQ(RunRelay({"/pid", "12"}), 0);
    EXPECT_TRUE(taken);
}

TEST_F(RelayTest, StartsTheViewerWithACallThatNobodyElseReads) {
    const QString viewer = installation.path("viewer.sh");
    QFile script(viewer);
    ASSERT_TRUE(script.open(QFile::WriteOnly));
    script.write(
        "#!/bin/sh\nprintf '%s,%s' \"$#\" \"$TESSARO_CALL\" >\"$TESSARO_ROOT/new\"\nmv \"$TESSARO_ROOT/new\" "
        "\"$TESSARO_ROOT/args\"\n");
    script.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    script.close();
    ASSERT_TRUE(MachineSettings::setValue(MachineSettings::productKey, "ApplicationPath", viewer));
    auto ending = std::make_unique<InstanceLock>(Messages::viewerLock);  // a closed viewer that still prints
    ASSERT_TRUE(ending->lock());
    QTimer::singleShot(300, [&ending] { ending.reset(); });
    EXPECT_EQ(RunRelay({"/debug", "/pid", "a b; touch x"}), 0);
    QFile arguments(installation.path("args"));
    ASSERT_TRUE(QTest::qWaitFor([&arguments] { return arguments.open(QFile::ReadOnly); }, 60000));
    EXPECT_EQ(arguments.readAll(),
              "0,/pid\x1F"
              "a b; touch x");
}

TEST_F(RelayTest, CallsThatWaitForAViewerGoOnInTheirOrder) {
    const QString viewer = installation.path("viewer.sh"), calls = installation.path("calls");
    WriteFile(viewer, "#!/bin/sh\necho \"$TESSARO_CALL\" >>\"$TESSARO_ROOT/calls\"\n",
              QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    ASSERT_TRUE(MachineSettings::setValue(MachineSettings::productKey, "ApplicationPath", viewer));
    InstanceLock ending(Messages::viewerLock);
    ASSERT_TRUE(ending.lock());
    QProcess first, second;
    first.start(Folders::program() + "Relay", {"/pid", "1"});
    const QString turn = "Relay." + QString::number(getuid());
    ASSERT_TRUE(QTest::qWaitFor([&turn] { return InstanceLock::isTaken(turn); }, 60000));
    second.start(Folders::program() + "Relay", {"/pid", "2"});
    ASSERT_TRUE(second.waitForStarted());
    ending.unlock();
    ASSERT_TRUE(first.waitForFinished(60000) && second.waitForFinished(60000));
    ASSERT_TRUE(QTest::qWaitFor([&calls] { return contentOf(calls).count('\n') == 2; }, 60000));
    EXPECT_EQ(contentOf(calls),
              "/pid\x1F"
              "1\n/pid\x1F"
              "2\n");
}

TEST_F(RelayTest, SaysThatThereIsNoViewer) {
    ASSERT_TRUE(MachineSettings::setValue(MachineSettings::productKey, "ApplicationPath", "/no/such/viewer"));
    EXPECT_EQ(RunRelay({"/pid", "12"}), 1);
}
