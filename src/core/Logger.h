#pragma once

#include <QString>
#include <atomic>
#include <exception>
#include <functional>
#include <mutex>

#include "core/Singleton.h"
#include "core/StopWatch.h"

/// From severe to chatty: a limit lets through its own level and all before it.
enum TLogLevel : quint8 { LOG_ERROR, LOG_WARNING, LOG_BASIC, LOG_DICOM, LOG_DEBUG };

struct TLogRecord {
    QString Time;  ///< "14:05:09.250"
    TLogLevel Level;
    QString LogMessage;  ///< source and text
};

using TLogNotifyEvent = std::function<void(const TLogRecord&)>;

/// The logger of the whole program. A line goes to up to three places: the callback of the log window, the
/// log file and standard error. Any thread may log; the callback runs in the thread that logs, outside every
/// lock.
///
/// The environment can set the level (TESSARODEBUGLEVEL = ERROR, WARNING, BASIC or DEBUG; it replaces the
/// limit altogether) and keep the file on (TESSAROWRITELOG = ON).
class TLogger : public TSingleton {
public:
    enum Destination { ToCallback = 1, ToFile = 2, ToDebugger = 4 };

    static TLogger* getInstance() { return TSingleton::Of<TLogger>(); }

    void Log(TLogLevel level, const QString& source, const QString& message);
    void Log(TLogLevel level, const QString& message) { Log(level, QString(), message); }
    void Log(const QString& message) { Log(LOG_DEBUG, QString(), message); }
    void LogError(const QString& message, const QString& source = QString()) {
        Log(LOG_ERROR, source, message);
    }
    /// Logs "Class: message (text)" at LOG_ERROR.
    void LogException(const QString& methodName, const std::exception* e,
                      const QString& errorText = QString());
    void LogException(const QString& methodName, const std::exception& e,
                      const QString& errorText = QString()) {
        LogException(methodName, &e, errorText);
    }
    /// Whether a line of this level would go anywhere: ask before building a costly text.
    bool Accepts(TLogLevel level) const;

    /// Sets the log file, whose folder must exist. It is opened anew for each line. A line that cannot be
    /// written goes to standard error.
    void SetFilePath(const QString& filePath);
    /// Logs into one file a day, named by DailyFileName, also when the program runs past midnight.
    void SetDailyFile(const QString& folder, const QString& programName);
    static QString DailyFileName(const QString& programName);

    int LogDestination() const { return FLogDestination; }
    void SetLogDestination(int destination);
    void AddDestination(int destination);
    void RemoveDestination(int destination);
    TLogLevel LogLimit() const { return FLogLimit; }
    void SetLogLimit(TLogLevel limit) { FLogLimit = limit; }
    bool SuppressDICOMMessages() const { return FSuppressDICOM; }
    void SetSuppressDICOMMessages(bool suppress) { FSuppressDICOM = suppress; }
    /// An empty function takes the callback away; a call that is under way in another thread may still end
    /// after that.
    void SetOnLogNotify(TLogNotifyEvent notify);

    void StartWatch() { FStopWatch.Start(); }
    void StopWatch() { FStopWatch.Stop(); }
    QString ElapsedTime() const { return FStopWatch.Elapsed(); }

protected:
    void Initialize() override;
    void Finalize() override;
    bool FinalizesLast() const override { return true; }

private:
    QString FilePath() const;
    void AppendToFile(TLogLevel level, const QString& source, const QString& message);

    int FEnvLogLevel = -1;
    bool FAlwaysWriteToFile = false;
    std::atomic<int> FLogDestination{ToDebugger};
    std::atomic<TLogLevel> FLogLimit{LOG_ERROR};
    std::atomic<bool> FSuppressDICOM{false};
    TStopWatch FStopWatch;

    mutable std::mutex FSynchronizer;  ///< guards the members below, and the order of records in the file
    QString FFilePath;
    QString FDailyFolder;
    QString FDailyName;
    TLogNotifyEvent FLogNotify;
};

/// Whether lines that begin "PROFILING > " are wanted: TESSARO_PROFILING = ON.
bool ProfilingIsOn();

/// "ERROR", "WARNING", "BASIC", "DICOM", "DEBUG".
QString LogLevelToString(TLogLevel level);
