#pragma once

#include <QString>
#include <QStringList>
#include <memory>

#include "core/ColorSettings.h"
#include "core/DicomSettings.h"
#include "core/LocalSettings.h"
#include "core/LoggableObject.h"
#include "core/Observer.h"
#include "core/PrintSettings.h"
#include "core/ServerSettings.h"
#include "core/SettingsRecords.h"

/// The program's names, version and language, and its folders, which end with "/".
struct TApplicationRecord {
    QString AppDataDir, ApplicationPellamName, ApplicationName, ApplicationTempdir, ApplicationVersion,
        CommonAppDataDir, CommonDocumentsDir, CurrentLanguage, ImageBoxDir, InstallDir, LanguageDir,
        LocalAppDataDir, ServerDir;
};

/// The program's name, version, folders and settings. TConfig makes the one object of it:
///
///     TConfig::GetInstance()->GetInfo()->GetLocalSettings()->GeneralFontSize
///
/// Before InitializeObject there are no settings: their getters return null. Main thread; the getters may be
/// called from any thread once InitializeObject is done. No operation here makes a folder, and all folders
/// end with "/".
class TNyInfo : public TLoggableObject {
public:
    TNyInfo();
    ~TNyInfo() override;

    /// Makes the settings, reads their files and lists the languages. Called once, when the system check has
    /// passed.
    void InitializeObject();
    void ShutdownApplication();

    TAdditionalSettings* GetAdditionalSettings() const { return FAdditionalSettings.get(); }
    TAppForms* GetApplicationsForms() const { return FAppForms.get(); }
    TBDTGDTSettings* GetBDTGDTSettings() const { return FBDTGDTSettings.get(); }
    TCDBurnSettings* GetCDBurnSettings() const { return FCDBurnSettings.get(); }
    TColorSettings* GetColorSettings() const { return FColorSettings.get(); }
    TCustomSettings* GetCustomSettings() const { return FCustomSettings.get(); }
    TDicomSettings* GetDicomSettings() const { return FDicomSettings.get(); }
    TLocalSettings* GetLocalSettings() const { return FLocalSettings.get(); }
    TMailSettings* GetMailSettings() const { return FMailSettings.get(); }
    TPatientTableSettings* GetPatientTableSettings() const { return FPatientTableSettings.get(); }
    TPrintSettings* GetPrintSettings() const { return FPrintSettings.get(); }
    TServerSettings* GetServerSettings() const { return FServerSettings.get(); }
    TStudyTableSettings* GetStudytableSettings() const { return FStudyTableSettings.get(); }
    TTwainSettings* GetTwainSettings() const { return FTwainSettings.get(); }
    TWorklistTreeSettings* GetWorklistTreeSettings() const { return FWorklistTreeSettings.get(); }
    TNyObserver* Observers() const { return FObservers.get(); }

    QString GetApplicationName() const { return FAppRecord.ApplicationName; }
    QString GetApplicationVersion() const { return FAppRecord.ApplicationVersion; }  // "4.1.0"
    TApplicationRecord GetApplicationRecord() const { return FAppRecord; }
    QString CurrentLanguage() const { return FAppRecord.CurrentLanguage; }
    void SetCurrentLanguage(const QString& value) { FAppRecord.CurrentLanguage = value; }
    void ReadCurrentLanguage();  ///< the language that custom.ini names
    bool IsVetVersion() const { return FIsVetVersion; }
    void DetermineIsVetVersion();
    /// The program that starts outside tools; empty when the installation has none.
    QString GetNyLauncherPath();

    const QStringList& LanguageFileList() const { return FLanguageFileList; }
    /// Names of the visual styles, filled by the program start.
    QStringList& VCLStyleList() { return FVCLStyleList; }

    QString AppDataDir() const { return FAppRecord.AppDataDir; }
    QString LocalAppDataDir() const { return FAppRecord.LocalAppDataDir; }
    QString CommonAppDataDir() const { return FAppRecord.CommonAppDataDir; }
    QString CommonDocumentsDir() const { return FAppRecord.CommonDocumentsDir; }
    QString InstallDir() const { return FAppRecord.InstallDir; }
    QString LangDir() const { return FAppRecord.LanguageDir; }
    QString ServerDir() const { return FAppRecord.ServerDir; }
    QString TempDir() const { return FAppRecord.ApplicationTempdir; }
    QString AttachDir() const { return TempDir() + "Attach/"; }
    QString ConverterDir() const { return TempDir() + "Converter/"; }
    QString SpoolerDir() const { return TempDir() + "Spooler/"; }
    QString ConfigDir() const { return CommonAppDataDir() + "Config/"; }
    QString HangingsDir() const { return CommonAppDataDir() + "Hangings/"; }
    QString LogDir() const { return CommonAppDataDir() + "Logs/"; }
    QString LibraryDir() const { return InstallDir() + "Library/"; }
    QString StylesDir() const { return InstallDir() + "Styles/"; }
    QString GetPellamSourceDir() const { return CommonAppDataDir() + "Pellam/"; }

    QString ServerConfigFilePath() const;
    QString GetCustomIniPath() const { return CommonAppDataDir() + "custom.ini"; }
    QString GetPriorConfigurationsPath() const { return CommonAppDataDir() + "prior_configurations.json"; }
    /// The viewer's settings file. Modules read it in other programs, too.
    QString GetApplicationIniPath() const;
    QString GetSettingsIniPath() const { return CommonAppDataDir() + "Settings.ini"; }
    /// Settings.ini in an installation for one user, else a file of the user's own.
    QString GetPersonalIniPath() const;
    QString LogFileName() const;  ///< today's log file
    QString LogFilePath() const { return LogDir() + LogFileName(); }

private:
    void InitializeAppData();
    void ReadLanguageFileList();

    TApplicationRecord FAppRecord;
    bool FIsVetVersion = false;
    QString FNyLauncherPath;
    bool FLauncherFailureIsLogged = false;
    QStringList FLanguageFileList;
    QStringList FVCLStyleList;

    std::unique_ptr<TAdditionalSettings> FAdditionalSettings;
    std::unique_ptr<TAppForms> FAppForms;
    std::unique_ptr<TBDTGDTSettings> FBDTGDTSettings;
    std::unique_ptr<TCDBurnSettings> FCDBurnSettings;
    std::unique_ptr<TColorSettings> FColorSettings;
    std::unique_ptr<TCustomSettings> FCustomSettings;
    std::unique_ptr<TDicomSettings> FDicomSettings;
    std::unique_ptr<TLocalSettings> FLocalSettings;
    std::unique_ptr<TMailSettings> FMailSettings;
    std::unique_ptr<TPatientTableSettings> FPatientTableSettings;
    std::unique_ptr<TPrintSettings> FPrintSettings;
    std::unique_ptr<TServerSettings> FServerSettings;
    std::unique_ptr<TStudyTableSettings> FStudyTableSettings;
    std::unique_ptr<TTwainSettings> FTwainSettings;
    std::unique_ptr<TWorklistTreeSettings> FWorklistTreeSettings;
    std::unique_ptr<TNyObserver> FObservers;
};
