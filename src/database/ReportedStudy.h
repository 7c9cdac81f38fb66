#pragma once

#include <QString>
#include <vector>

struct TExtendedSRItem;
struct TStudyInfo;

/// What a report has to know of a study in the local database. UI thread.
namespace ReportedStudy {

/// The archive that the study was fetched from, by its name in the settings. Empty when it came another way.
QString Archive(const QString& studyUid);
/// The archive that gets new objects of a study: the one that the study came from. None for an anonymous
/// study, as the archive has it under the patient's name.
QString Receiver(const TStudyInfo& study);
/// Call when a retrieve has brought the study.
void SetArchive(const QString& studyUid, const QString& archive);
std::vector<TExtendedSRItem> Series(const QString& studyUid);

}  // namespace ReportedStudy
