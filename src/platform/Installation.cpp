#include "platform/Installation.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QLocale>
#include <QProcess>
#include <QRegularExpression>
#include <algorithm>
#include <cstddef>
#include <optional>

#include "platform/Folders.h"
#include "platform/InstanceLock.h"
#include "platform/Messages.h"
#include "platform/Program.h"
#include "platform/Rights.h"
#include "platform/SharedFolder.h"
#include "platform/StorageFolders.h"

namespace {

constexpr int standardPort = 104;
constexpr int defaultUserPort = 11112;
constexpr int lastPort = 65535;
constexpr int longestWaitMs = 30000;
constexpr char convertingMarker[] = "TESSARO_CONVERTS_SERVER_INI";

constexpr QFile::Permissions owner = QFile::ReadOwner | QFile::WriteOwner;

bool canListen(int port) {
    const int handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (handle < 0) return false;
    // With this option a port whose last connections are still closing counts as free, as it does for the
    // server.
    const int reuse = 1;
    setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_ANY);
    address.sin_port = htons(uint16_t(port));
    const bool free = bind(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                      listen(handle, 1) == 0;
    ::close(handle);
    return free;
}

// Reserves the port against installations that are prepared at the same moment, before any server listens.
// The reservation is a socket name that ends with this process: by then its server has the port.
bool reserve(int port) {
    const QByteArray name = "Tessaro-port-" + QByteArray::number(port);
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    std::copy(name.begin(), name.end(), address.sun_path + 1);  // behind a zero: a name without a file
    const socklen_t size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + size_t(name.size()));
    const int handle = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (handle < 0 || bind(handle, reinterpret_cast<const sockaddr*>(&address), size) == 0) return true;
    ::close(handle);
    return false;
}

// Puts a copy at its place in one step, so that nobody reads half of it.
bool copyOnce(const QString& source, const QString& target,
              std::optional<QFile::Permissions> permissions = std::nullopt) {
    if (QFileInfo::exists(target)) return true;
    if (!QFileInfo::exists(source)) return true;
    QFile from(source);
    SavedFile to(target);
    if (!from.open(QFile::ReadOnly) || !to.open(QFile::WriteOnly)) return false;
    if (permissions && !to.setPermissions(*permissions)) return false;
    const QByteArray content = from.readAll();
    return to.write(content) == content.size() && to.flush() && to.commit();
}

bool copyFromDisc() {
    const QString from = Folders::program(), to = Folders::data();
    return copyOnce(from + "OM.CFG", to + "OverlayMapping.script") &&
           copyOnce(from + "Pellam.ini", to + "Pellam.ini") &&
           copyOnce(from + "custom.ini", to + "custom.ini") &&
           copyOnce(from + "window_settings.json", to + "window_settings.json");
}

// The texts of a new installation: those of the desktop's language, else the English ones.
QString firstTexts() {
    const QLocale::Language language = QLocale(QLocale::system().uiLanguages().value(0)).language();
    const QString own = Folders::languages() + QLocale(language).nativeLanguageName() + ".ini";
    return QFileInfo::exists(own) ? own : Folders::languages() + "English.ini";
}

bool copyDefaults() {
    const QString from = Folders::defaults();
    const QFile::Permissions secret = Folders::isMachineWide() ? owner | QFile::ReadGroup : owner;
    QDirIterator files(from, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const QString source = files.next();
        const QString name = source.mid(from.size());
        const QString target =
            name.startsWith("Server/") ? Folders::server() + name.mid(7) : Folders::data() + name;
        // This file has the numbers that scramble stored passwords.
        const bool isSecret = name == "installation.ini";
        if (!Rights::makeFolder(QFileInfo(target).path()) ||
            !copyOnce(source, target, isSecret ? std::optional(secret) : std::nullopt))
            return false;
    }
    return copyOnce(firstTexts(), Folders::data() + "custom.ini");
}

// Has Steward convert the file. Steward calls prepare(), too, which returns at once because of
// `convertingMarker`.
bool convertOlderConfiguration(const QString& older) {
    QProcess steward;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(convertingMarker, "1");
    steward.setProcessEnvironment(environment);
    steward.start(Program::find("Steward.exe"), {"-c", older});
    return steward.waitForFinished(longestWaitMs) && steward.exitCode() == 0;
}

// The port in the settings that the server has used last; 0 when there are none.
int formerPort() {
    QFile file(Folders::lastServerConfiguration());
    if (!file.open(QFile::ReadOnly)) return 0;
    static const QRegularExpression port("port=\"(\\d+)\"");
    return port.match(QString::fromUtf8(file.readAll())).captured(1).toInt();
}

bool writeServerConfiguration() {
    const QString file = Folders::server() + "server.xml", older = Folders::server() + "server.ini";
    if (QFileInfo::exists(file)) return true;
    if (QFileInfo::exists(older) && convertOlderConfiguration(older)) return QFileInfo::exists(file);
    const QByteArray text = Installation::serverConfiguration(Installation::choosePort());
    SavedFile out(file);
    return out.open(QFile::WriteOnly) && out.write(text) == text.size() && out.flush() && out.commit();
}

}  // namespace

int Installation::choosePort() {
    // The server's last port counts as free, since the server may still be running there.
    const auto isFree = [former = formerPort()](int port) {
        return port == former || (canListen(port) && reserve(port));
    };
    // A trial installation never takes the standard port, whoever starts it.
    if (qEnvironmentVariableIsEmpty("TESSARO_ROOT") && isFree(standardPort)) return standardPort;
    for (int port = defaultUserPort; port <= lastPort; ++port)
        if (isFree(port)) return port;
    return 0;
}

QByteArray Installation::serverConfiguration(int port) {
    return QStringLiteral(
               "<Quorin>\n"
               "  <server>\n"
               "    <general aetitle=\"SERVER\" port=\"%1\" imagebox=\"\" database=\"\" />\n"
               "    <control mode=\"%2\" />\n"
               "  </server>\n"
               "  <overflow><general mode=\"0\" maxdayslocal=\"0\" /></overflow>\n"
               "  <autorouting><general waittime=\"30\" retries=\"3\" /></autorouting>\n"
               "</Quorin>\n")
        .arg(port)
        .arg(Folders::isMachineWide() ? 1 : 0)
        .toUtf8();
}

void Installation::closeFilesToOthers() {
    umask(Folders::isMachineWide() ? 007 : 077);
}

bool Installation::prepare(QString* error) {
    const auto refuse = [error](const QString& reason) {
        if (error) *error = reason;
        return false;
    };
    if (!Rights::leaveRoot()) return refuse("There is no account \"tessaro\" for this installation.");
    if (qEnvironmentVariableIsSet(convertingMarker)) return true;
    const QString data = Folders::data();
    if (!Rights::makeFolder(data) || !Rights::makeFolder(Folders::run()) ||
        access(QFile::encodeName(data), W_OK) != 0)
        return refuse(
            QStringLiteral("The data folder %1 cannot be written.").arg(data) +
            (Folders::isMachineWide()
                 ? " Only members of the group \"tessaro\" can use it: please ask the administrator."
                 : ""));

    InstanceLock setup(Messages::setupLock);
    if (!setup.lock(longestWaitMs))
        return refuse(QStringLiteral("The data folder %1 is not ready: %2").arg(data, setup.errorString()));

    // A missing disc or share leaves an empty folder or a link behind. When there is nothing at all, the
    // folder was deleted, and a new one may take its place.
    if (const QFileInfo box(QDir::cleanPath(Folders::database())); !box.exists() && !box.isSymLink())
        StorageFolders::forget(box.filePath());
    for (const QString& folder :
         {Folders::config(), Folders::hangings(), Folders::logs(), Folders::server(), Folders::database()})
        if (!StorageFolders::isMissing(folder) && !Rights::makeFolder(folder))
            return refuse(QStringLiteral("The folder %1 cannot be made.").arg(folder));
    // Leaves out folders in the data folder, which is the service account's home.
    for (const QString& folder : {Folders::userConfig(), Folders::userCache()})
        if (!folder.startsWith(data)) Rights::makePersonalFolder(folder);
    // The administrator's folder is made by the set-up, and by nobody else.
    if (!Folders::isMachineWide()) Rights::makeFolder(Folders::siteDiscFiles());
    // The disc's files are copied first, since the defaults replace no existing file.
    if ((Folders::isDiscEdition() && !copyFromDisc()) || !copyDefaults())
        return refuse(QStringLiteral("Default files cannot be copied to %1.").arg(data));
    return Folders::isDiscEdition() || writeServerConfiguration() ||
           refuse(QStringLiteral("%1server.xml cannot be written.").arg(Folders::server()));
}
