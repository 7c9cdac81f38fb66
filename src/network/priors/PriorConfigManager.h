#pragma once

#include <QMap>
#include <QStringList>
#include <functional>
#include <memory>

#include "core/LoggableObject.h"
#include "network/priors/PriorConfig.h"

/// The rules for previous studies, one configuration for each modality and "Default", which is always there.
/// They are kept in one JSON file. UI thread.
class TPriorConfigManager : public TLoggableObject {
public:
    using Config = std::shared_ptr<TPriorConfig>;

    TPriorConfigManager();

    /// Replaces all configurations. While there is no file, or none that can be read, those last loaded or
    /// saved stay.
    void LoadConfigurations(const QString& JSONFile);
    /// Takes back what has changed since the last loading or saving.
    void ReloadConfigurations() { LoadConfigurations(FJSONFile); }
    /// Writes the configurations into `JSONFile`, or into the file last loaded when the name is empty. In the
    /// file last loaded only what was added, changed or deleted here since then is replaced. False, and a
    /// line in the log, when the file cannot be written. A damaged file is kept under another name first.
    bool SaveConfigurations(const QString& JSONFile = {});
    /// Called after each loading and saving. The configurations may then be new objects, so whoever keeps one
    /// asks for it again.
    std::function<void()> OnConfigurationsLoaded;

    /// The configuration of exactly this name, else "Default". Never null.
    Config GetConfigurationFor(const QString& Modality);
    bool ConfigExists(const QString& ConfigName) const { return FConfigurations.contains(ConfigName); }
    void AddConfig(const Config& NewConfig);              ///< a name that exists keeps its configuration
    void DeleteConfiguration(const QString& ConfigName);  ///< "Default" gets its first values back
    QStringList ConfigNames() const;                      ///< "Default", then the others in order

private:
    using Configurations = QMap<QString, Config>;
    static Configurations CopyOf(const Configurations& source);
    bool Read(Configurations& read);
    void Settled();

    Configurations FConfigurations;
    Configurations m_stored;  ///< as last loaded or saved
    QString FJSONFile;
    bool m_isUnreadable = false;
};
