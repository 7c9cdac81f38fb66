/*
 * Keeps entries by Id, with indexes by image and by stored text, and records edits so that they
 * can be undone. Add, Replace, Remove and Join leave the entries alone: they build a list of
 * changes, which Push hands to a study's undo stack as a step. Pushing runs the step's redo(),
 * which goes through Take and Put and then emits Changed. FillIn, Follow and Clear bypass the
 * steps, so a step can meet entries that are gone. The free functions at the end fit entries to
 * other images and turn stored entries into marks.
 */
#include "picture/measuring/MeasurementStore.h"

#include <QPolygonF>
#include <QSet>
#include <algorithm>

#include "picture/ViewMarks.h"
#include "picture/measuring/Findings.h"
#include "picture/measuring/Kind.h"

// One step of the store: adds, changes or deletes entries, and can take that back. Entries keep their Ids.
class MeasurementStep : public QUndoCommand {
public:
    using Changes = QList<MeasurementStore::Change>;

    MeasurementStep(MeasurementStore& store, quint64 number, Changes changes, quint64 joins)
        : m_store(store), m_number(number), m_joins(joins), m_changes(std::move(changes)) {}

    void redo() override {
        for (const MeasurementStore::Change& change : m_changes)
            become(change.id, change.before, change.after);
        tell();
    }
    void undo() override {
        // Backwards, since a merged step can hold two changes of one entry: added, then given its
        // values. In forward order the second change would put the entry back after the first had
        // taken it out.
        for (auto change = m_changes.crbegin(); change != m_changes.crend(); ++change)
            become(change->id, change->after, change->before);
        tell();
    }
    int id() const override { return 1; }
    // Qt asks only when both commands return the same id(). push() carries out `next` in any case,
    // so its changes are just noted here. The number stays that of the first step, so further
    // results can join it. Numbers start at 1, so a step with m_joins 0 never matches.
    bool mergeWith(const QUndoCommand* next) override {
        const auto* step = static_cast<const MeasurementStep*>(next);
        if (step->m_joins != m_number) return false;
        m_changes += step->m_changes;
        return true;
    }

    quint64 Number() const { return m_number; }
    QList<MeasurementStore::Image> Images() const {
        QList<MeasurementStore::Image> images;
        for (const MeasurementStore::Change& change : m_changes) {
            const MeasurementEntry& entry = change.after ? *change.after : *change.before;
            images << MeasurementStore::Image(entry.sopUid, entry.frame);
        }
        return images;
    }

private:
    // `from` tells only whether an entry was there; its content is not compared with the store. A
    // replacement keeps its Id and so its place in the order.
    void become(MeasurementStore::Id id, const std::optional<MeasurementEntry>& from,
                const std::optional<MeasurementEntry>& to) {
        if (from) m_store.Take(id);
        if (to) m_store.Put(id, *to);
    }
    // Runs after all changes are made, so that receivers find the finished state.
    void tell() const {
        QSet<MeasurementStore::Image> told;
        for (const MeasurementStore::Image& image : Images()) {
            if (told.contains(image)) continue;
            told << image;
            emit m_store.Changed(image.first, image.second);
        }
    }

    MeasurementStore& m_store;
    const quint64 m_number, m_joins;  // m_joins: the step to which this one belongs; 0: none
    Changes m_changes;
};

MeasurementStore::MeasurementStore(QObject* parent) : QObject(parent) {
    // Undo() dereferences the active stack, so there must be one before any study is named.
    SetStudy({});
}

MeasurementStore::~MeasurementStore() = default;

void MeasurementStore::SetStudy(const QString& studyUid) {
    std::unique_ptr<QUndoStack>& steps = m_stepsOf[studyUid];
    if (!steps) {
        steps = std::make_unique<QUndoStack>();
        m_steps.addStack(steps.get());
    }
    m_steps.setActiveStack(steps.get());
}

QList<MeasurementStore::Id> MeasurementStore::Of(const QString& sopUid, int frame) const {
    const auto image = m_byImage.constFind(sopUid);
    if (image == m_byImage.cend()) return {};
    QList<Id> ids = image->value(frame);
    // Entries 2 and 7 of the frame and 5 of the whole image give 2, 5, 7.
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

QList<MeasurementEntry> MeasurementStore::Entries() const {
    QList<MeasurementEntry> entries;
    for (const auto& [id, stored] : m_entries) entries += stored.entry;
    return entries;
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
        // The parts stand one after another in the image's list: part 3 at index 6 puts part 1 at
        // index 4. Beyond the list value() gives 0, an Id that no entry has, so parts not found
        // there are left out.
        const int place = image.indexOf(id), first = place - (entry->norbergPart - 1);
        for (int part = 0; part < 4; ++part) {
            const MeasurementEntry* member = At(image.value(first + part));
            if (member && member->norbergPart == part + 1) group += image[first + part];
        }
        return group;
    }
    // The line that a calibration was made from is right before it in the list of the whole store.
    const auto place = m_entries.find(id);
    // The frame is not compared, since a calibration can belong to the whole image while its line
    // lies on one frame.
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

// An empty list makes no step. A step goes to the stack of the one that it joins, or to the active
// stack when `joins` is 0 or unknown, and merges only if that step is still the newest there. The
// changes are in force when this returns.
void MeasurementStore::Push(const QList<Change>& changes, quint64 joins) {
    if (changes.isEmpty()) return;
    QUndoStack* steps = m_stepsWith.value(joins, m_steps.activeStack());  // another study may be open by now
    m_stepsWith.insert(++m_lastStep, steps);
    steps->push(new MeasurementStep(*this, m_lastStep, changes, joins));
}

MeasurementStore::Id MeasurementStore::Add(const MeasurementEntry& entry) {
    // Known beforehand, since the list version draws new Ids for added entries only, not for those
    // it deletes.
    const Id id = m_last + 1;
    Add(QList{entry});
    return id;
}

void MeasurementStore::Add(const QList<MeasurementEntry>& entries) {
    QList<Change> changes;
    QSet<Image> framed;
    for (const MeasurementEntry& entry : entries) {
        const Image image(entry.sopUid, entry.frame);
        // Deletes what the new entry replaces, in one pass for each image: if an entry were
        // deleted twice, undo would put it back twice. Of() also yields entries of the whole
        // image, so a new shutter on a frame replaces those too.
        if (KindOf(entry).facts.gesture != Gesture::Frame || framed.contains(image)) continue;
        framed << image;
        for (Id id : Of(entry.sopUid, entry.frame))
            if (At(id)->kind == entry.kind) changes << Change{id, *At(id), std::nullopt};
    }
    for (const MeasurementEntry& entry : entries) changes << Change{++m_last, std::nullopt, entry};
    Push(changes);
}

void MeasurementStore::Replace(Id id, const MeasurementEntry& entry) {
    Replace(QList{id}, QList{entry});
}

void MeasurementStore::Replace(const QList<Id>& ids, const QList<MeasurementEntry>& entries) {
    QList<Change> changes;
    // The lists run in parallel, so `entries` needs at least as many items as `ids`. Equal entries
    // make no change.
    for (int i = 0; i < ids.size(); ++i)
        if (const MeasurementEntry* present = At(ids[i]); present && *present != entries[i])
            changes << Change{ids[i], *present, entries[i]};
    Push(changes);
}

quint64 MeasurementStore::LastStep() const {
    const auto* step = dynamic_cast<const MeasurementStep*>(Undo().command(Undo().index() - 1));
    return step ? step->Number() : 0;
}

QList<MeasurementStore::Id> MeasurementStore::Join(quint64 step, const QList<Id>& ids,
                                                   const QList<MeasurementEntry>& entries) {
    QList<Change> changes;
    QList<Id> result;
    for (int i = 0; i < entries.size(); ++i) {
        const Id id = ids.value(i);
        const MeasurementEntry* present = At(id);
        // A late result must not bring back a deleted entry. With ids {4, 0}, entry 4 deleted and
        // 9 the last Id given, the result is {10}.
        if (id && !present) continue;
        changes << Change{id ? id : ++m_last, present ? std::optional(*present) : std::nullopt, entries[i]};
        result << changes.last().id;
    }
    Push(changes, step);
    return result;
}

QList<MeasurementStore::Image> MeasurementStore::ImagesOf(const QUndoCommand* step) {
    QList<Image> images;
    if (const auto* change = dynamic_cast<const MeasurementStep*>(step)) images = change->Images();
    // A macro holds its steps as children. A null step, when there is nothing to undo or redo,
    // gives an empty list.
    for (int part = 0; step && part < step->childCount(); ++part) images += ImagesOf(step->child(part));
    return images;
}

void MeasurementStore::FillIn(Id id, const MeasurementEntry& entry) {
    if (!At(id)) return;
    // Taken out and put back, since m_byText is keyed by the stored text, which can change with
    // the values. `entry` must not refer into the store, as Take destroys what is there. Steps
    // keep the entry as they recorded it, so redo puts it back without these values.
    Take(id);
    Put(id, entry);
}

void MeasurementStore::Remove(const QList<Id>& ids) {
    QList<Change> changes;
    for (Id id : ids)
        if (const MeasurementEntry* present = At(id)) changes << Change{id, *present, std::nullopt};
    Push(changes);
}

QStringList MeasurementStore::Texts() const {
    QStringList texts;
    for (const auto& [id, stored] : m_entries) texts += stored.text;
    return texts;
}

void MeasurementStore::Follow(const QList<MeasurementEntry>& gone, const QList<MeasurementEntry>& joining) {
    const auto find = [this](const MeasurementEntry& entry) -> Id {
        for (const Id id : m_byImage.value(entry.sopUid).value(entry.frame))
            if (IsSameFinding(*At(id), entry)) return id;
        return 0;
    };
    bool changed = false;
    // Removal comes first, so that a finding in both lists is in the store afterwards.
    for (const MeasurementEntry& entry : gone)
        if (const Id id = find(entry)) {
            Take(id);
            changed = true;
        }
    for (const MeasurementEntry& entry : joining)
        if (!find(entry)) {
            Put(++m_last, entry);
            changed = true;
        }
    if (changed) emit Changed({}, 0);
}

void MeasurementStore::Clear() {
    // These pointers go before the stacks that they point to. SetStudy then gives Undo() a stack
    // again. m_last and m_lastStep count on, so an Id kept from before finds no entry.
    m_stepsWith.clear();
    m_stepsOf.clear();
    SetStudy({});
    m_entries.clear();
    m_byImage.clear();
    m_byText.clear();
    emit Changed({}, 0);
}

void MeasurementStore::Put(Id id, const MeasurementEntry& entry) {
    const QString text = WriteEntry(entry);
    m_entries[id] = {entry, text};
    QList<Id>& ids = m_byImage[entry.sopUid][entry.frame];
    // Undo can bring back an early Id: 5 goes between 2 and 7. The Id must not be in the list yet,
    // as nothing here checks for it.
    ids.insert(std::lower_bound(ids.begin(), ids.end(), id), id);
    m_byText[text] += id;
}

void MeasurementStore::Take(Id id) {
    const auto found = m_entries.find(id);
    if (found == m_entries.end()) return;  // a step of another study may have deleted the entry
    const auto& [entry, text] = found->second;
    m_byImage[entry.sopUid][entry.frame].removeOne(id);
    const auto same = m_byText.find(text);
    same->removeOne(id);
    if (same->isEmpty()) m_byText.erase(same);
    // Last, since `entry` and `text` refer into the element that is erased.
    m_entries.erase(found);
}

MeasurementEntry CopiedTo(const QString& sopUid, int frame, MeasurementEntry entry) {
    entry.sopUid = sopUid;
    entry.frame = frame;
    entry.old = false;
    // Values are measured anew. The text of a Norberg angle stays: it says that the reader has moved the arm.
    if (KindOf(entry).facts.gesture != Gesture::Text && !entry.norbergPart) entry.text.clear();
    return entry;
}

MeasurementEntry ShiftDuplicateMeasurement(MeasurementEntry entry, const MeasurementStore& store,
                                           QSize image) {
    if (entry.kind == Measurement::Shutter || entry.points.isEmpty()) return entry;
    // The entry must name its new image already, as it does after CopiedTo.
    const QList<MeasurementStore::Id> present = store.Of(entry.sopUid, entry.frame);
    const auto isFree = [&](const QList<QPointF>& points) {
        return std::none_of(present.begin(), present.end(), [&](MeasurementStore::Id id) {
            const MeasurementEntry& other = *store.At(id);
            return other.kind == entry.kind && other.points == points;
        });
    };
    const auto moved = [&](QPointF way) {
        QList<QPointF> points = entry.points;
        for (QPointF& point : points) point += way;
        return points;
    };
    const QRectF whole(QPointF(0, 0), QSizeF(image));
    const auto isInside = [&](const QList<QPointF>& points) {
        return std::all_of(points.begin(), points.end(),
                           [&](QPointF point) { return whole.contains(point); });
    };
    // Tries the place itself, which need not be inside the image, then 10 pixels along each
    // diagonal, then 20. For an image of 512 by 400 the last distance is 510; if no place is free,
    // the entry comes back unmoved.
    for (int step = 0; step <= std::max(image.width(), image.height()); step += 10)
        for (const QPointF direction : {QPointF(1, 1), QPointF(-1, -1), QPointF(1, -1), QPointF(-1, 1)}) {
            const QPointF way = step * direction;
            if (!isFree(moved(way)) || (step > 0 && !isInside(moved(way)))) continue;
            entry.points = moved(way);
            return entry;
        }
    return entry;
}

QList<MeasurementEntry> FittedTo(const DICOMdata& image, const QList<MeasurementEntry>& entries) {
    QList<MeasurementEntry> fitted;
    const QSizeF size(image.XYZori[0], image.XYZori[1]);
    for (int first = 0, end; first < entries.size(); first = end) {
        // Parts 2 to 4 go with the part 1 before them, so a Norberg group is moved by one offset
        // or left out as a whole.
        end = first + 1;
        while (end < entries.size() && entries[end].norbergPart > 1) ++end;
        QPolygonF figure;
        for (int i = first; i < end; ++i) figure += QPolygonF(entries[i].points);
        const QRectF place = figure.boundingRect();
        const bool fits = place.width() <= size.width() && place.height() <= size.height() &&
                          (image.HasGreyValues() || !entries[first].IsRegion());
        // std::clamp below needs an upper bound that is not under the lower one, which holds only
        // for figures that fit.
        if (!fits) continue;
        // In an image 512 wide a figure from 500 to 530 can start at 482 at most, so it moves by
        // -18; one that starts at -5 moves by 5.
        const QPointF way(std::clamp(place.left(), 0.0, size.width() - place.width()) - place.left(),
                          std::clamp(place.top(), 0.0, size.height() - place.height()) - place.top());
        for (int i = first; i < end; ++i) {
            fitted << entries[i];
            for (QPointF& point : fitted.last().points) point += way;
        }
    }
    return fitted;
}

ScoutPilot::ScoutPilot(const DICOMdata& image)
    : frameOfReferenceUid(image.FrameOfRefUID),
      size(image.XYZori[0], image.XYZori[1]),
      orientation(image.ImageOrientPat),
      position(image.ImagePosPat),
      spacing(image.PixelSpacing),
      pointed(image.ScrPosX, image.ScrPosY) {}

std::optional<QPointF> CalibrationOf(const ViewMarks& marks) {
    // MarksOf lists marks by growing Id, so a search from the end finds the newest calibration.
    for (auto mark = marks.entries.crbegin(); mark != marks.entries.crend(); ++mark)
        if (mark->entry.IsCalibration()) return mark->entry.spacing;
    return std::nullopt;
}

QList<ViewMarks::Mark> MarksOf(const MeasurementStore& store, const QString& sopInstanceUid, int frame) {
    QList<ViewMarks::Mark> marks;
    for (MeasurementStore::Id id : store.Of(sopInstanceUid, frame)) marks += {id, *store.At(id)};
    return marks;
}
