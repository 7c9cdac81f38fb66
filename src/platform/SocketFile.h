#pragma once

#include <QLocalServer>
#include <QString>

/// The file of a local socket. The system takes no paths above some hundred characters; longer ones are
/// reached through an open descriptor of their folder, for which this object has to live as long as the
/// socket.
class SocketFile {
public:
    explicit SocketFile(const QString& path);
    ~SocketFile();
    SocketFile(const SocketFile&) = delete;
    SocketFile& operator=(const SocketFile&) = delete;

    /// The name to listen on or to connect to.
    QString name() const;
    /// The path of the socket's file.
    const QString& path() const { return m_path; }

    /// Makes `server` listen here. A file that a crashed program left is replaced, a living server never.
    bool listen(QLocalServer& server, QString* error);
    /// Whether a living program listens here. The file that a dead one has left is removed.
    bool isServed();

private:
    bool answers() const;

    QString m_path;
    int m_folder = -1;
};
