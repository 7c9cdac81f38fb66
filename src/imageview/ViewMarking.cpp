#include "imageview/ViewMarking.h"

#include <QPointer>
#include <cmath>
#include <utility>

#include "imageview/View.h"
#include "imageview/tools/CalibrationQuery.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/RegionStatistics.h"

ViewMarking::ViewMarking(TdView& view) : view(view) {}

ViewMarking::~ViewMarking() = default;

void ViewMarking::Invalidate() {
    marks.reset();
    view.update();
}

void ViewMarking::ImageChanged() {
    active = 0;
    Invalidate();
}

void ViewMarking::StoreChanged(const QString& sopUid, int frame) {
    const ViewState& state = view.State();
    if (!sopUid.isEmpty() && sopUid != state.sopInstanceUid()) return;
    if (frame != 0 && frame != state.frameNumber()) return;
    if (view.FMeasureList && !view.FMeasureList->At(active)) active = 0;
    Invalidate();
}

std::shared_ptr<const ViewMarks> ViewMarking::Snapshot() const {
    if (marks && followed == view.FMeasureList) return marks;
    auto made = std::make_shared<ViewMarks>();
    const ViewState& state = view.State();
    if (MeasurementStore* store = view.FMeasureList) {
        if (followed != store) {
            disconnect(following);
            following = connect(store, &MeasurementStore::Changed, this, &ViewMarking::StoreChanged);
        }
        if (state.image) {
            made->entries = MarksOf(*store, state.sopInstanceUid(), state.frameNumber());
            for (ViewMarks::Mark& mark : made->entries)
                if (mark.entry.IsRegion() && mark.entry.text.isEmpty()) {
                    mark.entry = Measured(mark.entry, *state.image);
                    store->FillIn(mark.id, mark.entry);
                }
        }
    }
    followed = view.FMeasureList;
    made->active = active;
    made->pilot = pilot;
    made->scoutMode = view.FScoutLineMode;
    made->scoutThickness = view.FScoutLineThickness;
    made->cursor3D = cursor3D;
    marks = made;
    return marks;
}

MeasurementScale ViewMarking::Scale() const {
    return {view.DicomData(), CalibrationOf(*Snapshot())};
}

// --- measurements

const ViewMarking* ViewMarking::OfActiveTile() const {
    const TdView* tile = view.GetActiveView();
    return tile == &view ? nullptr : &tile->Marking();
}

ViewMarking* ViewMarking::OfActiveTile() {
    return const_cast<ViewMarking*>(std::as_const(*this).OfActiveTile());
}

void ViewMarking::DeleteLastMeassurement() {
    if (ViewMarking* tile = OfActiveTile()) return tile->DeleteLastMeassurement();
    const QList<ViewMarks::Mark>& shown = Snapshot()->entries;
    if (!shown.isEmpty()) Delete(shown.last().id);
}

void ViewMarking::Delete(MeasurementStore::Id id) {
    MeasurementStore* store = view.FMeasureList;
    const MeasurementEntry* entry = store ? store->At(id) : nullptr;
    if (!entry) return;
    const QString region = entry->IsRegion() ? WriteEntry(*entry) : QString();
    store->Remove(store->GroupOf(id));
    if (!region.isEmpty()) emit view.OnROIDelete(region);
}

QString ViewMarking::GetCurrentWidget() const {
    if (const ViewMarking* tile = OfActiveTile()) return tile->GetCurrentWidget();
    const QList<ViewMarks::Mark>& shown = Snapshot()->entries;
    const MeasurementEntry* entry = view.FMeasureList ? view.FMeasureList->At(active) : nullptr;
    if (!entry && !shown.isEmpty()) entry = &shown.last().entry;
    return entry ? WriteEntry(*entry) : QString();
}

void ViewMarking::SetWidget(const QString& measurement) {
    if (ViewMarking* tile = OfActiveTile()) return tile->SetWidget(measurement);
    auto entry = ReadEntry(measurement);
    // Parts of a group mean nothing alone, and a calibration belongs to its own image.
    if (!entry || !view.FMeasureList || !view.HasImage() || entry->norbergPart || entry->IsCalibration())
        return;
    *entry = CopiedTo(view.State().sopInstanceUid(), view.State().frameNumber(), *entry);
    *entry = ShiftDuplicateMeasurement(*entry, *view.FMeasureList);
    *entry = Completed(Measured(*entry, *view.State().image), Scale());
    active = view.FMeasureList->Add(*entry);
    Invalidate();
}

QString ViewMarking::RecalculateROI(const QString& measurement) const {
    auto entry = ReadEntry(measurement);
    if (!entry || !entry->IsRegion() || !view.HasImage()) return {};
    *entry = CopiedTo(view.State().sopInstanceUid(), view.State().frameNumber(), *entry);
    return WriteEntry(Measured(*entry, *view.State().image));
}

void ViewMarking::SetActiveEntry(MeasurementStore::Id id) {
    if (active == id) return;
    active = id;
    Invalidate();
}

// --- calibration

void ViewMarking::StartCalibration() {
    calibrating = true;
    view.Set_DCMtool(Measurement::Distance);
    for (TdView* tile : view.Tiles()) tile->Marking().StartCalibration();
}

void ViewMarking::EndCalibration() {
    if (!calibrating) return;
    calibrating = false;
    view.Set_DCMtool(Measurement::Distance);
    for (TdView* tile : view.Tiles()) tile->Marking().EndCalibration();
}

bool ViewMarking::CalibrateFromLength(double millimetres, QPoint from, QPoint to) {
    MeasurementStore* store = view.FMeasureList;
    const QPoint line = to - from;
    if (!store || !(millimetres > 0) || std::hypot(line.x(), line.y()) < 1) return false;

    // The proportion of the pixels stays, so it is the header's spacing that grows or shrinks.
    const PixelUnit unit = MeasurementScale(view.DicomData(), std::nullopt).For({from, to});
    const double factor = millimetres / unit.Length(from, to);
    const ViewState& state = view.State();
    MeasurementEntry distance, calibration;
    distance.sopUid = calibration.sopUid = state.sopInstanceUid();
    distance.frame = state.frameNumber();
    distance.kind = Measurement::Distance;
    distance.points = {from, to};
    calibration.kind = Measurement::Calibration;
    calibration.length = millimetres;
    calibration.spacing = {unit.x * factor, unit.y * factor};

    store->Undo().beginMacro({});
    DeleteCalibrationOfImage();
    store->Add(Completed(distance, MeasurementScale(view.DicomData(), calibration.spacing)));
    store->Add(calibration);
    store->Undo().endMacro();
    return true;
}

void ViewMarking::AskForLength(QPoint from, QPoint to, double former) {
    const QString image = view.State().sopInstanceUid();
    const QPointer<TdView> guard(&view);
    TCalibrationQueryForm form(view.window());
    form.SetUltrasoundRegions(view.DicomData().HasUSRegion);
    form.FModifiedCalib = former > 0;
    if (former > 0) form.SetValue(former);
    const bool answered = form.ShowModal() == QDialog::Accepted;
    // Another image may stand here by now.
    if (!guard) return;
    if (answered && view.State().sopInstanceUid() == image) CalibrateFromLength(form.Value(), from, to);
    emit view.OnCalibEnd(&view);
}

void ViewMarking::DeleteCalibrationOfImage() {
    if (ViewMarking* tile = OfActiveTile()) return tile->DeleteCalibrationOfImage();
    if (!view.FMeasureList) return;
    QList<MeasurementStore::Id> gone;
    for (const ViewMarks::Mark& mark : Snapshot()->entries)
        if (mark.entry.IsCalibration()) gone += view.FMeasureList->GroupOf(mark.id);
    view.FMeasureList->Remove(gone);
}

void ViewMarking::DeleteAllCalibrations() {
    if (!view.FMeasureList) return;
    QList<MeasurementStore::Id> gone;
    for (MeasurementStore::Id id : view.FMeasureList->All())
        if (view.FMeasureList->At(id)->IsCalibration()) gone += id;
    view.FMeasureList->Remove(gone);
}

// --- scout lines and 3D cursor

void ViewMarking::SetScoutPilotDicomData(const DICOMdata& image) {
    pilot = ScoutPilot(image);
    Invalidate();
    for (TdView* tile : view.Tiles()) tile->Marking().SetScoutPilotDicomData(image);
}

void ViewMarking::ClearImage() {
    if (pilot) {
        pilot.reset();
        Invalidate();
    }
    for (TdView* tile : view.Tiles()) tile->Marking().ClearImage();
}

void ViewMarking::SetCursor3D(bool on) {
    cursor3D = on;
    Invalidate();
    for (TdView* tile : view.Tiles()) tile->Marking().SetCursor3D(on);
}

void ViewMarking::TakeScoutLines(const ViewMarking& parent) {
    pilot = parent.pilot;
    cursor3D = parent.cursor3D;
}

void ViewMarking::SetScoutLineMode(TScoutLineMode mode) {
    view.FScoutLineMode = mode;
    Invalidate();
}

void ViewMarking::SetScoutLineThickness(int pixels) {
    if (pixels <= 0) return;
    view.FScoutLineThickness = pixels;
    Invalidate();
}
