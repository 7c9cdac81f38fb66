/*
 * Compares two patients by name, ID and birth date, with names and IDs normalized first. For an
 * object and its new values, two records are filled and handed to the same comparison.
 */
#include "database/PatientDifferences.h"

#include "database/ModifiedCopy.h"
#include "database/StudyInfo.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"

namespace {

QString nameOf(const TStudyInfo& study) {
    return TStudyInfo::NormalizedPatientName(PNToDisplayName(study.PatientName)).simplified();
}

QString idOf(const TStudyInfo& study) {
    return study.PatientID.trimmed().toUpper();
}

}  // namespace

int PatientDifferences(const TStudyInfo& a, const TStudyInfo& b) {
    const auto differ = [](const QString& one, const QString& other) {
        return !one.isEmpty() && !other.isEmpty() && one != other;
    };
    const std::optional<QDate> birth = a.BirthDay(), otherBirth = b.BirthDay();
    // Each comparison is a bool that adds 0 or 1, so the result is 0 to 3: different names, equal
    // IDs and one unknown birth date give 1 + 0 + 0 = 1.
    return differ(nameOf(a), nameOf(b)) + differ(idOf(a), idOf(b)) +
           (birth && otherBirth && birth != otherBirth);
}

bool LeavesOutPatient(const TStudyInfo& object, const TStudyInfo& stored) {
    return (nameOf(object).isEmpty() && !nameOf(stored).isEmpty()) ||
           (idOf(object).isEmpty() && !idOf(stored).isEmpty()) || (!object.BirthDay() && stored.BirthDay());
}

int PatientDifferences(const TdcmHdrObj& object, const QList<ModifiedElement>& values) {
    constexpr std::pair<TTagArray, QString TStudyInfo::*> identity[] = {
        {Tag::PatientName, &TStudyInfo::PatientName},
        {Tag::PatientID, &TStudyInfo::PatientID},
        {Tag::PatientsBirthDate, &TStudyInfo::PatientBD}};
    // A tag that `values` does not name stays empty in `after` and so counts as unchanged.
    // Clearing a value is no difference either.
    TStudyInfo before, after;
    for (const auto& [tag, member] : identity) {
        before.*member = object.ReadTagValue(tag);
        for (const ModifiedElement& value : values)
            if (value.tag == tag) after.*member = value.text;
    }
    return PatientDifferences(before, after);
}
