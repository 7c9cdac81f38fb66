#pragma once

#include <QObject>
#include <functional>

#include "network/BackgroundRequest.h"
#include "network/DcmNetThreadHandler.h"
#include "platform/InstanceLock.h"

/// Sends studies of the image box to this computer's storage server again, as a device would, so that the
/// server stores them by its present rules. Sends one at a time; files that the server does not take return
/// to their places.
class StudyResending : public QObject {
    Q_OBJECT
public:
    explicit StudyResending(QObject* parent = nullptr);

    /// Call before Send. `ready` is false when another program is sending studies again, or when the server
    /// does not answer; `reason` then says so to the user.
    void Prepare(const std::function<void(bool ready, const QString& reason)>& then);
    /// `then` is called in any case, when all files of the study are back in the image box. A study in use is
    /// not sent.
    void Send(const QString& studyUid, const std::function<void()>& then);
    /// Stops sending the present study.
    void Cancel();

private:
    TDcmNetThreadHandler::Job MakeJob(const QString& folder) const;
    void Settle(const QString& studyUid, const std::function<void()>& then);

    InstanceLock m_lock;
    BackgroundRequest m_echo;
    TDcmNetThreadHandler::Job m_job;
};
