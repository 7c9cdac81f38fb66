#include "core/Config.h"

#include "core/Files.h"
#include "core/IniFile.h"
#include "core/SettingsTable.h"

namespace {

bool readFile(const QString& filePath, const std::vector<SettingsSection>& sections) {
    const IniFile file(filePath);
    for (const SettingsSection& section : sections) {
        for (const Setting& setting : section.settings) setting.Read(file, section.name);
    }
    return file.FileState() != IniFile::Unreadable;
}

bool writeFile(const QString& filePath, const std::vector<SettingsSection>& sections) {
    IniFile file(filePath);
    file.SetPermissions(SecretFilePermissions());
    for (const SettingsSection& section : sections) {
        for (const Setting& setting : section.settings) setting.Write(file, section.name);
    }
    return file.UpdateFile();
}

}  // namespace

void TConfig::Initialize() {
    FInfo = std::make_unique<TNyInfo>();
}

void TConfig::Finalize() {
    FInfo.reset();
}

bool TConfig::ReadIni() {
    m_unreadable.clear();
    const auto read = [this](const QString& filePath, const std::vector<SettingsSection>& sections) {
        if (!readFile(filePath, sections)) m_unreadable << filePath;
    };
    read(FInfo->GetApplicationIniPath(), ApplicationSettings(*FInfo));
    FInfo->GetLocalSettings()->EnsureRanges();
    read(FInfo->GetSettingsIniPath(), SharedSettings(*FInfo));
    return m_unreadable.isEmpty();
}

QStringList TConfig::UnreadableFiles() const {
    const TDicomSettings* nodes = FInfo->GetDicomSettings();
    return nodes && nodes->IsUnreadable() ? m_unreadable + QStringList(nodes->FilePath()) : m_unreadable;
}

bool TConfig::WriteIni() {
    const bool first = writeFile(FInfo->GetApplicationIniPath(), ApplicationSettings(*FInfo));
    const bool second = writeFile(FInfo->GetSettingsIniPath(), SharedSettings(*FInfo));
    return first && second;
}
