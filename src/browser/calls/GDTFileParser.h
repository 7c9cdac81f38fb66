#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "core/SettingsRecords.h"
#include "database/StudyInfo.h"

/// Reads the file by which a practice system hands over a patient: lines of a length, a field number and a
/// content. Which number means what stands in the settings.
class TGDTFileParser {
public:
    /// The patient and study that the file names; an empty entry for a file that cannot be read, that is
    /// none, or larger than a megabyte.
    static TStudyInfo GetStudyInfo(const QString& fileName, const TBDTGDTSettings& settings);
    /// The same for the UI thread: nothing when the file's share does not answer at once. `later` gets it
    /// when it does.
    static std::optional<TStudyInfo> GetStudyInfoSoon(const QString& fileName,
                                                      const TBDTGDTSettings& settings, QObject* owner,
                                                      const std::function<void(const TStudyInfo&)>& later);
};
