#pragma once

#include <QDateTime>
#include <QHash>
#include <QList>

#include "picture/measuring/MeasurementEntry.h"

class SeriesFiles;
class StudyModel;
class TdcmPRObj;
struct ReadingData;

/// The state refers to all images of the series in their order, also to those that no view has shown.
void ReferToAll(TdcmPRObj& state, const QString& seriesUid, const SeriesFiles& files);
/// The states of the open studies take over what the reader has measured in them.
void TakeMeasurements(ReadingData& data, const StudyModel& studies);

/// What the reader has measured and set stays with its study until the program ends, and is there when the
/// study opens again.
///
/// Measurements and pictures in memory are those of the open studies; presentation states of closed ones stay
/// where they are, as long as they hold changes.
class ReadersWork {
public:
    explicit ReadersWork(ReadingData& data) : m_data(data) {}

    /// The open studies are about to go: empties the shared lists. No view shows anything by now.
    void PutAside(const StudyModel& studies);
    /// The study is open again. When it was closed: states that were stored before are part of the work.
    /// An invalid time when nothing was kept.
    QDateTime BringBack(const QString& studyUid);

private:
    struct Kept {
        QDateTime closed;
        QList<MeasurementEntry> measurements;
    };
    ReadingData& m_data;
    QHash<QString, Kept> m_kept;  ///< by study
};
