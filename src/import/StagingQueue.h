#pragma once

#include <QObject>
#include <QThreadPool>
#include <atomic>
#include <deque>

#include "import/StagedFiles.h"

/// Makes staged DICOM files of other files, several at a time, and hands them over in the order in which the
/// sources were added.
class StagingQueue : public QObject {
    Q_OBJECT
public:
    explicit StagingQueue(const QString& folder, QObject* parent = nullptr);
    ~StagingQueue() override;

    /// Adds a file to be staged. When it is temporary, the staged files name it as their source, and their
    /// owner deletes it with the last of them.
    void Add(const QString& source, bool isTemporary = false, const RawLayout& raw = {});
    int Waiting() const { return int(m_jobs.size()); }
    /// Forgets the files that are not staged yet. The sources stay.
    void Drop();

    /// A new path in the folder, such as "TImage7.dcm"; never the same twice.
    QString NextName();

signals:
    void Staged(const StagedFile& file);
    void Failed(const QString& source, bool isTemporary, StagingProblem problem);
    void Emptied();

private:
    struct Job {
        QString source;
        bool isTemporary;
        std::optional<StagingOutcome> outcome;
    };
    void Deliver();

    QString m_folder;
    std::atomic<int> FNewIndex = 1;
    std::deque<std::shared_ptr<Job>> m_jobs;
    QThreadPool m_pool;
};
