#include "viewer/reading/SliceSync.h"

#include <QTimer>
#include <algorithm>
#include <cmath>

#include "imageview/View.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/ImageSteps.h"

namespace {

FramePlane planeAt(const SlicePlanes& planes, int image) {
    return image >= 0 && image < int(planes.size()) ? planes[size_t(image)] : FramePlane();
}

// Adds the middle of the slice to its plane. The size of the slice comes from the view's present image, as
// all images of a series have the same size.
LeadingSlice withMiddle(const FramePlane& plane, const TdView& view) {
    const DICOMdata& data = view.DicomData();
    const Vec3 across = plane.row * (data.XYZori[0] * data.PixelSpacing.X / 2);
    const Vec3 down = plane.column * (data.XYZori[1] * data.PixelSpacing.Y / 2);
    return {plane, plane.position + across + down};
}

}  // namespace

SliceSync::SliceSync(ViewPool& views, StudyModel& studies, SeriesPlacement& placement, ImageSteps& imageSteps)
    : m_views(views), m_studies(studies), m_placement(placement) {
    connect(&imageSteps, &ImageSteps::Moved, this, &SliceSync::follow);
    // A series that comes into a coupled view goes to the level of the others, and none of them jumps. With
    // "Bind" it begins with its first image.
    connect(&placement, &SeriesPlacement::SeriesShown, this, [this, &imageSteps](TdView* view) {
        if (!view->Synchronize()) return;
        UpdateSyncFrameDistances();
        if (!imageSteps.ThroughSeries && view->LoadedImageNumber() == 0) goToLevel({view});
    });
    connect(&studies, &StudyModel::StudyChanged, this, &SliceSync::keepPlaces);
    connect(&studies, &StudyModel::SortTypeChanged, this, &SliceSync::keepPlaces);
}

void SliceSync::CoupleAll() {
    for (TdView* view : m_views.VisibleViews()) view->SetSynchronize(!view->Filename().isEmpty());
    UpdateSyncFrameDistances();
    goToLevel({});
}

void SliceSync::CoupleAtOneLevel() {
    CoupleAll();
    goToLevel(m_views.VisibleViews());
}

// All coupled views. Those that an enlarged one hides go along, so that they are at its level when they are
// back.
QList<TdView*> SliceSync::coupled() const {
    QList<TdView*> views = m_views.Views();
    views.removeIf([](const TdView* view) { return !view->Synchronize(); });
    return views;
}

// Moves these views to the level of the others, or of the first one, and couples all anew. Waits for the
// pictures, since only they tell whether two views show the same body.
void SliceSync::goToLevel(const QList<TdView*>& moving) {
    constexpr int pause = 20;  // ms
    const QList<TdView*> views = coupled();
    if (std::any_of(views.begin(), views.end(), std::mem_fn(&TdView::IsLoading)))
        return QTimer::singleShot(pause, this, [this, moving] { goToLevel(moving); });
    UpdateSyncFrameDistances();
    QList<TdView*> leading, following;
    for (TdView* view : views) (moving.contains(view) ? following : leading) << view;
    for (TdView* view : following) {
        takePlace(view, view->LoadedImageNumber());
        const auto level = levelOf(leading, view);
        leading << view;
        const auto slice = level ? SliceNearestTo(*level, *planesOf(view)) : std::nullopt;
        if (slice && m_placement.ShowSeriesImage(view, slice->index)) takePlace(view, slice->index);
    }
    if (!following.isEmpty()) UpdateSyncFrameDistances();
}

// The place at which the first of the others is coupled that shows the same body in comparable planes.
std::optional<Vec3> SliceSync::levelOf(const QList<TdView*>& others, const TdView* view) const {
    const QString& space = view->DicomData().FrameOfRefUID;
    const FramePlane plane = m_places.value(view).plane;
    if (space.isEmpty() || !plane.valid) return std::nullopt;
    for (const TdView* other : others) {
        const FramePlane leading = m_places.value(other).plane;
        if (other != view && other->DicomData().FrameOfRefUID == space && leading.valid &&
            AreComparable(leading, plane))
            return withMiddle(leading, *other).middle;
    }
    return std::nullopt;
}

std::shared_ptr<const SlicePlanes> SliceSync::planesOf(const TdView* view) const {
    return m_studies.Planes(m_placement.PlaceOf(view));
}

void SliceSync::ReleaseAll() {
    for (TdView* view : m_views.Views())
        if (view->Synchronize()) view->SetSynchronize(false);
}

void SliceSync::Toggle(TdView* view) {
    TdView* active = m_views.ActiveView();
    if (view->Synchronize()) {
        view->SetSynchronize(false);
    } else if (!active->Filename().isEmpty() && !view->Filename().isEmpty()) {
        active->SetSynchronize(true);
        view->SetSynchronize(true);
    }
    if (view != active) view->DisableTileViewFrames();
    UpdateSyncFrameDistances();
}

void SliceSync::UpdateSyncFrameDistances() {
    const QList<TdView*> views = coupled();
    for (TdView* view : views) takePlace(view, view->LoadedImageNumber());
    // A series that ends before the level of another one counts as being there, so that it goes along as soon
    // as the others reach it.
    for (const TdView* view : views)
        for (TdView* other : views) {
            const auto level = levelOf({other}, view);
            const auto nearest = level ? SliceNearestTo(*level, *planesOf(view)) : std::nullopt;
            auto& [plane, step, picture] = m_places[view];
            if (!nearest || nearest->index != view->LoadedImageNumber() ||
                nearest->distance <= std::abs(step.distance) / 2)
                continue;
            const Vec3 normal = NormalOf(plane);
            plane.position = plane.position + normal * (*level - plane.position).dot(normal);
            break;
        }
}

void SliceSync::takePlace(TdView* view, int image) {
    const auto planes = planesOf(view);
    const SliceStep step = StepAt(*planes, image);
    const QList<SeriesEntry> images = view->Files() ? view->Files()->entries : QList<SeriesEntry>();
    m_places.insert(view, {planeAt(*planes, image), step, FrameKey::parse(images.value(image).key)});
    view->FSyncOffset = image;
    view->FSyncFrameDistance = step.distance;
}

// Finds the coupled pictures again. Their numbers change when images arrive or are sorted anew.
void SliceSync::keepPlaces() {
    for (TdView* view : coupled()) {
        const Place before = m_places.value(view);
        const int image = view->Files() ? view->Files()->indexOf(before.picture) : -1;
        takePlace(view, image < 0 ? view->LoadedImageNumber() : image);
        if (image >= 0 && before.plane.valid) m_places[view].plane = before.plane;
    }
}

void SliceSync::follow(TdView* moved) {
    if (!moved->Synchronize()) return;
    const auto isFilm = [this](const TdView* view) { return !m_places.value(view).plane.valid; };
    const bool plays = moved->FCineModeActive && isFilm(moved);
    for (TdView* view : coupled()) {
        if (view == moved || !view->Files()) continue;
        const std::optional<int> image =
            plays && isFilm(view) ? imageInTime(view, moved) : imageFor(view, moved);
        if (image && *image != view->LoadedImageNumber()) m_placement.ShowSeriesImage(view, *image);
    }
    if (plays) UpdateSyncFrameDistances();  // later steps by hand begin at these images
}

int SliceSync::imageInTime(const TdView* view, const TdView* film) {
    constexpr double usual = 40;  // ms
    const auto frameTime = [](const TdView* of) {
        return of->DicomData().FrameRate > 0 ? of->DicomData().FrameRate : usual;
    };
    const int all = int(film->Files()->entries.size()), own = int(view->Files()->entries.size());
    int steps = film->LoadedImageNumber() - film->FSyncOffset;
    if (2 * std::abs(steps) > all) steps += steps < 0 ? all : -all;  // the film has begun again
    double& begun = m_begun[view];
    begun += steps * frameTime(film) / frameTime(view);
    const int whole = int(std::floor(begun));
    begun -= whole;
    return ((view->FSyncOffset + whole) % own + own) % own;
}

std::optional<int> SliceSync::imageFor(const TdView* view, const TdView* moved) const {
    const Place leading = m_places.value(moved), followed = m_places.value(view);
    const FramePlane now = planeAt(*planesOf(moved), moved->LoadedImageNumber());
    if (leading.plane.valid && now.valid && followed.plane.valid) {
        const auto slices = planesOf(view);
        const LeadingSlice from = withMiddle(leading.plane, *moved), to = withMiddle(now, *moved);
        const QString& space = moved->DicomData().FrameOfRefUID;
        if (!space.isEmpty() && view->DicomData().FrameOfRefUID == space)
            return SliceThatFollows(from, to, followed.plane, *slices, view->LoadedImageNumber());
        return SliceAsFarOn(from, to, withMiddle(followed.plane, *view), *slices, view->LoadedImageNumber());
    }
    if (!AreComparable(leading.plane, followed.plane)) return std::nullopt;
    const double way =
        (moved->LoadedImageNumber() - moved->FSyncOffset) * StepRatio(leading.step, followed.step);
    const int last = int(view->Files()->entries.size()) - 1;
    return std::clamp(int(std::nearbyint(view->FSyncOffset + way)), 0, last);
}
