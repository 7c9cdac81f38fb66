/*
 * Puts together the captions of a study from its stored fields, where GetStudyTabCaption joins the
 * results of the other two functions with description, date and time.
 */
#include "picture/StudyCaption.h"

#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "ui/language/Language.h"

QString NameAndBirthDate(const TStudyInfo& study) {
    QStringList patient{ShownName(study.PatientName), FormatDicomDate(study.PatientBD)};
    // Without this a missing name or date would leave a lone ", ".
    patient.removeAll(QString());
    return patient.join(", ");
}

QString ImageModalities(const TStudyInfo& study) {
    QStringList modalities = study.Modalities.split('\\');
    // Removes whole entries only: "CT\PR\SR" becomes "CT\SR", and "PR" alone becomes empty.
    modalities.removeAll("PR");
    return modalities.join('\\');
}

QString GetStudyTabCaption(const TStudyInfo& study, bool withTime) {
    QString caption = NameAndBirthDate(study);
    if (!caption.isEmpty()) caption += ": ";
    caption += ImageModalities(study);
    if (const QString description = ShownText(study.StudyDescription.trimmed()); !description.isEmpty())
        caption += " (" + description + ")";
    if (!study.StudyDate.isEmpty())
        caption += " " + TNyLocalize::Localize("StudyFrom", "from") + " " + FormatDicomDate(study.StudyDate);
    if (withTime) caption += ' ' + FormatDicomTime(study.StudyTime, "HH:mm");
    return caption;
}
