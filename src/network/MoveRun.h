#pragma once

#include <QSet>
#include <vector>

#include "network/JobRun.h"

/// Retrieves the ticked studies and series from the nodes they were found on, or moves them from the job's
/// node to another.
class MoveRun : public JobRun {
public:
    explicit MoveRun(TDCMNetThrdClass& job) : JobRun(job), m_rows(job.StudyInfoArray()) {}

private:
    struct Unit {
        const TStudyInfo* row;
        const TSeriesInfo* series;           ///< null: the whole study
        int serCount;                        ///< highest series index of the study
        int parts, index;                    ///< the slice of the gauge that the series fills
        QString started, failed, succeeded;  ///< lines of the log
    };

    QString Title() const override;
    void Work() override;

    void PlanRow(TStudyInfo& row);
    void PlanRetrieve(TStudyInfo& row);
    bool FindSeries(TStudyInfo& row);  ///< false unless the node has named them all
    void PlanWholeStudy(const TStudyInfo& row);
    void PlanEachSeries(const TStudyInfo& row);
    void PlanTickedSeries(const TStudyInfo& row);
    void TalkToNodeOf(const TStudyInfo& row);
    QList<TSeriesInfo> ExpectedSeries(const TStudyInfo& row) const;
    bool Do(const Unit& unit);
    bool IsRetrieve() const { return m_job.ProcessType == TDCMNetThrdClass::Retrieve; }

    TArrStudyInfo m_rows;  ///< with the series that the nodes name; not resized once units point into it
    std::vector<Unit> m_units;
    QSet<QString> m_named;      ///< studies of which the node has named all series
    QSet<QString> m_unplanned;  ///< studies with series that cannot be asked for
};
