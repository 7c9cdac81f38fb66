/*
 * Converts a status message to and from its fixed layout of 520 bytes: command at 0, status at 4,
 * text from 8, with little-endian numbers on any machine.
 */
#include "serveradmin/model/DcmPipeMessage.h"

#include <QtEndian>
#include <cstring>

void DcmPipeMessage::SetText(const std::string& value) {
    // Copies at most 511 bytes, leaving room for the final zero; a longer text is cut.
    text[value.copy(text, sizeof(text) - 1)] = '\0';
}

std::string DcmPipeMessage::GetText() const {
    return std::string(text, strnlen(text, sizeof(text)));
}

QByteArray DcmPipeMessage::toBytes() const {
    QByteArray bytes(wireSize, '\0');
    qToLittleEndian(command, bytes.data());
    qToLittleEndian(status, bytes.data() + 4);
    memcpy(bytes.data() + 8, text, sizeof(text));
    return bytes;
}

DcmPipeMessage DcmPipeMessage::fromBytes(const QByteArray& bytes) {
    const QByteArray whole = bytes.leftJustified(wireSize, '\0', true);
    DcmPipeMessage message;
    message.command = qFromLittleEndian<uint32_t>(whole.constData());
    message.status = qFromLittleEndian<uint32_t>(whole.constData() + 4);
    memcpy(message.text, whole.constData() + 8, sizeof(message.text));
    return message;
}
