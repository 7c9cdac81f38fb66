/*
 * Keeps one source view, the one under the mouse, and marks its pointed place in the other visible
 * views. Pointer moves and repaints of the source both end in updateSoon, which gathers them into
 * one run of Update3DCursor. That run compares frames of reference, and showIn turns a matching
 * view to the slice nearest to the place. The cursor starts by Switch, or by Hold followed by
 * enough movement, and the polling timer ends it when Alt is up and it is not latched.
 */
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

constexpr int dragBegins = 4;  // pixels

// The place in the patient under the pointer.
std::optional<Vec3> pointedPlace(const TdView& view) {
    const DICOMdata& data = view.DicomData();
    // Without a position in the image there is no place, and showIn then clears the mark.
    if (data.ScrPosX < 0 || data.ScrPosY < 0) return std::nullopt;
    // Half a pixel leads from the corner of the pixel to its middle, so column 10 becomes 10.5.
    return PlaneOf(data).patientFromImage({data.ScrPosX + 0.5, data.ScrPosY + 0.5});
}

}  // namespace

Cursor3D::Cursor3D(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement)
    : m_views(views), m_studies(studies), m_placement(placement) {
    Cursor3DTimer.setInterval(100);
    connect(&Cursor3DTimer, &QTimer::timeout, this, [this] {
        if (!m_latched && !(QGuiApplication::queryKeyboardModifiers() & Qt::AltModifier)) stop();
    });
    m_updating.setSingleShot(true);
    connect(&m_updating, &QTimer::timeout, this, &Cursor3D::Update3DCursor);
    commands.Add({.names = {"N3DLocalizerpressALTkey1", "Btn3DCursor"},
                  .caption = "3D Localizer (press ALT key)",
                  .hint = "3D Cursor",
                  .icon = "crosshair",
                  .run = [this] { Switch(!m_latched); },
                  .enabled = [&views] { return views.ActiveView()->GetActiveView()->HasImage(); },
                  .checked = [this] { return m_latched; },
                  .shortCaption = "3D Cursor"});
}

void Cursor3D::Hold() {
    // A repeated call keeps the first position, so the distance is measured from where Alt went
    // down.
    if (!m_on && !m_heldAt) m_heldAt = m_pointer;
}

void Cursor3D::Switch(bool latch) {
    m_latched = latch;
    // When Alt has already turned the cursor on, latching only keeps it from ending with the key.
    if (latch && !m_on) start();
    if (!latch) stop();
}

void Cursor3D::start() {
    m_on = true;
    Cursor3DTimer.start();
    for (TdView* view : m_views.VisibleViews()) view->Marking().SetCursor3D(true);
    if (!m_source) follow(m_views.ActiveView()->GetActiveView());
    for (TdView* view : m_views.VisibleViews()) view->SetToolCursor();
    m_updating.start(0);
    emit Switched(true);
}

void Cursor3D::stop() {
    if (!m_on) return;
    m_on = false;
    Cursor3DTimer.stop();
    m_updating.stop();
    // Goes through all views, not only the visible ones, since a view may have been hidden after
    // the start.
    for (TdView* view : m_views.Views()) {
        view->Marking().SetCursor3D(false);
        view->Marking().ClearImage();
        view->SetToolCursor();
    }
    emit Switched(false);
}

void Cursor3D::PointerMoved(TdView* part, QPoint onScreen) {
    m_pointer = onScreen;
    if (m_source != part) follow(part);
    if (m_heldAt && !(QGuiApplication::queryKeyboardModifiers() & Qt::AltModifier)) m_heldAt.reset();
    // The distance is the sum of both directions: 2 right and 2 down begin, 1 and 2 still wait.
    if (m_heldAt && (onScreen - *m_heldAt).manhattanLength() >= dragBegins) {
        m_heldAt.reset();
        if (!m_on) start();
    }
    updateSoon();
}

void Cursor3D::follow(TdView* part) {
    disconnect(m_following);
    m_following = connect(part, &TdView::Painted, this, &Cursor3D::updateSoon);
    m_source = part;
}

void Cursor3D::updateSoon() {
    // A running timer is not started again, so a stream of moves cannot put the update off.
    if (m_on && !m_updating.isActive()) m_updating.start(0);
}

void Cursor3D::Update3DCursor() {
    if (!m_on || !m_source) return;
    const DICOMdata& pointed = m_source->DicomData();
    for (TdView* view : m_views.VisibleViews()) {
        const TdView* other = view->GetActiveView();
        const bool comparable = view != m_source && view != m_source->ParentView() && other->HasImage() &&
                                m_source->HasImage() && !pointed.FrameOfRefUID.isEmpty() &&
                                other->DicomData().FrameOfRefUID == pointed.FrameOfRefUID;
        if (comparable)
            showIn(view, *m_source);
        else
            view->Marking().ClearImage();
    }
}

void Cursor3D::showIn(TdView* view, const TdView& pointed) {
    const std::optional<Vec3> place = pointedPlace(pointed);
    const auto nearest =
        place ? SliceNearestTo(*place, *m_studies.Planes(m_placement.PlaceOf(view))) : std::nullopt;
    if (!nearest) {
        view->Marking().ClearImage();
        return;
    }
    // A tiled view keeps its images.
    if (view->Tiles().isEmpty() && view->LoadedImageNumber() != nearest->index)
        m_placement.ShowSeriesImage(view, nearest->index);
    DICOMdata pilot = pointed.DicomData();
    pilot.sValue = nearest->distance;
    // Set again here, because start only reached the views that were visible then.
    view->Marking().SetCursor3D(true);
    view->Marking().SetScoutPilotDicomData(pilot);
}
