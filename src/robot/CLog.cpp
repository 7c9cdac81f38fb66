/*
 * Appends the advice for a pipe error to the log: one ERR line, then INF lines with the hints.
 */
#include "CLog.h"

#include <QDir>
#include <QFile>
#include <ctime>

#include "PipeErrors.h"

void CLog::WriteAdvice(int error) const {
    const PipeAdvice advice = AdviceFor(error);
    if (!IsOn() || advice.text.isEmpty()) return;
    // Makes only the last folder of the path. If its parent is missing, opening fails and nothing
    // is written.
    QDir().mkdir(m_directory);
    QFile file(m_directory + "Perrin.log");
    if (!file.open(QIODevice::Append)) return;

    // Taken once, so all lines of an entry bear the same time.
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char time[64];
    std::strftime(time, sizeof time, "[%x || %X]", &local);
    const auto write = [&](const char* kind, const QString& text) {
        file.write(QByteArray(time) + "[" + kind + "] " + text.toUtf8() + "\n");
    };
    write("ERR", advice.text);
    write("INF", error == pipeNoMemory ? "Solutions" : "Solution");
    for (const QString& hint : advice.hints) write("INF", hint);
    write("INF",
          "For information about network troubleshooting, see Windows Help or contact your network "
          "administrator");
}
