#include "registration/ViewerNotices.h"

#include "platform/Messages.h"

namespace {

// With so many waiting nobody is there to take them: one refresh serves for all.
constexpr size_t queueLimit = 5000;

}  // namespace

// Sockets need a thread that Qt has started.
ViewerNotices::ViewerNotices()
    : m_queue(std::make_shared<Queue>()), m_thread(QThread::create([queue = m_queue] { post(queue); })) {
    m_thread->start();
}

ViewerNotices::~ViewerNotices() {
    {
        const std::lock_guard lock(m_queue->mutex);
        m_queue->ending = true;
        m_queue->changed.notify_all();
    }
    // One that still waits for a viewer ends with the process.
    if (!m_thread->wait(1000)) (void)m_thread.release();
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
    const std::lock_guard lock(m_queue->mutex);
    if (m_queue->notices.size() >= queueLimit) {
        m_queue->notices.clear();
        m_queue->notices.push_back(
            {Messages::studyBrowser, MailMessage::withText(Messages::studyRegistered, {})});
    }
    m_queue->notices.push_back(std::move(notice));
    m_queue->changed.notify_all();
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
