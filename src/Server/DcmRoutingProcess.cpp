#include "Server/DcmRoutingProcess.h"

#include <QDateTime>
#include <QDir>
#include <algorithm>
#include <exception>
#include <map>

#include "Server/ObjectFile.h"
#include "ServerLib/Loggers.h"
#include "platform/WakeEvent.h"
#include "serveradmin/model/ServerNotices.h"

using namespace std::chrono_literals;

DcmRoutingProcess::DcmRoutingProcess(const QString& folder, uint32_t associationId, unsigned number,
                                     const std::string& callingAETitle, const DcmRoutingRule& rule,
                                     const DcmRoutingList& limits, const DcmStoreSCU::Settings& settings,
                                     const WakeEvent& stop, KnownNodes& nodes)
    : m_folder(folder),
      m_associationId(associationId),
      m_name(std::to_string(associationId) + "-" + std::to_string(number)),
      m_callingAETitle(callingAETitle),
      m_destination(rule.aetitle +
                    (rule.host.empty() ? "" : "@" + rule.host + ":" + std::to_string(rule.port))),
      m_rule(rule),
      m_retries(limits.retries),
      m_waitTime(limits.waittime),
      m_settings(settings),
      m_stop(stop),
      m_nodes(nodes) {
    for (const QFileInfo& file : QDir(folder).entryInfoList(QDir::Files, QDir::Time | QDir::Reversed)) {
        RoutedFile& left = m_files.emplace_back();
        left.path = file.filePath().toStdString();
        left.study = file.fileName().section('_', 0, 0).toStdString();
        left.sopInstance = file.fileName().section('_', 1, 1).toStdString();
        m_status = eRoutingReady;
        m_isInLine = true;
    }
}

DcmRoutingProcess::~DcmRoutingProcess() {
    if (m_status == eRoutingFinished) QDir(m_folder).removeRecursively();
}

std::string DcmRoutingProcess::Describe() const {
    const std::lock_guard lock(m_mutex);
    return "calling AET: " + m_callingAETitle + ", destination AET: " + m_rule.aetitle +
           ", files: " + std::to_string(m_files.size());
}

void DcmRoutingProcess::GiveUp() {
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
    const std::lock_guard lock(m_mutex);
    m_status = eRoutingFinished;
}

bool DcmRoutingProcess::AddFile(const RoutedFile& file) {
    const std::lock_guard lock(m_mutex);
    if (m_status != eRoutingNew && m_status != eRoutingCollecting) return false;
    const bool hasEnough = m_nodes.HasEnough(m_destination, file);
    if (hasEnough || m_nodes.HasTakenCopy(m_destination, file)) {
        ++m_leftOut[hasEnough ? "taken ten times lately" : "copies that were made for this node"];
        return false;
    }
    RoutedFile waiting = file;
    waiting.path =
        m_folder.toStdString() + '/' + file.study + '_' + file.sopInstance + '_' + std::to_string(m_added++);
    // A file that is missing here is reported after the last try, like one that the node refuses.
    if (!QDir().mkpath(m_folder) || !LinkFile(file.path, waiting.path))
        SCU_LOG(ERROR, m_name, "Cannot write file '" << waiting.path << "'");
    m_status = eRoutingCollecting;
    m_files.push_back(waiting);
    SCU_LOG(TRACE, m_name, "File '" << waiting.path << "' added");
    return true;
}

std::vector<std::string> DcmRoutingProcess::RemoveFile(const std::string& sopInstance) {
    std::vector<std::string> removed;
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_files, [&](const RoutedFile& file) {
        if (file.sopInstance != sopInstance) return false;
        removed.push_back(file.path);
        return true;
    });
    m_removed.insert(removed.begin(), removed.end());
    return removed;
}

// Chooses JPEG Extended for an object with more than 8 bits, which JPEG Baseline cannot hold.
void DcmRoutingProcess::checkJpegFormat(const RoutedFile& file, E_TransferSyntax& syntax) const {
    SCU_LOG(DEBUG, m_name, "Check lossy jpeg (8/12bit)");
    if (!file.problem.empty()) SCU_LOG(ERROR, m_name, "Lossy-JPEG-Check failed (" << file.problem << ")");
    if (file.bitsStored == 0) {
        SCU_LOG(WARN, m_name, "Lossy-JPEG-Check failed (cannot detect bit depth)");
    } else if (file.bitsStored > 8) {
        SCU_LOG(DEBUG, m_name, "Data with more than 8bit detected (switch to JPEG Extended encoding)");
        syntax = EXS_JPEGProcess2_4;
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

bool DcmRoutingProcess::HoldsOthers() const {
    return m_isNodeSilent || (m_isInLine && (IsDue() || GetStatus() == eRoutingRunning));
}

bool DcmRoutingProcess::IsOverdue() const {
    const std::lock_guard lock(m_mutex);
    if (m_files.empty()) return false;
    const QFileInfo first(QString::fromStdString(m_files.front().path));
    return first.lastModified().daysTo(QDateTime::currentDateTime()) >= 7;
}

void DcmRoutingProcess::WatchSilence() {
    const Clock::time_point now = Clock::now();
    if (!m_isNodeSilent) {
        m_nextNotice = now + m_retries * m_waitTime;
    } else if (now >= m_nextNotice) {
        m_nextNotice = now + std::chrono::days(1);
        SCU_LOG(ERROR, m_name, m_destination << " does not answer (the files wait for it)");
        ServerNotice::Tell(ServerNotice::nodeSilent, {QString::fromStdString(m_destination)});
    }
}

void DcmRoutingProcess::SetRunning() {
    const std::lock_guard lock(m_mutex);
    m_status = eRoutingRunning;
}

void DcmRoutingProcess::SetFailed() {
    const bool canWait = m_isNodeSilent && !IsOverdue();
    std::unique_lock lock(m_mutex);
    const auto goOn = [&](std::chrono::seconds pause) {
        m_status = eRoutingFailed;
        m_nextTry = Clock::now() + pause;
        SCU_LOG(WARN, m_name, "Auto-routing failed, try again in " << pause.count() << " seconds");
    };
    if (canWait) return goOn(std::clamp<std::chrono::seconds>(m_waitTime, 1s, 1min));
    if (++m_attempts < m_retries) return goOn(m_waitTime);
    SCU_LOG(ERROR, m_name,
            "Auto-routing failed " << m_attempts << " times, no further try (" << m_files.size()
                                   << " files not delivered)");
    lock.unlock();
    GiveUp();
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
    {
        const std::lock_guard lock(m_mutex);
        files = m_files;
        m_removed.clear();
    }
    if (files.empty()) return true;
    E_TransferSyntax syntax = m_rule.syntax;
    for (RoutedFile& file : files) {
        const std::string study = file.study;  // known also when the file cannot be read
        if (file.sopClass.empty()) file = RoutedFile::Read(file.path);
        file.study = study;
        if (!file.problem.empty())
            SCU_LOG(ERROR, m_name, "Can not load file '" << file.path << "' (skip file)");
        if (syntax == EXS_JPEGProcess1) checkJpegFormat(file, syntax);
    }
    DcmStoreSCU requester(m_name, m_settings, syntax, m_stop, m_isNodeSilent);
    std::vector<RoutedFile> notTaken;
    const auto settled = [&](const RoutedFile& file, bool isTaken) {
        if (isTaken)
            m_nodes.SetTaken(m_destination, file);
        else
            notTaken.push_back(file);
        QFile::remove(QString::fromStdString(file.path));
        // A line that breaks off now and then still delivers everything in the end.
        const std::lock_guard lock(m_mutex);
        if (isTaken) m_attempts = 0;
    };
    requester.Store(m_callingAETitle, m_rule.aetitle, m_rule.host, m_rule.port, files, settled);
    tellWhatIsNotTaken(notTaken);
    const std::lock_guard lock(m_mutex);
    std::erase_if(files, [&](const RoutedFile& file) { return m_removed.contains(file.path); });
    m_files = std::move(files);
    return m_files.empty();
}
