#pragma once

#include <memory>
#include <vector>

#include "database/StudyRecords.h"

class DatabaseFile;

/// A study that has changed in the database: its row as it was known before, and as it is now.
struct StudyChange {
    std::shared_ptr<const StudyRow> known;  ///< null: the study is new
    std::shared_ptr<const StudyRow> row;    ///< null: the study has gone
    QString modalities, institutions;       ///< those of the study's series, as TStudy has them

    const QString& Uid() const { return (row ? row : known)->study_iuid; }
};

/// Reads one study. Nothing when it does not differ from `known`.
std::optional<StudyChange> readStudy(DatabaseFile& file, const QString& studyUid,
                                     const std::shared_ptr<const StudyRow>& known);

/// Reads all studies that differ from the known ones, first those that have gone. A worker may do it, over a
/// connection of its own, while the cache is in use.
std::vector<StudyChange> readChanges(DatabaseFile& file,
                                     const std::vector<std::shared_ptr<const StudyRow>>& known);
