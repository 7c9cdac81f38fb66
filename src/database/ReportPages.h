#pragma once

#include <QString>

/// The page that a disc keeps for a report: in a folder beside its "DICOM", such as "REPORTS", at the place
/// that the report's file has within that. Names are found whatever their case. Empty when there is none.
QString FindReportPage(const QString& fileName, const QString& folder);
