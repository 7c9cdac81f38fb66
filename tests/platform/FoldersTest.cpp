/*
 * Checks where the program's folders lie and what the machine settings answer before and after a
 * text is stored. Each test first makes a TestInstallation and keeps it to the end, since the
 * folders asked for afterwards lie below its path.
 */
#include <gtest/gtest.h>

#include <QFileInfo>

#include "platform/Folders.h"
#include "platform/MachineSettings.h"
#include "support/TestInstallation.h"

TEST(Folders, lieBelowTheRootOfATrialInstallation) {
    const TestInstallation installation;
    for (const QString& folder : {Folders::data(), Folders::run(), Folders::userConfig(),
                                  Folders::userCache(), Folders::documents(), Folders::temp()}) {
        // With the slash, a neighbour such as /tmp/ab does not pass for a folder below /tmp/a.
        EXPECT_TRUE(folder.startsWith(installation.path() + '/')) << folder.toStdString();
        EXPECT_TRUE(folder.endsWith('/')) << folder.toStdString();
    }
}

TEST(Folders, temporaryFilesAreTheUsersAlone) {
    const TestInstallation installation;
    const QFile::Permissions others = QFile::ReadGroup | QFile::ExeGroup | QFile::ReadOther | QFile::ExeOther;
    // A single one of these bits fails the test: reading lists the names, and the execute bit lets
    // others enter.
    EXPECT_FALSE(QFileInfo(Folders::temp()).permissions() & others);
}

TEST(MachineSettings, haveAnswersBeforeAnythingIsStored) {
    const TestInstallation installation;
    const QString key = MachineSettings::productKey;
    EXPECT_EQ(MachineSettings::value(key, "ConfigurationPath"), Folders::data());
    EXPECT_EQ(MachineSettings::value(key, "ApplicationPath"), Folders::program() + "Tessaro");
    EXPECT_EQ(MachineSettings::value(key, "libPath"), QString());
}

TEST(MachineSettings, keepTextsByKeyAndName) {
    const TestInstallation installation;
    ASSERT_TRUE(QDir().mkpath(Folders::data()));
    ASSERT_TRUE(MachineSettings::setValue("SOFTWARE\\Other\\Product", "libPath", "/opt/ä b/lib.so"));
    EXPECT_EQ(MachineSettings::value("SOFTWARE\\Other\\Product", "libPath"), "/opt/ä b/lib.so");
    // The same name under another key must still have no answer.
    EXPECT_EQ(MachineSettings::value(MachineSettings::productKey, "libPath"), QString());
}
