#include "picture/StudyCaption.h"

#include "dicom/PersonNames.h"
#include "ui/language/Language.h"

QString GetStudyTabCaption(const TStudyInfo& study) {
    QStringList patient{ShownName(study.PatientName), study.PatientBD};
    patient.removeAll(QString());
    QString caption = patient.join(", ");
    if (!caption.isEmpty()) caption += ": ";
    QStringList modalities = study.Modalities.split('\\');
    modalities.removeAll("PR");  // what the reader has stored is no kind of image
    caption += modalities.join('\\');
    if (const QString description = study.StudyDescription.trimmed(); !description.isEmpty())
        caption += " (" + description + ")";
    if (!study.StudyDate.isEmpty())
        caption += " " + TNyLocalize::Localize("StudyFrom", "from") + " " + study.StudyDate;
    return caption;
}
