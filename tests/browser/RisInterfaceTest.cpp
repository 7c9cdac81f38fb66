/*
 * Sends messages to the mailbox of the RIS interface, as another program would, and checks which
 * calls reach the target behind it. The target notes each call as a short text and gives a fixed
 * answer, so order and parameters can be compared as one list. Before Start there is no target,
 * and lines that come in have to be kept until then. For the other direction, a mailbox opened by
 * the test receives what the viewer tells others.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QtEndian>

#include "browser/calls/RisInterface.h"
#include "platform/Folders.h"
#include "platform/Messages.h"
#include "support/TestInstallation.h"

namespace {

// Keeps the calls that it gets.
class Target : public IRisTarget {
public:
    // A plus sign at the end of a noted call means that it was to append. Of the three answers in
    // this class, Opened is the one that the sender gets to know as callHasOpened; the other two
    // reach it as 0.
    CallEnd RemoteOpenStudy(const TCommandLineParser& parameters, bool append) override {
        calls += "search " + parameters.GetValueByParameterName("pid") + (append ? "+" : "");
        return CallEnd::Opened;
    }
    CallEnd ImagesAsParameter(const QStringList& files, bool append) override {
        calls += "open " + files.join(' ') + (append ? "+" : "");
        return CallEnd::Begun;
    }
    CallEnd RefuseCall(const QString& reason, bool append) override {
        calls += "refused: " + reason + (append ? "+" : "");
        return CallEnd::Nothing;
    }
    void OpenRisStudy(const TRisStudyRecord& record) override {
        calls += QString("open %1 %2x%3").arg(record.PatientID).arg(record.Rows).arg(record.Columns);
    }
    void CloseSecondaryWindows() override { calls += "close secondary"; }
    void CloseTopmostWindow() override { calls += "close topmost"; }
    void BringBrowserToFront() override { calls += "front"; }
    void CloseProgram() override { calls += "end"; }
    void ExportSelectedImages(const QString& prefix) override { calls += "export " + prefix; }
    void ImageReceived(const QString& title) override { calls += "received " + title; }

    QStringList calls;
};

// Builds a command line as the interface expects it: "/pid 1" becomes a space, "/pid", 0x7F, "1"
// and 0x7F. Each space turns into a separator, so a path given here must not contain one.
QString lineOf(const QString& text) {
    return ' ' + QString(text).replace(' ', QChar(0x7F)) + QChar(0x7F);
}

class RisInterfaceTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(QDir().mkpath(Folders::run()));
        ASSERT_TRUE(ris.Open());
    }
    std::optional<qint64> SendLine(const QString& text) {
        return Mailbox::send(Mailbox::find(Messages::risInterface),
                             MailMessage::withText(Messages::commandLine, lineOf(text)));
    }
    void SendCommand(int code, const QByteArray& data = {}) {
        Mailbox::send(Mailbox::find(Messages::risInterface), {Messages::copyData, 0, code, data});
    }

    const TestInstallation installation;
    Target target;
    TOrvHisRisInterface ris;
};

}  // namespace

TEST_F(RisInterfaceTest, KeepsCallsUntilTheStartIsComplete) {
    SendLine("/pid 1");
    SendLine("/pid 2 /app");
    EXPECT_TRUE(target.calls.isEmpty());
    // The line given to Start is carried out first, then the kept ones in the order of their
    // arrival.
    ris.Start(&target, lineOf("/pid 0"));
    SendLine("/pid 3");
    EXPECT_EQ(target.calls, QStringList({"search 0", "search 1", "search 2+", "search 3"}));
}

TEST_F(RisInterfaceTest, OpensFilesBeforeItSearches) {
    ASSERT_TRUE(QDir().mkpath(installation.path("images")));
    ris.Start(&target, {});
    // The line names a folder and a study, and the expected list has the opening but no search for
    // it.
    SendLine("/load " + installation.path("images") + " /suid 1.2.3.4");
    SendLine("/load /no/such/folder");
    SendLine("/app /nonsense");
    EXPECT_EQ(target.calls, QStringList({"open " + installation.path("images"), "open /no/such/folder",
                                         "refused: Not a valid parameter: /nonsense+"}));
}

TEST_F(RisInterfaceTest, TellsTheCallerWhetherTheStudyIsOnTheScreen) {
    EXPECT_EQ(SendLine("/pid 1"), 0) << "during the start";
    ris.Start(&target, {});
    EXPECT_EQ(SendLine("/pid 1"), Messages::callHasOpened);
    EXPECT_EQ(SendLine("/load /tmp"), 0);
    EXPECT_EQ(SendLine("/nonsense"), 0);
}

TEST_F(RisInterfaceTest, CarriesOutCommands) {
    QByteArray record(TRisStudyRecord::Size, '\0');
    // A text in the record begins with its length: 2, then 0xC4 for Ä, then 7. The literal is in
    // two parts because "\xC47" would be read as one hexadecimal number.
    record.replace(0, 3,
                   "\x02\xC4"
                   "7");
    record[1282] = 2;
    record[1286] = 3;
    ris.Start(&target, {});
    SendCommand(1, record);
    // A record that is one byte short opens nothing.
    SendCommand(1, record.chopped(1));
    SendCommand(0, "ab");
    // The length 5 cuts the text to "/tmp/"; the bytes of "rest" after it do not count.
    SendCommand(9, QByteArray("\x05/tmp/rest"));
    SendCommand(7);
    SendCommand(99);
    EXPECT_EQ(target.calls,
              QStringList({"close secondary", "open Ä7 2x3", "export /tmp/", "close secondary", "front"}));
}

TEST_F(RisInterfaceTest, TellsRegisteredReceiversWhatTheViewerDoes) {
    QList<MailMessage> seen;
    Mailbox receiver("TReceiver", [&seen](const MailMessage& message) {
        seen.append(message);
        return 0;
    });
    ASSERT_TRUE(receiver.open());
    ris.Start(&target, {});
    // Command 0 with a mailbox number in four bytes, lowest first, registers a receiver.
    QByteArray number(4, '\0');
    qToLittleEndian(receiver.number(), number.data());
    SendCommand(0, number);

    TStudyInfo study;
    // Longer than a text of the record can be: its length is one byte, so 255 characters remain.
    study.PatientID = QString(300, 'x');
    study.StudyInstanceUID = "1.2.3.4";
    study.Locked = true;
    ris.CallStudyOpen(study);
    ris.CallWindowControl(4);
    QCoreApplication::processEvents();

    ASSERT_EQ(seen.size(), 2);
    const QByteArray record = seen[0].bytes;
    EXPECT_EQ(seen[0].second, 1);
    EXPECT_EQ(record.size(), 3080);
    EXPECT_EQ(quint8(record[4]), 255);
    EXPECT_EQ(record.mid(2820, 8), QByteArray("\x07"
                                              "1.2.3.4"));
    // Four bytes before the end, a locked study has a 2.
    EXPECT_EQ(record[3076], 2);
    EXPECT_EQ(seen[1].second, 4);
    EXPECT_TRUE(seen[1].bytes.isEmpty());
}

TEST_F(RisInterfaceTest, ReportsReceivedImages) {
    ris.Start(&target, {});
    // A text that begins with a colon is not passed on as a received image.
    for (const char* text : {"CT1", ":only a line for the log"})
        Mailbox::send(Mailbox::find(Messages::risInterface),
                      MailMessage::withText(Messages::imageReceived, text));
    EXPECT_EQ(target.calls, QStringList("received CT1"));
}
