#pragma once

#include <QString>

/// Choices for prints on film and paper.
class TPrintSettings {
public:
    int PrintLayoutIndex{};
    int StudyHeaderMinSize{};
    int NumberOfCopies{};
    QString PrintPriority;
    QString MediumType;
    QString FilmDestination;
    QString EmptyImageDensity;
    quint16 MinDensity{};
    quint16 MaxDensity{};
    QString Trim;
    QString RequestedDecimateCropBehavior;
    int OrientationIndex{};
    int OverlayTextScaling{};
    QString PageTitle;
    int PaperPrintBrightnessAdjust{};
    int PaperPrintContrastAdjust{};
    int PaperPrintMarginSize{};
    int SelectedFilmFormat{};
    QString SelectedPrinter;
    bool ShowOverlay{};
    bool ShowPageHeader{};
    bool ShowRuler{};
    bool WindowsPrintBlackPaper{};
    int WindowsPrintMode{};
    bool WindowsPrintUseExtendedModi{};

    /// Logs a warning for each attribute that a DICOM printer would refuse; changes nothing.
    void CheckPrintAttributes() const;
};
