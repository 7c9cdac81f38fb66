#include "platform/Folders.h"

#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <memory>

#include "branding/vendor_api.h"
#include "platform/MachineSettings.h"
#include "platform/Module.h"

namespace {

constexpr char machineWideData[] = "/var/lib/Tessaro/";
constexpr char machineWideAdministration[] = "/etc/Tessaro/";

// Set while this process is the edition that runs from a disc; removes its folder at the end.
std::unique_ptr<QTemporaryDir>& discData() {
    static std::unique_ptr<QTemporaryDir> folder;
    return folder;
}

bool& discEdition() {
    static bool disc = false;
    return disc;
}

QString root() {
    return qEnvironmentVariable("TESSARO_ROOT");
}

QString folder(const QString& path) {
    return QDir::cleanPath(path) + '/';
}

QString inRoot(const char* name) {
    return folder(QDir(root()).absoluteFilePath(QString::fromLatin1(name)));
}

QString ofUser(QStandardPaths::StandardLocation location, const char* nameInRoot) {
    if (!root().isEmpty()) return inRoot(nameInRoot);
    return folder(QStandardPaths::writableLocation(location) + '/' + Folders::productName());
}

QString vendorName(const char* exportName) {
    Module vendor("vendor.dll");
    const auto name = vendor.load() ? vendor.resolve<getAppNameFunction>(exportName) : nullptr;
    return name ? QString::fromUtf8(name()) : QString();
}

}  // namespace

QString Folders::productName() {
    static const QString name = [] {
        const QString given = vendorName(isDiscEdition() ? "getAppPellamName" : "getAppName");
        if (!given.isEmpty()) return given;
        return isDiscEdition() ? QStringLiteral("Pellam") : QStringLiteral("Tessaro");
    }();
    return name;
}

void Folders::useDiscEdition() {
    discEdition() = true;
    discData() = std::make_unique<QTemporaryDir>(temp() + "data-XXXXXX");
}

bool Folders::isDiscEdition() {
    return discEdition();
}

QString Folders::program() {
    static const QString path = folder(QFileInfo(QFile::symLinkTarget("/proc/self/exe")).path());
    return path;
}

QString Folders::library() {
    return program() + "Library/";
}
QString Folders::languages() {
    return program() + "Lang/";
}
QString Folders::styles() {
    return program() + "Styles/";
}
QString Folders::defaults() {
    return program() + "Defaults/";
}
QString Folders::discFiles() {
    return program() + "Pellam/";
}

QString Folders::data() {
    if (discData()) return folder(discData()->path());
    if (!root().isEmpty()) return inRoot("data");
    if (isMachineWide()) return machineWideData;
    return ofUser(QStandardPaths::GenericDataLocation, "data");
}

QString Folders::config() {
    return data() + "Config/";
}
QString Folders::hangings() {
    return data() + "Hangings/";
}
QString Folders::logs() {
    return data() + "Logs/";
}
QString Folders::siteDiscFiles() {
    return administration() + "Pellam/";
}
// An administrator can have put it elsewhere.
QString Folders::server() {
    const QString path = MachineSettings::value(MachineSettings::productKey, "ConfigurationPath");
    return folder(QDir::fromNativeSeparators(path)) + "Server/";
}
QString Folders::lastServerConfiguration() {
    return server() + "server.xml.last";
}
QString Folders::database() {
    return data() + "Tessaro_Database/";
}
// Also a second start from a disc finds the first, whose data folder is its own.
QString Folders::run() {
    return (isDiscEdition() ? userCache() : data()) + "Run/";
}

QString Folders::administration() {
    return isMachineWide() ? machineWideAdministration : data();
}
QString Folders::personal() {
    return isMachineWide() ? userConfig() : data();
}

QString Folders::userConfig() {
    return ofUser(QStandardPaths::GenericConfigLocation, "user");
}
QString Folders::userCache() {
    return ofUser(QStandardPaths::GenericCacheLocation, "cache");
}
QString Folders::documents() {
    return ofUser(QStandardPaths::DocumentsLocation, "documents");
}

QString Folders::temp() {
    const QString path = userCache() + "temp/";
    if (!QFileInfo::exists(path)) {
        QDir().mkpath(path);
        QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    return path;
}

bool Folders::isMachineWide() {
    return !isDiscEdition() && root().isEmpty() && QFileInfo(machineWideData).isDir();
}
