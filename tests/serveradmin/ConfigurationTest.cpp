/*
 * Checks how the server's configuration is saved, loaded and defended against unusable values,
 * with XML files in a new installation for each test. The table of configuration keys gives typed
 * pointers into a configuration, so std::visit can change or read a value without naming its
 * field. Further tests cover the routing rules, the digest of the password and the folders where
 * files are looked for.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QDir>
#include <QFile>
#include <csignal>

#include "serveradmin/model/ConfigurationKeys.h"
#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/ServerFolders.h"
#include "support/TestInstallation.h"

namespace {

class ConfigurationTest : public testing::Test {
protected:
    std::string write(const QByteArray& xml) {
        // Each call replaces the former server.xml. The file is closed when the function returns,
        // so its content is complete before the caller loads it.
        QFile file(installation.path("server.xml"));
        EXPECT_TRUE(file.open(QFile::WriteOnly));
        file.write(xml);
        return file.fileName().toStdString();
    }

    TestInstallation installation;
};

// Gives a key another valid value.
void change(const ConfigurationKey& key, std::string* value) {
    *value = std::string("<ä & \"") + key.attribute;
}
void change(const ConfigurationKey&, bool* value) {
    *value = !*value;
}
// Takes the upper limit, or the lower one if the value is already there, so it changes whenever
// the limits differ.
void change(const ConfigurationKey& key, int* value) {
    *value = *value == key.upper ? key.lower : key.upper;
}
// Differs from the former value only if that is not already the upper limit.
void change(const ConfigurationKey& key, uint16_t* value) {
    *value = uint16_t(key.upper);
}

}  // namespace

TEST_F(ConfigurationTest, EveryValueComesBackFromTheFile) {
    DcmConfiguration written;
    // std::visit picks the overload of `change` by the type of the pointer. Texts get characters
    // that XML must escape, an umlaut and the attribute's name, so values swapped between keys of
    // different names are noticed.
    for (const ConfigurationKey& key : ConfigurationKeys())
        std::visit([&](auto* value) { change(key, value); }, key.value(written));
    written.SetPassword("secret");
    written.routing.AddRule("CT1", "ARCHIVE", "pacs-1", 104, EXS_JPEG2000);
    written.routing.AddRule("CT1", "BACKUP", "10.0.0.5", 11112, EXS_LittleEndianExplicit);

    const std::string path = installation.path("server.xml").toStdString();
    ASSERT_TRUE(written.Save(path));
    DcmConfiguration read;
    // Shows that the comparison sees the differences; without this the equality after loading
    // would prove little.
    EXPECT_FALSE(read == written);
    ASSERT_TRUE(read.Load(path)) << read.GetError();
    EXPECT_TRUE(read == written);
}

TEST_F(ConfigurationTest, ValuesThatAreRefusedLeaveTheFormerOne) {
    struct Case {
        const char *section, *group, *attribute, *text;
        int expected;
    };
    // The expected number is the default unless the text is accepted. 70000 lies beyond the
    // highest port, 65535, so 104 remains, and "maybe" leaves the log enabled. "Off" is a valid
    // word in spite of its capital letter and turns it off.
    const Case cases[] = {
        {"server", "general", "port", "70000", 104},
        {"server", "general", "port", "abc", 104},
        {"server", "logging", "maxsize", "500", 10485760},
        {"server", "advanced", "sendtimeout", "-1", -1},
        {"server", "advanced", "maxpdu", "4095", 131072},
        {"server", "logging", "enabled", "maybe", 1},
        {"server", "logging", "enabled", "Off", 0},
        {"server", "advanced", "thumbnailenabled", "yes", 1},
        {"autorouting", "general", "waittime", "", -1},
        {"autorouting", "general", "retries", "2000", 0},
    };
    for (const Case& c : cases) {
        // The first row gives <Quorin><server><general port="70000"/></server></Quorin>; %1 is
        // used for both the opening and the closing tag.
        const std::string path = write(QString("<Quorin><%1><%2 %3=\"%4\"/></%1></Quorin>")
                                           .arg(c.section, c.group, c.attribute, c.text)
                                           .toUtf8());
        // A new configuration for each row, so no accepted value is carried into the next.
        DcmConfiguration configuration;
        ASSERT_TRUE(configuration.Load(path));
        const ConfigurationKey* key = FindConfigurationKey(c.section, c.group, c.attribute);
        ASSERT_TRUE(key);
        // A text cannot be converted to int, so that branch must be left out at compile time. Its
        // -999 equals no expected value and makes a key of the wrong type fail.
        const auto number = [](auto* value) {
            if constexpr (std::is_same_v<decltype(value), std::string*>)
                return -999;
            else
                return int(*value);
        };
        EXPECT_EQ(std::visit(number, key->value(configuration)), c.expected) << c.attribute << " " << c.text;
    }
}

TEST_F(ConfigurationTest, RulesTakeDefaultsAndFaultyOnesAreSkipped) {
    const std::string path = write(
        "<Quorin><server><general port=\"4711\"/></server><autorouting><rules>"
        "<rule filteraet=\"CT\" aetitle=\"A\" host=\"h\" syntax=\"1.2.840.10008.1.2.4.50\"/>"
        "<!-- a remark -->"
        "<rule filteraet=\"CT\" aetitle=\"A\" host=\"other\" port=\"1\"/>"
        "<rule filteraet=\"CT\" aetitle=\"B\" host=\"h\" port=\"105\" syntax=\"1.2.840.10008.1.2.4.100\"/>"
        "<rule filteraet=\"SEVENTEEN-LETTERS\" aetitle=\"C\" host=\"h\"/>"
        "<rule filteraet=\"ct\" aetitle=\"A\" host=\"h\" port=\"106\" syntax=\"JPEG 2000 (Lossless or "
        "Lossy)\"/>"
        "</rules></autorouting></Quorin>");
    DcmConfiguration configuration;
    ASSERT_TRUE(configuration.Load(path));
    // The first rule has no port and takes 4711 from the server. The second repeats CT and A and
    // is dropped although its host differs. An unknown syntax becomes implicit little endian, and
    // a title of 17 characters exceeds the 16 that DICOM allows. "ct" is not "CT", so the last
    // rule is no repetition; its syntax is given by name instead of UID.
    const std::vector<DcmRoutingRule> expected = {{"CT", "A", "h", 4711, EXS_JPEGProcess1},
                                                  {"CT", "B", "h", 105, EXS_LittleEndianImplicit},
                                                  {"ct", "A", "h", 106, EXS_JPEG2000}};
    EXPECT_EQ(configuration.routing.rules, expected);

    DcmRoutingList selected;
    EXPECT_TRUE(configuration.routing.GetRoutingEntries("CT", selected));
    EXPECT_EQ(selected.rules.size(), 2u);
    // `selected` still holds two rules from the call before; a search without a match must empty
    // it.
    EXPECT_FALSE(configuration.routing.GetRoutingEntries("MR", selected));
    EXPECT_TRUE(selected.rules.empty());
}

TEST_F(ConfigurationTest, RuleRefusalsNameTheFirstFault) {
    DcmRoutingList list;
    // Title and host are empty as well, but the filter is checked first and only its fault is
    // reported. The next calls mend one value each to reach the following check.
    EXPECT_FALSE(list.AddRule("SEVENTEEN-LETTERS", "", "", 1, EXS_LittleEndianImplicit));
    EXPECT_EQ(list.GetError(), "CONFIG: FilterAET 'SEVENTEEN-LETTERS' not valid (skip routing entry)");
    EXPECT_FALSE(list.AddRule("CT", "", "", 1, EXS_LittleEndianImplicit));
    EXPECT_EQ(list.GetError(), "CONFIG: AET '' not valid (skip routing entry)");
    EXPECT_FALSE(list.AddRule("CT", "A", "", 1, EXS_LittleEndianImplicit));
    EXPECT_EQ(list.GetError(), "CONFIG: IP '' not valid (skip routing entry)");
    EXPECT_TRUE(list.AddRule("CT", "A", "h", 1, EXS_LittleEndianImplicit));
    // Filter and title alone decide whether a rule is a repetition; another host, port or syntax
    // does not help.
    EXPECT_FALSE(list.AddRule("CT", "A", "elsewhere", 2, EXS_JPEG2000));
    EXPECT_EQ(list.GetError(), "CONFIG: Doubled routing entry for FilterAET=CT - AET=A (skip routing entry)");
}

TEST_F(ConfigurationTest, WhatIsNoConfigurationChangesNothing) {
    DcmConfiguration configuration;
    // A value other than the default, so that a reset to defaults would be noticed as well.
    configuration.server.general.port = 4711;
    const DcmConfiguration before = configuration;

    EXPECT_FALSE(configuration.Load(write("<Other><server><general port=\"1\"/></server></Other>")));
    EXPECT_EQ(configuration.GetError(), "Not a valid XML configuration (root is not 'Quorin')");
    const std::string path = write("no XML");
    EXPECT_FALSE(configuration.Load(path));
    EXPECT_EQ(configuration.GetError(), "XML parser error while loading '" + path + "'");
    // The error text has changed since the copy was made, so it takes no part in the comparison.
    EXPECT_TRUE(configuration == before);
}

TEST_F(ConfigurationTest, MissingFileIsWrittenWithThePresentValues) {
    const std::string path = installation.path("new.xml").toStdString();
    DcmConfiguration configuration;
    configuration.server.general.aetitle = "TESSARO";
    // The result is false although the file is created, since nothing has been loaded; the second
    // Load finds the file and succeeds.
    EXPECT_FALSE(configuration.Load(path));
    EXPECT_EQ(configuration.GetError(), "file '" + path + "' not found - default configuration created");
    DcmConfiguration read;
    EXPECT_TRUE(read.Load(path));
    EXPECT_EQ(read.server.general.aetitle, "TESSARO");
}

TEST_F(ConfigurationTest, FullDiscKeepsTheFormerFile) {
    const std::string path = installation.path("server.xml").toStdString();
    DcmConfiguration configuration;
    ASSERT_TRUE(configuration.Save(path));

    // Writing beyond the limit raises this signal, which ends the process by default. When it is
    // ignored, the write fails with an error as on a full disc.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered. A process without special rights could not raise the hard
    // limit again.
    const rlimit small{100, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    DcmConfiguration changed;
    changed.server.general.port = 4711;
    const bool saved = changed.Save(path);
    // The limit holds for the whole process, including a report written to a file, so it is lifted
    // before the first check.
    setrlimit(RLIMIT_FSIZE, &before);

    EXPECT_FALSE(saved);
    DcmConfiguration read;
    EXPECT_TRUE(read.Load(path));
    // 104 is the default from the first Save; neither 4711 nor a torn file may be found.
    EXPECT_EQ(read.server.general.port, 104);
}

TEST_F(ConfigurationTest, PasswordIsKeptAsDigest) {
    DcmConfiguration configuration;
    EXPECT_FALSE(configuration.HasPassword());
    configuration.SetPassword("abc");
    // The digest is MD5 in small hexadecimal letters, and the comparison below takes no capitals.
    EXPECT_EQ(configuration.GetPassword(), "9098b617171e5464c43a69093fed6963");
    EXPECT_TRUE(DcmConfiguration::CheckPassword(configuration.GetPassword(), "abc"));
    EXPECT_FALSE(DcmConfiguration::CheckPassword("90DAD17FCFF9DC007EECF3757E79146E", "abc"));
    // An empty digest means that no password is set, and it must not match the empty password.
    EXPECT_FALSE(DcmConfiguration::CheckPassword("", ""));
    configuration.SetPassword("");
    EXPECT_FALSE(configuration.HasPassword());
}

TEST_F(ConfigurationTest, FoldersLieInTheInstallation) {
    const std::string data = installation.path("data/").toStdString();
    EXPECT_EQ(GetConfigurationFile(), data + "Server/server.xml");
    DcmConfiguration configuration;
    EXPECT_EQ(configuration.server.logging.logfile, data + "Logs/dicom.log");
    EXPECT_EQ(configuration.server.assoccontrol.configfile, data + "Server/setup.cfg");
    EXPECT_EQ(configuration.server.general.database, data + "Tessaro_Database/");
    // Backslashes become slashes, and a folder gets a slash at its end.
    EXPECT_EQ(StoredFolder("/images\\ct"), "/images/ct/");
    EXPECT_EQ(StoredFile("/logs\\own.log", GetLogPath()), "/logs/own.log");
    // A path with a drive letter has no meaning here, so only the file name is kept and placed in
    // the folder given as second argument. A bare name is treated alike, while "/logs" above stays
    // as it is.
    EXPECT_EQ(StoredFile("C:\\ProgramData\\dicom.log", GetLogPath()), data + "Logs/dicom.log");
    EXPECT_EQ(StoredFile("profiles.cfg", GetServerPath()), data + "Server/profiles.cfg");
    // Paths into the data folder of a former installation are led to the same file in the present
    // one.
    for (const char* former : {"/gone/.local/share/Tessaro/", "/gone/var/lib/Tessaro/", "/gone/data/"}) {
        EXPECT_EQ(StoredFile(former + std::string("Logs/own.log"), GetLogPath()), data + "Logs/own.log");
        EXPECT_EQ(StoredFile(former + std::string("Server/my.cfg"), GetServerPath()), data + "Server/my.cfg");
    }
    EXPECT_FALSE(CreateDirectoryPath("D:\\Images"));
    // On Linux "D:" would be an ordinary name relative to the current folder, so the refusal must
    // come before anything is created.
    EXPECT_FALSE(QDir("D:").exists());
}
