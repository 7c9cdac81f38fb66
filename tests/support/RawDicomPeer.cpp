/*
 * Speaks the DICOM network protocol byte by byte over a plain socket, without a toolkit that would
 * correct the data. Small helpers build the nested parts, with big endian lengths in the PDUs and
 * little endian numbers in the command. A caller connects with the constructor, calls associate()
 * and then store(), or passes bytes of its own to send(). The calls block, and receivePdu()
 * returns one whole PDU or nothing.
 */
#include "support/RawDicomPeer.h"

#include <QElapsedTimer>
#include <QHostAddress>
#include <QtEndian>

namespace {

// The type, a reserved byte and a length of four bytes, which does not count these six.
constexpr int headerSize = 6;

template <class Number>
QByteArray big(Number value) {
    QByteArray bytes(sizeof(Number), '\0');
    qToBigEndian(value, bytes.data());
    return bytes;
}

template <class Number>
QByteArray little(Number value) {
    QByteArray bytes(sizeof(Number), '\0');
    qToLittleEndian(value, bytes.data());
    return bytes;
}

// The length has 16 bits, so the content must stay below 65536 bytes. A UID of 17 characters in
// item 0x30 begins with 30 00 00 11.
QByteArray item(char type, const QByteArray& content) {
    return QByteArray(1, type) + '\0' + big(quint16(content.size())) + content;
}

QByteArray pdu(char type, const QByteArray& content) {
    return QByteArray(1, type) + '\0' + big(quint32(content.size())) + content;
}

QByteArray even(QByteArray value) {
    return value.size() % 2 ? value + '\0' : value;
}

}  // namespace

// A failed connection does not throw; isConnected() tells.
RawDicomPeer::RawDicomPeer(int port) {
    m_socket.connectToHost(QHostAddress(QHostAddress::LocalHost), quint16(port));
    m_socket.waitForConnected(60000);
}

void RawDicomPeer::send(const QByteArray& bytes) {
    m_socket.write(bytes);
    while (m_socket.bytesToWrite() > 0 && m_socket.waitForBytesWritten(60000)) {
    }
}

QByteArray RawDicomPeer::receivePdu(int timeoutMs) {
    const auto waitFor = [&](qint64 size) {
        // The time starts anew with each arrival of data. The size is compared once more after a
        // failed wait, as the last bytes may have come together with the close.
        while (m_socket.bytesAvailable() < size)
            if (!m_socket.waitForReadyRead(timeoutMs)) return m_socket.bytesAvailable() >= size;
        return true;
    };
    if (!waitFor(headerSize)) return {};
    // Only peeks, so that the read below returns header and content together.
    const QByteArray header = m_socket.peek(headerSize);
    const qint64 size = headerSize + qint64(qFromBigEndian<quint32>(header.constData() + 2));
    return waitFor(size) ? m_socket.read(size) : QByteArray();
}

bool RawDicomPeer::waitForClose(int timeoutMs) {
    QElapsedTimer timer;
    timer.start();
    while (isConnected() && timer.elapsed() < timeoutMs) {
        // Waiting also lets the socket notice the close. What arrives meanwhile is thrown away.
        m_socket.waitForReadyRead(100);
        m_socket.readAll();
    }
    return !isConnected();
}

QByteArray RawDicomPeer::associationRequest(const QByteArray& sopClass, const QByteArray& transferSyntax,
                                            const QByteArray& callingAETitle,
                                            const QByteArray& applicationContext) {
    // The explicit size keeps the zero bytes, at which a C string would end.
    const QByteArray context =
        QByteArray("\x01\0\0\0", 4) + item(0x30, sopClass) + item(0x40, transferSyntax);
    const QByteArray user = item(0x51, big(quint32(16384))) + item(0x52, "1.2.3.4");
    return pdu(1, big(quint16(1)) + big(quint16(0)) + QByteArray("SERVER").leftJustified(16) +
                      callingAETitle.leftJustified(16) + QByteArray(32, '\0') +
                      item(0x10, applicationContext) + item(0x20, context) + item(0x50, user));
}

// The length counts the padding: "1.2.3" is written with length 6.
QByteArray RawDicomPeer::element(quint16 group, quint16 number, const QByteArray& value) {
    return little(group) + little(number) + little(quint32(even(value).size())) + even(value);
}

QByteArray RawDicomPeer::storeCommand(const QByteArray& sopClass, const QByteArray& sopInstance) {
    const QByteArray elements = element(0, 0x0002, sopClass) + element(0, 0x0100, little(quint16(1))) +
                                element(0, 0x0110, little(quint16(1))) +
                                element(0, 0x0700, little(quint16(0))) +
                                element(0, 0x0800, little(quint16(1))) + element(0, 0x1000, sopInstance);
    // The group length counts only the bytes after itself, so the other elements are built first.
    return element(0, 0, little(quint32(elements.size()))) + elements;
}

QByteArray RawDicomPeer::dataPdu(const QByteArray& bytes, char control) {
    // The inner length includes the context number and the control byte, hence the 2.
    return pdu(4, big(quint32(bytes.size() + 2)) + '\x01' + control + bytes);
}

bool RawDicomPeer::associate(const QByteArray& sopClass, const QByteArray& transferSyntax,
                             const QByteArray& callingAETitle) {
    send(associationRequest(sopClass, transferSyntax, callingAETitle));
    return receivePdu().startsWith('\x02');
}

int RawDicomPeer::store(const QByteArray& sopClass, const QByteArray& sopInstance,
                        const QByteArray& dataset) {
    send(dataPdu(storeCommand(sopClass, sopInstance), 3));
    constexpr qsizetype fragment = 16000;
    // A dataset of 40000 bytes goes out as 16000, 16000 and 8000, with control 0, 0 and 2.
    for (qsizetype begin = 0; begin < dataset.size(); begin += fragment)
        send(dataPdu(dataset.mid(begin, fragment), begin + fragment >= dataset.size() ? 2 : 0));
    const QByteArray response = receivePdu();
    // Looks for the status element (0000,0900) with length 2; its value follows these eight bytes.
    const qsizetype status = response.indexOf(QByteArray("\0\0\0\x09\x02\0\0\0", 8));
    return status < 0 ? -1 : qFromLittleEndian<quint16>(response.constData() + status + 8);
}
