/*
 * Converts dates, times and ages between DICOM texts and Qt values or the local display format.
 * The Try functions read the local format first and then DICOM, and change their output only on
 * success, which lets a caller preset a fallback. The Format functions return a text they cannot
 * read unchanged.
 */
#include "dicom/DicomDates.h"

#include "core/Dates.h"

namespace {

constexpr qint64 day = 86'400'000;

// The time between two readings of a wall clock, so that a change to summer time does not change an age.
qint64 wallClockSpan(const QDateTime& from, const QDateTime& to) {
    return from.date().daysTo(to.date()) * day + from.time().msecsTo(to.time());
}

// Fixed places of a DICOM text as a number; -1 when they hold no number.
int digitsAt(const QString& text, int start, int count) {
    bool isNumber = false;
    const int number = text.mid(start, count).toInt(&isNumber);
    return isNumber ? number : -1;
}

// Reads a DICOM date, also in the form from before DICOM: "1994.11.05".
QDate dicomDate(QString text) {
    if (text.size() == 10 && text[4] == '.' && text[7] == '.') text.remove('.');
    return text.size() == 8 && digitsAt(text, 0, 8) >= 0
               ? QDate(digitsAt(text, 0, 4), digitsAt(text, 4, 2), digitsAt(text, 6, 2))
               : QDate();
}

}  // namespace

QString CalcAge(const QDateTime& reference, const QDateTime& birth) {
    if (!reference.isValid() || !birth.isValid() || reference.date() < birth.date()) return {};
    // Counts from the start of the birth date to the end of the reference date, whatever the
    // times. A first birthday after 365 days gives 366 days less 1 ms, which divided by 365.25
    // days is 1 year.
    const qint64 wholeDays = (birth.date().daysTo(reference.date()) + 1) * day - 1;
    if (const qint64 years = wholeDays / (day * 36525 / 100)) return QString::number(years) + 'Y';
    const qint64 span = std::abs(wallClockSpan(birth, reference));
    // A month counts as 30.4375 days, so 40 days give "1M", 20 days "2W" and 5 days "5D".
    if (const qint64 months = span / (day * 304375 / 10000)) return QString::number(months) + 'M';
    if (const qint64 weeks = span / (7 * day)) return QString::number(weeks) + 'W';
    return QString::number(span / day) + 'D';
}

QString CalcDicomAge(const QDateTime& reference, const QDateTime& birth) {
    const QString age = CalcAge(reference, birth);
    // "5D" becomes "005D": three digits and a unit.
    return age.isEmpty() ? age : age.rightJustified(4, '0');
}

QString EncodeDicomDate(const QDate& date) {
    return DateToDicomDate(date);
}

QString DateToDicomDate(const QDate& date) {
    return date.toString(QStringLiteral("yyyyMMdd"));
}

bool TryDicomDateToDate(const QString& text, QDate& date) {
    if (const auto local = FormatSettings().StrToDate(text)) {
        date = *local;
        return true;
    }
    const QDate parsed = dicomDate(text);
    if (parsed.isValid()) date = parsed;
    return parsed.isValid();
}

QDate DicomDateToDate(const QString& text) {
    // Stays the result when the text is not a date.
    QDate date(1800, 1, 1);
    TryDicomDateToDate(text, date);
    return date;
}

QString FormatDicomDate(const QString& text) {
    const QDate date = dicomDate(text);
    return date.isValid() ? FormatSettings().DateToStr(date) : text;
}

QString LocalDateToDicomDate(const QString& text) {
    QDate date;
    return !text.isEmpty() && TryParseDateText(text, date) ? DateToDicomDate(date) : text;
}

bool TryDicomTimeToTime(const QString& text, QTime& time) {
    if (const auto local = FormatSettings().StrToTime(text)) {
        time = *local;
        return true;
    }
    // Seconds and their fraction may be absent.
    const auto part = [&](int start) {
        // An absent part counts as 0, but a lone digit gives -1 and so an invalid time: "1430" is
        // 14:30:00, "14305" is refused here.
        return text.size() <= start ? 0 : text.size() == start + 1 ? -1 : digitsAt(text, start, 2);
    };
    // "143005.25" has the fraction "25", filled up to "250" milliseconds.
    const QString fraction = text.size() > 7 && text[6] == '.' ? text.mid(7, 3).leftJustified(3, '0') : "0";
    const QTime parsed(text.size() < 4 ? -1 : part(0), part(2), part(4), qMax(0, digitsAt(fraction, 0, 3)));
    if (parsed.isValid()) time = parsed;
    return parsed.isValid();
}

QString FormatDicomTime(const QString& text, const QString& format) {
    QTime time;
    return TryDicomTimeToTime(text, time) ? FormatSettings().TimeToStr(time, format) : text;
}

QString EncodeDicomTime(const QTime& time) {
    // Keeps hundredths of a second: 257 ms become "25", then "250000".
    return time.toString(QStringLiteral("HHmmss.")) + TwoDigitText(time.msec() / 10) + "0000";
}

QString TwoDigitText(int number) {
    return QString::number(number).rightJustified(2, '0').left(2);
}
