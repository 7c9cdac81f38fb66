#pragma once

#include "database/StudyInfo.h"
#include "ui/NyForm.h"

class CurveChart;
class QLabel;
class TMultiPhaseManager;

/// The window with the curves of one study. It stays open beside the viewer and follows the regions.
class TTimeIntensityCurveForm : public TNyCustomForm {
    Q_OBJECT
public:
    TTimeIntensityCurveForm(TMultiPhaseManager& manager, QWidget* AOwner);

    /// `canStore`: whether the exported page can be stored in the study.
    void LoadROIDataIntoDiagram(const TStudyInfo& study, bool canStore);
    void Refresh();  ///< without effect while the window is hidden
    /// The curves that are shown, below patient and study: a PDF document of one page.
    QByteArray Page() const;
    const TStudyInfo& Study() const { return FStudyInfo; }

    void UpdateLanguage() override;

signals:
    void ExportWanted();

protected:
    void showEvent(QShowEvent* event) override;

private:
    void FillLegend(int curves);

    TMultiPhaseManager& FMultiPhaseManager;
    TStudyInfo FStudyInfo;
    bool m_canStore = false;
    QLabel* m_study;
    CurveChart* Chart1;
    QWidget* m_legend;
    QPushButton *ClearButton, *ExportButton;
};
