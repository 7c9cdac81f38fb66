#pragma once

#include <QString>
#include <QStringList>

// The DICOM node that a command talks to, taken from the front of its arguments: AET@HOST:PORT, with --from
// AET for the own title anywhere behind it.
struct Node {
    QString calledAE, host;
    quint16 port = 0;
    QString callingAE = "PROBE";

    // Leaves in args what belongs to the command itself. Throws UsageError.
    static Node take(QStringList& args);

    const char16_t* calling() const { return text(callingAE); }
    const char16_t* called() const { return text(calledAE); }
    const char16_t* address() const { return text(host); }

    static const char16_t* text(const QString& value) {
        return reinterpret_cast<const char16_t*>(value.utf16());
    }
};

// The value behind an option, both taken out of args; empty without it.
QString takeOption(QStringList& args, const QString& name);

// Throws what the toolkit says of this thread's last request, with the node in front.
[[noreturn]] void failRequest(const Node& node);
