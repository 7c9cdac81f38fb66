/*
 * Reads a module's version values into a map, from which later lookups by name are answered.
 */
#include "ServerLib/DcmModuleVersion.h"

#include "platform/Module.h"

bool DcmModuleVersion::Read(const std::string& path) {
    m_values = Module::versionValues(QString::fromStdString(path));
    return !m_values.isEmpty();
}

std::string DcmModuleVersion::GetString(const std::string& name, bool commasToPoints) const {
    QString value = m_values.value(QString::fromStdString(name));
    // Blanks go first: "1, 2, 0" becomes "1,2,0", then "1.2.0".
    if (name == "FileVersion" || name == "ProductVersion") value.remove(' ');
    if (commasToPoints) value.replace(',', '.');
    return value.toStdString();
}
