#include "network/JobRun.h"

#include "database/PartialStudies.h"
#include "dicom/PersonNames.h"
#include "network/MoveRun.h"
#include "network/SendRun.h"

namespace {

constexpr int frameWidth = 65;

// The retrieve of one prior study.
class PriorRun : public JobRun {
public:
    using JobRun::JobRun;

private:
    void Work() override {
        const QString study = m_job.StudyInstanceUID;
        SetUnitCount(1);
        BeginUnit(study);
        PartialRetrieve retrieve(*this, study, {});
        if (Client().MoveSCUStudy(study, MoveGauge(), m_job.DestinationAET))
            retrieve.isComplete = HaveArrived(rowOf(study), {}, {}, Client().ImagesDone());
        else
            Fail("retrieve failed for study " + study, {study, DisplayName(rowOf(study)), Reason()});
        EndUnit();
    }

    // By then the reader may be with another patient.
    TStudyInfo rowOf(const QString& study) const {
        for (const TStudyInfo& row : m_job.StudyInfoArray())
            if (row.StudyInstanceUID == study) return row;
        TStudyInfo unknown;
        unknown.StudyInstanceUID = study;
        return unknown;
    }
};

std::unique_ptr<JobRun> makeRun(TDCMNetThrdClass& job) {
    switch (job.ProcessType) {
        case TDCMNetThrdClass::Retrieve:
        case TDCMNetThrdClass::Move:
            return std::make_unique<MoveRun>(job);
        case TDCMNetThrdClass::Send:
            return std::make_unique<SendRun>(job);
        default:
            return std::make_unique<PriorRun>(job);
    }
}

}  // namespace

void JobRun::Execute(TDCMNetThrdClass& job) noexcept {
    makeRun(job)->Run();
}

void JobRun::Run() {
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
    if (!title.isEmpty()) {
        m_job.GetLogger()->Log(LOG_BASIC, "\r\n" + QString(frameWidth, '>'));
        Log(LOG_BASIC, title);
    }
    try {
        if (MayGoOn()) Work();
    } catch (const std::exception& error) {
        m_job.FSuccess = false;
        Log(LOG_ERROR, QString::fromUtf8(error.what()));
    }
    if (title.isEmpty()) return;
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

TDCMNetClass::TProgress JobRun::MoveGauge() {
    return [&gauge = m_job.m_move](int position, int maximum) { gauge.Set(position, maximum); };
}

JobRun::PartialRetrieve::PartialRetrieve(const JobRun& run, const QString& study, const QStringList& series,
                                         const QMap<QString, int>& expected)
    : m_parts(run.m_job.m_parts.get()), m_study(study), m_series(series) {
    if (m_parts) m_parts->Begin(study, series, run.m_job.m_client.ServerAlias, expected);
}

JobRun::PartialRetrieve::~PartialRetrieve() {
    if (m_parts && isComplete) m_parts->End(m_study, m_series);
    if (m_parts) m_parts->Settle(m_study);
}

bool JobRun::HaveArrived(const TStudyInfo& study, const QStringList& series, const QMap<QString, int>& counts,
                         int told) {
    const PartialStudies* parts = m_job.m_parts.get();
    const auto here = parts ? parts->ImagesHere(study.StudyInstanceUID) : std::nullopt;
    if (!here) return true;
    int missing = counts.isEmpty() ? told - int(here->size()) : 0;
    for (auto count = counts.cbegin(); count != counts.cend(); ++count) {
        const auto images = parts->ImagesHere(study.StudyInstanceUID, count.key());
        missing += std::max(0, *count - int(images.value_or(QStringList()).size()));
    }
    // Archives may count an image twice, or one that they do not give away.
    if (missing > 0 && !here->isEmpty()) missing = CountMissing(study, series, *here).value_or(missing);
    if (missing <= 0) return true;
    m_job.m_imagesAstray += std::max(0, told - int(here->size()));
    const QString reason = here->isEmpty() ? QStringLiteral("The images were sent, but not to this computer")
                                           : QStringLiteral("%1 images have not come").arg(missing);
    Fail("retrieve incomplete for " + LogName(study) + ": " + reason,
         {study.StudyInstanceUID, DisplayName(study), m_job.m_client.NodeDescription() + ": " + reason});
    return false;
}

// By the archive's list of images; nothing when it gives none.
std::optional<int> JobRun::CountMissing(const TStudyInfo& study, QStringList series,
                                        const QStringList& here) {
    if (series.isEmpty()) {
        TStudyInfo answer;
        TSeriesInfo filter;
        filter.StudyInstanceUID = study.StudyInstanceUID;
        if (!Client().FindSCUSeries(filter, answer)) return {};
        for (const TSeriesInfo& one : std::as_const(answer.Series)) series << one.SerInstUID;
    }
    QSet<QString> missing;
    for (const QString& uid : std::as_const(series)) {
        TSeriesInfo answer;
        TImageInfo filter;
        filter.StudyInstUID = study.StudyInstanceUID;
        filter.SerInstUID = uid;
        if (!Client().FindSCUImage(filter, answer) || answer.Images.isEmpty()) return {};
        for (const TImageInfo& image : std::as_const(answer.Images)) {
            if (image.SopInstUID.isEmpty()) return {};
            missing << image.SopInstUID;
        }
    }
    if (missing.isEmpty()) return {};
    return int(missing.subtract(QSet<QString>(here.begin(), here.end())).size());
}

void JobRun::Fail(const QString& logLine, const TJobFailure& failure) {
    m_job.FSuccess = false;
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
    const QString study = description.startsWith(row.Modalities + ' ')  // "CT Chest" says it already
                              ? description
                              : QString(row.Modalities + ' ' + description).trimmed();
    QStringList parts;
    for (const QString& part : {study, row.StudyDate})
        if (!part.isEmpty()) parts << part;
    const QString patient = row.PatientName.isEmpty() ? row.PatientID : ShownName(row.PatientName);
    if (patient.isEmpty()) {  // archives leave out what they like
        parts << (row.AccessionNumber.isEmpty() ? row.StudyInstanceUID : row.AccessionNumber);
        return parts.join(", ");
    }
    return parts.isEmpty() ? patient : patient + ": " + parts.join(", ");
}
