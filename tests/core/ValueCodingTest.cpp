/*
 * Checks the coding of stored values and files with a numeric key. Texts go through EncryptString
 * and DecryptString directly or through EncodeStoredValue, which adds a marker and hex digits.
 * Files are coded byte by byte and keep their size. Besides the round trips, one fixed result and
 * the older stored forms guard the values that installations already hold.
 */
#include <QFileInfo>
#include <algorithm>

#include "CoreInstallation.h"
#include "core/Error.h"
#include "core/Texts.h"
#include "core/ValueCoding.h"

using ValueCoding = CoreInstallation;

TEST_F(ValueCoding, EveryTextComesBack) {
    // The last two are traps: written with one byte for each character, "Ä°" gives C4 B0, which is
    // also valid UTF-8, and the other begins like a UTF-8 byte order mark. Both must come back as
    // they were.
    const char* texts[] = {"", "secret", "pässwörd", "пароль €", "Ä°", "\u00EF\u00BB\u00BFx"};
    for (const char* utf8 : texts) {
        const QString text = QString::fromUtf8(utf8), scrambled = EncryptString(text, 12345);
        // Each character of the scrambled text stands for one byte.
        EXPECT_TRUE(
            std::all_of(scrambled.begin(), scrambled.end(), [](QChar c) { return c.unicode() <= 0xFF; }));
        EXPECT_EQ(DecryptString(scrambled, 12345), text) << utf8;
        EXPECT_EQ(DecodeStoredValue(EncodeStoredValue(text, 12345), 12345), text) << utf8;
    }
    EXPECT_EQ(EncryptString("secret", 1).size(), 6);
    EXPECT_EQ(EncryptString("Grün", 1).size(), 4);  // one byte for each, as older versions stored it
    EXPECT_NE(DecryptString(EncryptString("secret", 1), 40000), "secret");
}

// With the numbers of the installation: 21157 / 256 is 82, so "A" (65) becomes 19. The next key is
// (19 + 21157) * 40503 + 30011 modulo 65536 = 51907, and 51907 / 256 is 202: "B" (66) becomes 136.
TEST_F(ValueCoding, TheStoredFormIsFixed) {
    // 19 is hex 13 and 136 is hex 88, each followed by the zero high byte of its character.
    EXPECT_EQ(EncodeStoredValue("AB", 21157).toStdString(), "<HEX>13008800");
}

TEST_F(ValueCoding, OlderFormsAreRead) {
    const QString scrambled = EncryptString("abc", 77);
    const QString hex = EncodeStoredValue("abc", 77);
    // Five characters of marker and four digits for each of the three letters.
    EXPECT_EQ(hex.size(), 17);
    // The digits may be in lower case, the marker may not, as the last expectation shows.
    for (const QString& stored : {hex, "<HEX>" + hex.mid(5).toLower(), "<ENC>" + scrambled, scrambled})
        EXPECT_EQ(DecodeStoredValue(stored, 77), "abc") << stored.toStdString();
    EXPECT_EQ(EncodeStoredValue("", 77), "<HEX>");
    EXPECT_EQ(DecodeStoredValue("<ENC>", 77), "");
    EXPECT_NE(DecodeStoredValue("<hex>" + hex.mid(5), 77), "abc");
}

TEST_F(ValueCoding, FilesComeBackAlsoInPlace) {
    QByteArray content;
    for (int i = 0; i < 2'500'000; ++i) content += char(i * 31 >> 3);
    Write(Data("plain"), content);
    EncryptFile(Data("plain"), Data("coded"), 35059);
    EXPECT_EQ(QFileInfo(Data("coded")).size(), content.size());
    EXPECT_NE(Read(Data("coded")), content);
    EXPECT_EQ(DecryptFileContent(Data("coded"), 35059), content);
    // Source and target are the same file here, so the source must not be emptied before it has
    // been read.
    DecryptFile(Data("coded"), Data("coded"), 35059);
    EXPECT_EQ(Read(Data("coded")), content);

    Write(Data("empty"), "");
    EncryptFile(Data("empty"), Data("empty.enc"), 1);
    EXPECT_EQ(QFileInfo(Data("empty.enc")).size(), 0);
    EXPECT_THROW(EncryptFile(Data("missing"), Data("target"), 1), Error);
    // A missing source must not leave an empty target behind.
    EXPECT_FALSE(QFileInfo::exists(Data("target")));
}
