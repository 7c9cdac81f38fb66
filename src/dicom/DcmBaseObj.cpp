/*
 * Gives the DICOM document classes two shared helpers: one looks up the modality of a storage SOP
 * class in a fixed table, the other stamps an object with the current date and time.
 */
#include "dicom/DcmBaseObj.h"

#include <QDateTime>

#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"

namespace {

struct ModalityOfClass {
    const char* sopClass;  // the UID without `storageRoot`
    const char* modality;
};

constexpr QLatin1StringView storageRoot("1.2.840.10008.5.1.4.1.1.");
constexpr ModalityOfClass modalities[] = {
    {"1", "CR"},    {"1.1", "DR"},   {"1.1.1", "DR"}, {"1.2", "MG"},   {"1.2.1", "MG"}, {"2", "CT"},
    {"2.1", "CT"},  {"3", "US"},     {"3.1", "US"},   {"6", "US"},     {"6.1", "US"},   {"4", "MR"},
    {"4.1", "MR"},  {"20", "NM"},    {"5", "NM"},     {"11.1", "PR"},  {"12.1", "XA"},  {"12.3", "XA"},
    {"12.2", "RF"}, {"88.11", "SR"}, {"88.22", "SR"}, {"88.33", "SR"}, {"128", "PET"},  {"481.1", "RT"},
};

}  // namespace

// The rest of the UID has to equal a row: "1.2.840.10008.5.1.4.1.1.12.2" leaves "12.2" and gives
// "RF", while a rest of "12.2.1" matches no row and gives "OT".
QString TdcmBaseObj::GetModFromSOPClass(const QString& sopClassUid) {
    if (sopClassUid.startsWith(storageRoot)) {
        const QStringView rest = QStringView(sopClassUid).mid(storageRoot.size());
        for (const ModalityOfClass& row : modalities)
            if (rest == QLatin1StringView(row.sopClass)) return row.modality;
    }
    return QStringLiteral("OT");
}

void TdcmBaseObj::WriteDayOfMaking(TdcmHdrObj& object) {
    // Date and time come from one reading of the clock, so that midnight cannot fall between them.
    const QDateTime now = QDateTime::currentDateTime();
    for (const TTagArray date : {Tag::InstanceCreationDate, Tag::ContentDate})
        object.AddTag(date, EncodeDicomDate(now.date()).toLatin1());
    for (const TTagArray time : {Tag::InstanceCreationTime, Tag::ContentTime})
        object.AddTag(time, EncodeDicomTime(now.time()).toLatin1());
}
