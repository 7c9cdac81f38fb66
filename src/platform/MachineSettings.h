#pragma once

#include <QString>

/// Settings of the machine, written by a set-up and read by all programs: one text for a key and a name, as
/// in value("SOFTWARE\\Veltmark\\Tessaro", "ApplicationPath"). They stand in MachineSettings.ini of the data
/// folder.
class MachineSettings {
public:
    /// The key under which the suite's own values stand.
    static const QString productKey;

    /// The stored text. "ConfigurationPath" and "ApplicationPath" have working answers when nothing is
    /// stored; every other absent value is empty.
    static QString value(const QString& key, const QString& name);

    /// False when the file could not be written.
    static bool setValue(const QString& key, const QString& name, const QString& text);
};
