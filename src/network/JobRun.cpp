/*
 * Runs one network job from its first log line to its last. Execute chooses the subclass for the
 * job's type, and Run copies the job's connection settings to its client, calls the subclass's
 * Work and turns an exception from it into a job without success. The other methods are the tools
 * for Work: they report progress per unit, collect failures and track which studies are only
 * partly here. Texts and lists of the job that Work changes on the way are written under the job's
 * m_lock.
 */
#include "network/JobRun.h"

#include "database/PartialStudies.h"
#include "dicom/PersonNames.h"
#include "dicom/Uids.h"
#include "network/MoveRun.h"
#include "network/SendRun.h"
#include "network/StudyComparison.h"

namespace {

constexpr int frameWidth = 65;

// Each type other than Send gets a MoveRun, so a new kind of job needs its own case here.
std::unique_ptr<JobRun> makeRun(TDCMNetThrdClass& job) {
    switch (job.ProcessType) {
        case TDCMNetThrdClass::Send:
            return std::make_unique<SendRun>(job);
        default:
            return std::make_unique<MoveRun>(job);
    }
}

}  // namespace

void JobRun::Execute(TDCMNetThrdClass& job) noexcept {
    makeRun(job)->Run();
}

void JobRun::Run() {
    // A blank title is replaced before the client gets its settings below, since the client's
    // title is read back from the job. Jobs for prior studies keep their blank one.
    const bool isQuorin = m_job.LocalAET().trimmed().isEmpty() && !m_job.IsPriorStudyThread();
    if (isQuorin) m_job.SetLocalAET("Quorin");
    TDCMNetClass& client = Client();
    client.IP = m_job.IP;
    client.Port = m_job.Port;
    client.ServerAlias = m_job.ServerAlias;
    client.SetLocalAET(m_job.LocalAET());
    client.SetRemoteAET(m_job.RemoteAET());
    client.StoreSettings = m_job.StoreSettings;

    const QString title = Title();
    // Without a title the job writes neither the opening nor the closing frame, but the error of
    // an exception is still logged.
    if (!title.isEmpty()) {
        m_job.GetLogger()->Log(LOG_BASIC, "\r\n" + QString(frameWidth, '>'));
        Log(LOG_BASIC, title);
    }
    try {
        if (MayGoOn()) Work();
    } catch (const std::exception& error) {
        // The text of an exception goes to the log only; m_failures gets no entry for it, unlike
        // with Fail.
        m_job.FSuccess = false;
        Log(LOG_ERROR, QString::fromUtf8(error.what()));
    }
    if (title.isEmpty()) return;
    // FAbort is tested first, so a stopped job is logged as aborted whatever FSuccess says.
    const QString ending = m_job.FAbort     ? "Closed. Task aborted."
                           : m_job.FSuccess ? "Closed. Task processed successfully"
                                            : "Closed. Task processed with errors";
    Log(LOG_BASIC, ending + "\r\n" + QString(frameWidth, '<'));
}

void JobRun::Log(TLogLevel level, const QString& text) const {
    m_job.GetLogger()->Log(level, QStringLiteral("ThreadID[%1] : ").arg(m_job.Id()) + text);
}

void JobRun::SetUnitCount(int count) {
    m_job.FJobCount = count;
    m_job.FJobsDone = 0;
    m_job.m_units.Set(0, count);
}

// Counts the unit as it begins, while the gauge moves only in EndUnit. During the first of 3 units
// FJobsDone is 1 and the gauge still at 0 of 3; EndUnit then sets it to 1 of 3.
void JobRun::BeginUnit(const QString& studyUid, const QString& seriesUid) {
    ++m_job.FJobsDone;
    const std::lock_guard guard(m_job.m_lock);
    m_job.FCurrentSUID = studyUid;
    m_job.FCurrentSERInstUID = seriesUid;
}

void JobRun::SetCurrentSeries(const QList<TSeriesInfo>& series) {
    const std::lock_guard guard(m_job.m_lock);
    m_job.m_currentSeries = series;
}

void JobRun::EndUnit() {
    m_job.m_units.Set(m_job.FJobsDone, m_job.FJobCount);
}

// The callback refers to the job's own gauge, so it must not outlive the job.
TDCMNetClass::TProgress JobRun::MoveGauge() {
    return [&gauge = m_job.m_move](int position, int maximum) { gauge.Set(position, maximum); };
}

// Takes the archive's name from the client, which therefore has to be directed to the study's node
// before this object is made.
JobRun::PartialRetrieve::PartialRetrieve(const JobRun& run, const QString& study, const QStringList& series,
                                         const QMap<QString, int>& expected)
    : m_parts(run.m_job.m_parts.get()),
      m_study(study),
      m_archive(run.m_job.m_client.ServerAlias),
      m_series(series) {
    if (m_parts) m_parts->Begin(study, series, m_archive, expected);
}

// Runs on early returns and exceptions, too. Both flags are false until someone sets them, so a
// retrieve that was broken off does not reach End.
JobRun::PartialRetrieve::~PartialRetrieve() {
    if (m_parts && isComplete) m_parts->End(m_study, m_series, m_archive);
    if (m_parts) m_parts->UpdateMark(m_study, isAllGiven);
}

PartialStudies* JobRun::Parts() const {
    PartialStudies* parts = m_job.m_parts.get();
    return parts && parts->HasImageBox() ? parts : nullptr;
}

void JobRun::Check(PartialRetrieve& retrieve, const TStudyInfo& study, QList<TSeriesInfo> series, int told) {
    const PartialStudies* parts = Parts();
    retrieve.isComplete = true;
    if (!parts) return;
    const QString uid = study.StudyInstanceUID;
    // If this query fails, the list stays empty and the check below relies on the number of images
    // alone.
    if (series.isEmpty()) {
        TStudyInfo answer;
        TSeriesInfo filter;
        filter.StudyInstanceUID = uid;
        if (Client().FindSCUSeries(filter, answer)) series = answer.Series;
    }
    StudyComparison now = CompareWithHere(Client(), *parts, uid, series);
    // Without a list of series the stored images are counted directly, except those whose UID
    // IsOwnUID accepts.
    if (series.isEmpty())
        for (const QSet<QString>& images : parts->ImagesHere(uid))
            now.here += int(std::count_if(images.begin(), images.end(), std::not_fn(IsOwnUID)));
    // Without a usable comparison the archive's own count decides: 120 told and 118 here make 2
    // missing.
    const int missing = series.isEmpty() || !now.isCounted ? told - now.here : now.missing;
    // At least one image must be here. With 0 told and 0 here nothing is missing by number, yet
    // the retrieve has failed.
    if (missing <= 0 && now.here > 0) return;
    retrieve.isComplete = false;
    // If the archive lists 120 images but reports 118 as sent, and 118 are here, the study is
    // incomplete although the archive has given all it gives. The 1 keeps an empty result from
    // counting as such.
    retrieve.isAllGiven = now.here >= std::max(1, told);
    // More images can be here than were just sent, for example from an earlier retrieve; the lower
    // bound keeps them from reducing the sum.
    m_job.m_imagesAstray += std::max(0, told - now.here);
    const QString reason = now.here == 0 ? QStringLiteral("The images were sent, but not to this computer")
                                         : QStringLiteral("%1 images have not come").arg(missing);
    Fail("retrieve incomplete for " + LogName(study) + ": " + reason,
         {uid, DisplayName(study), m_job.m_client.NodeDescription() + ": " + reason});
}

void JobRun::FindJoined(const QString& study, const QList<TSeriesInfo>& series) {
    if (!Parts() || !Parts()->ImagesHere(study).isEmpty()) return;
    QStringList uids;
    for (const TSeriesInfo& one : series) uids << one.SerInstUID;
    const QHash<QString, QString> studies = PartialStudies::StudiesOf(uids);
    const std::lock_guard guard(m_job.m_lock);
    // If the series are spread over several studies, one of them is noted, in no particular order.
    if (!studies.isEmpty()) m_job.m_joined[study] = *studies.begin();
}

void JobRun::Fail(const QString& logLine, const TJobFailure& failure) {
    m_job.FSuccess = false;
    // An aborted job ends without success but lists no failures, since requests that break off
    // then are no news to the user.
    if (m_job.FAbort) return;
    m_job.GetLogger()->LogError(logLine);
    const std::lock_guard guard(m_job.m_lock);
    m_job.m_failures << failure;
}

QString JobRun::Reason(const QString& withoutFailure) const {
    const QString error = m_job.m_client.LastError();
    return m_job.m_client.NodeDescription() + ": " + (error.isEmpty() ? withoutFailure : error);
}

QString LogName(const TStudyInfo& row) {
    return row.Modalities + ", Study: " + row.StudyInstanceUID;
}

QString DisplayName(const TStudyInfo& row) {
    const QString description = ShownText(row.StudyDescription);
    // "CT Chest" names the modality already
    const QString study = description.startsWith(row.Modalities + ' ')
                              ? description
                              : QString(row.Modalities + ' ' + description).trimmed();
    QStringList parts;
    for (const QString& part : {study, row.StudyDate})
        if (!part.isEmpty()) parts << part;
    const QString patient = row.PatientName.isEmpty() ? row.PatientID : ShownName(row.PatientName);
    // Without a patient the row needs another mark to tell it by, as in "CT Chest, 31.01.2024,
    // A17", where A17 is the accession number.
    if (patient.isEmpty()) {  // archives may leave out name and ID
        parts << (row.AccessionNumber.isEmpty() ? row.StudyInstanceUID : row.AccessionNumber);
        return parts.join(", ");
    }
    return parts.isEmpty() ? patient : patient + ": " + parts.join(", ");
}
