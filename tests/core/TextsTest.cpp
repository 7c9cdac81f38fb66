/*
 * Checks the text helpers: quoting, file names, hex, numbers, sizes, name patterns, decoding,
 * splitting and character sets. Nearly all tests run through a table of input and expected result
 * and print the input on failure. The functions are called directly, without an installation. The
 * default locale is the only shared state that is changed, and its test sets it back.
 */
#include <gtest/gtest.h>

#include <QLocale>

#include "core/Texts.h"

TEST(Texts, Quotes) {
    // An existing quote at either end is not doubled. A single quote sign counts as both ends and
    // stays alone.
    const std::pair<const char*, const char*> cases[] = {
        {"", "\"\""}, {"a", "\"a\""}, {"\"a", "\"a\""}, {"a\"", "\"a\""}, {"\"a\"", "\"a\""}, {"\"", "\""}};
    for (const auto& [text, quoted] : cases) EXPECT_EQ(QuoteIfNeeded(text), quoted) << text;
    EXPECT_EQ(DoubleQuotedStr("a\"b"), "\"a\"\"b\"");
    EXPECT_EQ(EscapeQuotesAndBackslashes("a\"b\\"), "a\\\"b\\\\");
}

TEST(Texts, AFileNameNeverLeadsElsewhere) {
    // Each character that is forbidden in file names becomes one underscore, so the length stays
    // the same.
    const std::pair<QString, QString> cases[] = {{"Doe^John", "Doe^John"},
                                                 {"a/b\\c:d*e?f\"g<h>i|j", "a_b_c_d_e_f_g_h_i_j"}};
    for (const auto& [text, name] : cases) EXPECT_EQ(ReplaceInvalidFileNameChars(text), name);
    for (const QString& hostile :
         {QString(""), QString("."), QString(".."), QString("../x"), QString("a\nb")}) {
        const QString name = ReplaceInvalidFileNameChars(hostile);
        EXPECT_FALSE(name.isEmpty() || name == "." || name == ".." || name.contains('/') ||
                     name.contains('\n'))
            << hostile.toStdString();
    }
}

TEST(Texts, HexIsTheTextsBytesAndBack) {
    // Two bytes for each UTF-16 unit, low byte first: A is U+0041 and gives 4100, Ж is U+0416 and
    // gives 1604.
    EXPECT_EQ(TextToHex(QString::fromUtf8("AЖ")), "41001604");
    EXPECT_EQ(HexToText("41001604"), QString::fromUtf8("AЖ"));
    // Four digits make one character; the incomplete rest "ff0" is dropped.
    EXPECT_EQ(HexToText("4100ff0"), "A");
}

TEST(Texts, Numbers) {
    // The digits are joined across whatever stands between them. A number beyond the range of int
    // gives 0, while the largest int is still read.
    const std::pair<const char*, int> digits[] = {
        {"1.2.840", 12840}, {"", 0}, {"none", 0}, {"99999999999", 0}, {"2147483647", 2147483647}};
    for (const auto& [text, number] : digits) EXPECT_EQ(StrDigitsToInt(text), number) << text;
    EXPECT_EQ(IntToStr5(42), "00042");
    EXPECT_EQ(IntToStr5(-42), "-00042");
    EXPECT_EQ(AppendNumber("Name", 0), "Name");
    EXPECT_EQ(AppendNumber("Name", 7), "Name7");
    // The limits belong to the range.
    EXPECT_EQ(ValueInRangeOrDefault(75, 75, 300, 90), 75);
    EXPECT_EQ(ValueInRangeOrDefault(301, 75, 300, 90), 90);
    EXPECT_EQ(MedianOf({3, 1, 2}), 2);
    // An even count gives the mean of the middle two, (2 + 3) / 2, and the input need not be
    // sorted.
    EXPECT_EQ(MedianOf({4, 1, 3, 2}), 2.5);
}

TEST(Texts, TypedNumbersAreReadWithPointOrComma) {
    // Blanks around the number are allowed, a unit after it is not. Infinity and "nan" are refused
    // although a C parser would accept them.
    const std::pair<const char*, std::optional<double>> cases[] = {
        {" 12,5 ", 12.5}, {"-0.25", -0.25}, {"1e3", 1000}, {"", {}}, {"12 mm", {}}, {"inf", {}}, {"nan", {}}};
    for (const auto& [text, number] : cases) EXPECT_EQ(ReadNumber(text), number) << text;
}

TEST(Texts, SizesAreReadable) {
    // The unit changes exactly at a power of 1024. One byte below a megabyte is still kB and is
    // rounded to 1024.
    const std::pair<qint64, const char*> cases[] = {
        {-5, "-5 Bytes"},  {1023, "1023 Bytes"}, {1024, "1 kB"},       {1048575, "1024 kB"},
        {1048576, "1 MB"}, {1572864, "1.5 MB"},  {1073741824, "1 GB"}, {1073741824LL * 25 / 10, "2.5 GB"}};
    for (const auto& [size, text] : cases) EXPECT_EQ(FormatByteSize(size).toStdString(), text);
    // The decimal sign comes from the default locale. That holds for the whole process and is
    // therefore set back below.
    QLocale::setDefault(QLocale("de_DE"));
    EXPECT_EQ(FormatByteSize(1572864), "1,5 MB");
    QLocale::setDefault(QLocale::c());
}

TEST(Texts, NamePatternsFindWhatPeopleExpect) {
    struct Case {
        const char *pattern, *name;
        bool matches;
    };
    // A pattern without "^" is compared with the family name alone, so SMITH finds SMITH^JOHN.
    // With "^" the whole name counts: *TH^*N fails on a name that ends in DR. Nothing is completed
    // silently, so MUE does not find MUELLER. A question mark needs a character in the middle but
    // may stand for nothing at the end.
    const Case cases[] = {
        {"", "ANYONE", true},
        {"anna", "ANNA", true},
        {"*A", "ANNA", true},
        {"A*A", "A", false},
        {"A*A", "ANNA", true},
        {"M*ER", "MUELLER^Hans", true},
        {"MUE*", "MUELLER", true},
        {"MUE", "MUELLER", false},
        {"M?ER", "MAER", true},
        {"M?ER", "MER", false},
        {"A?", "A", true},
        {"A??*", "A", true},
        {"*EL*E*", "MUELLER", true},
        {"SMITH^J*", "SMITH^JOHN", true},
        {"SMITH^J", "SMITH^JOHN", false},
        {"SMITH  ", "SMITH", true},
        {"SMITH", "SMITH^JOHN", true},
        {"SMITH^*", "SMITH", true},
        {"S**H", "SMITH", true},
        {"SMITH^JOHN", "smith^john", true},
        {"*TH^*N", "SMITH^JOHN^^DR", false},
    };
    for (const Case& c : cases)
        EXPECT_EQ(MatchesPattern(c.pattern, c.name), c.matches) << c.pattern << " against " << c.name;
    EXPECT_TRUE(MatchesPattern(QString::fromUtf8("mül*"), QString::fromUtf8("MÜLLER")));
}

TEST(Texts, FileBytesAreDecodedByWhatTheyAre) {
    EXPECT_EQ(DecodeFileText("\xC3\xA4"), QString::fromUtf8("ä"));
    // These bytes are not valid UTF-8, so they are read as Windows-1252, where E4 is ä and 80 is
    // the euro sign.
    EXPECT_EQ(DecodeFileText("\xE4 \x80"), QString::fromUtf8("ä €"));
    // The byte order mark FE FF announces UTF-16 with the high byte first.
    EXPECT_EQ(DecodeFileText(QByteArray("\xFE\xFF\x04\x16", 4)), QString::fromUtf8("Ж"));
    EXPECT_EQ(EncodeAnsi(QString::fromUtf8("€äЖ")), "\x80\xE4?");
}

TEST(Texts, PartsOfATextEndWithItsLastSeparator) {
    // A separator closes a part and does not open a new one: "a\" is one part, "\" is one empty
    // part, and the empty text has none.
    const std::pair<const char*, QStringList> cases[] = {
        {"", {}}, {"a\\\\b", {"a", "", "b"}}, {"\\a", {"", "a"}}, {"a\\", {"a"}}, {"\\", {""}}};
    for (const auto& [text, parts] : cases) {
        // The parts are appended; what the list held before stays.
        QStringList list{"kept"};
        SplitToStrings(list, text, '\\');
        EXPECT_EQ(list, QStringList{"kept"} + parts) << text;
    }
}

TEST(Texts, CharacterSetsAreTheOnesKnown) {
    const char* good[] = {"ISO_IR 192", "GBK", "\\ISO 2022 IR 87",
                          "ISO 2022 IR 100\\ISO 2022 IR 87\\ISO 2022 IR 149"};
    // Refused are wrong case, a lone ISO 2022 set, sets without code extensions in a combination,
    // and a multi-byte set in first place.
    const char* bad[] = {"",
                         "iso_ir 192",
                         "ISO 2022 IR 100",
                         "ISO 2022 IR 100\\ISO_IR 192",
                         "ISO_IR 100\\ISO 2022 IR 87",
                         "ISO 2022 IR 87\\ISO 2022 IR 100"};
    for (const char* set : good) EXPECT_EQ(VerifyCharacterSetString(set, "fallback"), set);
    for (const char* set : bad) EXPECT_EQ(VerifyCharacterSetString(set, "fallback"), "fallback") << set;
}
