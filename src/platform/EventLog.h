#pragma once

#include <QString>

/// The log of the operating system, for what an administrator must find without the program's own files.
class EventLog {
public:
    enum class Type { Information, Warning, Error };

    /// `source` names the program or service. May be called from any thread.
    static void write(Type type, const QString& source, const QString& text);
};
