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
    EXPECT_TRUE(text.contains("imagebox=\"" + Folders::database() + "\""));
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

TEST(Installation, escapesFoldersInTheServerConfiguration) {
    const TestInstallation installation;
    const QByteArray before = qgetenv("TESSARO_ROOT");
    qputenv("TESSARO_ROOT", installation.path("Müller & \"Söhne\"").toUtf8());
    const QString text = Installation::serverConfiguration(11112);
    qputenv("TESSARO_ROOT", before);
    EXPECT_TRUE(text.contains("Müller &amp; &quot;Söhne&quot;/data")) << text.toStdString();
}

TEST(Installation, namesADataFolderThatCannotBeMade) {
    const TestInstallation installation;
    QFile inTheWay(installation.path("data"));
    ASSERT_TRUE(inTheWay.open(QFile::WriteOnly));
    QString error;
    EXPECT_FALSE(Installation::prepare(&error));
    EXPECT_TRUE(error.contains(Folders::data())) << error.toStdString();
}
