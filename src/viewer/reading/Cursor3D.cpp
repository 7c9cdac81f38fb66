#include "viewer/reading/Cursor3D.h"

#include <QGuiApplication>

#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/PlaneMath.h"
#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/SliceMath.h"

namespace {

// The place in the patient under the pointer.
std::optional<Vec3> pointedPlace(const TdView& view) {
    const DICOMdata& data = view.DicomData();
    if (data.ScrPosX < 0 || data.ScrPosY < 0) return std::nullopt;
    return PlaneOf(data).patientFromImage({data.ScrPosX + 0.5, data.ScrPosY + 0.5});
}

}  // namespace

Cursor3D::Cursor3D(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement)
    : views(views), studies(studies), placement(placement) {
    Cursor3DTimer.setInterval(100);
    connect(&Cursor3DTimer, &QTimer::timeout, this, [this] {
        if (!latched && !(QGuiApplication::queryKeyboardModifiers() & Qt::AltModifier)) stop();
    });
    updating.setSingleShot(true);
    connect(&updating, &QTimer::timeout, this, &Cursor3D::Update3DCursor);
    commands.Add({.names = {"N3DLocalizerpressALTkey1", "Btn3DCursor"},
                  .caption = "3D Localizer (press ALT key)",
                  .hint = "3D Cursor",
                  .icon = "crosshair",
                  .run = [this] { Switch(!latched); },
                  .enabled = [&views] { return views.ActiveView()->GetActiveView()->HasImage(); },
                  .checked = [this] { return latched; },
                  .shortCaption = "3D Cursor"});
}

void Cursor3D::Hold() {
    if (!on) start();
}

void Cursor3D::Switch(bool latch) {
    latched = latch;
    if (latch && !on) start();
    if (!latch) stop();
}

void Cursor3D::start() {
    on = true;
    Cursor3DTimer.start();
    for (TdView* view : views.VisibleViews()) view->Marking().SetCursor3D(true);
    if (!source) source = views.ActiveView()->GetActiveView();
    for (TdView* view : views.VisibleViews()) view->SetToolCursor();
    updating.start(0);
    emit Switched(true);
}

void Cursor3D::stop() {
    if (!on) return;
    on = false;
    Cursor3DTimer.stop();
    updating.stop();
    for (TdView* view : views.Views()) {
        view->Marking().SetCursor3D(false);
        view->Marking().ClearImage();
        view->SetToolCursor();
    }
    emit Switched(false);
}

void Cursor3D::PointerMoved(TdView* part) {
    source = part;
    if (on && !updating.isActive()) updating.start(0);
}

void Cursor3D::Update3DCursor() {
    if (!on || !source) return;
    const DICOMdata& pointed = source->DicomData();
    for (TdView* view : views.VisibleViews()) {
        const TdView* other = view->GetActiveView();
        const bool comparable = view != source && view != source->ParentView() && other->HasImage() &&
                                source->HasImage() && !pointed.FrameOfRefUID.isEmpty() &&
                                other->DicomData().FrameOfRefUID == pointed.FrameOfRefUID;
        if (comparable)
            showIn(view, *source);
        else
            view->Marking().ClearImage();
    }
}

void Cursor3D::showIn(TdView* view, const TdView& pointed) {
    const std::optional<Vec3> place = pointedPlace(pointed);
    const auto nearest =
        place ? SliceNearestTo(*place, *studies.Planes(placement.PlaceOf(view))) : std::nullopt;
    if (!nearest) {
        view->Marking().ClearImage();
        return;
    }
    // A tiled view keeps its images.
    if (view->Tiles().isEmpty() && view->LoadedImageNumber() != nearest->index)
        placement.ShowSeriesImage(view, nearest->index);
    DICOMdata pilot = pointed.DicomData();
    pilot.sValue = nearest->distance;
    view->Marking().SetCursor3D(true);
    view->Marking().SetScoutPilotDicomData(pilot);
}
