/*
 * Keeps the rules for earlier studies by name and exchanges them with a JSON file. FConfigurations
 * is the working set, whose entries callers receive as shared pointers; m_stored is a separate
 * copy of it as last loaded or saved. Saving to the loaded file reads that file again and merges
 * both sets with what it finds, so changes made there in the meantime take part.
 * LoadConfigurations comes first, since it sets the file name that SaveConfigurations falls back
 * on. A configuration named Default is put back wherever it could be lost, because
 * GetConfigurationFor hands it out when no other fits.
 */
#include "network/priors/PriorConfigManager.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>

#include "core/Error.h"
#include "core/Files.h"
#include "core/SharedLists.h"
#include "core/Texts.h"

namespace {

const QString listKey = QStringLiteral("PriorConfigurations");

QList<QJsonObject> objectsOf(const QMap<QString, TPriorConfigManager::Config>& configurations) {
    QList<QJsonObject> objects;
    for (const auto& config : configurations) objects << config->AsJSON();
    return objects;
}

}  // namespace

TPriorConfigManager::TPriorConfigManager() {
    AddConfig(std::make_shared<TPriorConfig>());
}

TPriorConfigManager::Configurations TPriorConfigManager::CopyOf(const Configurations& source) {
    Configurations copy;
    // New objects, not the same pointers: an edit through a shared one would alter m_stored as
    // well, and the merge would see no change.
    for (auto entry = source.begin(); entry != source.end(); ++entry)
        copy.insert(entry.key(), std::make_shared<TPriorConfig>(**entry));
    return copy;
}

void TPriorConfigManager::LoadConfigurations(const QString& JSONFile) {
    FJSONFile = JSONFile;
    Configurations read;
    FConfigurations = Read(read) ? read : CopyOf(m_stored);
    if (!ConfigExists(TPriorConfig::DefaultName)) AddConfig(std::make_shared<TPriorConfig>());
    Settled();
}

void TPriorConfigManager::Settled() {
    m_stored = CopyOf(FConfigurations);
    if (OnConfigurationsLoaded) OnConfigurationsLoaded();
}

bool TPriorConfigManager::Read(Configurations& read) {
    m_isUnreadable = false;
    QFile file(FJSONFile);
    // A missing file does not count as unreadable, so a later save can create it without keeping
    // anything aside.
    if (!file.exists()) return false;
    QJsonParseError error{};
    const bool isOpen = file.open(QIODevice::ReadOnly);
    // Damaged JSON gives a null document, whose object has no list, so the check below covers a
    // parse error as well as a missing key.
    const QJsonValue list = QJsonDocument::fromJson(file.readAll(), &error).object().value(listKey);
    if (!isOpen || !list.isArray()) {
        m_isUnreadable = true;
        const QString reason = !isOpen                                   ? file.errorString()
                               : error.error != QJsonParseError::NoError ? error.errorString()
                                                                         : "it has no " + listKey;
        GetLogger()->LogError(FJSONFile + " cannot be read: " + reason, "TPriorConfigManager");
        return false;
    }
    for (const QJsonValue& element : list.toArray()) {
        const auto config = std::make_shared<TPriorConfig>();
        config->UpdateValuesBy(element.toObject());
        // The first of two with the same name wins. An element that is no object would otherwise
        // pass as a default configuration.
        if (element.isObject() && !read.contains(config->Name()))
            read.insert(config->Name(), config);
        else
            GetLogger()->Log(LOG_WARNING, "TPriorConfigManager",
                             FJSONFile + ": configuration \"" + config->Name() +
                                 "\" is left out: it stands twice or is damaged");
    }
    return true;
}

bool TPriorConfigManager::SaveConfigurations(const QString& JSONFile) {
    const QString name = JSONFile.isEmpty() ? FJSONFile : JSONFile;
    // Lives to the end of the method, so it spans reading, merging and writing.
    const SettingsTurn turn;
    Configurations others;
    // Another target file is written without a merge. Read may set m_isUnreadable here, and the
    // damaged file is then kept before writing.
    if (!m_isUnreadable && name == FJSONFile && Read(others)) {
        const QList<QJsonObject> merged =
            MergeChanges(objectsOf(m_stored), objectsOf(FConfigurations), objectsOf(others),
                         [](const QJsonObject& config) { return config["Modality"].toString(); });
        // The merge makes new objects, so a pointer handed out earlier no longer leads into the
        // set.
        FConfigurations.clear();
        for (const QJsonObject& object : merged) {
            const auto config = std::make_shared<TPriorConfig>();
            config->UpdateValuesBy(object);
            FConfigurations.insert(config->Name(), config);
        }
        if (!ConfigExists(TPriorConfig::DefaultName)) AddConfig(std::make_shared<TPriorConfig>());
    }
    QJsonArray list;
    for (const Config& config : std::as_const(FConfigurations)) list.append(config->AsJSON());
    try {
        if (m_isUnreadable && QFile::exists(FJSONFile) && KeepUnreadableFile(FJSONFile).isEmpty())
            throw Error("The damaged file could not be kept");
        // Cleared after the damaged file has been kept; if that fails, the flag stays and the next
        // save tries again.
        m_isUnreadable = false;
        WriteFile(name, AsciiJson(QJsonDocument(QJsonObject{{listKey, list}})));
    } catch (const std::exception& error) {
        GetLogger()->LogException("TPriorConfigManager.SaveConfigurations", error, name);
        return false;
    }
    Settled();
    return true;
}

TPriorConfigManager::Config TPriorConfigManager::GetConfigurationFor(const QString& Modality) {
    // value() gives a null pointer for an unknown modality and, unlike operator[], adds no entry.
    if (const Config config = FConfigurations.value(Modality)) {
        GetLogger()->Log("Applying prior config based on modality " + Modality);
        return config;
    }
    GetLogger()->Log("Could not find a prior configuration for " + Modality +
                     ". Found and using the default prior configuration instead.");
    return FConfigurations[TPriorConfig::DefaultName];
}

void TPriorConfigManager::AddConfig(const Config& NewConfig) {
    if (NewConfig && !ConfigExists(NewConfig->Name())) FConfigurations.insert(NewConfig->Name(), NewConfig);
}

void TPriorConfigManager::DeleteConfiguration(const QString& ConfigName) {
    FConfigurations.remove(ConfigName);
    // Deleting the default rules amounts to resetting them.
    if (ConfigName == TPriorConfig::DefaultName) AddConfig(std::make_shared<TPriorConfig>());
}

QStringList TPriorConfigManager::ConfigNames() const {
    QStringList names = FConfigurations.keys();
    names.sort(Qt::CaseInsensitive);
    // CT, Default, MR becomes Default, CT, MR.
    if (names.removeOne(TPriorConfig::DefaultName)) names.prepend(TPriorConfig::DefaultName);
    return names;
}
