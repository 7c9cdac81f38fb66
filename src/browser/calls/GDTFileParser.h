#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "core/SettingsRecords.h"
#include "database/StudyInfo.h"

/// Reads the file by which a practice system hands over a patient: lines of a length, a field number and a
/// content. The settings say which number has which meaning.
class TGDTFileParser {
public:
    /// The patient and study that the file names; empty when it cannot be read, is no such file, or is larger
    /// than a megabyte.
    static TStudyInfo GetStudyInfo(const QString& fileName, const TBDTGDTSettings& settings);
    /// Like GetStudyInfo, for the UI thread. When the file's share does not answer at once, returns nothing,
    /// and `later` gets the result.
    static std::optional<TStudyInfo> GetStudyInfoSoon(const QString& fileName,
                                                      const TBDTGDTSettings& settings, QObject* owner,
                                                      const std::function<void(const TStudyInfo&)>& later);
};
