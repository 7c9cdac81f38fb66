#pragma once

#include <QString>

#include "core/SettingsRecords.h"
#include "database/StudyInfo.h"

/// Reads the file by which a practice system hands over a patient: lines of a length, a field number and a
/// content. Which number means what stands in the settings.
class TGDTFileParser {
public:
    /// The patient and study that the file names; an empty entry for a file that cannot be read.
    static TStudyInfo GetStudyInfo(const QString& fileName, const TBDTGDTSettings& settings);
};
