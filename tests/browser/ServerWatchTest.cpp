#include <gtest/gtest.h>

#include <QSignalSpy>

#include "browser/ServerWatch.h"
#include "core/Config.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/MessagePipe.h"
#include "platform/Messages.h"
#include "support/TestInstallation.h"

namespace {

// Answers as a server that runs.
void serveStatus(MessagePipeServer& pipe) {
    ASSERT_TRUE(pipe.listen()) << pipe.errorString().toStdString();
    QObject::connect(&pipe, &MessagePipeServer::received, [](MessagePipe* client, const QByteArray&) {
        client->write(QByteArray("\0\0\0\0\1", 5), 1000);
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
            InstanceLock steward(Messages::stewardLock);
            ASSERT_TRUE(steward.lock());
            watch.Start();
        }
        EXPECT_EQ(configured.size(), 0);
        watch.Start();
        EXPECT_EQ(configured.size(), 1);
        EXPECT_TRUE(changed.wait());
    }
    FreeAllSingletons();
}
