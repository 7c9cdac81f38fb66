#pragma once

#include <QString>
#include <QTemporaryDir>

/// An installation of its own for one test: a new folder that TESSARO_ROOT names while this object lives.
/// Programs started by the test inherit it. The folder is removed at the end.
class TestInstallation {
public:
    TestInstallation();
    ~TestInstallation();
    TestInstallation(const TestInstallation&) = delete;
    TestInstallation& operator=(const TestInstallation&) = delete;

    /// The absolute path of `name` below the installation's folder; without a name the folder itself.
    QString path(const QString& name = QString()) const;

private:
    QTemporaryDir m_folder;
    QByteArray m_before;
};
