/*
 * Carries the settings of an older installation over into a DcmConfiguration. The lines of
 * server.ini are first gathered in OldSettings. A few values are then applied directly, and the
 * rest is joined into one command line for ApplyOldServerOptions, which calls back
 * ReadOldAutoRoutingFile when that line names a routing file. RoutingSection collects a routing
 * rule key by key and adds it once all its values are there. CreateNewConfiguration goes another
 * way: it loads the present server.xml if there is one, changes title and port, and saves it.
 */
#include "serveradmin/model/OldConfiguration.h"

#include <QFileInfo>
#include <optional>

#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/OldServerOptions.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/TextUtilities.h"

namespace {

// The folder comes first: CreateDirectoryPath also tests that it can be written to, and without
// that no save is tried.
bool saveAsServerXml(DcmConfiguration& configuration) {
    return CreateDirectoryPath(GetServerPath()) && configuration.Save(GetConfigurationFile());
}

// The values of server.ini, before they are applied.
struct OldSettings {
    std::string aetitle, port, days, imageFolder, databaseFolder, password;
    std::string options;

    // A later line with the same key replaces the value, but parameter and AdminPassword lines add
    // to what is there: the parameters -v and -ta 30 become "-v -ta 30 ".
    void take(const std::string& line) {
        const auto begins = [&line](const char* text) { return line.rfind(text, 0) == 0; };
        const auto compact = [&line] { return GetLineValue(line, true); };
        const auto trimmed = [&line] { return GetLineValue(line, false); };
        if (begins("-aet"))
            aetitle = compact();
        else if (begins("Port"))
            port = compact();
        else if (begins("MaxDaysLocal"))
            days = compact();
        else if (begins("-od"))
            imageFolder = trimmed();
        else if (begins("-db"))
            databaseFolder = trimmed();
        else if (begins("parameter"))
            options += trimmed() + " ";
        else if (begins("AdminPassword"))
            password += compact();
        else
            takeOption(begins);
    }

    // With the title ARCHIVE, the options "+xy " and the port 104 the line ends in "-dw -aet
    // ARCHIVE +xy  104"; the double blank is lost when the line is split. An empty title leaves
    // out -aet as well, which would otherwise take the next word as its value.
    std::string commandLine() const {
        return "Quorin -dw" + (aetitle.empty() ? "" : " -aet " + aetitle) + " " + options + " " + port;
    }

private:
    // Only the switch itself is kept, not what follows it in the line. A line that matches nothing
    // is ignored.
    void takeOption(const auto& begins) {
        for (const char* option : {"+x=", "+xy", "+xs", "+xi", "-dhl"})
            if (begins(option)) {
                options += std::string(option) + " ";
                return;
            }
    }
};

// Reads the rules of an old routing file. The keys of one rule have its number. They can come in any order
// after the one with the sender's title.
class RoutingSection {
public:
    explicit RoutingSection(DcmRoutingList& routing) : m_routing(routing) { m_routing.Clear(); }

    void take(const KeyValueEntry& entry) {
        if (entry.key == "RETRIES")
            m_routing.SetRetries(entry.integer);
        else if (entry.key == "WAITTIME")
            m_routing.SetWaittime(entry.integer);
        else if (entry.key == "MULTITHREADED")
            m_routing.SetMultithreaded(entry.boolean);
        else if (entry.key == "MAXASSOCIATIONS")
            m_routing.SetMaxAssociations(entry.integer);
        else if (entry.key == "TRANSFERSYNTAX")
            takeCommonSyntax(entry.text);
        else if (!takeRuleKey(entry))
            return;
        // Needed after the common keys too: a TRANSFERSYNTAX that follows the other four values of
        // a rule is what completes it.
        addWhenComplete();
    }

private:
    struct Rule {
        int number = 0;
        // Optional, so that a value not read yet differs from one that is empty or 0.
        std::optional<std::string> filteraet, aetitle, host;
        std::optional<uint16_t> port;
        std::optional<E_TransferSyntax> syntax;
    };

    // Compares without blanks: the file's values have lost theirs, and the toolkit's names have some.
    static std::optional<E_TransferSyntax> routedSyntax(const std::string& text) {
        // Accepts the name or the UID: "Little Endian Implicit" is compared as
        // "LittleEndianImplicit". A syntax outside the routing list gives no result, even if the
        // toolkit knows it.
        for (const E_TransferSyntax syntax : GetRoutingTransferSyntaxes()) {
            std::string name = TransferSyntaxName(syntax);
            std::erase(name, ' ');
            if (text == name || text == DcmXfer(syntax).getXferID()) return syntax;
        }
        return {};
    }

    void takeCommonSyntax(const std::string& text) {
        // An unknown syntax leaves the former common one in force.
        if (const auto syntax = routedSyntax(text)) m_commonSyntax = syntax;
    }

    // False when the entry belongs to another rule than the one being read. That rule is then given up.
    bool takeRuleKey(const KeyValueEntry& entry) {
        static constexpr const char* names[] = {"EXPORTFILTERAET", "EXPORTAET", "EXPORTIP", "EXPORTPORT",
                                                "EXPORTTS"};
        for (const std::string name : names) {
            if (entry.key.find(name) == std::string::npos) continue;
            // A common syntax overrides those of the single rules, so their keys need not be read.
            if (name == "EXPORTTS" && m_commonSyntax) return true;
            // EXPORTPORT12 leaves "12", the number of the rule. A key without any digit belongs to
            // no rule and is passed over.
            const std::string number = entry.key.substr(name.size());
            if (number.find_first_of("0123456789") == std::string::npos) return true;
            return takeRuleValue(name, TextToInteger(number.c_str()), entry);
        }
        return true;
    }

    bool takeRuleValue(const std::string& name, int number, const KeyValueEntry& entry) {
        if (name == "EXPORTFILTERAET") {
            m_rule.number = number;
            m_rule.filteraet = entry.text;
            return true;
        }
        // After EXPORTFILTERAET2 a key EXPORTIP3 clears the rule. Without a sender's title nothing
        // can be added until the next EXPORTFILTERAET.
        if (number != m_rule.number) {
            m_rule = {};
            return false;
        }
        if (name == "EXPORTAET")
            m_rule.aetitle = entry.text;
        else if (name == "EXPORTIP")
            m_rule.host = entry.text;
        else if (name == "EXPORTPORT")
            m_rule.port = uint16_t(entry.integer);
        else if (const auto syntax = routedSyntax(entry.text))
            m_rule.syntax = syntax;
        return true;
    }

    void addWhenComplete() {
        const std::optional<E_TransferSyntax> syntax = m_commonSyntax ? m_commonSyntax : m_rule.syntax;
        if (!m_rule.filteraet || !m_rule.aetitle || !m_rule.host || !m_rule.port || !syntax) return;
        // AddRule may refuse the rule; it is dropped then, and reading goes on with an empty one.
        m_routing.AddRule(*m_rule.filteraet, *m_rule.aetitle, *m_rule.host, *m_rule.port, *syntax);
        m_rule = {};
    }

    // Not owned: the list must outlive this object.
    DcmRoutingList& m_routing;
    Rule m_rule;
    std::optional<E_TransferSyntax> m_commonSyntax;
};

}  // namespace

bool ConvertOldConfiguration(const std::string& path) {
    // Starts from the defaults, so nothing of a former server.xml is carried over.
    DcmConfiguration configuration;
    return ReadOldServerIni(configuration, path) && saveAsServerXml(configuration);
}

bool ReadOldServerIni(DcmConfiguration& configuration, const std::string& path) {
    std::vector<std::string> lines;
    if (!ReadTextLines(path, lines)) return false;
    OldSettings old;
    for (const std::string& line : lines) old.take(line);

    const int days = TextToInteger(old.days.c_str());
    // Without a positive number of days the overflow settings keep their defaults.
    if (days > 0) {
        configuration.overflow.general.mode = 1;
        configuration.overflow.general.maxdayslocal = days;
    }
    configuration.server.general.imagebox = old.imageFolder;
    // Without a folder of its own the database lies with the images.
    configuration.server.general.database = old.databaseFolder.empty() ? old.imageFolder : old.databaseFolder;
    if (const int port = TextToInteger(old.port.c_str()); port >= 1 && port <= 65535)
        configuration.server.general.port = uint16_t(port);
    if (!old.password.empty()) configuration.SetPassword(old.password);
    // Comes last, so an output directory among the options can still replace the folders set
    // above. The title reaches the configuration only through this line.
    ApplyOldServerOptions(configuration, old.commandLine());
    return true;
}

void ReadOldAutoRoutingFile(DcmConfiguration& configuration, const std::string& path) {
    std::vector<KeyValueSection> sections;
    ReadKeyValueFile(path, sections);
    for (const KeyValueSection& section : sections) {
        if (section.name != "AUTOROUTE") continue;
        // The constructor empties the rule list, so rules from before this section do not stay.
        // Without an AUTOROUTE section the list is left alone.
        RoutingSection routing(configuration.routing);
        for (const KeyValueEntry& entry : section.entries) routing.take(entry);
    }
}

bool AreTitleAndPort(const std::string& aetitle, const std::string& port) {
    const int number = TextToInteger(port.c_str());
    return !aetitle.empty() && aetitle.size() <= 16 && number >= 1 && number <= 65535;
}

bool CreateNewConfiguration(const std::string& aetitle, const std::string& port) {
    if (!AreTitleAndPort(aetitle, port)) return false;
    DcmConfiguration configuration;
    // Keeps all other settings. Without a file the defaults are written.
    if (QFileInfo::exists(QString::fromStdString(GetConfigurationFile())) && !configuration.LoadOwn())
        return false;
    configuration.server.general.aetitle = aetitle;
    // AreTitleAndPort has limited the number to 1 to 65535, so the cast loses nothing.
    configuration.server.general.port = uint16_t(TextToInteger(port.c_str()));
    return saveAsServerXml(configuration);
}
