#pragma once

#include <QSet>
#include <vector>

#include "network/JobRun.h"

/// Retrieves what is missing here of the ticked studies and series, from the nodes they were found on, or
/// moves them from the job's node to another.
class MoveRun : public JobRun {
public:
    explicit MoveRun(TDCMNetThrdClass& job);

private:
    struct Unit {
        const TStudyInfo* row;
        const TSeriesInfo* series;           ///< null: the whole study
        int serCount;                        ///< highest series index of the study
        int parts, index;                    ///< the parameters of StaticProgressbarMode
        QString started, failed, succeeded;  ///< lines of the log
    };

    QString Title() const override;
    void Work() override;

    void PlanRow(TStudyInfo& row);
    void PlanRetrieve(TStudyInfo& row);
    bool NamesAnother(const TStudyInfo& row);  ///< whether the archive has the study as another patient's
    bool FindSeries(TStudyInfo& row);          ///< false unless the node has named all series
    /// Ticks the series that have to be fetched. False when there are none.
    bool TickWhatIsMissing(TStudyInfo& row);
    void PlanWholeStudy(const TStudyInfo& row);
    void PlanEachSeries(const TStudyInfo& row);
    void PlanTickedSeries(const TStudyInfo& row, int serCount);
    void TalkToNodeOf(const TStudyInfo& row);
    QList<TSeriesInfo> ExpectedSeries(const TStudyInfo& row) const;
    bool Do(const Unit& unit);
    bool IsRetrieve() const { return m_job.IsRetrieveThread(); }

    /// The job's rows, with the series that the nodes name. Those to be fetched are ticked. Not resized once
    /// units point into it.
    TArrStudyInfo m_rows;
    /// What a row asks for, whether it is here already or not. `ticked` is empty for the whole study.
    struct Wanted {
        QStringList ticked;
        QList<TSeriesInfo> series;  ///< the series that the node has named; empty when it has named none
    };
    QHash<const TStudyInfo*, Wanted> m_wanted;
    int m_images = 0;  ///< images that are to come, as far as the nodes have counted them
    std::vector<Unit> m_units;
    QSet<QString> m_named;      ///< studies of which the node has named all series
    QSet<QString> m_unplanned;  ///< studies that have a series without a UID, which cannot be fetched
};
