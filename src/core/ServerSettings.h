#pragma once

#include <QString>

#include "core/LoggableObject.h"

/// What the viewer knows of the storage server on the same machine. Folders end with "/", or are "direct",
/// which stands for none.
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
    /// Reads title and port from the server.ini of an older installation.
    void ReadAETAndPortFromIni(const QString& serverIniPath);
    /// Writes title and port into the server's file and changes nothing else in it.
    void UpdateAETitleAndPortOnServerConfig();

    /// Makes this folder the one of images and database. When it cannot be made, both become "direct".
    void EnableHardDiskCaching(const QString& cacheFolder);
    void DisableHardDiskCaching();

private:
    QString FDefaultDir;
    QString FConfigFilePath;
    QString FServerDir;
};
