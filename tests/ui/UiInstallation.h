#pragma once

#include <gtest/gtest.h>

#include <QPoint>
#include <QWidget>

#include "core/Config.h"
#include "support/TestInstallation.h"

/// Settings, style and language of a new installation for each test.
class UiInstallation : public testing::Test {
protected:
    UiInstallation();
    ~UiInstallation() override;

    TNyInfo* Info() const { return TConfig::GetInstance()->GetInfo(); }
    QString Path(const QString& name) const { return m_installation.path(name); }
    /// Writes a text file into the installation and returns its path.
    QString Write(const QString& name, const QString& text) const;

private:
    TestInstallation m_installation;
};

/// Runs queued calls, layouts, and timers of up to `milliseconds`.
void Settle(int milliseconds = 0);
