#pragma once

#include <QList>
#include <QStringList>
#include <atomic>
#include <memory>
#include <thread>

#include "support/FreePort.h"

/// An archive or worklist whose answers a test sets. DCMTK's programs cannot give slow answers, thousands of
/// them, or keys that they do not know. It serves one association after the other while the object lives.
///
///     AnsweringPeer peer;
///     peer.setAnswers({{"PatientID=12", "ModalitiesInStudy=CT\\SR"}});
class AnsweringPeer {
public:
    AnsweringPeer();
    ~AnsweringPeer();

    int port() const { return m_port; }

    /// Sets the answers to each query. Values are written as "ScheduledProcedureStepSequence[0].Modality=CT".
    void setAnswers(const QList<QStringList>& answers);
    /// Sets the status that ends a query.
    void setFindStatus(int status) { m_findStatus = status; }
    /// Sets how many images each retrieve reports as moved, one after the other. None is really sent.
    void setMovedImages(int count) { m_movedImages = count; }
    /// Sets how many images have failed, as the last answer of a retrieve says.
    void setFailedImages(int count) { m_failedImages = count; }
    /// Sets the status that ends a retrieve.
    void setMoveStatus(int status) { m_moveStatus = status; }
    /// Sets the wait before each answer. A shorter time also shortens a wait that has begun.
    void setPause(int milliseconds) { m_pause = milliseconds; }

    /// A value of the last query or retrieve, also from its sequences. "(absent)" when the element is
    /// missing.
    QString asked(int group, int element) const;
    QString moveDestination() const;
    QString caller() const;  ///< AE title of the last caller
    int requests() const { return m_requests; }

private:
    class Server;

    FreePort m_port;
    std::atomic<int> m_findStatus = 0, m_movedImages = 0, m_failedImages = 0, m_moveStatus = 0, m_pause = 0,
                     m_requests = 0;
    std::unique_ptr<Server> m_server;
    std::thread m_thread;
};
