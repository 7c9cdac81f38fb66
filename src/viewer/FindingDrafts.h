#pragma once

#include <QObject>
#include <QSet>
#include <QTimer>

#include "picture/measuring/MeasurementEntry.h"

class StudyModel;
struct ReadingData;

/// Keeps the measurements, texts and shutters of each study in a file while they are drawn. They are there
/// again when the study opens after a program that could not end as it should; an end that has asked about
/// them leaves no such file.
class FindingDrafts : public QObject {
public:
    FindingDrafts(const StudyModel& studies, const ReadingData& data);
    ~FindingDrafts() override;

    /// Before the studies go: what has changed in the last seconds.
    void Write();
    /// What an earlier program has left of the study.
    QList<MeasurementEntry> Take(const QString& studyUid);

private:
    const StudyModel& m_studies;
    const ReadingData& m_data;
    QSet<QString> m_changed;  ///< studies whose file is behind
    QSet<QString> m_kept;     ///< those with a file of this program
    QTimer m_soon;
};
