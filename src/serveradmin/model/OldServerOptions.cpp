/*
 * Translates the command line of the old server into fields of DcmConfiguration. OldCommandLine
 * declares every option of the table to DCMTK's parser and splits and parses the line; the apply
 * functions then ask it for options by their long names, one function for each group of settings.
 * Nothing is applied unless the whole line could be parsed. Most fields whose option is absent
 * keep their value. Where options exclude each other, the order of the tests decides which one
 * wins, not their order in the line.
 */
#include "serveradmin/model/OldServerOptions.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/ofstd/ofcmdln.h>

#include <QFileInfo>
#include <QProcess>
#include <optional>
#include <vector>

#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/OldConfiguration.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/TextUtilities.h"

namespace {

// The number of values must be right: it tells the parser how many of the next words belong to the
// option. For -xf these are two, and with a smaller number the second would be taken for a
// parameter. Some options are listed only so that the line parses; no apply function asks for
// them.
struct Option {
    const char* name;
    const char* shortName = "";
    int values = 0;
};

// Every option that the old server knew: an unknown one makes the whole line unreadable.
constexpr Option options[] = {
    {"--multi-threaded", "-mt"},
    {"--fork"},
    {"--single-threaded"},
    {"--config-file", "-xf", 2},
    {"--prefer-explicit", "+x="},
    {"--prefer-implicit", "+xi"},
    {"--prefer-lossless", "+xs"},
    {"--prefer-jpeg8", "+xy"},
    {"--prefer-jpeg12", "+xx"},
    {"--prefer-j2k-lossless", "+xv"},
    {"--prefer-j2k", "+xw"},
    {"--prefer-rle", "+xr"},
    {"--accept-all", "+aa"},
    {"--accept-implicit", "+ai"},
    {"--acse-timeout", "-ta", 1},
    {"--dimse-timeout", "-td", 1},
    {"--aetitle", "-aet", 1},
    {"--enable-host-lookup", "-ehl"},
    {"--disable-host-lookup", "-dhl"},
    {"--max-pdu", "-pdu", 1},
    {"--uid-padding", "-up"},
    {"--auto-routing", "-ar", 1},
    {"--use-routingae", "-ur", 1},
    {"--log-scp", "-ls"},
    {"--log-scp-file", "-lsf", 1},
    {"--log-scp-level", "-lsl", 1},
    {"--verbose", "-v"},
    {"--debug", "-d"},
    {"--log-auto", "-la"},
    {"--log-auto-file", "-laf", 1},
    {"--log-auto-level", "-lal", 1},
    {"--output-directory", "-od", 1},
    {"--normal", "-B"},
    {"--bit-preserving", "+B"},
    {"--write-xfer-little", "+te"},
    {"--write-xfer-same", "+t="},
    {"--write-xfer-implicit", "+ti"},
    {"--write-xfer-jpeglossless", "+tj"},
    {"--write-xfer-j2klossless", "+tj2"},
    {"--write-xfer-rle", "+tr"},
    {"--one-image-per-series", "-ois"},
    {"--thumbnail-width", "-tw", 1},
    {"--enable-new-vr", "+u"},
    {"--disable-new-vr", "-u"},
    {"--disable-cp246", "-ui"},
    {"--ignore-errors", "-ipe"},
    {"--group-length-recalc", "+g="},
    {"--group-length-create", "+g"},
    {"--group-length-remove", "-g"},
    {"--length-explicit", "+e"},
    {"--length-undefined", "-e"},
    {"--padding-off", "-p"},
    {"--padding-create", "+p", 2},
    {"--default-filename", "-uf"},
    {"--hierarchic", "-dw"},
};

// The old scale rises with the detail of the log, the new one falls: 1 becomes 50000 and 4 becomes
// 10000. Level 2 and all numbers outside 0 to 5 give 30000.
int levelFromOld(int level) {
    switch (level) {
        case 0:
            return 60000;
        case 1:
            return 50000;
        case 3:
            return 20000;
        case 4:
            return 10000;
        case 5:
            return 0;
        default:
            return 30000;
    }
}

// Keeps a position in the parsed line: has() moves it to an option, and reading a value moves it
// on. Values must therefore be read before another option is looked up.
class OldCommandLine {
public:
    bool parse(const std::string& line) {
        // The port is a mandatory parameter, so a line without it is refused. Its value is not
        // read here.
        m_line.addParam("port");
        for (const Option& option : options)
            m_line.addOption(option.name, option.shortName, option.values, option.values ? "value" : "", "");
        std::vector<std::string> words;
        for (const QString& word : QProcess::splitCommand(QString::fromStdString(line)))
            words.push_back(word.toStdString());
        // The pointers are taken only when all words are stored. Growing the vector in between
        // would move the strings and leave earlier pointers dangling.
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        // The first word counts as the program's name and is skipped. A word that begins with @ is
        // not opened as a command file.
        return m_line.parseLine(int(arguments.size()), arguments.data(), OFCommandLine::PF_NoCommandFiles) ==
               OFCommandLine::PS_Normal;
    }

    bool has(const char* name) { return m_line.findOption(name); }

    std::optional<std::string> text(const char* name) {
        if (!has(name)) return {};
        return nextText();
    }
    // The next value of the option that was found last.
    std::optional<std::string> nextText() {
        // Stays null unless the parser delivers a value, so a missing one gives an empty optional.
        const char* value = nullptr;
        if (m_line.getValue(value) != OFCommandLine::VS_Normal || !value) return {};
        return value;
    }

    std::optional<int> number(const char* name) {
        // Absent and 0 stay different: without the option there is no number, and the caller keeps
        // its setting.
        const std::optional<std::string> value = text(name);
        return value ? std::optional(TextToInteger(value->c_str())) : std::nullopt;
    }

private:
    OFCommandLine m_line;
};

void applyNetwork(OldCommandLine& line, DcmConfiguration& configuration) {
    DcmConfiguration::Server::Advanced& advanced = configuration.server.advanced;
    DcmConfiguration::Server::AssocControl& control = configuration.server.assoccontrol;
    if (line.has("--multi-threaded") || line.has("--fork")) advanced.multithreaded = true;
    // Tested after the options for several threads, so it wins when both are given.
    if (line.has("--single-threaded")) advanced.multithreaded = false;

    // Later tests override earlier ones: a configuration file with its profile beats
    // --accept-implicit, which beats --accept-all.
    if (line.has("--accept-all")) control.mode = 0;
    if (line.has("--accept-implicit")) control.mode = 1;
    if (const auto file = line.text("--config-file")) {
        // The second value of --config-file. It must be fetched before any other lookup, and
        // without it the file is not used either.
        if (const auto profile = line.nextText()) {
            control.mode = 2;
            control.configfile = *file;
            control.profile = *profile;
        }
    }
    if (const auto seconds = line.number("--acse-timeout")) advanced.acsetimeout = *seconds;
    if (const auto seconds = line.number("--dimse-timeout")) advanced.dimsetimeout = *seconds;
    // A title that is empty or longer than 16 bytes is ignored. A valid one also becomes the
    // routing title, until --use-routingae names another.
    if (const auto title = line.text("--aetitle"); title && !title->empty() && title->size() <= 16)
        configuration.server.general.aetitle = configuration.autorouting.general.aetitle = *title;
    // Unlike the other switches here, this one is set in either case: without the option the
    // lookup is turned off.
    advanced.enablehostlookup = line.has("--enable-host-lookup");
    if (const auto bytes = line.number("--max-pdu")) advanced.maxpdu = *bytes;
    if (line.has("--uid-padding")) advanced.uidpadding = true;
}

void applyRouting(OldCommandLine& line, DcmConfiguration& configuration) {
    DcmConfiguration::AutoRouting& routing = configuration.autorouting;
    const std::optional<std::string> file = line.text("--auto-routing");
    // Without a routing file the other routing options have no effect.
    if (!file) return;
    // A bare name such as routing.ini is looked for in the program folder; a name with a slash or
    // backslash is used as given, with its backslashes turned into slashes.
    const bool hasFolder = file->find_first_of("\\/") != std::string::npos;
    ReadOldAutoRoutingFile(configuration, StoredPath(hasFolder ? *file : GetProgramPath() + *file));
    routing.general.enabled = true;
    if (const auto title = line.text("--use-routingae")) {
        routing.general.mode = 1;
        // Replaces the title that applyNetwork may have set, so applyNetwork has to run first.
        routing.general.aetitle = *title;
    }
    if (!line.has("--log-auto")) return;
    routing.logging.enabled = true;
    if (const auto level = line.number("--log-auto-level")) routing.logging.loglevel = levelFromOld(*level);
}

void applyLogging(OldCommandLine& line, DcmConfiguration::Logging& logging) {
    const bool verbose = line.has("--verbose"), debug = line.has("--debug");
    if (line.has("--log-scp") || verbose || debug) logging.enabled = true;
    // --debug wins over --verbose, and both win over --log-scp-level. A level alone sets loglevel
    // but does not turn the log on.
    if (debug)
        logging.loglevel = 0;
    else if (verbose)
        logging.loglevel = 10000;
    else if (const auto level = line.number("--log-scp-level"))
        logging.loglevel = levelFromOld(*level);
}

void applyStorage(OldCommandLine& line, DcmConfiguration::Server& server) {
    if (const auto folder = line.text("--output-directory")) {
        // The folder is taken relative to the program folder. Unless it exists there, both folders
        // stay as they were.
        const std::string path = StoredFolder(GetProgramPath() + *folder);
        if (QFileInfo(QString::fromStdString(path)).isDir())
            server.general.imagebox = server.general.database = path;
    }
    // Not a value for storagexfer but a mark: --write-xfer-same sets storageformat to 1 and leaves
    // storagexfer alone, while --write-xfer-rle sets them to 0 and 5.
    constexpr int asReceived = -1;
    static constexpr std::pair<const char*, int> syntaxes[] = {
        {"--write-xfer-little", 0},       {"--write-xfer-same", asReceived}, {"--write-xfer-implicit", 1},
        {"--write-xfer-jpeglossless", 2}, {"--write-xfer-j2klossless", 3},   {"--write-xfer-rle", 5}};
    // The loop does not stop at a match, so of several options the last in the table wins.
    for (const auto& [name, syntax] : syntaxes) {
        if (!line.has(name)) continue;
        server.general.storageformat = syntax == asReceived ? 1 : 0;
        if (syntax != asReceived) server.general.storagexfer = syntax;
    }
}

void applyEncoding(OldCommandLine& line, DcmConfiguration::Server::Advanced& advanced) {
    if (line.has("--one-image-per-series")) advanced.oneimageperseries = true;
    if (line.has("--disable-new-vr")) advanced.enablenewvr = false;
    if (line.has("--disable-cp246")) advanced.disableCP246 = true;
    if (line.has("--ignore-errors")) advanced.ignoreparsingerrors = true;
    // The last match wins: with both --group-length-create and --group-length-remove the result is
    // 1.
    if (line.has("--group-length-recalc")) advanced.grouplengthencoding = 3;
    if (line.has("--group-length-create")) advanced.grouplengthencoding = 2;
    if (line.has("--group-length-remove")) advanced.grouplengthencoding = 1;
    if (line.has("--length-undefined")) advanced.encodingtype = 1;
    // Explicit length wins over undefined length when both are given.
    if (line.has("--length-explicit")) advanced.encodingtype = 0;
    if (const auto filePadding = line.number("--padding-create")) {
        advanced.datapadding = true;
        advanced.filepadding = *filePadding;
        // The second value of --padding-create, read while the parser still stands at that option.
        advanced.itempadding = TextToInteger(line.nextText().value_or("0").c_str());
    }
}

}  // namespace

bool ApplyOldServerOptions(DcmConfiguration& configuration, const std::string& commandLine) {
    OldCommandLine line;
    // All parsing is done before the first change, so a refused line leaves the configuration
    // untouched.
    if (!line.parse(commandLine)) return false;
    applyNetwork(line, configuration);
    applyRouting(line, configuration);
    applyLogging(line, configuration.server.logging);
    applyStorage(line, configuration.server);
    applyEncoding(line, configuration.server.advanced);
    return true;
}
