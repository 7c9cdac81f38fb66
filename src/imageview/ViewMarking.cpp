/*
 * Collects the marks that a view paints over its picture and changes the measurements and
 * calibrations behind them. Snapshot() builds the marks on demand and keeps them until
 * Invalidate() drops them and asks for a repaint; it also connects to the store, whose signal
 * leads back there through StoreChanged. Changes that belong together are wrapped in an undo
 * macro, so that a calibration and the values computed from it are undone in one step. In a view
 * with tiles, several measurement methods hand over to the active tile, while calibration mode,
 * scout lines and 3D cursor are passed to all tiles.
 */
#include "imageview/ViewMarking.h"

#include <QLineF>
#include <QPointer>
#include <algorithm>
#include <utility>

#include "imageview/View.h"
#include "imageview/tools/CalibrationQuery.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/RegionStatistics.h"

ViewMarking::ViewMarking(TdView& view) : m_view(view) {}

ViewMarking::~ViewMarking() = default;

void ViewMarking::Invalidate() {
    // Only this reference is given up; whoever still holds the former marks can go on reading
    // them.
    m_marks.reset();
    m_view.update();
}

void ViewMarking::ImageChanged() {
    // The id belongs to the former picture. With 0 GetCurrentWidget falls back on the newest entry
    // shown.
    m_active = 0;
    Invalidate();
}

void ViewMarking::StoreChanged(const QString& sopUid, int frame) {
    const ViewState& state = m_view.State();
    // An empty uid or a frame of 0 concerns every image or frame. A change in frame 3 is ignored
    // while frame 5 is shown.
    if (!sopUid.isEmpty() && sopUid != state.sopInstanceUid()) return;
    if (frame != 0 && frame != state.frameNumber()) return;
    if (m_view.FMeasureList && !m_view.FMeasureList->At(m_active)) m_active = 0;
    Invalidate();
}

std::shared_ptr<const ViewMarks> ViewMarking::Snapshot() const {
    // The view's store can be exchanged without a call to this object, so the kept marks count
    // only while the store is the one they were made from.
    if (m_marks && m_followed == m_view.FMeasureList) return m_marks;
    auto made = std::make_shared<ViewMarks>();
    const ViewState& state = m_view.State();
    if (MeasurementStore* store = m_view.FMeasureList) {
        if (m_followed != store) {
            disconnect(m_following);
            m_following = connect(store, &MeasurementStore::Changed, this, &ViewMarking::StoreChanged);
        }
        if (state.image) {
            made->entries = MarksOf(*store, state.sopInstanceUid(), state.frameNumber());
            // The copy shows afterwards which entries MeasureNew has changed. Both lists are
            // compared by index, so MeasureNew must keep their number and order.
            const QList<ViewMarks::Mark> before = made->entries;
            MeasureNew(*made, *state.image);
            for (qsizetype i = 0; i < before.size(); ++i) {
                MeasurementEntry filled = made->entries[i].entry;
                // Findings of older programs have whole pixels. Other points would count as a change of the
                // reader's.
                if (!before[i].entry.text.isEmpty()) filled.points = before[i].entry.points;
                // FillIn sends no signal, so writing back does not drop the marks while they are
                // being made.
                if (filled != before[i].entry) store->FillIn(before[i].id, filled);
            }
        }
    }
    m_followed = m_view.FMeasureList;
    made->active = m_active;
    made->pilot = m_pilot;
    made->scoutMode = m_view.FScoutLineMode;
    made->scoutThickness = m_view.FScoutLineThickness;
    made->cursor3D = m_cursor3D;
    m_marks = made;
    return m_marks;
}

MeasurementScale ViewMarking::Scale() const {
    const LoadedImagePtr& image = m_view.State().image;
    return {m_view.DicomData(), CalibrationOf(*Snapshot()), image ? image->header.get() : nullptr};
}

// --- measurements

const ViewMarking* ViewMarking::OfActiveTile() const {
    // A view without tiles is its own active view. The null returned then ends the redirection in
    // methods that call themselves on the tile.
    const TdView* tile = m_view.GetActiveView();
    return tile == &m_view ? nullptr : &tile->Marking();
}

ViewMarking* ViewMarking::OfActiveTile() {
    return const_cast<ViewMarking*>(std::as_const(*this).OfActiveTile());
}

void ViewMarking::DeleteLastMeassurement() {
    if (ViewMarking* tile = OfActiveTile()) return tile->DeleteLastMeassurement();
    // The reference stays valid because m_marks holds the list. The id is passed by value, so
    // Delete may drop the marks.
    const QList<ViewMarks::Mark>& shown = Snapshot()->entries;
    if (!shown.isEmpty()) Delete(shown.last().id);
}

void ViewMarking::Delete(MeasurementStore::Id id) {
    MeasurementStore* store = m_view.FMeasureList;
    const MeasurementEntry* entry = store ? store->At(id) : nullptr;
    if (!entry) return;
    // The text must be written before Remove, after which the entry is gone from the store.
    const QString region = entry->IsRegion() ? WriteEntry(*entry) : QString();
    store->Undo().beginMacro({});
    Remove(store->GroupOf(id));
    // Sent inside the macro, so changes that directly connected receivers make to the store join
    // the same undo step.
    if (!region.isEmpty()) emit m_view.OnROIDelete(region);
    store->Undo().endMacro();
}

void ViewMarking::Remove(const QList<MeasurementStore::Id>& ids) {
    MeasurementStore& store = *m_view.FMeasureList;
    // Has to be found out before the removal, while the ids can still be looked up. Each id must
    // exist in the store, since the result of At() is used unchecked.
    const bool calibrated =
        std::any_of(ids.begin(), ids.end(), [&](auto id) { return store.At(id)->IsCalibration(); });
    if (ids.isEmpty()) return;
    store.Undo().beginMacro({});
    store.Remove(ids);
    if (calibrated) RenewValues();
    store.Undo().endMacro();
}

void ViewMarking::RenewValues() {
    MeasurementStore& store = *m_view.FMeasureList;
    const ViewState& state = m_view.State();
    // Snapshot() would write the new values into the store outside of this undo step, and undo would not
    // bring the old ones back. So the entries are taken from the store itself.
    ViewMarks marks;
    marks.entries = MarksOf(store, state.sopInstanceUid(), state.frameNumber());
    const MeasurementScale scale(m_view.DicomData(), CalibrationOf(marks),
                                 state.image ? state.image->header.get() : nullptr);
    // Goes over all frames of the image, not only the shown one, since they share the calibration.
    for (MeasurementStore::Id id : store.All())
        if (store.At(id)->sopUid == state.sopInstanceUid())
            store.Replace(id, Completed(*store.At(id), scale));
}

std::optional<MeasurementEntry> ViewMarking::GetCurrentWidget() const {
    if (const ViewMarking* tile = OfActiveTile()) return tile->GetCurrentWidget();
    const QList<ViewMarks::Mark>& shown = Snapshot()->entries;
    const MeasurementEntry* entry = m_view.FMeasureList ? m_view.FMeasureList->At(m_active) : nullptr;
    if (!entry && !shown.isEmpty()) entry = &shown.last().entry;
    return entry ? std::optional(*entry) : std::nullopt;
}

void ViewMarking::SetWidget(MeasurementEntry entry) {
    if (ViewMarking* tile = OfActiveTile()) return tile->SetWidget(entry);
    // Parts of a group mean nothing alone, and a calibration belongs to its own image.
    if (!m_view.FMeasureList || !m_view.HasImage() || entry.norbergPart || entry.IsCalibration()) return;
    entry = CopiedTo(m_view.State().sopInstanceUid(), m_view.State().frameNumber(), entry);
    const QList<MeasurementEntry> fitted = FittedTo(m_view.DicomData(), {entry});
    if (fitted.isEmpty()) return;
    // Moving comes before measuring, because the values depend on the pixels at the final place.
    entry = ShiftDuplicateMeasurement(fitted.first(), *m_view.FMeasureList, m_view.Geometry().storedSize());
    entry = Completed(Measured(entry, *m_view.State().image), Scale());
    m_active = m_view.FMeasureList->Add(entry);
    // m_active gets the new id only after Add has returned, so marks made during Add would still
    // name the former entry.
    Invalidate();
}

QString ViewMarking::RecalculateROI(const QString& measurement) const {
    auto entry = ReadEntry(measurement);
    if (!entry || !entry->IsRegion() || !m_view.HasImage()) return {};
    *entry = CopiedTo(m_view.State().sopInstanceUid(), m_view.State().frameNumber(), *entry);
    return WriteEntry(Measured(*entry, *m_view.State().image));
}

void ViewMarking::SetActiveEntry(MeasurementStore::Id id) {
    if (m_active == id) return;
    m_active = id;
    Invalidate();
}

// --- calibration

void ViewMarking::StartCalibration() {
    m_calibrating = true;
    m_view.Set_DCMtool(int(Measurement::Distance));
    for (TdView* tile : m_view.Tiles()) tile->Marking().StartCalibration();
}

void ViewMarking::EndCalibration() {
    // Without this check a call outside a calibration would replace the user's tool by the
    // distance tool.
    if (!m_calibrating) return;
    m_calibrating = false;
    m_view.Set_DCMtool(int(Measurement::Distance));
    for (TdView* tile : m_view.Tiles()) tile->Marking().EndCalibration();
}

bool ViewMarking::CalibrateFromLength(double millimetres, QPointF from, QPointF to) {
    MeasurementStore* store = m_view.FMeasureList;
    // Written as !(x > 0) so that NaN is refused as well.
    if (!store || !(millimetres > 0) || QLineF(from, to).length() < 1) return false;

    // The proportion of the pixels stays, so it is the header's spacing that grows or shrinks.
    const PixelUnit unit = MeasurementScale(m_view.DicomData(), std::nullopt).For({from, to});
    // If the header's spacing is 0.5 by 0.5 and a line of 100 pixels is really 25 mm long, the
    // header gives 50 mm, the factor is 0.5 and the new spacing 0.25 by 0.25.
    const double factor = millimetres / unit.Length(from, to);
    const ViewState& state = m_view.State();
    MeasurementEntry distance, calibration;
    distance.sopUid = calibration.sopUid = state.sopInstanceUid();
    distance.frame = state.frameNumber();
    distance.kind = Measurement::Distance;
    distance.points = {from, to};
    calibration.kind = Measurement::Calibration;
    calibration.length = millimetres;
    calibration.spacing = {unit.x * factor, unit.y * factor};

    store->Undo().beginMacro({});
    // The earlier calibration goes first, so that RenewValues finds only the new one. The distance
    // is completed with the new spacing directly, as the calibration is not in the store yet.
    DeleteCalibrationOfImage();
    store->Add(Completed(distance, MeasurementScale(m_view.DicomData(), calibration.spacing)));
    store->Add(calibration);
    RenewValues();
    store->Undo().endMacro();
    return true;
}

double ViewMarking::AskForLength(double former) {
    const QString image = m_view.State().sopInstanceUid();
    const QPointer<TdView> guard(&m_view);
    TCalibrationQueryForm form(m_view.window());
    form.SetUltrasoundRegions(m_view.DicomData().HasUSRegion);
    if (former > 0) form.SetValue(former);
    const bool answered = form.ShowModal() == QDialog::Accepted;
    // The order matters: the dialog handles events, so the view may be gone, and guard must be
    // tested before m_view is touched.
    return answered && guard && m_view.State().sopInstanceUid() == image ? form.Value() : 0;
}

void ViewMarking::DeleteCalibrationOfImage() {
    if (ViewMarking* tile = OfActiveTile()) return tile->DeleteCalibrationOfImage();
    if (!m_view.FMeasureList) return;
    QList<MeasurementStore::Id> gone;
    // The ids are gathered first, because Remove changes the store and drops the marks this loop
    // reads.
    for (const ViewMarks::Mark& mark : Snapshot()->entries)
        if (mark.entry.IsCalibration()) gone += m_view.FMeasureList->GroupOf(mark.id);
    Remove(gone);
}

void ViewMarking::DeleteAllCalibrations() {
    if (!m_view.FMeasureList) return;
    QList<MeasurementStore::Id> gone;
    // Runs through the whole store, so calibrations of images not shown are removed too.
    for (MeasurementStore::Id id : m_view.FMeasureList->All())
        if (m_view.FMeasureList->At(id)->IsCalibration()) gone += id;
    Remove(gone);
}

// --- scout lines and 3D cursor

void ViewMarking::SetScoutPilotDicomData(const DICOMdata& image) {
    m_pilot = ScoutPilot(image);
    Invalidate();
    for (TdView* tile : m_view.Tiles()) tile->Marking().SetScoutPilotDicomData(image);
}

void ViewMarking::ClearImage() {
    // Without a pilot there is nothing to repaint here, but the tiles keep their own and are
    // always asked.
    if (m_pilot) {
        m_pilot.reset();
        Invalidate();
    }
    for (TdView* tile : m_view.Tiles()) tile->Marking().ClearImage();
}

void ViewMarking::SetCursor3D(bool on) {
    m_cursor3D = on;
    Invalidate();
    for (TdView* tile : m_view.Tiles()) tile->Marking().SetCursor3D(on);
}

void ViewMarking::TakeScoutLines(const ViewMarking& parent) {
    // Nothing is invalidated here, so call this before the new tile makes its first snapshot.
    m_pilot = parent.m_pilot;
    m_cursor3D = parent.m_cursor3D;
}

void ViewMarking::SetScoutLineMode(TScoutLineMode mode) {
    // The mode is kept in the view and copied into the marks, so a change shows only after
    // Invalidate().
    m_view.FScoutLineMode = mode;
    Invalidate();
    for (TdView* tile : m_view.Tiles()) tile->Marking().SetScoutLineMode(mode);
}

void ViewMarking::SetScoutLineThickness(int pixels) {
    if (pixels <= 0) return;
    m_view.FScoutLineThickness = pixels;
    Invalidate();
    for (TdView* tile : m_view.Tiles()) tile->Marking().SetScoutLineThickness(pixels);
}
