#pragma once

#include <QString>

/// An error line in the system's log, under the name of the running program.
void writeToSystemLog(const QString& text);
