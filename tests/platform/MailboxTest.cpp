/*
 * Exercises mailboxes and the instance lock between real processes. PeerProcess starts
 * platform_peer, which opens the named object and holds it until it is killed. A test finds a
 * mailbox by its class, then either sends, which returns the handler's answer, or posts, which
 * only reports whether the message was accepted. The mailbox files lie in Folders::run(), so the
 * fixture creates that folder before a test body starts a peer. Tests with a Mailbox of their own
 * have to run the event loop themselves before a post is delivered.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QThread>

#include "PeerProcess.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "support/TestInstallation.h"

namespace {

class MailboxTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(QDir().mkpath(Folders::run())); }

    const TestInstallation installation;
};

}  // namespace

TEST_F(MailboxTest, carriesLongTextsToAnotherProgram) {
    const PeerProcess peer("mailbox", "TPeer");
    ASSERT_TRUE(peer.isReady());
    const quint32 number = Mailbox::find("TPeer");
    ASSERT_NE(number, 0u);
    const QString text = QString(100000, QChar(0x00E4));
    // The peer answers with the number of bytes it received. QString holds two bytes for each of
    // these characters, so 100000 of them must come back as 200000.
    EXPECT_EQ(Mailbox::send(number, MailMessage::withText(1125, text)), 200000);
}

TEST_F(MailboxTest, ofAKilledProgramIsGoneAtOnce) {
    PeerProcess peer("mailbox", "TPeer");
    const quint32 number = Mailbox::find("TPeer");
    ASSERT_NE(number, 0u);
    peer.kill();
    // The number was valid when it was found, so this covers a caller that still holds the number
    // of a dead program.
    EXPECT_FALSE(Mailbox::post(number, {1}));
    EXPECT_EQ(Mailbox::find("TPeer"), 0u);
}

TEST_F(MailboxTest, ofAKilledProgramIsAskedOnlyOnce) {
    // QDir::System makes entryList include special files such as sockets, which QDir::Files alone
    // leaves out.
    const auto files = [] { return QDir(Folders::run()).entryList({"*.mail"}, QDir::System | QDir::Files); };
    PeerProcess peer("mailbox", "TPeer");
    peer.kill();
    // A killed program cannot clean up, so its file is still there. postToAll must count no
    // receiver and remove the file, so that later calls do not try it again.
    ASSERT_EQ(files().size(), 1);
    EXPECT_EQ(Mailbox::postToAll("TPeer", {1}), 0);
    EXPECT_EQ(files(), QStringList());
}

TEST_F(MailboxTest, handlesASendOfItsOwnThreadDirectly) {
    QString seen;
    Mailbox box("TOwn", [&seen](const MailMessage& message) {
        seen = message.text();
        return message.second;
    });
    ASSERT_TRUE(box.open());
    // No event loop runs here, so the handler has to be called inside send(). It returns
    // message.second, which is the 42 given to withText.
    EXPECT_EQ(Mailbox::send(Mailbox::find("TOwn"), MailMessage::withText(5, "Grüße", 42)), 42);
    EXPECT_EQ(seen, "Grüße");
}

// A handler can wait for a user's answer for minutes. By then the caller may have ended.
TEST_F(MailboxTest, theHandlerMayOutliveItsSender) {
    bool isAsked = false, isAnswered = false, senderHasGone = false;
    Mailbox box("TOwn", [&](const MailMessage&) {
        isAsked = true;
        while (!senderHasGone) QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
        for (int i = 0; i < 20; ++i) QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
        isAnswered = true;
        return 1;
    });
    ASSERT_TRUE(box.open());
    QProcess sender;
    // The signal arrives through the processEvents calls inside the handler, which is still
    // running when the sender ends.
    QObject::connect(&sender, &QProcess::finished, &sender, [&] { senderHasGone = true; });
    sender.start(Folders::program() + "platform_peer", {"send", "TOwn"});
    while (!isAnswered) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_TRUE(isAsked);
    EXPECT_TRUE(Mailbox::post(box.number(), {2})) << "and the mailbox goes on";
}

TEST_F(MailboxTest, postsWaitForTheEventLoopAndKeepTheirOrder) {
    QList<quint32> seen;
    Mailbox box("TOwn", [&seen](const MailMessage& message) {
        seen.append(message.number);
        return 0;
    });
    ASSERT_TRUE(box.open());
    for (quint32 number : {1, 2, 3}) EXPECT_TRUE(Mailbox::post(box.number(), {number}));
    EXPECT_TRUE(seen.isEmpty());
    QCoreApplication::processEvents();
    EXPECT_EQ(seen, QList<quint32>({1, 2, 3}));
}

TEST_F(MailboxTest, reachesEveryMailboxOfAClass) {
    const PeerProcess one("mailbox", "TPeer");
    const PeerProcess two("mailbox", "TPeer");
    EXPECT_EQ(Mailbox::postToAll("TPeer", {1627}), 2);
}

TEST_F(MailboxTest, aTextCutOnTheWayDoesNotReadPastItsBytes) {
    MailMessage message = MailMessage::withText(1, "abc");
    message.first = 4000;
    EXPECT_EQ(message.text(), "abc");
    message.first = -1;
    EXPECT_EQ(message.text(), "");
}

TEST_F(MailboxTest, opensBelowAVeryLongPath) {
    const QByteArray before = qgetenv("TESSARO_ROOT");
    // The peer inherits this environment and therefore looks below the same long path. The inner
    // block ends the peer before the old value is restored.
    qputenv("TESSARO_ROOT", installation.path(QString(150, 'x')).toUtf8());
    ASSERT_TRUE(QDir().mkpath(Folders::run()));
    {
        const PeerProcess peer("mailbox", "TPeer");
        EXPECT_TRUE(peer.isReady());
        EXPECT_EQ(Mailbox::send(Mailbox::find("TPeer"), {1, 0, 0, "four"}), 4);
    }
    qputenv("TESSARO_ROOT", before);
}

TEST_F(MailboxTest, lockIsHeldByOneProgramAndEndsWithIt) {
    PeerProcess peer("lock", "Setup");
    ASSERT_TRUE(peer.isReady());
    InstanceLock lock("Setup");
    EXPECT_TRUE(InstanceLock::isTaken("Setup"));
    EXPECT_FALSE(lock.lock());
    peer.kill();
    EXPECT_FALSE(InstanceLock::isTaken("Setup"));
    // The object that was refused above can take the lock once its holder is dead.
    EXPECT_TRUE(lock.lock());
    // Asking does not take the lock, and closing the file that was opened for the question does not free it.
    EXPECT_TRUE(InstanceLock::isTaken("Setup"));
    EXPECT_TRUE(InstanceLock::isTaken("Setup"));
}
