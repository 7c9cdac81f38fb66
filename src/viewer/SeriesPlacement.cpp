/*
 * Decides which series stands in which view and records it in m_places. LoadSeriesIntoView() puts
 * a series into a view; fillViews() calls it for views that are still empty, after a change of
 * grid or when files arrive. Monitor 1 belongs to the main study, and monitor 2 to the second
 * study or, without one, to the main study too. Automatic filling waits until IsPlaced is set. The
 * series in the active view decides which study is active in the model.
 */
#include "viewer/SeriesPlacement.h"

#include <algorithm>

#include "core/Config.h"
#include "dicom/Modalities.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/language/Language.h"
#include "viewer/SeriesLayout.h"
#include "viewer/ViewPool.h"

namespace {

TCustomSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
}

}  // namespace

SeriesPlacement::SeriesPlacement(ViewPool& pool, StudyModel& studies) : m_pool(pool), m_studies(studies) {
    connect(&studies, &StudyModel::StudyChanged, this, &SeriesPlacement::takeStudyFiles);
    connect(&studies, &StudyModel::Opened, this, [this] { SetMainStudy(this->m_studies.ActiveStudyUid()); });
    // The main study stays when the reader goes to another tab; this only fills the gap while
    // there is none.
    connect(&studies, &StudyModel::ActiveStudyChanged, this, [this] {
        if (m_mainStudy.isEmpty()) SetMainStudy(this->m_studies.ActiveStudyUid());
    });
    connect(&pool, &ViewPool::ActiveViewChanged, this, &SeriesPlacement::takeMeantStudy);
    connect(&studies, &StudyModel::SortTypeChanged, this, [this](const SeriesPlace& changed) {
        // Compares the series UID alone, so all sub-sequences of the series get the new order.
        for (TdView* view : this->m_pool.Views())
            if (PlaceOf(view).seriesUid == changed.seriesUid) takeFiles(view);
    });
    for (TdView* view : pool.Views())
        connect(view, &TdView::OnFilenameChange, this, [this](TdView* changed) {
            // A view that loses its picture loses its place too, whichever method emptied it.
            if (changed->Filename().isEmpty()) forget(changed);
        });
}

void SeriesPlacement::forget(TdView* view) {
    // Emitted only if the view had a place, so emptying it twice reports it once.
    if (m_places.remove(view) > 0) emit SeriesShown(view, {});
}

bool SeriesPlacement::LoadSeriesIntoView(TdView* view, const SeriesPlace& place, int image, bool force) {
    if (!view) return false;
    // Without `force` an occupied or hidden view is left alone, which still counts as success.
    // False means that there was nothing to load, and fillViews() then tries the next series.
    if (!force && (!view->Filename().isEmpty() || view->isHidden())) return true;
    const std::shared_ptr<const SeriesFiles> files = m_studies.Files(place);
    if (files->entries.isEmpty()) return false;
    // During a change of grid, the image that was in the active view takes the place of the one
    // asked for, so the reader does not lose it.
    if (place == m_lastSeen.place && files->indexOf(m_lastSeen.key) >= 0)
        image = files->indexOf(m_lastSeen.key);
    // Image 9 of a series with five becomes index 4. The list cannot be empty here, which
    // std::clamp needs for its bounds.
    image = std::clamp(image, 0, int(files->entries.size()) - 1);

    const SeriesPlace before = PlaceOf(view);
    if (before.studyUid != place.studyUid) {
        // The view is emptied first, since settings for the new study would be recorded for the former
        // series.
        if (!view->Filename().isEmpty()) view->ClearPicture();
        emit StudyComes(view, place.studyUid);
    }
    m_places.insert(view, place);
    m_cleared.remove(view);
    view->FLoadedStudyNumber = m_studies.IndexOf(place.studyUid);
    // An ID that begins with "3/" gives 2, since the view counts series from 0.
    view->FLoadedSeriesNumber = m_studies.ThumbId(place).section('/', 0, 0).toInt() - 1;
    view->FUseLastWindowValues = false;
    view->SetFiles(files);
    view->SetLoadedImageNumber(image);
    view->SetFilename(files->entries[image].key);
    emit SeriesShown(view, place);
    takeMeantStudy();
    return true;
}

// Loading into a view that is not the active one therefore does not change which study is meant.
void SeriesPlacement::takeMeantStudy() {
    m_studies.SetActiveIndex(m_studies.IndexOf(PlaceOf(m_pool.ActiveView()).studyUid));
}

bool SeriesPlacement::ShowSeriesImage(TdView* view, int image) {
    const std::shared_ptr<const SeriesFiles> files = view ? view->Files() : nullptr;
    // An image out of range is refused here, not moved to the nearest one as in
    // LoadSeriesIntoView().
    if (!files || image < 0 || image >= files->entries.size()) return false;
    view->SetLoadedImageNumber(image);
    view->SetFilename(files->entries[image].key);
    return true;
}

void SeriesPlacement::ClearView(TdView* view) {
    if (!view) return;
    view->SetFilename({});
    // Marks the view as empty on purpose, so that fillViews() passes it over until a series is
    // loaded into it or AutoLoadSeries() starts afresh.
    m_cleared.insert(view);
}

bool SeriesPlacement::Frame(const QString& studyUid) {
    // The active view is asked first, so the frame does not move when it shows the study already.
    for (TdView* view : QList{m_pool.ActiveView()} + m_pool.VisibleViews()) {
        if (PlaceOf(view).studyUid != studyUid) continue;
        if (view != m_pool.ActiveView()) m_pool.SetActiveView(view);
        return true;
    }
    return false;
}

void SeriesPlacement::takeFiles(TdView* view) {
    const SeriesPlace place = PlaceOf(view);
    if (place.IsEmpty()) return;
    const std::shared_ptr<const SeriesFiles> files = m_studies.Files(place);
    // The same pointer means the same list, so the view is not disturbed. An empty list does not
    // replace the files that the view has.
    if (files != view->Files() && !files->entries.isEmpty()) view->SetFiles(files);
    view->FLoadedStudyNumber = m_studies.IndexOf(place.studyUid);
    view->FLoadedSeriesNumber = m_studies.ThumbId(place).section('/', 0, 0).toInt() - 1;
}

// Keeps a view on the sub-sequence that has its picture. The number of this sub-sequence can change when
// images arrive; the next step would then show another echo.
void SeriesPlacement::followPicture(TdView* view) {
    const SeriesPlace before = PlaceOf(view), now = m_studies.PlaceWith(before, view->Key());
    if (now == before) return;
    m_places.insert(view, now);
    emit SeriesShown(view, now);
}

// Puts new series into views that are still empty. The pictures in front of the reader stay.
void SeriesPlacement::takeStudyFiles(int index) {
    const QString studyUid = m_studies.StudyUid(index);
    for (TdView* view : m_pool.Views()) {
        if (PlaceOf(view).studyUid != studyUid) continue;
        // Has to come before takeFiles(), which fetches the files for the place recorded here.
        followPicture(view);
        takeFiles(view);
    }
    fillViews(1);
    if (!m_pool.DualMonitor()) return;
    // A view emptied on purpose rules out a new grid, because SetSplitView() leads to
    // AutoLoadSeries(), which forgets m_cleared and would fill it again.
    const bool first = studyUid == m_secondStudy && m_cleared.isEmpty() && IsPlaced;
    first ? layOutSecondStudy() : fillViews(2);
}

// --- grids

void SeriesPlacement::SetSplitView(int columns, int rows, int monitor) {
    // The settings get the grid that the pool has afterwards, not the one asked for.
    showGrid({columns, rows}, monitor);
    (monitor == 2 ? settings().CurrentMonitor2Split : settings().CurrentMonitor1Split) = m_pool.Grid(monitor);
}

void SeriesPlacement::showGrid(QPoint grid, int monitor) {
    TdView* active = m_pool.ActiveView();
    // Noted before the grid changes and emptied at the end, so that later loads start at the image
    // they ask for.
    m_lastSeen = {PlaceOf(active), active->Key()};
    m_pool.SetGrid(monitor, grid);
    AutoLoadSeries(monitor);
    m_lastSeen = {};
}

// The change is not kept in the settings, since an enlarged picture is no choice of a grid for the next
// study.
void SeriesPlacement::ToggleSplitView(TdView* view) {
    const int monitor = m_pool.MonitorOf(view);
    // From 3 by 2 this goes to a single view, and from there back to the last grid, 3 by 2.
    const QPoint grid = m_pool.Grid(monitor) == QPoint(1, 1) ? m_pool.LastGrid(monitor) : QPoint(1, 1);
    showGrid(grid, monitor);
}

int SeriesPlacement::announcedSeries() const {
    const TDcmNetThreadHandler::Job job = TDcmNetThreadHandler::Instance().RunningRetrieve();
    // The result is 0 unless the main study itself is being retrieved, so the larger number in
    // GetAutoSplitLayout() is then that of the series already here.
    if (!job || job->CurrentSUID() != m_mainStudy) return 0;
    const QList<TSeriesInfo> series = job->CurrentSeries();
    if (series.isEmpty()) return job->CurrentSerCount() + 1;
    return int(std::count_if(series.cbegin(), series.cend(),
                             [](const TSeriesInfo& one) { return HoldsPictures(one.SerModality); }));
}

QPoint SeriesPlacement::GetAutoSplitLayout(int monitor, int count) const {
    // A count of 2 or more is taken as given; below that the series of the study are counted.
    int series = count >= 2 ? count : int(m_studies.PlacesToLayOut(studyOf(monitor)).size());
    if (monitor == 1 || m_secondStudy.isEmpty()) series = std::max(series, announcedSeries());
    // A study alone on two monitors has half of its series on the first, and the rest on the second.
    if (count < 2 && m_pool.DualMonitor() && m_secondStudy.isEmpty()) {
        // With seven series the first monitor is laid out for (7 + 1) / 2 = 4, so 2 by 2, and the
        // second for the remaining 7 - 4 = 3, also 2 by 2.
        const QPoint first = m_pool.Grid(1);
        series = monitor == 1 ? (series + 1) / 2 : series - first.x() * first.y();
    }
    const QRect area = m_pool.MonitorArea(monitor);
    return AutoSplitLayout(series, area.width() > area.height());
}

void SeriesPlacement::ApplyAutoSplitLayout() {
    const QPoint first = GetAutoSplitLayout(1);
    SetSplitView(first.x(), first.y(), 1);
    if (!m_pool.DualMonitor()) return;
    // Worked out only now, because the rest for the second monitor depends on the grid that the
    // first one has just been given.
    const QPoint second = GetAutoSplitLayout(2);
    SetSplitView(second.x(), second.y(), 2);
}

void SeriesPlacement::RestoreMonitorSplits() {
    const QPoint first = settings().CurrentMonitor1Split, second = settings().CurrentMonitor2Split;
    SetSplitView(first.x(), first.y(), 1);
    if (m_pool.DualMonitor()) SetSplitView(second.x(), second.y(), 2);
}

// --- filling the views

bool SeriesPlacement::isShown(const SeriesPlace& place, int monitor) const {
    const QList<TdView*> views = m_pool.VisibleViews(monitor);
    return std::any_of(views.cbegin(), views.cend(), [&](TdView* view) { return PlaceOf(view) == place; });
}

void SeriesPlacement::AutoLoadSeries(int monitor) {
    // A new layout fills every empty view, also those that were emptied on purpose.
    m_cleared.clear();
    fillViews(monitor);
    const QString reason =
        IsPlaced && !settings().AutoLoadSeries
            ? TNyLocalize::Localize("LoadingIsOff", "Automatic loading is off (menu “View”).")
            : QString();
    // Set in each case, so that an old reason disappears once loading is on again.
    for (TdView* view : m_pool.ViewsOf(monitor)) view->SetEmptyText(reason);
}

void SeriesPlacement::fillViews(int monitor) {
    if (!settings().AutoLoadSeries || !IsPlaced) return;
    const bool second = monitor == 2 && !m_secondStudy.isEmpty();
    const QList<SeriesPlace> series = m_studies.PlacesToLayOut(studyOf(monitor));
    // When the second monitor belongs to the main study, too, series on either monitor count as shown.
    const int own = second || monitor == 1 ? monitor : 0;
    const QList<TdView*> views = m_pool.VisibleViews(monitor);
    for (int i = 0; i < views.size(); ++i) {
        if (!views[i]->Filename().isEmpty() || m_cleared.contains(views[i])) continue;
        // Each view gets the series of its own number or, when this series is shown already, the first one
        // that is not.
        QList<SeriesPlace> candidates = series.mid(i, 1) + series;
        candidates.removeIf([&](const SeriesPlace& place) { return isShown(place, own); });
        const auto load = [&](const SeriesPlace& place) {
            return LoadSeriesIntoView(views[i], place, 0, false);
        };
        // none_of stops at the first series that loads, so a view gets just one. When none loads,
        // the views after it would find none either.
        if (std::none_of(candidates.cbegin(), candidates.cend(), load)) return;
    }
}

void SeriesPlacement::SetSecondStudy(const QString& studyUid) {
    if (m_secondStudy == studyUid) return;
    // Emitted while m_secondStudy still names the former study; SecondStudyChanged follows when
    // the new one is in place.
    emit SecondStudyLeaves();
    m_secondStudy = studyUid;
    emit SecondStudyChanged(studyUid);
}

bool SeriesPlacement::HasMainStudyBoth() const {
    if (m_secondStudy.isEmpty()) return true;
    const QList<TdView*> views = m_pool.VisibleViews(2);
    const auto show = [&](const QString& studyUid) {
        return std::any_of(views.begin(), views.end(),
                           [&](const TdView* view) { return PlaceOf(view).studyUid == studyUid; });
    };
    // Both conditions count: a second monitor with pictures of both studies, or with no picture,
    // gives false.
    return show(m_mainStudy) && !show(m_secondStudy);
}

void SeriesPlacement::OpenSecondStudy(const QString& studyUid) {
    if (studyUid == m_mainStudy) return;  // the main study is on the screen already
    SetSecondStudy(studyUid);
    // With one monitor the study is only recorded as the second one, and no view changes.
    if (!m_pool.DualMonitor()) return;
    // layOutSecondStudy() chooses a grid only for empty views, and fillViews() does nothing before
    // IsPlaced is set, so both steps come first.
    m_pool.ClearMonitorViews(2);
    IsPlaced = true;
    layOutSecondStudy();
}

// Chooses a grid for the second study when its first images arrive and the setting AutoTileViews is on. Later
// images go into the grid that is there.
void SeriesPlacement::layOutSecondStudy() {
    const QList<TdView*> views = m_pool.VisibleViews(2);
    const bool isEmpty = std::all_of(views.cbegin(), views.cend(),
                                     [](const TdView* view) { return view->Filename().isEmpty(); });
    if (!isEmpty || !settings().AutoTileViews) return fillViews(2);
    const QPoint grid = GetAutoSplitLayout(2);
    SetSplitView(grid.x(), grid.y(), 2);
}

bool SeriesPlacement::HasRoomBeside() const {
    // With one monitor the list is empty and all_of is true, so only the second study and
    // SecondStudyWasClosed decide.
    const QList<TdView*> views = m_pool.DualMonitor() ? m_pool.VisibleViews(2) : QList<TdView*>();
    return m_secondStudy.isEmpty() && !SecondStudyWasClosed &&
           std::all_of(views.begin(), views.end(),
                       [](const TdView* view) { return view->Filename().isEmpty(); });
}

QString SeriesPlacement::StudyToStandBeside() const {
    // Unlike HasRoomBeside(), this needs a second monitor, but does not ask whether its views are
    // empty.
    if (!m_pool.DualMonitor() || !m_secondStudy.isEmpty() || SecondStudyWasClosed) return {};
    return m_studies.OtherStudyOfPatient(m_mainStudy);
}

void SeriesPlacement::SetMainStudy(const QString& studyUid) {
    if (m_mainStudy == studyUid) return;
    m_mainStudy = studyUid;
    emit MainStudyChanged(studyUid);
}

QString SeriesPlacement::StudyBeingRead() const {
    // The main study counts as long as its patient is the one meant, even if another of his
    // studies is active.
    return m_studies.IsOfMeantPatient(m_mainStudy) ? m_mainStudy : m_studies.ActiveStudyUid();
}

int SeriesPlacement::studyOf(int monitor) const {
    return m_studies.IndexOf(monitor == 2 && !m_secondStudy.isEmpty() ? m_secondStudy : m_mainStudy);
}

bool SeriesPlacement::MayStandIn(const TdView* view, const SeriesPlace& place) const {
    if (!m_pool.DualMonitor() || m_secondStudy.isEmpty() || settings().AllowCrossDrag) return true;
    // The second study may stand only on monitor 2, and every other study, not just the main one,
    // only on monitor 1.
    return (place.studyUid == m_secondStudy) == (m_pool.MonitorOf(view) == 2);
}
