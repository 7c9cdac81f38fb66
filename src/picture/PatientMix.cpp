#include "picture/PatientMix.h"

#include "database/StudyInfo.h"

namespace {

// Whether two patients differ by their IDs alone, like emergencies, which share a name and have no birth
// date, and newborn twins, which share the birth date.
bool haveOtherNumbers(const TPatientMixInfo& reference, const DICOMdata& image) {
    const auto isKnown = [](const QString& id) { return !id.isEmpty() && id != DICOMdata().PatientID; };
    const QString id = reference.PatientID.trimmed(), shown = image.PatientID.trimmed();
    const bool hasBirth = !reference.PatientDOB.isEmpty() || !image.Birthdate.isEmpty();
    return isKnown(id) && isKnown(shown) && id != shown &&
           (!hasBirth || AreNamesakes({reference.PatientName, id, {}}, {image.PatientName, shown, {}}));
}

}  // namespace

TPatientMixInfo ComparedWith(TPatientMixInfo reference, const DICOMdata& image) {
    reference.PatientDiffers = false;
    if (reference.StudyInstanceUID.isEmpty()) return reference;
    const QString shown = ComparableName(image.PatientName);
    // Images of another patient can have the study's UID, too. A missing value is no difference here.
    if (image.SUID == reference.StudyInstanceUID) {
        const auto differ = [](const QString& a, const QString& b) {
            return !a.isEmpty() && !b.isEmpty() && a != b;
        };
        reference.PatientDiffers = differ(shown, ComparableName(reference.PatientName)) ||
                                   differ(image.Birthdate, reference.PatientDOB) ||
                                   haveOtherNumbers(reference, image);
        return reference;
    }
    TStudyInfo study;
    study.PatientSex = reference.PatientSex;
    reference.PatientDiffers = shown != ComparableName(reference.PatientName) ||
                               !study.HasEqualPatientSex(image.Sex) ||
                               image.Birthdate != reference.PatientDOB || haveOtherNumbers(reference, image);
    return reference;
}

bool IsSamePatient(const TStudyInfo& a, const TStudyInfo& b) {
    const std::optional<QDate> birth = a.BirthDay(), otherBirth = b.BirthDay();
    if ((birth && otherBirth && birth != otherBirth) || AreNamesakes(a.Patient(), b.Patient())) return false;
    const bool hasSameBirthDay = birth && otherBirth;
    const bool hasSameName = ComparableName(a.PatientName) == ComparableName(b.PatientName);
    const QString id = a.PatientID.trimmed();
    if (!id.isEmpty() && id == b.PatientID.trimmed()) return hasSameName || hasSameBirthDay;
    return hasSameName && hasSameBirthDay;
}
