#include "CoreInstallation.h"

#include <QDir>
#include <QFile>

CoreInstallation::CoreInstallation() {
    FreeAllSingletons();
    QDir().mkpath(Data(""));
    Write(Data("installation.ini"),
          "[Coding]\nMultiplier=40503\nAddend=30011\nAccountKey=21157\nArchiveKey=47903\nFileKey=35059\n");
    ListenToLog();
}

CoreInstallation::~CoreInstallation() {
    FreeAllSingletons();
}

void CoreInstallation::Restart() {
    FreeAllSingletons();
    ListenToLog();
}

void CoreInstallation::ListenToLog() {
    m_logged.clear();
    TLogger* const logger = TLogger::getInstance();
    logger->SetLogDestination(TLogger::ToCallback);
    logger->SetLogLimit(LOG_WARNING);
    logger->SetOnLogNotify([this](const TLogRecord& record) { m_logged += record.LogMessage; });
}

void CoreInstallation::Write(const QString& path, const QByteArray& content) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.write(content);
}

QByteArray CoreInstallation::Read(const QString& path) {
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path.toStdString();
    return file.readAll();
}
