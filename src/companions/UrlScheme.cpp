#include "companions/UrlScheme.h"

#include <QDir>
#include <QFile>
#include <QStandardPaths>

#include "core/Files.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "platform/Program.h"

namespace {

constexpr char entryName[] = "tessaro-call.desktop";
constexpr char schemeType[] = "x-scheme-handler/tessarocall";

// Writes a path in quotation marks, as the command line of a desktop entry needs it. A backslash comes before
// special characters, and each backslash is written twice, as in every value of such a file. A single "%"
// would begin the place for an argument.
QString quoted(QString path) {
    path.replace("\\", "\\\\\\\\");
    for (const char* special : {"\"", "`", "$"}) path.replace(special, QString("\\\\") + special);
    return '"' + path.replace("%", "%%") + '"';
}

}  // namespace

QString UrlSchemeEntry(const QString& relay) {
    return QStringLiteral(
               "[Desktop Entry]\n"
               "Type=Application\n"
               "Name=%1\n"
               "NoDisplay=true\n"
               "Exec=%2 %u\n"
               "MimeType=%3;\n")
        .arg(Folders::productName(), quoted(relay), QString(schemeType));
}

void RegisterUrlScheme() {
    if (Folders::isDiscEdition() || !qEnvironmentVariableIsEmpty("TESSARO_ROOT")) return;
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::ApplicationsLocation) + '/';
    const QByteArray entry = UrlSchemeEntry(Folders::program() + "Relay").toUtf8();
    QFile present(folder + entryName);
    if (present.open(QFile::ReadOnly) && present.readAll() == entry) return;
    try {
        QDir().mkpath(folder);
        WriteFile(folder + entryName, entry);
        for (const auto& [program, arguments] :
             {std::pair<QString, QStringList>{"update-desktop-database", {folder}},
              {"xdg-mime", {"default", entryName, schemeType}}})
            if (!Program::find(program).isEmpty()) Program::start(program, arguments);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("RegisterUrlScheme", e);
    }
}
