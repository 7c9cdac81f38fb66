#include "network/BackgroundRequest.h"

#include <QCoreApplication>
#include <QThreadPool>

namespace {

// The threads of all requests. A request can wait for minutes, and in the common pool it would keep pictures
// from being decoded.
QThreadPool& workers() {
    static QThreadPool pool;
    pool.setMaxThreadCount(32);
    return pool;
}

}  // namespace

BackgroundRequest::~BackgroundRequest() {
    Cancel();
    *m_self = nullptr;
}

void BackgroundRequest::Start(const Client& client, const Step& work, const Step& done) {
    Cancel();
    m_client = client;
    const auto answer = [self = m_self, number = m_number, client, done] {
        if (!*self || (*self)->m_number != number) return;
        (*self)->m_client.reset();
        done(*client);
    };
    workers().start([client, work, answer] {
        try {
            work(*client);
        } catch (const std::exception& error) {
            client->GetLogger()->LogException("BackgroundRequest", error);
        }
        QMetaObject::invokeMethod(qApp, answer, Qt::QueuedConnection);
    });
}

void BackgroundRequest::Cancel() {
    ++m_number;
    if (m_client) m_client->Cancel();
    m_client.reset();
}

bool BackgroundRequest::WaitForAll(std::chrono::milliseconds limit) {
    return workers().waitForDone(int(limit.count()));
}
