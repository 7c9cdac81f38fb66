/*
 * Answers status requests on a named pipe from a thread that Start creates and Stop ends. The
 * pipe's server object lives in that thread, whose event loop delivers the messages. Each one
 * passes through the virtual HandleRequest, then the reply is written and the client closed.
 */
#include "ServerLib/DcmStatusServer.h"

#include <QEventLoop>
#include <future>

#include "platform/MessagePipe.h"

DcmNamedPipeServer::~DcmNamedPipeServer() = default;

bool DcmNamedPipeServer::Start(const std::string& name) {
    std::promise<bool> answer;
    std::future<bool> listening = answer.get_future();
    // The promise brings the result of listen() back to Start, which blocks until it is known.
    // When it is false, the thread ends without entering an event loop.
    m_thread.reset(QThread::create([this, name, answer = std::move(answer)]() mutable {
        MessagePipeServer server(QString::fromStdString(name), DcmPipeMessage::wireSize);
        QObject::connect(&server, &MessagePipeServer::received, &server,
                         [this](MessagePipe* client, const QByteArray& message) {
                             DcmPipeMessage reply;
                             HandleRequest(DcmPipeMessage::fromBytes(message), reply);
                             client->write(reply.toBytes(), 1000);
                             client->close();
                         });
        const bool usable = server.listen();
        answer.set_value(usable);
        if (usable) QEventLoop().exec();
    }));
    m_thread->start();
    return listening.get();
}

bool DcmNamedPipeServer::Stop(int milliseconds) {
    if (!m_thread) return true;
    m_thread->quit();
    return m_thread->wait(milliseconds < 0 ? QDeadlineTimer(QDeadlineTimer::Forever)
                                           : QDeadlineTimer(milliseconds));
}

bool DcmStatusServer::HandleRequest(const DcmPipeMessage& request, DcmPipeMessage& reply) {
    switch (request.command) {
        case PipeIsRunning:
            if (m_problem) reply.SetText(m_problem());
            // An empty text means ready; a problem's text travels with the reply as the reason.
            reply.status = reply.text[0] == '\0' ? PipeServerRunning : PipeServerNotReady;
            break;
        case PipeMode:
            reply.status = m_applicationMode ? PipeApplicationMode : PipeServiceMode;
            break;
        case PipeStop:
            reply.status = stop();
            break;
        default:
            reply.status = PipeUnknownCommand;
    }
    return true;
}

DcmPipeStatus DcmStatusServer::stop() const {
    if (!m_applicationMode) return PipeServiceRefusesStop;
    if (!m_stopHandler) return PipeCannotStop;
    // With 0 the handler does not wait for the stop, so this thread can still send the reply.
    m_stopHandler(0);
    return PipeStopRequested;
}
