#include "viewer/reading/SliceSync.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "imageview/View.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/ImageSteps.h"

namespace {

constexpr int lookInterval = 20;  // ms between two looks whether the pictures are there

// The image of a view that goes image by image. At an end of its series it waits for the others.
int imageAfter(int gone, const TdView* view) {
    return std::clamp(view->FSyncOffset + gone, 0, int(view->Files()->entries.size()) - 1);
}

}  // namespace

SliceSync::SliceSync(ViewPool& views, StudyModel& studies, SeriesPlacement& placement, ImageSteps& imageSteps)
    : m_views(views), m_studies(studies), m_placement(placement) {
    m_wait.setSingleShot(true);
    connect(&m_wait, &QTimer::timeout, this, &SliceSync::showLevels);
    connect(&imageSteps, &ImageSteps::Moved, this, &SliceSync::follow);
    // A series that comes into a coupled view opens at the level of its body, with "Bind" at its first image.
    connect(&placement, &SeriesPlacement::SeriesShown, this, [this, &imageSteps](TdView* view) {
        if (!view->Synchronize()) return placeDose(view);
        m_apart.remove(view);
        if (!imageSteps.ThroughSeries) showLevels();
        takePlaces();
    });
    connect(&views, &ViewPool::GridChanged, this, &SliceSync::showHidden);
    connect(&studies, &StudyModel::Opened, this, [this] {
        m_left.clear();
        ForgetLevels();
    });
}

void SliceSync::CoupleAll() {
    m_apart.clear();
    for (TdView* view : m_views.Views()) view->SetSynchronize(!view->Filename().isEmpty());
    if (coupled().isEmpty()) return;  // the levels belong to a tab whose views come back
    for (BodyLevel& known : m_levels[m_placement.MainStudy()]) known.shown = known.paged;
    showLevels();
    takePlaces();
}

void SliceSync::ReleaseAll() {
    release(coupled());
}

// Readers align what they see. So a released body whose series wait at their ends goes on from there when it
// is coupled again.
void SliceSync::release(const QList<TdView*>& views) {
    for (TdView* view : views) view->SetSynchronize(false);
    for (const TdView* released : views) {
        BodyLevel* own = levelOf(released);
        if (!own || !own->shown.plane.valid || isCoupled(own)) continue;
        if (own->paged.middle != own->shown.middle) continue;  // paged in a view that was released before
        std::pair nearest(true, std::numeric_limits<double>::max());  // hidden, mm from the body's level
        for (const TdView* view : m_views.Views()) {                  // also those that were released before
            if (!view->Files() || levelOf(view) != own) continue;
            const auto planes = m_studies.Planes(m_placement.PlaceOf(view));
            const std::pair distance(
                view->isHidden(),
                DistanceOf(own->shown.middle, (*planes)[size_t(view->LoadedImageNumber())]));
            if (distance >= nearest) continue;
            nearest = distance;
            own->paged = sliceOf(view);
        }
        own->shown = own->paged;
    }
}

void SliceSync::Toggle(TdView* view) {
    TdView* active = m_views.ActiveView();
    if (view->Synchronize()) {
        release({view});
    } else if (!active->Filename().isEmpty() && !view->Filename().isEmpty()) {
        for (TdView* each : {active, view}) {
            if (each->Synchronize()) continue;
            m_apart.remove(each);
            // Beside coupled views of its body it gets a level of its own, and so keeps its distance.
            if (isCoupled(levelOf(each))) m_apart.insert(each);
            each->SetSynchronize(true);
            if (BodyLevel* own = levelOf(each)) own->shown = own->paged = sliceOf(each);
        }
    }
    if (view != active) view->DisableTileViewFrames();
    takePlaces();
}

void SliceSync::KeepTab() {
    QList<Coupled>& left = m_left[m_placement.MainStudy()] = {};
    for (TdView* view : coupled())
        left << Coupled{view, m_placement.PlaceOf(view), m_apart.contains(view),
                        view->LoadedImageNumber() - view->FSyncOffset};
}

void SliceSync::BringTabBack() {
    m_apart.clear();
    for (const auto& [view, series, isApart, gone] : m_left.take(m_placement.MainStudy())) {
        if (m_placement.PlaceOf(view) != series) continue;
        view->SetSynchronize(true);
        view->FSyncOffset = view->LoadedImageNumber() - gone;
        if (isApart) m_apart.insert(view);
    }
}

void SliceSync::ForgetLevels() {
    m_levels.clear();
    takePlaces();
}

// All coupled views, also those that an enlarged one hides.
QList<TdView*> SliceSync::coupled() const {
    QList<TdView*> views = m_views.Views();
    views.removeIf([](const TdView* view) { return !view->Synchronize() || !view->Files(); });
    return views;
}

// Whether the view has a picture of its series, which tells the size of the slices. While the first one
// loads, it may still have that of another series.
bool SliceSync::hasPicture(const TdView* view) const {
    return view->DicomData().SerInstUID == m_placement.PlaceOf(view).seriesUid;
}

// The frame of reference, or else the series. Empty while it is not known.
QString SliceSync::bodyOf(const TdView* view) const {
    if (view->Synchronize() && m_apart.contains(view)) return QString::number(m_views.NumberOf(view));
    const SeriesPlace place = m_placement.PlaceOf(view);
    if (!hasPicture(view)) return m_studies.Description(place).frameOfReferenceUid;
    const QString& frame = view->DicomData().FrameOfRefUID;
    return frame.isEmpty() ? place.seriesUid : frame;
}

// The size of the slice comes from the view's present image, as all images of a series have the same size.
Level SliceSync::sliceOf(const TdView* view, int image) const {
    const auto planes = m_studies.Planes(m_placement.PlaceOf(view));
    const FramePlane straightest = StraightestNear(image, *planes);
    if (!straightest.valid) return {};
    const FramePlane& plane = (*planes)[size_t(image)];
    const DICOMdata& data = view->DicomData();
    const Vec3 across = plane.row * (data.XYZori[0] * data.PixelSpacing.X / 2);
    const Vec3 down = plane.column * (data.XYZori[1] * data.PixelSpacing.Y / 2);
    return {straightest, plane.position + across + down};
}

Level SliceSync::sliceOf(const TdView* view) const {
    return sliceOf(view, view->LoadedImageNumber());
}

// The level of the view's body in comparable planes. Null while the body or the position is not known.
SliceSync::BodyLevel* SliceSync::levelOf(const TdView* view) {
    const QString body = bodyOf(view);
    const FramePlane plane = sliceOf(view).plane;
    if (body.isEmpty() || !plane.valid) return nullptr;
    std::list<BodyLevel>& levels = m_levels[m_placement.MainStudy()];
    for (BodyLevel& known : levels)
        if (known.body == body && AreComparable(known.plane, plane)) return &known;
    return &levels.emplace_back(BodyLevel{body, plane});
}

bool SliceSync::isCoupled(const BodyLevel* level) {
    const QList<TdView*> views = coupled();
    return std::any_of(views.begin(), views.end(),
                       [&](const TdView* view) { return levelOf(view) == level; });
}

// Remembers what the coupled views show. `gone`: the images that series without positions have moved since
// they were coupled.
void SliceSync::takePlaces(int gone) {
    for (TdView* view : coupled())
        if (gone == 0 || imageAfter(gone, view) != view->LoadedImageNumber())
            view->FSyncOffset = view->LoadedImageNumber() - gone;
}

void SliceSync::follow(TdView* moved, int before) {
    if (!hasPicture(moved)) return;  // the next step takes the others along
    if (!moved->Synchronize()) {
        if (BodyLevel* own = levelOf(moved)) own->paged = sliceOf(moved);
        return;
    }
    QList<TdView*> views = coupled();
    // First come the visible views, and of these the series that go furthest through the body. Where the
    // reader has not paged yet, they say what the level is, and no localizer or bolus tracking.
    const auto reach = [this](const TdView* view) {
        return std::pair(!view->isHidden(), ReachOf(*m_studies.Planes(m_placement.PlaceOf(view))));
    };
    std::stable_sort(views.begin(), views.end(),
                     [&](const TdView* a, const TdView* b) { return reach(a) > reach(b); });

    const auto isFilm = [this](const TdView* view) { return !sliceOf(view).plane.valid; };
    const bool plays = moved->FCineModeActive && isFilm(moved);
    const int gone = moved->LoadedImageNumber() - moved->FSyncOffset;
    // The view that takes along those with positions. When the reader has moved one without, it goes image by
    // image, too.
    const TdView* leading = isFilm(moved) ? nullptr : moved;
    for (TdView* view : std::as_const(views)) {
        if (view == moved || (leading && !isFilm(view))) continue;
        if (!isFilm(view)) {
            leading = view;
            before = view->LoadedImageNumber();
        }
        show(view, plays && isFilm(view) ? imageInTime(view, moved) : imageAfter(gone, view));
    }
    if (leading) moveLevels(leading, before, views);
    showLevels();
    takePlaces(plays ? 0 : gone);  // after a film, steps by hand begin at these images
}

void SliceSync::moveLevels(const TdView* moved, int before, const QList<TdView*>& views) {
    BodyLevel* own = levelOf(moved);
    if (!own) return;
    const Level from = own->shown.plane.valid ? own->shown : sliceOf(moved, before), to = sliceOf(moved);
    own->shown = own->paged = to;
    QSet<const BodyLevel*> done{own};
    const auto goAlong = [&](BodyLevel* other, Level level) {
        if (!done.contains(other) && GoAlong(level, from, to)) other->shown = other->paged = level;
        done.insert(other);
    };
    for (const TdView* view : views) {
        BodyLevel* other = levelOf(view);
        if (other && other->shown.plane.valid)
            goAlong(other, other->shown);
        else if (other && hasPicture(view))
            goAlong(other, sliceOf(view));
    }
    // Bodies that are only in released views stay. Those that are in no view at present go along.
    for (const TdView* view : m_views.Views()) done.insert(levelOf(view));
    for (BodyLevel& other : m_levels[m_placement.MainStudy()]) goAlong(&other, other.shown);
}

// Looks again while the body of a view is not known, since only its picture tells it for certain.
void SliceSync::showLevels() {
    for (TdView* view : coupled()) {
        const BodyLevel* own = levelOf(view);
        if (!own && view->IsLoading()) m_wait.start(lookInterval);
        if (!own) continue;
        const auto planes = m_studies.Planes(m_placement.PlaceOf(view));
        if (const auto image = SliceAt(own->shown, *planes, view->LoadedImageNumber())) show(view, *image);
    }
}

// Shows a dose at the level to which the reader has paged the images that it belongs to, also while nothing
// is coupled: its first slices are black.
void SliceSync::placeDose(TdView* view) {
    const SeriesPlace place = m_placement.PlaceOf(view);
    if (view->LoadedImageNumber() > 0 || m_studies.Description(place).modality != "RTDOSE") return;
    const BodyLevel* own = levelOf(view);
    if (!own) return;
    if (const auto image = SliceAt(own->paged, *m_studies.Planes(place), 0)) show(view, *image);
}

void SliceSync::show(TdView* view, int image) {
    if (image == view->LoadedImageNumber()) return;
    if (view->isHidden())
        view->SetLoadedImageNumber(image);  // its picture is loaded when the view is seen again
    else
        m_placement.ShowSeriesImage(view, image);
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
