#pragma once

#include <QString>
#include <vector>

struct TExtendedSRItem;

/// What a report has to know of a study in the local database. UI thread.
namespace ReportedStudy {

/// The archive that the study was fetched from, by its name in the settings. Empty when it came another way.
QString Archive(const QString& studyUid);
/// A retrieve has brought the study.
void SetArchive(const QString& studyUid, const QString& archive);
std::vector<TExtendedSRItem> Series(const QString& studyUid);

}  // namespace ReportedStudy
