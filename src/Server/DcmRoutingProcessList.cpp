#include "Server/DcmRoutingProcessList.h"

#include <QDateTime>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QUrl>
#include <algorithm>
#include <map>
#include <system_error>

#include "ServerLib/Loggers.h"
#include "platform/Sockets.h"

namespace {

// Which AE title the server uses as its own when it forwards.
enum CallingAETitleMode { ServersOwn = 0, Configured = 1, Senders = 2 };

constexpr int politeEndMs = 2000;
constexpr int endStepMs = 100;

// The folder of a process is named by the time of its association and the AE titles of its rule.
QString newFolderName(uint32_t associationId, const DcmRoutingRule& rule) {
    const auto encoded = [](const std::string& title) {
        return ' ' + QUrl::toPercentEncoding(title.c_str());
    };
    return QString("%1-%2").arg(QDateTime::currentMSecsSinceEpoch()).arg(associationId) +
           encoded(rule.filteraet) + encoded(rule.aetitle);
}

std::string titleIn(const QString& folderName, int part) {
    return QByteArray::fromPercentEncoding(folderName.section(' ', part, part).toLatin1()).toStdString();
}

}  // namespace

void DcmRoutingProcessList::Init(const DcmConfiguration& configuration) {
    m_settings = configuration.autorouting.general;
    m_limits = configuration.routing;
    m_limits.Clear();
    m_ownAETitle = m_settings.mode == ServersOwn || m_settings.aetitle.empty()
                       ? configuration.server.general.aetitle
                       : m_settings.aetitle;
    m_maxAssociations = m_limits.multithreaded ? unsigned(m_limits.maxassociations) : 1;
    m_folder.setPath(QString::fromStdString(configuration.ImageBoxFolder()) + ".forwarding");
    takeOver(configuration.routing.rules);
}

// Goes on with what a former server has not sent. Its rule can have another address by now.
void DcmRoutingProcessList::takeOver(const std::vector<DcmRoutingRule>& rules) {
    unsigned number = 0;
    // The oldest first, so that a node gets an object's latest version last.
    for (const QString& name : m_folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name)) {
        if (m_folder.rmdir(name)) continue;  // everything was sent
        DcmRoutingRule former;
        former.filteraet = titleIn(name, 1);
        former.aetitle = titleIn(name, 2);
        const auto rule = std::ranges::find_if(rules, [&](const DcmRoutingRule& present) {
            return present.filteraet == former.filteraet && present.aetitle == former.aetitle;
        });
        const bool hasRule = rule != rules.end();
        auto process = makeProcess(m_folder.filePath(name), 0, ++number, hasRule ? *rule : former);
        // While auto-routing is switched off, nothing is sent, but everything waits for the same time.
        if (hasRule && (m_settings.enabled || !process->IsOverdue()))
            m_processes.push_back(std::move(process));
        else
            process->GiveUp();
    }
}

std::shared_ptr<DcmRoutingProcess> DcmRoutingProcessList::makeProcess(const QString& folder,
                                                                      uint32_t associationId, unsigned number,
                                                                      const DcmRoutingRule& rule) {
    const std::string& callingAETitle = m_settings.mode == Senders ? rule.filteraet : m_ownAETitle;
    return std::make_shared<DcmRoutingProcess>(folder, associationId, number, callingAETitle, rule, m_limits,
                                               m_settings, m_stop, m_nodes);
}

void DcmRoutingProcessList::RegisterAssociation(uint32_t id, const DcmRoutingList& matches) {
    unsigned number = 0;
    for (const DcmRoutingRule& rule : matches.rules) {
        auto process = makeProcess(m_folder.filePath(newFolderName(id, rule)), id, ++number, rule);
        SCU_LOG(TRACE, id, "New auto-routing processes <" << process->GetName() << "> created");
        const std::lock_guard lock(m_mutex);
        m_processes.push_back(std::move(process));
    }
}

DcmRoutingProcessList::Processes DcmRoutingProcessList::processes(uint32_t associationId) const {
    const std::lock_guard lock(m_mutex);
    Processes result;
    for (const auto& process : m_processes)
        if (process->GetAssociationId() == associationId) result.push_back(process);
    return result;
}

bool DcmRoutingProcessList::AssociationIsRegistered(uint32_t id) const {
    for (const auto& process : processes(id))
        if (process->IsCollecting()) return true;
    return false;
}

bool DcmRoutingProcessList::AddFile(uint32_t id, const std::shared_ptr<const std::string>& link,
                                    bool isLaterVersion) {
    if (!QFileInfo(QString::fromStdString(*link)).isFile()) {
        SCU_LOG(ERROR, id, "Cannot add file '" << *link << "' (file not found or access denied)");
        return false;
    }
    const RoutedFile file = RoutedFile::Read(*link);
    Processes all;
    {
        const std::lock_guard lock(m_mutex);
        all = m_processes;
    }
    bool isAdded = false;
    for (const auto& process : processes(id)) {
        // Some nodes keep the first version that they get, others the last.
        std::vector<std::string> former;
        for (const auto& other : all)
            if (isLaterVersion && file.problem.empty() &&
                other->GetDestination() == process->GetDestination())
                std::ranges::move(other->RemoveFile(file.sopInstance), std::back_inserter(former));
        isAdded |= process->AddFile(file);
        // Last, so that a server that is killed at any time leaves at least one of them to the next.
        for (const std::string& path : former)
            if (QFile::remove(QString::fromStdString(path)))
                SCU_LOG(INFO, id, "A later version takes the place of '" << path << "'");
    }
    return isAdded;
}

bool DcmRoutingProcessList::AssociationFinished(uint32_t id) {
    unsigned prepared = 0;
    for (const auto& process : processes(id)) prepared += process->SetCollected();
    SCU_LOG(TRACE, id, prepared << " auto-routing processes prepared (source association finished)");
    return prepared > 0;
}

void DcmRoutingProcessList::ProcessList() {
    Processes all, due;
    // Until a silent node answers, only the first process tries again. What has waited meanwhile is then sent
    // in its order, one association at a time: archives have few places, and a film that is converted can
    // take a gigabyte of memory.
    std::map<std::string, std::shared_ptr<DcmRoutingProcess>> firstInLine;
    unsigned running = 0;
    {
        const std::lock_guard lock(m_mutex);
        all = m_processes;
    }
    for (const auto& process : all) {
        process->WatchSilence();
        if (process->IsDue()) due.push_back(process);
        if (process->HoldsOthers()) firstInLine.try_emplace(process->GetDestination(), process);
        // A silent node does not count for the limit of associations.
        if (process->GetStatus() == eRoutingRunning && !process->IsNodeSilent()) ++running;
    }
    for (const auto& process : due) {
        const auto first = firstInLine.find(process->GetDestination());
        if (first != firstInLine.end() && first->second != process) {
            // When the first process has given up a silent node, all that have waited as long end with it.
            // Thousands of them would take weeks one after the other.
            if (first->second->GetStatus() == eRoutingFinished && first->second->IsNodeSilent() &&
                process->IsOverdue())
                process->GiveUp();
            else
                process->WaitInLine();
            continue;
        }
        const bool isRepeated = process->GetStatus() == eRoutingFailed;
        SCU_LOG(INFO, process->GetName(),
                (isRepeated ? "Waittime is over - retry to send (" : "Ready to start (")
                    << process->Describe() << ")");
        if (running >= m_maxAssociations) {
            SCU_LOG(WARN, process->GetName(),
                    "Maximum number of associations is reached (execution of this routing process is "
                    "deferred)");
            break;
        }
        if (startProcess(process)) ++running;
    }
    CleanUpProcessList();
}

bool DcmRoutingProcessList::startProcess(const std::shared_ptr<DcmRoutingProcess>& process) {
    // The attempt can have ended when Add returns, so the status is set first.
    process->SetRunning();
    try {
        m_threads.Add([process] { process->StartRouting(); }, process->GetName());
        SCU_LOG(TRACE, process->GetName(), "Auto-routing process started in new thread");
        return true;
    } catch (const std::system_error&) {
        SCU_LOG(ERROR, process->GetName(), "Failed to start auto-routing process in new thread");
        process->SetFailed();
        return false;
    }
}

void DcmRoutingProcessList::CleanUpProcessList() {
    {
        const std::lock_guard lock(m_mutex);
        m_processes.remove_if([](const auto& process) {
            if (process->GetStatus() != eRoutingFinished) return false;
            SCU_LOG(DEBUG, process->GetName(), "Routing finished (cleanup)");
            return true;
        });
    }
    m_threads.RemoveFinished();
}

void DcmRoutingProcessList::End() {
    QElapsedTimer timer;
    timer.start();
    for (m_threads.RemoveFinished(); m_threads.Count() > 0; m_threads.RemoveFinished()) {
        // Nodes that answer get time to end their associations. Then all connections are closed, since a
        // silent node would hold its thread in the toolkit.
        if (timer.hasExpired(politeEndMs)) Sockets::endAllConnections();
        std::this_thread::sleep_for(std::chrono::milliseconds(endStepMs));
    }
    const std::lock_guard lock(m_mutex);
    for (const auto& process : m_processes) {
        if (process->GetStatus() == eRoutingFinished) continue;
        SCU_LOG(WARN, process->GetName(),
                "Auto-routing stopped before all was delivered (" << process->Describe() << ")");
    }
    m_processes.clear();
}
