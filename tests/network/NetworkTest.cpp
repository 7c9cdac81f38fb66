/*
 * Gives each test fresh singletons and a logger that writes into a list in memory, which tests
 * search for expected text. The callback and the search take the same lock, so a record from
 * another thread cannot change the list while it is being filtered.
 */
#include "NetworkTest.h"

#include <QCoreApplication>
#include <QDirIterator>
#include <QThread>

void PrintTo(const QString& text, std::ostream* out) {
    *out << '"' << text.toStdString() << '"';
}

NetworkTest::NetworkTest() {
    FreeAllSingletons();
    TLogger* const logger = TLogger::getInstance();
    logger->SetLogDestination(TLogger::ToCallback);
    logger->SetLogLimit(LOG_DEBUG);
    logger->SetOnLogNotify([this](const TLogRecord& record) {
        const std::lock_guard guard(m_lock);
        m_log << LogLevelToString(record.Level) + " " + record.LogMessage;
    });
}

NetworkTest::~NetworkTest() {
    // Runs before the members are destroyed, so the list and the lock still exist while the
    // singletons go.
    FreeAllSingletons();
}

QStringList NetworkTest::Logged(const QString& text) {
    const std::lock_guard guard(m_lock);
    return m_log.filter(text);
}

bool NetworkTest::WaitFor(const std::function<bool()>& condition) {
    QElapsedTimer timer;
    timer.start();
    while (!condition()) {
        if (timer.elapsed() > 60000) return false;
        QCoreApplication::processEvents();
        QThread::msleep(2);
    }
    return true;
}

qsizetype NetworkTest::FileCount(const QString& folder) {
    qsizetype count = 0;
    for (QDirIterator entry(folder, QDir::Files, QDirIterator::Subdirectories); entry.hasNext(); entry.next())
        ++count;
    return count;
}
