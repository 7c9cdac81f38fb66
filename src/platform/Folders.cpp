/*
 * Works out where an installation keeps its files. data() makes the main choice, in this order:
 * the disc edition's guest folder, the folder under TESSARO_ROOT, the machine-wide folder if it
 * exists, and last the user's own data folder. Many other paths are built on its result.
 * useDiscEdition() has to run before the rest, because productName() and program() keep their
 * first answer for the life of the process, while the other paths are put together again at each
 * call.
 */
#include "platform/Folders.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>
#include <QTemporaryFile>
#include <memory>

#include "branding/vendor_api.h"
#include "platform/MachineSettings.h"
#include "platform/Module.h"
#include "platform/OwnedFolder.h"
#include "platform/Rights.h"

namespace {

constexpr char machineWideData[] = "/var/lib/Tessaro/";
constexpr char machineWideAdministration[] = "/etc/Tessaro/";

bool& discEdition() {
    static bool disc = false;
    return disc;
}

QString root() {
    return qEnvironmentVariable("TESSARO_ROOT");
}

// Gives paths one form, to which names can be appended directly: "/a//b/" and "/a/b" both become
// "/a/b/".
QString folder(const QString& path) {
    return QDir::cleanPath(path) + '/';
}

// A relative TESSARO_ROOT is resolved against the current directory, so the result is absolute
// either way.
QString inRoot(const char* name) {
    return folder(QDir(root()).absoluteFilePath(QString::fromLatin1(name)));
}

// Under TESSARO_ROOT the product name is left out: with the root /tmp/t, userCache() is
// /tmp/t/cache/.
QString ofUser(QStandardPaths::StandardLocation location, const char* nameInRoot) {
    if (!root().isEmpty()) return inRoot(nameInRoot);
    return folder(QStandardPaths::writableLocation(location) + '/' + Folders::productName());
}

// Whether the path is, or becomes, a folder of this user alone that takes files: a home can be missing,
// closed or full.
bool isUsable(const QString& path) {
    constexpr int enough = 1 << 20;
    // The trailing slash has to go: with it, lstat would follow a symbolic link, and a link to a
    // folder would pass the check below.
    const QByteArray name = QFile::encodeName(QDir::cleanPath(path));
    QDir().mkpath(QFileInfo(path.chopped(1)).path());
    ::mkdir(name, 0700);
    struct stat found = {};
    if (lstat(name, &found) != 0 || !S_ISDIR(found.st_mode) || found.st_uid != getuid() ||
        ::chmod(name, 0700) != 0)
        return false;
    // The trial file of 1 MiB shows that the place has room, and flush() brings out an error that
    // buffering could hide. The file is deleted when the function returns.
    QTemporaryFile file(path + "XXXXXX");
    return file.open() && file.write(QByteArray(enough, 0)) == enough && file.flush();
}

// The folder for all that the disc edition writes: it is a guest on this computer and leaves nothing behind.
class GuestFolder {
public:
    GuestFolder() {
        const QString name = Folders::productName();
        const QString home = root().isEmpty()
                                 ? QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation)
                                 : inRoot("cache");
        const QString session = qEnvironmentVariable("XDG_RUNTIME_DIR", "/nowhere");
        // All users share the temporary folder, so the name there carries the user's number, as in
        // "Pellam-1000".
        const QString own = name + '-' + QString::number(getuid());
        for (const QString& place : {folder(home + '/' + name), folder(session + '/' + name),
                                     folder(QDir::tempPath() + '/' + own)}) {
            if (isUsable(place)) {
                m_place = place;
                break;
            }
            QDir().rmdir(place);  // only when it is empty
        }
        OwnedFolder::removeAbandoned(m_place + dataPrefix);
        if (m_data.make(m_place + dataPrefix)) m_path = m_data.path();
    }
    // The place itself goes only when no other "data-" folder is left in it, since another running
    // disc edition may be using one. The own data folder must therefore be removed before the
    // listing.
    ~GuestFolder() {
        QDir(m_path).removeRecursively();
        m_data.giveAway();
        if (QDir(m_place).entryList({QString(dataPrefix) + '*'}, QDir::Dirs).isEmpty())
            QDir(m_place).removeRecursively();
    }

    const QString& place() const { return m_place; }
    const QString& data() const { return m_path; }

private:
    static constexpr char dataPrefix[] = "data-";
    // Both values stay when no place is usable, and m_path also when make() fails. An empty path
    // would turn data() + "Config/" into a path relative to the current directory.
    QString m_place = "/nowhere/", m_path = "/nowhere/";
    OwnedFolder m_data;
};

// Set while this process is the disc edition.
std::unique_ptr<GuestFolder>& guest() {
    static std::unique_ptr<GuestFolder> folder;
    return folder;
}

// Empty when the module does not load or lacks the export, which makes productName() fall back to
// the built-in name. The text is copied into the QString while the module object still exists.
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
    // The flag must be set first: the GuestFolder constructor calls productName(), which would
    // otherwise settle on the ordinary edition's name for good.
    discEdition() = true;
    guest() = std::make_unique<GuestFolder>();
}

bool Folders::isDiscEdition() {
    return discEdition();
}

// For an executable /media/x/bin/viewer this gives /media/x/bin/, and in the disc edition
// /media/x/.
QString Folders::program() {
    // On a disc the viewer lies among its libraries, and its starter in the root.
    static const QString path =
        folder(QFileInfo(QFile::symLinkTarget("/proc/self/exe")).path() + (isDiscEdition() ? "/.." : ""));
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
    if (guest()) return guest()->data();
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
// An administrator can have moved the server's configuration.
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
// In the disc edition this folder is beside the data folder, which each start makes anew. So a second start
// finds the first.
QString Folders::run() {
    return (guest() ? guest()->place() : data()) + "Run/";
}

QString Folders::administration() {
    return isMachineWide() ? machineWideAdministration : data();
}
QString Folders::personal() {
    return isMachineWide() ? userConfig() : data();
}

QString Folders::userConfig() {
    // Settings and cache share the guest's data folder, so temp() lies in it too and is removed
    // with it.
    if (guest()) return guest()->data();
    return ofUser(QStandardPaths::GenericConfigLocation, "user");
}
QString Folders::userCache() {
    if (guest()) return guest()->data();
    return ofUser(QStandardPaths::GenericCacheLocation, "cache");
}
// Not redirected for the disc edition: what is saved here outlives the process.
QString Folders::documents() {
    return ofUser(QStandardPaths::DocumentsLocation, "documents");
}

QString Folders::temp() {
    const QString path = userCache() + "temp/";
    // Checked at each call, so a folder deleted in the meantime is made again. The path is
    // returned even if that fails, and a caller notices only when it opens a file there.
    if (!QFileInfo::exists(path)) Rights::makePersonalFolder(path);
    return path;
}

// The existence of the folder decides, not whether this user can write to it. A user without
// access thus gets no separate data folder unnoticed.
bool Folders::isMachineWide() {
    return !isDiscEdition() && root().isEmpty() && QFileInfo(machineWideData).isDir();
}
