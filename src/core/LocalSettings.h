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

    /// The character sets in which texts can be written, by their DICOM names.
    static const QStringList& CharacterSets();
    /// cbSameAsOriginal also when the settings file holds no valid number.
    TCharSetBehavior CharSetBehavior() const;
    void SetCharSetBehavior(TCharSetBehavior behavior) { FCharSetBehavior = behavior; }
    /// The character set in which to write an object that has the character set `candidate`.
    QString GetCharSetAccordingToBehavior(const QString& candidate) const;

private:
    TCharSetBehavior FCharSetBehavior = cbSameAsOriginal;
};
