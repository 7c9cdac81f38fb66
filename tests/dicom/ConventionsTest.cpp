// Names, dates, ages, UIDs and character sets as DICOM writes them and as people read them.
#include <gtest/gtest.h>

#include <QLocale>
#include <QScopeGuard>

#include "core/Error.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/EncodedTexts.h"
#include "dicom/Modalities.h"
#include "dicom/PersonNames.h"
#include "dicom/TextFields.h"
#include "dicom/Uids.h"

namespace {

struct TextCase {
    const char *in, *out;
};

// Works with a function or lambda that takes a QString and gives one back. Both texts of a case
// are read as UTF-8, and the input is printed when a case fails.
template <class Function>
void expectTexts(Function convert, std::initializer_list<TextCase> cases) {
    for (const TextCase& c : cases)
        EXPECT_EQ(convert(QString::fromUtf8(c.in)), QString::fromUtf8(c.out)) << c.in;
}

}  // namespace

TEST(PersonNames, ChangeBetweenTheirForms) {
    // Empty components at the end vanish without leaving commas, and blanks around a component are
    // trimmed: "Doe^ John^A" becomes "Doe, John, A".
    expectTexts(PNToDisplayName,
                {{"Doe^John^^^", "Doe, John"}, {"Doe", "Doe"}, {"Doe^ John^A", "Doe, John, A"}});
    expectTexts(DisplayNameToPN, {{"Doe, John", "Doe^John"}, {"Doe,John", "Doe^John"}});
    // The wildcard replaces all that follows the family name. A name without a caret has nothing
    // to replace and stays an exact search text.
    expectTexts(GetPNFamilyWildcard, {{"Doe^John", "Doe*"}, {"Doe", "Doe"}});
    // The given name is strictly the second component. In "Smith^^Jo" that one is empty, and "Jo"
    // must not move up into its place.
    expectTexts(GetPNGivenName, {{"Smith^J", "J"}, {"Smith", ""}, {"Smith^^Jo", ""}, {"Smith^J^K", "J"}});
}

TEST(PersonNames, KeepTheirDirectionAmongOtherTexts) {
    EXPECT_EQ(ShownName("Müller^Jürgen"), "Müller, Jürgen");
    // A name in Hebrew letters is wrapped in U+2068 and U+2069, which isolate its direction, so
    // that the Latin text and numbers around it keep their order. A Latin name gets no such marks.
    EXPECT_EQ(ShownName(QString::fromUtf8("שרון^דבורה")), QString::fromUtf8("\u2068שרון, דבורה\u2069"));
    // U+202E would show all that follows it from right to left, so it is taken out.
    EXPECT_EQ(ShownText(QString::fromUtf8("a\u202Etxt.exe")), "atxt.exe") << "turns what follows it round";
}

TEST(Modalities, AreSortedForTheStudyList) {
    // Sort changes its argument in place, so the lambda takes a copy and returns it to fit
    // expectTexts.
    const auto sorted = [](QString list) {
        TModalitySorter::Sort(list);
        return list;
    };
    // Doubles are dropped without regard to case, and the spelling is kept: "ct\MR\ct" gives
    // "ct\MR". Imaging modalities come first, then OT, and documents such as SR and PR last.
    expectTexts(sorted, {{"SR\\MR\\US\\CT\\OT\\US", "CT\\MR\\US\\OT\\SR"},
                         {"ct\\MR\\ct", "ct\\MR"},
                         {"PR\\SR\\DOC\\OT\\XA\\CR", "CR\\XA\\OT\\DOC\\SR\\PR"},
                         {"", ""}});
    // Unlike the sorter, this function leaves SR out when there is an imaging modality beside it.
    EXPECT_EQ(SortModalityList("SR\\MR"), "MR");
}

TEST(Ages, AreToldInTheLargestWholeUnit) {
    // A unit is used once it is reached: 21 days are "3W", and 1 May to 5 December is "7M". A
    // birth on the day itself gives "0D", and one after the reference date gives an empty text.
    const struct {
        QDate reference, birth;
        const char* age;
    } cases[] = {
        {{2024, 5, 1}, {1979, 5, 1}, "45Y"}, {{2024, 5, 1}, {2024, 5, 1}, "0D"},
        {{2024, 5, 6}, {2024, 5, 1}, "5D"},  {{2024, 5, 22}, {2024, 5, 1}, "3W"},
        {{2024, 12, 5}, {2024, 5, 1}, "7M"}, {{2024, 4, 30}, {2024, 5, 1}, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(CalcAge(c.reference, c.birth), c.age);
    // The DICOM form has the same unit but fills the number up to three digits, so 21 days are
    // "003W".
    EXPECT_EQ(CalcDicomAge(QDate(2024, 5, 22).startOfDay(), QDate(2024, 5, 1).startOfDay()), "003W");
}

// What is written must be read again, whatever the user's language.
TEST(Dates, SurviveEveryLocale) {
    // A default-constructed QLocale is a copy of the current default, which is put back at the end
    // because it holds for the whole process.
    const QLocale before;
    for (const QLocale& locale : {QLocale(QLocale::German, QLocale::Germany),
                                  QLocale(QLocale::English, QLocale::UnitedStates), QLocale::c()}) {
        QLocale::setDefault(locale);
        const QString shown = FormatDicomDate("20250203");
        // The shown year needs all four digits, or the way back could not tell the century.
        EXPECT_TRUE(shown.contains("2025")) << shown.toStdString();
        EXPECT_EQ(LocalDateToDicomDate(shown), "20250203") << shown.toStdString();
        EXPECT_EQ(DicomDateToDate("20240131"), QDate(2024, 1, 31));
        QTime time;
        // The fraction is a part of a second, so ".5" means 500 ms and not 5.
        EXPECT_TRUE(TryDicomTimeToTime("101112.5", time));
        EXPECT_EQ(time, QTime(10, 11, 12, 500));
        // Seconds may be missing, and they then count as zero.
        EXPECT_TRUE(TryDicomTimeToTime("1030", time));
        EXPECT_EQ(time, QTime(10, 30));
        // Refused are half-written pairs of digits such as "103" and "10302", an hour of 25, and
        // texts that are no numbers.
        for (const char* text : {"", "1", "103", "2530", "10302", "noon"})
            EXPECT_FALSE(TryDicomTimeToTime(text, time)) << text;
    }
    QLocale::setDefault(before);
}

TEST(Dates, LeaveOtherTextsAlone) {
    // A text that is no full, valid date, such as one with month 13, comes back unchanged instead
    // of being emptied.
    expectTexts(FormatDicomDate,
                {{"00000000", "00000000"}, {"20241301", "20241301"}, {"2024", "2024"}, {"", ""}});
    // An empty date gives 1 January 1800 as a stand-by value, not an invalid QDate.
    EXPECT_EQ(DicomDateToDate(""), QDate(1800, 1, 1));
    // Two decimals of the second survive, filled up to six digits: 123 ms become ".120000". At 50
    // ms the leading zero must stay, or it would read as half a second.
    EXPECT_EQ(EncodeDicomTime(QTime(10, 5, 7, 123)), "100507.120000");
    EXPECT_EQ(EncodeDicomTime(QTime(10, 5, 7, 50)), "100507.050000");
    EXPECT_EQ(TwoDigitText(7), "07");
    // A longer number keeps its first two digits, not its last.
    EXPECT_EQ(TwoDigitText(123), "12");
}

TEST(Uids, AreChecked) {
    // At least three components are asked for. The last case has 2 + 63 = 65 characters, one more
    // than the 64 that DICOM allows.
    const std::pair<QString, bool> cases[] = {{"1.2", false},    {"1.2.3", true},
                                              {".1.2.3", false}, {"1.2.3.", false},
                                              {"1.2.a", false},  {"1." + QString(63, '2'), false}};
    for (const auto& [uid, isValid] : cases) EXPECT_EQ(IsValidUID(uid), isValid) << uid.toStdString();
    // An AE title fills exactly 16 characters: eight blanks are added here, and the 20 letters
    // below are cut.
    EXPECT_EQ(PadAETitle("TESSARO1"), "TESSARO1        ");
    EXPECT_EQ(PadAETitle(QString(20, 'A')).size(), 16);
}

TEST(NameFields, ComeBackAsTheyWere) {
    EXPECT_EQ(EncodeNameField("Doe,John", '\\'), "Doe^John");
    // The codes are decimal, with the separator behind each one, also behind the last: A is 65 and
    // B is 66.
    EXPECT_EQ(EncodeAsCharCodes("AB", '\\'), "{{65\\66\\}}");
    const QString name = QString::fromUtf8("Иван^I");
    EXPECT_EQ(DecodeNameField(EncodeNameField(name, '\\'), '\\'), name);
    // A code that is no number raises an Error instead of giving a wrong name.
    EXPECT_THROW(DecodeNameField("{{65\\x\\}}", '\\'), Error);
    EXPECT_FALSE(IsLatin1Text(QString("abc") + QChar(0x430)));
    // Control characters vanish and the comma becomes a caret, so pasted text cannot bring tabs or
    // line ends into a name field.
    EXPECT_EQ(SanitizeFieldText("Doe,\tJohn\n"), "Doe^John");
}

TEST(EncodedTexts, AreReadInTheirCharacterSet) {
    // In the last case the escape sequences switch to JIS X 0208 and back to ASCII before each
    // "^". The empty first value of its character set stands for the default one. A lone 0xFC is
    // not valid UTF-8, which is how the wrong set is noticed.
    const struct {
        QByteArray bytes;
        const char *characterSet, *text;
    } cases[] = {
        {"M\xFCller", "ISO_IR 100", "Müller"},
        {"M\xC3\xBCller", "ISO_IR 192", "Müller"},
        {"M\xFCller", "", "Müller"},            // no set at all
        {"M\xFCller", "ISO_IR 192", "Müller"},  // a wrong set: a readable text is better than none
        {"Yamada^Tarou=\x1B$B;3ED\x1B(B^\x1B$BB@O:\x1B(B", "\\ISO 2022 IR 87", "Yamada^Tarou=山田^太郎"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(DecodeWithCharacterSet(c.bytes, c.characterSet, "PN"), QString::fromUtf8(c.text))
            << c.characterSet;
    EXPECT_EQ(EncodeWithCharacterSet(QString::fromUtf8("Müller"), "ISO_IR 100"), "M\xFCller");
    // Latin-1 has no Cyrillic letters. The result is empty, so that a caller can tell failure from
    // a name full of question marks.
    EXPECT_TRUE(EncodeWithCharacterSet(QString::fromUtf8("Иван"), "ISO_IR 100").isEmpty());
}

// Devices in Russia and Greece write their texts without naming a character set.
TEST(EncodedTexts, WithoutASetAreReadInTheChosenOne) {
    // The first bytes are "Иван" in ISO 8859-5. In the second text 0x84 and 0x93 are quotation
    // marks in Windows-1252 but control codes in ISO 8859-5.
    const QByteArray ivan("\xB8\xD2\xD0\xDD"), quotes("\x84Hand\x93");
    // The chosen set outlives the test, so it is reset however the test ends.
    const auto restore = qScopeGuard([] { ReadUnnamedTextsIn({}); });
    ReadUnnamedTextsIn("ISO_IR 144");
    EXPECT_EQ(DecodeWithCharacterSet(ivan, "", "PN"), QString::fromUtf8("Иван"));
    EXPECT_EQ(DecodeWithCharacterSet(quotes, "", "LO"), QString::fromUtf8("„Hand“")) << "does not fit";
    // A set that the file names goes before the chosen one.
    EXPECT_EQ(DecodeWithCharacterSet("M\xFCller", "ISO_IR 100", "PN"), QString::fromUtf8("Müller"));

    // The same state object is filled three times, so each check also shows that the character set
    // of the round before does not stay behind.
    TdcmHdrObj image, state;
    image.AddTag({0x0010, 0x0010}, ivan);
    state.AssignStudyLevelTags(image);
    EXPECT_EQ(state.ReadTagValue(0x0008, 0x0005), "ISO_IR 144") << "what is written names it";
    image.AddTag({0x0010, 0x0010}, quotes);
    state.AssignStudyLevelTags(image);
    EXPECT_EQ(state.ReadTagValue(0x0008, 0x0005), "ISO_IR 100");
    image.AddTag({0x0010, 0x0010}, "Holm^Ida");
    state.AssignStudyLevelTags(image);
    // Plain ASCII reads the same in all these sets, so none is named.
    EXPECT_FALSE(state.TagExists({0x0008, 0x0005}));
}
