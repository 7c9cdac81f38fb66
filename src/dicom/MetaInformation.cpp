#include "dicom/MetaInformation.h"

#include "core/IniFile.h"
#include "platform/Folders.h"

namespace {

QString installationValue(const QString& key) {
    return IniFile(Folders::data() + "installation.ini").ReadString("Installation", key).trimmed();
}

}  // namespace

QString UidRoot() {
    const QString root = installationValue("UidRoot");
    // The toolkit's own root, when the installation has none.
    return root.isEmpty() ? QStringLiteral("1.2.276.0.7230010.3") : root;
}

QString InstallationManufacturer() {
    const QString name = installationValue("Manufacturer");
    return name.isEmpty() ? QStringLiteral("Veltmark") : name;
}

QString ImplementationClassUid() {
    return UidRoot() + ".0";
}
