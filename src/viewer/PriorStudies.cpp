/*
 * Connects the prior manager's searches with the open studies. A painted picture can start the
 * action set in the settings, once per patient, and a change of patient cancels a search. The
 * priors come back by signal to Load(), which shows what the database has and starts a network job
 * for the rest. Both ways lead to Show(), which adds the study to the model and may have it placed
 * beside the main study. A job can outlast the studies it was started for, so its callbacks
 * compare m_opening with the number they were given and leave the viewer alone when it has grown.
 */
#include "viewer/PriorStudies.h"

#include <QPointer>

#include "core/Config.h"
#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "dicom/DicomDates.h"
#include "dicom/Modalities.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "network/RetrieveJob.h"
#include "network/StudyComparison.h"
#include "network/forms/PriorManager.h"
#include "network/forms/RequestErrors.h"
#include "picture/PatientMix.h"
#include "ui/CommandTable.h"
#include "ui/Icons.h"
#include "ui/NyForm.h"
#include "ui/ThumbBar.h"
#include "ui/controls/SidePanel.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/ViewPool.h"

namespace {

const TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

}  // namespace

PriorStudies::PriorStudies(const ViewerParts& parts) : m_parts(parts) {
    parts.sideBar.AddFoot(parts.commands.Add({.names = {"Previousstudiesmanagement1", "btnShowPSM"},
                                              .caption = "Previous studies management",
                                              .icon = "history",
                                              .run = [this] { ShowQueryForm(); },
                                              .enabled = [this] { return CanSearch(); },
                                              .shortCaption = "Previous Studies"}));
    // Opened resets all that was noted for the former studies, while ActiveStudyChanged only ends
    // a search that belongs to another patient.
    connect(&parts.studies, &StudyModel::Opened, this, &PriorStudies::StudiesChanged);
    connect(&parts.studies, &StudyModel::ActiveStudyChanged, this, &PriorStudies::PatientChanged);
    connect(&parts.active, &ActiveView::Painted, this, &PriorStudies::ApplyPriorActionIfSet);
    for (const TdView* view : parts.views.Views())
        connect(view, &TdView::OnMouseDown, this, &PriorStudies::CloseQueryForm);
}

// Stands here because the header only declares TPriorManager, and the unique_ptr needs the full
// type to delete it.
PriorStudies::~PriorStudies() = default;

// Methods that only tidy up test FPriorManager instead of calling this, so that they do not make a
// manager and load its rules for nothing.
TPriorManager& PriorStudies::Manager() {
    if (FPriorManager) return *FPriorManager;
    auto rules = std::make_unique<TPriorConfigManager>();
    rules->LoadConfigurations(info().GetPriorConfigurationsPath());
    FPriorManager = std::make_unique<TPriorManager>(std::move(rules), &m_parts.window);
    connect(FPriorManager.get(), &TPriorManager::OnQueryPriorArchive, this,
            &PriorStudies::SearchPriorsOfActiveImage);
    connect(FPriorManager.get(), &TPriorManager::OnQueryResult, this, &PriorStudies::UpdatePriorStudyButtons);
    connect(FPriorManager.get(), &TPriorManager::OnRetrievePriorStudy, this,
            [this](const TArrStudyInfo& priors) { Load(priors, true); });
    connect(FPriorManager.get(), &TPriorManager::OnRetrievePriorActionTriggeredStudy, this,
            [this](TArrStudyInfo priors) {
                const PatientIdentity patient =
                    m_parts.studies.Study(m_parts.studies.ActiveIndex()).Patient();
                // The archive can still name this patient for a study that "Modify" has given to another one.
                priors.removeIf([&patient](const TStudyInfo& prior) {
                    // A prior without a row in the database stays in the list, since there is
                    // nothing here that contradicts the archive.
                    const std::optional<TStudyInfo> row = Archive::Instance().Row(prior.StudyInstanceUID);
                    return row && Compare(row->Patient(), patient) == PatientMatch::Another;
                });
                Load(priors, false);
            });
    return *FPriorManager;
}

// False for studies on discs and in folders, as the database does not know their patients.
bool PriorStudies::CanSearch() const {
    const SeriesSource* source = m_parts.studies.Source(m_parts.studies.ActiveIndex());
    return source && source->CanStore();
}

// Trimmed in the same way as the ID that Show() puts into m_searched, so that padding does not
// make two patients of one.
QString PriorStudies::ActivePatient() const {
    return m_parts.studies.Study(m_parts.studies.ActiveIndex()).PatientID.trimmed();
}

TPriorQueryParams PriorStudies::QueryPriorStudiesOfActiveImage() const {
    const StudyModel& studies = m_parts.studies;
    // The patient and study fields come from the active study, but body part and series
    // description from the series in the active view, so the same study can give different
    // queries.
    const TStudyInfo study = studies.Study(studies.ActiveIndex());
    const SeriesDescription series =
        studies.Description(m_parts.placement.PlaceOf(m_parts.views.ActiveView()));
    const TCustomSettings& custom = *info().GetCustomSettings();
    const TServerSettings& server = *info().GetServerSettings();

    TPriorQueryParams params;
    params.PatientName = study.PatientName;
    params.PatientID = study.PatientID;
    params.PatientBirthDate = LocalDateToDicomDate(study.PatientBD);
    params.PatientSex = study.PatientSex;
    params.Modality = SortModalityList(study.Modalities);
    params.StudyDate = LocalDateToDicomDate(study.StudyDate);
    params.StudyTime = study.StudyTime;
    params.AccessionNumber = study.AccessionNumber;
    params.BodyPart = series.bodyPart;
    params.StudyDescription = study.StudyDescription;
    params.SeriesDescription = series.description;
    params.StudyInstanceUID = study.StudyInstanceUID;
    params.DBFolder = server.DatabaseDir;
    params.ImageboxFolder = server.ImageBoxDir;
    params.IncludeSimilarPatientNames = custom.IncludeSimilarPatientNames;
    params.PNSimilarityThreshold = custom.PNSimilarityThreshold;
    // If the settings name no known node, the fields set in this block keep their defaults.
    if (const TDNode* archive = info().GetDicomSettings()->GetDicomNode(custom.PriorQueryArchive)) {
        params.PriorArchive = archive->Name;
        params.RemoteIP = archive->IP;
        params.RemotePort = archive->Port;
        params.RemoteAET = archive->AETitle;
        params.LocalAET = GetCallingAETitle();
        params.CharacterSet = archive->CharacterSet;
    }
    return params;
}

// --- searching

void PriorStudies::ShowQueryForm() {
    m_searchedPatient = ActivePatient();
    Manager().ApplyQueryParams(QueryPriorStudiesOfActiveImage());
    Manager().ShowQueryForm();
}

// Neither this nor ShowQueryForm() enters the patient in m_searched, so the automatic action can
// still run for him.
void PriorStudies::SearchPriorsOfActiveImage() {
    m_searchedPatient = ActivePatient();
    Manager().ApplyQueryParams(QueryPriorStudiesOfActiveImage());
    Manager().SearchForPriors();
}

// Called when a picture is on the screen, so that the search does not delay the first picture. Searches only
// for the patient of the main study.
void PriorStudies::ApplyPriorActionIfSet() {
    if (m_parts.studies.ActiveStudyUid() != m_parts.placement.MainStudy()) return;
    if (info().GetCustomSettings()->PriorAction() == paNoAction) return;
    const QString patient = ActivePatient();
    if (patient.isEmpty() || m_searched.contains(patient) || !CanSearch()) return;
    // Noted before the search begins, so that the next Painted signal for this patient returns
    // above instead of searching again.
    m_searched << patient;
    m_searchedPatient = patient;
    Manager().ApplyQueryParams(QueryPriorStudiesOfActiveImage());
    Manager().ApplyPriorAction();
}

void PriorStudies::StudiesChanged() {
    // Has to grow whenever the count of fetches is reset: callbacks of jobs still running then
    // return before their CountFetches(-1). With three fetches the next line brings the count to
    // 0, and late jobs cannot take it below.
    ++m_opening;
    CountFetches(-m_fetches);
    m_toStandBeside.clear();
    m_searched.clear();
    PatientChanged();
}

// Nothing happens while the patient stays the same, so going to another study of his keeps the
// search and the query form.
void PriorStudies::PatientChanged() {
    if (!FPriorManager || ActivePatient() == m_searchedPatient) return;
    // An unfinished search does not count, so this patient is searched for again.
    if (FPriorManager->IsSearching()) m_searched.remove(m_searchedPatient);
    m_searchedPatient.clear();
    FPriorManager->CancelSearch();
    FPriorManager->CloseQueryForm();
    // Found without a failure is also the neutral state: the usual icon and no hint, whether or
    // not the new patient has priors.
    UpdatePriorStudyButtons(true, {});
}

void PriorStudies::CloseQueryForm() {
    if (FPriorManager) FPriorManager->CloseQueryForm();
}

void PriorStudies::UpdatePriorStudyButtons(bool Found, const QString& failure) {
    QAction* command = m_parts.commands.Find("btnShowPSM");
    command->setIcon(NyIcon(Found ? "history" : "history-none"));
    // A failure goes before the result, so a search that could not be made is not reported as one
    // that found nothing.
    const QString hint = !failure.isEmpty() ? LocalizedNodeReason(failure)
                         : Found            ? QString()
                                 : TNyLocalize::Localize("NoPreviousStudies", "No previous studies found.");
    m_parts.commands.SetHint(command, hint);
}

// --- loading

void PriorStudies::Load(const TArrStudyInfo& priors, bool isByHand) {
    const QString besideStudy = isByHand && priors.size() == 1 ? m_parts.placement.MainStudy() : QString();
    TArrStudyInfo inOrder = priors;
    // Only the order in m_toStandBeside depends on this copy: after an automatic search the newest
    // prior comes first, while studies chosen by hand keep the order they were given in. The
    // loading loop below goes through the list as it came.
    if (!isByHand) TStudyInfoHelper::SortByDescendingDateTime(inOrder);
    m_toStandBeside.clear();
    for (const TStudyInfo& prior : std::as_const(inOrder))
        if (IsOfMainPatient(prior)) m_toStandBeside << prior.StudyInstanceUID;
    for (const TStudyInfo& prior : priors) {
        // A study that is neither open nor in the database has nothing to show yet, so Show() has
        // to wait for the end of its job.
        if (m_parts.studies.IndexOf(prior.StudyInstanceUID) < 0 &&
            !Archive::Instance().Row(prior.StudyInstanceUID)) {
            Fetch(prior, isByHand, besideStudy);
            continue;
        }
        Show(prior, besideStudy);
        // Images that were deleted here, or that nobody wanted, are fetched only when the reader chooses the
        // study.
        const std::optional<StudyPart> part = Archive::Instance().Parts()->Find(prior.StudyInstanceUID);
        // Only an automatic load can be unwanted, and only for a study with a part record that is
        // neither broken nor whole.
        const bool isWanted = isByHand || !part || part->IsBroken() || part->IsWhole();
        if (prior.ServerIP.isEmpty() || !isWanted) continue;
        FindMissing(this, {prior}, [this, isByHand, besideStudy](const MissingStudies& missing) {
            // The study is on the screen already at this point. Show() runs for it once more when
            // the job for the missing images ends.
            for (const TStudyInfo& study : missing.rows) Fetch(study, isByHand, besideStudy);
        });
    }
}

void PriorStudies::Fetch(const TStudyInfo& prior, bool isByHand, const QString& besideStudy) {
    const auto job = std::make_shared<TDCMNetThrdClass>();
    job->ProcessType = TDCMNetThrdClass::Prior;
    job->StudyInstanceUID = prior.StudyInstanceUID;
    job->SetStudyInfoArray({prior});
    job->IP = prior.ServerIP;
    job->Port = prior.ServerPort;
    job->ServerAlias = prior.Server;
    job->SetRemoteAET(prior.ServerAET);
    job->SetLocalAET(GetCallingAETitle());
    job->DestinationAET = GetServerAETitle();
    job->OwnerReports = !isByHand;  // nobody has asked for this study, so a line in the job list is enough
    // The job can outlive this object as well as the open studies, hence the QPointer and the copy
    // of m_opening. Progress of a job from a former opening must not move the bar of the present
    // studies.
    job->OnMove = [self = QPointer(this), opening = m_opening](int position, int maximum) {
        if (self && self->m_opening == opening)
            self->m_parts.thumbnails.MainBar().SetProgress(position, maximum);
    };
    job->OnTerminate = [self = QPointer(this), prior, besideStudy,
                        opening = m_opening](TDCMNetThrdClass& job) {
        // A job that did not succeed still counts as arrived when the database has a row for the
        // study, so what is there gets shown.
        const bool hasArrived = job.Success() || Archive::Instance().Row(prior.StudyInstanceUID);
        if (!self || self->m_opening != opening) return;
        self->CountFetches(-1);
        if (hasArrived) return self->Show(prior, besideStudy);
        // A study that failed must not block those behind it. With A and B in the list and B
        // already here, removing A lets ShowBeside() open B.
        self->m_toStandBeside.removeAll(prior.StudyInstanceUID);
        self->ShowBeside();
    };
    TDcmNetThreadHandler::Instance().Add(job);
    CountFetches(+1);
}

// Shows below the thumbnails of the main study whether something is being fetched.
void PriorStudies::CountFetches(int change) {
    // All fetches share one bar: it stays when the count falls from 2 to 1 and goes at 0.
    m_fetches += change;
    m_parts.thumbnails.MainBar().ShowProgressBar(m_fetches > 0);
}

void PriorStudies::Show(const TStudyInfo& prior, const QString& besideStudy) {
    SeriesPlacement& placement = m_parts.placement;
    TStudyInfo study = prior;
    study.Local = true;
    study.Series.clear();
    // This ID can differ from that of the main study. It needs no search either.
    m_searched << study.PatientID.trimmed();
    // Comes before any placing, since ShowBeside() looks the study up in the model and gives up
    // when it is not there.
    m_parts.studies.Add({study});
    // The main study can have changed while the prior was being fetched. The reader's choice to
    // compare holds only for the one he had then.
    if (!besideStudy.isEmpty() && besideStudy == placement.MainStudy())
        placement.OpenSecondStudy(study.StudyInstanceUID);
    else
        ShowBeside();
}

bool PriorStudies::IsOfMainPatient(const TStudyInfo& prior) const {
    const StudyModel& studies = m_parts.studies;
    return IsSamePatient(studies.Study(studies.IndexOf(m_parts.placement.MainStudy())), prior);
}

// Opens the first study of m_toStandBeside once it is here, even when others arrive earlier, unless the
// reader has put something beside the main study, or looks at another patient's.
void PriorStudies::ShowBeside() {
    // With A and B in the list and B arriving first, A has no index yet, so the list is kept. When
    // A arrives it is opened, and B stays a tab.
    const QString first = m_toStandBeside.value(0);
    const int index = m_parts.studies.IndexOf(first);
    if (index < 0) return;
    // Emptied even if the study is not placed below, so a prior that arrives later does not appear
    // beside the main study unexpectedly.
    m_toStandBeside.clear();
    // Compared again because the main study, or the patient of the prior, can have changed since
    // Load() made the list.
    if (IsOfMainPatient(m_parts.studies.Study(index)) && m_parts.placement.HasRoomBeside())
        m_parts.placement.OpenSecondStudy(first);
}
