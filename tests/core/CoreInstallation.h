#pragma once

#include <gtest/gtest.h>

#include <QByteArray>
#include <QStringList>

#include "core/Logger.h"
#include "support/TestInstallation.h"

/// An installation as a program finds it at its start: with a data folder and the numbers that encode
/// passwords. No singleton has been made yet. Logged lines are kept.
class CoreInstallation : public ::testing::Test {
protected:
    CoreInstallation();
    ~CoreInstallation() override;

    /// Acts as if the program had ended and was started again.
    void Restart();
    QString Data(const QString& name) const { return m_installation.path("data/" + name); }
    QStringList& Logged() { return m_logged; }

    static void Write(const QString& path, const QByteArray& content);
    static QByteArray Read(const QString& path);

private:
    void ListenToLog();

    TestInstallation m_installation;
    QStringList m_logged;
};
