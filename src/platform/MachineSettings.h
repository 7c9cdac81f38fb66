#pragma once

#include <QString>

/// Settings of the machine, written by a set-up and read by all programs: one text for a key and a name, as
/// in value("SOFTWARE\\Veltmark\\Tessaro", "ApplicationPath"). They are in MachineSettings.ini, beside other
/// files that an administrator sets.
class MachineSettings {
public:
    /// The key under which the suite's own values are stored.
    static const QString productKey;

    /// The stored text. "ConfigurationPath" and "ApplicationPath" have defaults; every other absent value is
    /// empty.
    static QString value(const QString& key, const QString& name);

    /// The path of an outside program. In an installation for one user it is `inSettings`, from the viewer's
    /// settings. Machine-wide every user can write these, so Programs.ini names the program
    /// ("OrthoView=/opt/..."). The user's own Programs.ini comes before the administrator's.
    static QString outsideProgram(const QString& name, const QString& inSettings);

    /// False when the file could not be written.
    static bool setValue(const QString& key, const QString& name, const QString& text);
};
