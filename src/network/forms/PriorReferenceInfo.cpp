/*
 * Turns a configuration and the study stored in it into the texts of the reference panel. It works
 * on its own copy of the configuration, so later changes need a new formatter.
 */
#include "network/forms/PriorReferenceInfo.h"

#include "core/Dates.h"
#include "dicom/DicomDates.h"
#include "ui/language/AgeText.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

QString TPriorReferenceInfoFormatter::PatientAge() const {
    QDate birth, study;
    // Both dates must be readable; otherwise the age text is made from an empty age.
    if (!TryDicomDateToDate(params().PatientBirthDate, birth) ||
        !TryDicomDateToDate(params().StudyDate, study))
        return AgeText({});
    return AgeText(CalcAge(study, birth));
}

QString TPriorReferenceInfoFormatter::ModalityCaption() const {
    return FConfig.EqualModalities.isEmpty()
               ? FConfig.BasedOnModality
               : FConfig.BasedOnModality + " (+ " + FConfig.EqualModalities + ")";
}

QString TPriorReferenceInfoFormatter::StudyDateCaption() const {
    QString caption = FormatDicomDate(params().StudyDate);
    if (!params().StudyTime.isEmpty()) caption += " " + FormatDicomTime(params().StudyTime, "HH:mm");
    QDate date;
    // A negative MaxAge means no age limit, and the caption is then just the study's date and
    // time. Zero still gives a range, from the study date to itself.
    if (FConfig.MaxAge < 0 || !TryDicomDateToDate(params().StudyDate, date)) return caption;
    // With a limit of 30, a study of 14/05/2025 gets 14/04/2025 as the oldest date.
    const QString oldest = FormatSettings().DateToStr(date.addDays(-FConfig.MaxAge));
    const QString days =
        FillPlaceholders(TNyLocalize::Localize("PriorDays", "%dd"), {QString::number(FConfig.MaxAge)});
    return QStringLiteral("%1 - %2 (%3)").arg(oldest, caption, days);
}

QString TPriorReferenceInfoFormatter::MatchExpression() const {
    switch (FConfig.MatchingTag()) {
        case mtStudyDesc:
            return params().StudyDescription;
        case mtBodyPart:
            return params().BodyPart;
        case mtSeriesDesc:
            return params().SeriesDescription;
        default:
            return {};
    }
}
