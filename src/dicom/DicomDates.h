#pragma once

#include <QDate>
#include <QDateTime>
#include <QString>

/// Dates, times and ages in DICOM's forms: "20240131", "101112.000000", "045Y".

/// The age at a reference date: "45Y", below a year "7M", "3W", "5D". Empty when the reference lies before
/// the birth. Mind the order of the arguments: turned round there is no age at all.
QString CalcAge(const QDateTime& reference, const QDateTime& birth);
inline QString CalcAge(const QDate& reference, const QDate& birth) {
    return CalcAge(reference.startOfDay(), birth.startOfDay());
}
QString CalcDicomAge(const QDateTime& reference, const QDateTime& birth);  // of four characters: "045Y"

QString EncodeDicomDate(const QDate& date);
QString DateToDicomDate(const QDate& date);
/// Reads a date in the locale's format (core/Dates.h) or in DICOM's.
bool TryDicomDateToDate(const QString& text, QDate& date);
/// Whether a patient can be born on this day. Many hospitals enter one up to 1900 when they do not know it.
inline bool IsBirthDate(QDate day) {
    return day.year() > 1900;
}
QDate DicomDateToDate(const QString& text);  ///< 1 January 1800 for a text that is no date
/// Turns DICOM's form into the local one. Any other text stays as it is.
QString FormatDicomDate(const QString& text);
QString LocalDateToDicomDate(const QString& text);

/// Reads a time in the locale's format, or in DICOM's, where the seconds can be absent: "1030".
bool TryDicomTimeToTime(const QString& text, QTime& time);
QString FormatDicomTime(const QString& text, const QString& format);  ///< `format` is a pattern of Qt
QString EncodeDicomTime(const QTime& time);
QString TwoDigitText(int number);
