#pragma once

#include <QObject>

#include "network/priors/PriorConfigManager.h"
#include "network/priors/PriorQueryThread.h"

class QWidget;
class TPriorQueryForm;

/// Finds the previous studies of the one on the screen. The viewer names that study; this object searches,
/// shows the list, and names the studies to be opened. At most one search runs, for the study last applied;
/// an answer for another one never arrives. UI thread.
class TPriorManager : public QObject, public TLoggableObject {
    Q_OBJECT
public:
    TPriorManager(std::unique_ptr<TPriorConfigManager> ConfigManager, QWidget* QueryFormOwner);
    ~TPriorManager() override;

    /// Sets the study whose earlier ones are wanted. A change empties the list and ends the search.
    void ApplyQueryParams(const TPriorQueryParams& QueryParams);
    /// Applies the study to its configuration again. Call after the configurations were replaced.
    void ReapplyLastQueryParamsToConfig();

    void SearchForPriors();
    /// Searches for a study that has just been opened. The chosen studies are then handed on to be loaded,
    /// and the list is shown if the settings say so.
    void ApplyPriorAction();
    /// Ends the search and empties the list, since the reader has gone on to something else.
    void CancelSearch();
    bool IsSearching() const { return FQueryThread != nullptr; }

    void ShowQueryForm();  ///< also searches, since studies may have arrived meanwhile
    void CloseQueryForm();

signals:
    /// A search has ended. `Failure` says why the archive's studies are missing; else it is empty.
    void OnQueryResult(bool HasFound, const QString& Failure);
    /// The reader wants a new search. Whoever gets this applies the study on the screen and searches.
    void OnQueryPriorArchive();
    void OnRetrievePriorActionTriggeredStudy(const TArrStudyInfo& StudyInfos);
    void OnRetrievePriorStudy(const TArrStudyInfo& StudyInfos);  ///< chosen by the reader

private:
    void QueryTerminated();

    std::unique_ptr<TPriorConfigManager> FConfigurationManager;
    TPriorConfigManager::Config FCurrentConfig;
    TPriorQueryForm* FQueryForm;  ///< its owner deletes it
    std::unique_ptr<TPriorQueryThread> FQueryThread;
    bool m_isActionDue = false;  ///< the study was opened, and its chosen priors are not loaded yet
};
