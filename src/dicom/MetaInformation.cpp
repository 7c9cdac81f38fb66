/*
 * Reads what the installation says about itself from its ini file and falls back to built-in
 * values, so that callers always get a usable text. The class UID is derived from the root.
 */
#include "dicom/MetaInformation.h"

#include "core/IniFile.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "platform/OutsideNames.h"

namespace {

QString installationValue(const QString& key) {
    return IniFile(Folders::data() + "installation.ini").ReadString("Installation", key).trimmed();
}

}  // namespace

// A missing entry falls back silently; one that is present but refused is logged first.
QString UidRoot() {
    const QString text = installationValue("UidRoot");
    const std::string root = OutsideNames::uidRoot(text.toStdString());
    if (!root.empty()) return QString::fromStdString(root);
    if (!text.isEmpty())
        TLogger::getInstance()->LogError("\"" + text + "\" in installation.ini is no root for UIDs",
                                         "UidRoot");
    return QStringLiteral("1.2.276.0.7230010.3");  // the toolkit's own root
}

QString InstallationManufacturer() {
    const QString name = installationValue("Manufacturer");
    return name.isEmpty() ? QStringLiteral("Veltmark") : name;
}

QString ImplementationClassUid() {
    return UidRoot() + ".0";
}
