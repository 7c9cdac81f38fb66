#pragma once

#include <QtGlobal>

/// What a service reports about itself.
struct ServiceStatus {
    enum State { Stopped = 1, StartPending = 2, StopPending = 3, Running = 4 };

    State state = Stopped;
    quint32 checkPoint = 0;  ///< grows while a pending state makes progress
    quint32 waitHint = 0;    ///< longest time in milliseconds until the next report
};
