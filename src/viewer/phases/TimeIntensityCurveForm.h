#pragma once

#include "database/StudyInfo.h"
#include "ui/NyForm.h"

class CurveChart;
class QHBoxLayout;
class QLabel;
class TMultiPhaseManager;

/// The curves of one study. Stays open beside the viewer and follows the regions.
class TTimeIntensityCurveForm : public TNyCustomForm {
    Q_OBJECT
public:
    TTimeIntensityCurveForm(TMultiPhaseManager& manager, QWidget* AOwner);

    void LoadROIDataIntoDiagram(const TStudyInfo& study);
    void Refresh();  ///< without effect while the window is hidden

    void UpdateLanguage() override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void FillLegend(int curves);

    TMultiPhaseManager& FMultiPhaseManager;
    TStudyInfo FStudyInfo;
    QLabel* m_study;
    CurveChart* Chart1;
    QWidget* m_legend;
    QPushButton* ClearButton;
};
