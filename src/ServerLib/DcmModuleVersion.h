#pragma once

#include <QMap>
#include <QString>
#include <string>

/// The version values that the build wrote into a program or module.
class DcmModuleVersion {
public:
    /// False when the file has no version values.
    bool Read(const std::string& path);
    /// The value ("ProductName", "FileVersion", ...), empty when there is none. Versions come without blanks,
    /// and with points for commas if `commasToPoints` is set.
    std::string GetString(const std::string& name, bool commasToPoints = false) const;

private:
    QMap<QString, QString> m_values;
};
