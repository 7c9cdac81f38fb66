#include "viewer/reading/SliceSync.h"

#include <algorithm>
#include <cmath>

#include "imageview/View.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/ImageSteps.h"

namespace {

constexpr int lookInterval = 20;  // ms between two looks whether the pictures are there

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
    m_wait.setSingleShot(true);
    connect(&m_wait, &QTimer::timeout, this, &SliceSync::goToOneLevel);
    connect(&imageSteps, &ImageSteps::Moved, this, &SliceSync::follow);
    // A series that comes into a coupled view goes to the level of the others, and none of them jumps. With
    // "Bind" it begins with its first image.
    connect(&placement, &SeriesPlacement::SeriesShown, this, [this, &imageSteps](TdView* view) {
        if (!view->Synchronize()) return;
        QList<TdView*> others = coupled();
        others.removeOne(view);
        const bool begins = !imageSteps.ThroughSeries && view->LoadedImageNumber() == 0;
        if (!begins || !join(view, others, true)) UpdateSyncFrameDistances();
    });
    connect(&views, &ViewPool::GridChanged, this, &SliceSync::showHidden);
    connect(&studies, &StudyModel::StudyChanged, this, &SliceSync::keepPlaces);
    connect(&studies, &StudyModel::SortTypeChanged, this, &SliceSync::keepPlaces);
}

void SliceSync::CoupleAll() {
    m_wait.stop();
    for (TdView* view : m_views.VisibleViews()) view->SetSynchronize(!view->Filename().isEmpty());
    UpdateSyncFrameDistances();
}

void SliceSync::CoupleAtOneLevel() {
    CoupleAll();
    goToOneLevel();
}

// Waits for the pictures, since at first only they tell whether two views show the same body.
void SliceSync::goToOneLevel() {
    const QList<TdView*> views = coupled();
    if (std::any_of(views.begin(), views.end(), std::mem_fn(&TdView::IsLoading)))
        return m_wait.start(lookInterval);
    couple(true);
}

// All coupled views, also those that an enlarged one hides. First come those that lead: a view at the end of
// its series may only wait there for the others, and the active one is in the reader's hands.
QList<TdView*> SliceSync::coupled() const {
    const auto isInside = [](const TdView* view) {
        return view->LoadedImageNumber() > 0 && view->LoadedImageNumber() + 1 < view->GetRefImageCount();
    };
    QList<TdView*> views = m_views.Views();
    views.removeIf([](const TdView* view) { return !view->Synchronize(); });
    std::stable_partition(views.begin(), views.end(),
                          [this](const TdView* view) { return view == m_views.ActiveView(); });
    std::stable_partition(views.begin(), views.end(), isInside);
    return views;
}

void SliceSync::couple(bool atOneLevel) {
    QList<TdView*> leading;
    for (TdView* view : coupled()) {
        join(view, leading, atOneLevel);
        leading << view;
    }
}

// Couples the view at the level of the first of the others that shows the same body in comparable planes. The
// view goes there, or else it has to be there already. A series that ends before this level counts as being
// there, so that it goes along as soon as the others reach it. False: the view is coupled at its own level.
bool SliceSync::join(TdView* view, const QList<TdView*>& others, bool goes) {
    takePlace(view, view->LoadedImageNumber());
    FramePlane& plane = m_places[view].plane;
    const FramePlane own = plane;
    const QString space = spaceOf(view);
    for (const TdView* other : others) {
        const FramePlane leading = m_places.value(other).plane;
        if (space.isEmpty() || spaceOf(other) != space || !own.valid || !leading.valid ||
            !AreComparable(leading, own))
            continue;
        const Vec3 normal = NormalOf(own), level = withMiddle(leading, *other).middle;
        plane.position = own.position + normal * (level - own.position).dot(normal);
        const std::optional<int> image = imageFor(view, other);
        if (image == view->LoadedImageNumber()) return true;
        if (goes && image) return m_placement.ShowSeriesImage(view, *image);
        plane = own;
        return false;
    }
    return false;
}

// The frame of reference. A view that is loading may still have the picture of another series.
QString SliceSync::spaceOf(const TdView* view) const {
    return view->IsLoading() ? m_studies.Description(m_placement.PlaceOf(view)).frameOfReferenceUid
                             : view->DicomData().FrameOfRefUID;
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
    couple(false);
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
        if (!image || *image == view->LoadedImageNumber()) continue;
        if (view->isHidden())
            view->SetLoadedImageNumber(*image);  // its picture is loaded when the view is seen again
        else
            m_placement.ShowSeriesImage(view, *image);
    }
    if (plays) UpdateSyncFrameDistances();  // later steps by hand begin at these images
}

// Shows the images to which views have gone while an enlarged one hid them.
void SliceSync::showHidden() {
    for (TdView* view : m_views.VisibleViews()) {
        const int shown = view->Files() ? view->Files()->indexOf(view->Key()) : -1;
        if (shown >= 0 && shown != view->LoadedImageNumber())
            m_placement.ShowSeriesImage(view, view->LoadedImageNumber());
    }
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
