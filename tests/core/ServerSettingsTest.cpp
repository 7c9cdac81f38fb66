/*
 * Checks how the server settings are read from XML or an older ini, written back, and switched to
 * a cache folder. The fixture owns one settings object bound to a server.xml in the test
 * installation. Values therefore carry over from one read to the next within a test, and several
 * expectations depend on that. Problems are reported through the log and not by exceptions, so the
 * log is compared as well.
 */
#include <QDir>

#include "CoreInstallation.h"
#include "core/ServerSettings.h"
#include "platform/Installation.h"

namespace {

class ServerFile : public CoreInstallation {
protected:
    // Declared before settings, whose initializer uses it; members are initialized in the order of
    // declaration.
    const QString path = Data("server.xml");
    TServerSettings settings{"", path, Data("")};
    const QString database = Data("Tessaro_Database/");
};

}  // namespace

TEST_F(ServerFile, IsReadAsFarAsItGoes) {
    EXPECT_EQ(settings.ImageBoxDir, database);
    settings.ReadServerConfig();
    EXPECT_EQ(Logged(), QStringList(path + " doesn't exist."));

    Write(path,
          "<Q><server><general aetitle=\"Süd &amp; Co\" port=\"11112\" imagebox=\"/images\" database=\"\"/>"
          "<control mode=\"1\"/></server><overflow><general mode=\"2\" maxdayslocal=\"x\"/></overflow></Q>");
    // The file gives "x" for this value. The 9 set here must survive, since an unreadable number
    // does not overwrite the setting.
    settings.OverFlowDays = 9;
    settings.ReadServerConfig();
    EXPECT_EQ(settings.AETitle, QString::fromUtf8("Süd & Co"));
    EXPECT_EQ(settings.ServerPort, "11112");
    // The folder gets its closing slash, and the empty database attribute takes over the image box
    // folder. The word "direct" further down gets no slash.
    EXPECT_EQ(settings.ImageBoxDir, "/images/");
    EXPECT_EQ(settings.DatabaseDir, "/images/");
    EXPECT_EQ(settings.ControlMode, 1);
    EXPECT_EQ(settings.OverFlowMode, 2);
    EXPECT_EQ(settings.OverFlowDays, 9);
    EXPECT_TRUE(Logged().last().startsWith("[ReadServerConfig] >> "));

    Write(path, "<Q><server><general imagebox=\"direct\"/><control mode=\"0\"/></server></Q>");
    settings.ReadServerConfig();
    // Title and port are absent from this file, so they return to their defaults instead of
    // keeping "Süd & Co" and 11112.
    EXPECT_EQ(settings.AETitle + " " + settings.ServerPort, "SERVER 104");
    EXPECT_EQ(settings.DatabaseDir, "direct");

    // A new file, since the former settings were deleted.
    Write(path, Installation::serverConfiguration(104));
    settings.ReadServerConfig();
    EXPECT_EQ(settings.ImageBoxDir, database);
    EXPECT_EQ(settings.DatabaseDir, database);
}

TEST_F(ServerFile, ANewTitleChangesTwoAttributesAndNothingElse) {
    const QByteArray first = Installation::serverConfiguration(104).replace("SERVER", "OLD");
    // Holds what a rewrite through an XML writer could lose: byte order mark, mixed line ends,
    // single quotes, blanks around the equals sign, an unknown attribute. The commented general
    // element and the one under overflow must not be taken for the server's.
    const QByteArray byHand =
        "\xEF\xBB\xBF<!-- <general/> für uns -->\r\n<Q><x>ü</x><server>\r\n\t<control "
        "mode='0'/>\t<general\r\n  port='104' "
        "imagebox='/Süd/' aetitle = 'OLD' foreign=\"1\"></general></server><overflow><general "
        "port='104'/></overflow></Q>";
    for (const QByteArray& before : {first, byHand}) {
        Write(path, before);
        settings.AETitle = QString::fromUtf8("Ü & \"N\"");
        settings.ServerPort = "11113";
        settings.UpdateAETitleAndPortOnServerConfig();
        EXPECT_EQ(Logged(), QStringList());

        QByteArray expected = before;
        const QByteArray title = "\"Ü &amp; &quot;N&quot;\"", quote = before == first ? "\"" : "'";
        expected.replace(quote + "OLD" + quote, title);
        const QByteArray port = "port=" + quote + "104" + quote;
        // Only the first port is replaced in the expected text; the overflow element keeps its
        // '104'.
        expected.replace(expected.indexOf(port), port.size(), "port=\"11113\"");
        EXPECT_EQ(Read(path).toStdString(), expected.toStdString());
        settings.AETitle.clear();
        settings.ReadServerConfig();
        EXPECT_EQ(settings.AETitle, QString::fromUtf8("Ü & \"N\""));
        Logged().clear();
    }
    // A file that breaks off is left as it is, and the failure is logged.
    Write(path, "<Q><server>");
    settings.UpdateAETitleAndPortOnServerConfig();
    EXPECT_EQ(Read(path), "<Q><server>");
    EXPECT_FALSE(Logged().isEmpty());
}

TEST_F(ServerFile, AnOlderIniGivesTitleAndPort) {
    Write(Data("server.ini"), "-aet = STORESCP\r\nport = 1\r\nPort = 105\r\n");
    settings.ReadAETAndPortFromIni(Data("server.ini"));
    EXPECT_EQ(settings.AETitle, "STORESCP");
    EXPECT_EQ(settings.ServerPort, "105");
    Write(Data("server.ini"), "-aet=X\n");
    settings.ReadAETAndPortFromIni(Data("server.ini"));
    EXPECT_EQ(settings.AETitle, "X") << "blanks around the sign are no part of the value";
    settings.ReadAETAndPortFromIni(Data("none.ini"));
    EXPECT_EQ(Logged(), QStringList(Data("none.ini") + " does not exist."));
}

TEST_F(ServerFile, TheCacheFolderIsMadeOrGivenUp) {
    settings.EnableHardDiskCaching(Data("cache/images"));
    EXPECT_EQ(settings.ImageBoxDir, Data("cache/images/"));
    EXPECT_TRUE(QDir(settings.DatabaseDir).exists());
    // Where the folder cannot be made, both settings fall back to "direct".
    settings.EnableHardDiskCaching(Data("installation.ini") + "/x");
    EXPECT_EQ(settings.ImageBoxDir, "direct");
    EXPECT_EQ(settings.DatabaseDir, "direct");
}
