#include "registration/ViewerNotices.h"

#include "platform/Messages.h"

namespace {

/// With so many waiting nobody is there to take them: one refresh serves for all.
constexpr size_t queueLimit = 5000;

}  // namespace

ViewerNotices::ViewerNotices() : queue_(std::make_shared<Queue>()), thread_(post, queue_) {}

ViewerNotices::~ViewerNotices() {
    std::unique_lock lock(queue_->mutex);
    queue_->ending = true;
    queue_->changed.notify_all();
    const bool ended =
        queue_->changed.wait_for(lock, std::chrono::seconds(1), [this] { return queue_->ended; });
    lock.unlock();
    ended ? thread_.join() : thread_.detach();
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
        if (queue->notices.empty()) break;
        const Notice notice = std::move(queue->notices.front());
        queue->notices.pop_front();
        lock.unlock();
        Mailbox::postToAll(notice.mailboxClass, notice.message);
        lock.lock();
    }
    queue->ended = true;
    queue->changed.notify_all();
}
