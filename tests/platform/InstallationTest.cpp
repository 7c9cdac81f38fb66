#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>

#include "platform/Folders.h"
#include "platform/Installation.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

TEST(Installation, makesAServerConfigurationWithAPortThatAnyUserMayOpen) {
    const TestInstallation installation;
    QString error;
    ASSERT_TRUE(Installation::prepare(&error)) << error.toStdString();
    const QString text = contentOf(Folders::server() + "server.xml");
    const auto port = QRegularExpression("port=\"(\\d+)\"").match(text).captured(1).toInt();
    EXPECT_GE(port, 11112);
    EXPECT_TRUE(text.contains("imagebox=\"\""));  // the own folder, wherever a copy of it lies
    EXPECT_TRUE(QDir(Folders::database()).exists());
}

// Two people who open the viewer for the first time together: none of the servers listens yet.
TEST(Installation, preparedAtTheSameMomentAsAnotherGetsItsOwnPort) {
    const auto portOfNew = [] {
        const TestInstallation installation;
        EXPECT_TRUE(Installation::prepare());
        const QString text = contentOf(Folders::server() + "server.xml");
        return QRegularExpression("port=\"(\\d+)\"").match(text).captured(1).toInt();
    };
    const int first = portOfNew(), second = portOfNew();
    EXPECT_GT(first, 0);
    EXPECT_NE(first, second);
}

TEST(Installation, neverTouchesWhatIsThere) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    const QString file = Folders::server() + "server.xml";
    QFile own(file);
    ASSERT_TRUE(own.open(QFile::WriteOnly));
    own.write("the site's own");
    own.close();
    ASSERT_TRUE(Installation::prepare());
    EXPECT_EQ(contentOf(file), "the site's own");
}

// Somebody puts back a copy that he made under another name.
TEST(Installation, findsTheImagesOfACopiedDataFolder) {
    const TestInstallation installation;
    const QByteArray before = qgetenv("TESSARO_ROOT");
    qputenv("TESSARO_ROOT", installation.path("Müller & Söhne").toUtf8());
    EXPECT_TRUE(Installation::prepare());
    const QString file = Folders::server() + "server.xml", former = "/home/jörg/.local/share/Tessaro/";
    const auto foldersAfter = [&](const QString& imageBox) {
        QFile settings(file);
        EXPECT_TRUE(settings.open(QFile::WriteOnly));
        settings.write(QString("<a imagebox=\"%1\" database=\"%1\" log=\"%2Logs/x.log\"/>")
                           .arg(imageBox, former)
                           .toUtf8());
        settings.close();
        EXPECT_TRUE(Installation::prepare());
        return QString(contentOf(file));
    };
    // An empty installation has nothing to offer, and another disc is only away.
    EXPECT_TRUE(foldersAfter(former + "Tessaro_Database/").contains(former + "Tessaro_Database/"));
    EXPECT_TRUE(QFile(Folders::database() + "Tessaro_Database.db").open(QFile::WriteOnly));
    EXPECT_TRUE(foldersAfter("/media/disc/").contains("imagebox=\"/media/disc/\""));
    const QString text = foldersAfter(former + "Tessaro_Database/");
    EXPECT_TRUE(text.startsWith("<a imagebox=\"\" database=\"\" log=\"")) << text.toStdString();
    EXPECT_TRUE(text.contains("Müller &amp; Söhne/data/Logs/x.log")) << text.toStdString();
    qputenv("TESSARO_ROOT", before);
}

TEST(Installation, namesADataFolderThatCannotBeMade) {
    const TestInstallation installation;
    QFile inTheWay(installation.path("data"));
    ASSERT_TRUE(inTheWay.open(QFile::WriteOnly));
    QString error;
    EXPECT_FALSE(Installation::prepare(&error));
    EXPECT_TRUE(error.contains(Folders::data())) << error.toStdString();
}
