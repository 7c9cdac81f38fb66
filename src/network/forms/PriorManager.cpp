/*
 * Runs the search for earlier studies of one reference study and passes the findings to the list
 * window and to listeners. ApplyQueryParams has to come first: it picks the configuration for the
 * modality and stores the study in it, and until then searching and cancelling do nothing. A
 * finished search comes back through QueryTerminated, which fills the list and emits the result.
 * FQueryThread is set while a search is unfinished, and m_isActionDue marks that the chosen
 * studies are to be loaded unasked.
 */
#include "network/forms/PriorManager.h"

#include "core/Config.h"
#include "network/forms/PriorQueryForm.h"

TPriorManager::TPriorManager(std::unique_ptr<TPriorConfigManager> ConfigManager, QWidget* QueryFormOwner)
    : FConfigurationManager(std::move(ConfigManager)),
      FQueryForm(new TPriorQueryForm(*FConfigurationManager, QueryFormOwner)) {
    FConfigurationManager->OnConfigurationsLoaded = [this] { ReapplyLastQueryParamsToConfig(); };
    connect(FQueryForm, &TPriorQueryForm::OnQueryPriorArchive, this, &TPriorManager::OnQueryPriorArchive);
    // CancelSearch goes first because it resets the list's empty text, which ShowNotAsked then
    // replaces.
    connect(FQueryForm, &TPriorQueryForm::ArchiveChosen, this, [this] {
        CancelSearch();
        FQueryForm->ShowNotAsked();
    });
    connect(FQueryForm, &TPriorQueryForm::OnRetrievePriorStudy, this, &TPriorManager::OnRetrievePriorStudy);
}

TPriorManager::~TPriorManager() {
    delete FQueryForm;
}

void TPriorManager::ApplyQueryParams(const TPriorQueryParams& QueryParams) {
    if (FCurrentConfig && FCurrentConfig->QueryParams() == QueryParams) return;
    // New details of the same study keep a pending load for the next search; another study drops
    // it.
    if (FCurrentConfig && FCurrentConfig->QueryParams().StudyInstanceUID != QueryParams.StudyInstanceUID)
        m_isActionDue = false;
    FQueryThread.reset();
    FCurrentConfig = FConfigurationManager->GetConfigurationFor(QueryParams.Modality);
    FCurrentConfig->AssignQueryParams(QueryParams);
    // The form must get the configuration before ResetResults, which dereferences the form's own
    // pointer to it.
    FQueryForm->UpdateReferenceInformation(FCurrentConfig);
    FQueryForm->ResetResults();
}

void TPriorManager::ReapplyLastQueryParamsToConfig() {
    if (!FCurrentConfig) return;
    // Taken as a copy, since the next line replaces the configuration that holds them.
    const TPriorQueryParams params = FCurrentConfig->QueryParams();
    FCurrentConfig = FConfigurationManager->GetConfigurationFor(params.Modality);
    FCurrentConfig->AssignQueryParams(params);
    FQueryForm->UpdateReferenceInformation(FCurrentConfig);
}

void TPriorManager::SearchForPriors() {
    if (!FCurrentConfig) return;
    if (FQueryThread) GetLogger()->Log("Prior thread is already running and will be terminated");
    FQueryThread = std::make_unique<TPriorQueryThread>(*FCurrentConfig);
    FQueryThread->Start([this] { QueryTerminated(); });
    FQueryForm->ShowQueryInProgress();
}

void TPriorManager::ApplyPriorAction() {
    m_isActionDue = true;
    SearchForPriors();
    if (TConfig::GetInstance()->GetInfo()->GetCustomSettings()->PriorAction() == paAutoDialog)
        FQueryForm->ShowBesideWork();
}

void TPriorManager::CancelSearch() {
    if (!FCurrentConfig) return;
    FQueryThread.reset();
    m_isActionDue = false;
    FQueryForm->ResetResults();
}

void TPriorManager::QueryTerminated() {
    // Moving the search out makes IsSearching() false for every listener below. A listener may
    // also start a new search without destroying this one, whose results are read until the end.
    const std::unique_ptr<TPriorQueryThread> search = std::move(FQueryThread);
    const TArrStudyInfo &relevant = search->GetRelevantStudies(), &others = search->GetIrrelevantStudies();
    const QString failure = search->Failure();
    const bool hasFound = !relevant.isEmpty() || !others.isEmpty();
    FQueryForm->FillTableWithData(relevant, others, failure);
    // The flag is cleared as it is read, so a later search started by hand fills the list but
    // loads nothing by itself.
    if (std::exchange(m_isActionDue, false)) {
        // An empty list is closed, unless it shows a failure or the reader is working in it.
        if (!hasFound && failure.isEmpty() && !FQueryForm->isActiveWindow()) FQueryForm->close();
        if (!search->GetAutoDownloadStudies().isEmpty())
            emit OnRetrievePriorActionTriggeredStudy(search->GetAutoDownloadStudies());
    }
    emit OnQueryResult(hasFound, failure);
}

void TPriorManager::ShowQueryForm() {
    // A running search is kept, not restarted.
    if (!FQueryThread) SearchForPriors();
    FQueryForm->show();
    FQueryForm->raise();
    FQueryForm->activateWindow();
}

void TPriorManager::CloseQueryForm() {
    FQueryForm->close();
}
