#pragma once

#include <QList>
#include <QObject>
#include <QTimer>
#include <chrono>
#include <memory>
#include <vector>

#include "network/DCMNetThrdClass.h"

class QThread;

/// The queue of all network jobs. A retrieve waits for the retrieves before it, unless their archive is
/// silent. Other jobs start at once. When a job has ended, its OnTerminate is called, then JobEnded is
/// emitted. UI thread.
class TDcmNetThreadHandler : public QObject {
    Q_OBJECT
public:
    using Job = std::shared_ptr<TDCMNetThrdClass>;

    /// The program's one queue. Tests make their own.
    static TDcmNetThreadHandler& Instance();
    TDcmNetThreadHandler();
    ~TDcmNetThreadHandler() override;

    /// Adds a job, which runs as soon as its turn comes, perhaps at once. A job that is in the queue is not
    /// added again.
    void Add(const Job& job);
    /// Whether the job is in the queue. False as soon as it has ended.
    bool Contains(const TDCMNetThrdClass* job) const;
    /// Waiting and running jobs in the order in which they came.
    int Count() const { return int(m_jobs.size()); }
    Job At(int index) const { return m_jobs.value(index); }
    bool TryGetThreadByHandle(int id, Job& job) const;
    /// The retrieve for which later ones wait. Null when none runs, or when its archive is silent.
    Job RunningRetrieve() const { return m_runningRetrieve; }

    /// A retrieve counts as silent after this time without an answer or image. Tests set a shorter one.
    std::chrono::milliseconds SilenceLimit = std::chrono::minutes(2);

    /// Starts the next waiting retrieve unless it has to wait for another.
    void StartNextRetrieveThreadInPipe();
    /// Takes the job out of the queue; harmless a second time.
    void FinalizeThreadEnd(const TDCMNetThrdClass* job);

    /// Ends a job without success: a waiting one at once, a running one within seconds.
    void Abort(int id);
    /// Pauses a job or lets it go on. Does nothing for a waiting job. A paused retrieve keeps its place.
    void SetPaused(int id, bool isPaused);
    /// Removes waiting retrieves of prior studies. Their handlers are not called.
    void DropWaitingPriorJobs();

    /// Call at the end of the program. Removes waiting jobs, stops running ones, and accepts and reports
    /// nothing more. Does not wait.
    void KillAllDCMNetThreadsInPipe();
    /// Handles events until no job runs any more; false when the time was too short.
    bool WaitForEnd(std::chrono::milliseconds limit);

signals:
    void Changed();  ///< a job came, went or changed its state
    void JobEnded(TDcmNetThreadHandler::Job job);

private:
    struct Running {
        Job job;
        std::unique_ptr<QThread> thread;
    };

    void Start(const Job& job);
    void ThreadEnded(const Job& job);
    void EndLater(const Job& job);
    void End(const Job& job);
    void DeliverProgress();
    void WatchForSilence(const Job& job);
    void UseStudies(const Job& job);
    void ReleaseStudies();

    QList<Job> m_jobs;
    /// What Archive::Use has returned for the studies of each job: keeps others from changing these studies.
    QHash<const TDCMNetThrdClass*, std::vector<std::shared_ptr<void>>> m_uses;
    std::vector<Running> m_threads;
    Job m_runningRetrieve;
    int m_lastId = 0;
    bool m_isClosing = false;
    QTimer m_progressTimer;
};
