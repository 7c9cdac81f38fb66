/*
 * Runs the listening side of a DICOM server on a plain port, a TLS port or both. The parameter
 * setters come first; Start then goes through Init, openNetworks, acceptUntilStopped,
 * dropNetworks, endAssociations and Clean, in this order and on the calling thread. The accept
 * loop hands each connection that is ready to AcceptAssociation, together with the network it came
 * in on. Two process-wide events link the loop to other threads: RequestStop sets one and waits
 * for the other, which Start sets when its shutdown is done.
 */
#include "ServerLib/DcmBaseSCP.h"

#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/dul.h>
#include <dcmtk/dcmtls/tlslayer.h>

#include <QHostAddress>
#include <QTcpSocket>

#include "ServerLib/Loggers.h"
#include "platform/IncomingConnections.h"
#include "platform/WakeEvent.h"

using namespace std::chrono_literals;

namespace {

// Shared by the one listener of the process and those who stop it.
struct StopState {
    WakeEvent requested;
    WakeEvent stopped;
};

// The state is built at first use, which C++ makes thread-safe, so the static methods can use it
// even when no DcmBaseSCP exists.
StopState& stopState() {
    static StopState state;
    return state;
}

constexpr uint32_t defaultMaxAssociations = 20;
constexpr size_t headerSize = 6;
// Room for 128 presentation contexts with every transfer syntax there is.
constexpr uint32_t largestRequest = 65536;

// The size of the first message of a TLS handshake, whose header has five bytes. None for other data.
std::optional<size_t> tlsGreetingSize(const uint8_t* header) {
    constexpr uint8_t handshake = 22;
    if (header[0] != handshake) return {};
    // The length in bytes 3 and 4 is big-endian and leaves out the five header bytes. With 2 and 0
    // there, the result is 5 + 512 = 517.
    return size_t(5) + (size_t(header[3]) << 8 | header[4]);
}

// The size of an association request. None for other data, and for a request that is too large.
std::optional<size_t> associationRequestSize(const uint8_t* header) {
    constexpr uint8_t associateRequest = 1;
    // The length is big-endian in bytes 2 to 5. Each byte that is shifted is widened to unsigned
    // first, as a shift by 24 could otherwise reach the sign bit of an int.
    const uint32_t length =
        uint32_t(header[2]) << 24 | uint32_t(header[3]) << 16 | uint32_t(header[4]) << 8 | header[5];
    // The limit applies to the length without the header, so a length of 65536 still passes and
    // gives 65542 bytes.
    if (header[0] != associateRequest || length > largestRequest) return {};
    return headerSize + length;
}

}  // namespace

// Tries a real connection to the IPv4 loopback address, so the call can block for up to a second,
// and a port that is bound without listening does not count.
bool IsPortInUse(uint16_t port) {
    QTcpSocket socket;
    socket.connectToHost(QHostAddress(QHostAddress::LocalHost), port);
    return socket.waitForConnected(1000);
}

// The events outlive each listener, so a stop meant for an earlier one is cleared here. Since
// Start does not clear them, a stop requested between construction and Start still counts, and the
// accept loop is then never entered.
DcmBaseSCP::DcmBaseSCP() {
    stopState().requested.Reset();
    stopState().stopped.Reset();
}

DcmBaseSCP::~DcmBaseSCP() = default;

// False only means that the wait ran out. The request itself stays set until the next listener is
// constructed, so the shutdown still goes on.
bool DcmBaseSCP::RequestStop(uint32_t milliseconds) {
    stopState().requested.Set();
    return stopState().stopped.Wait(int(milliseconds));
}

bool DcmBaseSCP::IsStopRequested() {
    return stopState().requested.IsSet();
}

void DcmBaseSCP::SetGeneralNetworkParameter(const std::string& aetitle, bool insecureEnabled, uint16_t port,
                                            bool secureEnabled, uint16_t securePort) {
    // A rejected title or port leaves the earlier value in place, while the two enable flags are
    // taken over in any case. With port 0 on a new object, for example, the port stays 104.
    if (aetitle.empty())
        OFLOG_WARN(getScpLogger(), "Cannot set AE title (zero length)");
    else if (aetitle.size() > 16)
        OFLOG_WARN(getScpLogger(),
                   "Cannot set AE title to '" << aetitle << "' (length exceeds maximum length of 16)");
    else
        m_aetitle = aetitle;

    m_insecureEnabled = insecureEnabled;
    if (port == 0)
        OFLOG_WARN(getScpLogger(), "Cannot set network listen port to 0 (invalid port)");
    else
        m_port = port;

    m_secureEnabled = secureEnabled;
    if (securePort == 0)
        OFLOG_WARN(getScpLogger(), "Cannot set TLS/SSL network listen port to 0 (invalid port)");
    else if (securePort == port && insecureEnabled)
        OFLOG_WARN(getScpLogger(), "Cannot set TLS/SSL network listen port to "
                                       << securePort << " (assigned as insecure network port)");
    else
        m_securePort = securePort;
}

void DcmBaseSCP::SetDULNetworkParameter(uint32_t acseTimeout, uint32_t maxPDU,
                                        bool implementationClassUIDRequired, bool multiThreaded,
                                        uint32_t maxAssociations, uint32_t maxAssociationsPerEntity) {
    m_acseTimeout = acseTimeout;
    if (maxPDU < 4096 || maxPDU > 131072)
        OFLOG_WARN(getScpLogger(),
                   "Cannot set maxPDU to " << maxPDU << " (not in range between 4096-131072)");
    else
        m_maxPDU = maxPDU;
    m_implementationClassUIDRequired = implementationClassUIDRequired;
    m_multiThreaded = multiThreaded;

    if (!multiThreaded) {
        if (maxAssociations > 1)
            OFLOG_WARN(getScpLogger(), "Value 'MaxAsssociations' ignored (single thread mode enabled)");
        if (maxAssociationsPerEntity > 1)
            OFLOG_WARN(getScpLogger(),
                       "Value 'MaxAsssociationsPerEntity' ignored (single thread mode enabled)");
        // Values above 1 are cut to 1. The early return matters, since the range checks below
        // would put the default of 20 in place of a bad value.
        m_maxAssociations = std::min(maxAssociations, 1u);
        m_maxAssociationsPerEntity = std::min(maxAssociationsPerEntity, 1u);
        return;
    }
    m_maxAssociations = maxAssociations;
    if (maxAssociations < 1 || maxAssociations > 100) {
        OFLOG_WARN(getScpLogger(), "Cannot set 'MaxAsssociations' to "
                                       << maxAssociations << " (not in range 1-100; default "
                                       << defaultMaxAssociations << " is used)");
        m_maxAssociations = defaultMaxAssociations;
    }
    // This check needs the total limit in its corrected form. With 0 in total and 30 per entity,
    // the total first becomes 20, then 30 is out of range and becomes 20 as well.
    m_maxAssociationsPerEntity = maxAssociationsPerEntity;
    if (maxAssociationsPerEntity < 1 || maxAssociationsPerEntity > m_maxAssociations) {
        OFLOG_WARN(getScpLogger(), "Cannot set 'maxAssociationsPerEntity' to "
                                       << maxAssociationsPerEntity << " (not in range 1-" << m_maxAssociations
                                       << "; default " << m_maxAssociations << " is used)");
        m_maxAssociationsPerEntity = m_maxAssociations;
    }
}

// A failed Init skips the ports but not the shutdown, so Clean must cope with a start that was
// only half done. A missing data dictionary is just logged.
bool DcmBaseSCP::Start() {
    OFCondition result = Init();
    if (!dcmDataDict.isDictionaryLoaded())
        OFLOG_WARN(getScpLogger(), "No data dictionary loaded, check environment variable: "
                                       << DCM_DICT_ENVIRONMENT_VARIABLE);
    if (result.good()) result = openNetworks();
    const bool hasStarted = result.good();
    if (hasStarted) {
        // The hook runs before the flag is set, so a thread that sees IsListening return true
        // knows that OnListening has returned.
        OnListening();
        m_isListening = true;
        acceptUntilStopped();
    } else {
        OFLOG_ERROR(getScpLogger(), "An error occurred; shutdown server (" << result.text() << ")");
    }
    // The ports close before the open associations are ended, so that no new request comes in
    // during that wait.
    const OFCondition dropped = dropNetworks();
    endAssociations();
    result = Clean();
    if (result.good()) result = dropped;
    OFLOG_DEBUG(getScpLogger(), "Server stopped");
    // Set after Clean, and also after a failed start, so that a caller of RequestStop neither goes
    // on too early nor waits its full time for nothing.
    stopState().stopped.Set();
    return hasStarted && result.good();
}

// Opens the ports. The time-out given to the toolkit counts only for the end of an association, since a
// request is handed over when all of it has arrived.
OFCondition DcmBaseSCP::openNetworks() {
    if (IsInsecureNetworkEnabled() && GetPort() != 0) {
        const OFCondition result = ASC_initializeNetwork(NET_ACCEPTOR, GetPort(), closingSeconds, &m_network);
        if (result.bad()) {
            OFLOG_ERROR(getScpLogger(), "Cannot initialize default network (" << result.text() << ")");
            OnPortRefused(result.text());
            return result;
        }
        // The 0 leaves ownership with this object: the network must not delete a layer that is a
        // member here.
        ASC_setTransportLayer(m_network, &m_plainLayer, 0);
    }
    return IsSecureNetworkEnabled() && GetSecurePort() != GetPort() ? openSecureNetwork() : EC_Normal;
}

// A failed TLS configuration is no error for Start: the layer is discarded, m_secureNetwork stays
// null, and the start goes on without this port. A port that cannot be opened does end the start.
OFCondition DcmBaseSCP::openSecureNetwork() {
    const TlsSettings settings = GetTLSSettings();
    m_tlsLayer =
        std::make_unique<DcmTLSTransportLayer>(NET_ACCEPTOR, settings.randomSeedInputFile.c_str(), OFTrue);
    if (ConfigureTlsLayer(*m_tlsLayer, settings, getScpLogger()).bad()) {
        m_tlsLayer.reset();
        OFLOG_DEBUG(getScpLogger(), "TLS: Secure transport layer not initialized (requests to port "
                                        << GetSecurePort() << " will fail)");
        return EC_Normal;
    }
    OFCondition result =
        ASC_initializeNetwork(NET_ACCEPTOR, GetSecurePort(), closingSeconds, &m_secureNetwork);
    if (result.bad()) {
        OFLOG_ERROR(getScpLogger(), "TLS: Cannot initialize TLS network (" << result.text() << ")");
        return result;
    }
    result = ASC_setTransportLayer(m_secureNetwork, m_tlsLayer.get(), 0);
    if (result.bad()) {
        OFLOG_ERROR(getScpLogger(), "TLS: Failed to set secure transport layer (" << result.text() << ")");
        ASC_dropNetwork(&m_secureNetwork);
        return result;
    }
    OFLOG_DEBUG(getScpLogger(), "TLS: Secure transport layer initialized");
    return result;
}

void DcmBaseSCP::acceptUntilStopped() {
    const std::chrono::seconds silenceLimit(GetACSETimeout() > 0 ? GetACSETimeout() : 30);
    // Socket numbers are not negative, so -1 matches no connection when there is no secure port.
    const int secureSocket = m_secureNetwork ? int(DUL_networkSocket(m_secureNetwork->network)) : -1;
    std::vector<int> listening;
    if (m_network) listening.push_back(int(DUL_networkSocket(m_network->network)));
    if (m_secureNetwork) listening.push_back(secureSocket);
    IncomingConnections connections(
        listening, headerSize,
        [secureSocket](int socket, const uint8_t* header) {
            return socket == secureSocket ? tlsGreetingSize(header) : associationRequestSize(header);
        },
        silenceLimit);

    while (!IsStopRequested()) {
        // Unless the server is multi-threaded, it serves one association at a time. Other requests wait in
        // the system's queue.
        if (!IsMultiThreaded() && !m_openAssociations.WaitUntilEmpty(100ms)) continue;
        // Next can come back empty. The housekeeping below still runs then, so finished threads
        // are removed even when nobody connects.
        if (const auto connection = connections.Next(stopState().requested, 1000ms)) {
            const bool secure = connection->listening == secureSocket;
            OFLOG_DEBUG(getScpLogger(), "Association received " << (secure ? "(secure)" : "(insecure)"));
            AcceptAssociation(secure ? m_secureNetwork : m_network, connection->socket, secure);
        }
        m_threads.RemoveFinished();
        if (m_tlsLayer) UpdateTLSSeed();
    }
    OFLOG_DEBUG(getScpLogger(), "Received shutdown signal (stop server)");
}

// Idle associations are ended at once, while those with a running Command get up to five seconds
// before they are ended too. The threads are cleaned up last, since they use this object.
void DcmBaseSCP::endAssociations() {
    m_openAssociations.EndIdle();
    if (!m_openAssociations.WaitUntilEmpty(5s)) m_openAssociations.EndAll();
    m_threads.CleanUp();
}

// Tries both networks even if the first fails, and returns the first error. The TLS layer stays
// alive, because associations may still be open at this point.
OFCondition DcmBaseSCP::dropNetworks() {
    OFCondition result = EC_Normal;
    if (m_network) {
        result = ASC_dropNetwork(&m_network);
        if (result.bad())
            OFLOG_ERROR(getScpLogger(), "Cannot drop default network (" << result.text() << ")");
    }
    if (m_secureNetwork) {
        const OFCondition dropped = ASC_dropNetwork(&m_secureNetwork);
        if (dropped.bad()) OFLOG_ERROR(getScpLogger(), "Cannot drop TLS network (" << dropped.text() << ")");
        if (result.good()) result = dropped;
    }
    return result;
}

// Needs m_tlsLayer, which the caller checks. The settings are fetched anew on each pass of the
// accept loop, and a failure to write is only logged.
void DcmBaseSCP::UpdateTLSSeed() {
    const std::string file = GetTLSSettings().randomSeedOutputFile;
    if (file.empty()) return;
    if (!m_tlsLayer->canWriteRandomSeed())
        OFLOG_WARN(getScpLogger(), "Cannot write random seed, ignoring");
    else if (!m_tlsLayer->writeRandomSeed(file.c_str()))
        OFLOG_WARN(getScpLogger(), "Cannot write random seed file '" << file << "', ignoring");
}
