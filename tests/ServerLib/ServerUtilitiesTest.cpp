/*
 * Checks the server's helpers one by one: the thread list, text from datasets, error texts, the
 * log file, and the status server with its pipe client. The first groups need no shared state. The
 * pipe tests build on a fixture that prepares a temporary installation, and each starts its
 * servers under one common name, so a server has to stop before another can take that name.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QFileInfo>
#include <csignal>
#include <semaphore>

#include "ServerLib/DcmStatusServer.h"
#include "ServerLib/DcmThreadList.h"
#include "ServerLib/Loggers.h"
#include "ServerLib/TagValues.h"
#include "platform/Installation.h"
#include "platform/MessagePipe.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

TEST(ServerUtilitiesTest, ThreadListForgetsFinishedThreads) {
    DcmThreadList threads;
    std::binary_semaphore release(0);
    threads.Add([] {}, "CT");
    // Names are compared with case, so this thread does not count as "CT".
    threads.Add([] {}, "ct");
    threads.Add([&] { release.acquire(); }, "CT");
    // Finished threads are counted until RemoveFinished takes them out, so the result is 2 whether
    // or not the first has ended.
    EXPECT_EQ(threads.CountByName("CT"), 2u);
    while (threads.Count() > 1) threads.RemoveFinished();
    EXPECT_EQ(threads.CountByName("CT"), 1u);
    // The last thread waits for this. It uses the local semaphore by reference, and that is
    // destroyed before the list, so the thread must be over before the test returns.
    release.release();
    threads.CleanUp();
    EXPECT_EQ(threads.Count(), 0u);
}

TEST(ServerUtilitiesTest, ValuesArriveInUnicode) {
    struct Case {
        const char *characterSet, *bytes;
        const char16_t* expected;
    };
    // The same name arrives as Latin-1, without a declared character set, and as UTF-8. In the
    // last case, ESC $ B switches to two-byte Japanese characters and ESC ( B back to ASCII.
    const Case cases[] = {
        {"ISO_IR 100", "M\xfcller^J\xf6rg", u"Müller^Jörg"},
        {nullptr, "M\xfcller", u"Müller"},
        {"ISO_IR 192", "M\xc3\xbcller", u"Müller"},
        {"\\ISO 2022 IR 87", "Yamada^Tarou=\x1b$B;3ED\x1b(B^\x1b$BB@O:\x1b(B", u"Yamada^Tarou=山田^太郎"},
    };
    for (const Case& c : cases) {
        DcmDataset dataset;
        if (c.characterSet) dataset.putAndInsertString(DCM_SpecificCharacterSet, c.characterSet);
        dataset.putAndInsertString(DCM_PatientName, c.bytes);
        EXPECT_EQ(GetTagValueW(&dataset, DCM_PatientName), c.expected);
    }
}

TEST(ServerUtilitiesTest, MissingValuesDifferFromEmptyOnes) {
    DcmDataset dataset;
    dataset.putAndInsertString(DCM_ImagePositionPatient, "1\\2\\3");
    dataset.putAndInsertString(DCM_StudyDescription, "");
    // All values come back as one string, with the backslashes between them.
    EXPECT_EQ(GetTagValueW(&dataset, DCM_ImagePositionPatient), u"1\\2\\3");
    // The element exists, so its empty value wins over the default; only an absent element or
    // dataset yields the default.
    EXPECT_EQ(GetTagValueW(&dataset, DCM_StudyDescription, u"default"), u"");
    EXPECT_EQ(GetTagValueW(&dataset, DCM_PatientName, u"default"), u"default");
    EXPECT_EQ(GetTagValueW(&dataset, DCM_UndefinedTagKey, u"default"), u"default");
    EXPECT_EQ(GetTagValueW(nullptr, DCM_PatientName, u"default"), u"default");
}

TEST(ServerUtilitiesTest, ErrorNumbersHaveTheirTexts) {
    EXPECT_STREQ(GetErrnoText(EAGAIN),
                 "No more processes or not enough memory or maximum nesting level reached");
    EXPECT_STREQ(GetErrnoText(ENOTEMPTY), "Directory not empty");
    // A number outside the function's own table gets the general text, not the one of the system.
    EXPECT_STREQ(GetErrnoText(ENOTBLK), "No or unknown error");
}

// A full disc loses the lines that find no room, but none before or after them.
TEST(ServerUtilitiesTest, LogGoesOnAfterALineThatCouldNotBeWritten) {
    const TestInstallation folder;
    const QString path = folder.path("dicom.log");
    OFLogger logger = OFLog::getLogger("test.log");
    logger.setLogLevel(OFLogger::INFO_LOG_LEVEL);
    logger.addAppender(MakeLogFileAppender(path.toUtf8().constData(), 10'000'000, 1));
    rlimit before = {};
    getrlimit(RLIMIT_FSIZE, &before);
    OFLOG_INFO(logger, "before");
    // The default action of SIGXFSZ ends the process. Ignored, it lets the write fail with an
    // error instead, so this must come before the limit is lowered.
    const auto oldHandler = signal(SIGXFSZ, SIG_IGN);
    // With the limit at the present file size, not one more byte can be appended. The hard limit
    // stays as it was, since an unprivileged process could not raise it again.
    const rlimit full{rlim_t(QFileInfo(path).size()), before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    OFLOG_INFO(logger, "lost");
    // The limit holds for the whole process, so it is lifted before the signal gets its old
    // handler back.
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, oldHandler);
    OFLOG_INFO(logger, "after");
    logger.removeAllAppenders();
    const QByteArray log = contentOf(path);
    EXPECT_TRUE(log.contains("before") && log.contains("after")) << log.constData();
}

namespace {

// Global because the server takes a plain function, which cannot capture a variable of the test.
bool stopCalled = false;
bool noteStop(uint32_t) {
    return stopCalled = true;
}

class StatusPipeTest : public testing::Test {
protected:
    // The members are initialised before this body runs, so the temporary installation already
    // exists when prepare is called.
    StatusPipeTest() { Installation::prepare(); }
    TestInstallation installation;
};

}  // namespace

TEST_F(StatusPipeTest, AnswersByModeAndState) {
    struct Case {
        bool application, running, stoppable;
        uint32_t command, expected;
    };
    // Command 1 asks for the state: 1 when running, 2 when not. Command 2 asks for the mode: 4 for
    // an application, 8 otherwise. Command 4 stops, but gives 0xF200 if the server is no
    // application and 0xF003 if it has no stop function. Commands 0 and 3 are unknown and give
    // 0xF002.
    const Case cases[] = {
        {true, true, true, 1, 1},       {true, false, true, 1, 2},     {true, true, true, 2, 4},
        {false, true, true, 2, 8},      {true, true, true, 4, 0},      {false, true, true, 4, 0xF200},
        {true, true, false, 4, 0xF003}, {true, true, true, 3, 0xF002}, {true, true, true, 0, 0xF002},
    };
    for (const Case& c : cases) {
        stopCalled = false;
        DcmStatusServer server(c.stoppable ? &noteStop : nullptr, c.application,
                               [&] { return std::string(c.running ? "" : "no database"); });
        ASSERT_TRUE(server.Start("Quorin"));
        std::string error;
        DcmPipeMessage request, reply;
        request.command = c.command;
        EXPECT_EQ(SendPipeRequest(error, "Quorin", request, reply), PipeOk) << error;
        EXPECT_EQ(reply.status, c.expected) << "command " << c.command;
        EXPECT_EQ(reply.command, 0u);
        EXPECT_EQ(reply.GetText(), c.expected == 2 ? "no database" : "");
        // A refused stop must not reach the callback, so the flag is set only for command 4 with
        // status 0.
        EXPECT_EQ(stopCalled, c.command == 4 && c.expected == 0);
        EXPECT_TRUE(server.Stop(5000));
    }
}

TEST_F(StatusPipeTest, QueriesWithoutServerFailAtOnce) {
    int mode = -1;
    EXPECT_FALSE(IsServerRunning());
    EXPECT_FALSE(GetServerMode(mode));
    std::string error;
    DcmPipeMessage request, reply;
    EXPECT_EQ(SendPipeRequest(error, "Quorin", request, reply), PipeCannotOpen);
    EXPECT_EQ(SendPipeRequest(error, "", request, reply), PipeIllegalParameter);
    EXPECT_EQ(error, "Illegal parameter");
}

TEST_F(StatusPipeTest, SilentClientDisturbsNobody) {
    DcmStatusServer server(nullptr, false);
    ASSERT_TRUE(server.Start("Quorin"));
    // Connects but never sends a request, and stays connected while another client asks for the
    // mode.
    const std::unique_ptr<MessagePipe> silent =
        MessagePipe::connectTo("Quorin", 1000, DcmPipeMessage::wireSize);
    ASSERT_TRUE(silent);
    int mode = -1;
    EXPECT_TRUE(GetServerMode(mode));
    EXPECT_EQ(mode, 1);
    DcmStatusServer second(nullptr, true);
    EXPECT_FALSE(second.Start("Quorin")) << "the name belongs to the living server";
    // Stopping succeeds even for a server that never started.
    EXPECT_TRUE(second.Stop(1000));
    EXPECT_TRUE(server.Stop(5000));
}
