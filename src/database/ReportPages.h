#pragma once

#include <QByteArray>
#include <QString>

/// A report as an HTML page: the page that its disc has for it, else one made at this moment, so that it has
/// the report's present text. Empty when the file cannot be read. Any thread.
QByteArray ReportPage(const QString& reportFile);

/// The page that a disc has for a report. It is in the folder "IHE_PDI" or "REPORTS" beside the disc's folder
/// "DICOM", at the same place as the report's file in that one. Names are found whatever their case. Empty
/// when there is none.
QString FindReportPage(const QString& reportFile);
