#include "registration/ViewerNotices.h"

#include <chrono>

#include "platform/Mailbox.h"
#include "platform/Messages.h"

namespace {

// When more images than this wait, one refresh replaces their messages.
constexpr qsizetype maxImages = 5000;
constexpr std::chrono::milliseconds gatheringTime(100);

void postToBrowsers(const QString& text) {
    Mailbox::postToAll(Messages::studyBrowser, MailMessage::withText(Messages::studyRegistered, text));
}

}  // namespace

// Sockets need a thread that Qt has started.
ViewerNotices::ViewerNotices()
    : m_queue(std::make_shared<Queue>()), m_thread(QThread::create([queue = m_queue] { post(queue); })) {
    m_thread->start();
}

ViewerNotices::~ViewerNotices() {
    {
        const std::lock_guard lock(m_queue->mutex);
        m_queue->isEnding = true;
        m_queue->changed.notify_all();
    }
    // A thread that still waits for a viewer ends with the process.
    if (!m_thread->wait(1000)) (void)m_thread.release();
}

void ViewerNotices::imageRegistered(const QString& study, const QString& series, const QString& sop) {
    // The UIDs have been checked, so nothing in them needs escaping.
    const QString text =
        QStringLiteral(R"({"study_iuid":"%1","series_iuid":"%2","sop_iuid":"%3"})").arg(study, series, sop);
    add([&](News& news) {
        news.images << text;
        if (news.images.size() <= maxImages) return;
        news.images.clear();
        news.refresh = true;
    });
}

void ViewerNotices::imageReceived(const QString& callingAeTitle) {
    add([&](News& news) {
        if (!news.senders.contains(callingAeTitle)) news.senders << callingAeTitle;
    });
}

void ViewerNotices::databaseChanged() {
    add([](News& news) { news.refresh = true; });
}

template <class Change>
void ViewerNotices::add(Change change) {
    const std::lock_guard lock(m_queue->mutex);
    change(m_queue->news);
    m_queue->hasNews = true;
    m_queue->changed.notify_all();
}

void ViewerNotices::post(const std::shared_ptr<Queue>& queue) {
    std::unique_lock lock(queue->mutex);
    for (;;) {
        queue->changed.wait(lock, [&] { return queue->isEnding || queue->hasNews; });
        if (!queue->hasNews) return;
        // Waits a moment, so that news that follow at once are sent in the same message.
        queue->changed.wait_for(lock, gatheringTime, [&] { return queue->isEnding; });
        const News news = std::exchange(queue->news, {});
        queue->hasNews = false;
        lock.unlock();
        if (news.refresh) postToBrowsers({});
        if (news.images.size() == 1) postToBrowsers(news.images.first());
        if (news.images.size() > 1) postToBrowsers('[' + news.images.join(',') + ']');
        for (const QString& sender : news.senders)
            Mailbox::postToAll(Messages::risInterface,
                               MailMessage::withText(Messages::imageReceived, sender));
        lock.lock();
    }
}
