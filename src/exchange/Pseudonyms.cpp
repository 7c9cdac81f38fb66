#include "exchange/Pseudonyms.h"

#include <QFile>
#include <QMutexLocker>

#include "core/Error.h"
#include "dicom/DICOM.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"

namespace {

// They go from items, too, where they would tell what the new values hide.
constexpr TTagArray traces[] = {Tag::PatientName,
                                Tag::PatientID,
                                Tag::PatientsBirthDate,
                                Tag::OtherPatientIDs,
                                Tag::OtherPatientNames,
                                Tag::OtherPatientIDsSequence,
                                Tag::PatientsBirthName,
                                Tag::PatientsAddress,
                                Tag::PatientsMothersBirthName,
                                Tag::PatientsTelephoneNumbers};

QString textOf(IDcmDataset& object, TTagArray tag) {
    const char16_t* text = nullptr;
    return object.FindAndGetString(tag.Group, tag.Element, text, false) && text
               ? QString::fromUtf16(text).trimmed()
               : QString();
}

const char16_t* utf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

// 1 January of the year; empty when there is no date.
QString yearOf(const QString& date) {
    QDate day;
    return TryDicomDateToDate(date, day) ? day.toString("yyyy") + "0101" : QString();
}

}  // namespace

Pseudonyms::TAnonymizedData Pseudonyms::DataFor(IDcmDataset& object) {
    const QString study = textOf(object, Tag::StudyInstanceUID);
    const QMutexLocker lock(&m_lock);
    auto data = FAnonDataList.find(study);
    if (data == FAnonDataList.end()) {
        data = FAnonDataList.insert(study, {});
        for (QString* name : {&data->PatientName, &data->InstitutionName, &data->ReferringPhysicianName,
                              &data->PerformingPhysician, &data->OperatorsName})
            *name = GenerateAnonymousName();
        for (QString* number : {&data->PatientID, &data->AccessionNumber}) *number = GenerateAnonymousID();
    }
    if (data->PatientBirthDate.isEmpty())
        data->PatientBirthDate = yearOf(textOf(object, Tag::PatientsBirthDate));
    if (data->StudyDate.isEmpty()) data->StudyDate = yearOf(textOf(object, Tag::StudyDate));
    return *data;
}

void Pseudonyms::Apply(const QString& file) {
    const DatasetPtr object = NewDataset();
    if (!object) throw Error("The DICOM toolkit is missing");
    const auto check = [&](bool isDone) {
        if (!isDone) throw Error(file + ": " + QString::fromUtf16(object->GetLastError()));
    };
    check(object->LoadFile(utf16(file)));

    const TAnonymizedData data = DataFor(*object);
    struct Value {
        TTagArray tag;
        const QString& text;
        bool isAlwaysWritten = false;
        bool isThere = false;
    };
    Value values[] = {{Tag::PatientName, data.PatientName, true},
                      {Tag::PatientID, data.PatientID, true},
                      {Tag::PatientsBirthDate, data.PatientBirthDate},
                      {Tag::StudyDate, data.StudyDate},
                      {Tag::AccessionNumber, data.AccessionNumber, true},
                      {Tag::InstitutionName, data.InstitutionName},
                      {Tag::ReferringPhysiciansName, data.ReferringPhysicianName},
                      {Tag::PerformingPhysiciansName, data.PerformingPhysician},
                      {Tag::OperatorsName, data.OperatorsName}};
    for (Value& value : values)
        value.isThere = value.isAlwaysWritten || object->TagExists(value.tag.Group, value.tag.Element, false);
    for (const auto& [group, element] : traces) object->FindAndDeleteElement(group, element, true, true);
    for (const Value& value : values)
        if (value.isThere)
            check(object->PutAndInsertString(value.tag.Group, value.tag.Element, utf16(value.text),
                                             u"ISO_IR 100", true));

    const QString written = file + ".anm";
    check(object->SaveFile(utf16(written), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
    object->Clear();  // lets go of the file
    if (!QFile::remove(file) || !QFile::rename(written, file)) {
        QFile::remove(written);
        throw Error(file + ": the file could not be replaced");
    }
}
