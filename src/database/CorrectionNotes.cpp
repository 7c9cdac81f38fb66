#include "database/CorrectionNotes.h"

#include <QCryptographicHash>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMap>
#include <algorithm>

#include "core/Files.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "database/DatabaseFile.h"
#include "database/HeaderClass.h"
#include "database/PresentationStateFiles.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"

namespace {

constexpr char fileName[] = ".corrected";

// The hash of a name or ID, salted with the object's own study, so that no list of hashes reveals it.
QString hashOf(const QString& study, TTagArray tag, const QString& text) {
    const QString salted =
        study + '\n' + QString::number(tag.Element) + '\n' + StripTrailingCarets(text).toUpper();
    return QCryptographicHash::hash(salted.toUtf8(), QCryptographicHash::Sha256).toHex();
}

// The form of a word in notes of earlier versions, for which "O'CONNOR" and "OCONNOR" are different names.
QString formerForm(const QString& word) {
    return PlainLetters(word.simplified()).replace("AE", "A").replace("OE", "O").replace("UE", "U");
}

QJsonArray toJson(const QSet<QString>& texts) {
    return QJsonArray::fromStringList(QStringList(texts.begin(), texts.end()));
}

QSet<QString> textsOf(const QJsonValue& values) {
    QSet<QString> texts;
    for (const QJsonValue& value : values.toArray()) texts << value.toString();
    return texts;
}

// What has been corrected in a series, or in all series that have no entry of their own.
struct Entry {
    QSet<QString> known;              // hashes of former names and IDs
    QMap<TTagArray, QString> values;  // the corrected elements with their present values
    bool isAnonymous = false, keepsDocuments = false;
    QString otherPerson;  // when anonymous: the name that replaces those of all people but the patient

    // Whether a corrected object had this name and ID. One of the two is enough when the study is anonymous.
    // `study`: the UID of the study that the arriving object names.
    bool Knows(const QString& study, const PatientIdentity& patient) const {
        const auto isKnown = [&](TTagArray tag, const QString& text) {
            return known.contains(hashOf(study, tag, text));
        };
        const bool id = isKnown(Tag::PatientID, patient.id),
                   name = isKnown(Tag::PatientName, ComparableName(patient.name)) ||
                          isKnown(Tag::PatientName, ComparableName(patient.name, formerForm)) ||
                          // The first versions hashed the name as it is.
                          isKnown(Tag::PatientName, patient.name);
        if (!isAnonymous) return name && id;
        return (name && !patient.name.isEmpty()) || (id && !patient.id.isEmpty());
    }
    bool IsMetBy(const TdcmHdrObj& header) const {
        for (auto value = values.begin(); value != values.end(); ++value)
            if (header.ReadTagValue(value.key()) != *value) return false;
        return true;
    }
    // Adds a correction to the entry. `copy`: one of the corrected objects. `series`: their former series, or
    // none for the entry of all others.
    void Update(const ModificationOrder& order, const QSet<QString>& names, const TdcmHdrObj& copy,
                const QString& series = {}) {
        QSet<QString> gone = names;
        // When a study gets a former patient back, the one whom a correction had put in his place is not
        // noted, since the device may later correct the study to just that one. A study that gets another UID
        // needs all names: images that come under one that is not noted would be refused.
        if (order.newStudyUid == order.studyUid && Knows(order.studyUid, PatientIdentity::Of(copy)))
            gone -= {hashOf(order.studyUid, Tag::PatientName, ComparableName(values.value(Tag::PatientName))),
                     hashOf(order.studyUid, Tag::PatientID, values.value(Tag::PatientID))};
        known += gone;
        for (const ModifiedElement& element : order.elements)
            if (element.series.isEmpty() || element.series == series) values[element.tag];
        if (!order.characterSet.isEmpty()) values[Tag::SpecificCharacterSet];
        if (order.anonymizer) {
            isAnonymous = true;
            keepsDocuments = order.keepDocuments;
            otherPerson = order.anonymizer->NewNames().otherPerson;
            for (const TTagArray tag :
                 {Tag::PatientName, Tag::PatientID, Tag::AccessionNumber, Tag::StudyDate})
                values[tag];
        }
        for (const TTagArray tag : values.keys())
            if (isAnonymous && !copy.TagExists(tag))
                values.remove(tag);
            else
                values[tag] = copy.ReadTagValue(tag);
    }
};

QJsonObject toJson(const Entry& entry) {
    QJsonArray values;
    for (auto value = entry.values.begin(); value != entry.values.end(); ++value)
        values << QJsonArray{value.key().Group, value.key().Element, *value};
    QJsonObject json{{"known", toJson(entry.known)}, {"values", values}};
    if (entry.isAnonymous)
        json["anonymous"] =
            QJsonObject{{"otherPerson", entry.otherPerson}, {"keepsDocuments", entry.keepsDocuments}};
    return json;
}

Entry entryOf(const QJsonObject& json) {
    const QJsonObject anonymous = json["anonymous"].toObject();
    Entry entry{.known = textsOf(json["known"]),
                .values = {},
                .isAnonymous = !anonymous.isEmpty(),
                .keepsDocuments = anonymous["keepsDocuments"].toBool(),
                .otherPerson = anonymous["otherPerson"].toString()};
    for (const QJsonValue& value : json["values"].toArray())
        entry.values[{value[0].toInt(), value[1].toInt()}] = value[2].toString();
    return entry;
}

struct Note {
    QMap<QString, Entry> entries;  // by the UID with which a series arrives; "" stands for all other series
    QSet<QString> changedSingly;   // UIDs of objects that were corrected without the rest of their series

    // The entry of a series. `series`: the UID with which its objects arrive, or the one that it has now.
    Entry Of(const QString& series) const {
        return entries.value(entries.contains(series) ? series : KeysOf(series).value(0));
    }
    // The UIDs with which objects of this series arrive. They differ from its own when a correction has
    // changed that.
    QStringList KeysOf(const QString& series) const {
        QStringList keys;
        for (auto entry = entries.begin(); entry != entries.end(); ++entry)
            if (!entry.key().isEmpty() && entry->values.value(Tag::SeriesInstanceUID, entry.key()) == series)
                keys << entry.key();
        return keys;
    }
    bool IsEmpty() const { return entries.isEmpty() && changedSingly.isEmpty(); }
};

// Reads the file of a study's notes. Throws DamagedNote.
Note read(const QString& path) {
    constexpr qint64 longest = 64 << 20;
    Note note;
    const QFileInfo found(path);
    if (path.isEmpty() || !found.exists()) return note;
    QFile file(path);
    QJsonObject json;
    if (found.isFile() && found.size() <= longest && file.open(QIODevice::ReadOnly))
        json = QJsonDocument::fromJson(file.readAll()).object();
    if (json.isEmpty()) throw DamagedNote(path);
    const QJsonObject entries = json["series"].toObject();
    for (auto entry = entries.begin(); entry != entries.end(); ++entry)
        note.entries[entry.key()] = entryOf(entry->toObject());
    note.changedSingly = textsOf(json["changedSingly"]);
    return note;
}

QByteArray textOf(const Note& note) {
    QJsonObject entries;
    for (auto entry = note.entries.begin(); entry != note.entries.end(); ++entry)
        entries[entry.key()] = toJson(*entry);
    return QJsonDocument(QJsonObject{{"series", entries}, {"changedSingly", toJson(note.changedSingly)}})
        .toJson(QJsonDocument::Compact);
}

// Whether a series is in this folder. A killed program can leave the empty folder of a series that has moved
// away.
bool holdsObjects(const QString& seriesFolder) {
    return QFileInfo::exists(seriesFolder) && !QDir(seriesFolder).isEmpty(QDir::Files);
}

// Whether archive and image box name different patients. Also true when only one of them has a name, or only
// one has an ID, since a correction can remove these or give them to an emergency patient. Another birth
// date, or another ID for the same name, is no difference.
bool isOthers(const PatientIdentity& row, PatientIdentity stored) {
    const auto differ = [&] {
        return ComparableName(row.name).isEmpty() != ComparableName(stored.name).isEmpty() ||
               row.id.trimmed().isEmpty() != stored.id.trimmed().isEmpty() ||
               Compare(row, stored) >= PatientMatch::Renamed;
    };
    if (!differ()) return false;
    // Archives leave out letters that their character set lacks: "UKASZ" for "ŁUKASZ".
    stored.name.removeIf([](QChar letter) { return letter > QChar(0xFF); });
    return differ();
}

}  // namespace

CorrectionNotes CorrectionNotes::Here() {
    const TSQLiteConnection* connection = TSQLiteConnection::GetInstance();
    return {connection->Box(), connection->DatabaseDir()};
}

QString CorrectionNotes::NoteOf(const QString& study) const {
    const QString folder = m_box.studyFolder(study);
    return folder.isEmpty() ? QString() : folder + fileName;
}

QString CorrectionNotes::StudyWith(const QString& study, const QString& series, const QString& object) const {
    return StudiesWith(m_databaseFolder, {series}, object).value(series, study);
}

bool CorrectionNotes::HasNoteFor(const QString& study, const QString& series) const {
    const QString folder = m_box.seriesFolder(study, series);
    if (folder.isEmpty()) return false;
    return QFileInfo::exists(NoteOf(holdsObjects(folder) ? study : StudyWith(study, series)));
}

std::optional<ModificationOrder> CorrectionNotes::ChangesFor(const TdcmHdrObj& header) const {
    if (!header.IsValid()) return {};
    const QString study = header.ReadTagValue(Tag::StudyInstanceUID),
                  series = header.ReadTagValue(Tag::SeriesInstanceUID),
                  object = header.ReadTagValue(Tag::SOPInstanceUID),
                  place = m_box.imageFile(study, series, object);
    if (place.isEmpty()) return {};
    // A series folder with objects shows that the series is here, unless the file itself is in it.
    const bool isInPlace = header.FileName() == place;
    const bool isHere = !isInPlace && holdsObjects(m_box.seriesFolder(study, series));
    const QString owner = isHere ? study : StudyWith(study, series, object);
    const Note note = read(NoteOf(owner));
    const Entry entry = note.Of(series);
    // An arriving object is always written anew, so that one sent again equals the stored one to the byte.
    const bool isDone =
        isInPlace && (note.changedSingly.contains(object) || (owner == study && entry.IsMetBy(header)));
    if (isDone || !entry.Knows(study, PatientIdentity::Of(header))) return {};

    ModificationOrder order;
    order.studyUid = study;
    order.newStudyUid = owner;
    order.series = {series};
    order.acceptLostTexts = true;  // nobody can be asked
    for (auto value = entry.values.begin(); value != entry.values.end(); ++value)
        if (value.key() == Tag::SeriesInstanceUID)
            order.newUids[series] = *value;
        else if (value.key() == Tag::SpecificCharacterSet)
            order.characterSet = *value;
        else
            order.elements << ModifiedElement{value.key(), {}, *value};
    // An image that was not here when the side was corrected can show the other one.
    if (const auto side = entry.values.constFind(Tag::Laterality); side != entry.values.constEnd()) {
        const TdcmHdrObj stored(m_box.imageFile(owner, order.newUids.value(series, series), object));
        order.keepImageSides = SidesOfImage(stored) != QSet{*side};
    }
    if (entry.isAnonymous) {
        order.keepDocuments = entry.keepsDocuments;
        order.anonymizer.emplace();
        order.anonymizer->SetNames({entry.values[Tag::PatientName], entry.values[Tag::PatientID],
                                    entry.values[Tag::AccessionNumber], entry.otherPerson});
        order.anonymizer->SetNewStudyDate(QDate::fromString(entry.values[Tag::StudyDate], "yyyyMMdd"));
        order.anonymizer->Learn(header);
    }
    return order;
}

bool CorrectionNotes::IsOutdated(const QString& file) const {
    return QFileInfo::exists(NoteOf(m_box.uidsOf(file).study)) && ChangesFor(TdcmHdrObj(file));
}

bool CorrectionNotes::Correct(const QString& file, const QString& copy, IDcmDataset* workspace) const {
    const TdcmHdrObj header(file);
    const std::optional<ModificationOrder> order = ChangesFor(header);
    if (!order) return false;
    if (order->anonymizer && !order->keepDocuments && Anonymizer::HoldsDocument(header)) {
        const Anonymizer::Names& names = order->anonymizer->NewNames();
        const bool wasMadeHere = header.ReadTagValue(Tag::PatientName) == names.patient &&
                                 header.ReadTagValue(Tag::PatientID) == names.patientId;
        if (!wasMadeHere) throw RefusedDocument();
    }
    ModifiedCopies(*order, workspace).Write(file, copy);
    return true;
}

bool CorrectionNotes::MustStay(const QString& file) const {
    const ImageBox::Uids uids = m_box.uidsOf(file);
    // Earlier versions put a mark into the folder of the series.
    if (QFileInfo::exists(m_box.seriesFolder(uids.study, uids.series) + fileName)) return true;
    const QString path = NoteOf(uids.study);
    if (!QFileInfo::exists(path)) return false;
    const Note note = read(path);
    const Entry entry = note.Of(uids.series);
    if (note.changedSingly.contains(uids.sop)) return true;
    if (!entry.isAnonymous) return false;
    const TdcmHdrObj header(file);
    return header.ReadTagValue(Tag::PatientName) == entry.values[Tag::PatientName] &&
           header.ReadTagValue(Tag::PatientID) == entry.values[Tag::PatientID];
}

std::optional<TStudyInfo> CorrectionNotes::StoredAsOther(const TStudyInfo& study, const QString& place,
                                                         bool madeHere) const {
    const QString folder = m_box.studyFolder(place);
    if (folder.isEmpty()) return {};
    QStringList replaced;
    if (madeHere) replaced = PresentationStateFiles::replacedBy(m_box.presentationStates(place));
    for (const QString& series : QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        if (madeHere && !IsOwnUID(series)) continue;
        TStudyInfo stored;
        const auto isOther = [&] {
            for (QDirIterator files(folder + series, {"*.dcm"}, QDir::Files); files.hasNext();) {
                const QString file = files.next();
                if (replaced.contains(QFileInfo(file).completeBaseName())) continue;
                stored = {};
                if (THeaderClass().ReadObjectHeader(file, stored) &&
                    isOthers(study.Patient(), stored.Patient()))
                    return true;
                // Findings of one series can be from before and after the device has corrected the patient.
                if (!madeHere) return false;
            }
            return false;
        };
        if (!isOther()) continue;
        if (madeHere) return stored;
        try {
            // The entries of all series count, since any series can have joined the study later.
            const PatientIdentity patient{DisplayNameToPN(study.PatientName), study.PatientID, {}};
            for (const Entry& entry : read(NoteOf(place)).entries)
                if (entry.Knows(study.StudyInstanceUID, patient)) return {};
        } catch (const DamagedNote&) {
            // A damaged note cannot explain the other patient.
        }
        return stored;
    }
    return {};
}

bool CorrectionNotes::IsOfCopy(const TStudyInfo& ofArchive, const TStudyInfo& stored) {
    const auto lacks = [&](QString TStudyInfo::*value) {
        return (ofArchive.*value).trimmed().isEmpty() && !(stored.*value).trimmed().isEmpty();
    };
    const bool isOtherId = ofArchive.PatientID.trimmed().toUpper() != stored.PatientID.trimmed().toUpper();
    return lacks(&TStudyInfo::PatientName) || lacks(&TStudyInfo::PatientID) ||
           (isOtherId && lacks(&TStudyInfo::AccessionNumber));
}

bool CorrectionNotes::IsAnonymous(const QString& study) const {
    const Note note = read(NoteOf(study));
    return std::any_of(note.entries.begin(), note.entries.end(),
                       [](const Entry& entry) { return entry.isAnonymous; });
}

QString CorrectionNotes::SeriesNow(const QString& study, const QString& series) const {
    try {
        return read(NoteOf(study)).entries.value(series).values.value(Tag::SeriesInstanceUID, series);
    } catch (const Error&) {
        return series;
    }
}

void CorrectionNotes::Learn(const TdcmHdrObj& header, FormerNames& names) {
    const QString study = header.ReadTagValue(Tag::StudyInstanceUID);
    const PatientIdentity patient = PatientIdentity::Of(header);
    names[header.ReadTagValue(Tag::SeriesInstanceUID)]
        << hashOf(study, Tag::PatientName, ComparableName(patient.name))
        << hashOf(study, Tag::PatientID, patient.id);
}

QList<Correction::Object> CorrectionNotes::WriteNotesAfter(const ModificationOrder& order,
                                                           const FormerNames& names,
                                                           const QList<Correction::Object>& objects,
                                                           const QString& folder) const {
    const bool moves = order.newStudyUid != order.studyUid;
    Note note = read(NoteOf(order.studyUid)), other = moves ? read(NoteOf(order.newStudyUid)) : Note();
    Note& target = moves ? other : note;
    QMap<QString, QString> copies;  // a corrected copy of each series
    const QStringList all =
        QDir(m_box.studyFolder(order.studyUid)).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    QSet<QString> staying(all.begin(), all.end());
    for (const Correction::Object& object : objects) {
        const ImageBox::Uids uids = m_box.uidsOf(object.original);
        if (uids.sop.isEmpty()) continue;  // a presentation state, which is in no series folder
        staying.remove(uids.series);
        if (object.copy.isEmpty()) continue;
        copies[uids.series] = object.copy;
        if (!order.files.isEmpty() || (note.changedSingly.remove(uids.sop) && !order.makeNewUids))
            target.changedSingly << uids.sop;
    }
    const bool isWhole = order.series.isEmpty() && !moves;
    for (auto copy = copies.cbegin(); order.files.isEmpty() && copy != copies.cend(); ++copy) {
        const QString& series = copy.key();
        const TdcmHdrObj header(*copy);
        const bool isRenumbered = order.newUids.contains(series);
        const bool hasOwnValues =
            std::any_of(order.elements.begin(), order.elements.end(),
                        [&](const ModifiedElement& element) { return element.series == series; });
        QStringList keys = note.KeysOf(series);
        if ((!isWhole || isRenumbered || hasOwnValues) && !keys.contains(series)) {
            note.entries[series] = note.entries.value({});
            keys << series;
        }
        for (const QString& key : std::as_const(keys)) {
            Entry entry = note.entries.take(key);
            if (order.makeNewUids) continue;  // nobody sends objects with these UIDs again
            if (isRenumbered) entry.values[Tag::SeriesInstanceUID];
            entry.Update(order, names[series], header, series);
            target.entries[key] = entry;
        }
    }
    if (isWhole && order.files.isEmpty() && !copies.isEmpty()) {
        QString general = copies.first();
        QSet<QString> known;
        for (const QString& series : copies.keys()) {
            known += names[series];
            if (note.KeysOf(series).isEmpty()) general = copies[series];
        }
        note.entries[{}].Update(order, known, TdcmHdrObj(general));
        // Entries of series without images would keep former names.
        for (const QString& series : note.entries.keys())
            if (!series.isEmpty() && !copies.contains(series) &&
                !copies.contains(note.entries[series].values.value(Tag::SeriesInstanceUID)))
                note.entries.remove(series);
    }
    if (moves && staying.isEmpty()) note = {};

    QList<Correction::Object> written;
    const auto write = [&](const QString& study, const Note& content) {
        const QString place = NoteOf(study);
        const bool exists = QFileInfo::exists(place);
        if (content.IsEmpty() && !exists) return;
        Correction::Object object{exists ? place : QString(), {}, {}};
        if (!content.IsEmpty()) {
            object.copy = folder + study + fileName;
            object.place = place;
            WriteFile(object.copy, textOf(content));
        }
        written << object;
    };
    if (moves) write(order.newStudyUid, other);
    write(order.studyUid, note);
    return written;
}

QList<PlacedFile> PlaceLate(const Correction& correction, bool isDone) {
    const TSQLiteConnection* connection = TSQLiteConnection::GetInstance();
    const ImageBox& box = connection->Box();
    const CorrectionNotes notes(box, connection->DatabaseDir());
    const QStringList originals = correction.Originals(),
                      corrected = isDone ? correction.Places() : originals;
    const QSet<QString> done(corrected.begin(), corrected.end());
    QSet<QString> studies, folders;
    for (const QString& file : corrected) studies << box.uidsOf(file).study;
    for (const QString& study : std::as_const(studies)) folders << box.studyFolder(study);
    for (const QString& file : originals) folders << QFileInfo(file).path();
    QList<PlacedFile> late;
    // A device may have replaced an object to give it another patient.
    const PlacingOptions ofDevice{box.folder(), false, false, studies.values()};
    for (const QString& file : isDone ? correction.Replaced() : QStringList())
        if (const auto placed = PlaceFile(file, ofDevice)) late << *placed;
    for (const QString& folder : std::as_const(folders)) try {
            for (QDirIterator files(folder, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
                 files.hasNext();)
                if (const QString file = files.next();
                    !done.contains(file) && notes.ChangesFor(TdcmHdrObj(file)))
                    if (const auto placed = PlaceFile(file, {box.folder(), false})) late << *placed;
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException("Modify", e, folder);
        }
    return late;
}
