/*
 * Ties places in server.xml to the members of a DcmConfiguration that hold their values, in one
 * table fixed at compile time. A row's function takes a configuration and returns a pointer to the
 * member, and the type of that pointer decides how DcmConfiguration.cpp parses and writes the
 * value. Load, Save and FollowUnchanged there walk the whole table, so a setting added here is
 * read, written and merged without further code. A setting without a row needs code of its own, as
 * the password and the routing rules have. The rows hold no values themselves, so all
 * configurations share them.
 */
#include "serveradmin/model/ConfigurationKeys.h"

#include <climits>

#include "serveradmin/model/DcmConfiguration.h"

using Configuration = DcmConfiguration;
using Value = ConfigurationKey::Value;

namespace {

// clang-format off
constexpr ConfigurationKey keys[] = {
    {"server", "general", "aetitle", [](Configuration& c) -> Value { return &c.server.general.aetitle; }},
    {"server", "general", "port", [](Configuration& c) -> Value { return &c.server.general.port; }, 1, 65535},
    {"server", "general", "imagebox", [](Configuration& c) -> Value { return &c.server.general.imagebox; }},
    {"server", "general", "database", [](Configuration& c) -> Value { return &c.server.general.database; }},
    {"server", "general", "storageformat", [](Configuration& c) -> Value { return &c.server.general.storageformat; }, 0, 1},
    {"server", "general", "storagexfer", [](Configuration& c) -> Value { return &c.server.general.storagexfer; }, 0, 5},

    {"server", "logging", "enabled", [](Configuration& c) -> Value { return &c.server.logging.enabled; }},
    {"server", "logging", "loglevel", [](Configuration& c) -> Value { return &c.server.logging.loglevel; }, 0, 60000},
    {"server", "logging", "logfile", [](Configuration& c) -> Value { return &c.server.logging.logfile; }},
    {"server", "logging", "maxsize", [](Configuration& c) -> Value { return &c.server.logging.maxsize; }, 1048576, 1048576000},
    {"server", "logging", "count", [](Configuration& c) -> Value { return &c.server.logging.count; }, 1, 1000},

    {"server", "control", "mode", [](Configuration& c) -> Value { return &c.server.control.mode; }, 0, 1},

    {"server", "assoccontrol", "mode", [](Configuration& c) -> Value { return &c.server.assoccontrol.mode; }, 0, 2},
    {"server", "assoccontrol", "configfile", [](Configuration& c) -> Value { return &c.server.assoccontrol.configfile; }},
    {"server", "assoccontrol", "profile", [](Configuration& c) -> Value { return &c.server.assoccontrol.profile; }},

    {"server", "advanced", "acsetimeout", [](Configuration& c) -> Value { return &c.server.advanced.acsetimeout; }, 0, 10000},
    {"server", "advanced", "dimsetimeout", [](Configuration& c) -> Value { return &c.server.advanced.dimsetimeout; }, 0, 10000},
    {"server", "advanced", "sendtimeout", [](Configuration& c) -> Value { return &c.server.advanced.sendtimeout; }, -1, 10000},
    {"server", "advanced", "receivetimeout", [](Configuration& c) -> Value { return &c.server.advanced.receivetimeout; }, -1, 10000},
    {"server", "advanced", "maxpdu", [](Configuration& c) -> Value { return &c.server.advanced.maxpdu; }, 4096, GetMaxPDULimit()},
    {"server", "advanced", "maxassociations", [](Configuration& c) -> Value { return &c.server.advanced.maxassociations; }, 1, 1000},
    {"server", "advanced", "thumbnailenabled", [](Configuration& c) -> Value { return &c.server.advanced.thumbnailenabled; }},
    {"server", "advanced", "thumbnailwidth", [](Configuration& c) -> Value { return &c.server.advanced.thumbnailwidth; }, 100, 300},
    {"server", "advanced", "multithreaded", [](Configuration& c) -> Value { return &c.server.advanced.multithreaded; }},
    {"server", "advanced", "ignoreparsingerrors", [](Configuration& c) -> Value { return &c.server.advanced.ignoreparsingerrors; }},
    {"server", "advanced", "enablehostlookup", [](Configuration& c) -> Value { return &c.server.advanced.enablehostlookup; }},
    {"server", "advanced", "uidpadding", [](Configuration& c) -> Value { return &c.server.advanced.uidpadding; }},
    {"server", "advanced", "oneimageperseries", [](Configuration& c) -> Value { return &c.server.advanced.oneimageperseries; }},
    {"server", "advanced", "enablenewvr", [](Configuration& c) -> Value { return &c.server.advanced.enablenewvr; }},
    {"server", "advanced", "disableCP246", [](Configuration& c) -> Value { return &c.server.advanced.disableCP246; }},
    {"server", "advanced", "datapadding", [](Configuration& c) -> Value { return &c.server.advanced.datapadding; }},
    {"server", "advanced", "filepadding", [](Configuration& c) -> Value { return &c.server.advanced.filepadding; }, 0, INT_MAX},
    {"server", "advanced", "itempadding", [](Configuration& c) -> Value { return &c.server.advanced.itempadding; }, 0, INT_MAX},
    {"server", "advanced", "grouplengthencoding", [](Configuration& c) -> Value { return &c.server.advanced.grouplengthencoding; }, 0, 3},
    {"server", "advanced", "encodingtype", [](Configuration& c) -> Value { return &c.server.advanced.encodingtype; }, 0, 1},
    {"server", "advanced", "addcharset", [](Configuration& c) -> Value { return &c.server.advanced.addcharset; }},
    {"server", "advanced", "charset", [](Configuration& c) -> Value { return &c.server.advanced.charset; }},

    {"overflow", "general", "mode", [](Configuration& c) -> Value { return &c.overflow.general.mode; }, 0, 1},
    {"overflow", "general", "maxdayslocal", [](Configuration& c) -> Value { return &c.overflow.general.maxdayslocal; }, 0, 10000},

    {"autorouting", "general", "enabled", [](Configuration& c) -> Value { return &c.autorouting.general.enabled; }},
    {"autorouting", "general", "mode", [](Configuration& c) -> Value { return &c.autorouting.general.mode; }, 0, 2},
    {"autorouting", "general", "aetitle", [](Configuration& c) -> Value { return &c.autorouting.general.aetitle; }},
    {"autorouting", "general", "connectiontimeout", [](Configuration& c) -> Value { return &c.autorouting.general.connectiontimeout; }, -1, 10000},
    {"autorouting", "general", "acsetimeout", [](Configuration& c) -> Value { return &c.autorouting.general.acsetimeout; }, 0, 10000},
    {"autorouting", "general", "dimsetimeout", [](Configuration& c) -> Value { return &c.autorouting.general.dimsetimeout; }, 0, 10000},
    {"autorouting", "general", "maxpdu", [](Configuration& c) -> Value { return &c.autorouting.general.maxpdu; }, 4096, GetMaxPDULimit()},
    {"autorouting", "general", "multithreaded", [](Configuration& c) -> Value { return &c.routing.multithreaded; }, 0, 0, {}, true},
    {"autorouting", "general", "maxassociations", [](Configuration& c) -> Value { return &c.routing.maxassociations; }, 1, 1000},
    {"autorouting", "general", "waittime", [](Configuration& c) -> Value { return &c.routing.waittime; }, -1, 1000000, -1},
    {"autorouting", "general", "retries", [](Configuration& c) -> Value { return &c.routing.retries; }, 0, 1000, 0},
    {"autorouting", "general", "jpegquality", [](Configuration& c) -> Value { return &c.autorouting.general.jpegquality; }, 1, 100},
    {"autorouting", "general", "j2kratio", [](Configuration& c) -> Value { return &c.autorouting.general.j2kratio; }, 1, 1000},
    {"autorouting", "general", "createinstanceuid", [](Configuration& c) -> Value { return &c.autorouting.general.createinstanceuid; }},
    {"autorouting", "general", "converttosc", [](Configuration& c) -> Value { return &c.autorouting.general.converttosc; }},

    {"autorouting", "logging", "enabled", [](Configuration& c) -> Value { return &c.autorouting.logging.enabled; }},
    {"autorouting", "logging", "loglevel", [](Configuration& c) -> Value { return &c.autorouting.logging.loglevel; }, 0, 60000},
    {"autorouting", "logging", "logfile", [](Configuration& c) -> Value { return &c.autorouting.logging.logfile; }},
    {"autorouting", "logging", "maxsize", [](Configuration& c) -> Value { return &c.autorouting.logging.maxsize; }, 1048576, 1048576000},
    {"autorouting", "logging", "count", [](Configuration& c) -> Value { return &c.autorouting.logging.count; }, 1, 1000},
};
// clang-format on

}  // namespace

// A number's row needs its bounds: they default to 0 and 0, so without them nothing but 0 would be
// accepted. Rows for texts and switches leave them out, because only the numeric readers look at
// them. A uint16_t member also relies on them to survive the cast after parsing, which is why the
// port ends at 65535. Where `absent` is set, a missing value overrides what the object held: a
// file without waittime turns a former 20 into -1, whereas a file without connectiontimeout leaves
// a former 20 alone.
std::span<const ConfigurationKey> ConfigurationKeys() {
    // The span refers to the static array itself, so it and the addresses of its rows stay valid
    // as long as the program runs. The path in the file does not always match the path of the
    // member: multithreaded, maxassociations, waittime and retries of autorouting/general point
    // into `routing`, so go through the row's function instead of deriving the member from the
    // names.
    return keys;
}

// All three parts are needed, since an attribute's name alone is ambiguous: "mode" stands in
// server/control with the bounds 0 to 1, in server/assoccontrol with 0 to 2, and also in
// overflow/general and autorouting/general. The result belongs to the table and must not be
// deleted. It describes the setting only; to reach a value, pass a configuration to the row's
// function.
const ConfigurationKey* FindConfigurationKey(const std::string& section, const std::string& group,
                                             const std::string& attribute) {
    // The std::string on one side makes these comparisons of text, not of addresses. They are
    // exact, so "disablecp246" does not find "disableCP246". The loop variable has to be a
    // reference, because its address is returned: the address of a copy would be invalid as soon
    // as the loop moved on.
    for (const ConfigurationKey& key : ConfigurationKeys())
        if (key.section == section && key.group == group && key.attribute == attribute) return &key;
    // Also reached for the password and for the attributes of a routing rule, which have no row,
    // so a caller must test the result before using it.
    return nullptr;
}
