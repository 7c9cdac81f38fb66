/*
 * Sends each entry to syslog as a daemon message, with a fixed format so that percent signs in the
 * text stay literal.
 */
#include "platform/EventLog.h"

#include <syslog.h>

void EventLog::write(Type type, const QString& source, const QString& text) {
    const int priority = type == Type::Error ? LOG_ERR : type == Type::Warning ? LOG_WARNING : LOG_INFO;
    syslog(LOG_DAEMON | priority, "%s: %s", qUtf8Printable(source), qUtf8Printable(text.trimmed()));
}
