#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <functional>

#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/StorageFolders.h"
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

// Its server may be running, and the devices know its port.
TEST(Installation, keepsItsPortWhenItsSettingsAreDeleted) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    const QString file = Folders::server() + "server.xml";
    const QByteArray before = contentOf(file);
    ASSERT_TRUE(QFile::copy(file, Folders::lastServerConfiguration()) && QFile::remove(file));
    ASSERT_TRUE(Installation::prepare());
    EXPECT_EQ(contentOf(file), before);
}

// A deleted folder is made anew. An empty one, or a link to nothing, is the place of a disc that is away.
TEST(Installation, beginsAnewWhereTheImagesWereDeleted) {
    const TestInstallation installation;
    const QString box = QDir::cleanPath(Folders::database());
    const auto isMissingAfter = [&](const std::function<bool()>& change) {
        EXPECT_TRUE(Installation::prepare() && StorageFolders::mark(box));
        EXPECT_TRUE(QDir(box).removeRecursively() && change() && Installation::prepare());
        return StorageFolders::isMissing(box);
    };
    EXPECT_FALSE(isMissingAfter([] { return true; }));
    EXPECT_TRUE(QFileInfo(box).isDir());
    EXPECT_TRUE(isMissingAfter([&] { return QDir().mkdir(box); }));
    EXPECT_TRUE(isMissingAfter([&] { return QFile::link(installation.path("disc"), box); }));
}

TEST(Installation, namesADataFolderThatCannotBeMade) {
    const TestInstallation installation;
    QFile inTheWay(installation.path("data"));
    ASSERT_TRUE(inTheWay.open(QFile::WriteOnly));
    QString error;
    EXPECT_FALSE(Installation::prepare(&error));
    EXPECT_TRUE(error.contains(Folders::data())) << error.toStdString();
}
