#pragma once

#include <QtGlobal>

/// A colour as the settings hold it: 0x00BBGGRR, or a colour of the desktop (top byte FF, its number in the
/// low byte). ui/ turns it into what Qt paints with, and resolves the desktop's colours first.
using TColor = quint32;

inline constexpr TColor clWindowText = 0xFF000008;
inline constexpr TColor clBtnFace = 0xFF00000F;
inline constexpr bool IsSystemColor(TColor color) {
    return (color >> 24) == 0xFF;
}

/// Colours of the lists and of the places where studies come from.
class TColorSettings {
public:
    TColorSettings();

    TColor NetworkColor, NetworkColorLight;
    TColor ImageBoxColor, ImageBoxColorLight;
    TColor FileSystemColor, FileSystemColorLight;
    TColor TableColumnColor, TableColumnLightColor;
    TColor TableFont, TableBorder, TableFace, TableHeader, TableSelection;
    TColor ViewerOverlay, TabControl;

    int TableDimFactor() const { return FTableDimFactor; }
    void SetTableDimFactor(int factor) { FTableDimFactor = factor; }

    /// The background of a row of a list: two colours take turns.
    TColor GetAlternateColor(int row) const;
    /// The colour, darker by the dim factor of 0 to 80. A desktop colour comes back as it is.
    TColor GetDimmedColor(TColor color) const;
    /// The colour with each channel lower by 10, down to 0. A desktop colour comes back as it is.
    static TColor GetLightColor(TColor color);

private:
    int FTableDimFactor = 0;
};
