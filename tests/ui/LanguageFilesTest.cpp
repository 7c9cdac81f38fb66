/*
 * Compares the English and the German file in both directions: each English entry needs a German
 * one with the same marks, and each German key needs an English one. Missing entries are reported
 * one by one instead of stopping at the first.
 */
#include <gtest/gtest.h>

#include <QRegularExpression>

#include "core/IniFile.h"
#include "platform/Folders.h"

// The shipped language files must have the same texts.

namespace {

// The marks of a text that code fills or divides by: "%s", "%d", "%1", "*|*".
QStringList marks(const QString& text) {
    static const QRegularExpression mark(R"(%[sd]|%\d|\*\|\*)");
    QStringList found;
    // The order counts, since the lists are compared: "%s of %d" gives "%s", "%d", and a
    // translation that swaps them fails.
    for (auto it = mark.globalMatch(text); it.hasNext();) found << it.next().captured();
    return found;
}

}  // namespace

TEST(LanguageFiles, GermanHasEveryTextOfTheEnglishFile) {
    const IniFile english(Folders::languages() + "English.ini"), german(Folders::languages() + "Deutsch.ini");
    ASSERT_EQ(english.FileState(), IniFile::Loaded);
    ASSERT_EQ(german.FileState(), IniFile::Loaded);
    EXPECT_EQ(german.ReadString("General", "Language"), "Deutsch");
    EXPECT_EQ(english.ReadSections().first(), "General");

    for (const QString& section : english.ReadSections()) {
        for (const auto& [key, text] : english.ReadSectionValues(section)) {
            const QString name = '[' + section + "] " + key;
            if (!german.ValueExists(section, key))
                ADD_FAILURE() << "not translated: " << name.toStdString() << '=' << text.toStdString();
            else
                EXPECT_EQ(marks(german.ReadString(section, key)), marks(text)) << name.toStdString();
        }
        // Finds German entries left over after their English text was removed or renamed.
        for (const QString& key : german.ReadSection(section))
            EXPECT_TRUE(english.ValueExists(section, key)) << "nothing says so: " << key.toStdString();
    }
    // The sections must also stand in the same order.
    EXPECT_EQ(german.ReadSections(), english.ReadSections());
}
