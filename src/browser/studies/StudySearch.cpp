/*
 * Local searches fill the list before they return, while a search of archives starts one request
 * per archive and lists rows as they come. These go from OnRows to TakeRows in the UI thread,
 * gather in m_arrived and reach the list when the timer calls ListRows. ArchiveAnswered closes
 * each archive, and the last one ends the search. A new search begins with Cancel, which raises
 * m_number, so that results with an older number are dropped. m_filters and m_keys remember the
 * local searches, which FindAgain and Fits repeat.
 */
#include "browser/studies/StudySearch.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QPointer>
#include <QSet>
#include <algorithm>

#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "database/ReportedStudy.h"
#include "network/BackgroundRequest.h"
#include "network/RetrieveJob.h"
#include "network/hosts.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

// The answer of one archive, filled beside the UI thread.
struct StudySearch::Answer {
    // Filled before rows are looked up in it, since askByInstitution runs before the query for
    // studies. Stays empty when the filter names no institution.
    QHash<QString, QStringList> institutions;  // the institutions of each study
    bool complete = false;
};

namespace {

// Restricts the filter to the studies that have series of its institution, since archives find these only by
// their series. False when the archive has failed.
bool askByInstitution(TDCMNetClass& client, TStudyInfo& filter, QHash<QString, QStringList>& institutions) {
    if (filter.InstitutionName.isEmpty()) return true;
    if (!client.FindSUIDsByInstitutionName(filter.InstitutionName, institutions)) return false;
    QStringList uids = institutions.keys();
    const QStringList typed = filter.StudyInstanceUID.split('\\', Qt::SkipEmptyParts);
    // Keeps the studies that both conditions allow: 1.2 and 1.3 from the institution and a typed
    // 1.3\1.4 leave 1.3.
    if (!typed.isEmpty()) uids.removeIf([&](const QString& uid) { return !typed.contains(uid); });
    // An empty UID would lift the restriction instead of finding nothing, so a word that is no UID
    // takes its place.
    filter.StudyInstanceUID = uids.isEmpty() ? "EMPTY" : uids.join('\\');
    return true;
}

}  // namespace

StudySearch::StudySearch(StudyTableModel* list, QObject* parent) : QObject(parent), m_list(list) {
    // The timer's initial interval is 0, so the first rows are listed as soon as the event loop
    // gets to it; ListRows sets longer pauses afterwards.
    m_listing.setSingleShot(true);
    connect(&m_listing, &QTimer::timeout, this, [this] { WhenListMayChange([this] { ListRows(); }); });
}

// Stands here because the header only declares BackgroundRequest, and the unique_ptrs need the
// complete type to delete it.
StudySearch::~StudySearch() = default;

TArrStudyInfo StudySearch::RowsOfArchives(const TStudyInfo& study) {
    const QString own = study.StudyInstanceUID;
    const std::optional<StudyPart> part = Archive::Instance().Parts()->Find(own);
    if (part && !part->IsBroken() && !part->IsWhole()) return {};  // the user wants only a part
    QMap<QString, QList<TSeriesInfo>> missing;  // missing series, by the study in which the archive has them
    if (part)
        for (const QString& uid : part->missing) {
            const QString origin = part->origins.value(uid, own);
            // Leaves out the study's own series, so that its list stays empty and asks for the
            // whole study.
            if (part->wholeStudyPending && origin == own) continue;
            TSeriesInfo& series = missing[origin].emplace_back();
            series.SerInstUID = uid;
            series.StudyInstanceUID = origin;
            series.Checked = true;
        }
    // A study's UID among the missing series stands for that whole study, so its list is emptied.
    for (const QString& uid : missing.keys())
        if (part->missing.contains(uid)) missing[uid].clear();
    if (!missing.contains(own)) missing[own];  // an empty list stands for the whole study
    TArrStudyInfo rows;
    for (auto series = missing.cbegin(); series != missing.cend(); ++series) {
        QString archive = ReportedStudy::Archive(series.key());
        // For the study itself the part's archive takes precedence; for the other studies it only
        // steps in when ReportedStudy names none.
        if (part && !part->archive.isEmpty() && (archive.isEmpty() || series.key() == own))
            archive = part->archive;
        const TDNode* node = TConfig::GetInstance()->GetInfo()->GetDicomSettings()->GetDicomNode(archive);
        if (!node) continue;
        TStudyInfo& row = rows.emplace_back(study);
        row.StudyInstanceUID = series.key();
        if (series.key() != own)
            row.PatientID = row.PatientBD = QString();  // the archive has this study under another patient
        row.Server = node->Name;
        row.ServerIP = node->IP;
        row.ServerPort = node->Port;
        row.ServerAET = node->AETitle;
        if (series.key() == own && series->isEmpty() && study.Checked == TriStateCheck::Mix)
            continue;  // the row keeps the series that the user has ticked
        row.Checked = series->isEmpty() ? TriStateCheck::Checked : TriStateCheck::Mix;
        row.Series = *series;
    }
    return rows;
}

// The new number turns away rows that are already queued for the UI thread. m_waiting is emptied
// before the signal, so receivers find IsRunning false; when nothing was waiting, there is no
// signal.
void StudySearch::Cancel() {
    m_requests.clear();
    m_then = nullptr;
    ++m_number;
    m_listing.stop();
    m_arrived.clear();
    if (!std::exchange(m_waiting, {}).isEmpty()) emit Cancelled();
}

void StudySearch::SearchLocal(const TStudyInfo& filter, bool keepList) {
    Cancel();
    if (!keepList) {
        m_filters.clear();
        m_keys.reset();
    }
    m_filters << filter;
    const SharedStudies found = Archive::Instance().Find(filter);
    keepList ? m_list->AppendStudies(found) : m_list->SetStudies(found);
}

void StudySearch::SearchExactly(const TStudyKeys& keys) {
    Cancel();
    m_filters.clear();
    m_keys = keys;
    m_list->SetStudies(FindAgain());
}

SharedStudies StudySearch::FindAgain() const {
    SharedStudies found;
    if (m_keys) found = Archive::Instance().Find(*m_keys);
    for (const TStudyInfo& filter : m_filters) found << Archive::Instance().Find(filter);
    // From two searches on, a study can be found twice, and the first find is kept. The keys count
    // as 1, so keys and one filter make 2.
    if (m_filters.size() + m_keys.has_value() < 2) return found;
    QSet<QString> known;
    found.removeIf([&](const SharedStudy& study) {
        const auto before = known.size();
        known.insert(study->StudyInstanceUID);
        return known.size() == before;
    });
    return found;
}

// Asks the database about this study alone instead of repeating the searches in full. An empty
// list of UIDs in the keys sets no condition; putting the one UID there leaves the other keys in
// force.
bool StudySearch::Fits(const QString& studyUid) const {
    const auto isAsked = [&](const auto& uids) { return uids.isEmpty() || uids.contains(studyUid); };
    if (m_keys && isAsked(m_keys->StudyInstanceUIDs)) {
        TStudyKeys one = *m_keys;
        one.StudyInstanceUIDs = {studyUid};
        if (!Archive::Instance().Find(one).isEmpty()) return true;
    }
    return std::any_of(m_filters.begin(), m_filters.end(), [&](const TStudyInfo& filter) {
        return !Archive::Instance().Find(filter, studyUid).isEmpty();
    });
}

void StudySearch::SearchArchives(const QStringList& archives, const TStudyInfo& filter, bool keepList,
                                 std::function<void()> then) {
    Cancel();
    if (!keepList) m_list->SetStudies({});
    m_archives = archives;
    m_problems.clear();
    m_failed.clear();
    // Must follow Cancel, which would erase it.
    m_then = std::move(then);
    for (const QString& archive : archives) AskArchive(archive, filter);
    emit Started(archives);
    // Archives without a node in the settings do not enter m_waiting. When no other is left, the
    // search ends here, with no problems reported.
    if (IsRunning()) return;
    emit Finished(m_archives, {});
    // Emptied before the call, since `then` may start a search that sets a new one.
    if (const auto next = std::exchange(m_then, nullptr)) next();
}

StudySearch::Client StudySearch::MakeClient(const QString& archive) {
    const TDNode* node = TConfig::GetInstance()->GetInfo()->GetDicomSettings()->GetDicomNode(archive);
    if (!node) return nullptr;
    auto client = std::make_shared<TDCMNetClass>();
    client->IP = node->IP;
    client->Port = node->Port;
    client->ServerAlias = node->Name;
    if (!node->CharacterSet.isEmpty()) client->SetDefaultCharacterSet(node->CharacterSet);
    client->SetRemoteAET(node->AETitle);
    client->SetLocalAET(GetCallingAETitle());
    return client;
}

// The pointer is valid until Cancel or, once the request has finished, until the next NewRequest,
// which removes finished ones.
BackgroundRequest* StudySearch::NewRequest() {
    std::erase_if(m_requests, [](const auto& request) { return !request->IsRunning(); });
    m_requests.push_back(std::make_unique<BackgroundRequest>());
    return m_requests.back().get();
}

void StudySearch::AskArchive(const QString& archive, const TStudyInfo& filter) {
    const Client client = MakeClient(archive);
    if (!client) return;
    client->FilterModality = filter.Modalities;
    const auto answer = std::make_shared<Answer>();
    client->OnRows = [self = QPointer(this), number = m_number, answer](TArrStudyInfo rows) {
        for (TStudyInfo& row : rows) {
            const QStringList names = answer->institutions.value(row.StudyInstanceUID);
            if (!names.isEmpty()) row.InstitutionName = names.join(", ");
        }
        // Runs later in the UI thread, when this object may be gone or a newer search under way;
        // hence the checks. It is posted to qApp so that the other thread need not touch this
        // object.
        const auto take = [self, number, rows] {
            if (self && self->m_number == number) self->TakeRows(rows);
        };
        QMetaObject::invokeMethod(qApp, take, Qt::QueuedConnection);
    };
    // ArchiveAnswered removes the entry by the node's name, so both texts must be equal, or
    // IsRunning would stay true.
    m_waiting << archive;
    NewRequest()->Start(
        client,
        [filter, answer](TDCMNetClass& net) {
            // A copy, since askByInstitution replaces the UID. When that step fails, the studies
            // are not asked for and `complete` stays false.
            TStudyInfo own = filter;
            TArrStudyInfo rows;  // not needed, since OnRows has brought them already
            answer->complete =
                askByInstitution(net, own, answer->institutions) && net.FindSCUStudy(own, rows);
        },
        [this, answer, client, number = m_number](TDCMNetClass&) {
            WhenListMayChange([this, answer, client, number] {
                // Checked inside the change, because WhenListMayChange can delay it until a newer
                // search has begun.
                if (number == m_number) ArchiveAnswered(*client, *answer);
            });
        });
}

void StudySearch::TakeRows(const TArrStudyInfo& rows) {
    m_arrived << rows;
    // A running timer is left alone: restarting it with each batch could put off the list for as
    // long as rows keep coming.
    if (!m_listing.isActive()) m_listing.start();
}

// Sorts new rows into the list. Later rows wait ten times as long as this took, so that the window can be
// used meanwhile.
void StudySearch::ListRows() {
    constexpr int shortest = 100;  // ms
    // ArchiveAnswered calls this directly too, perhaps with a timeout still pending.
    m_listing.stop();
    if (m_arrived.isEmpty()) return;
    QElapsedTimer timer;
    timer.start();
    for (TStudyInfo& row : m_arrived) Archive::Instance().ApplyFlags(row);
    m_list->AppendStudies(SharedStudies(m_arrived.cbegin(), m_arrived.cend()));
    m_arrived.clear();
    // 4 ms of work give a pause of 100 ms, 30 ms give 300 ms.
    m_listing.setInterval(std::max(shortest, int(10 * timer.elapsed())));
}

void StudySearch::ArchiveAnswered(TDCMNetClass& client, const Answer& answer) {
    m_waiting.removeOne(client.ServerAlias);
    if (!answer.complete) {
        m_failed << client.ServerAlias;
        const QString badFilter = FillPlaceholders(
            TNyLocalize::Localize("20",
                                  "The search request was cancelled because the set filter(s) could not be "
                                  "processed properly.%sPossible reason: The entered filter criteria does "
                                  "not match the specific character set specified for this DICOM node."),
            {"\n"});
        m_problems << client.NodeDescription() + ": " +
                          (client.LastStatusFindSCUStudy() == 1 ? badFilter : client.LastError());
    }
    if (TDCMNetClass::History) TDCMNetClass::History->LogDCMNetClassHistory(client);
    if (IsRunning()) {
        emit Answered();
        return;
    }
    // Rows that still wait for the timer must be in the list before Finished and `then`.
    ListRows();
    emit Finished(m_archives, m_problems);
    if (const auto next = std::exchange(m_then, nullptr)) next();
}

// The request shares m_requests with the searches, so a new search removes it too, but it is not
// in m_waiting and IsRunning ignores it. The answer starts as a copy of the study and so brings
// UID and server along for SetSeries.
void StudySearch::FindSeries(const TStudyInfo& study) {
    const Client client = MakeClient(study.Server);
    if (!client) return m_list->SetSeries(study.StudyInstanceUID, study.Server, {});
    const auto answer = std::make_shared<TStudyInfo>(study);
    TSeriesInfo filter;
    filter.StudyInstanceUID = study.StudyInstanceUID;
    NewRequest()->Start(
        client, [filter, answer](TDCMNetClass& net) { net.FindSCUSeries(filter, *answer); },
        [this, answer](TDCMNetClass&) {
            m_list->SetSeries(answer->StudyInstanceUID, answer->Server, answer->Series);
        });
}

void StudySearch::FindImages(const TStudyInfo& study, const QString& seriesUid) {
    const Client client = MakeClient(study.Server);
    // Without a node for the server, the series gets an empty list of images at once.
    if (!client) return m_list->SetImages(study.StudyInstanceUID, study.Server, seriesUid, {});
    const auto answer = std::make_shared<TSeriesInfo>();
    TImageInfo filter;
    filter.StudyInstUID = study.StudyInstanceUID;
    filter.SerInstUID = seriesUid;
    NewRequest()->Start(
        client, [filter, answer](TDCMNetClass& net) { net.FindSCUImage(filter, *answer); },
        [this, answer, study, seriesUid](TDCMNetClass&) {
            m_list->SetImages(study.StudyInstanceUID, study.Server, seriesUid, answer->Images);
        });
}
