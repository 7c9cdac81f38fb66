/*
 * Keeps in memory what is set for the images of a series, and copies, merges or clears it by
 * group. A value lies in m_forSeries or in an image's record in m_forImages; window, colour
 * scheme, area and turn are read through Recorded, where the image's own value wins, while filters
 * are read from the image records alone. Setting those four goes through Store, which picks the
 * place by m_scope and reports to NoteChange. Changed, FromProtocol and FLoadedFromFile together
 * decide what counts as an unsaved change and what Follow may replace. Image references have to be
 * added before SetMeasurements, which drops findings on unknown images.
 */
#include "picture/states/PresentationState.h"

#include <algorithm>

#include "dicom/DcmHdrObj.h"
#include "picture/states/PresentationElements.h"

namespace {

// Elements that belong to a recorded group, not to the state's identity.
constexpr TTagArray groupElements[] = {
    PRTag::GraphicAnnotationSequence,
    PRTag::GraphicLayerSequence,
    PRTag::SoftcopyVoiLutSequence,
    PRTag::DisplayedAreaSequence,
    PRTag::ReferencedSeriesSequence,
    PRTag::ImageHorizontalFlip,
    PRTag::ImageRotation,
    PRTag::ShutterShape,
    PRTag::ShutterLeft,
    PRTag::ShutterRight,
    PRTag::ShutterUpper,
    PRTag::ShutterLower,
    PRTag::ShutterValue,
    PRTag::ColorScheme,
    PRTag::MeasurementData,
    PRTag::ExactPoints,
};

}  // namespace

TdcmPRObj::TdcmPRObj(const QString& fileName) : Dataset(std::make_unique<TdcmHdrObj>()) {
    if (!fileName.isEmpty()) LoadFromFile(fileName);
}

// Defined here because unique_ptr needs the complete TdcmHdrObj to delete it, and the header only
// declares that class.
TdcmPRObj::~TdcmPRObj() = default;

void TdcmPRObj::AssignStudyLevelTags(const TdcmHdrObj& image) {
    Dataset->AssignStudyLevelTags(image);
}

bool TdcmPRObj::SetCharacterSet(const QString& characterSet) {
    return Dataset->ConvertCharacterSet(characterSet);
}

QString TdcmPRObj::StudyUID() const {
    return Dataset->ReadTagValue(PRTag::StudyInstanceUid);
}

// DICOM wants the UID in the file meta information to equal the one in the dataset, so both
// elements are set together.
void TdcmPRObj::UpdateSOPInstanceUID(const QString& uid) {
    Dataset->AddTag(PRTag::SopInstanceUid, uid.toLatin1());
    Dataset->AddTag(PRTag::MediaSopInstanceUid, uid.toLatin1());
}

void TdcmPRObj::AddPrivateFilename(const QString& name) {
    // A private element is valid only with its creator element in the same group, so the creator
    // is written along with the value.
    Dataset->AddTag(PRTag::PrivateCreator71, PRCreator);
    Dataset->AddTag(PRTag::PrivateFilename, name.toUtf8());
}

void TdcmPRObj::AddVersionNumber(const QString& version) {
    Dataset->AddTag(PRTag::PrivateCreator71, PRCreator);
    Dataset->AddTag(PRTag::VersionNumber, version.left(16).toLatin1());
}

// --- references

PRImage TdcmPRObj::CreateRefImgSeqItem(const TdcmHdrObj& image, int frame) {
    return {image.ReadTagValue(PRTag::SopClassUid), image.ReadTagValue(PRTag::SopInstanceUid), frame,
            FrameKey{image.FileName(), frame}.text(image.FrameCount())};
}

PRImage TdcmPRObj::CreateRefImgSeqItem(const QString& sopClassUid, const QString& sopInstanceUid, int frame,
                                       const QString& frameKey) {
    return {sopClassUid, sopInstanceUid, frame, frameKey};
}

// The pointer goes into the vector m_series and is valid only until a series is added or erased.
// The search runs over series, not images.
TdcmPRObj::Series* TdcmPRObj::FindSeries(const QString& uid) {
    const auto found =
        std::find_if(m_series.begin(), m_series.end(), [&](const Series& s) { return s.uid == uid; });
    return found == m_series.end() ? nullptr : &*found;
}

const TdcmPRObj::Series* TdcmPRObj::FindSeries(const QString& uid) const {
    return const_cast<TdcmPRObj*>(this)->FindSeries(uid);
}

void TdcmPRObj::AddImageReference(const PRImage& image, const QString& seriesUid) {
    const ImageId id(image.sopInstanceUid, image.frame);
    // Image and frame together make the identity, so two frames of one image are two references,
    // but the same frame is not taken twice, even under another series.
    if (m_references.contains(id)) return;
    Series* in = FindSeries(seriesUid);
    if (!in) in = &m_series.emplace_back(Series{seriesUid, {}, {}});
    m_references.insert(id);
    // Later frames of the same image do not replace the entry, so FindReference gives the frame
    // that was added first.
    if (!m_firstReference.contains(image.sopInstanceUid))
        m_firstReference.insert(image.sopInstanceUid, image);
    const FrameKey key = FrameKey::parse(image.key);
    in->images += image;
    // The size is taken after appending, so the first image gets place 1, and 0 stays free to mean
    // "absent" in GetIndexOfRefFile.
    in->byKey.insert({key.file, key.frame}, int(in->images.size()));
    // GetFilterInt does not fall back to the series, so an image added after SetFilter with scope
    // 0 needs its own copy of the strengths.
    if (m_forSeries.Groups() & PRGroup::Filters) m_forImages[id].filters = m_forSeries.filters;
}

void TdcmPRObj::DeleteRefSerSeqItem(const QString& seriesUid) {
    const Series* gone = FindSeries(seriesUid);
    if (!gone) return;
    for (const PRImage& image : gone->images) {
        m_references.remove({image.sopInstanceUid, image.frame});
        m_firstReference.remove(image.sopInstanceUid);
    }
    // The pointer's distance from the start of the vector is the index to erase. This comes last,
    // because the loop above still reads the images through the pointer. Values recorded for these
    // images stay in m_forImages.
    m_series.erase(m_series.begin() + (gone - m_series.data()));
}

QStringList TdcmPRObj::ReferencedSeries() const {
    QStringList uids;
    for (const Series& one : m_series) uids += one.uid;
    return uids;
}

int TdcmPRObj::GetRefFileCount(const QString& seriesUid) const {
    const Series* found = FindSeries(seriesUid);
    return found ? int(found->images.size()) : 0;
}

QString TdcmPRObj::GetRefSOPInstance(const QString& seriesUid, int index) const {
    const Series* found = FindSeries(seriesUid);
    // Numbers start at 1 and list places at 0. For a number outside the list, value() gives a
    // default PRImage, whose UID is empty.
    return found ? found->images.value(index - 1).sopInstanceUid : QString();
}

QString TdcmPRObj::GetRefFilename(const QString& seriesUid, int index) const {
    const Series* found = FindSeries(seriesUid);
    return found ? found->images.value(index - 1).key : QString();
}

int TdcmPRObj::GetIndexOfRefFile(const QString& seriesUid, const FrameKey& picture) const {
    const Series* found = FindSeries(seriesUid);
    return found ? found->byKey.value({picture.file, picture.frame}) : 0;
}

bool TdcmPRObj::isReferringSOPInstance(const QString& sopInstanceUid) const {
    return m_firstReference.contains(sopInstanceUid);
}

std::optional<PRImage> TdcmPRObj::FindReference(const QString& sopInstanceUid) const {
    const auto found = m_firstReference.constFind(sopInstanceUid);
    return found == m_firstReference.cend() ? std::nullopt : std::optional(*found);
}

// --- values

template <class Value>
std::optional<Value> TdcmPRObj::OwnValue(std::optional<Value> Record::*member, const PRImage& image) const {
    for (int frame : {image.frame, 0}) {  // 0: the state names the image without a frame
        const auto found = m_forImages.constFind({image.sopInstanceUid, frame});
        if (found != m_forImages.cend() && (*found).*member) return (*found).*member;
    }
    return std::nullopt;
}

template <class Value>
std::optional<Value> TdcmPRObj::Recorded(std::optional<Value> Record::*member, const PRImage& image) const {
    const auto own = OwnValue(member, image);
    return own ? own : m_forSeries.*member;
}

void TdcmPRObj::NoteChange(PRGroups groups) {
    Changed |= groups;
    // Adds 1 however many groups are given, and nothing for an empty set.
    Changes += bool(groups);
}

// Records a value, or removes it when `value` is empty, and notes a change only if something
// really differs. With scope 0 the value goes to the series and `image` plays no part.
template <class Value>
void TdcmPRObj::Store(PRGroup group, std::optional<Value> Record::*member, const PRImage& image,
                      const std::optional<Value>& value) {
    if (m_scope == 1) {
        std::optional<Value>& own = m_forImages[{image.sopInstanceUid, image.frame}].*member;
        if (own == value) return;
        own = value;
    } else {
        // Done before the comparison, so that setting the very value that a protocol had set also
        // takes the group out of FromProtocol.
        FromProtocol &= ~PRGroups(group);
        bool changed = m_forSeries.*member != value;
        m_forSeries.*member = value;
        // An image's own value would hide the new one of the series, so it is removed. That counts
        // as a change even when the series value stays the same.
        for (Record& record : m_forImages) {
            changed |= (record.*member).has_value();
            (record.*member).reset();
        }
        if (!changed) return;
    }
    NoteChange(group);
}

std::optional<PRWindow> TdcmPRObj::GetWindow(const PRImage& image) const {
    return Recorded(&Record::window, image);
}

std::optional<PRWindow> TdcmPRObj::GetOwnWindow(const PRImage& image) const {
    return OwnValue(&Record::window, image);
}

void TdcmPRObj::SetWindow(const PRImage& image, const PRWindow& window) {
    Store<PRWindow>(PRGroup::Window, &Record::window, image, window);
}

void TdcmPRObj::ResetWindow(const PRImage& image) {
    // Removing just the image's own window would let that of the series show through again. So the
    // series window is handed down first: of three images without own windows, two end with a copy
    // and the given one with none.
    if (m_scope == 1 && m_forSeries.window) {
        // The other images keep the window of the series, each as its own.
        for (const Series& one : m_series)
            for (const PRImage& other : one.images) {
                Record& record = m_forImages[{other.sopInstanceUid, other.frame}];
                if (!record.window) record.window = m_forSeries.window;
            }
        m_forSeries.window.reset();
        NoteChange(PRGroup::Window);
    }
    Store<PRWindow>(PRGroup::Window, &Record::window, image, std::nullopt);
}

int TdcmPRObj::GetColorScheme(const PRImage& image) const {
    return Recorded(&Record::scheme, image).value_or(NoColorScheme);
}

void TdcmPRObj::SetColorScheme(const PRImage& image, int scheme) {
    // The scheme belongs to the Window group, so it is cleared, copied and marked as changed
    // together with the window.
    Store<int>(PRGroup::Window, &Record::scheme, image, scheme);
}

std::optional<PRArea> TdcmPRObj::GetFieldOfView(const PRImage& image) const {
    return Recorded(&Record::area, image);
}

void TdcmPRObj::SetFieldOfView(const PRImage& image, const PRArea& area) {
    Store<PRArea>(PRGroup::Area, &Record::area, image, area);
}

std::optional<PRTurn> TdcmPRObj::GetTurn(const PRImage& image) const {
    return Recorded(&Record::turn, image);
}

void TdcmPRObj::SetTurn(const PRImage& image, const PRTurn& turn) {
    Store<PRTurn>(PRGroup::Turn, &Record::turn, image, turn);
}

// Reads the record of exactly this frame, without falling back to frame 0 or the series. An
// unknown kind gives 0, the same as no filter.
int TdcmPRObj::GetFilterInt(const PRImage& image, int kind) const {
    const auto found = m_forImages.constFind({image.sopInstanceUid, image.frame});
    return found != m_forImages.cend() && kind >= 0 && kind < 6 ? found->filters[kind] : 0;
}

void TdcmPRObj::SetFilter(const PRImage& image, int kind, int strength) {
    if (kind < 0 || kind >= 6) return;
    const auto set = [&](const PRImage& one) {
        // Returning early avoids an empty record and a false change. It also makes the second
        // visit to `image` in the loop below do nothing.
        if (GetFilterInt(one, kind) == strength) return;
        m_forImages[{one.sopInstanceUid, one.frame}].filters[kind] = strength;
        NoteChange(PRGroup::Filters);
    };
    set(image);
    if (m_scope == 1) return;
    m_forSeries.filters[kind] = strength;  // for images that are added later
    for (const Series& series : m_series)
        for (const PRImage& other : series.images) set(other);
}

void TdcmPRObj::SetMeasurements(const QList<MeasurementEntry>& entries) {
    m_measurements.clear();
    for (const MeasurementEntry& entry : entries) {
        if (!isReferringSOPInstance(entry.sopUid)) continue;
        m_measurements += entry;
        // The flag is cleared in the stored copy; the caller's entry stays as it was.
        m_measurements.last().old = false;
    }
}

// --- groups

void TdcmPRObj::Record::Clear(PRGroups groups) {
    if (groups & PRGroup::Window) {
        window.reset();
        scheme.reset();
    }
    if (groups & PRGroup::Area) area.reset();
    if (groups & PRGroup::Turn) turn.reset();
    if (groups & PRGroup::Filters) filters.fill(0);
}

void TdcmPRObj::Record::Take(const Record& other, PRGroups groups) {
    if (groups & PRGroup::Window) {
        window = other.window;
        scheme = other.scheme;
    }
    if (groups & PRGroup::Area) area = other.area;
    if (groups & PRGroup::Turn) turn = other.turn;
    if (groups & PRGroup::Filters) filters = other.filters;
}

PRGroups TdcmPRObj::Record::Groups() const {
    PRGroups groups;
    groups.setFlag(PRGroup::Window, window || scheme);
    groups.setFlag(PRGroup::Area, area.has_value());
    groups.setFlag(PRGroup::Turn, turn.has_value());
    // Strengths that are all 0 count as nothing recorded, so a filter set back to 0 cannot be told
    // from one never set.
    groups.setFlag(PRGroup::Filters, filters != std::array<int, 6>{});
    return groups;
}

PRGroups TdcmPRObj::RecordedGroups() const {
    PRGroups groups = m_forSeries.Groups();
    for (const Record& record : m_forImages) groups |= record.Groups();
    groups.setFlag(PRGroup::Measurements, !m_measurements.isEmpty());
    return groups;
}

void TdcmPRObj::Clear(PRGroups groups) {
    // Protocol values are in no file, so they go first; otherwise RecordedGroups would report
    // their removal as a change to store.
    m_forSeries.Clear(groups & FromProtocol);
    // Removing values that came from a file is a change that has to be stored.
    if (FLoadedFromFile)
        NoteChange(RecordedGroups() & groups);
    else
        Changed &= ~groups;
    m_forSeries.Clear(groups);
    for (Record& record : m_forImages) record.Clear(groups);
    if (groups & PRGroup::Measurements) m_measurements.clear();
}

// Setters called by `set` may wipe the images' own values and mark changes, so both are put back
// afterwards. Changes is not, and keeps its growth.
void TdcmPRObj::RecordForProtocol(const std::function<void()>& set) {
    const PRGroups before = m_forSeries.Groups(), fromProtocol = FromProtocol, changed = Changed;
    const QHash<ImageId, Record> ofImages = m_forImages;
    set();
    m_forImages = ofImages;
    // Just the groups that the series gained are added: with Area before and Area and Window
    // after, Window is added. A group that had a value before keeps its former standing.
    FromProtocol = fromProtocol | (m_forSeries.Groups() & ~before);
    Changed = changed;
}

void TdcmPRObj::ForgetProtocol() {
    // exchange empties FromProtocol and hands its old content to Clear. Values of single images
    // are not touched.
    m_forSeries.Clear(std::exchange(FromProtocol, PRGroup::None));
}

void TdcmPRObj::TakeFrom(const TdcmPRObj& other, PRGroups groups) {
    Dataset->Clear();
    Dataset->AddTags(*other.Dataset);
    // The recorded values live in the members and may cover fewer groups than the other dataset,
    // so its elements for them must not come along.
    for (TTagArray tag : groupElements) Dataset->DeleteTag(tag);
    FFileName = other.FFileName;
    FLoadedFromFile = other.FLoadedFromFile;
    Changed = other.Changed & groups;
    Changes = other.Changes;
    FromProtocol = other.FromProtocol & groups;
    // The copy has no numbered file of its own yet.
    Number = -1;
    m_own = other.m_own;
    m_scope = other.m_scope;
    m_label = groups;
    m_series = other.m_series;
    m_references = other.m_references;
    m_firstReference = other.m_firstReference;
    m_forSeries = {};
    m_forSeries.Take(other.m_forSeries, groups);
    m_forImages.clear();
    for (auto image = other.m_forImages.cbegin(); image != other.m_forImages.cend(); ++image)
        m_forImages[image.key()].Take(*image, groups);
    m_measurements = groups & PRGroup::Measurements ? other.m_measurements : QList<MeasurementEntry>();
}

// Works by the label of the later state, not by its values: a group that it carries without a
// value empties that group here. Nothing happens when it does not refer to the series.
void TdcmPRObj::Override(const TdcmPRObj& later, const QString& seriesUid) {
    const PRGroups groups = later.Carries();
    const Series* images = later.FindSeries(seriesUid);
    if (!images) return;

    // Clear may mark groups as changed when this state came from a file. Merging stored states is
    // no change by the reader, so the old marks return at the end.
    const PRGroups changed = Changed;
    Clear(groups);
    m_forSeries.Take(later.m_forSeries, groups);
    for (const PRImage& image : images->images)
        for (int frame : {image.frame, 0}) {
            const ImageId id(image.sopInstanceUid, frame);
            const auto record = later.m_forImages.constFind(id);
            if (record != later.m_forImages.cend()) m_forImages[id].Take(*record, groups);
        }
    if (groups & PRGroup::Measurements)
        for (const MeasurementEntry& entry : later.m_measurements)
            if (later.isReferringSOPInstance(entry.sopUid)) m_measurements += entry;
    // A state with some groups only adds to this one, which then keeps its number and scope.
    if (groups == PRGroup::All) {
        Number = later.Number;
        m_scope = later.m_scope;
    }
    FFileName = later.FFileName;
    FLoadedFromFile = true;
    Changed = changed;
}

void TdcmPRObj::Follow(const TdcmPRObj& stored) {
    // Values that a hanging protocol has set stay where the files have none.
    const PRGroups groups = (PRGroup::Area | PRGroup::Window | PRGroup::Turn | PRGroup::Filters) & ~Changed &
                            ~(FromProtocol & ~stored.RecordedGroups());
    FromProtocol &= ~groups;
    m_forSeries.Take(stored.m_forSeries, groups);
    // Cleared first, so that images without a record in the stored state lose their old values,
    // too.
    for (Record& record : m_forImages) record.Clear(groups);
    for (auto image = stored.m_forImages.cbegin(); image != stored.m_forImages.cend(); ++image)
        m_forImages[image.key()].Take(*image, groups);
    // From now on Clear treats the removal of values as a change to be stored.
    FLoadedFromFile = true;
}

// FFileName, FLoadedFromFile, Changed, Changes, FromProtocol and LaterThan keep their values here.
void TdcmPRObj::Forget() {
    m_own = true;
    m_scope = 0;
    Number = -1;
    m_label = PRGroup::All;
    m_forSeries = {};
    m_forImages.clear();
    m_series.clear();
    m_references.clear();
    m_firstReference.clear();
    m_measurements.clear();
}
