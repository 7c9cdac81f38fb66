#pragma once

#include <QString>

#include "core/LoggableObject.h"

/// What the viewer knows of the storage server on the same machine. Folders end with a separator, or are
/// "direct": the server then stores straight into its own store.
class TServerSettings : public TLoggableObject {
public:
    /// Reads nothing yet. Both folders are the default one until ReadServerConfig.
    TServerSettings(const QString& defaultDatabasePath, const QString& configFilePath,
                    const QString& serverDir);

    QString AETitle;
    QString ServerPort;
    QString ImageBoxDir;
    QString DatabaseDir;
    int OverFlowMode = 0;
    int OverFlowDays = 0;
    int ControlMode = 0;

    /// A missing or faulty file is logged; what was not read keeps its value.
    void ReadServerConfig();
    /// From the file of an older installation.
    void ReadAETAndPortFromIni(const QString& serverIniPath);
    /// Changes these two attributes of the server's file and nothing else in it.
    void UpdateAETitleAndPortOnServerConfig();

    void EnableHardDiskCaching(const QString& cacheFolder);  // "direct" when the folder cannot be made
    void DisableHardDiskCaching();

private:
    QString FDefaultDir;
    QString FConfigFilePath;
    QString FServerDir;
};
