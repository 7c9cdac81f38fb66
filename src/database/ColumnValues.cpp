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

// The digits behind the "." as thousandths.
int milliseconds(const QString& text) {
    const int value = number(text.mid(7, 3).leftJustified(3, '0'), 0, 3);
    return text.size() > 7 && text.at(6) == '.' ? qMax(0, value) : 0;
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

bool DCMToTime(const QString& DCMTimeInput, QTime& OutTime) {
    const QString text = DCMTimeInput.trimmed();
    const int hours = number(text, 0, 2), minutes = number(text, 2, 2);
    if (hours < 0 || minutes < 0) {
        const std::optional<QTime> local = localFormat().StrToTime(text);
        if (local) OutTime = *local;
        return local.has_value();
    }
    const bool withSeconds = text.size() > 4;
    const QTime time(hours, minutes, withSeconds ? number(text, 4, 2) : 0,
                     withSeconds ? milliseconds(text) : 0);
    if (time.isValid()) OutTime = time;
    return time.isValid();
}

QTime ConvertDCMToTTime(const QString& ATime) {
    QTime time;
    DCMToTime(ATime, time);
    return time;
}

QString DateValueToText(const QDate& date) {
    return date.isValid() ? localFormat().DateToStr(date) : QString();
}

QString TimeValueToText(const QTime& time) {
    return time.isValid() ? time.toString("HH:mm:ss") : QString();
}
