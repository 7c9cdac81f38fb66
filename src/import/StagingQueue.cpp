/*
 * Converts sources in a small thread pool and reports the results in the order of Add. Each job
 * waits in m_jobs until its outcome is set; Deliver then empties the queue from the front up to
 * the first unfinished job.
 */
#include "import/StagingQueue.h"

#include <algorithm>

#include "core/Background.h"

namespace {
constexpr int maxAtOnce = 4;  // photographs take a hundred megabytes each while they are converted
}

StagingQueue::StagingQueue(const QString& folder, QObject* parent) : QObject(parent), m_folder(folder) {
    // Leaves one thread free: 2 give 1 worker, 8 give 4.
    m_pool.setMaxThreadCount(std::clamp(QThread::idealThreadCount() - 1, 1, maxAtOnce));
}

StagingQueue::~StagingQueue() {
    // Running work calls NextName on this object, so it must end first.
    m_pool.clear();
    m_pool.waitForDone();
}

QString StagingQueue::NextName() {
    return m_folder + "TImage" + QString::number(FNewIndex++) + ".dcm";
}

void StagingQueue::Add(const QString& source, bool isTemporary, const RawLayout& raw) {
    auto job = std::make_shared<Job>(Job{source, isTemporary, {}});
    m_jobs.push_back(job);
    RunInBackground(
        this,
        [this, source, raw] {
            return StageSource(
                source, [this] { return NextName(); }, raw);
        },
        [this, job](const auto& outcome) {
            job->outcome = outcome.ValueOr({{}, StagingProblem::Unreadable});
            Deliver();
        },
        &m_pool);
}

void StagingQueue::Drop() {
    // A job already running still finishes, but is no longer in m_jobs, so nothing is emitted for
    // it.
    m_pool.clear();
    m_jobs.clear();
}

void StagingQueue::Deliver() {
    while (!m_jobs.empty() && m_jobs.front()->outcome) {
        const std::shared_ptr<Job> job = m_jobs.front();
        m_jobs.pop_front();
        for (StagedFile& file : job->outcome->files) {
            if (job->isTemporary) file.source = job->source;
            emit Staged(file);
        }
        if (job->outcome->problem != StagingProblem::None)
            emit Failed(job->source, job->isTemporary, job->outcome->problem);
        if (m_jobs.empty()) emit Emptied();
    }
}
