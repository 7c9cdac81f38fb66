#include "picture/measuring/MeasurementStore.h"

#include <algorithm>

#include "core/Logger.h"
#include "picture/ViewMarks.h"

// One step of the store: an entry appears, changes or goes, at a place that never moves.
class MeasurementChange : public QUndoCommand {
public:
    using Id = MeasurementStore::Id;

    MeasurementChange(MeasurementStore& store, Id id, std::optional<MeasurementEntry> before,
                      std::optional<MeasurementEntry> after)
        : store(store), id(id), before(std::move(before)), after(std::move(after)) {}

    void redo() override { Become(before, after); }
    void undo() override { Become(after, before); }

private:
    void Become(const std::optional<MeasurementEntry>& from, const std::optional<MeasurementEntry>& to) {
        if (from) store.Take(id);
        if (to) store.Put(id, *to);
        if (from) emit store.Changed(from->sopUid, from->frame);
        if (to && !(from && from->sopUid == to->sopUid && from->frame == to->frame))
            emit store.Changed(to->sopUid, to->frame);
    }

    MeasurementStore& store;
    const Id id;
    const std::optional<MeasurementEntry> before, after;
};

MeasurementStore::MeasurementStore(QObject* parent) : QObject(parent) {}

MeasurementStore::~MeasurementStore() = default;

QList<MeasurementStore::Id> MeasurementStore::Of(const QString& sopUid, int frame) const {
    const auto image = byImage.constFind(sopUid);
    if (image == byImage.cend()) return {};
    QList<Id> ids = image->value(frame);
    if (frame != 0) {
        ids += image->value(0);
        std::sort(ids.begin(), ids.end());
    }
    return ids;
}

const MeasurementEntry* MeasurementStore::At(Id id) const {
    const auto found = entries.find(id);
    return found == entries.end() ? nullptr : &found->second.entry;
}

QList<MeasurementStore::Id> MeasurementStore::All() const {
    QList<Id> ids;
    for (const auto& [id, stored] : entries) ids += id;
    return ids;
}

MeasurementStore::Id MeasurementStore::Find(const QString& text) const {
    const QList<Id> ids = byText.value(text);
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
    const auto place = entries.find(id);
    const auto sameImage = [&](auto other) { return other->second.entry.sopUid == entry->sopUid; };
    if (entry->kind == Measurement::Distance) {
        const auto next = std::next(place);
        if (next != entries.end() && next->second.entry.kind == Measurement::Calibration && sameImage(next))
            return {id, next->first};
    }
    if (entry->kind == Measurement::Calibration && place != entries.begin()) {
        const auto line = std::prev(place);
        if (line->second.entry.kind == Measurement::Distance && sameImage(line)) return {line->first, id};
    }
    return {id};
}

MeasurementStore::Id MeasurementStore::Add(const MeasurementEntry& entry) {
    const Id id = ++last;
    undo.push(new MeasurementChange(*this, id, std::nullopt, entry));
    return id;
}

void MeasurementStore::Replace(Id id, const MeasurementEntry& entry) {
    const MeasurementEntry* present = At(id);
    if (present && *present != entry) undo.push(new MeasurementChange(*this, id, *present, entry));
}

void MeasurementStore::FillIn(Id id, const MeasurementEntry& entry) {
    if (!At(id)) return;
    Take(id);
    Put(id, entry);
}

void MeasurementStore::Remove(const QList<Id>& ids) {
    if (ids.isEmpty()) return;
    undo.beginMacro({});
    for (Id id : ids)
        if (const MeasurementEntry* present = At(id))
            undo.push(new MeasurementChange(*this, id, *present, std::nullopt));
    undo.endMacro();
}

QStringList MeasurementStore::Texts() const {
    QStringList texts;
    for (const auto& [id, stored] : entries) texts += stored.text;
    return texts;
}

void MeasurementStore::AddMissing(const QStringList& texts) {
    bool added = false;
    for (const QString& text : texts) {
        const auto entry = ReadEntry(text);
        if (!entry) {
            TLogger::getInstance()->Log(
                LOG_WARNING, QStringLiteral("MeasurementStore"),
                QStringLiteral("A stored measurement cannot be read and is left out"));
        } else if (!byText.contains(WriteEntry(*entry))) {
            Put(++last, *entry);
            added = true;
        }
    }
    if (added) emit Changed({}, 0);
}

void MeasurementStore::Clear() {
    undo.clear();
    entries.clear();
    byImage.clear();
    byText.clear();
    emit Changed({}, 0);
}

void MeasurementStore::Put(Id id, const MeasurementEntry& entry) {
    const QString text = WriteEntry(entry);
    entries[id] = {entry, text};
    QList<Id>& ids = byImage[entry.sopUid][entry.frame];
    ids.insert(std::lower_bound(ids.begin(), ids.end(), id), id);
    byText[text] += id;
}

void MeasurementStore::Take(Id id) {
    const auto found = entries.find(id);
    const auto& [entry, text] = found->second;
    byImage[entry.sopUid][entry.frame].removeOne(id);
    const auto same = byText.find(text);
    same->removeOne(id);
    if (same->isEmpty()) byText.erase(same);
    entries.erase(found);
}

MeasurementEntry CopiedTo(const QString& sopUid, int frame, MeasurementEntry entry) {
    entry.sopUid = sopUid;
    entry.frame = frame;
    entry.old = false;
    if (entry.IsRegion()) entry.text.clear();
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
        for (QPoint& point : entry.points) point += QPoint(10, 10);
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
