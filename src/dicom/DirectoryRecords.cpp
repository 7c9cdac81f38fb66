/*
 * Builds the patient, study, series and image level records of a DICOMDIR from one object. Each
 * level starts with Begin, which writes the record's type and character set, and then adds its
 * keys, copied from the object or replaced by a fallback. At the image level the SOP class selects
 * the type and the further keys from the table in kindOf. The study's date and time are a ranked
 * moment, so that the results of several objects can be compared. The object is shared by all
 * steps, and FillImage adds a transfer syntax to it when it has none.
 */
#include "dicom/DirectoryRecords.h"

#include <QDateTime>
#include <algorithm>
#include <vector>

#include "dicom/DicomDates.h"
#include "dicom/EncodedTexts.h"

namespace {

constexpr TTagArray characterSet{0x0008, 0x0005};
constexpr TTagArray studyDate{0x0008, 0x0020}, studyTime{0x0008, 0x0030};
constexpr TTagArray patientId{0x0010, 0x0020};
constexpr TTagArray sopClass{0x0008, 0x0016}, sopInstance{0x0008, 0x0018}, transferSyntax{0x0002, 0x0010};

// What the record gets for a key that the object lacks.
enum class Otherwise { Nothing, Empty, Date, Time, One, Label };

// A tag to copy and what to do without it. FillKey carries this out.
struct Key {
    TTagArray tag;
    Otherwise otherwise;
};

constexpr Key contentDate{{0x0008, 0x0023}, Otherwise::Date}, contentTime{{0x0008, 0x0033}, Otherwise::Time};
constexpr Key conceptName{{0x0040, 0xA043}, Otherwise::Nothing};
constexpr Key contentLabel{{0x0070, 0x0080}, Otherwise::Label},
    contentDescription{{0x0070, 0x0081}, Otherwise::Empty}, creator{{0x0070, 0x0084}, Otherwise::Empty};

// A kind of record, the objects that get it, and its keys beside the common ones.
struct RecordKind {
    const char* type;
    std::vector<const char*> classes;  // SOP classes without storageRoot; "88." means all that begin so
    std::vector<Key> keys;
};

// The part that storage SOP classes have in common. The table below lists only what follows it.
constexpr QLatin1StringView storageRoot("1.2.840.10008.5.1.4.1.1.");

// Finds the kind of record for a SOP class. The first match wins, so "88.59" must stand before
// "88.", which would otherwise take key objects for reports. The result refers to a static table
// and stays valid.
const RecordKind& kindOf(const QString& sopClassUid) {
    static const std::vector<Key> labelled{contentDate, contentTime, contentLabel, contentDescription,
                                           creator};
    // The last entry is also the fallback for classes that match nothing, so IMAGE has to stay at
    // the end.
    static const RecordKind kinds[] = {
        {"KEY OBJECT DOC", {"88.59"}, {contentDate, contentTime, conceptName}},
        {"SR DOCUMENT",
         {"88."},
         {{{0x0040, 0xA491}, Otherwise::Nothing},
          {{0x0040, 0xA493}, Otherwise::Nothing},
          contentDate,
          contentTime,
          conceptName}},
        {"PRESENTATION",
         {"11."},
         {contentLabel,
          contentDescription,
          {{0x0070, 0x0082}, Otherwise::Date},
          {{0x0070, 0x0083}, Otherwise::Time},
          creator,
          {{0x0008, 0x1115}, Otherwise::Nothing},
          {{0x0070, 0x0402}, Otherwise::Nothing}}},
        {"ENCAP DOC",
         {"104."},
         {{{0x0008, 0x0023}, Otherwise::Empty},
          {{0x0008, 0x0033}, Otherwise::Empty},
          {{0x0040, 0xA043}, Otherwise::Empty},
          {{0x0042, 0x0010}, Otherwise::Empty},
          {{0x0040, 0xE001}, Otherwise::Nothing},
          {{0x0042, 0x0012}, Otherwise::Nothing}}},
        {"WAVEFORM", {"9."}, {contentDate, contentTime}},
        {"RT DOSE",
         {"481.2"},
         {{{0x3004, 0x000A}, Otherwise::Label}, {{0x3004, 0x0006}, Otherwise::Nothing}}},
        {"RT STRUCTURE SET",
         {"481.3"},
         {{{0x3006, 0x0002}, Otherwise::Label},
          {{0x3006, 0x0008}, Otherwise::Empty},
          {{0x3006, 0x0009}, Otherwise::Empty}}},
        {"RT PLAN",
         {"481.5", "481.8"},
         {{{0x300A, 0x0002}, Otherwise::Label},
          {{0x300A, 0x0006}, Otherwise::Empty},
          {{0x300A, 0x0007}, Otherwise::Empty}}},
        {"RT TREAT RECORD",
         {"481.4", "481.6", "481.7", "481.9"},
         {{{0x3008, 0x0250}, Otherwise::Empty}, {{0x3008, 0x0251}, Otherwise::Empty}}},
        {"SPECTROSCOPY",
         {"4.2"},
         {{{0x0008, 0x0008}, Otherwise::Nothing},
          contentDate,
          contentTime,
          {{0x0008, 0x9092}, Otherwise::Nothing},
          {{0x0028, 0x0008}, Otherwise::One},
          {{0x0028, 0x0010}, Otherwise::One},
          {{0x0028, 0x0011}, Otherwise::One},
          {{0x0028, 0x9001}, Otherwise::One},
          {{0x0028, 0x9002}, Otherwise::One}}},
        {"RAW DATA", {"66"}, {contentDate, contentTime}},
        {"REGISTRATION", {"66.1", "66.3"}, labelled},
        {"FIDUCIAL", {"66.2"}, labelled},
        {"SURFACE", {"66.5"}, labelled},
        {"TRACT", {"66.6"}, labelled},
        {"VALUE MAP", {"67"}, labelled},
        {"STEREOMETRIC", {"77.1.5.3"}, {}},
        // The number of frames tells a viewer that a file is a film, without reading it.
        {"IMAGE", {""}, {{{0x0008, 0x0008}, Otherwise::Empty}, {{0x0028, 0x0008}, Otherwise::Nothing}}},
    };
    // A UID outside the storage root becomes "?", which no entry matches, so it ends as IMAGE. The
    // UID of a key object, with "88.59" after the root, is cut to just that.
    const QString name =
        sopClassUid.startsWith(storageRoot) ? sopClassUid.mid(storageRoot.size()) : QString("?");
    for (const RecordKind& kind : kinds)
        for (const char* entry : kind.classes) {
            const QLatin1StringView own(entry);
            // An entry that ends in a dot is a prefix, any other must match in full. So "88.11" is
            // found by "88.", while "66.1" is not taken by "66" and reaches REGISTRATION.
            if (own.endsWith(QLatin1Char('.')) ? name.startsWith(own) : name == own) return kind;
        }
    return kinds[std::size(kinds) - 1];
}

bool isSecondaryCapture(const QString& sopClassUid) {
    constexpr QLatin1StringView oneFrame("1.2.840.10008.5.1.4.1.1.7"), more("1.2.840.10008.5.1.4.1.1.7.");
    return sopClassUid == oneFrame || sopClassUid.startsWith(more);
}

QString missing(const QString& name) {
    return "Warning: missing or empty " + name + " attribute. This is a Type I attribute in DICOMDIR. ";
}

}  // namespace

// Every record starts here. The character set goes in because Copy passes on stored bytes, which a
// reader can decode only with the set they were written in.
void DirectoryRecords::Begin(TdcmHdrObj& record, const QByteArray& type) {
    record.AddTag({0x0004, 0x1430}, type);
    if (const QByteArray set = CharacterSetOfCopies(m_dataset); !set.isEmpty())
        record.AddTag(characterSet, set);
}

// Copies one element, a sequence with all its items or else a plain value. An element that the
// object lacks is still added, with an empty value, so callers that want to leave the key out must
// check first.
void DirectoryRecords::Copy(TdcmHdrObj& record, TTagArray tag) {
    const ElementRef source = m_dataset.GetObject(tag);
    if (source.sequence) {
        TdcmHdrObj* copy = record.AddSequence(tag);
        // Items are counted from 1.
        for (int i = 1; copy && i <= source.sequence->ItemsCount(); ++i)
            copy->AddItem()->AddTags(*source.sequence->GetSequenceItem(i));
        return;
    }
    QByteArray value = source.tag ? source.tag->Value() : QByteArray();
    while (value.endsWith('\0')) value.chop(1);  // some makers fill texts up with zeros
    record.AddTag(tag, value);
}

// For keys that must have a value: the warning is given only when the object has none and the
// given value takes its place.
void DirectoryRecords::CopyOr(TdcmHdrObj& record, TTagArray tag, const QByteArray& value,
                              const QString& warning) {
    if (!IsEmpty(tag)) return Copy(record, tag);
    m_warn(warning);
    record.AddTag(tag, value);
}

// The id comes from the caller and can differ from the one in the object.
void DirectoryRecords::FillPatient(TdcmHdrObj& record, const QString& id) {
    Begin(record, "PATIENT");
    Copy(record, {0x0010, 0x0010});
    // For the same id the stored bytes are copied, which keeps them in the object's character set.
    // Only a different id is encoded anew.
    if (id == m_dataset.ReadTagValue(patientId))
        Copy(record, patientId);
    else
        record.AddTag(patientId, id.toLatin1());
    Copy(record, {0x0010, 0x0030});
    Copy(record, {0x0010, 0x0040});
}

// Reads one pair of date and time. An unreadable date gives a moment with an empty date, which the
// caller takes as "none"; an unreadable time alone counts as midnight. Both are encoded anew, so
// that moments compare correctly as bytes even if the object wrote them in different forms.
DirectoryRecords::StudyMoment DirectoryRecords::Moment(StudyMoment::Source source, TTagArray date,
                                                       TTagArray time) const {
    QDate day;
    QTime clock;
    if (!TryDicomDateToDate(m_dataset.ReadTagValue(date), day)) return {};
    const bool hasTime = TryDicomTimeToTime(m_dataset.ReadTagValue(time), clock);
    return {source, EncodeDicomDate(day).toLatin1(),
            hasTime ? EncodeDicomTime(clock).toLatin1() : QByteArray("000000")};
}

// A filled study date settles the matter and is returned as stored. Otherwise the search starts
// from the current time, the lowest rank, and each date found in the object can only improve on
// it.
DirectoryRecords::StudyMoment DirectoryRecords::MomentOfStudy() const {
    // Without a study time the creation time of the instance stands in, and without that midnight.
    const TTagArray clock = IsEmpty(studyTime) ? TTagArray{0x0008, 0x0013} : studyTime;
    if (!IsEmpty(studyDate))
        return {StudyMoment::Study, m_dataset.ReadTagValueAsANSIString(studyDate),
                IsEmpty(clock) ? "000000" : m_dataset.ReadTagValueAsANSIString(clock)};
    const QDateTime now = QDateTime::currentDateTime();
    StudyMoment moment{StudyMoment::Now, EncodeDicomDate(now.date()).toLatin1(),
                       EncodeDicomTime(now.time()).toLatin1()};
    const auto consider = [&](StudyMoment::Source source, TTagArray date, TTagArray time) {
        // The source is compared before the date. A creation date of 20240131 therefore loses to a
        // series date of 20240202, although that is later, but between that and an acquisition
        // date of 20240201 the acquisition wins.
        if (const StudyMoment other = Moment(source, date, time); !other.date.isEmpty())
            moment = std::min(moment, other);
    };
    consider(StudyMoment::Creation, {0x0008, 0x0012}, {0x0008, 0x0013});
    // The dates below tell the time of the study only in images from a device. Captures, reports and the like
    // can be made years later.
    const QString uid = m_dataset.ReadTagValue(sopClass);
    // IMAGE is also the kind of unknown classes, so their series, acquisition and content dates
    // count as well.
    if (kindOf(uid).type == QLatin1String("IMAGE") && !isSecondaryCapture(uid)) {
        consider(StudyMoment::Device, {0x0008, 0x0021}, {0x0008, 0x0031});
        consider(StudyMoment::Device, {0x0008, 0x0022}, {0x0008, 0x0032});
        consider(StudyMoment::Device, {0x0008, 0x0023}, {0x0008, 0x0033});
    }
    return moment;
}

// Needs no object, so a caller that has compared the moments of several objects can write the
// smallest one.
void DirectoryRecords::WriteMoment(TdcmHdrObj& record, const StudyMoment& moment) {
    record.AddTag(studyDate, moment.date);
    record.AddTag(studyTime, moment.time);
}

// Warns when the date is not the object's own study date, and names the source used.
void DirectoryRecords::FillStudy(TdcmHdrObj& record) {
    Begin(record, "STUDY");
    const StudyMoment moment = MomentOfStudy();
    if (moment.source != StudyMoment::Study) {
        // Indexed by StudyMoment::Source, so the texts must keep the order of that enum. The first
        // is never read, since Study is excluded above.
        const char* const sources[] = {"", "that of its images", "that of its creation", "the current one"};
        m_warn(missing("StudyDate") + "Using " + sources[moment.source] + " instead.");
    }
    WriteMoment(record, moment);
    for (const TTagArray tag :
         {TTagArray{0x0008, 0x0050}, {0x0008, 0x0090}, {0x0008, 0x1030}, {0x0020, 0x000D}})
        Copy(record, tag);
    // The cast keeps the low 32 bits of the milliseconds, at most 4294967295. With the five
    // letters in front the ID has at most 15 characters.
    const auto ticks = quint32(QDateTime::currentMSecsSinceEpoch());  // 10 digits; 16 letters are allowed
    CopyOr(record, {0x0020, 0x0010}, "STUDY" + QByteArray::number(ticks),
           missing("StudyID") + "Creating bogus value.");
}

// A missing modality is guessed and a missing number becomes 1, but a series without its UID
// cannot be identified, so that is reported as an error.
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
                                {0x0008, 0x0080},
                                {0x0020, 0x000E}})
        Copy(record, tag);
    // Whether the work ends here is up to the callback: if it throws, the record stays unfinished,
    // and if it returns, filling goes on.
    if (IsEmpty({0x0020, 0x000E}))
        m_refuse(
            "Error in dataset: missing or emtpy SeriesInstanceUID. This is a Type I attribute in DICOMDIR. "
            "Record can not be added to DICOMDIR.");
    CopyOr(record, {0x0020, 0x0011}, "1", missing("SeriesNumber") + "Inventing number.");
}

// Fills the record of the object itself, whatever its kind. The keys of the kind come after the
// reference to the file, and the report keys last, because they depend on what the loop has added.
void DirectoryRecords::FillImage(TdcmHdrObj& record, const QString& referencedFileId) {
    const QString uid = m_dataset.ReadTagValue(sopClass);
    const RecordKind& kind = kindOf(uid);
    Begin(record, kind.type);
    CopyOr(record, {0x0020, 0x0013}, "1", missing("InstanceNumber") + "Inventing number.");
    FillFileId(record, referencedFileId);
    Reference(record, {0x0004, 0x1510}, sopClass, "SOPClassUID", "SOPClass");
    Reference(record, {0x0004, 0x1511}, sopInstance, "SOPInstanceUID", "SOPInstance");
    // Explicit VR Little Endian is written into the object itself, so that the object and its
    // record name the same transfer syntax.
    if (IsEmpty(transferSyntax)) m_dataset.AddTag(transferSyntax, "1.2.840.10008.1.2.1");
    record.AddTag({0x0004, 0x1512}, m_dataset.ReadTagValueAsANSIString(transferSyntax));
    // The enum is known only in this source file, so the header declares the parameter as int and
    // FillKey casts it back.
    for (const Key& key : kind.keys) FillKey(record, key.tag, int(key.otherwise));
    // The concept name is the title of a document. Only the kinds that list it can have it in the
    // record, so images and plans skip this step.
    if (record.TagExists(conceptName.tag)) FillReportKeys(record);
}

// Copies a UID that identifies the referenced object. The name and target serve only the error
// message; no value is invented here, as it would point to nothing.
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
            "can not be included to DICOMDIR.");
    // toUpper changes only the letters a to z, so the text stays UTF-8.
    const QByteArray id = referencedFileId.toUtf8().toUpper().replace('/', '\\');
    // A component of a file ID may have 8 characters. "dicom/st1/image00001" becomes
    // "DICOM\ST1\IMAGE00001", and its last part, with 10, causes a warning. The size is counted in
    // UTF-8 bytes, and the ID is added at full length all the same.
    for (const QByteArray& component : id.split('\\'))
        if (component.size() > 8)
            m_warn("Warning: ReferencedFileID component's lenght > 8 characters. Affected value: " +
                   QString::fromUtf8(id) + '.');
    record.AddTag({0x0004, 0x1500}, id);
}

// Fills a key of the record. When the object lacks the value, `otherwise` says what the key gets.
void DirectoryRecords::FillKey(TdcmHdrObj& record, TTagArray tag, int otherwise) {
    // A sequence counts as filled even when it has no text of its own to read.
    const bool isFilled = !IsEmpty(tag) || m_dataset.GetObject(tag).sequence;
    // For Empty, Copy does the right thing without a value too: it adds the key with nothing in
    // it.
    if (isFilled || Otherwise(otherwise) == Otherwise::Empty) return Copy(record, tag);
    const QDateTime now = QDateTime::currentDateTime();
    // The first filled element of the list wins, and the current date or time is the last resort.
    const auto firstOf = [&](std::initializer_list<TTagArray> sources, const QString& last) {
        for (const TTagArray source : sources)
            if (!IsEmpty(source)) return m_dataset.ReadTagValueAsANSIString(source);
        return last.toLatin1();
    };
    switch (Otherwise(otherwise)) {
        case Otherwise::Date:
            // The creation date comes first, then those of the series and the study. The times
            // below follow the same order, so that a date and its time tend to come from the same
            // event.
            record.AddTag(tag, firstOf({{0x0008, 0x0012}, {0x0008, 0x0021}, {0x0008, 0x0020}},
                                       EncodeDicomDate(now.date())));
            return;
        case Otherwise::Time:
            record.AddTag(tag, firstOf({{0x0008, 0x0013}, {0x0008, 0x0031}, {0x0008, 0x0030}},
                                       EncodeDicomTime(now.time())));
            return;
        case Otherwise::One:
            record.AddTag(tag, "1");
            return;
        case Otherwise::Label:
            record.AddTag(tag, "UNNAMED");
            return;
        // Nothing ends here, and the key stays out of the record.
        default:
            return;
    }
}

// Adds the time when a report was last verified, and the content items that belong to its title.
void DirectoryRecords::FillReportKeys(TdcmHdrObj& record) {
    // Only the first observer is read, and its time counts only if the report is flagged as
    // verified.
    const TdcmHdrObj* observer = m_dataset.GetSubSequenceItem({0x0040, 0xA073}, 1);
    if (observer && m_dataset.ReadTagValue(0x0040, 0xA493) == "VERIFIED")
        record.AddTag({0x0040, 0xA030}, observer->ReadTagValueAsANSIString({0x0040, 0xA030}));
    constexpr TTagArray content{0x0040, 0xA730};
    const TdcmHdrObj* items = m_dataset.GetObject(content).sequence;
    for (int i = 1; items && i <= items->ItemsCount(); ++i) {
        const TdcmHdrObj& item = *items->GetSequenceItem(i);
        // Of the content, only the items directly below the root that modify the title are taken
        // over, each with all its tags. The findings of the report stay out of the directory.
        if (item.ReadTagValue(0x0040, 0xA010) == "HAS CONCEPT MOD")
            record.AddSequence(content)->AddItem()->AddTags(item);
    }
}
