/*
 * Puts exceptions into words, so that a failure in a worker thread becomes a log line instead of
 * ending the program. The text comes from throwing the current exception again, so LogCaught needs
 * an active catch block. Failures that no caller showed go to one stored function, and to nobody
 * until it is set.
 */
#include "core/Background.h"

#include <QUnhandledException>
#include <new>

#include "core/Logger.h"

namespace {

std::function<void(const QString&)> teller;

QString caughtReason() {
    try {
        throw;
    } catch (const QUnhandledException& e) {  // wraps what was thrown in a thread that this one waited for
        if (!e.exception()) return QStringLiteral("Unknown error");
        try {
            std::rethrow_exception(e.exception());
        } catch (...) {
            // The inner catch makes the wrapped exception the current one, so the bare throw now
            // finds it.
            return caughtReason();
        }
    } catch (const std::bad_alloc&) {
        return QStringLiteral("There is not enough memory.");
    } catch (const std::exception& e) {
        return QString::fromUtf8(e.what());
    } catch (...) {
        return QStringLiteral("Unknown error");
    }
}

}  // namespace

QString LogCaught(const char* source) {
    const QString reason = caughtReason();
    TLogger::getInstance()->LogError(reason, QString::fromLatin1(source));
    return reason;
}

void TellForgottenFailures(std::function<void(const QString&)> tell) {
    teller = std::move(tell);
}

void TellForgottenFailure(const QString& problem) {
    if (teller) teller(problem);
}

void RunInBackground(const char* source, std::function<void()> work, QThreadPool* pool) {
    pool->start([source, work = std::move(work)] {
        try {
            work();
        } catch (...) {
            LogCaught(source);
        }
    });
}
