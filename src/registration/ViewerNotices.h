#pragma once

#include <QString>
#include <QStringList>
#include <QThread>
#include <condition_variable>
#include <memory>
#include <mutex>

/// Tells the running viewers what was registered. A thread of its own posts the news of a tenth of a second
/// in one message, so that reception never waits for a viewer. Messages can be lost: viewers also look at the
/// database itself.
class ViewerNotices {
public:
    ViewerNotices();
    /// Gives the thread one second to post what is left.
    ~ViewerNotices();

    void imageRegistered(const QString& study, const QString& series, const QString& sop);
    void imageReceived(const QString& callingAeTitle);
    /// Tells the viewers of a change that is more than a single image.
    void databaseChanged();

private:
    struct News {
        QStringList images;   ///< as JSON
        QStringList senders;  ///< AE titles
        bool refresh = false;
    };
    struct Queue {
        std::mutex mutex;
        std::condition_variable changed;
        News news;
        bool hasNews = false, isEnding = false;
    };

    template <class Change>
    void add(Change change);
    static void post(const std::shared_ptr<Queue>& queue);

    std::shared_ptr<Queue> m_queue;  ///< shared with the thread, which may outlast this object
    std::unique_ptr<QThread> m_thread;
};
