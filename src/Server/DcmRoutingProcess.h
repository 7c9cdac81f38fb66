#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "Server/DcmStoreSCU.h"
#include "Server/KnownNodes.h"
#include "serveradmin/model/DcmRoutingList.h"
#include "serveradmin/model/WaitingCopies.h"

enum eRoutingProcessStatus {
    eRoutingNew,         ///< no file yet
    eRoutingCollecting,  ///< files come in
    eRoutingReady,       ///< the sender has finished
    eRoutingRunning,
    eRoutingFailed,   ///< another attempt follows after the wait time
    eRoutingFinished  ///< delivered, given up, or never got a file
};

/// What one received association has brought, on its way to the destination of one rule. Every operation may
/// be called from any thread.
class DcmRoutingProcess {
public:
    /// `number` counts the rules that apply to the association. Of `limits` the number of attempts and the
    /// wait time count. `stop` ends a running attempt.
    DcmRoutingProcess(uint32_t associationId, unsigned number, const std::string& callingAETitle,
                      const DcmRoutingRule& rule, const DcmRoutingList& limits,
                      const DcmStoreSCU::Settings& settings, const WakeEvent& stop, KnownNodes& nodes);

    uint32_t GetAssociationId() const { return m_associationId; }
    /// Stands in front of all messages about this process.
    const std::string& GetName() const { return m_name; }
    /// The node, as "AETITLE@host:port".
    const std::string& GetDestination() const { return m_destination; }
    /// "calling AET: ..., destination AET: ..., files: ..."
    std::string Describe() const;

    /// Names what has not been delivered and will not be any more, study by study, in the log and to people.
    void TellWhatIsLeft() const;

    /// Takes files until the sender has finished. False when it is too late, or when the node has got the
    /// object lately.
    bool AddFile(const RoutedFile& file);
    bool IsCollecting() const;
    /// The sender has finished. True when there is something to send.
    bool SetCollected();

    eRoutingProcessStatus GetStatus() const;
    /// Ready, or failed long enough ago.
    bool IsDue() const;
    /// Running, and the node has owed an answer for a while.
    bool IsNodeSilent() const { return m_isNodeSilent; }
    /// For the routing thread, again and again: people hear of a node that has been silent for a day.
    void WatchSilence();
    void SetRunning();
    /// Plans the next attempt, or gives up after the last one.
    void SetFailed();

    /// One attempt, in the caller's thread. What was delivered is not sent again by the next one.
    void StartRouting();

private:
    using Clock = std::chrono::steady_clock;

    void checkJpegFormat(const RoutedFile& file);
    void tellWhatIsNotTaken(const std::vector<RoutedFile>& files);
    bool send();

    const uint32_t m_associationId;
    const std::string m_name, m_callingAETitle, m_destination;
    const int m_retries;
    const std::chrono::seconds m_waitTime;
    const DcmStoreSCU::Settings m_settings;
    const WakeEvent& m_stop;
    KnownNodes& m_nodes;
    std::atomic<bool> m_isNodeSilent = false;
    Clock::time_point m_lastWord;  ///< of the node, or to people about it; the routing thread's own

    mutable std::mutex m_mutex;  ///< guards what follows
    DcmRoutingRule m_rule;       ///< its syntax may change with the files
    std::vector<RoutedFile> m_files;
    std::map<std::string, int> m_leftOut;  ///< files that the node needs no more, by reason
    WaitingCopies m_waiting;
    eRoutingProcessStatus m_status = eRoutingNew;
    int m_attempts = 0;
    Clock::time_point m_nextTry;
};
