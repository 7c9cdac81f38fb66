/*
 * Checks what the application object reports inside a prepared installation: names and paths
 * first, then language and edition read from ini files, and a failed launcher lookup. The fixture
 * supplies the Data, Write and Logged helpers used throughout.
 */
#include "CoreInstallation.h"
#include "core/Config.h"
#include "core/NyInfo.h"
#include "platform/Folders.h"

using ApplicationObject = CoreInstallation;

TEST_F(ApplicationObject, KnowsItsFoldersAndFiles) {
    const TNyInfo info;
    EXPECT_EQ(info.GetApplicationName(), "Tessaro");
    EXPECT_EQ(info.CommonAppDataDir(), Data(""));
    EXPECT_EQ(info.ServerConfigFilePath(), Data("Server/server.xml"));
    EXPECT_EQ(info.GetApplicationIniPath(), Data("Tessaro.ini"));
    EXPECT_EQ(info.LogFilePath(),
              Data("Logs/Tessaro_" + QDate::currentDate().toString(Qt::ISODate) + ".log"));
    EXPECT_EQ(info.LibraryDir(), Folders::library());
    EXPECT_EQ(info.SpoolerDir(), Folders::temp() + "Spooler/");
    EXPECT_EQ(info.GetLocalSettings(), nullptr);
}

TEST_F(ApplicationObject, TakesLanguageAndEditionFromTheInstallation) {
    TNyInfo info;
    EXPECT_EQ(info.CurrentLanguage(), "English");
    EXPECT_FALSE(info.IsVetVersion());
    // A file written after construction has no effect until the matching read method is called
    // again.
    Write(Data("custom.ini"), "[General]\nLanguage=Deutsch\n");
    info.ReadCurrentLanguage();
    EXPECT_EQ(info.CurrentLanguage(), "Deutsch");
    // A key named Species does not make the veterinary edition; the section [Species] does, even
    // when empty.
    Write(Data("ImportToDicom.ini"), "[Modality]\nSpecies=\n");
    info.DetermineIsVetVersion();
    EXPECT_FALSE(info.IsVetVersion());
    Write(Data("ImportToDicom.ini"), "[Species]\n");
    info.DetermineIsVetVersion();
    EXPECT_TRUE(info.IsVetVersion());
}

TEST_F(ApplicationObject, AMissingLauncherIsLoggedOnce) {
    TNyInfo info;
    // Emptied first, so that the comparison covers only the three lookups.
    Logged().clear();
    for (int i = 0; i < 3; ++i) EXPECT_EQ(info.GetNyLauncherPath(), "");
    EXPECT_EQ(Logged(), QStringList("[TNyInfo.GetNyLauncherPath] >> Could not load Fennick.dll"));
}
