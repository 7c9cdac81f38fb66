#pragma once

#include <QDate>
#include <QString>
#include <QTime>

/// Converts dates and times between DICOM, the columns of the study database and the form that people read.

/// Invalid for an empty text; 1 January 1800 for a text that is no date.
QDate ConvertDCMToTDate(const QString& ADate);
/// Invalid for an empty text and for one that is no time.
QTime ConvertDCMToTTime(const QString& ATime);

/// What the database has for a text that was no date.
inline const QDate unreadableDate(1800, 1, 1);

/// As people read them here; empty when invalid or unreadable.
QString DateValueToText(const QDate& date);
QString TimeValueToText(const QTime& time);
