#pragma once

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QStringList>
#include <functional>
#include <mutex>

#include "network/DCMNetClass.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

void PrintTo(const QString& text, std::ostream* out);

/// An installation for each test, which keeps the program's log.
class NetworkTest : public ::testing::Test {
protected:
    NetworkTest();
    ~NetworkTest() override;

    /// Makes `client` a client of the node at `port` on this machine.
    template <class Client>
    static void SetNode(Client& client, int port, const QString& title = "ARCHIVE") {
        client.IP = "127.0.0.1";
        client.Port = QString::number(port);
        client.ServerAlias = "Night archive";
        client.SetRemoteAET(title);
        client.SetLocalAET("TESTER");
    }

    /// The lines so far that contain the text.
    QStringList Logged(const QString& text);
    /// Handles events until the condition holds; false after a minute.
    static bool WaitFor(const std::function<bool()>& condition);
    static qsizetype FileCount(const QString& folder);

    QString Path(const QString& name) const { return m_installation.path(name); }

private:
    TestInstallation m_installation;
    std::mutex m_lock;
    QStringList m_log;
};
