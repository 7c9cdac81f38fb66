/*
 * Splits an age into its number and the unit letter at its end, and puts the number into the
 * translated pattern for that unit.
 */
#include "ui/language/AgeText.h"

#include "ui/language/Language.h"
#include "ui/language/Texts.h"

QString AgeText(const QString& age) {
    if (age.isEmpty()) return TNyLocalize::Localize("AgeUnknown", "N/A");
    const QString units[] = {
        TNyLocalize::Localize("AgeYears", "%dY"), TNyLocalize::Localize("AgeMonths", "%dM"),
        TNyLocalize::Localize("AgeWeeks", "%dW"), TNyLocalize::Localize("AgeDays", "%dD")};
    // The letters stand in the order of `units`: "3M" gives index 1, so "3" goes into "%dM". Text
    // with another ending is returned unchanged.
    const qsizetype unit = QStringLiteral("YMWD").indexOf(age.back());
    return unit < 0 ? age : FillPlaceholders(units[unit], {age.chopped(1)});
}
