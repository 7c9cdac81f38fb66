#pragma once

#include <QThread>

#include "core/Logger.h"

/// Gives a class its logger: GetLogger()->Log(...).
class TLoggableObject {
public:
    virtual ~TLoggableObject() = default;
    TLogger* GetLogger() const { return TLogger::getInstance(); }
};

/// Gives a thread its logger.
class TLoggableThread : public QThread {
public:
    using QThread::QThread;
    TLogger* GetLogger() const { return TLogger::getInstance(); }
};
