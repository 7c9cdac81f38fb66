#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "Server/DcmStoreSCU.h"
#include "Server/KnownNodes.h"
#include "serveradmin/model/DcmRoutingList.h"

enum eRoutingProcessStatus {
    eRoutingNew,         ///< no file yet
    eRoutingCollecting,  ///< files come in
    eRoutingReady,       ///< all files are there; an attempt can start
    eRoutingRunning,
    eRoutingFailed,   ///< another attempt follows after the wait time
    eRoutingFinished  ///< delivered, given up, or never got a file
};

/// Sends the objects of one received association to the destination of one rule. What is still to be sent is
/// in a folder, so that the next server can go on. Every operation may be called from any thread, unless it
/// says otherwise.
class DcmRoutingProcess {
public:
    /// `number`: the number of `rule` among those that apply to the association, from 1. Only the number of
    /// attempts and the wait time of `limits` are used. `stop` ends a running attempt. Files that a former
    /// server has left in `folder` are sent at once.
    DcmRoutingProcess(const QString& folder, uint32_t associationId, unsigned number,
                      const std::string& callingAETitle, const DcmRoutingRule& rule,
                      const DcmRoutingList& limits, const DcmStoreSCU::Settings& settings,
                      const WakeEvent& stop, KnownNodes& nodes);
    /// Deletes the folder, unless something in it is still to be sent.
    ~DcmRoutingProcess();

    uint32_t GetAssociationId() const { return m_associationId; }
    /// All messages about this process begin with this text.
    const std::string& GetName() const { return m_name; }
    /// The node, as "AETITLE@host:port".
    const std::string& GetDestination() const { return m_destination; }
    /// The process in words for the log: "calling AET: ..., destination AET: ..., files: ...".
    std::string Describe() const;

    /// Takes a file to send. False when the sender has finished already, or the node needs the file no more.
    bool AddFile(const RoutedFile& file);
    /// Sends this object no more. Call when a later version of it comes. Returns its files, which the caller
    /// deletes once the later version is noted.
    std::vector<std::string> RemoveFile(const std::string& sopInstance);
    bool IsCollecting() const;
    /// Call when the sender has finished. True when there is something to send.
    bool SetCollected();

    eRoutingProcessStatus GetStatus() const;
    /// Whether an attempt can start: the process is ready, or has failed long enough ago.
    bool IsDue() const;
    /// Whether the files have waited for a week. Not for a process that is running.
    bool IsOverdue() const;
    /// Whether the node has owed an answer for a while, nobody has answered at its port, or it had no place.
    bool IsNodeSilent() const { return m_isNodeSilent; }
    /// Tells people when the node stays silent, and again each day. Only the routing thread calls it, again
    /// and again.
    void WatchSilence();
    /// Lets the process wait until those before it have been tried. Only the routing thread may call this.
    void WaitInLine() { m_isInLine = true; }
    /// Whether the node gets nothing else before this process was tried. Routing thread only.
    bool HoldsOthers() const;
    void SetRunning();
    /// Plans the next attempt, or gives up after the last one. While the node is silent, attempts do not
    /// count for a week.
    void SetFailed();
    /// Reports the files that are left, study by study, in the log and to people. They are not sent any more.
    void GiveUp();

    /// Makes one attempt, on the caller's thread. The next one does not send delivered files again.
    void StartRouting();

private:
    using Clock = std::chrono::steady_clock;

    void checkJpegFormat(const RoutedFile& file, E_TransferSyntax& syntax) const;
    void tellWhatIsNotTaken(const std::vector<RoutedFile>& files);
    bool send();

    const QString m_folder;
    const uint32_t m_associationId;
    const std::string m_name, m_callingAETitle, m_destination;
    const DcmRoutingRule m_rule;
    const int m_retries;
    const std::chrono::seconds m_waitTime;
    const DcmStoreSCU::Settings m_settings;
    const WakeEvent& m_stop;
    KnownNodes& m_nodes;
    std::atomic<bool> m_isNodeSilent = false;
    Clock::time_point m_nextNotice;  ///< when people are told if the node stays silent. Routing thread only.
    bool m_isInLine = false;         ///< whether others waited before this process. Routing thread only.

    mutable std::mutex m_mutex;  ///< guards what follows
    std::vector<RoutedFile> m_files;
    std::set<std::string> m_removed;       ///< what RemoveFile has returned since the last attempt began
    std::map<std::string, int> m_leftOut;  ///< number of files that the node does not need, by reason
    eRoutingProcessStatus m_status = eRoutingNew;
    int m_added = 0;     ///< makes the names of the files different
    int m_attempts = 0;  ///< failed ones since the node has last taken a file
    Clock::time_point m_nextTry;
};
