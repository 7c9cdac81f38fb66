#include "viewer/reading/SliceSync.h"

#include <algorithm>
#include <cmath>

#include "imageview/View.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/ImageSteps.h"

SliceSync::SliceSync(ViewPool& views, StudyModel& studies, SeriesPlacement& placement, ImageSteps& imageSteps)
    : m_views(views), m_studies(studies), m_placement(placement) {
    connect(&imageSteps, &ImageSteps::Moved, this, &SliceSync::follow);
    // Another series is coupled as it stands now, and so are the others: nothing jumps.
    connect(&placement, &SeriesPlacement::SeriesShown, this, [this](const TdView* view) {
        if (view->Synchronize()) UpdateSyncFrameDistances();
    });
    connect(&studies, &StudyModel::StudyChanged, this, &SliceSync::keepPlaces);
    connect(&studies, &StudyModel::SortTypeChanged, this, &SliceSync::keepPlaces);
}

void SliceSync::CoupleAll() {
    for (TdView* view : m_views.VisibleViews()) view->SetSynchronize(!view->Filename().isEmpty());
    UpdateSyncFrameDistances();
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
    for (TdView* view : m_views.VisibleViews()) takePlace(view, view->LoadedImageNumber());
}

void SliceSync::takePlace(TdView* view, int image) {
    const SliceStep step = StepAt(*m_studies.Planes(m_placement.PlaceOf(view)), image);
    const QList<SeriesEntry> images = view->Files() ? view->Files()->entries : QList<SeriesEntry>();
    m_places.insert(view, {step, FrameKey::parse(images.value(image).key)});
    view->FSyncOffset = image;
    view->FSyncFrameDistance = step.distance;
}

// Images have arrived, or stand in another order: the pictures of the places have other numbers.
void SliceSync::keepPlaces() {
    for (TdView* view : m_views.VisibleViews()) {
        if (!view->Synchronize()) continue;
        const int image = view->Files() ? view->Files()->indexOf(m_places.value(view).picture) : -1;
        takePlace(view, image < 0 ? view->LoadedImageNumber() : image);
    }
}

void SliceSync::follow(TdView* moved) {
    if (!moved->Synchronize()) return;
    const int way = moved->LoadedImageNumber() - moved->FSyncOffset;
    for (TdView* view : m_views.VisibleViews()) {
        if (view == moved || !view->Synchronize() || !view->Files()) continue;
        const double ratio = StepRatio(m_places.value(moved).step, m_places.value(view).step);
        const int last = int(view->Files()->entries.size()) - 1;
        const int target = std::clamp(int(std::nearbyint(view->FSyncOffset + way * ratio)), 0, last);
        if (target != view->LoadedImageNumber()) m_placement.ShowSeriesImage(view, target);
    }
}
