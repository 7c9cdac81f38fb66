#pragma once

#include <QDate>
#include <QString>
#include <QTime>

/// Converts dates and times between DICOM, the columns of the study database and the form that people read.

/// The date that a DICOM text names. Invalid for an empty text; 1 January 1800 for a text that is no date.
QDate ConvertDCMToTDate(const QString& ADate);
/// The time that a DICOM text names. Invalid for an empty text and for one that is no time.
QTime ConvertDCMToTTime(const QString& ATime);

/// The date that the database stores for a text that is no date.
inline const QDate unreadableDate(1800, 1, 1);

/// Texts as people read them, the date in the local form. Empty for an invalid value and for unreadableDate.
QString DateValueToText(const QDate& date);
QString TimeValueToText(const QTime& time);
