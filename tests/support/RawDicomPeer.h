#pragma once

#include <QByteArray>
#include <QTcpSocket>

/// A DICOM peer that sends any bytes unchanged, as a hostile one would. Toolkits correct the data that they
/// send. Every wait has an end.
class RawDicomPeer {
public:
    explicit RawDicomPeer(int port);

    bool isConnected() const { return m_socket.state() == QTcpSocket::ConnectedState; }
    void send(const QByteArray& bytes);
    /// The next PDU with its header. Empty when the other side has closed the connection or sent nothing.
    QByteArray receivePdu(int timeoutMs = 60000);
    /// True when the other side closes the connection in this time.
    bool waitForClose(int timeoutMs);

    /// Asks for one presentation context (number 1). True when the association is accepted.
    bool associate(const QByteArray& sopClass, const QByteArray& transferSyntax = "1.2.840.10008.1.2",
                   const QByteArray& callingAETitle = "RAW");
    /// Sends an object as a C-STORE request. Result: the status of the response, -1 when none came.
    int store(const QByteArray& sopClass, const QByteArray& sopInstance, const QByteArray& dataset);

    static QByteArray associationRequest(const QByteArray& sopClass, const QByteArray& transferSyntax,
                                         const QByteArray& callingAETitle,
                                         const QByteArray& applicationContext = "1.2.840.10008.3.1.1.1");
    static QByteArray storeCommand(const QByteArray& sopClass, const QByteArray& sopInstance);
    /// One P-DATA PDU. `control` is a sum: 1 for a command, 2 for the last fragment.
    static QByteArray dataPdu(const QByteArray& bytes, char control);
    /// An element in implicit little endian.
    static QByteArray element(quint16 group, quint16 number, const QByteArray& value);

private:
    QTcpSocket m_socket;
};
