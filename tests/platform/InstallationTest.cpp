#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <functional>

#include "PeerProcess.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/StorageFolders.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

static int portIn(const QString& configuration) {
    static const QRegularExpression port("port=\"(\\d+)\"");
    return port.match(contentOf(configuration)).captured(1).toInt();
}

TEST(Installation, makesAServerConfigurationWithAPortThatAnyUserMayOpen) {
    const TestInstallation installation;
    QString error;
    ASSERT_TRUE(Installation::prepare(&error)) << error.toStdString();
    const QString file = Folders::server() + "server.xml";
    EXPECT_GE(portIn(file), 11112);
    // Empty: the installation's own folder, also in a copy of the data.
    EXPECT_TRUE(contentOf(file).contains("imagebox=\"\""));
    EXPECT_TRUE(QDir(Folders::database()).exists());
}

// Two people may open the viewer for the first time together, before one of the servers listens.
TEST(Installation, preparedAtTheSameMomentAsAnotherGetsItsOwnPort) {
    const auto portOfNew = [] {
        const TestInstallation installation;
        EXPECT_TRUE(Installation::prepare());
        return portIn(Folders::server() + "server.xml");
    };
    const int first = portOfNew(), second = portOfNew();
    EXPECT_GT(first, 0);
    EXPECT_NE(first, second);
}

TEST(Installation, speaksTheLanguageOfTheDesktop) {
    constexpr std::pair<const char*, const char*> cases[] = {
        {"de_DE.UTF-8", "Deutsch"}, {"de_AT.UTF-8", "Deutsch"}, {"fi_FI.UTF-8", "English"}, {"C", "English"}};
    const QByteArray before = qgetenv("LC_ALL");
    for (const auto& [desktop, language] : cases) {
        const TestInstallation installation;
        qputenv("LC_ALL", desktop);
        EXPECT_TRUE(PeerProcess("installation", {}).isReady());
        EXPECT_EQ(contentOf(Folders::data() + "custom.ini"),
                  contentOf(Folders::languages() + language + ".ini"))
            << desktop;
    }
    qputenv("LC_ALL", before);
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

// The installation's server may be running, and devices know its port. Only a lower port that has become free
// may replace it.
TEST(Installation, countsItsOwnPortAsFreeWhenItsSettingsAreDeleted) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    const QString file = Folders::server() + "server.xml";
    const int before = portIn(file);
    ASSERT_TRUE(QFile::copy(file, Folders::lastServerConfiguration()) && QFile::remove(file));
    ASSERT_TRUE(Installation::prepare());
    EXPECT_GE(portIn(file), 11112);
    EXPECT_LE(portIn(file), before);
}

// A deleted folder is made anew. An empty folder, or a link to nothing, can be the place of a disc that is
// not connected.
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
