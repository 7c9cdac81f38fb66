#include "registration/ViewerNotices.h"

#include "platform/Messages.h"

namespace {

/// With so many waiting nobody is there to take them: one refresh serves for all.
constexpr size_t queueLimit = 5000;

}  // namespace

// Sockets need a thread that Qt has started.
ViewerNotices::ViewerNotices()
    : queue_(std::make_shared<Queue>()), thread_(QThread::create([queue = queue_] { post(queue); })) {
    thread_->start();
}

ViewerNotices::~ViewerNotices() {
    {
        const std::lock_guard lock(queue_->mutex);
        queue_->ending = true;
        queue_->changed.notify_all();
    }
    // One that still waits for a viewer ends with the process.
    if (!thread_->wait(1000)) (void)thread_.release();
}

void ViewerNotices::imageRegistered(const QString& study, const QString& series, const QString& sop) {
    // UIDs have been checked: nothing in them needs escaping.
    const QString text =
        QStringLiteral(R"({"study_iuid":"%1","series_iuid":"%2","sop_iuid":"%3"})").arg(study, series, sop);
    add({Messages::studyBrowser, MailMessage::withText(Messages::studyRegistered, text)});
}

void ViewerNotices::imageReceived(const QString& callingAeTitle) {
    add({Messages::risInterface, MailMessage::withText(Messages::imageReceived, callingAeTitle)});
}

void ViewerNotices::add(Notice notice) {
    const std::lock_guard lock(queue_->mutex);
    if (queue_->notices.size() >= queueLimit) {
        queue_->notices.clear();
        queue_->notices.push_back(
            {Messages::studyBrowser, MailMessage::withText(Messages::studyRegistered, {})});
    }
    queue_->notices.push_back(std::move(notice));
    queue_->changed.notify_all();
}

void ViewerNotices::post(const std::shared_ptr<Queue>& queue) {
    std::unique_lock lock(queue->mutex);
    for (;;) {
        queue->changed.wait(lock, [&] { return queue->ending || !queue->notices.empty(); });
        if (queue->notices.empty()) return;
        const Notice notice = std::move(queue->notices.front());
        queue->notices.pop_front();
        lock.unlock();
        Mailbox::postToAll(notice.mailboxClass, notice.message);
        lock.lock();
    }
}
