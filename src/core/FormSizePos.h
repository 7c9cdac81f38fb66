#pragma once

#include <QList>
#include <QRect>
#include <array>
#include <limits>

/// Where a window stood when it was last used. Screens are given by their work areas, so that this needs no
/// GUI.
struct TFormSizePos {
    static constexpr int NotPlaced = std::numeric_limits<int>::min();

    int Left = NotPlaced;
    int Top = NotPlaced;
    int Width = 0;
    int Height = 0;
    int State = 0;  ///< 0 normal, 1 minimised, 2 maximised

    /// Whether one of the screens shows so much of the title bar, and of the window below it, that people see
    /// what it is and can grasp it.
    bool IsOnDesktop(const QList<QRect>& workAreas) const;
    void CenterOnMainScreen(const QRect& workArea);
};

struct TReportWriterSizePos : TFormSizePos {
    bool FoldPanelMacExpanded = true;
    bool FoldPanelObsExpanded = true;
    bool FoldPanelSumExpanded = true;
    bool FoldPanelTecExpanded = true;

    int ObsHeight() const { return FObsHeight; }
    int TecHeight() const { return FTecHeight; }
    int HorSplit() const { return FHorSplit; }
    void SetObsHeight(int height) { FObsHeight = std::max(height, 100); }
    void SetTecHeight(int height) { FTecHeight = std::max(height, 100); }
    void SetHorSplit(int position) { FHorSplit = std::max(position, 150); }

private:
    int FObsHeight = 150;
    int FTecHeight = 150;
    int FHorSplit = 220;
};

/// One record for each window that remembers its place.
class TAppForms {
public:
    TFormSizePos DcmHeaderDumpForm, ImportForm, LightBoxForm, LogForm, MagnifierForm, PrintPreviewForm,
        PriorQueryForm;
    TReportWriterSizePos ReportWriterForm;
    TFormSizePos StudyBrowserForm, ToolButtonsForm, ViewerForm;

    /// All records of this class, in the order of their declaration.
    std::array<TFormSizePos*, 11> Forms();
    /// Centres every window that is on none of the screens, except the report writer. The program start calls
    /// it when the settings are read.
    void AssureWindowsAreLocatedOnScreen(const QRect& mainWorkArea, const QList<QRect>& workAreas);
};
