#pragma once

#include <QProcess>

#include "platform/Folders.h"

/// Another program of the suite that holds a mailbox, lock or pipe until it is killed.
class PeerProcess {
public:
    PeerProcess(const QString& kind, const QString& name) {
        m_process.start(Folders::program() + "platform_peer", {kind, name});
        m_process.waitForReadyRead(60000);
        m_ready = m_process.readLine().startsWith("ready");
    }
    ~PeerProcess() { kill(); }

    bool isReady() const { return m_ready; }
    void kill() {
        m_process.kill();
        m_process.waitForFinished();
    }

private:
    QProcess m_process;
    bool m_ready = false;
};
