#include "core/StopWatch.h"

#include <QTime>
#include <chrono>

using Clock = std::chrono::steady_clock;

TStopWatch::TStopWatch(bool startOnCreate)
    : m_fFrequency(Clock::period::den / Clock::period::num), m_fIsHighResolution(m_fFrequency > 1000) {
    if (startOnCreate) Start();
}

void TStopWatch::Start() {
    m_fStartCount = Clock::now().time_since_epoch().count();
    m_fIsRunning = true;
}

void TStopWatch::Stop() {
    m_fStopCount = Clock::now().time_since_epoch().count();
    m_fIsRunning = false;
}

qint64 TStopWatch::ElapsedMilliseconds() const {
    const qint64 ticks = ElapsedTicks();
    return ticks / m_fFrequency * 1000 + ticks % m_fFrequency * 1000 / m_fFrequency;
}

QString TStopWatch::Elapsed() const {
    constexpr qint64 day = 86'400'000;
    return QTime::fromMSecsSinceStartOfDay(int(std::max<qint64>(ElapsedMilliseconds(), 0) % day))
        .toString("mm:ss.zzz");
}
