#include "core/Config.h"

#include "core/Files.h"
#include "core/IniFile.h"
#include "core/SettingsTable.h"

namespace {

bool Read(const QString& filePath, const std::vector<SettingsSection>& sections) {
    const IniFile file(filePath);
    for (const SettingsSection& section : sections) {
        for (const Setting& setting : section.settings) setting.Read(file, section.name);
    }
    return file.FileState() != IniFile::Unreadable;
}

bool Write(const QString& filePath, const std::vector<SettingsSection>& sections) {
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
    const bool first = Read(FInfo->GetApplicationIniPath(), ApplicationSettings(*FInfo));
    FInfo->GetLocalSettings()->EnsureRanges();
    const bool second = Read(FInfo->GetSettingsIniPath(), SharedSettings(*FInfo));
    return first && second;
}

bool TConfig::WriteIni() {
    const bool first = Write(FInfo->GetApplicationIniPath(), ApplicationSettings(*FInfo));
    const bool second = Write(FInfo->GetSettingsIniPath(), SharedSettings(*FInfo));
    return first && second;
}
