#include "browser/files/FileTakeOver.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "core/Config.h"
#include "database/Archive.h"

// What several workers share. Each takes the next file, places it and adds it to `placed` for the event loop.
struct FileTakeOver::Placing {
    struct Item {
        int number;
        QString source;
        std::optional<PlacedFile> file;
        QString problem;
    };
    // Placed files that wait for their rows. There is a limit, so that the image box does not fill up with
    // them.
    static constexpr size_t most = 60;

    Placing(const QStringList& files, const PlacingOptions& options, int workers)
        : files(files), options(options), workers(workers) {}

    const QStringList files;
    const PlacingOptions options;
    std::atomic<int> next = 0;
    std::atomic<bool> cancelled = false;

    std::mutex lock;  // guards the members below
    std::condition_variable taken;
    std::vector<Item> placed;
    int workers;

    void Run() {
        for (int i = next++; i < files.size() && !cancelled; i = next++) {
            Item item{i, files[i], {}, {}};
            item.file = PlaceFile(files[i], options, &item.problem);
            std::unique_lock guard(lock);
            taken.wait(guard, [this] { return placed.size() < most || cancelled; });
            placed.push_back(std::move(item));
        }
        const std::lock_guard guard(lock);
        --workers;
    }
};

FileTakeOver::FileTakeOver(QObject* parent) : QObject(parent) {
    m_workers.setMaxThreadCount(4);
    m_turn.setInterval(20);
    connect(&m_turn, &QTimer::timeout, this, &FileTakeOver::EnterSome);
}

// Files that are in the image box without rows are entered by the next start.
FileTakeOver::~FileTakeOver() {
    Cancel();
}

void FileTakeOver::Start(const QStringList& files, const QStringList& mayChangePatient,
                         std::function<void(const Result&)> then, const Ahead& ahead) {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const PlacingOptions options{info->GetServerSettings()->ImageBoxDir,
                                 !info->GetCustomSettings()->NoTSConversionOnImport, false, mayChangePatient};
    m_then = std::move(then);
    m_ahead = ahead;
    m_aheadLeft = ahead.count;
    m_result = {};
    m_done = 0;
    m_placing = std::make_shared<Placing>(files, options, m_workers.maxThreadCount());
    for (int i = 0; i < m_workers.maxThreadCount(); ++i)
        m_workers.start([placing = m_placing] { placing->Run(); });
    m_turn.start();
}

void FileTakeOver::Cancel() {
    if (!m_placing) return;
    {
        // Without the lock a worker could look at `cancelled` too early and then sleep through the wake-up.
        const std::lock_guard guard(m_placing->lock);
        m_placing->cancelled = true;
    }
    m_placing->taken.notify_all();
}

void FileTakeOver::EnterSome() {
    std::vector<Placing::Item> items;
    bool ended = false;
    {
        const std::lock_guard guard(m_placing->lock);
        ended = m_placing->workers == 0;
        items.swap(m_placing->placed);
    }
    m_placing->taken.notify_all();

    QList<PlacedFile> files;
    for (const Placing::Item& item : items) {
        m_aheadLeft -= item.number < m_ahead.count;
        if (!item.problem.isEmpty()) m_result.problem = item.problem;
        if (!item.file)
            m_result.failed << item.source;
        else if (m_placing->cancelled)
            TakeBack(*item.file);
        else
            files << *item.file;
        if (item.file && item.file->isCutOff) m_result.cutOff << item.source;
    }
    if (!files.isEmpty()) m_result.failed << Archive::Instance().Enter(files);
    m_done += int(items.size());
    emit Progress(m_done, int(m_placing->files.size()));
    if (!ended) {
        if (m_aheadLeft > 0 || m_placing->cancelled) return;
        if (const auto then = std::exchange(m_ahead.then, nullptr)) then();
        return;
    }
    m_turn.stop();
    m_result.cancelled = m_placing->cancelled;
    m_placing.reset();
    if (const auto then = std::exchange(m_then, nullptr)) then(m_result);
}
