#pragma once

#include <QThread>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "serveradmin/model/DcmPipeMessage.h"

/// Serves a named pipe of status messages in a thread of its own: any number of clients at once, each with
/// one request and one reply.
class DcmNamedPipeServer {
public:
    DcmNamedPipeServer() = default;
    /// Call Stop before the object is deleted.
    virtual ~DcmNamedPipeServer();
    DcmNamedPipeServer(const DcmNamedPipeServer&) = delete;
    DcmNamedPipeServer& operator=(const DcmNamedPipeServer&) = delete;

    /// False when another living program serves this pipe.
    bool Start(const std::string& name);
    /// False when the thread did not end within this time. A negative time waits without limit.
    bool Stop(int milliseconds);

    /// Answers a request. Called in the pipe's thread.
    virtual bool HandleRequest(const DcmPipeMessage& request, DcmPipeMessage& reply) = 0;

private:
    std::unique_ptr<QThread> m_thread;
};

/// Answers whether the storage server runs and in which mode, and accepts the request to stop it.
class DcmStatusServer : public DcmNamedPipeServer {
public:
    /// Asks the server to stop and waits up to this number of milliseconds for it.
    using StopHandler = bool (*)(uint32_t);

    /// Why the server cannot take objects now; empty when it can.
    using ProblemSource = std::function<std::string()>;

    DcmStatusServer(StopHandler stopHandler, bool applicationMode, ProblemSource problem = {})
        : m_stopHandler(stopHandler), m_applicationMode(applicationMode), m_problem(std::move(problem)) {}

    bool HandleRequest(const DcmPipeMessage& request, DcmPipeMessage& reply) override;

private:
    DcmPipeStatus stop() const;

    const StopHandler m_stopHandler;
    const bool m_applicationMode;
    const ProblemSource m_problem;
};
