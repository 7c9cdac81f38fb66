/*
 * Checks what the watch over the storage server tells the viewer: whether the server runs, on
 * which port, what it has reported and which sentence the user reads when it is down. A pipe
 * opened by the test plays the running server, and files in the server's folder play its settings
 * and notices. Start begins a look whose result arrives later by a signal, so the tests wait for
 * Changed or Told before they compare.
 */
#include <gtest/gtest.h>

#include <QDateTime>
#include <QFile>
#include <QSignalSpy>

#include "browser/ServerWatch.h"
#include "core/Config.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/MessagePipe.h"
#include "platform/Messages.h"
#include "support/SharedInstallation.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"
#include "ui/language/Language.h"

namespace {

// Answers as a server that runs.
void serveStatus(MessagePipeServer& pipe) {
    // A failed assertion leaves only this function, and the test itself would go on without a
    // server.
    ASSERT_TRUE(pipe.listen()) << pipe.errorString().toStdString();
    QObject::connect(&pipe, &MessagePipeServer::received, [](MessagePipe* client, const QByteArray&) {
        // The length has to be given: the answer begins with zero bytes, and without a length the
        // array would end before the first of them and be empty. Each client gets one answer and
        // is then disconnected.
        client->write(QByteArray("\0\0\0\0\1", 5), 60000);
        client->close();
    });
}

}  // namespace

TEST(ServerWatch, TellsTheServersPortAgainAfterItWasConfigured) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    TConfig::GetInstance()->GetInfo()->InitializeObject();
    MessagePipeServer pipe(Messages::statusPipe, Messages::statusPipeSize);
    serveStatus(pipe);
    {
        ServerWatch watch;
        QSignalSpy changed(&watch, &ServerWatch::Changed);
        QSignalSpy configured(&watch, &ServerWatch::ConfigurationChanged);
        watch.Start();
        ASSERT_TRUE(changed.wait());
        {
            // Holding this lock looks to the watch as if the configuration program were open. The
            // look inside the block reports no change yet; the first one after the lock has gone
            // reports it once.
            InstanceLock steward(Messages::stewardLock);
            ASSERT_TRUE(steward.lock());
            watch.Start();
        }
        EXPECT_EQ(configured.size(), 0);
        watch.Start();
        EXPECT_EQ(configured.size(), 1);
        EXPECT_TRUE(changed.wait());

        // The configuration program can start and end between two looks of the watch.
        QFile settings(Folders::server() + "server.xml");
        ASSERT_TRUE(settings.open(QFile::ReadWrite));
        // Five seconds ahead, so that the time differs from the one seen before even where file
        // times are coarse.
        settings.setFileTime(QDateTime::currentDateTime().addSecs(5), QFile::FileModificationTime);
        settings.close();
        watch.Start();
        EXPECT_EQ(configured.size(), 2);
        EXPECT_TRUE(changed.wait());
    }
    // The inner block has ended the watch and its spies before the singletons are freed.
    FreeAllSingletons();
}

// The settings can name another port than the one on which the server was started.
TEST(ServerWatch, ThePortIsThatOfTheRunningServer) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    TConfig::GetInstance()->GetInfo()->InitializeObject();
    QFile running(Folders::lastServerConfiguration());
    ASSERT_TRUE(running.open(QFile::WriteOnly));
    // The port expected below stands in this copy, which has to count for a server that already
    // runs.
    running.write(Installation::serverConfiguration(21800));
    running.close();
    MessagePipeServer pipe(Messages::statusPipe, Messages::statusPipeSize);
    serveStatus(pipe);
    {
        ServerWatch watch;
        QSignalSpy changed(&watch, &ServerWatch::Changed);
        watch.Start();
        ASSERT_TRUE(changed.wait());
        EXPECT_EQ(watch.Port(), "21800");
    }
    FreeAllSingletons();
}

TEST(ServerWatch, TellsWhatTheServerHasToldMeanwhile) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    TConfig::GetInstance()->GetInfo()->InitializeObject();
    const QString port = TConfig::GetInstance()->GetInfo()->GetServerSettings()->ServerPort;
    {
        ServerWatch watch;
        // Puts a name in place of the study number 1.2.3 in the news.
        watch.NameOfStudy = [](const QString&) { return QString("Doe, John"); };
        MessagePipeServer pipe(Messages::statusPipe, Messages::statusPipeSize);
        serveStatus(pipe);
        QFile notices(Folders::server() + "notices.json");
        ASSERT_TRUE(notices.open(QFile::WriteOnly));
        const QByteArray now = QByteArray::number(QDateTime::currentMSecsSinceEpoch());
        // A digit set behind the present time makes it ten times as large. The refused images thus
        // lie far after the first notice, and the one about forwarding a millisecond after them.
        // The notice of the taken port has the present time and is not told, since the server
        // runs.
        notices.write("[{\"kind\":\"PortTaken\",\"time\":" + now +
                      ",\"values\":[\"104\"]},"
                      "{\"kind\":\"ObjectsRefused\",\"time\":" +
                      now +
                      "0,\"values\":[\"CT1\",\"3\",\"No space left on device\"]},"
                      "{\"kind\":\"NotForwarded\",\"time\":" +
                      now + "1,\"values\":[\"PACS@host:104\",\"1.2.3\",\"43\"]}]");
        notices.close();
        // Has to exist before the look begins, because it collects the details of the messages
        // that come up.
        const PreparedAnswers answers;
        QSignalSpy told(&watch, &ServerWatch::Told);
        watch.Start();
        ASSERT_TRUE(told.wait());
        const QString discIsFull =
            "The disc of the image box was full, and images from CT1 were refused. Please delete studies "
            "that are no longer needed, and send these images again.";
        const QStringList news{discIsFull, "43 images were not forwarded to PACS@host:104. Study: Doe, John"};
        EXPECT_EQ(told.size(), 2) << "it runs: that it did not start is an old story";
        EXPECT_EQ(answers.Details(), QStringList(discIsFull)) << "a message, not only the status line";
        EXPECT_EQ(watch.News(), news);
        watch.ForgetNews();
        EXPECT_EQ(watch.News(), QStringList());
    }
    FreeAllSingletons();
}

// After a backup every user reads this until the server runs again.
TEST(ServerWatch, SaysInTheUsersLanguageWhoStartsTheServerOfAll) {
    // False means that the system does not allow such an installation here, and then the test is
    // skipped instead of failing.
    const bool isPossible = RunInSharedInstallation([] {
        // The server has to be installed as a service before the look, since the sentence names
        // the command that starts this service. No pipe is opened in this test, so the watch finds
        // no running server.
        InstallService({});
        ASSERT_TRUE(Installation::prepare());
        TConfig::GetInstance()->GetInfo()->InitializeObject();
        ASSERT_TRUE(ReadLanguageIni(Folders::languages() + "Deutsch.ini"));
        ServerWatch watch;
        QSignalSpy changed(&watch, &ServerWatch::Changed);
        watch.Start();
        ASSERT_TRUE(changed.wait());
        EXPECT_EQ(
            watch.Text(),
            "Der Speicherserver läuft nicht. Ein Administrator startet ihn: sudo systemctl start Quorin");
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}
