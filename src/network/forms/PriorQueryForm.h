#pragma once

#include "database/StudyInfo.h"
#include "network/priors/PriorConfigManager.h"
#include "ui/NyForm.h"

class PriorReferencePanel;
class PriorResultModel;
class PriorResultView;
class QCheckBox;
class QComboBox;
class QLabel;
class QPushButton;

/// The previous studies of the one on the screen: those that matter, the others, and warnings where one may
/// belong to another patient. It searches and opens nothing by itself; the prior manager does.
class TPriorQueryForm : public TNyForm {
    Q_OBJECT
public:
    TPriorQueryForm(TPriorConfigManager& ConfigManager, QWidget* AOwner);

    /// Shows the study that a configuration is applied to; the form keeps the configuration.
    void UpdateReferenceInformation(const TPriorConfigManager::Config& Config);
    /// Shows the window without taking the keyboard from the viewer.
    void ShowBesideWork();
    void ShowQueryInProgress();
    /// Fills the list and ticks what the configuration chooses. `Failure` says why studies may be missing.
    void FillTableWithData(const TArrStudyInfo& RelevantStudies, const TArrStudyInfo& IrrelevantStudies,
                           const QString& Failure);
    void ResetResults();
    void ShowNotAsked();  ///< says that the chosen archive still has to be searched
    void UpdateLanguage() override;

signals:
    void OnQueryPriorArchive();  ///< the reader wants a search, perhaps of another archive than before
    void ArchiveChosen();        ///< another archive was chosen; results of the former one no longer count
    void OnRetrievePriorStudy(const TArrStudyInfo& StudyInfos);

protected:
    void InitializeVariables() override;
    void InitializeControls() override;
    void UpdateCompProperties() override;

private:
    QLayout* MakeSearchRow();
    class TButtonRow* MakeButtons();
    void FillArchives();
    void btnConfigureClick();
    void btnLoadSelectedClick();

    TPriorConfigManager& FConfigManager;
    TPriorConfigManager::Config FCurrentConfig;
    PriorResultModel* m_model;
    PriorResultView* vstResults;
    PriorReferencePanel* m_reference;
    QLabel* m_failure;
    QComboBox *cbArchive, *cbPriorAction;
    QCheckBox* chkSimilarPatients;
    QPushButton *btnQuery, *btnClose, *btnLoadSelected;
    QStringList Localize;
};
