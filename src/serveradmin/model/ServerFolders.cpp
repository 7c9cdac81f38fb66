/*
 * Supplies the folders and files of the server and brings paths into the stored form: forward
 * slashes, and one at the end of a folder. Other functions append names directly and rely on that
 * slash.
 */
#include "serveradmin/model/ServerFolders.h"

#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <algorithm>

#include "platform/Folders.h"
#include "platform/MachineSettings.h"

std::string GetConfigurationPath() {
    return StoredFolder(
        MachineSettings::value(MachineSettings::productKey, "ConfigurationPath").toStdString());
}

std::string GetServerPath() {
    return Folders::server().toStdString();
}

std::string GetLogPath() {
    return GetConfigurationPath() + "Logs/";
}

std::string GetProgramPath() {
    return Folders::program().toStdString();
}

std::string GetDefaultDatabasePath() {
    return Folders::database().toStdString();
}

std::string GetConfigurationFile() {
    return GetServerPath() + "server.xml";
}

// An empty folder stays empty; a slash would turn it into the root.
std::string AddTrailingBackslash(const std::string& folder) {
    return folder.empty() || folder.back() == '/' || folder.back() == '\\' ? folder : folder + '/';
}

std::string StoredFolder(const std::string& text) {
    return StoredPath(AddTrailingBackslash(text));
}

std::string StoredPath(std::string text) {
    std::replace(text.begin(), text.end(), '\\', '/');
    return text;
}

// Keeps absolute paths, but takes only the name from relative ones: "old\list.xml" with the folder
// "/srv/x/" gives "/srv/x/list.xml". The same happens to a path in an installation's Logs or
// Server folder that does not exist here. An empty text stays empty.
std::string StoredFile(const std::string& text, const std::string& folder) {
    const std::string path = StoredPath(text), name = path.substr(path.rfind('/') + 1);
    const QString place = QString::fromStdString(path.substr(0, path.size() - name.size()));
    static const QRegularExpression ofInstallation(
        R"(/(\.local/share/Tessaro|var/lib/Tessaro|data)/(Logs|Server)/$)");
    const bool isOfCopy = place.contains(ofInstallation) && !QFile::exists(place);
    return path.empty() || (path[0] == '/' && !isOfCopy) ? path : folder + name;
}

bool CreateDirectoryPath(const std::string& folder, bool withParents) {
    const QString path = QString::fromStdString(StoredFolder(folder));
    if (!QDir::isAbsolutePath(path)) return false;
    if (!QDir(path).exists() && !(withParents ? QDir().mkpath(path) : QDir().mkdir(path))) return false;
    // Creating files in a folder needs both rights, so an existing folder without them fails too.
    return access(QFile::encodeName(path).constData(), W_OK | X_OK) == 0;
}
