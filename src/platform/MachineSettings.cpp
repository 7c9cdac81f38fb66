#include "platform/MachineSettings.h"

#include <QSettings>

#include "platform/Folders.h"

namespace {

QString file() {
    return Folders::data() + "MachineSettings.ini";
}

QString entry(const QString& key, const QString& name) {
    return QString(key).replace('\\', '/') + '/' + name;
}

}  // namespace

const QString MachineSettings::productKey = QStringLiteral("SOFTWARE\\Veltmark\\Tessaro");

QString MachineSettings::value(const QString& key, const QString& name) {
    const QString stored = QSettings(file(), QSettings::IniFormat).value(entry(key, name)).toString();
    if (!stored.isEmpty() || key != productKey) return stored;
    if (name == "ConfigurationPath") return Folders::data();
    if (name == "ApplicationPath") return Folders::program() + "Tessaro";
    return stored;
}

bool MachineSettings::setValue(const QString& key, const QString& name, const QString& text) {
    QSettings settings(file(), QSettings::IniFormat);
    settings.setValue(entry(key, name), text);
    settings.sync();
    return settings.status() == QSettings::NoError;
}
