#include "picture/PatientMix.h"

#include "database/StudyInfo.h"
#include "dicom/DicomDates.h"

namespace {

// The birth date; empty when it is not known.
QString birthOf(const QString& text) {
    QDate day;
    return TryDicomDateToDate(text, day) && !IsBirthDate(day) ? QString() : text;
}

// Whether two patients differ by their IDs alone, like emergencies, which share a name and have no birth
// date, and newborn twins, which share the birth date.
bool haveOtherNumbers(const TPatientMixInfo& reference, const DICOMdata& image) {
    const auto isKnown = [](const QString& id) { return !id.isEmpty() && id != DICOMdata().PatientID; };
    const QString id = reference.PatientID.trimmed(), shown = image.PatientID.trimmed();
    const bool hasBirth = !birthOf(reference.PatientDOB).isEmpty() || !birthOf(image.Birthdate).isEmpty();
    return isKnown(id) && isKnown(shown) && id != shown &&
           (!hasBirth || AreNamesakes({reference.PatientName, id, {}}, {image.PatientName, shown, {}}));
}

}  // namespace

TPatientMixInfo ComparedWith(TPatientMixInfo reference, const DICOMdata& image) {
    reference.PatientDiffers = false;
    if (reference.StudyInstanceUID.isEmpty()) return reference;
    const QString shown = ComparableName(image.PatientName);
    const QString birth = birthOf(reference.PatientDOB), shownBirth = birthOf(image.Birthdate);
    // Images of another patient can have the study's UID, too. A missing value is no difference here.
    if (image.SUID == reference.StudyInstanceUID) {
        const auto differ = [](const QString& a, const QString& b) {
            return !a.isEmpty() && !b.isEmpty() && a != b;
        };
        reference.PatientDiffers = differ(shown, ComparableName(reference.PatientName)) ||
                                   differ(shownBirth, birth) || haveOtherNumbers(reference, image);
        return reference;
    }
    TStudyInfo study;
    study.PatientSex = reference.PatientSex;
    reference.PatientDiffers = shown != ComparableName(reference.PatientName) ||
                               !study.HasEqualPatientSex(image.Sex) || shownBirth != birth ||
                               haveOtherNumbers(reference, image);
    return reference;
}

bool IsSamePatient(const TStudyInfo& a, const TStudyInfo& b) {
    const PatientIdentity patient = a.Patient(), other = b.Patient();
    const bool haveBirths = IsBirthDate(patient.birth) && IsBirthDate(other.birth);
    if ((haveBirths && patient.birth != other.birth) || AreNamesakes(patient, other)) return false;
    const bool hasSameName = ComparableName(a.PatientName) == ComparableName(b.PatientName);
    const QString id = a.PatientID.trimmed();
    if (!id.isEmpty() && id == b.PatientID.trimmed()) return hasSameName || haveBirths;
    return hasSameName && haveBirths;
}
