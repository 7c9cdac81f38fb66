#include "picture/PatientMix.h"

#include "database/StudyInfo.h"
#include "dicom/PersonNames.h"

TPatientMixInfo ComparedWith(TPatientMixInfo reference, const DICOMdata& image) {
    reference.PatientDiffers = false;
    if (reference.StudyInstanceUID.isEmpty() || image.SUID == reference.StudyInstanceUID) return reference;
    const QString shown = TStudyInfo::NormalizedPatientName(PNToDisplayName(image.PatientName));
    TStudyInfo study;
    study.PatientSex = reference.PatientSex;
    reference.PatientDiffers = shown != TStudyInfo::NormalizedPatientName(reference.PatientName) ||
                               !study.HasEqualPatientSex(image.Sex) ||
                               image.Birthdate != reference.PatientDOB;
    return reference;
}
