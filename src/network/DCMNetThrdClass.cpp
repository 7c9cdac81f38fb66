/*
 * Holds the settings and progress of one network job and lets the UI thread steer it while its own
 * thread works. Run does the work through JobRun::Execute on the job's thread; MayGoOn holds that
 * thread during a pause, and Abort and SetPaused set flags and wake it. Titles, lists and times
 * that both threads use are copied under m_lock, while flags and counters are atomic. The gauges
 * keep the latest numbers until DeliverProgress passes them to the handlers.
 */
#include "network/DCMNetThrdClass.h"

#include "core/Config.h"
#include "dicom/Uids.h"
#include "network/JobRun.h"

TDCMNetThrdClass::TDCMNetThrdClass() : StoreSettings(TStoreSettings::Current()) {
    SetLocalAET({});
    SetRemoteAET({});
}

TDCMNetThrdClass::~TDCMNetThrdClass() = default;

void TDCMNetThrdClass::SetLocalAET(const QString& title) {
    const std::lock_guard guard(m_lock);
    FLocalAET = PadAETitle(title);
}

QString TDCMNetThrdClass::LocalAET() const {
    const std::lock_guard guard(m_lock);
    return FLocalAET;
}

void TDCMNetThrdClass::SetRemoteAET(const QString& title) {
    const std::lock_guard guard(m_lock);
    FRemoteAET = PadAETitle(title);
}

QString TDCMNetThrdClass::RemoteAET() const {
    const std::lock_guard guard(m_lock);
    return FRemoteAET;
}

void TDCMNetThrdClass::SetStudyInfoArray(const TArrStudyInfo& rows) {
    FStudyInfoArray = rows;
    FFilenames.clear();
}

TJobState TDCMNetThrdClass::State() const {
    // A pause is a flag beside m_state, so it shows just while the job runs: a waiting or ended
    // job with the flag set still reports its own state.
    return m_state == jsRunning && m_isPaused ? jsPaused : m_state.load();
}

QString TDCMNetThrdClass::CurrentSUID() const {
    const std::lock_guard guard(m_lock);
    return FCurrentSUID;
}

QList<TSeriesInfo> TDCMNetThrdClass::CurrentSeries() const {
    const std::lock_guard guard(m_lock);
    return m_currentSeries;
}

QString TDCMNetThrdClass::CurrentSERInstUID() const {
    const std::lock_guard guard(m_lock);
    return FCurrentSERInstUID;
}

QHash<QString, QString> TDCMNetThrdClass::Joined() const {
    const std::lock_guard guard(m_lock);
    return m_joined;
}

QDateTime TDCMNetThrdClass::StartTime() const {
    const std::lock_guard guard(m_lock);
    return FStartTime;
}

QList<TJobFailure> TDCMNetThrdClass::Failures() const {
    const std::lock_guard guard(m_lock);
    return m_failures;
}

std::shared_ptr<TDCMNetThrdClass> TDCMNetThrdClass::Again() const {
    auto job = std::make_shared<TDCMNetThrdClass>();
    job->ProcessType = ProcessType;
    job->IP = IP;
    job->Port = Port;
    job->ServerAlias = ServerAlias;
    job->DestinationAET = DestinationAET;
    job->DestinationAlias = DestinationAlias;
    job->StudyInstanceUID = StudyInstanceUID;
    job->DatabasePath = DatabasePath;
    job->ListedFiles = ListedFiles;
    job->PreferredTransferSyntax = PreferredTransferSyntax;
    job->AlwaysReload = AlwaysReload;
    job->NoFindBeforeMove = NoFindBeforeMove;
    job->SeriesLevelMove = SeriesLevelMove;
    job->SendCompleteSeries = SendCompleteSeries;
    job->StoreSettings = StoreSettings;
    job->SetLocalAET(LocalAET());
    job->SetRemoteAET(RemoteAET());
    job->FStudyInfoArray = FStudyInfoArray;
    job->FFilenames = FFilenames;

    const TDicomSettings* settings = TConfig::GetInstance()->GetInfo()->GetDicomSettings();
    // A node that the settings no longer know leaves the copied address and title in place.
    if (const TDNode* node = settings->GetDicomNode(ServerAlias)) {
        job->IP = node->IP;
        job->Port = node->Port;
        job->SetRemoteAET(node->AETitle);
        job->PreferredTransferSyntax = node->TransferSyntax;
    }
    if (const TDNode* target = settings->GetDicomNode(DestinationAlias))
        job->DestinationAET = target->AETitle;
    for (TStudyInfo& row : job->FStudyInfoArray)
        if (const TDNode* node = settings->GetDicomNode(row.Server)) {
            row.ServerIP = node->IP;
            row.ServerPort = node->Port;
            row.ServerAET = node->AETitle;
        }
    return job;
}

void TDCMNetThrdClass::Abort() {
    {
        // The flag is atomic, yet it is set under the lock: otherwise MayGoOn could test it, miss
        // the change and begin to wait just after notify_all, and so sleep on.
        const std::lock_guard guard(m_lock);
        FAbort = true;
    }
    m_resumed.notify_all();
    m_client.Cancel();
}

void TDCMNetThrdClass::SetPaused(bool isPaused) {
    {
        const std::lock_guard guard(m_lock);
        m_isPaused = isPaused;
    }
    m_resumed.notify_all();
}

bool TDCMNetThrdClass::MayGoOn() {
    std::unique_lock lock(m_lock);
    m_resumed.wait(lock, [&] { return FAbort || !m_isPaused; });
    return !FAbort;
}

void TDCMNetThrdClass::Run() {
    {
        const std::lock_guard guard(m_lock);
        FStartTime = QDateTime::currentDateTime();
    }
    JobRun::Execute(*this);
    // Execute may have got through its work before the abort was noticed; an aborted job still
    // counts as failed.
    if (FAbort) FSuccess = false;
}

void TDCMNetThrdClass::Gauge::Set(int newPosition, int newMaximum) {
    maximum = newMaximum;
    position = newPosition;
    // Raised last, so a Deliver that sees the flag reads numbers at least as new as these.
    isChanged = true;
}

void TDCMNetThrdClass::Gauge::Deliver(const std::function<void(int, int)>& show) {
    // The flag is cleared before the numbers are read, so a Set that comes in between raises it
    // again for the next delivery. Several calls of Set between two deliveries give one call of
    // show.
    if (isChanged.exchange(false) && show) show(position, maximum);
}

void TDCMNetThrdClass::DeliverProgress() {
    m_units.Deliver(OnUnits);
    m_move.Deliver(OnMove);
}
