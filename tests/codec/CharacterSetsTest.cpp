/*
 * Checks the conversion between the character sets of DICOM and Unicode in both directions. One
 * table of names drives the round trip and serves the thread test again; the other tests cover
 * what is refused, what is guessed and where the first set returns. The strict calls give an
 * optional that is empty on failure, while fromUtf8Similar and toLikelyUtf16 put up with input
 * that does not fit.
 */
#include <gtest/gtest.h>

#include <thread>

#include "codec/CharacterSets.h"

using Text = CharacterSets::Text;

namespace {

struct Name {
    // A backslash separates the sets. The first one, ASCII if left empty, holds from the start;
    // the others begin with an escape sequence in the bytes.
    const char* terms;
    // Some literals are split because a \x escape takes in every hex digit behind it: "\xF3bka"
    // would swallow the b and the a.
    std::string bytes;
    const char* text;
};

// Names as devices write them.
const Name names[] = {
    {"", "Smith^John", "Smith^John"},
    {"ISO_IR 6", "Smith^John", "Smith^John"},
    {"ISO_IR 100", "Buc^J\xE9r\xF4me", "Buc^Jérôme"},
    {"ISO_IR 101",
     "W\xB1tr\xF3"
     "bka",
     "Wątróbka"},
    {"ISO_IR 109", "\xA6", "Ĥ"},
    {"ISO_IR 110", "\xA2", "ĸ"},
    {"ISO_IR 126", "\xC4\xE9\xEF\xED\xF5\xF3\xE9\xEF\xF2", "Διονυσιος"},
    {"ISO_IR 127", "\xE2\xC8\xC7\xE6\xEA^\xE4\xE6\xD2\xC7\xD1", "قباني^لنزار"},
    {"ISO_IR 138", "\xF9\xF8\xE5\xEF^\xE3\xE1\xE5\xF8\xE4", "שרון^דבורה"},
    {"ISO_IR 144",
     "\xBB\xEE\xDA"
     "ce\xDC\xD1yp\xD3",
     "Люкceмбypг"},
    {"ISO_IR 148", "\xD0\xFD\xFE", "Ğış"},
    {"ISO_IR 166", "\xCA\xC1\xAA\xD2\xC2", "สมชาย"},
    {"ISO_IR 13", "\xD4\xCF\xC0\xDE^\xC0\xDB\xB3", "ﾔﾏﾀﾞ^ﾀﾛｳ"},
    {"ISO_IR 192", "Wang^XiaoDong=\xE7\x8E\x8B^\xE5\xB0\x8F\xE6\x9D\xB1=", "Wang^XiaoDong=王^小東="},
    {"GB18030", "Wang^XiaoDong=\xCD\xF5^\xD0\xA1\xB6\xAB=", "Wang^XiaoDong=王^小东="},
    {"GBK", "\xCD\xF5^\xD0\xA1\xB6\xAB", "王^小东"},
    {"\\ISO 2022 IR 87",
     "Yamada^Tarou=\x1B$B;3ED\x1B(B^\x1B$BB@O:\x1B(B=\x1B$B$d$^$@\x1B(B^\x1B$B$?$m$&\x1B(B",
     "Yamada^Tarou=山田^太郎=やまだ^たろう"},
    {"ISO 2022 IR 13\\ISO 2022 IR 87",
     "\xD4\xCF\xC0\xDE^\xC0\xDB\xB3=\x1B$B;3ED\x1B(J^\x1B$BB@O:\x1B(J=\x1B$B$d$^$@\x1B(J^\x1B$B$?$m$&\x1B(J",
     "ﾔﾏﾀﾞ^ﾀﾛｳ=山田^太郎=やまだ^たろう"},
    {"\\ISO 2022 IR 87\\ISO 2022 IR 159", "\x1B$(D0!\x1B(B", "丂"},
    {"\\ISO 2022 IR 149",
     "Hong^Gildong=\x1B$)C\xFB\xF3^\x1B$)C\xD1\xCE\xD4\xD7=\x1B$)C\xC8\xAB^\x1B$)C\xB1\xE6\xB5\xBF",
     "Hong^Gildong=洪^吉洞=홍^길동"},
    {"\\ISO 2022 IR 58", "Zhang=\x1B$)A\xD5\xC5^\x1B$)A\xD0\xA1\xB6\xAB", "Zhang=张^小东"},
    {"ISO 2022 IR 100\\ISO 2022 IR 144", "M\xFCller \x1B-L\xB8\xD2\xD0\xDD\x1B-A^\xC4", "Müller Иван^Ä"},
};

}  // namespace

TEST(CharacterSets, NamesComeOutAndGoBackByteForByte) {
    for (const Name& name : names) {
        const CharacterSets sets(name.terms);
        EXPECT_TRUE(sets.isKnown()) << name.terms;
        EXPECT_EQ(sets.toUtf8(name.bytes, Text::PersonName).value_or("(fails)"), name.text) << name.terms;
        EXPECT_EQ(sets.fromUtf8(name.text, Text::PersonName).value_or("(fails)"), name.bytes) << name.terms;
    }
}

TEST(CharacterSets, BytesOutsideTheSetAreRefused) {
    // In order: a high byte in ASCII, a byte that UTF-8 never has, an encoded surrogate, half a
    // character of two bytes, a byte without a Thai character, half a Korean one, an escape
    // sequence that is not among the sets, and half a Chinese character.
    const std::pair<const char*, std::string> cases[] = {
        {"ISO_IR 6", "M\xFCller"},       {"ISO_IR 192", "M\xFCller"}, {"ISO_IR 192", "\xED\xA0\x80"},
        {"\\ISO 2022 IR 87", "\x1B$B;"}, {"ISO_IR 166", "\xFF"},      {"\\ISO 2022 IR 149", "\x1B$)C\xFB"},
        {"ISO_IR 100", "a\x1B%Gb\x1B"},  {"GB18030", "\xCD"},
    };
    for (const auto& [terms, bytes] : cases) EXPECT_FALSE(CharacterSets(terms).toUtf8(bytes)) << terms;
}

TEST(CharacterSets, CharactersOutsideTheSetAreRefusedOrSpelledSimilarly) {
    EXPECT_FALSE(CharacterSets("ISO_IR 100").fromUtf8("Иванов"));
    EXPECT_FALSE(CharacterSets().fromUtf8("Müller"));
    // Cyrillic has no ü, so its base letter steps in, while Ж exists there as 0xB6.
    EXPECT_EQ(CharacterSets("ISO_IR 144").fromUtf8Similar("Müller Ж"), "Muller \xB6");
    EXPECT_EQ(CharacterSets("ISO_IR 6").fromUtf8Similar("山"), "?");
}

TEST(CharacterSets, WithoutASetBytesAreWindows1252) {
    std::string all;
    for (int byte = 0x80; byte < 0x100; ++byte) all.push_back(char(byte));
    const auto text = CharacterSets().toUtf16(all);
    ASSERT_TRUE(text);
    // One unit for each byte means that even those that Windows-1252 leaves undefined, such as
    // 0x81, do not fail. The ü is byte 0xFC, thus index 0x7C.
    EXPECT_EQ(text->size(), 128u);
    EXPECT_EQ((*text)[0], u'€');
    EXPECT_EQ((*text)[0x7C], u'ü');
}

TEST(CharacterSets, TheFirstSetReturnsBehindEachDelimiterOfItsKindOfText) {
    // "ё" is in the second set. It needs a new escape behind every delimiter, and only there.
    const CharacterSets sets("ISO 2022 IR 100\\ISO 2022 IR 144");
    const std::string open = "\x1B-L", letter = "\xF1", close = "\x1B-A";
    // A name returns to the first set at "^", separate values do so at the backslash and a
    // paragraph at the line end. Elsewhere the second set stays on. In the last check 0xE4 is
    // therefore ä from Latin-1, though it would be ф in the Cyrillic set.
    EXPECT_EQ(sets.fromUtf8("ё^ё", Text::PersonName), open + letter + close + "^" + open + letter + close);
    EXPECT_EQ(sets.fromUtf8("ё^ё", Text::Values), open + letter + "^" + letter + close);
    EXPECT_EQ(sets.fromUtf8("ё\\ё", Text::Paragraph), open + letter + "\\" + letter + close);
    EXPECT_EQ(sets.fromUtf8("ё\r\nё", Text::Paragraph),
              open + letter + close + "\r\n" + open + letter + close);
    EXPECT_EQ(sets.toUtf8(open + letter + "\\\xE4", Text::Values), "ё\\ä");
}

TEST(CharacterSets, KoreanNamesThatNameTheirSetOnceAreRead) {
    // The second part lacks its own escape. Behind "^" ASCII is back, where 0xB1 means nothing, so
    // the Korean set is still used.
    EXPECT_EQ(CharacterSets("\\ISO 2022 IR 149").toUtf8("\x1B$)C\xC8\xAB^\xB1\xE6\xB5\xBF", Text::PersonName),
              "홍^길동");
}

TEST(CharacterSets, UnknownTermsStillGiveAscii) {
    const CharacterSets sets("ISO_IR 999");
    EXPECT_FALSE(sets.isKnown());
    EXPECT_EQ(sets.toUtf8("Smith"), "Smith");
    EXPECT_FALSE(sets.toUtf8("M\xFCller"));
}

TEST(CharacterSets, MisnamedOnesAreReadAllTheSame) {
    for (const char* name : {"ISO_IR 192", "ISO-IR 100", "ISO 8859-1", "ISO_IR 6", "\\ISO 2022 IR 87", ""})
        EXPECT_EQ(CharacterSets(name).toLikelyUtf16("M\xFCller"), u"Müller") << name;
    EXPECT_EQ(CharacterSets("ISO_IR 192").toLikelyUtf16("Müller"), u"Müller");
    // The stray escape byte has to come out as a character and must not start a sequence.
    EXPECT_EQ(CharacterSets("ISO_IR 192").toLikelyUtf16("\xFC\x1B?"), u"\u00FC\u001B?");
}

TEST(CharacterSets, ThreadsShareTheTables) {
    std::vector<std::thread> threads;
    std::atomic<int> right = 0;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&right] {
            // The threads just count matches, and the sum is compared after all have joined: 8
            // threads with 22 names give 176.
            for (const Name& name : names)
                right +=
                    CharacterSets(name.terms).toUtf8(name.bytes, Text::PersonName) == std::string(name.text);
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(right, 8 * int(std::size(names)));
}
