/*
 * Runs the forwarding of received objects to further nodes in a thread of its own. Init takes over
 * the settings and rules, Start begins the thread, and Run lets the process list work after each
 * pause of 100 ms until Stop sets the request and joins. Meanwhile the associations' threads come
 * in through RegisterAssociation, AddFile and AssociationFinished, which work on the same list. An
 * association is registered only when routing is enabled and its calling AE title matches a rule,
 * and the later calls depend on that.
 */
#include "Server/DcmAutoRouting.h"

#include <dcmtk/dcmnet/dcmtrans.h>
#include <dcmtk/dcmnet/dul.h>

#include <memory>
#include <system_error>

#include "ServerLib/Loggers.h"
#include "serveradmin/model/ServerFolders.h"

namespace {

constexpr int cycleMs = 100;

// Guards making and deleting the instance, not the use of it.
std::mutex instanceMutex;
std::unique_ptr<DcmAutoRouting> instance;

void configureRoutingLogger(const DcmConfiguration::Logging& logging) {
    OFLogger logger = getScuLogger();
    // Appenders of an earlier Init would otherwise stay, and each line would be logged more than
    // once.
    logger.removeAllAppenders();
    logger.addAppender(MakeLogFileAppender(StoredFile(logging.logfile, GetLogPath()).c_str(), logging.maxsize,
                                           logging.count));
    logger.setLogLevel(logging.loglevel);
}

}  // namespace

DcmAutoRouting::~DcmAutoRouting() {
    Stop();
}

DcmAutoRouting* DcmAutoRouting::GetInstance() {
    const std::lock_guard lock(instanceMutex);
    if (!instance) instance = std::make_unique<DcmAutoRouting>();
    return instance.get();
}

void DcmAutoRouting::ReleaseInstance() {
    const std::lock_guard lock(instanceMutex);
    instance.reset();
}

bool DcmAutoRouting::Init(const DcmConfiguration& configuration, const std::string& productName,
                          const std::string& productVersion, const std::string& fileVersion) {
    if (configuration.autorouting.logging.enabled) configureRoutingLogger(configuration.autorouting.logging);
    OFLOG_INFO(getScuLogger(), productName << " " << productVersion << " - Auto-Routing module (Version "
                                           << fileVersion << ")");
    const int timeout = configuration.autorouting.general.connectiontimeout;
    // A timeout of 0 or less becomes DcmStoreSCU::longestTry, while 30 stays 30. The variable is
    // global in DCMTK, so it counts for the whole process.
    dcmConnectionTimeout.set(timeout > 0 ? timeout : DcmStoreSCU::longestTry);
    m_processes.Init(configuration);
    m_rules = configuration.routing;
    m_enabled = configuration.autorouting.general.enabled;
    OFLOG_DEBUG(getScuLogger(), "Auto-routing initialization finished");
    return true;
}

bool DcmAutoRouting::Start() {
    // A former Stop leaves the request set, and Run would then end at once.
    m_processes.StopRequest().Reset();
    try {
        m_thread = std::thread([this] {
            Run();
            dcmtk::log4cplus::threadCleanup();
        });
        return true;
    } catch (const std::system_error&) {
        OFLOG_ERROR(getScuLogger(), "Cannot start auto-routing thread");
        return false;
    }
}

void DcmAutoRouting::Run() {
    OFLOG_INFO(getScuLogger(), "Auto-routing started");
    while (!m_processes.StopRequest().Wait(cycleMs)) {
        // Caught inside the loop, so that a failed pass is logged and the next one follows after
        // the pause. An exception that left the thread would end the whole process.
        try {
            m_processes.ProcessList();
        } catch (const std::exception& error) {
            OFLOG_FATAL(getScuLogger(), "Exception in auto-routing thread (" << error.what() << ")");
        }
    }
    OFLOG_TRACE(getScuLogger(), "Auto-routing stopping");
    m_processes.End();
}

bool DcmAutoRouting::Stop() {
    // There is no thread to join before Start or after an earlier Stop, so Stop can be repeated,
    // as the destructor does.
    if (!m_thread.joinable()) return true;
    OFLOG_DEBUG(getScuLogger(), "Request auto-routing process to stop");
    m_processes.StopRequest().Set();
    m_thread.join();
    OFLOG_INFO(getScuLogger(), "Auto-routing stopped");
    return true;
}

bool DcmAutoRouting::RegisterAssociation(uint32_t id, const std::string& callingAETitle) {
    SCU_LOG(INFO, id, "Register association received from " << callingAETitle);
    if (!m_enabled) {
        SCU_LOG(TRACE, id, "Auto-routing disabled (association ignored)");
        return true;
    }
    SCU_LOG(TRACE, id, "Check auto-routing for calling AET '" << callingAETitle << "'");
    DcmRoutingList matches;
    // Having no matching rule is a normal case and returns true. The association stays
    // unregistered, so Forwards says false for it.
    if (!m_rules.GetRoutingEntries(callingAETitle, matches)) {
        SCU_LOG(DEBUG, id, "No auto-routing found for calling AET '" << callingAETitle << "' (Filter AET)");
        return true;
    }
    SCU_LOG(DEBUG, id,
            "Found " << matches.rules.size() << " auto-routing entries for calling AET '" << callingAETitle
                     << "' (Filter AET)");
    m_processes.RegisterAssociation(id, matches);
    return true;
}

bool DcmAutoRouting::AddFile(uint32_t id, const std::shared_ptr<const std::string>& link,
                             bool isLaterVersion) {
    SCU_LOG(TRACE, id, "Add file from association to routing processes");
    return m_processes.AddFile(id, link, isLaterVersion);
}

bool DcmAutoRouting::AssociationFinished(uint32_t id) {
    SCU_LOG(TRACE, id, "Set association status to 'finished'");
    if (!m_enabled) {
        SCU_LOG(TRACE, id, "Auto-routing disabled (ignored)");
        return true;
    }
    if (!m_processes.AssociationIsRegistered(id)) {
        SCU_LOG(WARN, id, "Failed to set status of association (association not registered)");
        return false;
    }
    return m_processes.AssociationFinished(id);
}
