/*
 * Builds a DICOM dataset in memory as a tree, from a file, from a buffer or element by element,
 * and gives access to it by tag. Reading goes from SetFileName over ReadDCMHeader to ReadFrom,
 * which lets HeaderReader fill this object and keeps what it reports about the pixels. Elements
 * live in one vector sorted by group and element: Find searches it by halving, and AddTag and
 * AddSequence go through Insert, which keeps the order. Sequences and items are objects of the
 * same class that point to their parent, so a nested dataset can ask the ones around it for a
 * value. What concerns the file sits in a separate state that State() makes on demand.
 */
#include "dicom/DcmHdrObj.h"

#include <QFileInfo>
#include <algorithm>
#include <unordered_map>

#include "core/Logger.h"
#include "dicom/Dictionary.h"
#include "dicom/EncodedTexts.h"
#include "dicom/HeaderState.h"

namespace {

// Whether the element holds a pixel value. It is signed when the pixels are, whatever the dictionary says.
bool isPixelValue(TTagArray tag) {
    return tag.Group == 0x0028 && ((tag.Element >= 0x0106 && tag.Element <= 0x0111) ||
                                   tag.Element == 0x0120 || tag.Element == 0x0121 || tag.Element == 0x3002);
}

// True for an empty text as well, which findFile relies on: without a suffix there is no shorter
// name left to try.
bool isDigits(const QString& text) {
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c >= '0' && c <= '9'; });
}

// The name under which the file exists: `name` itself, without its frame, or also without its extension. The
// end of a UID is no extension.
QString findFile(const QString& name) {
    const auto isFile = [](const QString& path) { return !path.isEmpty() && QFileInfo(path).isFile(); };
    if (isFile(name)) return name;
    const QString plain = FrameKey::parse(name).file;
    if (isFile(plain)) return plain;
    // For "scan.dcm" the suffix is "dcm" and "scan" is tried next. For "1.2.840" the suffix is
    // "840", all digits, so the name is not cut.
    const QString suffix = QFileInfo(plain).suffix();
    const QString shorter = plain.chopped(suffix.isEmpty() ? 0 : suffix.size() + 1);
    return !isDigits(suffix) && isFile(shorter) ? shorter : QString();
}

}  // namespace

TdcmHdrObj::TdcmHdrObj(const QString& fileName) {
    if (!fileName.isEmpty()) SetFileName(fileName);
}

// Defined here because destroying the unique_ptr needs the complete FileState, which the class
// header only declares.
TdcmHdrObj::~TdcmHdrObj() = default;

// Const functions may call this too, since m_file is mutable; the first call therefore changes the
// object. Functions that only ask test m_file themselves and return a default instead of creating
// the state.
TdcmHdrObj::FileState& TdcmHdrObj::State() const {
    if (!m_file) m_file = std::make_unique<FileState>();
    return *m_file;
}

// --- file ---

QString TdcmHdrObj::FileName() const {
    return m_file ? m_file->fileName : QString();
}

void TdcmHdrObj::SetFileName(const QString& name) {
    const QString found = findFile(name);
    if (found.isEmpty()) {
        Clear();
        if (m_file) m_file->fileName.clear();
        return;
    }
    ReadDCMHeader(found);
}

void TdcmHdrObj::ReadDCMHeader(const QString& fileName) {
    FileState& state = State();
    const QFileInfo info(fileName);
    if (!info.isFile()) return;
    const TFileAge age = ComputeFileAge(fileName);
    // IsValid is part of the test so that a file that gave no elements last time is tried again.
    // The read options are not compared: changing them has no effect on an unchanged file unless a
    // reload is forced.
    if (fileName == state.fileName && age == state.age && IsValid() && !state.forceReload) return;

    Clear();
    state.fileName = fileName;
    state.age = age;
    FileSource source(fileName);
    if (source.IsOpen())
        ReadFrom(source);
    else
        TLogger::getInstance()->LogError("ReadDCMHeader: " + fileName + " cannot be opened");
}

void TdcmHdrObj::ReadBuffer(const QByteArray& image) {
    Clear();
    // Without a name, a later ReadDCMHeader of the file read before cannot take the buffer's
    // elements for that file's and skip the reading.
    State().fileName.clear();
    MemorySource source(image);
    ReadFrom(source);
}

void TdcmHdrObj::ReadFrom(HeaderSource& source) {
    m_entries.reserve(128);
    // The right side of an assignment is evaluated first, so m_file must exist before this line.
    // Both callers have called State() by then.
    State().pixels = HeaderReader(*this, m_file->options).Read(source);
}

void TdcmHdrObj::SetForceReload(bool on) {
    State().forceReload = on;
}
void TdcmHdrObj::SetReadPixelData(bool on) {
    State().options.readPixelData = on;
}
void TdcmHdrObj::SetMultiFrameReadFirstSliceOnly(bool on) {
    State().options.firstFrameOnly = on;
}
void TdcmHdrObj::SetWriteWithPreamble(bool on) {
    State().withPreamble = on;
}
bool TdcmHdrObj::MultiFrameShortened() const {
    return m_file && m_file->pixels.shortened;
}
qint64 TdcmHdrObj::ImageOffset() const {
    return m_file ? m_file->pixels.offset : 0;
}
qint64 TdcmHdrObj::ImageSize() const {
    return m_file ? m_file->pixels.size : 0;
}

IDcmDataset* TdcmHdrObj::DatasetHelper() const {
    return State().access.Dataset(*this);
}

bool TdcmHdrObj::HasWholePixelSequence() const {
    return m_file && m_file->pixels.isWholeSequence;
}

// --- elements ---

const TdcmHdrObj::Entry* TdcmHdrObj::Find(TTagArray tag) const {
    const quint32 key = KeyOf(tag);
    const auto place = std::lower_bound(m_entries.begin(), m_entries.end(), key,
                                        [](const Entry& entry, quint32 k) { return entry.key < k; });
    // lower_bound gives the first key that is not smaller, which may be a different one. The
    // pointer holds only until an element is inserted or deleted.
    return place != m_entries.end() && place->key == key ? &*place : nullptr;
}

// Returns the entry of this key, or a new one with neither tag nor sequence, which the caller has
// to fill. The reference is good only until the next insertion, because the vector may move its
// entries. The frame table is dropped since it may no longer fit the elements.
TdcmHdrObj::Entry& TdcmHdrObj::Insert(quint32 key) {
    if (m_file) m_file->frames.reset();
    // Files hold their elements in ascending order, so nearly always the new one comes last.
    if (m_entries.empty() || m_entries.back().key < key)
        return m_entries.emplace_back(Entry{key, nullptr, nullptr});
    // The last key is not smaller than the wanted one here, so the search cannot end behind the
    // last entry and place may be dereferenced.
    const auto place = std::lower_bound(m_entries.begin(), m_entries.end(), key,
                                        [](const Entry& entry, quint32 k) { return entry.key < k; });
    if (place->key == key) return *place;
    return *m_entries.insert(place, Entry{key, nullptr, nullptr});
}

ElementRef TdcmHdrObj::GetObject(TTagArray tag) const {
    const Entry* entry = Find(tag);
    return entry ? ElementRef{entry->tag.get(), entry->sequence.get()} : ElementRef{};
}

// Climbs from an item over its sequence to the dataset around it. The nearest element ends the
// search even when its value is empty.
QByteArray TdcmHdrObj::NearestValue(TTagArray tag) const {
    for (const TdcmHdrObj* object = this; object; object = object->m_parent)
        if (const Entry* entry = object->Find(tag); entry && entry->tag) return entry->tag->Value();
    return {};
}

bool TdcmHdrObj::HasOwnPrivateCreator(int group) const {
    return TrimmedValue(ReadTagValueAsANSIString({group, 0x0010})) == "ORV_TESSARO";
}

Vr TdcmHdrObj::ResolveVr(TTagArray tag, const DictionaryEntry* entry) const {
    // Bits allocated of "16" give OW; "8", or no value at all, gives OB. The answer depends on
    // what is present at the time of the call, so the elements describing the pixels must be added
    // before those that depend on them.
    if (tag == TTagArray{0x7FE0, 0x0010})
        return NearestValue({0x0028, 0x0100}).trimmed().toInt() > 8 ? "OW" : "OB";
    const auto pixelSign = [&] {
        return NearestValue({0x0028, 0x0103}).trimmed() == "1" ? Vr("SS") : Vr("US");
    };
    if (isPixelValue(tag)) return pixelSign();
    if (!entry) {
        // Group lengths and private creators have the same VR in every group.
        if (tag.Element == 0) return "UL";
        // In group 0x0029, element 0x0010 becomes LO and element 0x1010 becomes UN.
        return tag.Group % 2 && tag.Element >= 0x10 && tag.Element <= 0xFF ? "LO" : "UN";
    }
    const Vr vr(entry->vr);
    if (vr == "xs") return pixelSign();
    return vr == "ox" ? "OW" : vr;
}

bool TdcmHdrObj::AddTag(TTagArray tag, const QByteArray& value, Vr vr, const QString& name) {
    if (isSequence()) return false;
    Entry& place = Insert(KeyOf(tag));
    if (place.sequence) return true;
    // An existing tag object is filled anew rather than replaced, so pointers to it that were
    // handed out earlier stay valid.
    if (!place.tag) place.tag = std::make_unique<TdcmTag>();
    const DictionaryEntry* entry = FindDictionaryEntry(tag.Group, tag.Element);
    place.tag->SetTag(tag);
    place.tag->SetParent(this);
    place.tag->SetDictionaryEntry(entry);
    place.tag->SetVR(vr.isEmpty() ? ResolveVr(tag, entry) : vr);
    // A name counts only together with a VR; without one it is dropped and the dictionary entry
    // set above has to serve.
    place.tag->SetName(vr.isEmpty() ? QString() : name);
    place.tag->SetValue(value);
    return true;
}

bool TdcmHdrObj::AddTagUnicode(TTagArray tag, const QString& value, const QString& characterSet) {
    const QByteArray bytes = EncodeWithCharacterSet(
        value, characterSet, ResolveVr(tag, FindDictionaryEntry(tag.Group, tag.Element)));
    // No bytes for a text that is not empty means that it could not be encoded. An empty text is
    // legitimate and is stored.
    if (bytes.isEmpty() && !value.isEmpty()) return false;
    return AddTag(tag, bytes);
}

TdcmHdrObj* TdcmHdrObj::AddSequence(TTagArray tag, const QString& description, const QString& name) {
    if (isSequence()) return nullptr;
    Entry& place = Insert(KeyOf(tag));
    if (place.tag) return nullptr;
    if (!place.sequence) {
        place.sequence = std::make_unique<TdcmHdrObj>();
        place.sequence->m_role = Role::Sequence;
        place.sequence->m_parent = this;
        place.sequence->m_sequenceTag = tag;
    }
    // This also happens to a sequence that was already there: it keeps its items but takes the new
    // name and description.
    place.sequence->m_sequenceName = name;
    place.sequence->m_description = description;
    return place.sequence.get();
}

TdcmHdrObj* TdcmHdrObj::AddItem() {
    if (!isSequence()) return nullptr;
    // The vector holds pointers, so items handed out before stay where they are when it grows.
    m_items.push_back(std::make_unique<TdcmHdrObj>());
    m_items.back()->m_role = Role::Item;
    m_items.back()->m_parent = this;
    return m_items.back().get();
}

void TdcmHdrObj::AddTags(const TdcmHdrObj& source) {
    for (const Entry& entry : source.m_entries) {
        if (entry.tag) {
            // The VR is copied, since the value has its form. The dictionary may know another one or none.
            AddTag(entry.Tag(), entry.tag->Value(), entry.tag->VrCode(), entry.tag->Name());
        } else if (TdcmHdrObj* sequence = AddSequence(entry.Tag(), {}, entry.sequence->m_sequenceName)) {
            // Items are appended to those already here: a sequence with two items that receives
            // three ends up with five. If this object has a plain element under the tag,
            // AddSequence gives null and the source's sequence is left out.
            for (const auto& item : entry.sequence->m_items) {
                TdcmHdrObj* copy = sequence->AddItem();
                copy->m_fragment = item->m_fragment;
                copy->AddTags(*item);
            }
        }
    }
}

void TdcmHdrObj::AssignStudyLevelTags(const TdcmHdrObj& source) {
    // The texts are copied as they are stored, so their character set comes with them.
    constexpr TTagArray characterSet{0x0008, 0x0005};
    static constexpr TTagArray copied[] = {characterSet,     {0x0020, 0x000D}, {0x0020, 0x0010},
                                           {0x0008, 0x1030}, {0x0010, 0x0010}, {0x0010, 0x0020},
                                           {0x0010, 0x0030}, {0x0010, 0x0040}, {0x0008, 0x0050},
                                           {0x0008, 0x0020}, {0x0008, 0x0030}, {0x0008, 0x0090}};
    // AddTag runs for each tag in the list, whether or not the source has it, so a former value
    // here is overwritten in either case.
    for (const TTagArray tag : copied) AddTag(tag, source.ReadTagValueAsANSIString(tag));
    if (const QByteArray set = CharacterSetOfCopies(source); set.isEmpty())
        DeleteTag(characterSet);  // the element must not be empty
    else
        AddTag(characterSet, set);

    constexpr TTagArray slope{0x0028, 0x1053}, intercept{0x0028, 0x1052}, type{0x0028, 0x1054};
    // Slope and intercept are useful only as a pair, so one without the other is not copied. The
    // type then becomes "US", as it does when the source names no type.
    const bool hasRescale =
        !source.ReadTagValue(slope).isEmpty() && !source.ReadTagValue(intercept).isEmpty();
    if (hasRescale)
        for (const TTagArray tag : {slope, intercept}) AddTag(tag, source.ReadTagValueAsANSIString(tag));
    const QByteArray unit = hasRescale ? source.ReadTagValueAsANSIString(type) : QByteArray();
    AddTag(type, unit.isEmpty() ? QByteArray("US") : unit);
}

bool TdcmHdrObj::DeleteTag(TTagArray tag) {
    const Entry* entry = Find(tag);
    if (!entry) return false;
    // The distance from the start of the vector turns the pointer into an index. Erasing destroys
    // the tag or the whole sequence, and with it whatever callers still point to.
    m_entries.erase(m_entries.begin() + (entry - m_entries.data()));
    if (m_file) m_file->frames.reset();
    return true;
}

bool TdcmHdrObj::DeleteItem(int number) {
    if (number < 1 || number > int(m_items.size())) return false;
    m_items.erase(m_items.begin() + (number - 1));
    return true;
}

// The items are moved, not copied, so pointers to those that are kept stay valid. Pointers that
// are not items of this sequence are skipped. An item named twice is placed once, because its map
// entry is null after the first move. Whatever remains in the map is destroyed on return.
void TdcmHdrObj::ArrangeItems(const std::vector<TdcmHdrObj*>& order) {
    std::unordered_map<TdcmHdrObj*, std::unique_ptr<TdcmHdrObj>> items;
    for (auto& item : m_items) {
        TdcmHdrObj* key = item.get();
        items.emplace(key, std::move(item));
    }
    m_items.clear();
    for (TdcmHdrObj* wanted : order)
        if (const auto found = items.find(wanted); found != items.end() && found->second)
            m_items.push_back(std::move(found->second));
}

// Leaves the file state in place, with its name, age and options, so settings made before a read
// survive the clearing that the read begins with. Role and parent stay too.
void TdcmHdrObj::Clear() {
    m_entries.clear();
    m_items.clear();
    m_currentGroup = -1;
    m_currentElement = 0;
    if (!m_file) return;
    m_file->pixels = {};
    m_file->access.Close();
    m_file->frames.reset();
}

// --- sequences ---

TdcmHdrObj* TdcmHdrObj::GetSequenceItem(int number) const {
    return number >= 1 && number <= ItemsCount() ? m_items[size_t(number - 1)].get() : nullptr;
}

TdcmHdrObj* TdcmHdrObj::GetSubSequenceItem(TTagArray sequence, int number) const {
    const ElementRef found = GetObject(sequence);
    return found.sequence ? found.sequence->GetSequenceItem(number) : nullptr;
}

// Counts from 0, whereas GetSequenceItem counts from 1: index 0 belongs to GetSequenceItem(1). An
// object that is no item also gives 0, so check isSequenceItem first.
int TdcmHdrObj::ParentItemIndex() const {
    if (!isSequenceItem() || !m_parent) return 0;
    const auto& items = m_parent->m_items;
    return int(
        std::find_if(items.begin(), items.end(), [&](const auto& item) { return item.get() == this; }) -
        items.begin());
}

QString TdcmHdrObj::SequenceName() const {
    if (!m_sequenceName.isEmpty()) return m_sequenceName;
    const DictionaryEntry* entry = FindDictionaryEntry(m_sequenceTag.Group, m_sequenceTag.Element);
    if (entry) return QString::fromLatin1(entry->keyword);
    return m_sequenceTag.Group % 2 ? QStringLiteral("PrivateAttribute") : QString();
}
