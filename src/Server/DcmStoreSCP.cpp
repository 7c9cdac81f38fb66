/*
 * Starts and stops the storage server. Init loads the settings, checks the port, opens the
 * database, turns the settings into members and process-wide DCMTK switches, and starts
 * auto-routing; a failure of settings, port, database or routing ends it at once. OnListening then
 * opens the status pipe, whose callback reads the database. The steps depend on each other through
 * m_configuration and m_imageBox, so their order matters. Clean takes down users before what they
 * use: routing, status pipe, database, codecs.
 */
#include "Server/DcmStoreSCP.h"

#include <dcmtk/dcmnet/dcasccff.h>
#include <dcmtk/dcmnet/dcmtrans.h>
#include <dcmtk/dcmnet/dul.h>

#include <QCoreApplication>
#include <QDir>
#include <algorithm>
#include <cctype>
#include <charconv>

#include "Server/DcmAutoRouting.h"
#include "ServerLib/DcmModuleVersion.h"
#include "ServerLib/Loggers.h"
#include "codec/Codecs.h"
#include "platform/Messages.h"
#include "platform/StorageFolders.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/UidRoot.h"

namespace {

// Holds a log4cplus level as a number. InitLogging reads it to add the toolkit's own messages to
// the server's log file.
const char* const toolkitLogVariable = "TESSARO_DCMTKLOG";
// A database folder of this name means that nothing is registered.
const char* const noDatabase = "direct";
// Upper bound for the wait in initDatabase, so that the database cannot hold up the start without
// limit.
constexpr std::chrono::seconds longestSettling(10);

// The toolkit keys profiles by upper-case names without blanks, so a configured name takes that
// form before the lookup: "Store Images" becomes "STOREIMAGES".
std::string profileName(std::string name) {
    // The parameter is unsigned char because std::isspace is undefined for negative values, which
    // a plain char can give for non-ASCII bytes.
    std::erase_if(name, [](unsigned char c) { return std::isspace(c); });
    std::transform(name.begin(), name.end(), name.begin(),
                   [](unsigned char c) { return char(std::toupper(c)); });
    return name;
}

// Reads the profiles of associations. DCMTK 3.6.9 also asks whether they are those of a sender.
template <class ConfigurationFile>
OFCondition readProfiles(DcmAssociationConfiguration& profiles, const std::string& file) {
    // Decided at compile time by whether the three-argument call exists. This works only inside a
    // template: there the branch that does not fit is discarded, while in a plain function it
    // would be an error. OFFalse asks for the profiles of a receiver.
    if constexpr (requires { ConfigurationFile::initialize(profiles, "", OFFalse); })
        return ConfigurationFile::initialize(profiles, file.c_str(), OFFalse);
    else
        return ConfigurationFile::initialize(profiles, file.c_str());
}

}  // namespace

DcmStoreSCP::DcmStoreSCP() {
    // Copies the toolkit's table into a set, so that the class of an object can be looked up by
    // its UID.
    for (int i = 0; i < numberOfDcmImageSOPClassUIDs; ++i) m_imageSOPClasses.insert(dcmImageSOPClassUIDs[i]);
}

DcmStoreSCP::~DcmStoreSCP() = default;

// Does first what can keep the server from starting. The port comes before the database, since a second
// server must not look at what the first one is just writing.
OFCondition DcmStoreSCP::Init() {
    // Comes before loadSettings, the first step that can have a notice to tell.
    ServerNotice::Prepare();
    if (!loadSettings()) return EC_InternalError;
    if (!setUpPort()) return EC_IllegalParameter;
    if (!initDatabase()) return EC_InternalError;
    // Needs m_imageBox from initDatabase, and the port check before it: otherwise a second server
    // would delete the files that the first one is just receiving.
    emptyIncomingFolder();

    // The codecs have to be registered before InitAutoRouting starts the sending of files, which
    // may need to be converted.
    Codecs::registerAll();
    setUpAssociationControl();
    setUpHostLookup();
    setUpStorageSyntax();
    setUpNetworkMode();
    setUpParsing();
    logThumbnails();
    return InitAutoRouting();
}

// Settings are kept as good only now, since a server may not open every port. The status pipe opens after it:
// its answers mean that the server runs with these settings.
void DcmStoreSCP::OnListening() {
    // Settings that were read with an error are used for this run but not kept, so they do not
    // replace the last good ones.
    if (m_configuration.GetError().empty()) DcmConfiguration::KeepOwn();
    const OFCondition result = StartStatusServer();
    if (result.bad())
        OFLOG_WARN(getScpLogger(), "Cannot start status server (" << result.text() << ")");
    else
        OFLOG_DEBUG(getScpLogger(), "Status server started");
    OFLOG_INFO(getScpLogger(), "Server started");
}

void DcmStoreSCP::OnPortRefused(const std::string& reason) {
    const QString port = QString::number(GetPort()), text = QString::fromStdString(reason);
    // The cause is told from the wording alone. The text that setUpPort passes contains "in use"
    // and gives the notice of a taken port; another reason is shown as it is behind the number,
    // such as "104: Permission denied". Whoever changes the text in setUpPort must keep these
    // words.
    if (text.contains("in use"))
        ServerNotice::Tell(ServerNotice::portTaken, {port});
    else
        ServerNotice::Tell(ServerNotice::cannotStart, {port + ": " + text});
}

// Has three ways out: without an error the start goes on, with an error but usable values it goes
// on with a warning and a notice, and with nothing usable it ends. The log is opened after
// LoadOwn, since its file and level come from the configuration, and so a load error is reported
// only afterwards.
bool DcmStoreSCP::loadSettings() {
    ReadVersionInfo();
    const bool isLoaded = m_configuration.LoadOwn();
    InitLogging();
    OFLOG_INFO(getScpLogger(), m_version.productName << " (Version " << m_version.fileVersion << ")");
    logUidRoots();
    const std::string& error = m_configuration.GetError();
    if (error.empty()) return true;
    OFLOG_ERROR(getScpLogger(), "Cannot load configuration (" << error << ")");
    if (isLoaded) {
        OFLOG_WARN(getScpLogger(), "Use what could be read of it last");
        ServerNotice::Tell(ServerNotice::configurationDamaged,
                           {QString::fromStdString(GetConfigurationFile())});
    } else {
        // With default settings the server would store somewhere else, and nobody would notice.
        ServerNotice::Tell(ServerNotice::cannotStart, {QString::fromStdString(error)});
    }
    return isLoaded;
}

void DcmStoreSCP::setUpHostLookup() {
    // The toolkit would ask for host names on the accepting thread, where a silent name server stops all
    // reception.
    dcmDisableGethostbyaddr.set(OFTrue);
    const bool enabled = m_configuration.server.advanced.enablehostlookup;
    OFLOG_INFO(getScpLogger(), "Host lookup via reverse DNS is " << (enabled ? "enabled" : "disabled"));
}

void DcmStoreSCP::logThumbnails() const {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    if (advanced.thumbnailenabled)
        OFLOG_INFO(getScpLogger(), "Thumbnail creation enabled (width = " << advanced.thumbnailwidth << ")");
    else
        OFLOG_INFO(getScpLogger(), "Thumbnail creation disabled");
}

bool DcmStoreSCP::setUpPort() {
    const DcmConfiguration::Server& server = m_configuration.server;
    SetGeneralNetworkParameter(server.general.aetitle, true, server.general.port, false, 2762);
    SetDULNetworkParameter(uint32_t(server.advanced.acsetimeout), uint32_t(server.advanced.maxpdu), false,
                           server.advanced.multithreaded, uint32_t(server.advanced.maxassociations),
                           uint32_t(server.advanced.maxassociations));
    // GetPort gives the port set just above, so the parameters must be set before this check.
    if (IsPortInUse(GetPort())) {
        OFLOG_ERROR(getScpLogger(), "Cannot bind server to network port "
                                        << GetPort() << " (network port in use by other application)");
        // Takes the same way as a refusal at listening, so that the user gets the same notice in
        // both cases.
        OnPortRefused("network port in use by other application");
        return false;
    }
    OFLOG_INFO(getScpLogger(), "Bind server to network port " << GetPort());
    return true;
}

void DcmStoreSCP::ReadVersionInfo() {
    DcmModuleVersion version;
    version.Read(QCoreApplication::applicationFilePath().toStdString());
    // The values follow the order of the members of Version: product name, product version, file
    // version.
    m_version = {version.GetString("ProductName"), version.GetString("ProductVersion"),
                 version.GetString("FileVersion")};
}

void DcmStoreSCP::InitLogging() {
    using namespace dcmtk::log4cplus;
    // Loggers without a level of their own inherit that of the root, so all is silent until a
    // logger is given its level below. With logging disabled it stays so.
    Logger::getRoot().setLogLevel(OFF_LOG_LEVEL);
    // The folder must exist before the appender opens its file in it.
    CreateDirectoryPath(GetLogPath());
    const DcmConfiguration::Logging& logging = m_configuration.server.logging;
    if (!logging.enabled) return;

    const SharedAppenderPtr appender = MakeLogFileAppender(
        OFString(StoredFile(logging.logfile, GetLogPath()).c_str()), logging.maxsize, logging.count);
    OFLogger logger = getScpLogger();
    logger.addAppender(appender);
    logger.setLogLevel(logging.loglevel);

    const std::string text = qgetenv(toolkitLogVariable).trimmed().toStdString();
    if (text.empty()) return;
    int level = 0;
    // Takes the number at the start of the text, so "10000" sets the level DEBUG of log4cplus.
    // Text without a leading digit or minus sign, even "+10000", and a number too large for int
    // are reported and ignored.
    if (std::from_chars(text.data(), text.data() + text.size(), level).ec != std::errc()) {
        OFLOG_WARN(logger, toolkitLogVariable << " is no number (ignored)");
        return;
    }
    OFLogger toolkit = OFLog::getLogger("dcmtk");
    toolkit.setLogLevel(level);
    // Both loggers share one appender, which keeps the toolkit's messages in the same file and in
    // order with the server's own.
    toolkit.addAppender(appender);
}

void DcmStoreSCP::logUidRoots() const {
    const OFLogger logger = getScpLogger();
    const std::string root = GetUidRoot();
    OFLOG_TRACE(logger, "UID Root: " << root);
    OFLOG_TRACE(logger, "Study UID Root: " << root << ".12");
    OFLOG_TRACE(logger, "Series UID Root: " << root << ".13");
    OFLOG_TRACE(logger, "Instance UID Root: " << root << ".14");
    OFLOG_TRACE(logger, "Implementation Class UID: " << OFFIS_IMPLEMENTATION_CLASS_UID);
    OFLOG_TRACE(logger, "Implementation Version Name: " << OFFIS_DTK_IMPLEMENTATION_VERSION_NAME);
}

// Problems are thrown inside the try block, so that a folder that cannot be used and a failing
// DcmDatabase end in the same log line and notice.
bool DcmStoreSCP::initDatabase() {
    m_imageBox = m_configuration.ImageBoxFolder();
    const std::string database = m_configuration.DatabaseFolder();
    try {
        const auto isUsable = [](const std::string& folder) {
            // A missing folder can come back, and DcmDatabase waits for it.
            return StorageFolders::isMissing(QString::fromStdString(folder)) || CreateDirectoryPath(folder);
        };
        if (!isUsable(m_imageBox)) throw std::runtime_error("cannot access imagebox folder " + m_imageBox);
        // The name that stands for no database is no path, so no folder is made for it.
        if (database != noDatabase && !isUsable(database))
            throw std::runtime_error("cannot access database folder " + database);
        m_database = std::make_unique<Server::DcmDatabase>(database, m_imageBox);
        // The result of the wait is not looked at: after the time limit the server starts even
        // when the database has not settled yet.
        m_database->WaitUntilSettled(longestSettling);
        return true;
    } catch (const std::exception& error) {
        OFLOG_ERROR(getScpLogger(), "Database initialization failed: " << error.what());
        ServerNotice::Tell(ServerNotice::cannotStart, {error.what()});
        return false;
    }
}

// Mode 1 accepts implicit syntax only, mode 2 works by a profile from a file, and other values set
// nothing up here.
void DcmStoreSCP::setUpAssociationControl() {
    DcmConfiguration::Server::AssocControl& control = m_configuration.server.assoccontrol;
    m_implicitOnly = control.mode == 1;
    if (control.mode != 2) return;
    if (loadAssociationProfile()) {
        // The configured name is replaced by its normalized form, so that later lookups find the
        // profile without converting it again.
        control.profile = profileName(control.profile);
        OFLOG_INFO(getScpLogger(),
                   "Association configuration enabled; active profile is '" << control.profile << "'");
        return;
    }
    OFLOG_WARN(getScpLogger(),
               "Association configuration contained errors; accept all incoming associations");
    // Changes the settings in memory, so that code which asks for the mode later does not turn to
    // a profile that failed its checks.
    control.mode = 0;
}

// Runs all three checks even when the first has failed, so that the log names each problem at
// once. The result is true only when the file was read, the profile is known and it is valid for a
// receiver.
bool DcmStoreSCP::loadAssociationProfile() {
    const OFLogger logger = getScpLogger();
    const std::string file = StoredFile(m_configuration.server.assoccontrol.configfile, GetServerPath());
    const std::string profile = profileName(m_configuration.server.assoccontrol.profile);
    const OFCondition read = readProfiles<DcmAssociationConfigurationFile>(m_associationConfiguration, file);
    if (read.bad()) OFLOG_ERROR(logger, "Error reading config file '" << file << "' (" << read.text() << ")");
    const bool known = m_associationConfiguration.isKnownProfile(profile.c_str());
    if (!known) OFLOG_ERROR(logger, "Unknown configuration profile name: " << profile);
    const bool valid = m_associationConfiguration.isValidSCPProfile(profile.c_str());
    if (!valid)
        OFLOG_ERROR(logger, "Profile '" << profile
                                        << "' is not valid for SCP use, duplicate abstract syntaxes found.");
    return read.good() && known && valid;
}

void DcmStoreSCP::setUpStorageSyntax() {
    // The setting storagexfer is an index into this table: 0 gives explicit little endian, 3 gives
    // JPEG 2000 lossless. Reordering the entries would change the meaning of configurations that
    // are already saved. The compressed choices are lossless.
    static constexpr E_TransferSyntax choices[] = {EXS_LittleEndianExplicit, EXS_LittleEndianImplicit,
                                                   EXS_JPEGProcess14SV1,     EXS_JPEG2000LosslessOnly,
                                                   EXS_JPEGLSLossless,       EXS_RLELossless};
    if (m_configuration.server.general.storageformat == 1) {
        m_storageSyntax = EXS_Unknown;
        OFLOG_INFO(getScpLogger(), "Store files with received transfer syntax");
        return;
    }
    m_storageSyntax = choices[m_configuration.server.general.storagexfer];
    OFLOG_INFO(getScpLogger(), "Store files as '" << DcmXfer(m_storageSyntax).getXferName() << "'");
}

void DcmStoreSCP::setUpNetworkMode() {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    m_dimseTimeout = advanced.dimsetimeout;
    // A timeout of 30 gives non-blocking mode with 30 seconds, while 0 or less gives blocking
    // mode, where the timeout does not count.
    m_blockingMode = m_dimseTimeout > 0 ? DIMSE_NONBLOCKING : DIMSE_BLOCKING;
    if (m_blockingMode == DIMSE_BLOCKING)
        OFLOG_INFO(getScpLogger(), "Enable blocking network mode");
    else
        OFLOG_INFO(getScpLogger(),
                   "Enable non-blocking network mode (DIMSE timeout is " << m_dimseTimeout << " seconds)");
    // The socket timeouts are set in both modes, for the whole process, and so hold for sending by
    // auto-routing too.
    dcmSocketSendTimeout.set(advanced.sendtimeout);
    dcmSocketReceiveTimeout.set(advanced.receivetimeout);
}

void DcmStoreSCP::setUpParsing() {
    const OFLogger logger = getScpLogger();
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    dcmEnableUnknownVRGeneration.set(advanced.enablenewvr);
    dcmEnableUnlimitedTextVRGeneration.set(advanced.enablenewvr);
    OFLOG_INFO(logger, (advanced.enablenewvr ? "Enable new VRs" : "Disable new VRs"));
    // This switch and the next are only ever turned on here; when the setting is off, the
    // toolkit's default stays.
    if (advanced.disableCP246) {
        dcmEnableCP246Support.set(OFFalse);
        // FileStructure examines files on its own, so it must treat unknown elements as the
        // toolkit does. Change both together.
        FileStructure::setUnknownAsInFile(true);
        OFLOG_INFO(
            logger,
            "Handling of UN elements with undefined length like a normal explicit VR SQ element (Disable "
            "CP-246)");
    }
    if (advanced.ignoreparsingerrors) {
        dcmIgnoreParsingErrors.set(OFTrue);
        OFLOG_INFO(logger, "Parsing errors when reading datasets are ignored");
    }
}

void DcmStoreSCP::emptyIncomingFolder() {
    // In a folder without the mark nothing is deleted or created.
    if (!StorageFolders::isMarked(QString::fromStdString(m_imageBox))) return;
    // What lies here was left by a former run, since no association is open yet. The path relies
    // on m_imageBox ending with "/": without it, "/data/box" would give "/data/box.incoming",
    // outside the box.
    QDir(QString::fromStdString(m_imageBox + ".incoming")).removeRecursively();
    makeIncomingFolder();
}

void DcmStoreSCP::makeIncomingFolder() const {
    const QString box = QString::fromStdString(m_imageBox);
    // QDir::mkdir does not create missing parents, so a box that has vanished is not made anew
    // here. An existing folder makes it return false, which does no harm.
    if (StorageFolders::isMarked(box)) QDir(box).mkdir(".incoming");
}

OFCondition DcmStoreSCP::InitAutoRouting() {
    DcmAutoRouting* routing = DcmAutoRouting::GetInstance();
    if (!routing) return EC_MemoryExhausted;
    if (!routing->Init(m_configuration, m_version.productName, m_version.productVersion,
                       m_version.fileVersion)) {
        OFLOG_ERROR(getScpLogger(), "Could not init auto-routing (auto-routing disabled)");
        return EC_IllegalCall;
    }
    // Routing that is switched off is no error, and its threads are not started.
    if (!routing->IsEnabled()) return EC_Normal;
    if (!routing->Start()) {
        OFLOG_ERROR(getScpLogger(), "Could not start auto-routing (auto-routing disabled; check log)");
        return EC_IllegalCall;
    }
    OFLOG_INFO(getScpLogger(), "Auto-routing started");
    return EC_Normal;
}

OFCondition DcmStoreSCP::StartStatusServer() {
    // Makes a repeated call replace the running server instead of opening the pipe twice.
    StopStatusServer();
    m_statusServer = std::make_unique<DcmStatusServer>(&DcmBaseSCP::RequestStop, !m_serviceMode,
                                                       [this] { return m_database->GetProblem(); });
    return m_statusServer->Start(Messages::statusPipe) ? EC_Normal : EC_IllegalCall;
}

void DcmStoreSCP::StopStatusServer() {
    // Makes further calls harmless, which is needed because the server also calls this in Clean.
    if (!m_statusServer) return;
    if (m_statusServer->Stop(-1))
        OFLOG_DEBUG(getScpLogger(), "Status server stopped");
    else
        OFLOG_ERROR(getScpLogger(), "Failed to stop status server");
    m_statusServer.reset();
}

OFCondition DcmStoreSCP::Clean() {
    if (DcmAutoRouting* routing = DcmAutoRouting::GetInstance()) {
        // Routing converts files with the codecs, so it has to stop before Codecs::cleanup.
        routing->Stop();
        OFLOG_INFO(getScpLogger(), "Auto-routing stopped");
        DcmAutoRouting::ReleaseInstance();
    }
    // Must come before the reset of the database, which the callback of the status server uses.
    StopStatusServer();
    m_database.reset();
    Codecs::cleanup();
    OFLOG_INFO(getScpLogger(), m_version.productName << " stopped");
    return EC_Normal;
}
