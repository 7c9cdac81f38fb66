#include "core/StopWatch.h"

#include <QTime>
#include <chrono>

using Clock = std::chrono::steady_clock;

TStopWatch::TStopWatch(bool startOnCreate)
    : fFrequency(Clock::period::den / Clock::period::num), fIsHighResolution(fFrequency > 1000) {
    if (startOnCreate) Start();
}

void TStopWatch::Start() {
    fStartCount = Clock::now().time_since_epoch().count();
    fIsRunning = true;
}

void TStopWatch::Stop() {
    fStopCount = Clock::now().time_since_epoch().count();
    fIsRunning = false;
}

qint64 TStopWatch::ElapsedMilliseconds() const {
    const qint64 ticks = ElapsedTicks();
    return ticks / fFrequency * 1000 + ticks % fFrequency * 1000 / fFrequency;
}

QString TStopWatch::Elapsed() const {
    constexpr qint64 day = 86'400'000;
    return QTime::fromMSecsSinceStartOfDay(int(std::max<qint64>(ElapsedMilliseconds(), 0) % day))
        .toString("mm:ss.zzz");
}
