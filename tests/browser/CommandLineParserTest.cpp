/*
 * Checks how the command line parser splits a line into parameters, values and paths, and which
 * faults it reports. Test lines are written readably with spaces; lineOf turns them into the
 * transmitted form before SetCommandLine reads them. Faults arrive as ECommandLineError, and
 * faultOf turns them into text that can be compared.
 */
#include <gtest/gtest.h>

#include "browser/calls/CommandLineParser.h"

namespace {

// A command line in the form in which one program sends it to another.
QString lineOf(const char* text) {
    // "/pid 12" becomes a space, "/pid", 0x7F, "12", 0x7F: the separator also ends the last word.
    return ' ' + QString::fromUtf8(text).replace(' ', QChar(0x7F)) + QChar(0x7F);
}

QString faultOf(const char* text) {
    TCommandLineParser parser;
    try {
        parser.SetCommandLine(lineOf(text));
    } catch (const ECommandLineError& e) {
        return e.Message();
    }
    // Stands for a line that was accepted; other exception types pass through and fail the test.
    return "none";
}

}  // namespace

TEST(CommandLineParser, FindsParametersWithTheirValues) {
    struct Case {
        const char* line;
        const char* name;
        QStringList values;
    };
    const Case cases[] = {
        {"/pid 12", "pid", {"12"}},
        {"-acc A1 A2 /app", "acc", {"A1", "A2"}},
        {"/suid 1.2.3.4 1.2.3.5 /i", "suid", {"1.2.3.4", "1.2.3.5"}},
        {"-A1\\A2\\A3", "acc", {"A1", "A2", "A3"}},
        {"-l /tmp", "load", {"/tmp"}},
        {"tessarocall:\\A1\\A2", "acc", {"A1", "A2"}},
        {"TessaroCall:\\pid\\12", "pid", {"12"}},
        {"tessarocall:%5CA1%5cA2", "acc", {"A1", "A2"}},
    };
    for (const Case& c : cases) {
        TCommandLineParser parser;
        parser.SetCommandLine(lineOf(c.line));
        EXPECT_EQ(parser.GetValues(c.name), c.values) << c.line;
    }
}

TEST(CommandLineParser, NamesWhatIsWrong) {
    const std::pair<const char*, const char*> cases[] = {
        {"/pid", "Missing value for parameter: pid"},
        {"/pid 1 2", "Too many values for parameter: pid"},
        {"/acc 1 /acc 2", "Duplicate parameter: acc"},
        {"-l 1 2 3 4 5 6 7 8 9 10 11", "Too many values for parameter: load"},
        {"/suid 1.2.x", "Not a valid UID: 1.2.x"},
        {"nonsense", "Not a valid parameter: nonsense"},
        {"/PID 12", "Not a valid parameter: /PID"},
        {"/tmp /app /pid 12", "none"},
    };
    for (const auto& [line, fault] : cases) EXPECT_EQ(faultOf(line), fault) << line;
}

TEST(CommandLineParser, WebPagesMaySearchAndNothingElse) {
    // The last line is the second with its backslashes written as %5C, so decoding must not open a
    // way round the check.
    for (const char* line :
         {"tessarocall:x", "tessarocall:\\/load\\/etc", "tessarocall:\\load\\x", "tessarocall:\\/g\\x",
          "tessarocall:\\/etc/passwd", "tessarocall:\\tessarocall:x", "tessarocall:\\A1\\app",
          "tessarocall:%5C/load%5C/etc"})
        EXPECT_TRUE(faultOf(line).startsWith("Not a valid parameter: ")) << line;
}

TEST(CommandLineParser, KnowsWhatIsAPath) {
    TCommandLineParser parser;
    // "/usr" is missing from the paths because "/pid" takes it as its value.
    parser.SetCommandLine(lineOf("/tmp /load /var /etc /pid /usr"));
    EXPECT_EQ(parser.Paths(), QStringList({"/tmp", "/var", "/etc"}));
}

TEST(CommandLineParser, GivesTheLegacyFormOfAccessionNumbers) {
    TCommandLineParser parser;
    parser.SetCommandLine(lineOf("-A1\\A2"));
    EXPECT_EQ(parser.MapAccNumbersToLegacyFormat(), " -A1\\A2");
    // The same parser is used again, so accession numbers of the previous line must be gone.
    parser.SetCommandLine(lineOf("/pid 1"));
    EXPECT_EQ(parser.MapAccNumbersToLegacyFormat(), "");
}
