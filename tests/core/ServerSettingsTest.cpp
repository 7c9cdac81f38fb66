#include "core/ServerSettings.h"

#include <QDir>

#include "CoreInstallation.h"

namespace {

class ServerFile : public CoreInstallation {
protected:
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
    settings.OverFlowDays = 9;
    settings.ReadServerConfig();
    EXPECT_EQ(settings.AETitle, QString::fromUtf8("Süd & Co"));
    EXPECT_EQ(settings.ServerPort, "11112");
    EXPECT_EQ(settings.ImageBoxDir, "/images/");
    EXPECT_EQ(settings.DatabaseDir, "/images/");
    EXPECT_EQ(settings.ControlMode, 1);
    EXPECT_EQ(settings.OverFlowMode, 2);
    EXPECT_EQ(settings.OverFlowDays, 9);
    EXPECT_TRUE(Logged().last().startsWith("[ReadServerConfig] >> "));

    Write(path, "<Q><server><general imagebox=\"direct\"/><control mode=\"0\"/></server></Q>");
    settings.ReadServerConfig();
    EXPECT_EQ(settings.AETitle + " " + settings.ServerPort, "SERVER 104");
    EXPECT_EQ(settings.DatabaseDir, "direct");
}

TEST_F(ServerFile, ANewTitleChangesTwoAttributesAndNothingElse) {
    const QByteArray before =
        "<!-- ours -->\n<Q>\n  <server>\n    <control mode=\"0\" />\n"
        "    <general aetitle=\"OLD\" port=\"104\" imagebox=\"/Bilder/Süd &amp; Co/\" foreign=\"1\" />\n"
        "  </server>\n</Q>\n";
    Write(path, before);
    settings.AETitle = "NEW";
    settings.ServerPort = "11113";
    settings.UpdateAETitleAndPortOnServerConfig();
    EXPECT_EQ(Read(path).toStdString(),
              QByteArray(before).replace("OLD", "NEW").replace("\"104\"", "\"11113\"").toStdString());
}

TEST_F(ServerFile, AnOlderIniGivesTitleAndPort) {
    Write(Data("server.ini"), "-aet = STORESCP\r\nport = 1\r\nPort = 105\r\n");
    settings.ReadAETAndPortFromIni(Data("server.ini"));
    EXPECT_EQ(settings.AETitle, "STORESCP");
    EXPECT_EQ(settings.ServerPort, "105");
    Write(Data("server.ini"), "-aet=X\n");
    settings.ReadAETAndPortFromIni(Data("server.ini"));
    EXPECT_EQ(settings.AETitle, "");
    settings.ReadAETAndPortFromIni(Data("none.ini"));
    EXPECT_EQ(Logged(), QStringList(Data("none.ini") + " does not exist."));
}

TEST_F(ServerFile, TheCacheFolderIsMadeOrGivenUp) {
    settings.EnableHardDiskCaching(Data("cache/images"));
    EXPECT_EQ(settings.ImageBoxDir, Data("cache/images/"));
    EXPECT_TRUE(QDir(settings.DatabaseDir).exists());
    settings.EnableHardDiskCaching(Data("installation.ini") + "/x");
    EXPECT_EQ(settings.ImageBoxDir, "direct");
    EXPECT_EQ(settings.DatabaseDir, "direct");
}
