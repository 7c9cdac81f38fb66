#pragma once

#include <QString>

/// The page that a disc keeps for a report. It is in `folder`, such as "REPORTS", beside the disc's folder
/// "DICOM", at the same place as the report's file in that one. Names are found whatever their case. Empty
/// when there is none.
QString FindReportPage(const QString& fileName, const QString& folder);
