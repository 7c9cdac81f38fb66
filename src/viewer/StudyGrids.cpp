/*
 * Remembers how the views of each study were laid out and restores them later. Keep and its
 * relatives turn the views into Monitor records through read, filed in m_left by study; BringBack
 * hands them to show, which fills the views again. A record list holds monitor 1 first and, if the
 * study had both monitors, monitor 2 behind it.
 */
#include "viewer/StudyGrids.h"

#include "imageview/View.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

void StudyGrids::Keep() {
    const QString main = m_placement.MainStudy();
    if (main.isEmpty()) return;
    QList<Monitor>& kept = m_left[main] = {read(1)};
    if (!m_views.DualMonitor()) return;
    // m_whole names the main studies that covered both monitors although a second study was set.
    // The entry is renewed at each Keep on two monitors, and left alone on one.
    m_whole.remove(main);
    if (!m_placement.HasMainStudyBoth()) return KeepSecond();
    kept << read(2);
    if (!m_placement.SecondStudy().isEmpty()) m_whole.insert(main);
}

void StudyGrids::KeepSecond() {
    const QString second = m_placement.SecondStudy();
    // A study in m_whole has a layout for two monitors, which the single half it fills as second
    // study must not overwrite.
    if (m_views.DualMonitor() && !m_placement.HasMainStudyBoth() && !m_whole.contains(second))
        m_left[second] = {read(2)};
}

// Copies the layout apart from m_left, because a later Keep on one monitor replaces the entry
// there with a single record.
void StudyGrids::KeepPair() {
    Keep();
    const QString main = m_placement.MainStudy();
    m_pairs = {{main, m_left.value(main)}};
}

void StudyGrids::TakePair() {
    const QString main = m_placement.MainStudy();
    // Only a layout of two monitors is taken back. Otherwise the newer one in m_left stays.
    if (m_pairs.value(main).size() > 1) m_left[main] = m_pairs.take(main);
}

StudyGrids::Monitor StudyGrids::read(int monitor) const {
    const QList<TdView*> views = m_views.ViewsOf(monitor);
    Monitor kept{m_views.Grid(monitor), m_views.LastGrid(monitor)};
    // Without a visible view this is -1, and show then falls back to the first view.
    kept.first = int(views.indexOf(m_views.VisibleViews(monitor).value(0)));
    // Goes through hidden views too, so that a larger grid chosen later finds them filled.
    for (int number = 0; number < views.size(); ++number) {
        const TdView* view = views[number];
        // A coupled view that is hidden gets its picture later than its number.
        const FrameKey image = FrameKey::parse(view->GetRefImgFilename(view->LoadedImageNumber() + 1));
        if (const SeriesPlace place = m_placement.PlaceOf(view); !place.IsEmpty())
            kept.shown << Shown{number, place, image, view->GetTiling(), view->Display().Windows()};
        else if (m_placement.IsCleared(view))
            kept.cleared << number;
    }
    return kept;
}

void StudyGrids::BringBack(const QString& studyUid, int monitor) {
    const QList<Monitor> kept = m_left.value(studyUid);
    const bool hasBoth = monitor == 1 && m_views.DualMonitor();
    if (hasBoth && kept.size() > 1) show(kept.last(), 2);
    if (!kept.isEmpty()) show(kept.first(), monitor);  // the last one shown gets the active view
    // Nothing was kept for monitor 2 and no second study claims it, so it is filled automatically.
    if (hasBoth && kept.size() < 2 && m_placement.SecondStudy().isEmpty()) m_placement.AutoLoadSeries(2);
}

void StudyGrids::show(const Monitor& kept, int monitor) {
    const QList<TdView*> views = m_views.ViewsOf(monitor);
    for (const int number : kept.cleared) m_placement.ClearView(views[number]);
    for (const Shown& shown : kept.shown) {
        TdView* view = views[shown.number];
        // The place is looked up again by the image, and the index is then taken from the files of
        // that place.
        const SeriesPlace place = m_studies.PlaceWith(shown.place, shown.image);
        const int image = m_studies.Files(place)->indexOf(shown.image);
        view->Display().SetWindows(shown.windows);
        m_placement.LoadSeriesIntoView(view, place, image);
        view->SetTiling(shown.tiles.x(), shown.tiles.y());
        if (view != m_views.ActiveView()) view->DisableTileViewFrames();
    }
    // A grid with a single view shows the active view. So the view is activated before the grid is set.
    m_views.SetActiveView(views.value(kept.first, views.first()));
    m_views.SetGrid(monitor, kept.grid);
    m_views.SetLastGrid(monitor, kept.lastGrid);
}
