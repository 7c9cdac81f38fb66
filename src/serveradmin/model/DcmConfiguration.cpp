/*
 * Moves the settings between server.xml and a DcmConfiguration, and merges changes made elsewhere.
 * Load and Save walk the key table, where std::visit picks the reader or writer for the type of
 * the member; the password digest and the routing rules are handled beside it. LoadOwn falls back
 * on the copy that KeepOwn made earlier. Failures leave their reason in m_error, which a later
 * success does not clear, so look at the result first.
 */
#include "serveradmin/model/DcmConfiguration.h"

#include <QCryptographicHash>
#include <QFile>
#include <QFileInfo>

#include "platform/Folders.h"
#include "platform/SharedFolder.h"
#include "serveradmin/model/ConfigurationKeys.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/XmlParser.h"

namespace {

const char* const rootName = "Quorin";

std::string digestOf(const std::string& password) {
    return QCryptographicHash::hash(QByteArray::fromStdString(password), QCryptographicHash::Md5)
        .toHex()
        .toStdString();
}

void readNumber(const ConfigurationKey& key, const char* text, auto& value) {
    // The fallback is `absent` if the row has one, else the present value: a port of 70000 in the
    // file leaves 104 in place. The bounds keep the cast to uint16_t from cutting anything off.
    value =
        std::decay_t<decltype(value)>(ParseConfigInt(text, key.absent.value_or(value), key.lower, key.upper));
}

void readValue(const ConfigurationKey&, const char* text, std::string* value) {
    // Only a missing attribute keeps the old text; an empty one is taken over, since empty has a
    // meaning for some folders.
    if (text) *value = text;
}
void readValue(const ConfigurationKey&, const char* text, bool* value) {
    *value = ParseConfigBool(text, *value);
}
void readValue(const ConfigurationKey& key, const char* text, int* value) {
    readNumber(key, text, *value);
}
void readValue(const ConfigurationKey& key, const char* text, uint16_t* value) {
    readNumber(key, text, *value);
}

std::string writtenValue(const ConfigurationKey&, const std::string* value) {
    return *value;
}
std::string writtenValue(const ConfigurationKey& key, const bool* value) {
    if (key.flagAsDigit) return *value ? "1" : "0";
    return *value ? "true" : "false";
}
std::string writtenValue(const ConfigurationKey&, const int* value) {
    return std::to_string(*value);
}
std::string writtenValue(const ConfigurationKey&, const uint16_t* value) {
    return std::to_string(*value);
}

void readRules(const xmlparser& file, DcmConfiguration& configuration) {
    // Rules of an earlier load must go first, or they would stay and make AddRule refuse new ones
    // with the same pair of titles.
    configuration.routing.Clear();
    const int count = file.getNumberOfChilds("autorouting", "rules");
    for (int i = 0; i < count; ++i) {
        auto attribute = [&](const char* name) {
            return file.getChildAttribute("autorouting", "rules", i, name);
        };
        auto text = [&](const char* name) {
            // A std::string must not be made from null. The empty text then makes AddRule refuse a
            // rule without titles or host.
            const char* value = attribute(name);
            return std::string(value ? value : "");
        };
        const E_TransferSyntax syntax = TransferSyntaxFromText(text("syntax"));
        // The result is ignored on purpose of skipping: a refused rule is left out and the next
        // one is read. A missing or invalid port becomes the server's own, and an unsupported
        // syntax becomes implicit little endian.
        configuration.routing.AddRule(
            text("filteraet"), text("aetitle"), text("host"),
            uint16_t(ParseConfigInt(attribute("port"), configuration.server.general.port, 1, 65535)),
            IsRoutingTransferSyntax(syntax) ? syntax : EXS_LittleEndianImplicit);
    }
}

void writeRules(xmlparser& file, const DcmRoutingList& routing) {
    for (int i = 0; i < int(routing.rules.size()); ++i) {
        const DcmRoutingRule& rule = routing.rules[size_t(i)];
        // The element has to exist before its attributes are set, and adding one per pass keeps
        // its index equal to i.
        file.addChildToChild("autorouting", "rules", "rule");
        auto set = [&](const char* name, const std::string& value) {
            file.addAttributeToChildList("autorouting", "rules", i, name, value);
        };
        set("filteraet", rule.filteraet);
        set("aetitle", rule.aetitle);
        set("host", rule.host);
        set("port", std::to_string(rule.port));
        set("syntax", DcmXfer(rule.syntax).getXferID());
    }
}

}  // namespace

DcmConfiguration::DcmConfiguration() {
    // In an installation for all users the server is a service (1), since it belongs to none of them.
    server.control.mode = Folders::isMachineWide() ? 1 : 0;
    server.general.database = GetDefaultDatabasePath();
    server.logging.logfile = GetLogPath() + "dicom.log";
    server.assoccontrol.configfile = GetServerPath() + "setup.cfg";
    autorouting.logging.logfile = GetLogPath() + "autoroute.log";
}

bool DcmConfiguration::fail(const std::string& error) {
    SetError(error);
    return false;
}

bool DcmConfiguration::Load(const std::string& path) {
    if (!QFileInfo(QString::fromStdString(path)).isFile()) {
        Save(path);
        return fail("file '" + path + "' not found - default configuration created");
    }
    xmlparser file;
    if (!file.loadFile(path)) return fail("XML parser error while loading '" + path + "'");
    const char* root = file.getRootName();
    if (!root || std::string(root) != rootName)
        return fail(std::string("Not a valid XML configuration (root is not '") + rootName + "')");

    // Nothing is assigned before this point, so a file refused above leaves the values untouched.
    if (const char* digest = file.getAttribute("general", "password", "value")) m_passwordDigest = digest;
    for (const ConfigurationKey& key : ConfigurationKeys()) {
        const char* text = file.getAttribute(key.section, key.group, key.attribute);
        std::visit([&](auto* value) { readValue(key, text, value); }, key.value(*this));
    }
    // Comes after the keys, because a rule without a port takes server.general.port as just read.
    readRules(file, *this);
    return true;
}

bool DcmConfiguration::LoadOwn() {
    if (Load(GetConfigurationFile())) return true;
    const std::string reason = m_error, last = Folders::lastServerConfiguration().toStdString();
    // Without the test for the file, Load would create a missing copy from the present values. The
    // first reason is put back afterwards, since this Load may replace it.
    const bool isLoaded = QFileInfo(Folders::lastServerConfiguration()).isFile() && Load(last);
    m_error = reason;
    return isLoaded;
}

// The bytes are copied without being parsed, so call this only once the file has been loaded
// successfully.
void DcmConfiguration::KeepOwn() {
    QFile own(QString::fromStdString(GetConfigurationFile())), last(Folders::lastServerConfiguration());
    if (!own.open(QFile::ReadOnly)) return;
    const QByteArray text = own.readAll();
    if (last.open(QFile::ReadOnly) && last.readAll() == text) return;
    SavedFile copy(last.fileName());
    // A short write never reaches commit.
    if (copy.open(QFile::WriteOnly) && copy.write(text) == text.size()) copy.commit();
}

bool DcmConfiguration::Save(const std::string& path) {
    xmlparser file;
    file.setRoot(rootName);
    file.setAttribute("general", "password", "value", m_passwordDigest);
    for (const ConfigurationKey& key : ConfigurationKeys())
        file.setAttribute(
            key.section, key.group, key.attribute,
            std::visit([&](auto* value) { return writtenValue(key, value); }, key.value(*this)));
    writeRules(file, routing);
    return file.saveFile(path, &m_error);
}

// For example, if `before` has port 104 and `now` has 11112, an own 104 becomes 11112, but an own
// 105 stays. The parameters are copies because the table's functions need a configuration that is
// not const.
void DcmConfiguration::FollowUnchanged(DcmConfiguration before, DcmConfiguration now) {
    const auto follow = [](auto& own, const auto& former, const auto& present) {
        if (own == former) own = present;
    };
    for (const ConfigurationKey& key : ConfigurationKeys())
        std::visit(
            [&](auto* own) {
                using Value = decltype(own);
                follow(*own, *std::get<Value>(key.value(before)), *std::get<Value>(key.value(now)));
            },
            key.value(*this));
    // The list is compared as a whole: one rule changed here keeps all own rules.
    follow(routing.rules, before.routing.rules, now.routing.rules);
    follow(m_passwordDigest, before.m_passwordDigest, now.m_passwordDigest);
}

void DcmConfiguration::SetPassword(const std::string& password) {
    // The digest of an empty text is not empty, so HasPassword would be true without this case.
    m_passwordDigest = password.empty() ? std::string() : digestOf(password);
}

// An empty digest matches no password, not even an empty one, so ask HasPassword first.
bool DcmConfiguration::CheckPassword(const std::string& digest, const std::string& password) {
    return digest == digestOf(password);
}

std::string DcmConfiguration::ImageBoxFolder() const {
    const std::string& folder = server.general.imagebox;
    return folder.empty() ? GetDefaultDatabasePath() : StoredFolder(folder);
}

std::string DcmConfiguration::DatabaseFolder() const {
    return server.general.database.empty() ? ImageBoxFolder() : server.general.database;
}

// m_error is left out, so a failed call alone does not make two configurations differ.
bool DcmConfiguration::operator==(const DcmConfiguration& other) const {
    return m_passwordDigest == other.m_passwordDigest && server == other.server &&
           overflow == other.overflow && autorouting == other.autorouting && routing == other.routing;
}
