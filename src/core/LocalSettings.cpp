#include "core/LocalSettings.h"

#include <QStringList>

#include "core/Texts.h"

void TLocalSettings::EnsureRanges() {
    GeneralFontSize = ValueInRangeOrDefault(GeneralFontSize, 7, 12, 8);
    ToolButtonSize = ValueInRangeOrDefault(ToolButtonSize, 50, 72, 57);
    ListHeaderTextSize = ValueInRangeOrDefault(ListHeaderTextSize, 4, 50, 9);
    ListItemTextSize = ValueInRangeOrDefault(ListItemTextSize, 4, 50, 8);
    OverlayMinTextSize = ValueInRangeOrDefault(OverlayMinTextSize, 4, 50, 1);
    OverlayMaxTextSize = ValueInRangeOrDefault(OverlayMaxTextSize, 4, 100, 50);

    if (!QStringList{"32", "48", "64"}.contains(ToolCursorSize)) ToolCursorSize = "32";
    if (!CharacterSets().contains(DefaultCharacterSet)) DefaultCharacterSet = "ISO_IR 100";
}

const QStringList& TLocalSettings::CharacterSets() {
    static const QStringList characterSets{
        "ISO_IR 100", "ISO_IR 101", "ISO_IR 109", "ISO_IR 110", "ISO_IR 144", "ISO_IR 127", "ISO_IR 126",
        "ISO_IR 138", "ISO_IR 148", "ISO_IR 13",  "ISO_IR 166", "ISO_IR 192", "GB18030"};
    return characterSets;
}

TCharSetBehavior TLocalSettings::CharSetBehavior() const {
    return FCharSetBehavior < cbSameAsOriginal || FCharSetBehavior > cbAlwaysUnicode ? cbSameAsOriginal
                                                                                     : FCharSetBehavior;
}

QString TLocalSettings::GetCharSetAccordingToBehavior(const QString& candidate) const {
    switch (CharSetBehavior()) {
        case cbAlwaysUnicode:
            return "ISO_IR 192";
        case cbApplicationDefault:
            return DefaultCharacterSet;
        default:
            return VerifyCharacterSetString(candidate, DefaultCharacterSet);
    }
}
