#include "core/NyInfo.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>

#include "branding/vendor_api.h"
#include "core/Config.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "platform/Folders.h"
#include "platform/Machine.h"
#include "platform/Module.h"

namespace {

// Logs why the module with the product's names cannot be used. Folders then takes the built-in name.
void checkVendor() {
    Module vendor("vendor.dll");
    const QString path = vendor.fileName().isEmpty() ? Folders::program() + "vendor.dll" : vendor.fileName();
    if (!vendor.load())
        TLogger::getInstance()->LogError("Failed loading library (" + path + ")");
    else if (!vendor.resolve<getAppNameFunction>("getAppName") ||
             !vendor.resolve<getAppPellamNameFunction>("getAppPellamName"))
        TLogger::getInstance()->LogError("Failed to assign all functions of (" + path + ")");
}

}  // namespace

TNyInfo::TNyInfo() {
    InitializeAppData();
}

TNyInfo::~TNyInfo() = default;

void TNyInfo::InitializeAppData() {
    checkVendor();
    FAppRecord.ApplicationName = Folders::productName();
    FAppRecord.ApplicationVersion = GetFileVersionString(Machine::programFile(), 3);
    FAppRecord.InstallDir = Folders::program();
    FAppRecord.ServerDir = Folders::program() + "Server/";
    FAppRecord.LanguageDir = Folders::languages();
    FAppRecord.ApplicationTempdir = Folders::temp();
    FAppRecord.AppDataDir = Folders::userConfig();
    FAppRecord.LocalAppDataDir = Folders::userCache();
    FAppRecord.CommonAppDataDir = Folders::data();
    FAppRecord.CommonDocumentsDir = Folders::documents();
    ReadCurrentLanguage();
    DetermineIsVetVersion();
}

void TNyInfo::InitializeObject() {
    FAppForms = std::make_unique<TAppForms>();
    FAdditionalSettings = std::make_unique<TAdditionalSettings>();
    FBDTGDTSettings = std::make_unique<TBDTGDTSettings>();
    FCDBurnSettings = std::make_unique<TCDBurnSettings>();
    FColorSettings = std::make_unique<TColorSettings>();
    FCustomSettings = std::make_unique<TCustomSettings>();
    FDicomSettings = std::make_unique<TDicomSettings>(CommonAppDataDir() + "dicom_settings.json");
    FLocalSettings = std::make_unique<TLocalSettings>();
    FMailSettings = std::make_unique<TMailSettings>();
    FPatientTableSettings = std::make_unique<TPatientTableSettings>();
    FPrintSettings = std::make_unique<TPrintSettings>();
    FServerSettings = std::make_unique<TServerSettings>(QString(), ServerConfigFilePath(), Folders::server());
    FTwainSettings = std::make_unique<TTwainSettings>();
    FWorklistTreeSettings = std::make_unique<TWorklistTreeSettings>();
    FStudyTableSettings = std::make_unique<TStudyTableSettings>();
    FObservers = std::make_unique<TNyObserver>();
    TConfig::GetInstance()->ReadIni();
    ReadLanguageFileList();
}

QString TNyInfo::ServerConfigFilePath() const {
    return Folders::server() + "server.xml";
}

void TNyInfo::ReadLanguageFileList() {
    FLanguageFileList.clear();
    for (const QFileInfo& file :
         QDir(LangDir()).entryInfoList({"*.ini"}, QDir::Files, QDir::Name | QDir::IgnoreCase))
        FLanguageFileList += file.completeBaseName();
}

void TNyInfo::ShutdownApplication() {
    QMetaObject::invokeMethod(qApp, &QCoreApplication::quit, Qt::QueuedConnection);
}

void TNyInfo::ReadCurrentLanguage() {
    SetCurrentLanguage(IniFile(GetCustomIniPath()).ReadString("General", "Language", "English"));
}

void TNyInfo::DetermineIsVetVersion() {
    FIsVetVersion = IniFile(CommonAppDataDir() + "ImportToDicom.ini").SectionExists("Species");
}

QString TNyInfo::GetNyLauncherPath() {
    if (!FNyLauncherPath.isEmpty()) return FNyLauncherPath;
    // Most installations have no launcher: one line in the log is enough.
    const auto logOnce = [this](const QString& message, const QString& source = QString()) {
        if (!FLauncherFailureIsLogged) GetLogger()->LogError(message, source);
        FLauncherFailureIsLogged = true;
    };
    Module fennick("Fennick.dll");
    if (!fennick.load()) {
        logOnce("Could not load Fennick.dll", "TNyInfo.GetNyLauncherPath");
        return {};
    }
    if (const auto path = fennick.resolve<const char16_t* (*)()>("GetNyLauncherPath"))
        FNyLauncherPath = QString::fromUtf16(path());
    else
        logOnce("Couldn't load function GetNyLauncherPath.");
    return FNyLauncherPath;
}

QString TNyInfo::GetPersonalIniPath() const {
    return Folders::isMachineWide() ? Folders::personal() + "Settings.ini" : GetSettingsIniPath();
}

QString TNyInfo::GetApplicationIniPath() const {
    return CommonAppDataDir() + (Folders::isDiscEdition() ? "Pellam.ini" : "Tessaro.ini");
}

QString TNyInfo::LogFileName() const {
    return TLogger::DailyFileName(GetApplicationName());
}
