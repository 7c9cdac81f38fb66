#include "core/Logger.h"

#include <cxxabi.h>

#include <QDate>
#include <QFile>
#include <QTime>
#include <cstdio>
#include <cstdlib>

#include "platform/SharedFolder.h"

namespace {

const QString LevelNames[] = {"ERROR", "WARNING", "BASIC", "DICOM", "DEBUG"};

int levelFromEnvironment() {
    const QByteArray wanted = qgetenv("TESSARODEBUGLEVEL");
    for (const TLogLevel level : {LOG_ERROR, LOG_WARNING, LOG_BASIC, LOG_DEBUG}) {
        if (wanted == LevelNames[level].toLatin1()) return level;
    }
    return -1;
}

QString now() {
    return QTime::currentTime().toString("HH:mm:ss.zzz");
}

QString withSource(const QString& source, const QString& message) {
    return source.isEmpty() ? message : "[" + source + "] >> " + message;
}

QString lineText(TLogLevel level, const QString& source, const QString& message) {
    return now() + " [" + LevelNames[level] + "] " + withSource(source, message);
}

// One call for each line, so that the lines of several threads and programs stay whole.
void writeToDebugger(const QString& line) {
    const QByteArray bytes = line.toUtf8() + '\n';
    std::fwrite(bytes.constData(), 1, size_t(bytes.size()), stderr);
}

bool appendLine(const QString& filePath, const QString& line) {
    QFile file(filePath);
    if (filePath.isEmpty() || !SharedFolder::open(file, QIODevice::Append | QIODevice::Unbuffered))
        return false;
    // A new file begins with its byte-order mark.
    const QString record = (file.size() == 0 ? QString(QChar(0xFEFF)) : QString()) + line + "\r\n";
    QByteArray bytes;
    bytes.reserve(record.size() * 2);
    for (const QChar character : record) {
        bytes.append(char(character.unicode() & 0xFF));
        bytes.append(char(character.unicode() >> 8));
    }
    return file.write(bytes) == bytes.size();
}

QString className(const std::exception& e) {
    int status = 0;
    const std::unique_ptr<char, void (*)(void*)> name(
        abi::__cxa_demangle(typeid(e).name(), nullptr, nullptr, &status), std::free);
    return QString::fromLatin1(name ? name.get() : typeid(e).name());
}

}  // namespace

void TLogger::Initialize() {
    FEnvLogLevel = levelFromEnvironment();
    FAlwaysWriteToFile = qgetenv("TESSAROWRITELOG") == "ON";
    SetLogDestination(ToDebugger);
}

void TLogger::Finalize() {
    SetOnLogNotify(nullptr);
}

bool TLogger::Accepts(TLogLevel level) const {
    if (FLogDestination == 0) return false;
    const int limit = FEnvLogLevel >= 0 ? FEnvLogLevel : int(FLogLimit.load());
    return level <= limit && !(level == LOG_DICOM && FSuppressDICOM);
}

void TLogger::Log(TLogLevel level, const QString& source, const QString& message) {
    if (!Accepts(level)) return;
    const int destination = FLogDestination;
    if ((destination & ToDebugger) || FEnvLogLevel == LOG_DEBUG)
        writeToDebugger(lineText(level, source, message));
    if (destination & ToFile) AppendToFile(level, source, message);
    if (destination & ToCallback) {
        std::unique_lock lock(FSynchronizer);
        const TLogNotifyEvent notify = FLogNotify;
        lock.unlock();
        if (notify) notify({now(), level, withSource(source, message)});
    }
}

void TLogger::AppendToFile(TLogLevel level, const QString& source, const QString& message) {
    const std::lock_guard guard(FSynchronizer);
    const QString line = lineText(level, source, message);
    if (appendLine(FilePath(), line)) return;
    writeToDebugger(
        lineText(LOG_ERROR, "File I/O Crash", "Crashed when trying to log the following message to file"));
    writeToDebugger(line);
}

void TLogger::LogException(const QString& methodName, const std::exception* e, const QString& errorText) {
    QString text = e ? className(*e) + ": " + QString::fromUtf8(e->what()) : QString();
    if (!errorText.isEmpty()) text += " (" + errorText + ")";
    Log(LOG_ERROR, methodName, text);
}

QString TLogger::FilePath() const {
    return FDailyName.isEmpty() ? FFilePath : FDailyFolder + DailyFileName(FDailyName);
}

void TLogger::SetFilePath(const QString& filePath) {
    const std::lock_guard guard(FSynchronizer);
    FFilePath = filePath;
    FDailyName.clear();
}

void TLogger::SetDailyFile(const QString& folder, const QString& programName) {
    const std::lock_guard guard(FSynchronizer);
    FDailyFolder = folder.endsWith('/') ? folder : folder + '/';
    FDailyName = programName;
}

QString TLogger::DailyFileName(const QString& programName) {
    return programName + "_" + QDate::currentDate().toString("yyyy-MM-dd") + ".log";
}

void TLogger::SetLogDestination(int destination) {
    FLogDestination = FAlwaysWriteToFile ? destination | ToFile : destination;
}

void TLogger::AddDestination(int destination) {
    FLogDestination |= destination;
}

void TLogger::RemoveDestination(int destination) {
    FLogDestination &= FAlwaysWriteToFile ? ~destination | ToFile : ~destination;
}

void TLogger::SetOnLogNotify(TLogNotifyEvent notify) {
    const std::lock_guard guard(FSynchronizer);
    FLogNotify.swap(notify);
}

bool ProfilingIsOn() {
    static const bool on = qgetenv("TESSARO_PROFILING") == "ON";
    return on;
}

QString LogLevelToString(TLogLevel level) {
    return level <= LOG_DEBUG ? LevelNames[level] : QString();
}
