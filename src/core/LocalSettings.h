#pragma once

#include <QString>

enum TCharSetBehavior : int { cbSameAsOriginal, cbApplicationDefault, cbAlwaysUnicode };
enum TRetrievalOption : int { roShowAfterRetrieval, roShowWhileRetrieving, roJustRetrieve };

/// Fonts, sizes, language and character sets of this workstation.
class TLocalSettings {
public:
    bool ConvertCharacterSet{};
    QString DefaultCharacterSet;
    int DisplayResolutionIndex{};
    int GeneralFontSize{};
    QString Language;
    int ListHeaderTextSize{};
    int ListItemTextSize{};
    int OverlayMaxTextSize{};
    int OverlayMinTextSize{};
    TRetrievalOption RetrievalOption{};
    int ToolButtonSize{};
    QString ToolCursorSize;
    QString VisualStyle;
    int DumpFormPageIndex{};
    int PreviewPanelHeight{};
    bool PreviewPanelExpanded{};

    /// Puts values that cannot be used back to their defaults.
    void EnsureRanges();

    /// Those that texts can be written in, by their names in DICOM.
    static const QStringList& CharacterSets();
    /// A stored value that is none reads as cbSameAsOriginal.
    TCharSetBehavior CharSetBehavior() const;
    void SetCharSetBehavior(TCharSetBehavior behavior) { FCharSetBehavior = behavior; }
    /// The character set in which to write an object whose own one is the candidate.
    QString GetCharSetAccordingToBehavior(const QString& candidate) const;

private:
    TCharSetBehavior FCharSetBehavior = cbSameAsOriginal;
};
