#pragma once

#include "network/DCMNetThrdClass.h"

/// The work of one job, on the job's thread. Each kind of job plans its units first, so that people see how
/// much there is to do, then works them off.
class JobRun {
public:
    /// Does the job. Failures are kept in the job and logged, not thrown.
    static void Execute(TDCMNetThrdClass& job) noexcept;

    explicit JobRun(TDCMNetThrdClass& job) : m_job(job) {}
    virtual ~JobRun() = default;
    JobRun(const JobRun&) = delete;
    JobRun& operator=(const JobRun&) = delete;

protected:
    /// First line of the job's log; empty: the job writes no such line.
    virtual QString Title() const { return {}; }
    virtual void Work() = 0;

    void SetUnitCount(int count);
    void SetImageCount(int count) { m_job.m_imagesPlanned = count; }
    /// Waits while the job is paused. False when it shall end.
    bool MayGoOn() { return m_job.MayGoOn(); }
    bool IsInterrupted() const { return m_job.FAbort || m_job.m_isPaused; }
    void BeginUnit(const QString& studyUid, const QString& seriesUid = {});
    void EndUnit();
    void SetCurrentSerCount(int count) { m_job.FCurrentSerCount = count; }
    /// Sets what TDCMNetThrdClass::CurrentSeries returns. Call before BeginUnit.
    void SetCurrentSeries(const QList<TSeriesInfo>& series);
    TDCMNetClass::TProgress MoveGauge();

    /// Marks a study as partly here while it is retrieved, or only `series` of it if there are any. The mark
    /// stays when the job or the program ends too early.
    class PartialRetrieve {
    public:
        PartialRetrieve(const JobRun& run, const QString& study, const QStringList& series,
                        const QMap<QString, int>& expected);
        ~PartialRetrieve();
        PartialRetrieve(const PartialRetrieve&) = delete;
        PartialRetrieve& operator=(const PartialRetrieve&) = delete;
        bool isComplete = false;
        bool isAllGiven = false;  ///< the archive has sent all images that it gives; see StudyPart

    private:
        PartialStudies* m_parts;  ///< null unless the job is a retrieve
        QString m_study, m_archive;
        QStringList m_series;
    };

    /// Checks after a retrieve whether all images are here; if not, the job has failed. An archive may have
    /// sent them to another computer with this one's title, or left some out. `series` are those retrieved,
    /// as the archive named them; if empty, it is asked for them. `told` is the number of images that it
    /// reports as sent.
    void Check(PartialRetrieve& retrieve, const TStudyInfo& study, QList<TSeriesInfo> series, int told);

    /// When `study` is not here under its own UID: notes the study that its series are in
    /// (TDCMNetThrdClass::Joined).
    void FindJoined(const QString& study, const QList<TSeriesInfo>& series);

    /// Notes a failure. The job goes on, but ends without success. `logLine` is for the log, `failure` for
    /// the user.
    void Fail(const QString& logLine, const TJobFailure& failure);
    /// The node, and why its last request failed. `withoutFailure` is the reason when the request itself
    /// succeeded.
    QString Reason(const QString& withoutFailure = {}) const;
    void Debug(const QString& line) const { m_job.GetLogger()->Log(LOG_DEBUG, line); }

    TDCMNetClass& Client() { return m_job.m_client; }
    /// The object that knows which studies of the image box are incomplete. Null without an image box, and
    /// unless the job is a retrieve.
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
