/*
 * Reads, builds and writes a DICOMDIR, the index of a disc. Its records are items of one flat
 * sequence in m_directory; a tree of patients, studies, series and images points at them without
 * owning them. LoadFromFile fills the tree from the byte offsets in the file or, failing that,
 * from the order of the records, and AddDatasetToDir appends records for an object and keeps those
 * the tree needs. Both rely on AddRecord to find a record's place. WriteToFile puts the sequence
 * into the order of the tree and computes the offsets anew.
 */
#include "dicom/DcmDirObj.h"

#include <QFileInfo>
#include <QSet>
#include <functional>
#include <set>

#include "core/FolderContents.h"
#include "dicom/DirectoryRecords.h"
#include "dicom/MetaInformation.h"
#include "dicom/PatientIdentity.h"
#include "dicom/Uids.h"
#include "platform/OutsideNames.h"

namespace {

constexpr TTagArray recordSequence{0x0004, 0x1220};
constexpr TTagArray firstRecord{0x0004, 0x1200}, lastRecord{0x0004, 0x1202};
constexpr TTagArray nextRecord{0x0004, 0x1400}, lowerRecord{0x0004, 0x1420}, inUseFlag{0x0004, 0x1410};
constexpr TTagArray patientIdTag{0x0010, 0x0020}, birthDate{0x0010, 0x0030};
constexpr qint64 itemFrame = 16;   // bytes of the item tag and the item's end around each record
constexpr qint64 sequenceEnd = 8;  // bytes of the sequence's end behind the last record

// A text that is no number counts as 0, which is also the offset that ends a chain of records.
qint64 offsetOf(const TdcmHdrObj& record, TTagArray tag) {
    return record.ReadTagValue(tag).toLongLong();
}

// The texts are collected before the first one is written, because source and target can be the
// same object, and AddTag would then change the entries during the walk.
void copyInUtf8(const TdcmHdrObj& source, TdcmHdrObj& target) {
    std::vector<std::pair<TTagArray, QByteArray>> texts;
    for (const TdcmHdrObj::Entry& entry : source.Entries())
        if (entry.tag && entry.tag->VrCode().isEncodedText() && entry.Tag().Group != 0x0004)
            texts.emplace_back(entry.Tag(), source.ReadTagValue(entry.Tag()).toUtf8());
    for (const auto& [tag, text] : texts) target.AddTag(tag, text);
}

// Splits the ID of a file. Some discs write "/" between its parts.
QStringList componentsOf(QString referencedFileId) {
    // Blanks that pad a part are cut off: "DICOM/IM1 " gives "DICOM" and "IM1".
    QStringList components = referencedFileId.replace('/', '\\').split('\\');
    for (QString& component : components) component = component.trimmed();
    return components;
}

// The dump of a dataset as one text. A line with blanks, control characters or quotation marks is put between
// quotation marks.
QString dumpText(const TdcmHdrObj& dataset) {
    QStringList lines;
    dataset.FillStringList(lines);
    // Quotation marks inside such a line are doubled, so that a "b" becomes "a ""b""".
    for (QString& line : lines)
        if (std::any_of(line.begin(), line.end(), [](QChar c) { return c.unicode() <= 32 || c == '"'; }))
            line = '"' + line.replace("\"", "\"\"") + '"';
    return "Dataset dump:\r" + lines.join('\r');
}

}  // namespace

// --- the tree ---

TdcmDirObj::Node* TdcmDirObj::Node::Add(const QString& childKey, TdcmHdrObj* childRecord) {
    // Nodes are held by pointer, so their addresses stay valid in byKey and in a Place when the
    // vector grows. The vector keeps the order of adding, which later becomes the order in the
    // file; byKey holds the key in lower case.
    children.push_back(std::make_unique<Node>());
    Node* node = children.back().get();
    node->key = childKey;
    node->record = childRecord;
    byKey.insert(childKey.toLower(), node);
    return node;
}

QStringList TdcmDirObj::Node::Keys() const {
    QStringList keys;
    for (const auto& child : children) keys << child->key;
    return keys;
}

// An unknown key makes node null, and it stays null for the remaining keys. An empty list gives
// the root.
TdcmDirObj::Node* TdcmDirObj::FindNode(const QStringList& keys) const {
    const Node* node = &m_root;
    for (const QString& key : keys)
        if (node) node = node->Child(key);
    return const_cast<Node*>(node);
}

TdcmHdrObj* TdcmDirObj::RecordOf(const QStringList& keys) const {
    const Node* node = FindNode(keys);
    return node ? node->record : nullptr;
}

QStringList TdcmDirObj::GetListOfPatIDs() const {
    return m_root.Keys();
}

// The list holds keys of the tree, not bare UIDs: AddRecord appends "1" to a study's UID, "2" to a
// series' and "3" to an image's. The other getters expect the keys in this form. A patient's key
// can likewise differ from the ID, see PatientOf.
QStringList TdcmDirObj::GetListOfStudyUIDs(const QString& patientId) const {
    const Node* node = FindNode({patientId});
    return node ? node->Keys() : QStringList();
}

QStringList TdcmDirObj::GetListOfSeriesUIDs(const QString& patientId, const QString& study) const {
    const Node* node = FindNode({patientId, study});
    return node ? node->Keys() : QStringList();
}

QStringList TdcmDirObj::GetListOfSOPUIDs(const QString& patientId, const QString& study,
                                         const QString& series) const {
    const Node* node = FindNode({patientId, study, series});
    return node ? node->Keys() : QStringList();
}

TdcmHdrObj* TdcmDirObj::GetPatLevelTags(const QString& patientId) const {
    return RecordOf({patientId});
}

// Returns the stored record, not a copy. With includePatLevel the patient's elements are added to
// that record itself, so they remain there for later calls.
TdcmHdrObj* TdcmDirObj::GetStudyLevelTags(const QString& patientId, const QString& study,
                                          bool includePatLevel) const {
    TdcmHdrObj* record = RecordOf({patientId, study});
    const TdcmHdrObj* patient = GetPatLevelTags(patientId);
    if (!record || !patient || !includePatLevel) return record;
    // One record has one character set. When the patient's differs from the study's, all texts become UTF-8.
    const bool isSameSet = patient->GetRootCharset() == record->GetRootCharset();
    if (!isSameSet) {
        // The texts are converted before the new character set is named, because reading them
        // still needs the old one.
        copyInUtf8(*record, *record);
        record->AddTag({0x0008, 0x0005}, "ISO_IR 192");
    }
    // The elements of group 0004 describe a record itself, and are not copied.
    TdcmHdrObj elements;
    elements.AddTags(*patient);
    // The walk goes over the patient's entries and not over those of elements, from which it
    // deletes.
    for (const TdcmHdrObj::Entry& entry : patient->Entries())
        if (entry.Tag().Group == 0x0004) elements.DeleteTag(entry.Tag());
    if (!isSameSet) {
        copyInUtf8(*patient, elements);
        // Otherwise the patient's character set would replace the "ISO_IR 192" just written to the
        // study.
        elements.DeleteTag({0x0008, 0x0005});
    }
    record->AddTags(elements);
    return record;
}

TdcmHdrObj* TdcmDirObj::GetSeriesLevelTags(const QString& patientId, const QString& study,
                                           const QString& series) const {
    return RecordOf({patientId, study, series});
}

TdcmHdrObj* TdcmDirObj::GetImgLevelTags(const QString& patientId, const QString& study, const QString& series,
                                        const QString& image) const {
    return RecordOf({patientId, study, series, image});
}

void TdcmDirObj::Clear() {
    // The tree goes first, because its nodes point at records that m_directory owns.
    m_root = {};
    m_directory.Clear();
    m_inventedIds.clear();
    m_moments.clear();
    m_error = false;
}

// --- reading ---

bool TdcmDirObj::LoadFromFile(const QString& fileName) {
    Clear();
    m_directory.SetForceReload(true);
    m_directory.SetFileName(fileName);
    return ReadDirectoryRecords();
}

// Returns false only when the record sequence is missing. A directory without records is valid: no
// offset is found, the last loop adds nothing, and the tree stays empty.
bool TdcmDirObj::ReadDirectoryRecords() {
    const TdcmHdrObj* records = m_directory.GetObject(recordSequence).sequence;
    if (!records) {
        m_directory.Clear();
        Notify("Error loading file. This seems not to be a valid DICOMDIR.");
        return false;
    }
    // Offsets in a DICOMDIR count bytes from the start of the file, so the position at which each
    // item was read identifies it.
    QHash<qint64, TdcmHdrObj*> byPosition;
    for (int i = 1; i <= records->ItemsCount(); ++i) {
        TdcmHdrObj* record = records->GetSequenceItem(i);
        byPosition.insert(record->ItemBytePosition(), record);
    }
    const qint64 first = offsetOf(m_directory, firstRecord);
    if (byPosition.contains(first)) {
        FollowOffsets(byPosition, first);
        return true;
    }
    // When the offset of the first record is wrong, the order of the records tells which belongs to which.
    Place place;
    // Items are numbered from 1. The place carries the latest patient, study and series along, so
    // each record lands below the one that came before it at the next higher level.
    for (int i = 1; i <= records->ItemsCount(); ++i) place = AddRecord(records->GetSequenceItem(i), place);
    return true;
}

// Adds the records depth first, each once, so that damaged offsets cannot lead round in a circle.
void TdcmDirObj::FollowOffsets(const QHash<qint64, TdcmHdrObj*>& records, qint64 firstOffset) {
    struct Step {
        qint64 offset;
        Place place;
    };
    // An explicit stack takes the place of recursion, so a long chain of records cannot exhaust
    // the call stack.
    std::vector<Step> steps{{firstOffset, {}}};
    QSet<qint64> visited;
    bool isDamaged = false;
    while (!steps.empty()) {
        const Step step = steps.back();
        steps.pop_back();
        if (step.offset == 0) continue;
        TdcmHdrObj* record = records.value(step.offset);
        if (!record || visited.contains(step.offset)) {
            isDamaged = true;
            continue;
        }
        visited.insert(step.offset);
        const Place lower = AddRecord(record, step.place);
        // The next record shares this one's parents, while the lower one gets the place that
        // AddRecord returned. The lower one is pushed last and so taken first, which brings a
        // patient's studies into the tree before the next patient.
        steps.push_back({offsetOf(*record, nextRecord), step.place});
        steps.push_back({offsetOf(*record, lowerRecord), lower});
    }
    // Fewer visited offsets than records means that no chain leads to some of them; these stay out
    // of the tree.
    if (isDamaged || visited.size() < records.size())
        Notify("Error: ByteOffset in DICOMDIR record missmatch. DICOMDIR might not be read completely");
}

// Finds or adds the record's patient. Patients of several clinics can have the same ID, and some have none.
TdcmDirObj::Node* TdcmDirObj::PatientOf(TdcmHdrObj* record) {
    const PatientIdentity patient = PatientIdentity::Of(*record);
    const QString& id = patient.id;
    QString key = id;
    for (int number = 2; Node* known = m_root.Child(key); ++number) {
        if (AreOneOnDisc(PatientIdentity::Of(*known->record), patient)) return known;
        key = id + '#' + QString::number(number);
    }
    return m_root.Add(key, record);
}

// Adds a record to the tree. Returns the place of the records below it.
TdcmDirObj::Place TdcmDirObj::AddRecord(TdcmHdrObj* record, Place place) {
    const auto childOf = [&](Node* parent, const QString& key) -> Node* {
        if (!parent) return nullptr;
        Node* known = parent->Child(key);
        return known ? known : parent->Add(key, record);
    };
    const QString type = record->ReadTagValue(0x0004, 0x1430);
    if (type == "PATIENT") return {PatientOf(record), nullptr, nullptr};
    if (type == "STUDY")
        return {place.patient, childOf(place.patient, record->ReadTagValue(0x0020, 0x000D) + '1'), nullptr};
    if (type == "SERIES")
        return {place.patient, place.study, childOf(place.study, record->ReadTagValue(0x0020, 0x000E) + '2')};
    // Any other type counts as a leaf of the series, not just images.
    return AddImageRecord(record, place);
}

// Records without a series or without a file are passed over in silence. The key is the UID of the
// object or, when that is empty, the file ID. When a key occurs twice, the first record stays. The
// place is returned unchanged, so the next leaf joins the same series.
TdcmDirObj::Place TdcmDirObj::AddImageRecord(TdcmHdrObj* record, Place place) {
    const QString file = record->ReadTagValue(0x0004, 0x1500);
    if (!place.series || file.isEmpty()) return place;
    const QString uid = record->ReadTagValue(0x0004, 0x1511), key = (uid.isEmpty() ? file : uid) + '3';
    if (place.series->Child(key))
        Notify("Error: File already referenced.");
    else
        place.series->Add(key, record);
    return place;
}

// Gives the path of the file when it exists, and the path where it should be when it is missing,
// so that the caller can name it. The result is empty when the ID leads to something other than a
// file or contains a part that is no plain name.
QString TdcmDirObj::ReferencedFile(const QString& folder, const QString& referencedFileId) {
    const QString found = FindReferencedFile(folder, referencedFileId);
    if (!found.isEmpty()) return found;
    const QStringList components = componentsOf(referencedFileId);
    const QString missing = folder + '/' + components.join('/');
    const bool isOther = QFileInfo::exists(missing) ||  // a folder, or a path that leads outside
                         !std::all_of(components.begin(), components.end(),
                                      [](const QString& name) { return OutsideNames::isPlainName(name); });
    return isOther ? QString() : missing;
}

QString TdcmDirObj::FindReferencedFile(const QString& folder, const QString& referencedFileId) {
    QString path = folder;
    for (const QString& name : componentsOf(referencedFileId)) {
        if (!OutsideNames::isPlainName(name)) return {};
        // Discs with ISO 9660 names can show "IM1" as "IM1.;1" or "IM1;1", so these forms are
        // tried at each level, folders included.
        path = FindEntryIgnoringCase(path, {name, name + ";1", name + '.', name + ".;1"});
        if (path.isEmpty()) return {};
    }
    // The last part may still turn out to be a folder, or a link may lead out of the disc's
    // folder, so the complete path is checked again.
    return QFileInfo(path).isFile() && OutsideNames::isBelow(path, folder) ? path : QString();
}

// --- building ---

TdcmHdrObj* TdcmDirObj::RecordSequence() {
    return m_directory.AddSequence(recordSequence);
}

// Appends four records, one for each level, and then deletes those the tree did not take. When an
// object is refused, used stays empty and all four go. An object that is already listed causes a
// notification, but the result is still true.
bool TdcmDirObj::AddDatasetToDir(TdcmHdrObj& dataset, const QString& referencedFileId) {
    m_error = false;
    const auto warn = [this](const QString& message) { Notify(message); };
    const auto refuse = [&](const QString& message) {
        m_error = true;
        Notify(message);
        // The dump is built before Notify is entered, so this test spares the work when nobody
        // listens.
        if (OnNotification) Notify(dumpText(dataset));
    };
    DirectoryRecords records(dataset, warn, refuse);
    TdcmHdrObj* sequence = RecordSequence();
    const int before = sequence->ItemsCount();
    TdcmHdrObj *patient = sequence->AddItem(), *study = sequence->AddItem(), *series = sequence->AddItem(),
               *image = sequence->AddItem();
    records.FillPatient(*patient, ChoosePatientId(dataset));
    records.FillStudy(*study);
    records.FillSeries(*series);
    records.FillImage(*image, referencedFileId);

    std::set<TdcmHdrObj*> used;
    if (!m_error) {
        Place place;
        for (TdcmHdrObj* record : {patient, study, series, image}) place = AddRecord(record, place);
        // A later object may know the birth date or the study's day when the first one does not.
        if (const QByteArray birth = patient->ReadTagValueAsANSIString(birthDate);
            !birth.isEmpty() && place.patient->record->ReadTagValue(birthDate).isEmpty())
            place.patient->record->AddTag(birthDate, birth);
        // When the study is new, its node holds the record just made, and the moment is only
        // noted. Later the earliest moment wins: after 10:00, an object of 09:30 the same day
        // rewrites the record, and one of 11:00 changes nothing. Studies that were read from a
        // file have no noted moment and keep what they say.
        if (const auto moment = records.MomentOfStudy(); place.study->record == study)
            m_moments[place.study->key] = moment;
        else if (m_moments.contains(place.study->key) && moment < m_moments[place.study->key])
            records.WriteMoment(*place.study->record, m_moments[place.study->key] = moment);
        used = {place.patient->record, place.study->record, place.series->record};
        // If the image was already listed, this is an older record. That does no harm, since the
        // loop below looks only at the four new ones, and the duplicate is deleted.
        if (!place.series->children.empty()) used.insert(place.series->children.back()->record);
    }
    // Records of a known patient, study or series are not needed a second time.
    for (int number = before + 4; number > before; --number)
        if (!used.count(sequence->GetSequenceItem(number))) sequence->DeleteItem(number);
    return !m_error;
}

// Returns the object's own ID. When it is missing or belongs to somebody else, an invented one, always the
// same for the same person.
QString TdcmDirObj::ChoosePatientId(const TdcmHdrObj& dataset) {
    const PatientIdentity patient = PatientIdentity::Of(dataset);
    const QString& id = patient.id;
    const TdcmHdrObj* known = GetPatLevelTags(id);
    if (!id.isEmpty() && (!known || AreOneOnDisc(PatientIdentity::Of(*known), patient))) return id;

    // The list is searched first, so that further objects of this person end up below the same
    // patient.
    for (const auto& [person, invented] : m_inventedIds)
        if (AreOneOnDisc(person, patient)) return invented;
    Notify(
        id.isEmpty()
            ? "Warning: missing or empty PatientID attribute. This is a Type I attribute in DICOMDIR. Adding "
              "bogus value.."
            : "Warning: inconsistent data in records with same PatientID. Creating new PatientID..");
    // Starts at the number of patients and counts up past IDs in use: with 3 patients and "PATID3"
    // taken, the result is "PATID4".
    size_t number = m_root.children.size();
    while (GetPatLevelTags("PATID" + QString::number(number))) ++number;
    m_inventedIds.push_back({patient, "PATID" + QString::number(number)});
    return m_inventedIds.back().second;
}

// --- writing ---

void TdcmDirObj::PrepareDirectoryDataset() {
    // Only the records are kept of a directory that was read.
    std::vector<TTagArray> others;
    // The tags are collected first, because deleting them during the walk would change the entries
    // it goes through.
    for (const TdcmHdrObj::Entry& entry : m_directory.Entries())
        if (entry.Tag() != recordSequence) others.push_back(entry.Tag());
    for (const TTagArray tag : others) m_directory.DeleteTag(tag);

    m_directory.SetWriteWithPreamble(true);
    m_directory.AddTag({0x0002, 0x0002}, "1.2.840.10008.1.3.10");
    m_directory.AddTag({0x0002, 0x0003}, GenerateUID(2).toLatin1());
    m_directory.AddTag({0x0002, 0x0010}, "1.2.840.10008.1.2.1");
    m_directory.AddTag({0x0002, 0x0012}, ImplementationClassUid().toLatin1());
    m_directory.AddTag({0x0002, 0x0013}, ImplementationVersionName);
    m_directory.AddTag({0x0004, 0x1130}, "DICOMDIR");
    m_directory.AddTag({0x0004, 0x1212}, "0");
    // These two are placeholders. They have to exist before WriteToFile measures the dataset, and
    // LinkRecords puts in the real offsets.
    m_directory.AddTag(firstRecord, "0");
    m_directory.AddTag(lastRecord, "0");
}

bool TdcmDirObj::WriteToFile(const QString& fileName) {
    PrepareDirectoryDataset();
    std::vector<TdcmHdrObj*> records;
    const std::function<void(const Node&)> collect = [&](const Node& node) {
        for (const auto& child : node.children) {
            records.push_back(child->record);
            collect(*child);
        }
    };
    // Depth first, each record directly before those below it. LinkRecords adds up lengths in this
    // order, so the sequence has to be arranged in the same way.
    collect(m_root);
    RecordSequence()->ArrangeItems(records);

    // Adds the elements for offsets before the offsets are known, so that each record gets its final length.
    qint64 recordsLength = 0;
    for (TdcmHdrObj* record : records) {
        record->AddTag(nextRecord, "0");
        record->AddTag(inUseFlag, "65535");
        record->AddTag(lowerRecord, "0");
        recordsLength += record->GetDatasetLength() + itemFrame;
    }
    // What lies before the records is the total length less the records and the end of the
    // sequence. With 1000 bytes in all and two records of 84 bytes, that is 1000 - 8 - 2 * (84 +
    // 16) = 792, the offset of the first record.
    LinkRecords(records, m_directory.GetDatasetLength() - sequenceEnd - recordsLength);

    const bool isWritten = m_directory.SaveAsDicom(fileName);
    // OnError is also called when the file was written but the last added object was refused. The
    // return value tells only of the writing.
    if ((!isWritten || m_error) && OnError) OnError(this);
    return isWritten;
}

// Writes into each record the offsets of the next record and of the first one below it. The first record
// begins at `position`.
void TdcmDirObj::LinkRecords(const std::vector<TdcmHdrObj*>& records, qint64 position) {
    QHash<const TdcmHdrObj*, QByteArray> positions;
    // All positions are computed before any link is written, because links point forward. With the
    // first record at 792 and 84 bytes long, the second begins at 792 + 84 + 16 = 892. Writing the
    // links later does not move anything, since the elements already exist and an offset has a
    // fixed size.
    for (const TdcmHdrObj* record : records) {
        positions.insert(record, QByteArray::number(position));
        position += record->GetDatasetLength() + itemFrame;
    }
    const std::function<void(const Node&)> link = [&](const Node& parent) {
        for (size_t i = 0; i < parent.children.size(); ++i) {
            const Node& node = *parent.children[i];
            // The last child, and below a record without children, keeps the "0" from WriteToFile,
            // which ends the chain.
            if (i + 1 < parent.children.size())
                node.record->AddTag(nextRecord, positions[parent.children[i + 1]->record]);
            if (!node.children.empty())
                node.record->AddTag(lowerRecord, positions[node.children.front()->record]);
            link(node);
        }
    };
    link(m_root);
    const auto& patients = m_root.children;
    m_directory.AddTag(firstRecord, patients.empty() ? "0" : positions[patients.front()->record]);
    // This is the last record of the top level, the last patient, and not the last item of the
    // sequence.
    m_directory.AddTag(lastRecord, patients.empty() ? "0" : positions[patients.back()->record]);
}
