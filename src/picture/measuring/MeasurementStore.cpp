#include "picture/measuring/MeasurementStore.h"

#include <algorithm>

#include "picture/ViewMarks.h"
#include "picture/measuring/Kind.h"

// One step of the store: an entry appears, changes or goes, at a place that never moves.
class MeasurementChange : public QUndoCommand {
public:
    using Id = MeasurementStore::Id;

    MeasurementChange(MeasurementStore& store, Id id, std::optional<MeasurementEntry> before,
                      std::optional<MeasurementEntry> after)
        : m_store(store), m_id(id), m_before(std::move(before)), m_after(std::move(after)) {}

    void redo() override { Become(m_before, m_after); }
    void undo() override { Become(m_after, m_before); }
    const MeasurementEntry& Entry() const { return m_after ? *m_after : *m_before; }

private:
    void Become(const std::optional<MeasurementEntry>& from, const std::optional<MeasurementEntry>& to) {
        if (from) m_store.Take(m_id);
        if (to) m_store.Put(m_id, *to);
        if (from) emit m_store.Changed(from->sopUid, from->frame);
        if (to && !(from && from->sopUid == to->sopUid && from->frame == to->frame))
            emit m_store.Changed(to->sopUid, to->frame);
    }

    MeasurementStore& m_store;
    const Id m_id;
    const std::optional<MeasurementEntry> m_before, m_after;
};

MeasurementStore::MeasurementStore(QObject* parent) : QObject(parent) {}

MeasurementStore::~MeasurementStore() = default;

QList<MeasurementStore::Id> MeasurementStore::Of(const QString& sopUid, int frame) const {
    const auto image = m_byImage.constFind(sopUid);
    if (image == m_byImage.cend()) return {};
    QList<Id> ids = image->value(frame);
    if (frame != 0) {
        ids += image->value(0);
        std::sort(ids.begin(), ids.end());
    }
    return ids;
}

const MeasurementEntry* MeasurementStore::At(Id id) const {
    const auto found = m_entries.find(id);
    return found == m_entries.end() ? nullptr : &found->second.entry;
}

QList<MeasurementStore::Id> MeasurementStore::All() const {
    QList<Id> ids;
    for (const auto& [id, stored] : m_entries) ids += id;
    return ids;
}

MeasurementStore::Id MeasurementStore::Find(const QString& text) const {
    const QList<Id> ids = m_byText.value(text);
    return ids.isEmpty() ? 0 : ids.first();
}

QList<MeasurementStore::Id> MeasurementStore::GroupOf(Id id) const {
    const MeasurementEntry* entry = At(id);
    if (!entry) return {};
    const QList<Id> image = Of(entry->sopUid, entry->frame ? entry->frame : 0);

    if (entry->norbergPart) {
        QList<Id> group;
        const int place = image.indexOf(id), first = place - (entry->norbergPart - 1);
        for (int part = 0; part < 4; ++part) {
            const MeasurementEntry* member = At(image.value(first + part));
            if (member && member->norbergPart == part + 1) group += image[first + part];
        }
        return group;
    }
    // The line of a calibration stands right before it in the list of the whole store.
    const auto place = m_entries.find(id);
    const auto sameImage = [&](auto other) { return other->second.entry.sopUid == entry->sopUid; };
    if (entry->kind == Measurement::Distance) {
        const auto next = std::next(place);
        if (next != m_entries.end() && next->second.entry.kind == Measurement::Calibration && sameImage(next))
            return {id, next->first};
    }
    if (entry->kind == Measurement::Calibration && place != m_entries.begin()) {
        const auto line = std::prev(place);
        if (line->second.entry.kind == Measurement::Distance && sameImage(line)) return {line->first, id};
    }
    return {id};
}

MeasurementStore::Id MeasurementStore::Add(const MeasurementEntry& entry) {
    const Id id = ++m_last;
    m_undo.push(new MeasurementChange(*this, id, std::nullopt, entry));
    return id;
}

void MeasurementStore::Replace(Id id, const MeasurementEntry& entry) {
    const MeasurementEntry* present = At(id);
    if (present && *present != entry) m_undo.push(new MeasurementChange(*this, id, *present, entry));
}

QList<MeasurementStore::Image> MeasurementStore::ImagesOf(const QUndoCommand* step) {
    QList<Image> images;
    if (const auto* change = dynamic_cast<const MeasurementChange*>(step))
        images << Image(change->Entry().sopUid, change->Entry().frame);
    for (int part = 0; step && part < step->childCount(); ++part) images += ImagesOf(step->child(part));
    return images;
}

void MeasurementStore::FillIn(Id id, const MeasurementEntry& entry) {
    if (!At(id)) return;
    Take(id);
    Put(id, entry);
}

void MeasurementStore::Remove(const QList<Id>& ids) {
    if (ids.isEmpty()) return;
    m_undo.beginMacro({});
    for (Id id : ids)
        if (const MeasurementEntry* present = At(id))
            m_undo.push(new MeasurementChange(*this, id, *present, std::nullopt));
    m_undo.endMacro();
}

QStringList MeasurementStore::Texts() const {
    QStringList texts;
    for (const auto& [id, stored] : m_entries) texts += stored.text;
    return texts;
}

void MeasurementStore::AddMissing(const QList<MeasurementEntry>& entries) {
    bool added = false;
    for (const MeasurementEntry& entry : entries) {
        if (m_byText.contains(WriteEntry(entry))) continue;
        Put(++m_last, entry);
        added = true;
    }
    if (added) emit Changed({}, 0);
}

void MeasurementStore::Clear() {
    m_undo.clear();
    m_entries.clear();
    m_byImage.clear();
    m_byText.clear();
    emit Changed({}, 0);
}

void MeasurementStore::Put(Id id, const MeasurementEntry& entry) {
    const QString text = WriteEntry(entry);
    m_entries[id] = {entry, text};
    QList<Id>& ids = m_byImage[entry.sopUid][entry.frame];
    ids.insert(std::lower_bound(ids.begin(), ids.end(), id), id);
    m_byText[text] += id;
}

void MeasurementStore::Take(Id id) {
    const auto found = m_entries.find(id);
    const auto& [entry, text] = found->second;
    m_byImage[entry.sopUid][entry.frame].removeOne(id);
    const auto same = m_byText.find(text);
    same->removeOne(id);
    if (same->isEmpty()) m_byText.erase(same);
    m_entries.erase(found);
}

MeasurementEntry CopiedTo(const QString& sopUid, int frame, MeasurementEntry entry) {
    entry.sopUid = sopUid;
    entry.frame = frame;
    entry.old = false;
    if (KindOf(entry).facts.gesture != Gesture::Text) entry.text.clear();
    return entry;
}

MeasurementEntry ShiftDuplicateMeasurement(MeasurementEntry entry, const MeasurementStore& store) {
    if (entry.kind == Measurement::Shutter || entry.points.isEmpty()) return entry;
    const QList<MeasurementStore::Id> present = store.Of(entry.sopUid, entry.frame);
    const auto isCovered = [&] {
        return std::any_of(present.begin(), present.end(), [&](MeasurementStore::Id id) {
            const MeasurementEntry& other = *store.At(id);
            return other.kind == entry.kind && other.points == entry.points;
        });
    };
    while (isCovered())
        for (QPointF& point : entry.points) point += QPointF(10, 10);
    return entry;
}

ScoutPilot::ScoutPilot(const DICOMdata& image)
    : frameOfReferenceUid(image.FrameOfRefUID),
      size(image.XYZori[0], image.XYZori[1]),
      orientation(image.ImageOrientPat),
      position(image.ImagePosPat),
      spacing(image.PixelSpacing),
      pointed(image.ScrPosX, image.ScrPosY) {}

std::optional<QPointF> CalibrationOf(const ViewMarks& marks) {
    for (auto mark = marks.entries.crbegin(); mark != marks.entries.crend(); ++mark)
        if (mark->entry.IsCalibration()) return mark->entry.spacing;
    return std::nullopt;
}

QList<ViewMarks::Mark> MarksOf(const MeasurementStore& store, const QString& sopInstanceUid, int frame) {
    QList<ViewMarks::Mark> marks;
    for (MeasurementStore::Id id : store.Of(sopInstanceUid, frame)) marks += {id, *store.At(id)};
    return marks;
}
