/*
 * Checks that a message pipe keeps message borders, pads messages of fixed size, guards its name
 * and respects its time limits. The echo tests use a second process, while the others run server
 * and client in this thread. There the server's signal needs a running event loop, but connecting
 * and writing return without one.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QThread>

#include "PeerProcess.h"
#include "platform/MessagePipe.h"
#include "support/TestInstallation.h"

namespace {

class MessagePipeTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(QDir().mkpath(Folders::run())); }

    const TestInstallation installation;
};

}  // namespace

TEST_F(MessagePipeTest, carriesWholeMessagesOfAnySize) {
    const PeerProcess peer("pipe", "EchoPipe");
    ASSERT_TRUE(peer.isReady());
    const auto pipe = MessagePipe::connectTo("EchoPipe", 60000);
    ASSERT_TRUE(pipe);
    const QByteArray large(3000000, 'x');
    // The empty message must arrive as a message of its own. read() would give std::nullopt if
    // nothing had come, and that is not equal to an empty array.
    for (const QByteArray& message : {QByteArray("first"), QByteArray(), large}) {
        ASSERT_TRUE(pipe->write(message, 60000));
        EXPECT_EQ(pipe->read(5000), message);
    }
}

TEST_F(MessagePipeTest, withFixedSizeFillsUpWithZeros) {
    MessagePipeServer server("StatusPipe", 8);
    ASSERT_TRUE(server.listen());
    QByteArray seen;
    QObject::connect(&server, &MessagePipeServer::received,
                     [&seen](MessagePipe*, const QByteArray& message) { seen = message; });
    const auto pipe = MessagePipe::connectTo("StatusPipe", 1000, 8);
    ASSERT_TRUE(pipe);
    ASSERT_TRUE(pipe->write("abc", 60000));
    while (seen.isEmpty()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    // The length 8 is given because the literal would otherwise end at its first zero: three
    // letters and five zeros.
    EXPECT_EQ(seen, QByteArray("abc\0\0\0\0\0", 8));
}

TEST_F(MessagePipeTest, nameOfALivingServerIsNotTakenButThatOfACrashedOneIs) {
    PeerProcess peer("pipe", "EchoPipe");
    MessagePipeServer server("EchoPipe");
    EXPECT_FALSE(server.listen());
    EXPECT_FALSE(server.errorString().isEmpty());
    peer.kill();
    // The same server object may try again after a refusal, now that the peer is dead.
    EXPECT_TRUE(server.listen());
}

TEST_F(MessagePipeTest, waitsNoLongerThanTold) {
    QString error;
    EXPECT_FALSE(MessagePipe::connectTo("Nobody", 100, 0, &error));
    EXPECT_FALSE(error.isEmpty());
    MessagePipeServer silent("Silent");
    ASSERT_TRUE(silent.listen());
    const auto pipe = MessagePipe::connectTo("Silent", 60000);
    ASSERT_TRUE(pipe);
    EXPECT_EQ(pipe->read(50), std::nullopt);
}
