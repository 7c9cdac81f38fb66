#include "exchange/Pseudonyms.h"

#include <QFile>
#include <QMutexLocker>

#include "core/Error.h"
#include "core/Tags.h"
#include "dicom/DICOM.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"

namespace {

struct Tag {
    quint16 group, element;
};

constexpr Tag studyUid{0x0020, 0x000D}, birthDate{0x0010, 0x0030}, studyDate{0x0008, 0x0020};

// Other IDs and names, birth name, mother's birth name, address, telephone.
constexpr Tag furtherTraces[] = {{0x0010, 0x1000}, {0x0010, 0x1001}, {0x0010, 0x1002}, {0x0010, 0x1005},
                                 {0x0010, 0x1040}, {0x0010, 0x1060}, {0x0010, 0x2154}};
// Within items they would tell what the new ones hide.
constexpr Tag patient[] = {{0x0010, 0x0010}, {0x0010, 0x0020}, {0x0010, 0x0030}};

QString textOf(IDcmDataset& object, Tag tag) {
    const char16_t* text = nullptr;
    return object.FindAndGetString(tag.group, tag.element, text, false) && text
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
    const QString study = textOf(object, studyUid);
    const QMutexLocker lock(&m_lock);
    auto data = FAnonDataList.find(study);
    if (data == FAnonDataList.end()) {
        data = FAnonDataList.insert(study, {});
        for (QString* name : {&data->PatientName, &data->InstitutionName, &data->ReferringPhysicianName,
                              &data->PerformingPhysician, &data->OperatorsName})
            *name = GenerateAnonymousName();
        for (QString* number : {&data->PatientID, &data->AccessionNumber}) *number = GenerateAnonymousID();
    }
    if (data->PatientBirthDate.isEmpty()) data->PatientBirthDate = yearOf(textOf(object, birthDate));
    if (data->StudyDate.isEmpty()) data->StudyDate = yearOf(textOf(object, studyDate));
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
        Tag tag;
        const QString& text;
        bool isAlwaysWritten = false;
        bool isThere = false;
    };
    Value values[] = {{{0x0010, 0x0010}, data.PatientName, true},
                      {{0x0010, 0x0020}, data.PatientID, true},
                      {birthDate, data.PatientBirthDate},
                      {studyDate, data.StudyDate},
                      {{0x0008, 0x0050}, data.AccessionNumber, true},
                      {{0x0008, 0x0080}, data.InstitutionName},
                      {{0x0008, 0x0090}, data.ReferringPhysicianName},
                      {{0x0008, 0x1050}, data.PerformingPhysician},
                      {{0x0008, 0x1070}, data.OperatorsName}};
    for (Value& value : values)
        value.isThere = value.isAlwaysWritten || object->TagExists(value.tag.group, value.tag.element, false);
    for (const auto& [group, element] : furtherTraces)
        object->FindAndDeleteElement(group, element, true, true);
    for (const auto& [group, element] : patient) object->FindAndDeleteElement(group, element, true, true);
    for (const Value& value : values)
        if (value.isThere)
            check(object->PutAndInsertString(value.tag.group, value.tag.element, utf16(value.text),
                                             u"ISO_IR 100", true));

    const QString written = file + ".anm";
    check(object->SaveFile(utf16(written), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
    object->Clear();  // lets go of the file
    if (!QFile::remove(file) || !QFile::rename(written, file)) {
        QFile::remove(written);
        throw Error(file + ": the file could not be replaced");
    }
}
