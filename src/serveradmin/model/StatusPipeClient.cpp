#include "serveradmin/model/StatusPipeClient.h"

#include <QByteArray>
#include <QtEndian>
#include <cstring>

#include "platform/MessagePipe.h"
#include "platform/Messages.h"

namespace {

QByteArray wireForm(const DcmPipeMessage& message) {
    QByteArray bytes(sizeof(DcmPipeMessage), '\0');
    qToLittleEndian(message.command, bytes.data());
    qToLittleEndian(message.status, bytes.data() + 4);
    memcpy(bytes.data() + 8, message.text, sizeof(message.text));
    return bytes;
}

DcmPipeMessage fromWireForm(const QByteArray& bytes) {
    DcmPipeMessage message;
    message.command = qFromLittleEndian<uint32_t>(bytes.constData());
    message.status = qFromLittleEndian<uint32_t>(bytes.constData() + 4);
    memcpy(message.text, bytes.constData() + 8, sizeof(message.text));
    return message;
}

DcmPipeResult failure(std::string& errorText, const char* text, DcmPipeResult result) {
    errorText = text;
    return result;
}

// The status that the storage server gives to a command, or nothing that is a status.
uint32_t askServer(DcmPipeCommand command) {
    std::string error;
    DcmPipeMessage request, reply;
    request.command = command;
    const DcmPipeResult result = SendPipeRequest(error, Messages::statusPipe, request, reply);
    return result == PipeOk ? reply.status : uint32_t(result);
}

}  // namespace

DcmPipeResult SendPipeRequest(std::string& errorText, const std::string& pipeName,
                              const DcmPipeMessage& request, DcmPipeMessage& reply) {
    if (pipeName.empty()) return failure(errorText, "Illegal parameter", PipeIllegalParameter);

    const int limit = request.command == PipeStop ? 5000 : 1000;
    QString reason;
    const std::unique_ptr<MessagePipe> pipe =
        MessagePipe::connectTo(QString::fromStdString(pipeName), limit, sizeof(DcmPipeMessage), &reason);
    if (!pipe) {
        errorText = "Could not open pipe (" + reason.toStdString() + ")";
        return PipeCannotOpen;
    }
    if (!pipe->write(wireForm(request), limit))
        return failure(errorText, "WriteFile to pipe failed", PipeCannotWrite);
    const std::optional<QByteArray> answer = pipe->read(limit);
    if (!answer) return failure(errorText, "ReadFile from pipe failed", PipeCannotRead);
    if (answer->size() != sizeof(DcmPipeMessage))
        return failure(errorText, "ReadFile from pipe failed (wrong size)", PipeCannotRead);
    reply = fromWireForm(*answer);
    return PipeOk;
}

bool IsServerRunning() {
    return askServer(PipeIsRunning) == PipeServerRunning;
}

bool GetServerMode(int& mode) {
    if (!IsServerRunning()) return false;
    const uint32_t status = askServer(PipeMode);
    if (status != PipeApplicationMode && status != PipeServiceMode) return false;
    mode = status == PipeServiceMode ? 1 : 0;
    return true;
}
