#include "Server/DcmRoutingProcess.h"

#include <exception>
#include <map>

#include "ServerLib/Loggers.h"
#include "platform/WakeEvent.h"
#include "serveradmin/model/ServerNotices.h"

DcmRoutingProcess::DcmRoutingProcess(uint32_t associationId, unsigned number,
                                     const std::string& callingAETitle, const DcmRoutingRule& rule,
                                     const DcmRoutingList& limits, const DcmStoreSCU::Settings& settings,
                                     const WakeEvent& stop, KnownNodes& nodes)
    : m_associationId(associationId),
      m_name(std::to_string(associationId) + "-" + std::to_string(number)),
      m_callingAETitle(callingAETitle),
      m_destination(rule.aetitle + "@" + rule.host + ":" + std::to_string(rule.port)),
      m_retries(limits.retries),
      m_waitTime(limits.waittime),
      m_settings(settings),
      m_stop(stop),
      m_nodes(nodes),
      m_rule(rule),
      m_waiting(m_name, m_destination) {}

std::string DcmRoutingProcess::Describe() const {
    const std::lock_guard lock(m_mutex);
    return "calling AET: " + m_callingAETitle + ", destination AET: " + m_rule.aetitle +
           ", files: " + std::to_string(m_files.size());
}

void DcmRoutingProcess::TellWhatIsLeft() const {
    std::map<std::string, int> studies;
    {
        const std::lock_guard lock(m_mutex);
        for (const RoutedFile& file : m_files) ++studies[file.study];
    }
    for (const auto& [study, count] : studies) {
        SCU_LOG(ERROR, m_name,
                "Not delivered by the rule for " << m_rule.filteraet << " to " << m_destination << ": "
                                                 << count << " files of study " << study);
        ServerNotice::Tell(
            ServerNotice::notForwarded,
            {QString::fromStdString(m_destination), QString::fromStdString(study), QString::number(count)});
    }
}

bool DcmRoutingProcess::AddFile(const RoutedFile& file) {
    const std::lock_guard lock(m_mutex);
    if (m_status != eRoutingNew && m_status != eRoutingCollecting) return false;
    const bool hasEnough = m_nodes.HasEnough(m_destination, file);
    if (hasEnough || m_nodes.HasTakenCopy(m_destination, file)) {
        ++m_leftOut[hasEnough ? "taken ten times lately" : "copies that were made for this node"];
        return false;
    }
    m_status = eRoutingCollecting;
    m_files.push_back(file);
    m_waiting.Add(file.study);
    if (m_rule.syntax == EXS_JPEGProcess1) checkJpegFormat(file);
    SCU_LOG(TRACE, m_name, "File '" << file.path << "' added");
    return true;
}

// Chooses JPEG Extended for an object with more than 8 bits, which JPEG Baseline cannot hold.
void DcmRoutingProcess::checkJpegFormat(const RoutedFile& file) {
    SCU_LOG(DEBUG, m_name, "Check lossy jpeg (8/12bit)");
    if (!file.problem.empty()) SCU_LOG(ERROR, m_name, "Lossy-JPEG-Check failed (" << file.problem << ")");
    if (file.bitsStored == 0) {
        SCU_LOG(WARN, m_name, "Lossy-JPEG-Check failed (cannot detect bit depth)");
    } else if (file.bitsStored > 8) {
        SCU_LOG(DEBUG, m_name, "Data with more than 8bit detected (switch to JPEG Extended encoding)");
        m_rule.syntax = EXS_JPEGProcess2_4;
    }
}

bool DcmRoutingProcess::IsCollecting() const {
    const std::lock_guard lock(m_mutex);
    return m_status == eRoutingNew || m_status == eRoutingCollecting;
}

bool DcmRoutingProcess::SetCollected() {
    const std::lock_guard lock(m_mutex);
    for (const auto& [reason, count] : m_leftOut)
        SCU_LOG(WARN, m_name, count << " files are not sent to " << m_destination << " again: " << reason);
    if (m_status == eRoutingNew) {
        SCU_LOG(WARN, m_associationId, "Auto-routing process <" << m_name << "> has no files (set finished)");
        m_status = eRoutingFinished;
    }
    if (m_status != eRoutingCollecting) return false;
    m_status = eRoutingReady;
    return true;
}

eRoutingProcessStatus DcmRoutingProcess::GetStatus() const {
    const std::lock_guard lock(m_mutex);
    return m_status;
}

bool DcmRoutingProcess::IsDue() const {
    const std::lock_guard lock(m_mutex);
    return m_status == eRoutingReady || (m_status == eRoutingFailed && Clock::now() >= m_nextTry);
}

void DcmRoutingProcess::WatchSilence() {
    const Clock::time_point now = Clock::now();
    const bool isSilent = m_isNodeSilent;
    if (isSilent && now - m_lastWord < std::chrono::days(1)) return;
    m_lastWord = now;
    if (!isSilent) return;
    SCU_LOG(ERROR, m_name, m_destination << " has not answered for a day (the files wait for it)");
    ServerNotice::Tell(ServerNotice::nodeSilent, {QString::fromStdString(m_destination)});
}

void DcmRoutingProcess::SetRunning() {
    const std::lock_guard lock(m_mutex);
    m_status = eRoutingRunning;
}

void DcmRoutingProcess::SetFailed() {
    std::unique_lock lock(m_mutex);
    ++m_attempts;
    if (m_attempts < m_retries) {
        m_status = eRoutingFailed;
        m_nextTry = Clock::now() + m_waitTime;
        SCU_LOG(WARN, m_name, "Auto-routing failed, try again in " << m_waitTime.count() << " seconds");
        return;
    }
    m_status = eRoutingFinished;
    SCU_LOG(ERROR, m_name,
            "Auto-routing failed " << m_attempts << " times, no further try (" << m_files.size()
                                   << " files not delivered)");
    lock.unlock();
    TellWhatIsLeft();
}

void DcmRoutingProcess::StartRouting() {
    bool isDelivered = false;
    try {
        isDelivered = send();
    } catch (const std::exception& error) {
        SCU_LOG(ERROR, m_name, "Unhandled exception (" << error.what() << ")");
    }
    if (!isDelivered) {
        // When the server ends, the attempt has not failed. DcmRoutingProcessList::End reports what is left.
        if (!m_stop.IsSet()) SetFailed();
        return;
    }
    const std::lock_guard lock(m_mutex);
    m_status = eRoutingFinished;
}

// Reports files whose SOP class the node does not accept: to people once for each node and class, in the log
// for every study.
void DcmRoutingProcess::tellWhatIsNotTaken(const std::vector<RoutedFile>& files) {
    std::map<std::pair<std::string, std::string>, int> counts;
    for (const RoutedFile& file : files) ++counts[{file.sopClass, file.study}];
    for (const auto& [kind, count] : counts) {
        const auto& [sopClass, study] = kind;
        SCU_LOG(ERROR, m_name,
                m_destination << " does not take " << dcmFindNameOfUID(sopClass.c_str(), sopClass.c_str())
                              << ": " << count << " files of study " << study << " are not sent");
        if (m_nodes.LearnRefused(m_destination, sopClass))
            ServerNotice::Tell(ServerNotice::kindNotForwarded,
                               {QString::fromStdString(m_destination), QString::fromStdString(sopClass)});
    }
}

bool DcmRoutingProcess::send() {
    std::vector<RoutedFile> files;
    DcmRoutingRule rule;
    {
        const std::lock_guard lock(m_mutex);
        files = m_files;
        rule = m_rule;
    }
    for (RoutedFile& file : files) {
        if (file.sopClass.empty()) {
            RoutedFile read = RoutedFile::Read(file.path);
            read.link = file.link;
            file = read;
        }
        if (!file.problem.empty())
            SCU_LOG(ERROR, m_name, "Can not load file '" << file.path << "' (skip file)");
    }
    DcmStoreSCU requester(m_name, m_settings, rule.syntax, m_stop, m_isNodeSilent);
    std::vector<RoutedFile> notTaken;
    const auto settled = [&](const RoutedFile& file, bool isTaken) {
        if (isTaken)
            m_nodes.SetTaken(m_destination, file);
        else
            notTaken.push_back(file);
        const std::lock_guard lock(m_mutex);
        m_waiting.Remove(file.study);
    };
    const bool isDelivered =
        requester.Store(m_callingAETitle, rule.aetitle, rule.host, rule.port, files, settled);
    m_isNodeSilent = false;
    tellWhatIsNotTaken(notTaken);
    const std::lock_guard lock(m_mutex);
    m_files = std::move(files);
    return isDelivered;
}
