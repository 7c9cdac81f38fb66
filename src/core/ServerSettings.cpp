#include "core/ServerSettings.h"

#include <tinyxml.h>

#include <QFile>
#include <QRegularExpression>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Texts.h"
#include "platform/Folders.h"

namespace {

const QString Direct = "direct";

QString asFolder(const QString& path) {
    return path == Direct || path.endsWith('/') ? path : path + '/';
}

// While the file is damaged, the server works with the last configuration that it could read. So this
// function then reads that configuration.
void loadWhatTheServerUses(TiXmlDocument& document, const QString& path) {
    if (document.LoadFile(QFile::encodeName(path).constData(), TIXML_ENCODING_UTF8)) return;
    const QString reason = path + ": " + QString::fromUtf8(document.ErrorDesc());
    if (!document.LoadFile(QFile::encodeName(Folders::lastServerConfiguration()).constData(),
                           TIXML_ENCODING_UTF8))
        throw Error(reason);
    TLogger::getInstance()->LogError(reason, "ReadServerConfig");
}

TiXmlElement& childOf(TiXmlNode* parent, const char* name) {
    TiXmlElement* const child = parent ? parent->FirstChildElement(name) : nullptr;
    if (!child) throw Error(QString("The element \"%1\" is missing").arg(name));
    return *child;
}

QString textOf(const TiXmlElement& element, const char* attribute, const QString& absent = QString()) {
    const char* const text = element.Attribute(attribute);
    return text ? QString::fromUtf8(text) : absent;
}

int numberOf(const TiXmlElement& element, const char* attribute) {
    bool ok = false;
    const int number = textOf(element, attribute).toInt(&ok);
    if (!ok) throw Error(QString("The attribute \"%1\" is no number").arg(attribute));
    return number;
}

// Where an element's "<" stands in the text that it was parsed from. TinyXML counts rows and columns from 1,
// a column for each byte in its legacy encoding.
qsizetype placeOf(const TiXmlElement& element, const QByteArray& text) {
    qsizetype at = 0;
    for (int row = 1; row < element.Row(); ++row) {
        at = text.indexOf('\n', at) + 1;
        if (at == 0) break;
    }
    at += element.Column() - 1;
    const QByteArray start = QByteArray("<") + element.Value();
    if (at < 0 || text.mid(at, start.size()) != start) throw Error("The place of an element was not found");
    return at;
}

// Replaces an attribute's value in the text of a start tag, and adds it when it is missing.
void setAttribute(QByteArray& tag, const QByteArray& name, const QString& value) {
    const QString quoted = '"' + value.toHtmlEscaped() + '"';
    QString text = QString::fromUtf8(tag);
    const QRegularExpression attribute("(\\s" + name + "\\s*=\\s*)(\"[^\"]*\"|'[^']*')");
    const QRegularExpressionMatch found = attribute.match(text);
    if (found.hasMatch())
        text.replace(found.capturedStart(2), found.capturedLength(2), quoted);
    else
        text.insert(text.indexOf(QRegularExpression("[\\s/>]")), " " + name + "=" + quoted);
    tag = text.toUtf8();
}

// The value behind "=" in a line of an older server.ini.
QString valueOfLine(const QString& line) {
    const qsizetype equals = line.indexOf('=');
    return equals < 0 ? QString() : line.mid(equals + 1).trimmed();
}

}  // namespace

TServerSettings::TServerSettings(const QString& defaultDatabasePath, const QString& configFilePath,
                                 const QString& serverDir)
    : ImageBoxDir(
          asFolder(defaultDatabasePath.trimmed().isEmpty() ? Folders::database() : defaultDatabasePath)),
      DatabaseDir(ImageBoxDir),
      FDefaultDir(ImageBoxDir),
      FConfigFilePath(configFilePath),
      FServerDir(serverDir) {}

void TServerSettings::ReadServerConfig() {
    if (!QFile::exists(FConfigFilePath)) {
        GetLogger()->Log(LOG_WARNING, FConfigFilePath + " doesn't exist.");
        return;
    }
    try {
        TiXmlDocument document;
        loadWhatTheServerUses(document, FConfigFilePath);
        TiXmlElement* const root = document.RootElement();
        const TiXmlElement& general = childOf(&childOf(root, "server"), "general");
        // The server uses the same defaults for missing attributes.
        AETitle = textOf(general, "aetitle", "SERVER");
        ServerPort = textOf(general, "port", "104");
        const QString imageBox = textOf(general, "imagebox"), database = textOf(general, "database");
        ImageBoxDir = imageBox.isEmpty() ? FDefaultDir : asFolder(imageBox);
        DatabaseDir = database.isEmpty() ? ImageBoxDir : asFolder(database);
        ControlMode = numberOf(childOf(&childOf(root, "server"), "control"), "mode");
        const TiXmlElement& overflow = childOf(&childOf(root, "overflow"), "general");
        OverFlowMode = numberOf(overflow, "mode");
        OverFlowDays = numberOf(overflow, "maxdayslocal");
    } catch (const Error& e) {
        GetLogger()->LogException("ReadServerConfig", e);
    }
}

void TServerSettings::ReadAETAndPortFromIni(const QString& serverIniPath) {
    QFile file(serverIniPath);
    if (!file.exists()) {
        GetLogger()->Log(LOG_WARNING, serverIniPath + " does not exist.");
        return;
    }
    if (!file.open(QIODevice::ReadOnly)) {
        GetLogger()->LogException("ReadAETAndPortFromServerIni",
                                  Error(serverIniPath + ": " + file.errorString()));
        return;
    }
    for (QString line : DecodeFileText(file.readAll()).split('\n')) {
        if (line.endsWith('\r')) line.chop(1);
        if (line.startsWith("-aet"))
            AETitle = valueOfLine(line);
        else if (line.startsWith("Port"))
            ServerPort = valueOfLine(line);
    }
}

void TServerSettings::UpdateAETitleAndPortOnServerConfig() {
    QFile file(FConfigFilePath);
    if (!file.exists()) return;
    try {
        if (!file.open(QIODevice::ReadOnly)) throw Error(FConfigFilePath + ": " + file.errorString());
        const QByteArray bytes = file.readAll();
        const QByteArray mark = bytes.startsWith("\xEF\xBB\xBF") ? bytes.left(3) : QByteArray();
        const QByteArray text = bytes.mid(mark.size());
        TiXmlDocument document;
        document.SetTabSize(1);
        document.Parse(text.constData(), nullptr, TIXML_ENCODING_LEGACY);
        if (document.Error()) throw Error(FConfigFilePath + ": " + QString::fromUtf8(document.ErrorDesc()));

        // Changes only this start tag, so that the administrator's layout and comments stay as they are.
        const qsizetype start = placeOf(childOf(&childOf(document.RootElement(), "server"), "general"), text);
        const qsizetype end = text.indexOf('>', start);
        QByteArray tag = text.mid(start, end - start);
        setAttribute(tag, "aetitle", AETitle);
        setAttribute(tag, "port", ServerPort);
        WriteFile(FConfigFilePath, mark + text.left(start) + tag + text.mid(end));
    } catch (const Error& e) {
        GetLogger()->LogException("UpdateAETitleAndPortOnServerConfig", e);
    }
}

void TServerSettings::EnableHardDiskCaching(const QString& cacheFolder) {
    if (!CreateDirectoryLogged(cacheFolder)) {
        DisableHardDiskCaching();
        return;
    }
    ImageBoxDir = DatabaseDir = asFolder(cacheFolder);
}

void TServerSettings::DisableHardDiskCaching() {
    DatabaseDir = ImageBoxDir = Direct;
}
