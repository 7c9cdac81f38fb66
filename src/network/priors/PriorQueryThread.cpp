/*
 * Searches the local database and, if one is set, an archive for earlier studies of a patient.
 * Start does the local search itself and then hands the rest to m_request as one job: ask the
 * archive, add the local studies, sort, read missing series, divide. All data lies in a Search
 * object that this class shares with the job, so it lives until both have let go of it. The result
 * lists are filled at the end of the job, so they are to be read once OnTerminate has been called.
 */
#include "network/priors/PriorQueryThread.h"

#include <QHash>

#include "database/Archive.h"
#include "dicom/DicomDates.h"
#include "network/priors/PriorFilters.h"
#include "network/priors/PriorFunctions.h"

namespace {

void log(const QString& text) {
    TLogger::getInstance()->Log(text);
}

void logContentOf(const QString& title, const TArrStudyInfo& studies) {
    // Spares the building of the text, which has a line for each study, when debug messages are
    // not wanted.
    if (!TLogger::getInstance()->Accepts(LOG_DEBUG)) return;
    QString lines = "<QXZ-DOB> " + title + "\r\n";
    for (const TStudyInfo& study : studies)
        lines += QStringList{study.PatientID,  study.PatientSex,       {},
                             study.Modalities, study.StudyDescription, study.StudyInstanceUID,
                             study.StudyDate,  study.StudyTime,        study.AccessionNumber}
                     .join(';') +
                 "\r\n";
    log(lines);
}

// Sets a single key, so that the search is restricted by nothing else.
TStudyInfo patientIdFilter(const TPriorQueryParams& params) {
    TStudyInfo filter;
    filter.PatientID = params.PatientID.trimmed();
    return filter;
}

TStudyInfo birthDateFilter(const TPriorQueryParams& params) {
    TStudyInfo filter;
    filter.PatientBD = LocalDateToDicomDate(params.PatientBirthDate.trimmed());
    return filter;
}

// Without a birth date the second search would have an empty key, and in DICOM an empty key
// matches every patient.
bool wantsSimilarNames(const TPriorQueryParams& params) {
    return params.IncludeSimilarPatientNames && !params.PatientBirthDate.trimmed().isEmpty();
}

// Removes studies of other patients. Archives read "*" and "?" in an ID as wildcards, and some leave out keys
// that they do not know.
void keepPatient(TArrStudyInfo& studies, const TPriorQueryParams& params) {
    const QString id = params.PatientID.trimmed();
    studies.removeIf([&](const TStudyInfo& study) {
        const QString found = study.PatientID.trimmed();
        // An ID that the archive has left out is no contradiction, so the study stays. For the ID
        // "12*" an archive may also return patient "123", who is removed here.
        return !found.isEmpty() && found != id;
    });
}

void keepSimilarNames(TArrStudyInfo& studies, const TPriorQueryParams& params) {
    TStringDistanceFilter::Filter(studies, params.PatientName, params.PNSimilarityThreshold);
    // Checks the birth date again in the answers. PriorFlagsOf sets this flag only if both dates
    // are known, so studies without one stay.
    studies.removeIf([&](const TStudyInfo& study) { return PriorFlagsOf(study, params) & pfOtherBirthDate; });
}

}  // namespace

// The state of one search. The steps build on each other: SearchArchive replaces `found`,
// AddLocalStudies adds `local` to it, ReadSeries completes it and Divide makes the three result
// lists from it.
struct TPriorQueryThread::Search {
    explicit Search(const TPriorConfig& configuration) : config(configuration) {}

    void SearchLocally();
    void SearchArchive(TDCMNetClass& client);
    void AddLocalStudies();
    void ReadSeries(TDCMNetClass& client);
    void Divide();

    // A copy, so that changes to the caller's configuration do not reach a running search.
    TPriorConfig config;
    TArrStudyInfo local, found;
    TArrStudyInfo relevant, irrelevant, download;
    // Empty as long as nothing has failed. Once it is set, no further queries are sent to the
    // archive.
    QString failure;

private:
    TArrStudyInfo Ask(TDCMNetClass& client, const TStudyInfo& filter);
    const TPriorQueryParams& params() const { return config.QueryParams(); }
};

TPriorQueryThread::TPriorQueryThread(const TPriorConfig& Configuration)
    : m_search(std::make_shared<Search>(Configuration)) {}

TPriorQueryThread::~TPriorQueryThread() = default;

const TPriorConfig& TPriorQueryThread::Configuration() const {
    return m_search->config;
}

const TArrStudyInfo& TPriorQueryThread::GetRelevantStudies() const {
    return m_search->relevant;
}

const TArrStudyInfo& TPriorQueryThread::GetIrrelevantStudies() const {
    return m_search->irrelevant;
}

const TArrStudyInfo& TPriorQueryThread::GetAutoDownloadStudies() const {
    return m_search->download;
}

QString TPriorQueryThread::Failure() const {
    return m_search->failure;
}

void TPriorQueryThread::Start(const std::function<void()>& OnTerminate) {
    const TPriorQueryParams& params = m_search->config.QueryParams();
    log("PROFILING > query thread starts");
    const bool hasPatient = !params.PatientID.trimmed().isEmpty();
    // An empty ID would not restrict the search to one patient, so neither the database nor the
    // archive is asked. The job below still runs with empty lists, and the caller gets OnTerminate
    // as usual.
    if (hasPatient) {
        m_search->SearchLocally();
    } else {
        m_search->failure = "The study has no patient ID";
        GetLogger()->LogError(
            "The query for previous studies cannot be performed because the PatientID is empty.");
    }

    const auto client = std::make_shared<TDCMNetClass>();
    client->IP = params.RemoteIP;
    client->Port = params.RemotePort;
    client->SetLocalAET(params.LocalAET);
    client->SetRemoteAET(params.RemoteAET);
    client->ServerAlias = params.PriorArchive;
    client->SetDefaultCharacterSet(params.CharacterSet);
    const bool asksArchive = hasPatient && params.RemoteArchiveIsSet();
    // The lambda holds its own pointer to the Search, not to this object, so the job can finish
    // its work even if this object is gone.
    m_request.Start(
        client,
        [search = m_search, asksArchive](TDCMNetClass& net) {
            if (asksArchive) search->SearchArchive(net);
            // Must follow SearchArchive, which assigns `found` and would drop the local studies.
            search->AddLocalStudies();
            // Sorted only when all studies are together. The relevance filter keeps this order,
            // and the automatic download chooses from the front, so the newest come first.
            TStudyInfoHelper::SortByDescendingDateTime(search->found);
            if (asksArchive) search->ReadSeries(net);
            search->Divide();
            log("PROFILING > query thread finished");
        },
        [OnTerminate](TDCMNetClass&) { OnTerminate(); });
}

void TPriorQueryThread::Search::SearchLocally() {
    const Archive& archive = Archive::Instance();
    TStudyKeys patient;
    patient.PatientIDs << params().PatientID;
    local = OwnStudies(archive.Find(patient));
    log("PROFILING > PID local search finished");
    if (wantsSimilarNames(params())) {
        TArrStudyInfo similar = OwnStudies(archive.Find(birthDateFilter(params())));
        // Filtered before merging, since the birth date alone also finds patients with quite
        // different names.
        keepSimilarNames(similar, params());
        TStudyInfoHelper::MergeStudyInfoArrays(similar, local);
        log("PROFILING > DOB local search finished");
    } else if (params().IncludeSimilarPatientNames) {
        log("The query for similar names cannot be performed because the patient birth date is empty.");
    }
    // Series are read where the configuration compares them, or where a blank description makes
    // the body part of the first series the text to show.
    for (TStudyInfo& study : local)
        if (config.NeedsQueryOnSeriesLevel() || study.StudyDescription.trimmed().isEmpty())
            study.Series = archive.SeriesOf(study.StudyInstanceUID);
}

TArrStudyInfo TPriorQueryThread::Search::Ask(TDCMNetClass& client, const TStudyInfo& filter) {
    TArrStudyInfo rows;
    // The rows are returned after a failure, too; the caller has to look at `failure`.
    if (!client.FindSCUStudy(filter, rows)) failure = client.NodeDescription() + ": " + client.LastError();
    return rows;
}

void TPriorQueryThread::Search::SearchArchive(TDCMNetClass& client) {
    found = Ask(client, patientIdFilter(params()));
    keepPatient(found, params());
    log("PROFILING > PID remote search finished");
    log("<QXZ-DOB> The source study: " + params().StudyInstanceUID);
    logContentOf("Results after a local search and the archive query based on PatientID: ", found);
    // After a failed first query the archive is not asked again, and the studies found so far are
    // kept.
    if (!failure.isEmpty() || !wantsSimilarNames(params())) return;

    log("<QXZ-DOB> We start searching for similar names");
    TArrStudyInfo similar = Ask(client, birthDateFilter(params()));
    log("PROFILING > DOB remote search finished");
    logContentOf("Patient birth date query results: ", similar);
    keepSimilarNames(similar, params());
    log(QStringLiteral("<QXZ-DOB> Filtered similar names%1").arg(similar.size()));
    TStudyInfoHelper::MergeStudyInfoArrays(similar, found);
    logContentOf("Total results after merge of filtered birth date results into the existing query results: ",
                 found);
}

// Adds the studies of the local database. A study that the archive has, too, keeps the archive's values, and
// gets from the local row its series and the texts that the archive has left out.
void TPriorQueryThread::Search::AddLocalStudies() {
    // Keeps positions and not pointers, because appending to `found` can move its elements.
    QHash<QString, qsizetype> places;
    for (qsizetype place = 0; place < found.size(); ++place)
        places.insert(found[place].StudyInstanceUID, place);
    for (const TStudyInfo& study : std::as_const(local)) {
        const auto place = places.constFind(study.StudyInstanceUID);
        if (place == places.cend()) {
            found << study;
            continue;
        }
        TStudyInfo& row = found[*place];
        // From here on the study counts as local: ReadSeries sends no query for it, and it can be
        // chosen when only local studies may be loaded.
        row.Local = true;
        row.Series = study.Series;
        if (row.Modalities.isEmpty()) row.Modalities = study.Modalities;
        if (row.StudyDescription.isEmpty()) row.StudyDescription = study.StudyDescription;
    }
}

// Reads the series of studies only where they decide something or are shown, since each study costs a query.
void TPriorQueryThread::Search::ReadSeries(TDCMNetClass& client) {
    TPriorConfig onStudyLevel = config;
    // The text conditions could not judge a study whose series are not read yet. Without them the
    // list tells which studies are still in question and worth a query.
    onStudyLevel.SetMatchingTag(mtNone);
    const PriorFilterList filters = TPriorFilterFactory::CreateFilterList(onStudyLevel);
    const auto passes = [&](const TStudyInfo& study) {
        QString reason;
        return std::all_of(filters.begin(), filters.end(),
                           [&](const auto& filter) { return filter->DataPassesFilter(study, reason); });
    };
    for (TStudyInfo& study : found) {
        if (!study.Series.isEmpty() || study.Local || !failure.isEmpty()) continue;
        const bool isIncomplete = study.Modalities.isEmpty() || study.StudyDescription.trimmed().isEmpty();
        // An incomplete study is read even when it fails the conditions: it may fail only because
        // its modality is missing, and a blank description needs a body part to show. A complete
        // one is read only if series are compared and it has passed so far.
        if (!isIncomplete && !(config.NeedsQueryOnSeriesLevel() && passes(study))) continue;
        TSeriesInfo filter;
        filter.StudyInstanceUID = study.StudyInstanceUID;
        client.FindSCUSeries(filter, study);
        if (!study.Modalities.isEmpty()) continue;
        // Derives the values in a copy, so that only the modalities are taken over and the
        // archive's other values stay as they are.
        TStudyInfo derived = study;
        derived.SetDerivedValues();
        study.Modalities = derived.Modalities;
    }
}

void TPriorQueryThread::Search::Divide() {
    TRelevanceFilter filter(TPriorFilterFactory::CreateFilterList(config));
    filter.Process(found);
    relevant = filter.GetRelevantStudies();
    irrelevant = filter.GetIrrelevantStudies();
    // The source study fails the UID condition and so lands among the irrelevant ones. It is
    // removed, since it is no earlier study at all.
    irrelevant.removeIf(
        [&](const TStudyInfo& study) { return study.StudyInstanceUID == params().StudyInstanceUID; });
    // Chooses only among the relevant studies. Without AutoLoad the download list stays empty.
    if (config.AutoLoad)
        download = TDownloadFilter(config.MaxNumberOfPriors, config.LoadOnlyLocal)
                       .DetermineDownloadStudies(relevant, params());
}
