/*
 * Fills the patient and study elements of a DICOM object from a row of the study list, and tells
 * which elements belong to that level. The character set is settled before any text is written,
 * because the new texts and those already in the object share it.
 */
#include "database/StudyElements.h"

#include <algorithm>

#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"
#include "dicom/TextFields.h"

namespace {

QByteArray dateElement(const std::optional<QDate>& day) {
    return day ? DateToDicomDate(*day).toLatin1() : QByteArray();
}

}  // namespace

void WriteStudyElements(TdcmHdrObj& object, const TStudyInfo& study) {
    const std::pair<TTagArray, QString> texts[] = {{Tag::PatientName, study.PatientName},
                                                   {Tag::PatientID, study.PatientID},
                                                   {Tag::StudyID, study.StudyID},
                                                   {Tag::StudyDescription, study.StudyDescription},
                                                   {Tag::AccessionNumber, study.AccessionNumber},
                                                   {Tag::ReferringPhysiciansName, study.PhysiciansName},
                                                   {Tag::InstitutionName, study.InstitutionName}};
    const bool isLatin = std::all_of(std::begin(texts), std::end(texts),
                                     [](const auto& text) { return IsLatin1Text(text.second); });
    QString characterSet = "ISO_IR 100";
    // The first conversion is tried only if the row's texts fit Latin-1. If they don't, or the
    // call fails, the object goes to UTF-8: "Müller" can stay in ISO_IR 100, while "Łukasz" needs
    // ISO_IR 192.
    if (!isLatin || !object.ConvertCharacterSet(characterSet)) {
        characterSet = "ISO_IR 192";
        object.ConvertCharacterSet(characterSet);
    }
    for (const auto& [tag, text] : texts) object.AddTagUnicode(tag, text, characterSet);

    const std::optional<QTime> clock = study.StudyClock();
    object.AddTag(Tag::PatientsBirthDate, dateElement(study.BirthDay()));
    object.AddTag(Tag::PatientsSex, study.PatientSex.toLatin1());
    object.AddTag(Tag::StudyDate, dateElement(study.StudyDay()));
    // Fractions of a second are dropped: 14:05:09.250 becomes "140509". Without a readable time
    // the value is empty, not midnight.
    object.AddTag(Tag::StudyTime, clock ? clock->toString("HHmmss").toLatin1() : QByteArray());
    object.AddTag(Tag::StudyInstanceUID, study.StudyInstanceUID.toLatin1());
}

bool IsStudyElement(TTagArray tag) {
    constexpr int patientGroup = 0x0010;
    constexpr TTagArray physicianOfRecord{0x0008, 0x1048}, physicianReading{0x0008, 0x1060};
    constexpr TTagArray ofStudy[] = {
        Tag::StudyID,          Tag::StudyDate,       Tag::StudyTime,
        Tag::StudyDescription, Tag::AccessionNumber, Tag::ReferringPhysiciansName,
        physicianOfRecord,     physicianReading,     Tag::StudyInstanceUID};
    // The patient group counts as a whole, beyond the elements written above. InstitutionName is
    // written there but is not in this list, so the two functions cover different sets.
    return tag.Group == patientGroup ||
           std::find(std::begin(ofStudy), std::end(ofStudy), tag) != std::end(ofStudy);
}
