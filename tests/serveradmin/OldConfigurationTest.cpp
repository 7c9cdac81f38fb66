/*
 * Writes small files in the old text formats into a test installation, has the readers turn them
 * into a DcmConfiguration or a DcmRoutingList, and checks single settings of the result. The
 * fixture's helpers carry a text from the test to a file and from there to the settings. Two tests
 * go on to server.xml: one converts an old server.ini and loads what was written, the other
 * changes title and port in a stored file. The last two look at the parsing beneath, of a whole
 * key-value file and of a single line.
 */
#include <gtest/gtest.h>

#include <QFile>

#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/OldConfiguration.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/TextUtilities.h"
#include "support/TestInstallation.h"

namespace {

class OldConfigurationTest : public testing::Test {
protected:
    // The local QFile is closed, and so flushed, when the function returns, so a reader given the
    // name finds the whole text.
    std::string write(const QString& name, const QByteArray& text) {
        QFile file(installation.path(name));
        EXPECT_TRUE(file.open(QFile::WriteOnly));
        file.write(text);
        return file.fileName().toStdString();
    }

    DcmConfiguration fromServerIni(const QByteArray& text) {
        DcmConfiguration configuration;
        EXPECT_TRUE(ReadOldServerIni(configuration, write("server.ini", text)));
        return configuration;
    }

    // Unlike fromServerIni() this leaves the reader's result unchecked. Callers judge by the list
    // alone, which may well have no rules.
    DcmRoutingList fromRoutingFile(const QByteArray& text) {
        DcmConfiguration configuration;
        ReadOldAutoRoutingFile(configuration, write("autoroute.cfg", text));
        return configuration.routing;
    }

    TestInstallation installation;
};

}  // namespace

TEST_F(OldConfigurationTest, EveryEncodingIsRead) {
    const QString text = QStringLiteral("-aet=OLD\r\nPort=104\r\nAdminPassword=Schl\u00FCssel1\r\n");
    // In Latin-1 the ü is the single byte FC, in UTF-8 it is the pair C3 BC, and the third text
    // has a byte order mark in front. A mark left in the text would become part of the first key,
    // and -aet would not be found.
    for (const QByteArray& bytes : {text.toLatin1(), text.toUtf8(), "\xEF\xBB\xBF" + text.toUtf8()}) {
        const DcmConfiguration c = fromServerIni(bytes);
        EXPECT_EQ(c.server.general.aetitle, "OLD");
        EXPECT_TRUE(DcmConfiguration::CheckPassword(c.GetPassword(), "Schl\u00FCssel1"));
    }
}

TEST_F(OldConfigurationTest, LinesAndCommandLineBecomeSettings) {
    // Blanks inside a value vanish from the title and the password ("ab c" becomes "abc") but stay
    // in the folder name, which only loses the one at its end. +xs= counts although its value is
    // empty. Numbers can be translated: -lsl 3 becomes level 20000, while the two behind +p arrive
    // as they are.
    const DcmConfiguration c = fromServerIni(
        "[Server]\r\n-aet = OLD SERVER\r\nPort = 104\r\nMaxDaysLocal = 7\r\n-od = D:\\My Images \r\n"
        "AdminPassword = ab c\r\n+xs=\r\n"
        "parameter = -ls -lsl 3 --single-threaded -pdu 32768 +tr -ois -ui +g +p 128 16 -xf profiles.cfg "
        "Ours\r\n");
    EXPECT_EQ(c.server.general.aetitle, "OLDSERVER");
    EXPECT_EQ(c.autorouting.general.aetitle, "OLDSERVER");
    EXPECT_EQ(c.server.general.port, 104);
    // No line sets a mode. The number of days alone switches the overflow to mode 1.
    EXPECT_EQ(c.overflow.general.mode, 1);
    EXPECT_EQ(c.overflow.general.maxdayslocal, 7);
    EXPECT_EQ(c.server.general.imagebox, "D:\\My Images");
    // No line names the database, so it follows the imagebox.
    EXPECT_EQ(c.server.general.database, "D:\\My Images");
    EXPECT_TRUE(DcmConfiguration::CheckPassword(c.GetPassword(), "abc"));
    EXPECT_EQ(c.server.logging.loglevel, 20000);
    EXPECT_FALSE(c.server.advanced.multithreaded);
    EXPECT_EQ(c.server.advanced.maxpdu, 32768);
    EXPECT_EQ(c.server.general.storagexfer, 5);
    EXPECT_TRUE(c.server.advanced.oneimageperseries);
    EXPECT_TRUE(c.server.advanced.disableCP246);
    EXPECT_EQ(c.server.advanced.grouplengthencoding, 2);
    EXPECT_TRUE(c.server.advanced.datapadding);
    EXPECT_EQ(c.server.advanced.filepadding, 128);
    EXPECT_EQ(c.server.advanced.itempadding, 16);
    EXPECT_EQ(c.server.assoccontrol.mode, 2);
    EXPECT_EQ(c.server.assoccontrol.configfile, "profiles.cfg");
    EXPECT_EQ(c.server.assoccontrol.profile, "Ours");
}

TEST_F(OldConfigurationTest, OptionsThatExcludeEachOther) {
    // -lsl 1 decides the level although -d and -v stand before it, and -mt keeps multithreaded
    // true with --fork behind it.
    const DcmConfiguration c = fromServerIni("Port=104\nparameter= -d -v -lsl 1 -e +e +aa +ai -mt --fork\n");
    EXPECT_EQ(c.server.logging.loglevel, 0);
    EXPECT_EQ(c.server.advanced.encodingtype, 0);
    EXPECT_EQ(c.server.assoccontrol.mode, 1);
    EXPECT_TRUE(c.server.advanced.multithreaded);

    // Gives storageformat first and storagexfer second. The Port line has to be there for the
    // options to count, as UnreadableCommandLineLeavesTheLines shows.
    const auto storage = [this](const QByteArray& options) {
        const DcmConfiguration read = fromServerIni("Port=104\nparameter=" + options + "\n");
        return std::pair(read.server.general.storageformat, read.server.general.storagexfer);
    };
    EXPECT_EQ(storage("+t= +te"), std::pair(1, 0));
    EXPECT_EQ(storage("+t= +tj"), std::pair(0, 2));
}

TEST_F(OldConfigurationTest, OptionsOnLinesOfTheirOwnJoinTheOthers) {
    // A line such as +xs=1 acts like the option +xs on the command line. The second parameter line
    // adds to the first instead of replacing it, since -ois still holds, and Port may come last.
    const DcmConfiguration c = fromServerIni("parameter=-ois\n+xs=1\n-dhl=1\nparameter=+tr\nPort=104\n");
    EXPECT_TRUE(c.server.advanced.oneimageperseries);
    EXPECT_EQ(c.server.general.storagexfer, 5);
    EXPECT_FALSE(c.server.advanced.enablehostlookup);
}

TEST_F(OldConfigurationTest, UnreadableCommandLineLeavesTheLines) {
    // The first text has no Port, the second an unknown option. Both times the title is the
    // default SERVER, even where -aet=OLD is given, but reading still succeeds and -od reaches the
    // imagebox.
    for (const char* text :
         {"-aet=OLD\n-od=/images\n", "Port=104\n-od=/images\nparameter=--no-such-option\n"}) {
        const DcmConfiguration c = fromServerIni(text);
        EXPECT_EQ(c.server.general.aetitle, "SERVER") << text;
        EXPECT_EQ(c.server.general.imagebox, "/images") << text;
    }
}

TEST_F(OldConfigurationTest, ConversionWritesServerXml) {
    // The routing file comes first because its path goes into server.ini behind -ar. Its key is
    // written retries here and Retries in RoutingRuleWithItsSettings, so case must not matter.
    const std::string routing = write("route.cfg", "[autoroute]\nretries=1\n");
    const std::string old = write(
        "server.ini", "Port=104\nparameter=-ar " + QByteArray::fromStdString(routing) + " -ur ROUTER\n");
    ASSERT_TRUE(ConvertOldConfiguration(old));
    DcmConfiguration c;
    ASSERT_TRUE(c.Load(GetConfigurationFile()));
    EXPECT_TRUE(c.autorouting.general.enabled);
    EXPECT_EQ(c.autorouting.general.mode, 1);
    EXPECT_EQ(c.autorouting.general.aetitle, "ROUTER");
    EXPECT_EQ(c.routing.retries, 1);
    EXPECT_FALSE(ConvertOldConfiguration(installation.path("missing.ini").toStdString()));
}

TEST_F(OldConfigurationTest, ATitleAndAPortChangeNothingElse) {
    DcmConfiguration before;
    before.server.general.imagebox = "/images/";
    before.server.general.aetitle = "OLD";
    ASSERT_TRUE(CreateDirectoryPath(GetServerPath()) && before.Save(GetConfigurationFile()));
    struct Case {
        const char *aetitle, *port;
        bool isValid;
    };
    // The order counts: only the first case is stored, and each later one must be refused and
    // leave TESSARO and 11112 in the file. SEVENTEEN-LETTERS has 17 characters where an AE title
    // may have 16, and 70000 is beyond the last port, 65535.
    for (const Case& c : {Case{"TESSARO", "11112", true}, Case{"SEVENTEEN-LETTERS", "104", false},
                          Case{"OTHER", "0", false}, Case{"", "104", false}, Case{"OTHER", "70000", false}}) {
        EXPECT_EQ(CreateNewConfiguration(c.aetitle, c.port), c.isValid) << c.aetitle << c.port;
        DcmConfiguration configuration;
        ASSERT_TRUE(configuration.Load(GetConfigurationFile()));
        EXPECT_EQ(configuration.server.general.aetitle, "TESSARO");
        EXPECT_EQ(configuration.server.general.port, 11112);
        // Comes from the file saved at the start, so title and port must be merged into it and not
        // written over defaults.
        EXPECT_EQ(configuration.server.general.imagebox, "/images/");
    }
}

TEST_F(OldConfigurationTest, RoutingRuleWithItsSettings) {
    // The port 70000 does not fit into 16 bits and arrives as 70000 - 65536 = 4464.
    // maxassociations has no key in the text and shows its default, 25.
    const DcmRoutingList list = fromRoutingFile(
        "[autoroute]\nRetries = 5\nWaitTime = 60\nMultiThreaded = NO\nExportFilterAet1 = MODALITY\n"
        "ExportIp1 = 10.0.0.5\nExportAet1 = ARCHIVE\nExportPort1 = 70000\nExportTs1 = 1.2.840.10008.1.2.1\n");
    EXPECT_EQ(list.retries, 5);
    EXPECT_EQ(list.waittime, 60);
    EXPECT_FALSE(list.multithreaded);
    EXPECT_EQ(list.maxassociations, 25);
    ASSERT_EQ(list.rules.size(), 1u);
    EXPECT_EQ(list.rules[0],
              (DcmRoutingRule{"MODALITY", "ARCHIVE", "10.0.0.5", 4464, EXS_LittleEndianExplicit}));
}

TEST_F(OldConfigurationTest, RoutingRulesAreAssembledByTheirNumber) {
    const QByteArray first = "ExportFilterAet1=A\nExportAet1=B\nExportIp1=h\nExportPort1=1\n";
    const QByteArray second = "ExportFilterAet2=C\nExportAet2=D\nExportIp2=h\nExportPort2=2\n";
    const QByteArray syntax = "TransferSyntax = JPEG 2000 (Lossless only)\n";
    struct Case {
        const char* what;
        QByteArray text;
        size_t rules;
    };
    // A rule needs a syntax, its own ExportTs or the TransferSyntax of the section. Its keys must
    // also stand together: in "keys of another rule" ExportAet2 comes between the filter and the
    // rest of rule 1, so no rule is complete. Of two [autoroute] sections the last one counts,
    // which leaves 1 rule. Keys whose number is a letter or too large are passed over.
    const Case cases[] = {
        {"no syntax", "[autoroute]\n" + first, 0},
        {"syntax that is not routed", "[autoroute]\n" + first + "ExportTs1=1.2.840.10008.1.2.1.99\n", 0},
        {"common syntax", "[autoroute]\nTransferSyntax=1.2.840.10008.1.2.4.90\n" + first + second, 2},
        {"name with blanks", "[autoroute]\n" + syntax + first + second, 2},
        {"keys of another rule",
         "[autoroute]\nTransferSyntax=1.2.840.10008.1.2\nExportFilterAet1=A\nExportAet2=D\n" +
             first.mid(first.indexOf('\n') + 1),
         0},
        {"last section",
         "[autoroute]\nTransferSyntax=1.2.840.10008.1.2\n" + first + second +
             "[autoroute]\nTransferSyntax=1.2.840.10008.1.2\n" + first,
         1},
        {"other section", "[export]\nTransferSyntax=1.2.840.10008.1.2\n" + first, 0},
        {"number that is none",
         "[autoroute]\nTransferSyntax=1.2.840.10008.1.2\nExportFilterAetX=A\nExportAet99999999999=B\n" +
             first,
         1},
    };
    for (const Case& c : cases) EXPECT_EQ(fromRoutingFile(c.text).rules.size(), c.rules) << c.what;
}

TEST_F(OldConfigurationTest, KeyValueFilesKeepOrderAndRepetitions) {
    std::vector<KeyValueSection> sections;
    // before=1 has no section above it and is dropped. [Broken lacks its bracket and opens
    // nothing, so the Enabled line is still the third entry of ONE, while lost=1 behind [] does
    // not get there. A colon separates like an equals sign, and the last line needs no line break.
    ASSERT_TRUE(ReadKeyValueFile(write("old.ini",
                                       "before=1\n; remark\n[One]\nLevel = 2.5\nenabled=yes\n[Broken\n"
                                       "Enabled: YES\n[]\nlost=1\n[one]\n[A=B]\nlast=x"),
                                 sections));
    ASSERT_EQ(sections.size(), 3u);
    EXPECT_EQ(sections[0].name, "ONE");
    ASSERT_EQ(sections[0].entries.size(), 3u);
    EXPECT_EQ(sections[0].entries[0].integer, 2);
    EXPECT_DOUBLE_EQ(sections[0].entries[0].real, 2.5);
    // "yes" in small letters is false, "YES" in capitals is true.
    EXPECT_FALSE(sections[0].entries[1].boolean);
    EXPECT_TRUE(sections[0].entries[2].boolean);
    EXPECT_EQ(sections[2].name, "A=B");
    ASSERT_EQ(sections[2].entries.size(), 1u);
    EXPECT_EQ(sections[2].entries[0].text, "x");
    EXPECT_FALSE(ReadKeyValueFile(installation.path("missing").toStdString(), sections));
}

TEST_F(OldConfigurationTest, ValueOfALine) {
    // With true, blanks inside the value go too, with false only those at its ends. A command
    // line, whose blanks part the options, therefore has to be read with false. A line without an
    // equals sign gives the same empty value as one with nothing behind it.
    EXPECT_EQ(GetLineValue("parameter= -aet X ", false), "-aet X");
    EXPECT_EQ(GetLineValue("parameter= -aet X ", true), "-aetX");
    EXPECT_EQ(GetLineValue("MaxDaysLocal=0", true), "0");
    EXPECT_EQ(GetLineValue("Port=", true), "");
    EXPECT_EQ(GetLineValue("Port", true), "");
}
