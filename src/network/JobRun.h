#pragma once

#include "network/DCMNetThrdClass.h"

/// The work of one job, on the job's thread. Each kind of job plans its units first, so that people see how
/// much there is to do, then works them off.
class JobRun {
public:
    /// Does the job. What went wrong stands in the job and in the log; nothing is thrown.
    static void Execute(TDCMNetThrdClass& job) noexcept;

    explicit JobRun(TDCMNetThrdClass& job) : m_job(job) {}
    virtual ~JobRun() = default;
    JobRun(const JobRun&) = delete;
    JobRun& operator=(const JobRun&) = delete;

protected:
    virtual QString Title() const { return {}; }  ///< first line of the job's log; empty: it keeps none
    virtual void Work() = 0;

    void SetUnitCount(int count);
    void SetImageCount(int count) { m_job.m_imagesPlanned = count; }
    /// Waits while the job is paused. False when it shall end.
    bool MayGoOn() { return m_job.MayGoOn(); }
    bool IsInterrupted() const { return m_job.FAbort || m_job.m_isPaused; }
    void BeginUnit(const QString& studyUid, const QString& seriesUid = {});
    void EndUnit();
    void SetCurrentSerCount(int count) { m_job.FCurrentSerCount = count; }
    /// Before BeginUnit.
    void SetCurrentSeries(const QList<TSeriesInfo>& series);
    TDCMNetClass::TProgress MoveGauge();

    /// Marks the study while it is only partly here: what ends the program or the job leaves the mark. Of
    /// these series, or without any of the whole study.
    class PartialRetrieve {
    public:
        PartialRetrieve(const JobRun& run, const QString& study, const QStringList& series,
                        const QMap<QString, int>& expected);
        ~PartialRetrieve();
        PartialRetrieve(const PartialRetrieve&) = delete;
        PartialRetrieve& operator=(const PartialRetrieve&) = delete;
        bool isComplete = false;
        bool isAllGiven = false;  ///< see StudyPart

    private:
        PartialStudies* m_parts;  ///< null for other jobs
        QString m_study, m_archive;
        QStringList m_series;
    };

    /// After the archive has sent what it gives: whether all is here. It may send to another computer that
    /// has this one's title, or leave some out; then the job has failed. `series`: those that it was asked
    /// for, as it has named them; without any it is asked again. `told`: of how many images it has told.
    void Check(PartialRetrieve& retrieve, const TStudyInfo& study, QList<TSeriesInfo> series, int told);

    /// For who wants to see a study: in which one its series are, when it is not here under its own UID.
    void FindJoined(const QString& study, const QList<TSeriesInfo>& series);

    /// The job goes on and ends without success. logLine goes to the log, the rest to the user.
    void Fail(const QString& logLine, const TJobFailure& failure);
    /// Why the client's last request failed, with the node in front. An answer that is no failure in itself
    /// gets the text given.
    QString Reason(const QString& withoutFailure = {}) const;
    void Debug(const QString& line) const { m_job.GetLogger()->Log(LOG_DEBUG, line); }

    TDCMNetClass& Client() { return m_job.m_client; }
    /// What is here of studies; null when nobody can tell.
    PartialStudies* Parts() const;

    TDCMNetThrdClass& m_job;

private:
    void Run();
    void Log(TLogLevel level, const QString& text) const;
};

/// "CT, Study: 1.2.3": a row in the log, which names no patient.
QString LogName(const TStudyInfo& row);
/// "Doe, John: CT Head, 31.01.2024": a row for people.
QString DisplayName(const TStudyInfo& row);
