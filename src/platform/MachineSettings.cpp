/*
 * Keeps texts in one INI file of the administration folder, which each call opens anew. value()
 * falls back to computed defaults, but only under productKey. outsideProgram() looks in separate
 * Programs.ini files instead, and only in a machine-wide installation.
 */
#include "platform/MachineSettings.h"

#include <QSettings>

#include "platform/Folders.h"

namespace {

QString file() {
    return Folders::administration() + "MachineSettings.ini";
}

// '/' separates groups in QSettings: the key "A\B" and the name "C" become "A/B/C".
QString entry(const QString& key, const QString& name) {
    return QString(key).replace('\\', '/') + '/' + name;
}

}  // namespace

const QString MachineSettings::productKey = QStringLiteral("SOFTWARE\\Veltmark\\Tessaro");

QString MachineSettings::value(const QString& key, const QString& name) {
    // In an installation for all users each program starts its neighbours, whatever a settings file says.
    if (Folders::isMachineWide() && key == productKey && name == "ApplicationPath")
        return Folders::program() + "Tessaro";
    const QString stored = QSettings(file(), QSettings::IniFormat).value(entry(key, name)).toString();
    // An empty stored text counts as absent, so the defaults below replace it.
    if (!stored.isEmpty() || key != productKey) return stored;
    if (name == "ConfigurationPath") return Folders::data();
    if (name == "ApplicationPath") return Folders::program() + "Tessaro";
    return stored;
}

QString MachineSettings::outsideProgram(const QString& name, const QString& inSettings) {
    if (!Folders::isMachineWide()) return inSettings;
    for (const QString& folder : {Folders::personal(), Folders::administration()}) {
        const QString path = QSettings(folder + "Programs.ini", QSettings::IniFormat).value(name).toString();
        if (!path.isEmpty()) return path;
    }
    // Without an entry the result is empty, not inSettings.
    return {};
}

bool MachineSettings::setValue(const QString& key, const QString& name, const QString& text) {
    QSettings settings(file(), QSettings::IniFormat);
    settings.setValue(entry(key, name), text);
    // Writes now, so that status() already knows of a failure.
    settings.sync();
    return settings.status() == QSettings::NoError;
}
