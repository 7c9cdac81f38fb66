/*
 * Reads dates and times as people type them, and writes them in the manner of a locale. The
 * constructor takes the order of day, month and year from the locale's short date format;
 * StrToDate splits a text into runs of digits and letters and assigns the numbers by that order.
 * TypedDate puts separators into plain digits where needed and then takes the same path. A text
 * that does not fit gives no value.
 */
#include "core/Dates.h"

#include <QRegularExpression>
#include <vector>

namespace {

// A run of digits, or a run of letters.
struct Token {
    QString text;
    bool isNumber;
    int number = 0;
};

std::vector<Token> tokensOf(const QString& text) {
    std::vector<Token> tokens;
    bool inToken = false;
    for (const QChar character : text) {
        const bool isNumber = character.isDigit();
        if (!isNumber && !character.isLetter() && !character.isMark()) {
            inToken = false;
            continue;
        }
        // A change between digits and letters also starts a token, so "24Dec2010" gives 24, Dec
        // and 2010.
        if (!inToken || tokens.back().isNumber != isNumber) tokens.push_back({QString(), isNumber});
        Token& token = tokens.back();
        token.text += character;
        // Digits after the fourth are left out of the number, which keeps it from overflowing;
        // StrToDate rejects such a token by its length.
        if (isNumber && token.text.size() <= 4) token.number = token.number * 10 + character.digitValue();
        inToken = true;
    }
    return tokens;
}

}  // namespace

FormatSettings::FormatSettings(const QLocale& locale)
    : m_locale(locale), m_dateFormat(locale.dateFormat(QLocale::ShortFormat)) {
    if (!m_dateFormat.contains("yyyy")) m_dateFormat.replace("yy", "yyyy");
    bool quoted = false;
    for (const QChar character : std::as_const(m_dateFormat)) {
        if (character == '\'') quoted = !quoted;
        // "M/d/yy" gives the order "Mdy". Letters between quotation marks are plain text of the
        // format and do not count.
        if (!quoted && QStringView(u"dMy").contains(character) && !m_order.contains(character))
            m_order += character;
    }
}

QString FormatSettings::DateToStr(const QDate& date) const {
    return date.isValid() ? m_locale.toString(date, m_dateFormat) : QString();
}

QString FormatSettings::TimeToStr(const QTime& time, const QString& format) const {
    return time.isValid() ? m_locale.toString(time, format) : QString();
}

QString FormatSettings::ShortMonthName(int month) const {
    return m_locale.monthName(month, QLocale::ShortFormat);
}

// Finds a month by the beginning of its name, so that "Sep", "Sept." and "September" are one. 0 when there is
// none.
int FormatSettings::MonthOfName(const QString& name) const {
    // Two letters could mean several months: "Ma" begins March and May.
    if (name.size() < 3) return 0;
    for (const QLocale& locale : {m_locale, QLocale::c()}) {
        for (int month = 1; month <= 12; ++month) {
            for (const auto format : {QLocale::LongFormat, QLocale::ShortFormat}) {
                if (locale.monthName(month, format).startsWith(name, Qt::CaseInsensitive) ||
                    locale.standaloneMonthName(month, format).startsWith(name, Qt::CaseInsensitive))
                    return month;
            }
        }
    }
    return 0;
}

std::optional<QDate> FormatSettings::StrToDate(const QString& text, const QDate& latest) const {
    if (text.contains(':')) return std::nullopt;  // a time
    int monthFromName = 0;
    std::vector<Token> numbers;
    for (const Token& token : tokensOf(text)) {
        if (token.isNumber) {
            if (token.text.size() > 4 || token.text.size() == 3) return std::nullopt;
            numbers.push_back(token);
        } else if (const int month = MonthOfName(token.text); month != 0 && monthFromName == 0) {
            monthFromName = month;
        } else if (!m_dateFormat.contains(token.text)) {
            // Beside the month name, only words that occur in the locale's date format may stand
            // in the text.
            return std::nullopt;
        }
    }
    if (numbers.empty()) return std::nullopt;

    const bool yearFirst = numbers[0].text.size() == 4;
    QString order = yearFirst ? "yMd" : m_order;
    // With the month as a name, "24 Dec 2010" has two numbers left, and the order "dMy" becomes
    // "dy".
    if (monthFromName != 0) order.remove('M');
    if (numbers.size() != size_t(order.size())) return std::nullopt;
    // Dots where the locale writes none suggest that the day comes first. With the order "Mdy",
    // "24.12.2010" is read day first, "12.24.2010" stays month first, and "03.04.2010" could be
    // either and gives nothing.
    if (order.startsWith('M') && text.contains('.') && !m_dateFormat.contains('.')) {
        constexpr int months = 12;
        if (numbers[0].number > months)
            order = "dMy";
        else if (numbers[1].number <= months)
            return std::nullopt;
    }

    const Token& year = numbers[size_t(order.indexOf('y'))];
    if (year.text.size() < 2) return std::nullopt;
    const int century = year.text.size() > 2 ? 0 : latest.year() / 100 * 100;
    const int month = monthFromName != 0 ? monthFromName : numbers[size_t(order.indexOf('M'))].number;
    const int day = numbers[size_t(order.indexOf('d'))].number;
    QDate date(century + year.number, month, day);
    // Two digits mean the last such year up to `latest`. With a latest day in 2024, "30" first
    // gives 2030 and then 1930.
    if (century > 0 && date > latest) date.setDate(date.year() - 100, month, day);
    return date.isValid() ? std::optional(date) : std::nullopt;
}

std::optional<QDate> FormatSettings::TypedDate(const QString& text, const QDate& latest) const {
    constexpr int firstYear = 1800;  // "20101224" is no day of the year 1224
    static const QRegularExpression digits("^\\d{6}(\\d\\d)?$");
    QString typed = text.trimmed();
    if (!digits.match(typed).hasMatch()) return StrToDate(typed, latest);
    // Six digits give an invalid date here, whose year 0 fails the check.
    if (const QDate date = QDate::fromString(typed, "yyyyMMdd"); date.year() >= firstYear) return date;
    const qsizetype first = m_order.startsWith('y') ? typed.size() - 4 : 2;
    // The later separator goes in first, so that `first` still fits: with the day first, "241210"
    // becomes "24/12/10".
    typed.insert(first + 2, '/').insert(first, '/');
    const std::optional<QDate> date = StrToDate(typed, latest);
    return date && date->year() >= firstYear ? date : std::nullopt;
}

std::optional<QTime> FormatSettings::StrToTime(const QString& text) const {
    static const QRegularExpression pattern(
        "^\\s*(\\d{1,2})([:.])(\\d{1,2})(?:\\2(\\d{1,2})(?:[.,](\\d{1,3})\\d*)?)?\\s*(\\D*?)\\s*$");
    QString plain = text;  // with Arabic and Indian digits as "0" to "9"
    for (QChar& character : plain)
        if (character.isDigit()) character = QChar('0' + character.digitValue());
    const QRegularExpressionMatch match = pattern.match(plain);
    if (!match.hasMatch()) return std::nullopt;
    // A dot counts only where the locale's times have one; elsewhere "10.30" gives no time.
    if (match.captured(2) == "." && !m_locale.timeFormat(QLocale::ShortFormat).contains('.'))
        return std::nullopt;

    int hour = match.captured(1).toInt();
    if (const QString half = match.captured(6); !half.isEmpty()) {
        const auto is = [&](const QString& name, const char* english) {
            return half.compare(name, Qt::CaseInsensitive) == 0 ||
                   half.compare(english, Qt::CaseInsensitive) == 0;
        };
        const bool afternoon = is(m_locale.pmText(), "PM");
        if ((!afternoon && !is(m_locale.amText(), "AM")) || hour < 1 || hour > 12) return std::nullopt;
        // 12 AM becomes 0 and 12 PM stays 12, because 12 % 12 is 0.
        hour = hour % 12 + (afternoon ? 12 : 0);
    }
    // A missing part is an empty text, which counts as 0. The fraction is filled up to three
    // digits, so ".5" is 500 ms.
    const QTime time(hour, match.captured(3).toInt(), match.captured(4).toInt(),
                     match.captured(5).leftJustified(3, '0').toInt());
    return time.isValid() ? std::optional(time) : std::nullopt;
}

QString ReplaceMonthNames(const QString& text) {
    const FormatSettings settings;
    QString result = text;
    for (int month = 1; month <= 12; ++month) {
        const QString name = settings.ShortMonthName(month);
        // A name that is a number itself ("3" and a sign for month) can stay.
        if (name.isEmpty() || name[0].isDigit()) continue;
        // Case counts here, and only the first place of each name is replaced.
        const qsizetype at = result.indexOf(name);
        if (at >= 0) result.replace(at, name.size(), QString("%1").arg(month, 2, 10, QChar('0')));
    }
    return result;
}

bool TryParseDateText(const QString& text, QDate& date) {
    const std::optional<QDate> parsed = FormatSettings().StrToDate(text);
    // `date` keeps its value when the text is no date.
    if (parsed) date = *parsed;
    return parsed.has_value();
}
