/*
 * Exchanges one message of fixed size with the storage server over a local pipe and turns the
 * outcome into a single number. AskServer builds the request, and the functions below it compare
 * the number it returns. Each request opens its own connection, so nothing is kept between calls.
 */
#include "serveradmin/model/StatusPipeClient.h"

#include "platform/MessagePipe.h"
#include "platform/Messages.h"

static_assert(DcmPipeMessage::wireSize == Messages::statusPipeSize);

namespace {

DcmPipeResult failure(std::string& errorText, const char* text, DcmPipeResult result) {
    errorText = text;
    return result;
}

}  // namespace

DcmPipeResult SendPipeRequest(std::string& errorText, const std::string& pipeName,
                              const DcmPipeMessage& request, DcmPipeMessage& reply) {
    if (pipeName.empty()) return failure(errorText, "Illegal parameter", PipeIllegalParameter);

    // Connecting, writing and reading each get this limit, so a request can take longer than it in
    // all.
    const int limit = request.command == PipeStop ? 5000 : 1000;
    QString reason;
    const std::unique_ptr<MessagePipe> pipe =
        MessagePipe::connectTo(QString::fromStdString(pipeName), limit, DcmPipeMessage::wireSize, &reason);
    if (!pipe) {
        errorText = "Could not open pipe (" + reason.toStdString() + ")";
        return PipeCannotOpen;
    }
    if (!pipe->write(request.toBytes(), limit))
        return failure(errorText, "WriteFile to pipe failed", PipeCannotWrite);
    const std::optional<QByteArray> answer = pipe->read(limit);
    if (!answer) return failure(errorText, "ReadFile from pipe failed", PipeCannotRead);
    // The size is checked before decoding, and `reply` keeps its former content on every failure.
    if (answer->size() != DcmPipeMessage::wireSize)
        return failure(errorText, "ReadFile from pipe failed (wrong size)", PipeCannotRead);
    reply = DcmPipeMessage::fromBytes(*answer);
    return PipeOk;
}

uint32_t AskServer(DcmPipeCommand command, std::string* errorText) {
    std::string error;
    DcmPipeMessage request, reply;
    request.command = command;
    const DcmPipeResult result = SendPipeRequest(error, Messages::statusPipe, request, reply);
    // A successful reply's text is handed over as well, so judge by the returned number, not by an
    // empty text.
    if (errorText) *errorText = result == PipeOk ? reply.GetText() : error;
    return result == PipeOk ? reply.status : uint32_t(result);
}

bool IsServerRunning() {
    return AskServer(PipeIsRunning) == PipeServerRunning;
}

bool IsServerThere() {
    const uint32_t status = AskServer(PipeIsRunning);
    return status == PipeServerRunning || status == PipeServerNotReady;
}

// Both failures and other statuses leave `mode` as it was.
bool GetServerMode(int& mode) {
    const uint32_t status = AskServer(PipeMode);
    if (status != PipeApplicationMode && status != PipeServiceMode) return false;
    mode = status == PipeServiceMode ? 1 : 0;
    return true;
}
