/*
 * Decides whether two sets of name, ID and birth date mean the same patient, although people and
 * devices write them differently. Names are first reduced to a comparable form without separators
 * and written-out umlauts, with wildcards for unreadable characters. Compare then weighs the three
 * values against each other, and the other checks build on it or on the same forms.
 */
#include "dicom/PatientIdentity.h"

#include <algorithm>

#include "core/Texts.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"

namespace {

// Whether people and devices leave this character out, or replace it by others like it.
bool isSeparator(QChar character) {
    if (character >= 'A' && character <= 'Z') return false;  // a quick answer for most characters
    return character.isSpace() || character == '.' || character.category() == QChar::Punctuation_Dash ||
           QStringView(u"'`´‘’ʼ").contains(character);
}

// The part of a name with this number, from 0. Parts are divided by "^" or, where people wrote the name, by
// ",".
QString partOf(const QString& writing, int number) {
    // The loop runs one step past the last character so that the final part is closed too: in
    // "A^B,C", number 2 gives "C".
    qsizetype begin = 0;
    for (qsizetype end = 0; end <= writing.size(); ++end) {
        if (end < writing.size() && writing[end] != '^' && writing[end] != ',') continue;
        if (number-- == 0) return writing.mid(begin, end - begin);
        begin = end + 1;
    }
    return {};
}

QString middleName(const QString& name) {
    return ComparableWord(partOf(name.section('=', 0, 0), 2));
}

// The name for comparisons; empty when no letter of it could be read.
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
    // A date that cannot be read must not leave an earlier or half-set one behind.
    if (tag == Tag::PatientsBirthDate && !TryDicomDateToDate(value.trimmed(), birth)) birth = {};
}

PatientMatch Compare(const PatientIdentity& object, const PatientIdentity& known) {
    const QString name = readableName(object.name), knownName = readableName(known.name),
                  id = object.id.trimmed().toUpper(), knownId = known.id.trimmed().toUpper();
    if (name == knownName && id == knownId && object.birth == known.birth) return PatientMatch::Same;

    const bool hasNames = !name.isEmpty() && !knownName.isEmpty(),
               hasIds = !id.isEmpty() && !knownId.isEmpty(),
               hasBirths = object.birth.isValid() && known.birth.isValid();
    // Matched both ways, as either name may contain the wildcards.
    const bool isName = hasNames && (MatchesPattern(name, knownName) || MatchesPattern(knownName, name)),
               isId = hasIds && id == knownId, isOtherBirth = hasBirths && object.birth != known.birth;
    // A missing name or ID counts against a match just like a different one, a birth date only if
    // both are known and differ. Another ID alone gives 1 and goes on; another ID with a missing
    // name gives 2.
    if (!isName + !isId + isOtherBirth > 1 || AreNamesakes(object, known)) return PatientMatch::Another;
    if (hasNames && !isName) return PatientMatch::Renamed;
    if ((hasIds && !isId) || isOtherBirth) return PatientMatch::Corrected;

    // Looks only at what the object lacks. An object that knows more than the known patient still
    // counts as Same.
    const bool leavesOut = (name != knownName && (name.isEmpty() || name.contains('*'))) ||
                           (id.isEmpty() && !knownId.isEmpty()) ||
                           (object.birth.isNull() && known.birth.isValid());
    return leavesOut ? PatientMatch::LeftOut : PatientMatch::Same;
}

bool AreOneOnDisc(const PatientIdentity& a, const PatientIdentity& b) {
    // Relies on the order of the PatientMatch values. The further tests refuse pairs in which only
    // one side has an ID or a readable name.
    return Compare(a, b) <= PatientMatch::LeftOut && a.id.trimmed().isEmpty() == b.id.trimmed().isEmpty() &&
           readableName(a.name).isEmpty() == readableName(b.name).isEmpty();
}

// An empty middle name is the start of any other, so it never separates two patients. "M" agrees
// with "MARIA" but not with "PETER".
bool AreNamesakes(const PatientIdentity& a, const PatientIdentity& b) {
    const QString id = a.id.trimmed().toUpper(), otherId = b.id.trimmed().toUpper(),
                  name = middleName(a.name), otherName = middleName(b.name);
    return !id.isEmpty() && !otherId.isEmpty() && id != otherId && !name.startsWith(otherName) &&
           !otherName.startsWith(name);
}

QString ComparableWord(const QString& word) {
    QString letters = PlainLetters(word);
    letters.removeIf(isSeparator);
    const auto isLetter = [](QChar character) { return character.isLetterOrNumber(); };
    // In words of up to three letters a final E more likely belongs to the name: "MUELLER" becomes
    // "MULLER", but "SUE" stays.
    const bool isShort = std::count_if(letters.cbegin(), letters.cend(), isLetter) <= 3;
    QString form;
    form.reserve(letters.size());
    for (qsizetype i = 0; i < letters.size(); ++i) {
        const bool isUmlaut = i > 0 && letters[i] == 'E' && QStringView(u"AOU").contains(letters[i - 1]);
        if (!isUmlaut || (isShort && i == letters.size() - 1)) form += letters[i];
    }
    return form;
}

// Takes the first writing that has a family or given name; a lone "^" has size 1 and is passed
// over. Unreadable characters become "*", which MatchesPattern can match.
QString ComparableName(const QString& name, QString (*wordForm)(const QString&)) {
    for (const QString& writing : name.split('=')) {
        QString letters = wordForm(partOf(writing, 0)) + '^' + wordForm(partOf(writing, 1));
        if (letters.size() > 1) return letters.replace('?', '*').replace(QChar::ReplacementCharacter, '*');
    }
    return {};
}
