#pragma once

#include <QString>

/// Measures the time between Start and Stop. The elapsed values mean something only after both.
class TStopWatch {
public:
    explicit TStopWatch(bool startOnCreate = false);

    void Start();
    void Stop();

    bool IsRunning() const { return m_fIsRunning; }
    bool IsHighResolution() const { return m_fIsHighResolution; }
    qint64 ElapsedTicks() const { return m_fStopCount - m_fStartCount; }
    qint64 ElapsedMilliseconds() const;
    /// Minutes, seconds and milliseconds, "01:15.500"; whole hours are left out.
    QString Elapsed() const;

private:
    qint64 m_fFrequency;
    bool m_fIsRunning = false;
    bool m_fIsHighResolution;
    qint64 m_fStartCount = 0;
    qint64 m_fStopCount = 0;
};
