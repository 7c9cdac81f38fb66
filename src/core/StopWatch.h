#pragma once

#include <QString>

/// Measures the time between Start and Stop. The elapsed values mean something only after both.
class TStopWatch {
public:
    explicit TStopWatch(bool startOnCreate = false);

    void Start();
    void Stop();

    bool IsRunning() const { return fIsRunning; }
    bool IsHighResolution() const { return fIsHighResolution; }
    qint64 ElapsedTicks() const { return fStopCount - fStartCount; }
    qint64 ElapsedMilliseconds() const;
    /// Minutes, seconds and milliseconds, "01:15.500"; whole hours are left out.
    QString Elapsed() const;

private:
    qint64 fFrequency;
    bool fIsRunning = false;
    bool fIsHighResolution;
    qint64 fStartCount = 0;
    qint64 fStopCount = 0;
};
