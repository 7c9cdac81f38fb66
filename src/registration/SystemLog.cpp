/*
 * Writes text to syslog as an argument, so percent signs stay literal.
 */
#include "registration/SystemLog.h"

#include <syslog.h>

void writeToSystemLog(const QString& text) { syslog(LOG_ERR, "%s", text.toUtf8().constData()); }
