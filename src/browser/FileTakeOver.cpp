/*
 * Imports files in two stages: a pool thread places them in the image box, and a timer on the
 * object's own thread enters them in the database in short turns. The two share a Placing, whose
 * queue is guarded by its lock. Start begins a run, Cancel asks it to stop, and the callback gets
 * the result once the worker has ended and the queue is empty.
 */
#include "browser/FileTakeOver.h"

#include <QElapsedTimer>
#include <QThreadPool>
#include <condition_variable>
#include <mutex>

#include "core/Config.h"
#include "core/Logger.h"

struct FileTakeOver::Placing {
    struct Item {
        QString source;
        std::optional<PlacedFile> file;
    };
    std::mutex lock;
    std::condition_variable taken;
    std::deque<Item> placed;
    std::atomic<bool> cancelled = false;
    bool ended = false;

    // The image box does not fill up with files that nobody enters.
    void Put(Item item) {
        std::unique_lock guard(lock);
        // At 50 waiting files the worker sleeps until EnterSome takes one. Testing cancelled as
        // well lets it wake and leave after a cancel.
        taken.wait(guard, [this] { return placed.size() < 50 || cancelled; });
        placed.push_back(std::move(item));
    }
    void Run(const QStringList& files, const PlacingOptions& options) {
        for (const QString& file : files) {
            if (cancelled) break;
            Put({file, PlaceFile(file, options)});
        }
        const std::lock_guard guard(lock);
        ended = true;
    }
};

FileTakeOver::FileTakeOver(QObject* parent) : QObject(parent) {
    m_turn.setInterval(5);
    connect(&m_turn, &QTimer::timeout, this, &FileTakeOver::EnterSome);
}

// What still lies unentered in the image box is entered by the next start.
FileTakeOver::~FileTakeOver() {
    Cancel();
}

void FileTakeOver::Start(const QStringList& files, std::function<void(const Result&)> then) {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const PlacingOptions options{info->GetServerSettings()->ImageBoxDir,
                                 !info->GetCustomSettings()->NoTSConversionOnImport};
    m_then = std::move(then);
    m_result = {};
    m_done = 0;
    m_count = int(files.size());
    // Shared with the worker, which can outlive this object.
    m_placing = std::make_shared<Placing>();
    QThreadPool::globalInstance()->start(
        [placing = m_placing, files, options] { placing->Run(files, options); });
    m_turn.start();
}

void FileTakeOver::Cancel() {
    if (!m_placing) return;
    m_placing->cancelled = true;
    m_placing->taken.notify_all();
}

void FileTakeOver::Enter(const std::optional<PlacedFile>& file, const QString& source) {
    // A file that was placed before the worker noticed the cancel goes to TakeBack and does not
    // count as failed.
    if (file && m_placing->cancelled) return TakeBack(*file);
    try {
        if (file && EnterRows(*file)) return;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Database", e, source);
    }
    m_result.failed << source;
}

void FileTakeOver::EnterSome() {
    QElapsedTimer time;
    time.start();
    bool ended = false;
    // A turn ends after about 20 ms, so that other events of this thread get their share.
    while (!ended && time.elapsed() < 20) {
        Placing::Item item;
        {
            const std::lock_guard guard(m_placing->lock);
            if (m_placing->placed.empty()) {
                // Only an empty queue may end the run, or the files placed last would be lost.
                ended = m_placing->ended;
                break;
            }
            item = std::move(m_placing->placed.front());
            m_placing->placed.pop_front();
        }
        m_placing->taken.notify_one();
        Enter(item.file, item.source);
        ++m_done;
    }
    emit Progress(m_done, m_count);
    if (!ended) return;
    m_turn.stop();
    m_result.cancelled = m_placing->cancelled;
    m_placing.reset();
    if (const auto then = std::exchange(m_then, nullptr)) then(m_result);
}
