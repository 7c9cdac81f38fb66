/*
 * Moves the settings between the files and the records of TNyInfo, by tables that list the
 * sections and settings of each file. Three files take part: application, shared and personal.
 * After each reading or successful writing the values are kept in m_stored, and the next writing
 * hands them to each setting, so that it can tell what this program has changed. Initialize must
 * have made the TNyInfo before anything is read or written.
 */
#include "core/Config.h"

#include <QFileInfo>

#include "core/Files.h"
#include "core/IniFile.h"
#include "core/SettingsTable.h"
#include "platform/Rights.h"

namespace {

bool readFile(const QString& filePath, const std::vector<SettingsSection>& sections) {
    const IniFile file(filePath);
    for (const SettingsSection& section : sections) {
        for (const Setting& setting : section.settings) setting.Read(file, section.name);
    }
    return file.FileState() != IniFile::Unreadable;
}

QString nameOf(const QString& filePath, const SettingsSection& section, const Setting& setting) {
    return filePath + '/' + section.name + '/' + setting.Key();
}

bool writeFile(const QString& filePath, const std::vector<SettingsSection>& sections,
               const QHash<QString, QVariant>& stored, QFileDevice::Permissions permissions) {
    IniFile file(filePath);
    file.SetPermissions(permissions);
    for (const SettingsSection& section : sections) {
        for (const Setting& setting : section.settings)
            setting.Write(file, section.name, stored.value(nameOf(filePath, section, setting)));
    }
    return file.UpdateFile();
}

void noteValues(const QString& filePath, const std::vector<SettingsSection>& sections,
                QHash<QString, QVariant>& stored) {
    for (const SettingsSection& section : sections) {
        for (const Setting& setting : section.settings)
            stored[nameOf(filePath, section, setting)] = setting.Value();
    }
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
    // A user without settings of his own begins with those that all users shared before.
    const std::vector<SettingsSection> own = PersonalSettings(*FInfo);
    // The first personal section stands for all of them: when it is there, nothing personal is
    // taken from the shared file, even if other sections are missing.
    const bool hasOwn = IniFile(FInfo->GetPersonalIniPath()).SectionExists(own.front().name);
    read(hasOwn ? FInfo->GetPersonalIniPath() : FInfo->GetSettingsIniPath(), own);
    noteValues(FInfo->GetApplicationIniPath(), ApplicationSettings(*FInfo), m_stored);
    noteValues(FInfo->GetSettingsIniPath(), SharedSettings(*FInfo), m_stored);
    // Stored under the personal path even when the values came from the shared file, because
    // WriteIni looks them up by the file it writes.
    noteValues(FInfo->GetPersonalIniPath(), own, m_stored);
    return m_unreadable.isEmpty();
}

QStringList TConfig::UnreadableFiles() const {
    const TDicomSettings* nodes = FInfo->GetDicomSettings();
    // The node list keeps its own mark and is asked at each call; ReadIni does not put it into
    // m_unreadable.
    return nodes && nodes->IsUnreadable() ? m_unreadable + QStringList(nodes->FilePath()) : m_unreadable;
}

bool TConfig::WriteIni() {
    const auto write = [this](const QString& filePath, const std::vector<SettingsSection>& sections,
                              QFileDevice::Permissions permissions = SecretFilePermissions()) {
        // After a failure m_stored stays as it was, so the next WriteIni still sees the changes as
        // unwritten.
        if (!writeFile(filePath, sections, m_stored, permissions)) return false;
        noteValues(filePath, sections, m_stored);
        return true;
    };
    // Each result has its own variable, since a chain of && would skip the remaining files after
    // the first failure.
    const bool first = write(FInfo->GetApplicationIniPath(), ApplicationSettings(*FInfo));
    const bool second = write(FInfo->GetSettingsIniPath(), SharedSettings(*FInfo));
    // An existing folder keeps its access: for a single user it is the data folder, which he may have opened
    // to others.
    const QString personal = QFileInfo(FInfo->GetPersonalIniPath()).path();
    if (!QFileInfo::exists(personal)) Rights::makePersonalFolder(personal);
    const bool third = write(FInfo->GetPersonalIniPath(), PersonalSettings(*FInfo),
                             QFileDevice::ReadOwner | QFileDevice::WriteOwner);
    return first && second && third;
}
