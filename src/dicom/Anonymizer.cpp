/*
 * Takes a patient's identity out of a DICOM dataset, or only the traces of a former patient. Learn
 * collects name words, numbers and dates from headers; Apply turns them into search patterns in a
 * Work, walks the parsed header and makes each change at the matching Place in the dataset. Learn
 * has to come before Apply: without it there are no names to search for in texts, and complete
 * dates are removed instead of moved. ForgetPatient needs nothing learned and walks the header in
 * the same way, with TellsOfFormerPatient as its rule.
 */
#include "dicom/Anonymizer.h"

#include <QRegularExpression>
#include <algorithm>

#include "core/Error.h"
#include "core/Texts.h"
#include "dicom/DICOM.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/EncodedTexts.h"
#include "dicom/PatientIdentity.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"

namespace {

// Of these groups only the elements in `stays` are kept.
constexpr int closedGroups[] = {0x0010, 0x0012, 0x0032, 0x0038, 0x0400, 0x4000, 0x4008};
// An element of a closed group that is missing here is removed, even if nobody has thought of it.
// To stay does not mean to stay unchanged: NewValue still replaces the name and the number and
// reduces the birth date to its year.
constexpr TTagArray stays[] = {Tag::PatientName,
                               Tag::PatientID,
                               Tag::PatientsBirthDate,
                               Tag::PatientsSex,
                               Tag::PatientsAge,
                               Tag::PatientSpeciesDescription,
                               Tag::PatientSpeciesCodeSequence,
                               Tag::PatientsSexNeutered,
                               Tag::PatientBreedDescription,
                               {0x0010, 0x2293},  // code of the breed
                               Tag::RequestedProcedureDescription,
                               Tag::RequestedProcedureCodeSequence,
                               Tag::RequestedContrastAgent};

// Elements outside of `closedGroups` that are removed: institution, people's addresses and numbers, orders,
// comments.
constexpr TTagArray goes[] = {{0x0002, 0x0016},  // stations that have written or sent the file
                              {0x0002, 0x0017},
                              {0x0002, 0x0018},
                              {0x0002, 0x0100},  // private information, and who has added it
                              {0x0002, 0x0102},
                              Tag::InstitutionName,
                              Tag::InstitutionAddress,
                              Tag::InstitutionCodeSequence,
                              Tag::InstitutionalDepartmentName,
                              {0x0008, 0x0051},  // issuer of the accession number
                              {0x0008, 0x0054},  // stations' names in the network
                              {0x0008, 0x0055},
                              {0x0008, 0x1041},  // kind of department
                              Tag::StationName,
                              Tag::ReferringPhysiciansAddress,
                              Tag::ReferringPhysiciansTelephoneNumbers,
                              Tag::ReferringPhysicianIdentificationSequence,
                              {0x0008, 0x009C},  // consulting physician
                              {0x0008, 0x009D},
                              Tag::PhysiciansOfRecordIdentificationSequence,
                              Tag::PerformingPhysicianIdentificationSequence,
                              Tag::PhysiciansReadingStudyIdentificationSequence,
                              Tag::OperatorIdentificationSequence,
                              Tag::ReferencedPatientSequence,
                              {0x0008, 0x1190},  // address of the archive
                              Tag::ACR_NEMA_IdentifyingComments,
                              {0x0016, 0x002B},  // a camera maker's note, the camera's owner
                              {0x0016, 0x004D},
                              Tag::ACR_NEMA_AcquisitionComments,
                              Tag::ImageComments,
                              Tag::FrameComments,
                              Tag::ACR_NEMA_ImagePresentationComments,
                              Tag::ScheduledPerformingPhysicianIdentificationSequence,
                              {0x0040, 0x0001},  // stations
                              {0x0040, 0x0010},
                              {0x0040, 0x0241},
                              {0x0040, 0x0242},
                              {0x0040, 0x4025},
                              {0x0040, 0x4027},
                              {0x0040, 0x4028},
                              Tag::ScheduledProcedureStepID,
                              Tag::ScheduledProcedureStepLocation,
                              Tag::PerformedLocation,
                              Tag::PerformedProcedureStepID,
                              Tag::RequestAttributesSequence,
                              Tag::CommentsOnThePerformedProcedureStep,
                              Tag::CommentsOnRadiationDose,
                              Tag::CommentsOnTheScheduledProcedureStep,
                              Tag::SpecimenAccessionNumber,
                              Tag::RequestedProcedureID,
                              Tag::ReasonForTheRequestedProcedure,
                              Tag::RequestedProcedureLocation,
                              Tag::PlacerOrderNumberProcedure,
                              Tag::FillerOrderNumberProcedure,
                              Tag::ReasonForRequestedProcedureCodeSequence,
                              Tag::IntendedRecipientsOfResultsIdentificationSequence,
                              Tag::PersonIdentificationCodeSequence,
                              Tag::PersonsAddress,
                              Tag::PersonsTelephoneNumbers,
                              {0x0040, 0x1104},  // telephone numbers in a newer form
                              Tag::RequestedProcedureComments,
                              {0x0040, 0x2001},
                              {0x0040, 0x2006},
                              {0x0040, 0x2007},
                              Tag::OrderEnterersLocation,
                              Tag::OrderCallbackPhoneNumber,
                              {0x0040, 0x2011},
                              Tag::PlacerOrderNumberImagingServiceRequest,
                              Tag::FillerOrderNumberImagingServiceRequest,
                              Tag::ImagingServiceRequestComments,
                              Tag::PerformedStationGeographicLocationCodeSequence,
                              {0x0040, 0x4035},  // people who performed the examination
                              Tag::HumanPerformersOrganization,
                              {0x0040, 0xA07C},  // organisation that keeps the document
                              Tag::VerifyingObserverIdentificationCodeSequence,
                              {0x0070, 0x0086},  // number of the content's creator
                              Tag::IconImageSequence,
                              Tag::TopicTitle,
                              Tag::TopicSubject,
                              Tag::TopicAuthor,
                              Tag::TopicKeyWords};

// The element numbers of these differ from 0x4000, so the general test for comments in
// TellsOfFormerPatient does not catch them.
constexpr TTagArray furtherComments[] = {Tag::FrameComments,
                                         Tag::CommentsOnThePerformedProcedureStep,
                                         Tag::CommentsOnRadiationDose,
                                         Tag::CommentsOnTheScheduledProcedureStep,
                                         Tag::RequestedProcedureComments,
                                         Tag::ImagingServiceRequestComments};

// Objects must have these elements, but may have them empty.
constexpr TTagArray isEmptied[] = {Tag::StudyID, Tag::StudyTime};

// In these texts no names are replaced: a patient can be called like a maker or like a side of the body.
constexpr TTagArray isNoText[] = {Tag::Manufacturer, Tag::ManufacturersModelName, Tag::CodeValue,
                                  Tag::CodingSchemeDesignator, Tag::CodeMeaning};

// The device's serial number, and the organisation that has approved a report. Objects may need them, so they
// get `mark`.
constexpr TTagArray isMarked[] = {{0x0018, 0x1000}, {0x0040, 0xA027}};

// Contains no letter or digit, so the later searches in WithoutNames find nothing in a mark that
// an earlier one has set.
constexpr char mark[] = "***";

template <class Values, class Value>
bool contains(const Values& values, const Value& value) {
    return std::find(std::begin(values), std::end(values), value) != std::end(values);
}

bool isOwnGroup(const TdcmHdrObj& object, int group) {
    // In a private group, element 0x0010 names the creator that has reserved the elements 0x1000
    // to 0x10FF.
    return object.ReadTagValue(group, 0x0010) == "ORV_TESSARO";
}

bool isRemoved(const TdcmHdrObj& object, TTagArray tag) {
    const int group = tag.Group;
    // Odd groups are private. Those of other creators go entirely; in an own group, elements from
    // 0x1100 on lie outside the block reserved by element 0x0010 and go as well.
    if (group % 2) return !isOwnGroup(object, group) || tag.Element >= 0x1100;
    // The mask covers the repeating groups: 0x6002 & 0xFF00 is 0x6000, so the comment of the
    // second overlay is found too.
    const bool isOverlayComment = (group & 0xFF00) == 0x6000 && tag.Element == 0x4000;
    const bool isCurve = (group & 0xFF00) == 0x5000;
    const bool isPosition = group == 0x0016 && tag.Element >= 0x0070 && tag.Element <= 0x008E;
    if (isOverlayComment || isCurve || isPosition) return true;
    // Closed groups list what stays, the other groups what goes. An even element that neither list
    // names is therefore kept outside the closed groups and removed inside them.
    return contains(closedGroups, group) ? !contains(stays, tag) : contains(goes, tag);
}

QDate dayOf(const QString& text) {
    // Accepts "20240315", the older "2024.03.15" and a date with a time behind it. An incomplete
    // date such as "202403" gives an invalid QDate, which callers have to check.
    return QDate::fromString(QString(text).remove('.').left(8), "yyyyMMdd");
}

QString firstDayOfYear(const QString& date) {
    const QDate day = dayOf(date);
    // The hyphens keep the year's placeholder apart from the digits behind it, as "%10101" would
    // be read as placeholder 10. "19570423" gives "19570101".
    return day.isValid() ? QString("%1-01-01").arg(day.year(), 4, 10, QChar('0')).remove('-') : QString();
}

// Moves each date by `days`, and keeps the time behind it. Without `days` the date is removed. Of a value
// without a complete date only the year stays.
QString moved(const QString& dates, std::optional<qint64> days) {
    QStringList values = dates.split('\\');
    for (QString& value : values) {
        const QDate day = dayOf(value);
        // Length of the date in front of the time: 10 for "2024.03.15", 8 for "20240315". With -74
        // days "20240315101500" becomes "20240101101500".
        const qsizetype rest = value.contains('.') && value.indexOf('.') == 4 ? 10 : 8;
        // This case comes before the look at `days`, so "202403" becomes "2024" even when complete
        // dates are removed.
        if (!day.isValid())
            value.truncate(4);
        else
            value = days ? day.addDays(*days).toString("yyyyMMdd") + value.mid(rest) : QString();
    }
    return values.join('\\');
}

QStringList wordsOf(const QString& personName) {
    static const QRegularExpression separators(R"([^\p{L}\p{M}]+)");
    QStringList words;
    // "=" divides the spellings of a name in different scripts, "^" its parts. "O'Neil^Ann" gives
    // "Neil", "ONeil" and "Ann".
    for (const QString& group : personName.split('='))
        for (const QString& part : group.split('^').mid(0, 3)) {  // without titles
            const QStringList own = part.split(separators, Qt::SkipEmptyParts);
            words += own;
            // "Jean-Pierre" can be "Jeanpierre" elsewhere. Initials together are no name.
            if (const QString whole = own.join(QString()); own.size() > 1 && whole.size() > 3) words << whole;
        }
    // Single letters would be found all over ordinary text. They are dropped only now, so that
    // they can still be part of the joined form, as the "O" in "ONeil".
    words.removeIf([](const QString& word) { return word.size() < 2; });
    return words;
}

// Whether the word's script has no blanks between words.
bool isUnspaced(const QString& word) {
    // Names in these scripts are searched for without word borders, because letters of other words
    // can stand directly beside them.
    static const QRegularExpression scripts(R"([\p{Han}\p{Hiragana}\p{Katakana}\p{Hangul}\p{Thai}])");
    return word.contains(scripts);
}

// The pattern that finds a name's word in a PlainText. A word of up to three letters needs a capital: "no" is
// not the name "No". The name "Loew" is found as "Low" and as "loew", but not as "low".
QString patternOf(const QString& word) {
    const QString letters = ComparableWord(word);
    const bool isShort = letters.size() <= 3;
    QStringList spelled;
    // The optional E lets one pattern find both ways to write an umlaut: "MULLER" also matches
    // "Mueller".
    for (const QChar letter : letters)
        spelled << (QStringView(u"AOU").contains(letter) ? letter + QString("E?") : letter);
    // Between two letters an apostrophe, accent or dash may stand, or a blank if a capital
    // follows. "MACDONALD" thus finds "Mac Donald" and "Mac-Donald", but not "Mac donald". The
    // (?-i:) is needed because anyOf ignores case, which would make any letter pass as a capital.
    if (!isShort) return spelled.join(R"((?:['`´‘’ʼ\p{Pd}]| (?-i:(?=\p{Lu})))?)");
    const QString capitals = spelled.join(QString());
    // A word can be longer than its comparable letters. If "Loew" is reduced to "LOW", its full
    // spelling is added here and may be found in any case.
    const QString whole = word.size() > 3 ? '|' + PlainLetters(word) : QString();
    // For the letters "LOW" this gives "(?-i:Loe?w|LOE?W)". Lowering the rest of the pattern also
    // lowers the optional E.
    return "(?-i:" + capitals.left(1) + capitals.mid(1).toLower() + '|' + capitals + ')' + whole;
}

// A text without accents: "Fur Muller" for "Für Müller".
struct PlainText {
    QString letters;
    QList<qsizetype> places;  // the place of each letter in the original text, and that text's end

    // Searches run on `letters`, replacements on the original text; `places` leads from one to the
    // other. It has one entry more than `letters`, so the end of a match at the very end of the
    // text can be looked up too.
    explicit PlainText(const QString& text) {
        for (qsizetype i = 0; i < text.size(); ++i) {
            const QChar character = text[i];
            // Halves of a surrogate pair are copied one by one, since a single half is no
            // character that could be converted.
            if (character.unicode() < 0x80 || character.isSurrogate()) {
                letters += character;
            } else {
                const QString plain = PlainLetters(character);
                letters += character.isLower() ? plain.toLower() : plain;
            }
            while (places.size() < letters.size()) places << i;
        }
        places << text.size();
    }
};

QRegularExpression anyOf(const QStringList& patterns, const QString& before, const QString& behind) {
    // An empty group would match at every position and fill the texts with marks. "(?!)" never
    // matches.
    if (patterns.isEmpty()) return QRegularExpression("(?!)");
    return QRegularExpression(
        before + "(?:" + patterns.join('|') + ')' + behind,
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
}

// The dataset or an item in it. The toolkit opens an item only when something in it changes.
class Place {
public:
    /// Thrown when the toolkit takes a sequence for mere bytes.
    class Closed {};

    // The top dataset belongs to the caller and is not put into `m_own`.
    explicit Place(IDcmDataset& top) : m_dataset(&top) {}
    Place(Place& parent, TTagArray sequence, int item)
        : m_parent(&parent), m_sequence(sequence), m_item(item) {}

    IDcmDataset& open() {
        if (m_dataset) return *m_dataset;
        IDcmDataset* opened = nullptr;
        // Opening the parent first makes the whole chain of items above open itself when needed.
        // Later calls return at the top of the function.
        if (!m_parent->open().FindOrCreateSequenceItem(quint16(m_sequence.Group), quint16(m_sequence.Element),
                                                       opened, m_item))
            throw Closed();
        m_own.reset(opened);
        return *(m_dataset = opened);
    }

private:
    // The parent must outlive this Place. changeItems ensures that by keeping each item on the
    // stack during its change.
    Place* m_parent = nullptr;
    TTagArray m_sequence;
    int m_item = 0;
    // Owns the opened item, so a reference from open() is valid only as long as this Place.
    DatasetPtr m_own;
    IDcmDataset* m_dataset = nullptr;
};

void remove(Place& place, TTagArray tag) {
    if (!place.open().FindAndDeleteElement(quint16(tag.Group), quint16(tag.Element), false, false))
        throw Error(QString::fromUtf16(place.open().GetLastError()));
}

// Calls `change` for each item. A sequence that has to change is removed when the toolkit takes it for mere
// bytes.
template <class Change>
void changeItems(const TdcmHdrObj& sequence, Place& place, const Change& change) {
    const TTagArray tag = sequence.SequenceTag();
    try {
        for (int number = 1; number <= sequence.ItemsCount(); ++number) {
            // The header counts items from 1, the toolkit from 0.
            Place item(place, tag, number - 1);
            change(*sequence.GetSequenceItem(number), item);
        }
    } catch (const Place::Closed&) {
        // If `place` itself cannot be opened, this call throws Closed again. The changeItems one
        // level higher then removes its own sequence, and so on up to a level that opens.
        remove(place, tag);
    }
}

// Walks the header but deletes in the dataset, so deletions do not disturb the loop. A sequence
// that is removed is not entered any more.
void forgetPatient(const TdcmHdrObj& object, Place& place) {
    for (const TdcmHdrObj::Entry& entry : object.Entries())
        if (Anonymizer::TellsOfFormerPatient(entry.Tag(), object.isSequenceItem()))
            remove(place, entry.Tag());
        else if (entry.sequence)
            changeItems(*entry.sequence, place, forgetPatient);
}

// Tells values that the toolkit holds as binary numbers from texts. CleanUnknown needs this
// because the bytes of numbers can look like letters or a date by chance.
bool holdsNumbers(IDcmDataset& object, quint16 group, quint16 element) {
    const double* doubles;
    const float* floats;
    const quint16* words;
    quint32 count;
    return object.FindAndGetFloat64Array(group, element, doubles, count, false) ||
           object.FindAndGetFloat32Array(group, element, floats, count, false) ||
           object.FindAndGetUint16Array(group, element, words, count, false);
}

// Whether a text seems to hold a name, or a date that is no part of a number or UID. Bytes with control
// characters are no text.
bool tellsOfSomebody(const QString& text) {
    // The double negation matches control characters other than tab, line feed, form feed, return
    // and escape. Escape is allowed because it switches character sets inside of DICOM texts.
    static const QRegularExpression control(R"([^\P{Cc}\t\n\f\r\x1B])"),
        told(R"(\p{L}{2}\^|\^\p{L}{2}|\p{L}\^\p{L}|)"
             R"((?<!\d)(?<!\d\.)(?:19|20)\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])(?:\d\d){0,3}(?!\d))");
    // "Doe^J" and "20240315" are found. "1.2.20240315.7" is not, as a digit and a dot stand before
    // the date, nor is "20241315", which has no valid month.
    return !text.contains(control) && text.contains(told);
}

bool isDate(const QString& text) {
    static const QRegularExpression form(R"(^\d{8}(\d\d){0,3}(\.\d+)?([+-]\d{4})?$)");
    // The pattern checks only digits and length; dayOf then refuses days that do not exist, such
    // as "20240230".
    return text.contains(form) && dayOf(text).isValid();
}

}  // namespace

// Holds the patterns and the shift of dates for one run over an object. The patterns are built
// once in the constructor, as Clean applies them to many values and calls itself for items.
class Anonymizer::Work {
public:
    explicit Work(const Anonymizer& rules) : m_rules(rules) {
        QStringList words, unspaced, numbers;
        for (const QString& word : rules.m_words)
            isUnspaced(word) ? unspaced << QRegularExpression::escape(word) : words << patternOf(word);
        // Longer words come first: "Jean-Pierre" before "Jean".
        std::sort(words.begin(), words.end(),
                  [](const QString& a, const QString& b) { return a.size() > b.size(); });
        for (const QString& number : rules.m_identities) numbers << QRegularExpression::escape(number);
        // No letter may adjoin the word, so "Ann" is not found in "Annual". A genitive is taken
        // along: "Miller's" becomes "***".
        m_words = anyOf(words, R"((?<![\p{L}\p{M}]))", R"((?:'?s)?(?![\p{L}\p{M}]))");
        m_unspaced = anyOf(unspaced, "", "");
        // A patient's number is not looked for inside of UIDs.
        m_numbers = anyOf(numbers, R"((?<![\p{L}\p{N}])(?<!\p{N}\.))", R"((?![\p{L}\p{N}])(?!\.\p{N}))");
        const QDate before = rules.m_studyDate;
        // One shift for all dates keeps the intervals between them. Without a new date, 2024-03-15
        // moves to 1 January of its year, which is -74 days. Without a valid study date `m_days`
        // stays unset, and `moved` empties complete dates.
        if (before.isValid())
            m_days = before.daysTo(rules.m_newStudyDate.isValid() ? rules.m_newStudyDate
                                                                  : QDate(before.year(), 1, 1));
    }

    // The order of the tests matters: removal comes before the exemption of group 0x0002, since
    // `goes` names elements of that group, and sequences come before the tests that use
    // `entry.tag`.
    void Clean(const TdcmHdrObj& object, Place& place) const {
        for (const TdcmHdrObj::Entry& entry : object.Entries()) {
            const TTagArray tag = entry.Tag();
            // Pixel data is left as it is and is not even read as text.
            if (tag.Group == 0x7FE0) continue;
            if (isRemoved(object, tag)) {
                remove(place, tag);
            } else if (tag.Group == 0x0002) {
                continue;
            } else if (entry.sequence) {
                changeItems(*entry.sequence, place,
                            [this](const TdcmHdrObj& item, Place& inside) { Clean(item, inside); });
            } else if (tag.Group % 2) {
                CleanOwn(*entry.tag, place);
            } else if (entry.tag->VrCode() == "UN") {
                CleanUnknown(*entry.tag, object.GetRootCharset(), place);
            } else {
                const QString before = object.ReadTagValue(tag),
                              after = NewValue(tag, entry.tag->VrCode(), before);
                // An unchanged value is not written, so the items around it need not be opened.
                if (after == before) continue;
                const QString set = object.GetRootCharset();
                // An object without a named character set gets one that CharacterSetOfUnnamed
                // derives from the element's old bytes.
                Put(place, tag, after, set.isEmpty() ? CharacterSetOfUnnamed(entry.tag->Value()) : set);
            }
        }
    }

    static void Put(Place& place, TTagArray tag, const QString& text, const QString& characterSet) {
        if (!place.open().PutAndInsertString(quint16(tag.Group), quint16(tag.Element),
                                             text.toStdU16String().c_str(),
                                             characterSet.toStdU16String().c_str(), true))
            throw Error(QString("(%1,%2) cannot be changed: ")
                            .arg(tag.Group, 4, 16, QChar('0'))
                            .arg(tag.Element, 4, 16, QChar('0')) +
                        QString::fromUtf16(place.open().GetLastError()));
    }

private:
    bool NamesPatient(const QString& text) const {
        // Names in spaced scripts are sought in the text without accents, the others in the
        // original, like in WithoutNames.
        return PlainText(text).letters.contains(m_words) || text.contains(m_unspaced) ||
               text.contains(m_numbers);
    }

    QString WithoutNames(QString text) const {
        // Numbers go first because this changes the length of the text. The places in `plain` are
        // valid only for the text it was made from.
        text.replace(m_numbers, mark);
        const PlainText plain(text);
        QList<QRegularExpressionMatch> names;
        // `prepend` puts the last match first. Replacing from the end backwards leaves the places
        // of the earlier matches correct.
        for (auto found = m_words.globalMatch(plain.letters); found.hasNext();) names.prepend(found.next());
        for (const QRegularExpressionMatch& name : std::as_const(names)) {
            // In "Für Müller" the match covers letters 4 to 10 of "Fur Muller", which are the same
            // places here, and the result is "Für ***".
            const qsizetype begin = plain.places[name.capturedStart()];
            text.replace(begin, plain.places[name.capturedEnd()] - begin, mark);
        }
        return text.replace(m_unspaced, mark);
    }

    // The value that an element gets in place of `value`. Empty values stay empty.
    QString NewValue(TTagArray tag, Vr vr, const QString& value) const {
        // The first rule that fits decides, so special elements come before the general rules for
        // their type.
        if (value.isEmpty() || contains(isEmptied, tag)) return {};
        if (tag == Tag::PatientID) return m_rules.m_names.patientId;
        if (tag == Tag::AccessionNumber) return m_rules.m_names.accessionNumber;
        // A person who bears one of the patient's names gets the patient's new name, for example
        // when it is repeated in another element. All other persons share one name.
        if (tag == Tag::PatientName || (vr == "PN" && NamesPatient(value))) return m_rules.m_names.patient;
        if (vr == "PN") return m_rules.m_names.otherPerson;
        if (contains(isMarked, tag)) return mark;
        // Comes before the shift of dates, so a birth date repeated in another element also
        // becomes 1 January of its year and does not reveal the original day.
        if (tag == Tag::PatientsBirthDate || m_rules.m_birthDates.contains(value))
            return firstDayOfYear(value);
        if (vr == "DA" || vr == "DT") return moved(value, m_days);
        // Texts of types that do not depend on the character set, such as UIDs and codes, pass
        // through unchanged.
        return vr.isEncodedText() && !contains(isNoText, tag) ? WithoutNames(value) : value;
    }

    static void PutOrRemove(Place& place, const TdcmTag& element, const QString& text) {
        // A value that the toolkit refuses is removed, so the old one cannot remain.
        if (text.isEmpty() ||
            !place.open().PutAndInsertAnsiString(quint16(element.Group()), quint16(element.Element()),
                                                 text.toUtf8().constData(), true))
            remove(place, {element.Group(), element.Element()});
    }

    // Takes names out of the suite's own private texts, which are in UTF-8.
    void CleanOwn(const TdcmTag& element, Place& place) const {
        const Vr vr = element.VrCode();
        // Type UN counts as text here, because a private element can lose its real type on its way
        // through other systems.
        if (vr.isBinary() && vr != "UN") return;
        const QString before = DecodeWithCharacterSet(element.Value(), "ISO_IR 192");
        const QString after = WithoutNames(before);
        if (after != before) PutOrRemove(place, element, after);
    }

    // Removes an element that the dictionary does not know when it seems to hold a name, in any character
    // set, or a date among other words. A date alone is moved.
    void CleanUnknown(const TdcmTag& element, const QString& characterSet, Place& place) const {
        // DICOM pads values to an even length with a blank or a zero byte, which would stop a date
        // from being recognised.
        QByteArray bytes = element.Value();
        while (bytes.endsWith('\0') || bytes.endsWith(' ')) bytes.chop(1);
        // The real character set is uncertain, so a hit in any of the readings counts. The first
        // one is used as the text of a date.
        const QStringList readings{QString::fromUtf8(bytes), QString::fromLatin1(bytes),
                                   DecodeWithCharacterSet(bytes, characterSet)};
        const auto any = [&](const auto& tells) {
            return std::any_of(readings.begin(), readings.end(), tells);
        };
        const bool namesPatient = any([this](const QString& text) { return NamesPatient(text); });
        // Most restrictive last: elements without any hit stay untouched, and so do hits in binary
        // numbers.
        if (!namesPatient && !any(tellsOfSomebody)) return;
        if (holdsNumbers(place.open(), quint16(element.Group()), quint16(element.Element()))) return;
        // A birth date alone matches the learned numbers, counts as naming the patient and is
        // removed. Another date such as "20240315" is moved, or removed if `m_days` is unset.
        const bool isMoved = !namesPatient && isDate(readings.first());
        PutOrRemove(place, element, isMoved ? moved(readings.first(), m_days) : QString());
    }

    // Only a reference, so a Work must not outlive its Anonymizer. Apply uses it as a temporary.
    const Anonymizer& m_rules;
    QRegularExpression m_words, m_unspaced, m_numbers;
    std::optional<qint64> m_days;
};

// The new names and numbers are made here and not in Apply, so that objects treated by the same
// instance still belong together.
Anonymizer::Anonymizer()
    : m_names{GenerateAnonymousName(), GenerateAnonymousID(), GenerateAnonymousID(),
              GenerateAnonymousName()} {}

// Can be called for several headers: words and numbers add up, while the first valid study date
// stays.
void Anonymizer::Learn(const TdcmHdrObj& header) {
    for (const TTagArray tag : {Tag::PatientName, Tag::OtherPatientNames, Tag::PatientsBirthName,
                                Tag::PatientsMothersBirthName, Tag::ResponsiblePerson})
        for (const QString& name : header.ReadTagValue(tag).split('\\'))
            for (const QString& word : wordsOf(name)) m_words << word;
    const auto addIdentity = [this](const QString& text) {
        // Shorter numbers would hit ordinary figures in texts. An ID such as "1234" is still
        // replaced in its own element, which NewValue recognises by its tag.
        if (text.size() >= 5) m_identities << text;
    };
    for (const TTagArray tag :
         {Tag::PatientID, Tag::OtherPatientIDs, Tag::AccessionNumber, Tag::PatientsTelephoneNumbers,
          Tag::PatientsAddress, Tag::MedicalRecordLocator, Tag::AdmissionID})
        for (const QString& text : header.ReadTagValue(tag).split('\\')) addIdentity(text.trimmed());
    // Items count from 1, and the loop ends at the first one that does not exist.
    for (int i = 1; const TdcmHdrObj* other = header.GetSubSequenceItem(Tag::OtherPatientIDsSequence, i); ++i)
        addIdentity(other->ReadTagValue(Tag::PatientID));
    const QString birth = header.ReadTagValue(Tag::PatientsBirthDate);
    if (const QDate day = dayOf(birth); day.isValid()) {
        // The value is kept as written, because NewValue compares it with whole values.
        m_birthDates << birth;
        // Texts can contain the birth date in many forms. 3 April 1957 is also sought as
        // "3.4.1957", "03.04.57" and "4/3/1957".
        for (const char* form : {"yyyyMMdd", "yyyy-MM-dd", "yyyy.MM.dd", "dd.MM.yyyy", "d.M.yyyy", "dd.MM.yy",
                                 "dd/MM/yyyy", "MM/dd/yyyy", "M/d/yyyy"})
            m_identities << day.toString(form);
    }
    // In order of preference: a later element counts only while no valid date has been found.
    for (const TTagArray tag :
         {Tag::StudyDate, Tag::SeriesDate, Tag::AcquisitionDate, Tag::ContentDate, Tag::InstanceCreationDate})
        if (!m_studyDate.isValid()) m_studyDate = dayOf(header.ReadTagValue(tag));
}

void Anonymizer::Apply(const TdcmHdrObj& header, IDcmDataset& dataset) const {
    Place top(dataset);
    // Comes first, since it also removes what is left of an earlier anonymization in group 0x0012,
    // where new values are written below.
    Work(*this).Clean(header, top);
    // Behind the pixels lie signatures, which are no longer valid, and padding.
    for (const quint16 last : {quint16(0xFFFA), quint16(0xFFFC)})
        if (dataset.TagExists(last, last, false)) dataset.FindAndDeleteElement(last, last, false, false);
    const QString characterSet = header.GetRootCharset();
    // Written whether or not Clean has met them, as NewValue leaves empty values empty and cannot
    // add missing elements.
    for (const auto& [tag, text] : {std::pair{Tag::PatientName, m_names.patient},
                                    {Tag::PatientID, m_names.patientId},
                                    {Tag::AccessionNumber, m_names.accessionNumber}})
        Work::Put(top, tag, text, characterSet);
    // The bytes of an enclosed document are not searched for names, so the object must not claim
    // that the identity is removed.
    if (HoldsDocument(header)) return;
    Work::Put(top, {0x0012, 0x0062}, "YES", {});
    Work::Put(top, {0x0012, 0x0063}, "Names, numbers and dates; text in the pixels stays", {});
}

bool Anonymizer::TellsOfFormerPatient(TTagArray tag, bool isInItem) {
    constexpr int patientGroup = 0x0010, comments = 0x4000;
    // In items the whole patient group goes. At the top only the age goes here; the name, the ID
    // and the others in `stays` are kept by the next test.
    if (tag.Group == patientGroup && (isInItem || tag == Tag::PatientsAge)) return true;
    if (contains(closedGroups, tag.Group)) return !contains(stays, tag);
    // Element 0x4000 holds comments in several even groups, for example those of an image or an
    // overlay.
    return (tag.Group % 2 == 0 && tag.Element == comments) || contains(furtherComments, tag);
}

void Anonymizer::ForgetPatient(const TdcmHdrObj& header, IDcmDataset& dataset) {
    Place top(dataset);
    forgetPatient(header, top);
}

bool Anonymizer::HoldsDocument(const TdcmHdrObj& header) {
    return header.TagExists(Tag::EncapsulatedDocument);
}
