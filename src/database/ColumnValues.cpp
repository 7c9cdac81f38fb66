#include "database/ColumnValues.h"

#include <QHash>

#include "core/Dates.h"
#include "dicom/DicomDates.h"

namespace {

// The texts of dates. Each is made only once, since lists ask for hundreds of thousands of dates on few
// different days.
struct LocalDates {
    QLocale locale;
    FormatSettings format{};
    QHash<qint64, QString> texts;  // the text of each day
};

LocalDates& localDates() {
    thread_local LocalDates dates;
    if (dates.locale != QLocale()) dates = {QLocale(), FormatSettings(), {}};
    return dates;
}

// Reads `count` digits of the text; -1 when one of them is no digit.
int number(const QString& text, int from, int count) {
    int result = 0;
    for (int i = from; i < from + count; ++i) {
        const int digit = i < text.size() ? text.at(i).unicode() - '0' : -1;
        if (digit < 0 || digit > 9) return -1;
        result = result * 10 + digit;
    }
    return result;
}

}  // namespace

QDate ConvertDCMToTDate(const QString& ADate) {
    const QString text = ADate.trimmed();
    if (text.isEmpty()) return {};
    if (text.size() == 8) {
        const QDate date(number(text, 0, 4), number(text, 4, 2), number(text, 6, 2));
        if (date.isValid()) return date;
    }
    return DicomDateToDate(text);
}

QTime ConvertDCMToTTime(const QString& ATime) {
    QTime time;
    TryDicomTimeToTime(ATime.trimmed(), time);
    return time;
}

QString DateValueToText(const QDate& date) {
    if (!date.isValid() || date == unreadableDate) return {};
    LocalDates& known = localDates();
    QString& text = known.texts[date.toJulianDay()];
    if (text.isEmpty()) text = known.format.DateToStr(date);
    return text;
}

QString TimeValueToText(const QTime& time) {
    return time.isValid() ? time.toString("HH:mm:ss") : QString();
}
