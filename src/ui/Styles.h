#pragma once

#include <QColor>
#include <QHash>
#include <QString>
#include <QStringList>

class TColorSettings;

/// The colours of the style in use. The first fifteen come from the style files; the last five are derived.
/// Windows take colours by palette role (Window, Base, Text, Highlight; PlaceholderText is Muted) and follow
/// a change of style by themselves. Use these fields in delegates and paint events.
struct StyleColors {
    QColor Window, WindowText, Disabled, Base, AlternateBase, Text, Button, ButtonHot, BevelLight,
        BevelShadow, Highlight, HighlightText, Menu, ToolTip, Link;
    QColor Muted, Warning, Danger, Success, TextOnHot;

    /// The colours of the style in use; valid until the next change of style.
    static const StyleColors& Current();
    bool IsDark() const { return Window.lightness() < 128; }
};

/// Loads the style files and gives the whole program one of them. Open windows change at once.
class TStyleHandler {
public:
    /// Reads every "*.vsf" of the folder; an invalid one is logged and left out. "Windows", which follows the
    /// desktop, is always the last name.
    void LoadVCLStylesFromDisk(const QString& Folder);
    /// Copies the names of the loaded styles.
    void AssignStyles(QStringList& Strings) const;
    /// Changes to the named style; an unknown name, or that of the present one, changes nothing.
    void SetVCLStyle(const QString& Name);
    /// The name of the style in use.
    static QString ActiveStyle();

    /// The font of all windows, in points; open ones change at once.
    static void SetFontSize(int GeneralFontSize);
    /// Makes the table colours follow the style in use.
    static void ApplyToColorSettings(TColorSettings& settings);

private:
    QStringList FStyleList;
    QHash<QString, StyleColors> m_styles;
};

/// Applies the chosen style, font size and table colours, at the program's start and after a change in the
/// settings. Loads the styles of the installation before, and hands their names to the settings.
void ApplyVCLStyle();
