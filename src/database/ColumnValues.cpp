#include "database/ColumnValues.h"

#include "core/Dates.h"
#include "dicom/DicomDates.h"

namespace {

// Made once for each locale: lists ask for thousands of dates.
const FormatSettings& localFormat() {
    thread_local QLocale locale;
    thread_local FormatSettings settings;
    if (locale != QLocale()) {
        locale = QLocale();
        settings = FormatSettings();
    }
    return settings;
}

// -1 when the text is no number of that many digits.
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
    return date.isValid() ? localFormat().DateToStr(date) : QString();
}

QString TimeValueToText(const QTime& time) {
    return time.isValid() ? time.toString("HH:mm:ss") : QString();
}
