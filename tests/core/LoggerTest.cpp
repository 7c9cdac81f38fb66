/*
 * Checks the logger: the form of a record, which levels pass, where records go, and how it behaves
 * with many threads and at the end of the program. The logger is a singleton that reads
 * environment variables when it is made, so tests that set them must start it anew afterwards. The
 * fixture frees it around each test, and most tests read the log file or collect records through a
 * callback.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <stdexcept>
#include <thread>
#include <tuple>
#include <vector>

#include "core/LoggableObject.h"
#include "core/Logger.h"

namespace {

class Logging : public ::testing::Test {
protected:
    void SetUp() override { Start(); }
    void TearDown() override {
        // The variables go before the test ends, because they would otherwise reach the logger of
        // the next test.
        qunsetenv("TESSARODEBUGLEVEL");
        qunsetenv("TESSAROWRITELOG");
        FreeAllSingletons();
    }

    // Starts a logger that reads the environment anew.
    void Start() {
        // The old logger is destroyed here, so the pointer must be fetched again before anything
        // uses it.
        FreeAllSingletons();
        logger = TLogger::getInstance();
        logger->SetFilePath(path);
        logger->SetLogDestination(TLogger::ToFile);
    }

    // The records of the file, without its byte order mark.
    QStringList Lines() const {
        QFile file(path);
        if (!file.open(QIODevice::ReadOnly)) return {};
        const QByteArray bytes = file.readAll();
        // The file holds two bytes for each character in the byte order of the machine, so the
        // bytes can be taken as QChar directly.
        const QString text(reinterpret_cast<const QChar*>(bytes.constData()), bytes.size() / 2);
        // The last mark being at position 0 means that there is exactly one: appending to the file
        // must not write another.
        EXPECT_EQ(text.lastIndexOf(QChar(0xFEFF)), 0);
        QStringList lines = text.mid(1).split("\r\n");
        // Each record ends with a line break, so the split leaves an empty piece at the end.
        // Anything else would be a record cut short.
        EXPECT_EQ(lines.takeLast(), "");
        return lines;
    }

    // Must stay before the path, which is built from it; members are initialised in the order of
    // their declaration.
    QTemporaryDir folder;
    const QString path = folder.filePath("test.log");
    TLogger* logger = nullptr;
};

// Uses the logger during its own shutdown, which works only while the logger still exists.
class LogsItsEnd : public TSingleton {
protected:
    void Finalize() override { TLogger::getInstance()->LogError("closing"); }
};

struct LevelCase {
    const char* environment;
    TLogLevel limit;
    bool suppressDicom;
    const char* passing;  // levels that reach the file, by their numbers
};

}  // namespace

TEST_F(Logging, ALineHoldsTimeLevelSourceAndText) {
    // A message without a level is logged as DEBUG, so a lower limit would swallow the second
    // line.
    logger->SetLogLimit(LOG_DEBUG);
    logger->Log(LOG_WARNING, "TSource.Method", QString::fromUtf8("Über Ж"));
    logger->Log("plain");
    const std::runtime_error error("broken");
    logger->LogException("Caller", &error, "while reading");
    // A null exception is accepted and leaves the text behind the source empty.
    logger->LogException("Caller", nullptr);

    const QStringList lines = Lines();
    ASSERT_EQ(lines.size(), 4);
    EXPECT_TRUE(QRegularExpression("^\\d\\d:\\d\\d:\\d\\d\\.\\d\\d\\d \\[").match(lines[0]).hasMatch());
    // The time takes 12 characters, as in "12:34:56.789", and a space follows, so the rest starts
    // at 13.
    const auto textOf = [&](int line) { return lines[line].mid(13).toStdString(); };
    EXPECT_EQ(textOf(0), "[WARNING] [TSource.Method] >> Über Ж");
    EXPECT_EQ(textOf(1), "[DEBUG] plain");
    EXPECT_EQ(textOf(2), "[ERROR] [Caller] >> std::runtime_error: broken (while reading)");
    EXPECT_EQ(textOf(3), "[ERROR] [Caller] >> ");
}

TEST_F(Logging, LevelsPassByLimitAndEnvironment) {
    // A known word in the variable overrides the limit in both directions: DEBUG raises ERROR to
    // all five levels, and ERROR lowers DEBUG to one. Small letters, an empty text and "DICOM"
    // change nothing, so the limit holds. Suppressing DICOM messages takes out level 3 alone.
    const LevelCase cases[] = {
        {"", LOG_ERROR, false, "0"},      {"", LOG_BASIC, false, "012"},
        {"", LOG_DEBUG, true, "0124"},    {"DEBUG", LOG_ERROR, false, "01234"},
        {"ERROR", LOG_DEBUG, false, "0"}, {"BASIC", LOG_DEBUG, false, "012"},
        {"debug", LOG_ERROR, false, "0"}, {"DICOM", LOG_WARNING, false, "01"},
    };
    for (const LevelCase& c : cases) {
        // Set before Start, since the logger does not look at it later. The file is removed
        // because records are appended, and those of the previous case would be counted too.
        qputenv("TESSARODEBUGLEVEL", c.environment);
        QFile::remove(path);
        Start();
        logger->SetLogLimit(c.limit);
        logger->SetSuppressDICOMMessages(c.suppressDicom);
        for (int level = LOG_ERROR; level <= LOG_DEBUG; ++level)
            logger->Log(TLogLevel(level), QString::number(level));
        QString passing;
        // Each message is one digit, so the last character of a line is its level.
        for (const QString& line : Lines()) passing += line.back();
        EXPECT_EQ(passing.toStdString(), c.passing)
            << "environment " << c.environment << ", limit " << int(c.limit);
    }
}

TEST_F(Logging, TheEnvironmentKeepsTheFileOn) {
    qputenv("TESSAROWRITELOG", "ON");
    Start();
    // Only the callback is asked for, but the variable adds the file, and removing it below has no
    // effect either.
    logger->SetLogDestination(TLogger::ToCallback);
    EXPECT_EQ(logger->LogDestination(), TLogger::ToCallback | TLogger::ToFile);
    logger->RemoveDestination(TLogger::ToFile | TLogger::ToCallback);
    EXPECT_EQ(logger->LogDestination(), TLogger::ToFile);
}

TEST_F(Logging, LinesOfManyThreadsStayWhole) {
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 10; ++thread) {
        threads.emplace_back([this, thread] {
            // The long tail makes a line that was mixed with another one easy to see, since the
            // pattern demands exactly 200 letters at the end.
            for (int i = 0; i < 300; ++i)
                logger->LogError(QString("%1:%2").arg(thread).arg(i) + QString(200, 'x'));
        });
    }
    for (std::thread& thread : threads) thread.join();

    const QStringList lines = Lines();
    // Ten threads with 300 records each.
    EXPECT_EQ(lines.size(), 3000);
    std::vector<int> next(10);
    const QRegularExpression whole("\\] (\\d):(\\d+)x{200}$");
    for (const QString& line : lines) {
        const auto match = whole.match(line);
        ASSERT_TRUE(match.hasMatch()) << line.toStdString();
        // Records of different threads may alternate, but those of one thread must keep their
        // order, so each has its own counter.
        EXPECT_EQ(match.captured(2).toInt(), next[match.captured(1).toUInt()]++);
    }
}

TEST_F(Logging, TheCallbackMayLogItself) {
    QStringList heard;
    logger->SetLogDestination(TLogger::ToCallback);
    logger->SetOnLogNotify([&](const TLogRecord& record) {
        heard += LogLevelToString(record.Level) + " " + record.LogMessage;
        // A lock held during the callback could block this inner call for ever. The check for the
        // first record keeps the callback from calling itself without end.
        if (heard.size() == 1) TLoggableObject().GetLogger()->LogError("from the callback");
    });
    const std::runtime_error error("x");
    logger->LogException("Source", &error);
    EXPECT_EQ(heard, QStringList({"ERROR [Source] >> std::runtime_error: x", "ERROR from the callback"}));
}

TEST_F(Logging, StandardErrorIsOneDestinationAndAlwaysOnWhileDebugging) {
    const std::tuple<const char*, int, bool> cases[] = {
        {"", TLogger::ToDebugger, true}, {"", TLogger::ToFile, false}, {"DEBUG", TLogger::ToFile, true}};
    for (const auto& [environment, destination, isHeard] : cases) {
        qputenv("TESSARODEBUGLEVEL", environment);
        Start();
        logger->SetLogDestination(destination);
        // Capturing starts after the logger is set up, so only the output of the one record is
        // examined.
        testing::internal::CaptureStderr();
        logger->LogError("here");
        const bool heard = testing::internal::GetCapturedStderr().find("[ERROR] here\n") != std::string::npos;
        EXPECT_EQ(heard, isHeard) << environment << destination;
    }
}

TEST_F(Logging, IsThereUntilAllOthersHaveEnded) {
    QStringList heard;
    logger->SetLogDestination(TLogger::ToCallback);
    logger->SetOnLogNotify([&](const TLogRecord& record) { heard += record.LogMessage; });
    // Made after the logger, yet it must be finished first. Otherwise its last message would miss
    // the callback that was set above.
    TSingleton::Of<LogsItsEnd>();
    // TearDown calls this once more, so freeing must also work when nothing is left.
    FreeAllSingletons();
    EXPECT_EQ(heard, QStringList("closing"));
}

TEST_F(Logging, AFileThatCannotBeWrittenGoesToStandardError) {
    logger->SetFilePath(folder.filePath("missing/test.log"));
    testing::internal::CaptureStderr();
    logger->LogError("important");
    const std::string output = testing::internal::GetCapturedStderr();
    // The notice alone would not be enough; the message that could not be written has to appear as
    // well.
    EXPECT_NE(output.find("[File I/O Crash] >> Crashed when trying to log the following message to file\n"),
              std::string::npos);
    EXPECT_NE(output.find("[ERROR] important\n"), std::string::npos);
}

TEST_F(Logging, ADailyFileIsNamedByItsDate) {
    // Folder and name replace the path set by the fixture; the logger adds the date, as in
    // "Viewer_2025-01-31.log".
    logger->SetDailyFile(folder.path(), "Viewer");
    logger->LogError("today");
    const QString name = "Viewer_" + QDate::currentDate().toString(Qt::ISODate) + ".log";
    EXPECT_TRUE(QFile::exists(folder.filePath(name)));
}
