/*
 * Checks how window presets are read, stored and changed by two people at once. A preset is a name
 * with a center and a width, kept as typed text; ValuesOf() turns the text into numbers, and
 * Load(), Save() and Change() work on one settings file.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFileInfo>

#include "core/Config.h"
#include "core/Files.h"
#include "platform/Installation.h"
#include "support/TestInstallation.h"
#include "viewer/display/WindowPresets.h"

namespace {

class Presets : public testing::Test {
protected:
    Presets() {
        // Singletons left from an earlier test could still point to its folders. The installation
        // member already exists here and outlives the destructor's body, where they are freed
        // again.
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        TConfig::GetInstance()->GetInfo()->InitializeObject();
    }
    ~Presets() override { FreeAllSingletons(); }
    QString file() const {
        return TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "window_settings.json";
    }
    TestInstallation installation;
};

}  // namespace

TEST(WindowPreset, ReadsNumbersAsPeopleWriteThem) {
    EXPECT_EQ(ValuesOf({"a", "-400", "1400"})->center, -400);
    EXPECT_EQ(ValuesOf({"a", "40,5", "80.5"})->center, 40.5);
    EXPECT_EQ(ValuesOf({"a", "0,001", "0.002"})->width, 0.002);
    // A width must be a finite number above zero.
    for (const char* width : {"nan", "inf", "0", "-0.5", "-80", "", "wide"})
        EXPECT_FALSE(ValuesOf({"a", "40", width})) << width;
    EXPECT_FALSE(ValuesOf({"a", "", "80"}));
}

TEST_F(Presets, SurviveARestart) {
    EXPECT_EQ(WindowPresets::Load().size(), 6) << "built in";
    // Quotes, a backslash, an umlaut and a decimal comma must all come back as typed.
    const QList<WindowPreset> own = {{"Liver \"late\" \\ 2", "90", "150"}, {"Ä", "1,5", "3"}};
    ASSERT_TRUE(WindowPresets::Save(own));
    EXPECT_EQ(WindowPresets::Load(), own);
}

TEST_F(Presets, AnUnreadableFileIsKept) {
    // It is moved, not copied: a colleague's link can lead to somebody's private file.
    const QString broken = installation.path("broken.json");
    WriteFile(broken, QByteArray("{\"window settings\": [{\"name\": \"Mine\""));
    // The settings file is now a link to the broken one.
    ASSERT_TRUE(QFile::link(broken, file()));
    EXPECT_EQ(WindowPresets::Load().size(), 6);
    ASSERT_TRUE(WindowPresets::Save({}));
    const QFileInfo saved(file());
    const QStringList kept = saved.dir().entryList({saved.fileName() + ".damaged-*"});
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(QFile::symLinkTarget(saved.dir().filePath(kept[0])), broken);
}

TEST_F(Presets, TwoWhoChangeThemLoseNothing) {
    const QList<WindowPreset> before = WindowPresets::Load();
    const WindowPreset liver{"Leber", "90", "150"}, spleen{"Milz", "80", "160"};
    ASSERT_TRUE(WindowPresets::Change(before, before + QList<WindowPreset>{liver}));
    // The second person has not seen "Leber" and removes the first preset. Both changes hold: 6 -
    // 1 + 2 = 7.
    const auto both = WindowPresets::Change(before, before.mid(1) + QList<WindowPreset>{spleen});
    ASSERT_TRUE(both);
    EXPECT_EQ(*both, (before.mid(1) + QList<WindowPreset>{liver, spleen}));
    EXPECT_EQ(WindowPresets::Load(), *both);
}
