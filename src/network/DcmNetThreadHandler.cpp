/*
 * Keeps the queue of network jobs and gives each job it starts a thread of its own. Add starts a
 * send or move at once, while retrieves share one slot and follow one another, unless the one
 * under way falls silent. When a thread finishes, a queued signal leads to End, which removes the
 * job, starts the next retrieve and calls the handlers. Meanwhile a timer delivers progress and
 * repeats aborts. The lists are changed without a lock, so the calls must stay on the UI thread.
 */
#include "network/DcmNetThreadHandler.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QThread>
#include <algorithm>

#include "database/Archive.h"
#include "database/ReceivedStudies.h"

namespace {

constexpr int progressMs = 50;

// Calls a handler and logs what it throws, so that the other handlers are called, too.
template <class Function>
void guarded(const char* name, const Function& handler) {
    try {
        handler();
    } catch (const std::exception& error) {
        TLogger::getInstance()->LogException(name, error);
    }
}

}  // namespace

TDcmNetThreadHandler& TDcmNetThreadHandler::Instance() {
    static TDcmNetThreadHandler handler;
    return handler;
}

TDcmNetThreadHandler::TDcmNetThreadHandler() {
    connect(&m_progressTimer, &QTimer::timeout, this, &TDcmNetThreadHandler::DeliverProgress);
}

TDcmNetThreadHandler::~TDcmNetThreadHandler() {
    KillAllDCMNetThreadsInPipe();
    // Destroying a QThread that still runs ends the program, so the threads are waited for after
    // the abort.
    for (const Running& running : m_threads) running.thread->wait();
}

void TDcmNetThreadHandler::Add(const Job& job) {
    // A job object runs once: one that has left the waiting state is ignored, and Again makes a
    // fresh one for a repeat.
    if (!job || m_isClosing || Contains(job.get()) || job->State() != jsWaiting) return;
    job->m_id = ++m_lastId;
    if (job->IsRetrieveThread()) job->m_parts = Archive::Instance().Parts();
    m_jobs << job;
    UseStudies(job);
    if (job->ProcessType == TDCMNetThrdClass::LocalPrior && job->IP.isEmpty())
        EndLater(job);
    else if (job->IsRetrieveThread())
        StartNextRetrieveThreadInPipe();
    else
        Start(job);
    emit Changed();
}

bool TDcmNetThreadHandler::Contains(const TDCMNetThrdClass* job) const {
    return std::any_of(m_jobs.begin(), m_jobs.end(), [&](const Job& other) { return other.get() == job; });
}

bool TDcmNetThreadHandler::TryGetThreadByHandle(int id, Job& job) const {
    const auto found =
        std::find_if(m_jobs.begin(), m_jobs.end(), [&](const Job& other) { return other->Id() == id; });
    if (found == m_jobs.end()) return false;
    job = *found;
    return true;
}

void TDcmNetThreadHandler::StartNextRetrieveThreadInPipe() {
    // m_runningRetrieve is the slot for retrieves. Add appends to m_jobs, so the search below
    // finds the oldest waiting one.
    if (m_runningRetrieve || m_isClosing) return;
    const auto next = std::find_if(m_jobs.begin(), m_jobs.end(), [](const Job& job) {
        return job->IsRetrieveThread() && job->State() == jsWaiting;
    });
    if (next == m_jobs.end()) return;
    m_runningRetrieve = *next;
    Start(m_runningRetrieve);
    emit Changed();
}

void TDcmNetThreadHandler::Start(const Job& job) {
    // Set before the thread starts, so that the job no longer counts as waiting and cannot be
    // picked a second time.
    job->m_state = jsRunning;
    std::unique_ptr<QThread> thread(QThread::create([work = job.get()] { work->Run(); }));
    thread->setObjectName(QStringLiteral("job %1").arg(job->Id()));
    // The queued connection brings the end back to this thread at a later turn of the event loop.
    // So even a job that ends at once finds its entry in m_threads, which is added after the
    // start.
    connect(
        thread.get(), &QThread::finished, this, [this, job] { ThreadEnded(job); }, Qt::QueuedConnection);
    thread->start();
    m_threads.push_back({job, std::move(thread)});
    if (!m_progressTimer.isActive()) m_progressTimer.start(progressMs);
}

void TDcmNetThreadHandler::ThreadEnded(const Job& job) {
    const auto ended = std::find_if(m_threads.begin(), m_threads.end(),
                                    [&](const Running& running) { return running.job == job; });
    if (ended == m_threads.end()) return;
    // The finished signal is emitted shortly before the thread is really over, and erase deletes
    // the QThread, so the wait comes first.
    ended->thread->wait();
    m_threads.erase(ended);
    if (m_threads.empty()) m_progressTimer.stop();
    End(job);
}

// Ends the job at the next turn of the event loop, since the caller may still use what the handlers change.
void TDcmNetThreadHandler::EndLater(const Job& job) {
    job->m_state = jsEnded;
    const auto end = [this, job] {
        if (!job->m_isDropped) End(job);
    };
    QMetaObject::invokeMethod(this, end, Qt::QueuedConnection);
}

// The job leaves the queue and the next retrieve starts before the handlers run, so they find a
// queue without this job. While closing, no handler is called.
void TDcmNetThreadHandler::End(const Job& job) {
    job->m_state = jsEnded;
    FinalizeThreadEnd(job.get());
    StartNextRetrieveThreadInPipe();
    if (m_isClosing) return;
    // The timer no longer covers this job, so numbers set since its last tick are delivered here.
    guarded("OnUnits", [&] { job->DeliverProgress(); });
    guarded("OnTerminate", [&] {
        if (job->OnTerminate) job->OnTerminate(*job);
    });
    guarded("JobEnded", [&] { emit JobEnded(job); });
}

// Runs twice for a waiting job that is aborted; the second time nothing is removed and Changed is
// not emitted. ReleaseStudies must follow the removal, since it keeps the uses of jobs that are
// still in the queue.
void TDcmNetThreadHandler::FinalizeThreadEnd(const TDCMNetThrdClass* job) {
    const auto removed = m_jobs.removeIf([&](const Job& other) { return other.get() == job; });
    if (m_runningRetrieve.get() == job) m_runningRetrieve.reset();
    ReleaseStudies();
    if (removed > 0) emit Changed();
}

// Protects the studies of a job from being deleted or changed.
void TDcmNetThreadHandler::UseStudies(const Job& job) {
    QSet<QString> studies{job->StudyInstanceUID};
    for (const TStudyInfo& study : job->StudyInfoArray()) studies << study.StudyInstanceUID;
    studies.remove({});
    std::vector<std::shared_ptr<void>>& uses = m_uses[job.get()];
    for (const QString& study : std::as_const(studies))
        uses.push_back(Archive::Instance().Use(study, job->IsRetrieveThread() ? "retrieved" : "sent"));
}

void TDcmNetThreadHandler::ReleaseStudies() {
    m_uses.removeIf([this](const auto& use) { return !Contains(use.key()); });
}

void TDcmNetThreadHandler::Abort(int id) {
    Job job;
    if (!TryGetThreadByHandle(id, job)) return;
    // Read before the abort. A running job ends through its thread, but a waiting one has none, so
    // it is removed here and its end is reported later.
    const bool isWaiting = job->State() == jsWaiting;
    job->Abort();
    if (!isWaiting) return;
    job->FSuccess = false;
    FinalizeThreadEnd(job.get());
    EndLater(job);
}

void TDcmNetThreadHandler::SetPaused(int id, bool isPaused) {
    Job job;
    if (!TryGetThreadByHandle(id, job) || job->State() == jsWaiting) return;
    job->SetPaused(isPaused);
    emit Changed();
}

void TDcmNetThreadHandler::DropWaitingPriorJobs() {
    const auto dropped = m_jobs.removeIf([](const Job& job) {
        // A job that needs no network has ended already, but its end is not reported yet.
        const bool isWaiting = job->State() == jsWaiting || job->State() == jsEnded;
        job->m_isDropped = job->IsPriorStudyThread() && isWaiting;
        return job->m_isDropped;
    });
    ReleaseStudies();
    if (dropped > 0) emit Changed();
}

void TDcmNetThreadHandler::KillAllDCMNetThreadsInPipe() {
    // Set first, so that no job is added or started from here on. Waiting jobs vanish without a
    // call of their handlers; running ones are told to stop and stay in m_threads until their
    // threads have ended.
    m_isClosing = true;
    m_jobs.removeIf([](const Job& job) { return job->State() == jsWaiting; });
    ReleaseStudies();
    for (const Running& running : m_threads) running.job->Abort();
}

// Entries leave m_threads in ThreadEnded, which arrives as a queued event, so waiting without
// processing events would run into the limit.
bool TDcmNetThreadHandler::WaitForEnd(std::chrono::milliseconds limit) {
    QElapsedTimer timer;
    timer.start();
    QTimer wakeUp;  // ends each wait for events, so that the limit is checked
    wakeUp.start(progressMs);
    while (!m_threads.empty() && timer.elapsed() < limit.count())
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
    if (m_threads.empty()) return true;
    TLogger::getInstance()->LogError(QStringLiteral("%1 network jobs did not end").arg(m_threads.size()));
    return false;
}

void TDcmNetThreadHandler::DeliverProgress() {
    // Handlers may add or end jobs, so the loop below uses a copy of the list.
    QList<Job> jobs;
    for (const Running& running : m_threads) jobs << running.job;
    for (const Job& job : jobs) {
        // An abort can miss a request that is just being prepared, so it is repeated.
        if (job->FAbort) job->m_client.Cancel();
        if (m_isClosing) continue;  // the windows that have asked are gone
        guarded("OnUnits", [&] { job->DeliverProgress(); });
        if (job->IsRetrieveThread() && job->State() == jsRunning) WatchForSilence(job);
    }
}

// Notes whether the archive of a retrieve is silent. Its images arrive at the storage server, so IsArriving
// tells whether one came within the last minute.
void TDcmNetThreadHandler::WatchForSilence(const Job& job) {
    constexpr std::chrono::minutes lately(1);
    bool isSilent = job->m_client.SilentFor() >= SilenceLimit;
    if (isSilent && ReceivedStudies::IsArriving(Archive::Instance().Box(), job->CurrentSUID()))
        job->m_sinceImage.start();
    // IsArriving also accepts an image that is almost a minute old, so the timer may have started
    // that much too late, and the limit is shortened by it. With a limit of 5 minutes, an image at
    // 0:00 can restart the timer until 1:00, and 4 minutes later, at 5:00, the archive counts as
    // silent.
    if (job->m_sinceImage.isValid() &&
        std::chrono::milliseconds(job->m_sinceImage.elapsed()) < SilenceLimit - lately)
        isSilent = false;
    if (isSilent == std::exchange(job->m_isSilent, isSilent)) return;
    if (isSilent) {
        TLogger::getInstance()->Log(
            LOG_WARNING,
            QStringLiteral("ThreadID[%1] : the archive is silent. The next retrieve begins beside it")
                .arg(job->Id()));
        // Another retrieve may hold the slot by now, if this job was silent before, and must keep
        // it. The silent job runs on and does not take the slot back when images come again.
        if (m_runningRetrieve == job) m_runningRetrieve.reset();
        StartNextRetrieveThreadInPipe();
    }
    emit Changed();
}
