#include "dicom/DirectoryRecords.h"

#include <QDateTime>

#include "dicom/DicomDates.h"
#include "dicom/SopClasses.h"

namespace {

constexpr TTagArray characterSet{0x0008, 0x0005};
constexpr TTagArray patientId{0x0010, 0x0020};
constexpr TTagArray sopClass{0x0008, 0x0016}, sopInstance{0x0008, 0x0018}, transferSyntax{0x0002, 0x0010};

QByteArray recordType(const QString& sopClassUid) {
    constexpr QLatin1StringView presentationStates("1.2.840.10008.5.1.4.1.1.11.");
    constexpr QLatin1StringView keyObjects("1.2.840.10008.5.1.4.1.1.88.59");
    if (IsSRSOPClass(sopClassUid) && sopClassUid != keyObjects) return "SR DOCUMENT";
    if (sopClassUid.startsWith(presentationStates)) return "PRESENTATION";
    return sopClassUid == "1.2.840.10008.5.1.4.1.1.104.1" ? "ENCAP DOC" : "IMAGE";
}

QString missing(const QString& name) {
    return "Warning: missing or empty " + name + " attribute. This is a Type I attribute in DICOMDIR. ";
}

}  // namespace

void DirectoryRecords::Begin(TdcmHdrObj& record, const QByteArray& type) {
    record.AddTag({0x0004, 0x1430}, type);
    if (!IsEmpty(characterSet)) Copy(record, characterSet);
}

void DirectoryRecords::Copy(TdcmHdrObj& record, TTagArray tag) {
    const ElementRef source = m_dataset.GetObject(tag);
    if (source.sequence) {
        TdcmHdrObj* copy = record.AddSequence(tag);
        for (int i = 1; copy && i <= source.sequence->ItemsCount(); ++i)
            copy->AddItem()->AddTags(*source.sequence->GetSequenceItem(i));
        return;
    }
    QByteArray value = source.tag ? source.tag->Value() : QByteArray();
    while (value.endsWith('\0')) value.chop(1);  // some makers fill texts up with zeros
    record.AddTag(tag, value);
}

void DirectoryRecords::CopyOr(TdcmHdrObj& record, TTagArray tag, const QByteArray& value,
                              const QString& warning) {
    if (!IsEmpty(tag)) return Copy(record, tag);
    m_warn(warning);
    record.AddTag(tag, value);
}

void DirectoryRecords::FillPatient(TdcmHdrObj& record, const QString& id) {
    Begin(record, "PATIENT");
    Copy(record, {0x0010, 0x0010});
    if (id == m_dataset.ReadTagValue(patientId))
        Copy(record, patientId);
    else
        record.AddTag(patientId, id.toLatin1());
    Copy(record, {0x0010, 0x0030});
    Copy(record, {0x0010, 0x0040});
}

// Date or time of the study, else of the object's creation, else now.
void DirectoryRecords::CopyMoment(TdcmHdrObj& record, TTagArray tag, TTagArray creation,
                                  const QByteArray& now, const QString& name) {
    if (!IsEmpty(tag)) return Copy(record, tag);
    const bool hasCreation = !IsEmpty(creation);
    m_warn(missing("Study" + name) + "Using " +
           (hasCreation ? "InstanceCreation" + name : "current " + name.toLower()) + " instead.");
    record.AddTag(tag, hasCreation ? m_dataset.ReadTagValueAsANSIString(creation) : now);
}

void DirectoryRecords::FillStudy(TdcmHdrObj& record) {
    Begin(record, "STUDY");
    const QDateTime now = QDateTime::currentDateTime();
    CopyMoment(record, {0x0008, 0x0020}, {0x0008, 0x0012}, EncodeDicomDate(now.date()).toLatin1(), "Date");
    CopyMoment(record, {0x0008, 0x0030}, {0x0008, 0x0013}, EncodeDicomTime(now.time()).toLatin1(), "Time");
    for (const TTagArray tag :
         {TTagArray{0x0008, 0x0050}, {0x0008, 0x0090}, {0x0008, 0x1030}, {0x0020, 0x000D}})
        Copy(record, tag);
    const auto ticks = quint32(now.toMSecsSinceEpoch());
    CopyOr(record, {0x0020, 0x0010}, "STUDYID" + QByteArray::number(ticks),
           missing("StudyID") + "Creating bogus value.");
}

void DirectoryRecords::FillSeries(TdcmHdrObj& record) {
    Begin(record, "SERIES");
    CopyOr(record, {0x0008, 0x0060},
           TdcmBaseObj::GetModFromSOPClass(m_dataset.ReadTagValue(sopClass)).toLatin1(),
           missing("Modality") + "Guessing Modality from SOPClass.");
    for (const TTagArray tag : {TTagArray{0x0008, 0x103E},
                                {0x0018, 0x5100},
                                {0x0018, 0x0015},
                                {0x0008, 0x0021},
                                {0x0008, 0x0031},
                                {0x0020, 0x000E}})
        Copy(record, tag);
    if (IsEmpty({0x0020, 0x000E}))
        m_refuse(
            "Error in dataset: missing or emtpy SeriesInstanceUID. This is a Type I attribute in DICOMDIR. "
            "Record "
            "can not be added to DICOMDIR.");
    CopyOr(record, {0x0020, 0x0011}, "1", missing("SeriesNumber") + "Inventing number.");
}

void DirectoryRecords::FillImage(TdcmHdrObj& record, const QString& referencedFileId) {
    const QByteArray type = recordType(m_dataset.ReadTagValue(sopClass));
    Begin(record, type);
    if (type == "IMAGE") Copy(record, {0x0008, 0x0008});
    CopyOr(record, {0x0020, 0x0013}, "1", missing("InstanceNumber") + "Inventing number.");
    FillFileId(record, referencedFileId);
    Reference(record, {0x0004, 0x1510}, sopClass, "SOPClassUID", "SOPClass");
    Reference(record, {0x0004, 0x1511}, sopInstance, "SOPInstanceUID", "SOPInstance");
    if (IsEmpty(transferSyntax)) m_dataset.AddTag(transferSyntax, "1.2.840.10008.1.2.1");
    record.AddTag({0x0004, 0x1512}, m_dataset.ReadTagValueAsANSIString(transferSyntax));
    FillDocumentKeys(record, type);
}

void DirectoryRecords::Reference(TdcmHdrObj& record, TTagArray tag, TTagArray source, const QString& name,
                                 const QString& target) {
    if (IsEmpty(source))
        m_refuse("Error in dataset: missing or emtpy " + name +
                 ". DirectoryRecordType IMAGE must reference a " + target +
                 ". Record can not be added to DICOMDIR.");
    record.AddTag(tag, m_dataset.ReadTagValueAsANSIString(source));
}

void DirectoryRecords::FillFileId(TdcmHdrObj& record, const QString& referencedFileId) {
    if (referencedFileId.isEmpty())
        m_refuse(
            "Error: empty ReferencedFileID value. DirectoryRecordType IMAGE must reference a file. Record "
            "can not be "
            "included to DICOMDIR.");
    // Only the letters a to z change.
    const QByteArray id = referencedFileId.toUtf8().toUpper().replace('/', '\\');
    for (const QByteArray& component : id.split('\\'))
        if (component.size() > 8)
            m_warn("Warning: ReferencedFileID component's lenght > 8 characters. Affected value: " +
                   QString::fromUtf8(id) + '.');
    record.AddTag({0x0004, 0x1500}, id);
}

// What the standard asks of records that name no image.
void DirectoryRecords::FillDocumentKeys(TdcmHdrObj& record, const QByteArray& type) {
    const auto copyAll = [&](std::initializer_list<TTagArray> tags) {
        for (const TTagArray tag : tags)
            if (m_dataset.TagExists(tag)) Copy(record, tag);
    };
    if (type == "SR DOCUMENT") {
        copyAll({{0x0040, 0xA491}, {0x0040, 0xA493}, {0x0008, 0x0023}, {0x0008, 0x0033}, {0x0040, 0xA043}});
        const TdcmHdrObj* observer = m_dataset.GetSubSequenceItem({0x0040, 0xA073}, 1);
        if (observer && m_dataset.ReadTagValue(0x0040, 0xA493) == "VERIFIED")
            record.AddTag({0x0040, 0xA030}, observer->ReadTagValueAsANSIString({0x0040, 0xA030}));
    } else if (type == "PRESENTATION") {
        copyAll({{0x0070, 0x0080},
                 {0x0070, 0x0081},
                 {0x0070, 0x0082},
                 {0x0070, 0x0083},
                 {0x0070, 0x0084},
                 {0x0008, 0x1115}});
    } else if (type == "ENCAP DOC") {
        copyAll({{0x0008, 0x0023}, {0x0008, 0x0033}, {0x0040, 0xA043}, {0x0042, 0x0010}, {0x0042, 0x0012}});
    }
}
