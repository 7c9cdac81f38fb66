#pragma once

#include <QObject>

#include "network/priors/PriorConfigManager.h"
#include "network/priors/PriorQueryThread.h"

class QWidget;
class TPriorQueryForm;

/// Previous studies of what is on the screen: the viewer says which study that is, this object searches,
/// shows the list, and names the studies to be opened. At most one search runs, for the study last applied;
/// an answer for another one never arrives. UI thread.
class TPriorManager : public QObject, public TLoggableObject {
    Q_OBJECT
public:
    TPriorManager(std::unique_ptr<TPriorConfigManager> ConfigManager, QWidget* QueryFormOwner);
    ~TPriorManager() override;

    /// The study whose earlier ones are wanted. Another one than before empties the list and ends its search.
    void ApplyQueryParams(const TPriorQueryParams& QueryParams);
    /// The configurations are other objects now.
    void ReapplyLastQueryParamsToConfig();

    void SearchForPriors();
    /// The same when a study has just been opened: chosen studies are handed on to be loaded, and the list
    /// shows itself if the settings want that.
    void ApplyPriorAction();
    /// The reader has gone on to something else.
    void CancelSearch();
    bool IsSearching() const { return FQueryThread != nullptr; }

    void ShowQueryForm();  ///< searches, too, when nothing has been found for this study yet
    void CloseQueryForm();

signals:
    /// A search has ended. `Failure` says why the archive's studies are missing; else it is empty.
    void OnQueryResult(bool HasFound, const QString& Failure);
    void
    OnQueryPriorArchive();  ///< the reader wants a new search: apply the study on the screen, then search
    void OnRetrievePriorActionTriggeredStudy(const TArrStudyInfo& StudyInfos);
    void OnRetrievePriorStudy(const TArrStudyInfo& StudyInfos);  ///< chosen by the reader

private:
    void QueryTerminated();

    std::unique_ptr<TPriorConfigManager> FConfigurationManager;
    TPriorConfigManager::Config FCurrentConfig;
    TPriorQueryForm* FQueryForm;  ///< its owner deletes it
    std::unique_ptr<TPriorQueryThread> FQueryThread;
    bool m_hasResults = false;
    bool m_isActionDue = false;  ///< the study was opened, and its chosen priors are not loaded yet
};
