/*
 * Checks how dates and times are read and written under different locales. Tables pair a locale
 * and a text with the expected ISO form, and a helper turns a missing result into a word, so that
 * success and refusal are compared in the same way. Locales are passed to FormatSettings
 * explicitly; the last test instead changes the default locale of the process and must set it
 * again before it ends.
 */
#include <gtest/gtest.h>

#include "core/Dates.h"

namespace {

const QLocale German("de_DE"), American("en_US"), None = QLocale::c();

// An invalid QDate inside the optional would give an empty string and not "none", so a refusal
// cannot be confused with a broken date.
std::string shown(const std::optional<QDate>& date) {
    return date ? date->toString(Qt::ISODate).toStdString() : "none";
}

}  // namespace

TEST(Dates, EveryLocaleReadsWhatItWrites) {
    // The year 1925 shows whether the century survives the round trip; a format with two digits
    // for the year would lose it.
    const QDate day(2024, 3, 5), old(1925, 12, 31);
    for (const char* name : {"C", "de_DE", "en_US", "en_GB", "fr_FR", "hr_HR", "hu_HU", "lt_LT", "ru_RU",
                             "fi_FI", "bg_BG", "zh_CN", "ko_KR", "ar_EG", "fa_IR"}) {
        const FormatSettings settings{QLocale(name)};
        for (const QDate& date : {day, old})
            EXPECT_EQ(shown(settings.StrToDate(settings.DateToStr(date))), shown(date))
                << name << " writes " << settings.DateToStr(date).toStdString();
    }
    EXPECT_EQ(FormatSettings(German).DateToStr(day), "05.03.2024");
    EXPECT_EQ(FormatSettings(American).DateToStr(day), "3/5/2024");
}

TEST(Dates, PeopleTypeThemInManyWays) {
    struct Case {
        QLocale locale;
        const char *text, *date;
    };
    // Years of two digits are read relative to today, so these expectations are computed. In 2025
    // the text "3.2.24" means 2024, while "3.2.26" would lie in the future and means 1926, which
    // is thisYear - 99. The padding keeps a year such as 2005 at two digits, "05".
    const int thisYear = QDate::currentDate().year();
    const QByteArray lastYear = QByteArray::number((thisYear - 1) % 100).rightJustified(2, '0');
    const QByteArray nextYear = QByteArray::number((thisYear + 1) % 100).rightJustified(2, '0');
    // The table keeps bare pointers into these arrays and the strings below, so they must stay
    // alive and unchanged until the loop has ended.
    const QByteArray recent = "3.2." + lastYear, longAgo = "3.2." + nextYear;
    const std::string recentDate = std::to_string(thisYear - 1) + "-02-03",
                      longAgoDate = std::to_string(thisYear - 99) + "-02-03";
    const Case cases[] = {
        {German, "3.2.2025", "2025-02-03"},
        {American, "2/3/2025", "2025-02-03"},
        {German, "2025-02-03", "2025-02-03"},
        {German, "3. Februar 2025", "2025-02-03"},
        {German, "3.Mrz.2025", "none"},
        {German, "3. März 2025", "2025-03-03"},
        {American, "Feb 3, 2025", "2025-02-03"},
        {None, "3 Feb 2025", "2025-02-03"},
        {German, "3.2.", "none"},
        {German, "3.2.5", "none"},
        {German, "24/12/2025", "2025-12-24"},
        {American, "24/12/2025", "none"},
        {American, "7.5.1989", "none"},
        {German, recent.constData(), recentDate.c_str()},
        {German, longAgo.constData(), longAgoDate.c_str()},
        {German, "20240131", "none"},
        {German, "101112", "none"},
        {German, "10:11", "none"},
        {German, "31.2.2025", "none"},
        {German, "13.13.2025", "none"},
        {German, "Smith", "none"},
        {German, "", "none"},
        {German, "1.2.840.10008", "none"},
    };
    // The table holds UTF-8, which matters for "März"; fromUtf8 decodes it whatever the locale of
    // the case is.
    for (const Case& c : cases)
        EXPECT_EQ(shown(FormatSettings(c.locale).StrToDate(QString::fromUtf8(c.text))), c.date)
            << c.locale.name().toStdString() << ": " << c.text;
}

TEST(Dates, DigitsAloneAreReadWhereTheyAreTyped) {
    struct Case {
        const char *text, *german, *american;
    };
    // Eight digits are read in the order of the locale or with the year first: "20101224" gives
    // the same day for both. Six digits are not read with the year first, so "201110" is 20
    // November 2010 in German and nothing in American, where 20 would be the month. With dots,
    // "24.12.2025" works for both since 24 cannot be a month, but "7.5.89" could be either and is
    // refused for American.
    const Case cases[] = {{"24122025", "2025-12-24", "none"},
                          {"07051989", "1989-05-07", "1989-07-05"},
                          {" 070589 ", "1989-05-07", "1989-07-05"},
                          {"20101224", "2010-12-24", "2010-12-24"},
                          {"201110", "2010-11-20", "none"},
                          {"20101189", "none", "none"},
                          {"24120025", "none", "none"},
                          {"2412202", "none", "none"},
                          {"7.5.89", "1989-05-07", "none"},
                          {"7/5/89", "1989-05-07", "1989-07-05"},
                          {"24.12.2025", "2025-12-24", "2025-12-24"},
                          {"12.24.2025", "none", "2025-12-24"},
                          {"31.2.2025", "none", "none"},
                          {"", "none", "none"}};
    for (const Case& c : cases) {
        EXPECT_EQ(shown(FormatSettings(German).TypedDate(c.text)), c.german) << c.text;
        EXPECT_EQ(shown(FormatSettings(American).TypedDate(c.text)), c.american) << c.text;
    }
    // Without a second argument the latest possible day is today, so tomorrow's date with a
    // two-digit year falls a hundred years back. Passing tomorrow as the limit keeps it in this
    // century.
    const QDate tomorrow = QDate::currentDate().addDays(1);
    const QString typed = tomorrow.toString("dd.MM.yy");
    EXPECT_EQ(shown(FormatSettings(German).TypedDate(typed)), shown(tomorrow.addYears(-100)))
        << "nobody is born tomorrow";
    EXPECT_EQ(shown(FormatSettings(German).TypedDate(typed, tomorrow)), shown(tomorrow));
}

TEST(Dates, TimesNeedSeparators) {
    struct Case {
        QLocale locale;
        const char *text, *time;
    };
    // The separator has to suit the locale: "10.11" is a time in Finnish and not in German. An
    // hour of 13 does not go with PM, and 24:00 is beyond the last minute of a day.
    const Case cases[] = {
        {German, "9:05", "09:05:00.000"},
        {German, "09:05:07.25", "09:05:07.250"},
        {American, "9:05 PM", "21:05:00.000"},
        {American, "12:05 am", "00:05:00.000"},
        {American, "13:05 PM", ""},
        {German, "101112", ""},
        {German, "10.11", ""},
        {QLocale("fi_FI"), "10.11", "10:11:00.000"},
        {QLocale("fa_IR"), "۲۱:۰۵", "21:05:00.000"},
        {German, "24:00", ""},
        {German, "9:05 o'clock", ""},
    };
    for (const Case& c : cases) {
        const std::optional<QTime> time = FormatSettings(c.locale).StrToTime(QString::fromUtf8(c.text));
        // A null QString equals an empty C string, so "" in the table stands for a refused text.
        EXPECT_EQ(time ? time->toString("HH:mm:ss.zzz") : QString(), c.time) << c.text;
    }
}

TEST(Dates, MonthNamesBecomeNumbers) {
    // The functions below take no locale, so the default one decides which month names they know.
    QLocale::setDefault(American);
    // Just the first month name is replaced; the second "Mar" stays as it is.
    EXPECT_EQ(ReplaceMonthNames("5 Mar 2024 Mar"), "5 03 2024 Mar");
    EXPECT_EQ(ReplaceMonthNames("3/5/2024"), "3/5/2024");
    QDate date;
    EXPECT_TRUE(TryParseDateText("Mar 5, 2024", date));
    EXPECT_EQ(date, QDate(2024, 3, 5));
    EXPECT_FALSE(TryParseDateText("", date));
    QLocale::setDefault(None);
}
