/*
 * Checks what the robot module sends by listening on the local socket to which its pipe path
 * leads. SetUp loads the module and sets the path pattern before each test, and Received collects
 * the bytes while the call runs in another thread. This computer's socket lies directly in the run
 * folder, that of another computer in a subfolder with its name.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QLocalServer>
#include <QLocalSocket>
#include <QThread>
#include <memory>

#include "platform/Folders.h"
#include "platform/Module.h"
#include "robot/perrin_api.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

namespace {

class PerrinTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(QDir().mkpath(Folders::run()));
        ASSERT_TRUE(module.load()) << qPrintable(module.errorString());
        // decltype only takes the type from the declaration; the function itself comes from the
        // loaded module.
        RobotBurn = module.resolve<decltype(&::RobotBurn)>("RobotBurn");
        CheckConnection = module.resolve<decltype(&::CheckConnection)>("CheckConnection");
        SetLogFileDirectory = module.resolve<decltype(&::SetLogFileDirectory)>("SetLogFileDirectory");
        SetPipePath = module.resolve<decltype(&::SetPipePath)>("SetPipePath");
        // A failed assertion in SetUp keeps the test body from running, so no null pointer is
        // called.
        ASSERT_TRUE(RobotBurn && CheckConnection && SetLogFileDirectory && SetPipePath);
        SetPipePath(uR"(\\%s\pipe\RobotPipe)");
    }

    /// All bytes that `call` sends to a listener on this socket. The call runs in another thread.
    template <class Call>
    QByteArray Received(const QString& socketFile, const Call& call) {
        QLocalServer server;
        // Listening must begin before the caller starts, or it would find no socket.
        EXPECT_TRUE(server.listen(socketFile)) << qPrintable(server.errorString());
        const std::unique_ptr<QThread> caller(QThread::create(call));
        caller->start();
        QByteArray bytes;
        if (server.waitForNewConnection(60000)) {
            const std::unique_ptr<QLocalSocket> client(server.nextPendingConnection());
            while (client->waitForReadyRead(60000)) bytes += client->readAll();
            // The loop above also ends after a minute of silence; only the closed connection shows
            // that all bytes have come.
            EXPECT_EQ(client->state(), QLocalSocket::UnconnectedState);
        }
        // The call writes its result into a variable of the test, which may be read only after the
        // thread has ended.
        caller->wait();
        return bytes;
    }

    const TestInstallation installation;
    Module module{"Perrin.dll"};
    decltype(&::RobotBurn) RobotBurn = nullptr;
    decltype(&::CheckConnection) CheckConnection = nullptr;
    decltype(&::SetLogFileDirectory) SetLogFileDirectory = nullptr;
    decltype(&::SetPipePath) SetPipePath = nullptr;
};

}  // namespace

TEST_F(PerrinTest, theServiceGetsTheFolderAsTextWithItsZeroAndNothingElse) {
    std::int32_t result = 0;
    const QByteArray bytes =
        Received(Folders::run() + "RobotPipe", [&] { result = RobotBurn("127.0.0.1", u"/data/1"); });
    EXPECT_EQ(result, robotSent);
    // Seven UTF-16 characters and the closing zero make 16 bytes. The length is given because the
    // literal contains zeros, and \0001 is a zero byte followed by the digit 1.
    EXPECT_EQ(bytes, QByteArray("/\0d\0a\0t\0a\0/\0001\0\0\0", 16));
}

TEST_F(PerrinTest, aCheckIsAConnectionWithoutAMessage) {
    std::int32_t result = 0;
    EXPECT_EQ(Received(Folders::run() + "RobotPipe", [&] { result = CheckConnection("localhost"); }), "");
    // Received is also empty if nobody connects, so the result has to confirm the connection.
    EXPECT_EQ(result, 1);
}

TEST_F(PerrinTest, aBusyServiceIsWaitedFor) {
    QLocalServer server;
    // The waiting queue now has room for a single connection. `first` takes it, since the server
    // accepts nothing until it is asked to.
    server.setListenBacklogSize(0);
    ASSERT_TRUE(server.listen(Folders::run() + "RobotPipe"));
    QLocalSocket first;
    first.connectToServer(server.fullServerName());
    ASSERT_TRUE(first.waitForConnected(60000));
    std::int32_t result = 0;
    const std::unique_ptr<QThread> caller(QThread::create([&] { result = CheckConnection("127.0.0.1"); }));
    caller->start();
    // The call must still be waiting after 200 ms instead of reporting a failure.
    EXPECT_FALSE(caller->wait(200));
    // Accepting `first` frees the queue, and the second connection is that of the caller.
    for (int client = 0; client < 2; ++client) EXPECT_TRUE(server.waitForNewConnection(60000));
    caller->wait();
    EXPECT_EQ(result, 1);
}

TEST_F(PerrinTest, otherComputersHaveAFolderOfTheirOwn) {
    ASSERT_TRUE(QDir().mkpath(Folders::run() + "10.0.0.7"));
    SetPipePath(uR"(\\%s\pipe\%s%n)");  // only the first "%s" is replaced
    // The second "%s" and the "%n" stay in the socket's name as they are.
    const QByteArray bytes = Received(Folders::run() + "10.0.0.7/%s%n", [&] { RobotBurn("10.0.0.7", u"x"); });
    EXPECT_EQ(bytes, QByteArray("x\0\0\0", 4));
}

TEST_F(PerrinTest, refusesWhatItCannotSend) {
    const std::u16string tooLong(261, u'x');
    EXPECT_EQ(RobotBurn(nullptr, u"x"), robotNotReached);
    EXPECT_EQ(RobotBurn("127.0.0.1", nullptr), robotNotReached);
    EXPECT_EQ(RobotBurn("127.0.0.1", tooLong.c_str()), robotNotReached);
    EXPECT_EQ(CheckConnection(nullptr), 0);
    // The name becomes part of the path, so one with path signs is refused.
    EXPECT_EQ(CheckConnection("../Run"), 0);
}

TEST_F(PerrinTest, theLogTellsWhyTheServiceIsNotReached) {
    const QString folder = Folders::data() + "RobotLog/";
    SetLogFileDirectory(folder.toStdU16String().c_str());
    // The run folder exists but no socket lies in it, which the log reports differently from a
    // computer without a folder below.
    EXPECT_EQ(CheckConnection("127.0.0.1"), 0);
    const QByteArray nobodyListens = contentOf(folder + "Perrin.log");
    EXPECT_TRUE(nobodyListens.contains("][ERR] File not found\n")) << nobodyListens.constData();
    EXPECT_TRUE(nobodyListens.contains("][INF] Solution\n"));
    EXPECT_EQ(RobotBurn("10.0.0.8", u"x"), robotNotReached);
    // The log is continued, so only the part after the former end belongs to the second call.
    const QByteArray unknownHost = contentOf(folder + "Perrin.log").mid(nobodyListens.size());
    EXPECT_TRUE(unknownHost.contains("][ERR] The network path was not found\n")) << unknownHost.constData();
}
