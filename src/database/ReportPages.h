#pragma once

#include <QByteArray>
#include <QString>

/// A report as an HTML page in UTF-8, made at this moment, so that it has the report's present text. Empty
/// when the file cannot be read. Any thread.
QByteArray ReportPage(const QString& reportFile);
