#include "network/forms/PriorReferenceInfo.h"

#include "core/Dates.h"
#include "dicom/DicomDates.h"

QString TPriorReferenceInfoFormatter::PatientAge() const {
    const QString unknown = QStringLiteral("N/A");
    QDate birth, study;
    if (!TryDicomDateToDate(params().PatientBirthDate, birth) ||
        !TryDicomDateToDate(params().StudyDate, study))
        return unknown;
    const QString age = CalcAge(study, birth);
    return age.isEmpty() ? unknown : age;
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
    if (FConfig.MaxAge < 0 || !TryDicomDateToDate(params().StudyDate, date)) return caption;
    const QString oldest = FormatSettings().DateToStr(date.addDays(-FConfig.MaxAge));
    return QStringLiteral("%1 - %2 (%3d)").arg(oldest, caption).arg(FConfig.MaxAge);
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
