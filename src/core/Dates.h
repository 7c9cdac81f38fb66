#pragma once

#include <QDate>
#include <QLocale>
#include <QString>
#include <QTime>
#include <optional>

/// How dates and times are written for people and read back: the order and separators of the locale, always
/// with four-digit years.
class FormatSettings {
public:
    explicit FormatSettings(const QLocale& locale = QLocale());

    QString DateToStr(const QDate& date) const;  ///< empty for an invalid date
    /// `format` is a pattern of QLocale::toString. Empty for an invalid time.
    QString TimeToStr(const QTime& time, const QString& format = "HH:mm:ss") const;

    /// Reads a date in the locale's order, or with a four-digit year in front. The month can be a name. A
    /// year of two digits gives the latest such day up to `latest`. Refuses a text without separators
    /// ("20240131"). Where the month comes first and points are unusual, also refuses "7.5.1989", which can
    /// be 7 May or 5 July, but reads "24.12.2025".
    std::optional<QDate> StrToDate(const QString& text, const QDate& latest = QDate::currentDate()) const;
    /// Reads what a person has typed into a date field: what StrToDate reads, and digits alone, "24122025"
    /// and "241225" in the locale's order, "20251224" in any.
    std::optional<QDate> TypedDate(const QString& text, const QDate& latest = QDate::currentDate()) const;
    /// Reads a time: "9:05", "09:05:07", "09:05:07.250", "9:05 PM". A text without separators ("101112") is
    /// no local time.
    std::optional<QTime> StrToTime(const QString& text) const;

    QString ShortMonthName(int month) const;

private:
    int MonthOfName(const QString& name) const;

    QLocale m_locale;
    QString m_dateFormat;
    QString m_order;  // "d", "M" and "y" in the locale's order
};

/// Replaces the first occurrence of each month's short name by the month's number, in two digits.
QString ReplaceMonthNames(const QString& text);
/// StrToDate in the user's locale. False, and `date` as it was, when the text is no date.
bool TryParseDateText(const QString& text, QDate& date);
