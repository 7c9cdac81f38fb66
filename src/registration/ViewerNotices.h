#pragma once

#include <QString>
#include <QThread>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "platform/Mailbox.h"

/// Tells the running viewers what was registered. Messages wait in a queue and are posted by a thread of
/// their own, so that reception never waits for a viewer. They can be lost: viewers also look at the database
/// itself.
class ViewerNotices {
public:
    ViewerNotices();
    /// Gives the thread one second to post what is left.
    ~ViewerNotices();

    void imageRegistered(const QString& study, const QString& series, const QString& sop);
    void imageReceived(const QString& callingAeTitle);

private:
    struct Notice {
        const char* mailboxClass;
        MailMessage message;
    };
    struct Queue {
        std::mutex mutex;
        std::condition_variable changed;
        std::deque<Notice> notices;
        bool ending = false;
    };

    void add(Notice notice);
    static void post(const std::shared_ptr<Queue>& queue);

    std::shared_ptr<Queue> m_queue;  ///< shared with the thread, which may outlast this object
    std::unique_ptr<QThread> m_thread;
};
