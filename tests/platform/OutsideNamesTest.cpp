/*
 * Checks the rules for names and identifiers that come from outside before they are used in paths
 * or for new UIDs. The validators accept or refuse a text, plainName turns any of the listed texts
 * into a usable file name, and isBelow compares locations after links are resolved.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include "platform/OutsideNames.h"

TEST(OutsideNames, knowsUIDs) {
    for (const char* good : {"1.2.3", "1.2.840.10008.1.1"})
        EXPECT_TRUE(OutsideNames::isValidUID(good)) << good;
    for (const char* bad : {"", "1.2", "12345", ".1.2.3", "1.2.3.", "1.2.x", "../../x", "1.2/3", " 1.2.3"})
        EXPECT_FALSE(OutsideNames::isValidUID(bad)) << bad;
    // Two characters and 62 digits make 64, the longest UID accepted. One more digit is refused.
    EXPECT_TRUE(OutsideNames::isValidUID("1." + std::string(62, '2')));
    EXPECT_FALSE(OutsideNames::isValidUID("1." + std::string(63, '2')));
}

TEST(OutsideNames, knowsRootsForNewUIDs) {
    // One closing dot is dropped, but an empty part in the middle gives no root at all. The last
    // text has well-formed parts and is still refused: its 42 characters would leave too little of
    // the 64 for what is appended.
    const std::pair<const char*, const char*> cases[] = {{"1.2.276.0.50", "1.2.276.0.50"},
                                                         {"1.2.276.0.50.", "1.2.276.0.50"},
                                                         {"1.2..3.4", ""},
                                                         {"our hospital", ""},
                                                         {"", ""},
                                                         {"1.2.34567890123456789012345678901234567890", ""}};
    for (const auto& [text, root] : cases) EXPECT_EQ(OutsideNames::uidRoot(text), root) << text;
}

TEST(OutsideNames, makesPlainNames) {
    const std::pair<QString, QString> cases[] = {
        {"Müller^Eva", "Müller^Eva"}, {"..", "__"},     {"", "_"},
        {"a/../b", "a_.._b"},         {"a\\b", "a_b"},  {QString("a\nb") + QChar(0), "a_b_"},
        {"what?", "what_"},           {".pre", ".pre"},
    };
    for (const auto& [name, expected] : cases) {
        EXPECT_EQ(OutsideNames::plainName(name), expected) << name.toStdString();
        EXPECT_TRUE(OutsideNames::isPlainName(expected));
    }
    // In UTF-8 this name takes 600 bytes, while common Linux file systems allow 255, so a long
    // name has to pass through plainName as well.
    EXPECT_TRUE(OutsideNames::isPlainName(OutsideNames::plainName(QString(300, QChar(0x00E4)))));
    for (const char* bad : {"", ".", "..", "...", "a/b", "a\\b", "a\nb"})
        EXPECT_FALSE(OutsideNames::isPlainName(bad)) << bad;
}

TEST(OutsideNames, followsLinksBeforeItSaysBelow) {
    const QTemporaryDir folder;
    QDir(folder.path()).mkpath("in/sub");
    QFile::link("/etc", folder.filePath("in/link"));
    const QString in = folder.filePath("in");
    EXPECT_TRUE(OutsideNames::isBelow(in + "/sub/new/file", in));
    EXPECT_FALSE(OutsideNames::isBelow(in + "/../other", in));
    EXPECT_FALSE(OutsideNames::isBelow(in + "/link/passwd", in));
    // The path starts with the same letters as the folder but is its neighbour, so comparing plain
    // prefixes would give the wrong answer.
    EXPECT_FALSE(OutsideNames::isBelow(folder.filePath("inside"), in));
}
