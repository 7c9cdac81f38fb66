#include "dicom/PatientIdentity.h"

#include <algorithm>

#include "core/Texts.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"

namespace {

// A name of which no letter could be read tells nothing.
QString readableName(const QString& text) {
    const QString name = ComparableName(text);
    const auto isReadable = [](QChar letter) { return letter.isLetterOrNumber(); };
    return std::any_of(name.begin(), name.end(), isReadable) ? name : QString();
}

}  // namespace

PatientIdentity PatientIdentity::Of(const TdcmHdrObj& object) {
    PatientIdentity patient;
    for (const TTagArray tag : {Tag::PatientName, Tag::PatientID, Tag::PatientsBirthDate})
        patient.Take(tag, object.ReadTagValue(tag));
    return patient;
}

void PatientIdentity::Take(TTagArray tag, const QString& value) {
    if (tag == Tag::PatientName) name = value;
    if (tag == Tag::PatientID) id = value;
    if (tag == Tag::PatientsBirthDate && !TryDicomDateToDate(value.trimmed(), birth)) birth = {};
}

PatientMatch Compare(const PatientIdentity& object, const PatientIdentity& known) {
    const QString name = readableName(object.name), knownName = readableName(known.name),
                  id = object.id.trimmed().toUpper(), knownId = known.id.trimmed().toUpper();
    if (name == knownName && id == knownId && object.birth == known.birth) return PatientMatch::Same;

    const bool hasNames = !name.isEmpty() && !knownName.isEmpty(),
               hasIds = !id.isEmpty() && !knownId.isEmpty(),
               hasBirths = object.birth.isValid() && known.birth.isValid();
    const bool isName = hasNames && (MatchesPattern(name, knownName) || MatchesPattern(knownName, name)),
               isId = hasIds && id == knownId, isOtherBirth = hasBirths && object.birth != known.birth;
    if (!isName + !isId + isOtherBirth > 1) return PatientMatch::Another;
    if (hasNames && !isName) return PatientMatch::Renamed;
    if ((hasIds && !isId) || isOtherBirth) return PatientMatch::Corrected;

    const bool leavesOut = (name != knownName && (name.isEmpty() || name.contains('*'))) ||
                           (id.isEmpty() && !knownId.isEmpty()) ||
                           (object.birth.isNull() && known.birth.isValid());
    return leavesOut ? PatientMatch::LeftOut : PatientMatch::Same;
}

bool AreOneOnDisc(const PatientIdentity& a, const PatientIdentity& b) {
    return Compare(a, b) <= PatientMatch::LeftOut && a.id.trimmed().isEmpty() == b.id.trimmed().isEmpty() &&
           readableName(a.name).isEmpty() == readableName(b.name).isEmpty();
}

QString ComparableName(const QString& name) {
    for (const QString& writing : name.split('=')) {
        const QStringList parts = QString(writing).replace('^', ',').split(',');
        const QString letters = PlainLetters(parts[0].simplified() + '^' + parts.value(1).simplified());
        if (letters != "^")
            return QString(letters)
                .replace("AE", "A")
                .replace("OE", "O")
                .replace("UE", "U")
                .replace('?', '*')
                .replace(QChar::ReplacementCharacter, '*');
    }
    return {};
}
