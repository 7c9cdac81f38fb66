/*
 * Collects requested steps in one signed counter and works it off one move at a time. After each
 * move the visible views are compared with their state before it, and those that changed must
 * report Painted before next goes on. Two timers help: one keeps the shortest time between steps,
 * the other looks after views whose painting does not come. Jump shows its image directly, but its
 * pictures are awaited in the same way.
 */
#include "viewer/reading/ImageSteps.h"

#include <QApplication>
#include <QScrollBar>
#include <QTextBrowser>
#include <QWindow>
#include <algorithm>
#include <cstdlib>

#include "imageview/DocumentPanel.h"
#include "imageview/View.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

namespace {

constexpr int shortestStep = 16;    // ms
constexpr int watchInterval = 200;  // ms between two looks at views that have not painted
constexpr int longestWait = 10000;  // ms for a loaded picture that is not painted
constexpr int pixelsPerLine = 16;
constexpr int mostBehind = 3;  // images; when more are waiting, Follow leaves some out

// The last image that the view can begin with, so that its tiles stay filled. -1 without a series.
int lastImage(const TdView* view) {
    if (!view->Files()) return -1;
    return view->Tiles().isEmpty() ? int(view->Files()->entries.size()) - 1 : view->ScrollBar->maximum();
}

bool canBeSeen(const TdView* view) {
    const QWindow* window = view->window()->windowHandle();
    return window && window->isExposed() && !view->visibleRegion().isEmpty();
}

}  // namespace

ImageSteps::ImageSteps(ViewPool& views, StudyModel& studies, SeriesPlacement& placement)
    : m_views(views), m_studies(studies), m_placement(placement) {
    m_pause.setSingleShot(true);
    m_pause.setTimerType(Qt::PreciseTimer);
    connect(&m_pause, &QTimer::timeout, this, &ImageSteps::next);
    m_watch.setInterval(watchInterval);
    connect(&m_watch, &QTimer::timeout, this, &ImageSteps::checkUnpainted);
    for (TdView* view : views.Views())
        connect(view, &TdView::Painted, this,
                [this, view](const TdView*, const FrameKey& key) { painted(view, key); });
}

void ImageSteps::Step(TdView* view, int count) {
    m_follows = false;
    take(view, count);
}

void ImageSteps::Follow(TdView* view, int count) {
    m_follows = true;
    take(view, count);
}

void ImageSteps::take(TdView* view, int count) {
    if (count == 0) return;
    const SeriesPlace series = m_placement.PlaceOf(view);
    // With 5 steps waiting forward, a step of -1 drops them and leaves -1, so the view turns round
    // at once.
    if (view != m_stepping || series != m_series || (count > 0) != (m_waiting > 0)) m_waiting = 0;
    m_stepping = view;
    m_series = series;
    m_waiting += count;
    next();
}

void ImageSteps::Jump(TdView* view, int image) {
    m_waiting = 0;
    const int last = lastImage(view);
    if (last < 0) return;
    // Both the keys and the image number must be read before the call below changes them.
    const Shown before = shown();
    const int from = view->LoadedImageNumber();
    if (!m_placement.ShowSeriesImage(view, std::clamp(image, 0, last))) return;
    emit Moved(view, from);
    awaitChanges(before);
}

bool ImageSteps::StepSeries(TdView* view, int step, bool fromLastImage) {
    const SeriesPlace place = neighbour(view, step);
    if (place.IsEmpty()) return false;
    m_waiting = 0;
    const int image = fromLastImage ? int(m_studies.Files(place)->entries.size()) - 1 : 0;
    return m_placement.LoadSeriesIntoView(view, place, image);
}

SeriesPlace ImageSteps::neighbour(const TdView* view, int step) const {
    const SeriesPlace shown = m_placement.PlaceOf(view);
    const QList<SeriesPlace> places = m_studies.Places(m_studies.IndexOf(shown.studyUid));
    const qsizetype here = places.indexOf(shown);
    if (here < 0) return {};
    // The sign of the step gives the direction of the search: from place 2 with -1 it tries 1,
    // then 0.
    for (qsizetype at = here + step; at >= 0 && at < places.size(); at += step)
        if (!m_studies.Files(places[at])->entries.isEmpty()) return places[at];
    return {};
}

ImageSteps::Shown ImageSteps::shown() const {
    Shown keys;
    for (TdView* view : m_views.VisibleViews())
        if (!view->Filename().isEmpty()) keys.insert(view, view->Key());
    return keys;
}

void ImageSteps::next() {
    // Whatever blocks here calls next again when it is over: the last painted view or the end of
    // the pause.
    if (m_waiting == 0 || !m_unpainted.isEmpty() || m_pause.isActive()) return;
    // If 5 ms have passed since the last step, the pause lasts the remaining 11.
    if (const qint64 rest = m_sinceStep.isValid() ? shortestStep - m_sinceStep.elapsed() : 0; rest > 0) {
        m_pause.start(int(rest));
        return;
    }
    const bool isFarBehind = m_follows && std::abs(m_waiting) > mostBehind;
    // With 9 images waiting, Follow moves by 4, then by 2, and takes the last 3 singly.
    const int count = isFarBehind ? m_waiting / 2 : m_waiting > 0 ? 1 : -1;
    m_waiting -= count;
    const Shown before = shown();
    // The view may show another series by now.
    if (m_placement.PlaceOf(m_stepping) != m_series || !move(m_stepping, count)) {
        // At the end of the images the other steps are dropped, or they would keep IsBusy true.
        m_waiting = 0;
        return;
    }
    awaitChanges(before);
    // A scrolled report changes no key, so no painting is awaited and the next step must be begun
    // here. The shortest step time still applies.
    if (m_unpainted.isEmpty()) next();
}

bool ImageSteps::move(TdView* view, int count) {
    const int direction = count > 0 ? 1 : -1, shown = view->LoadedImageNumber(), last = lastImage(view);
    if (scrollDocument(view, direction)) return true;
    // Only a single step is tested against the ends, and a larger one is cut: from image 18 of 0
    // to 19, a count of 4 shows 19.
    if (shown + direction >= 0 && shown + direction <= last) {
        if (!m_placement.ShowSeriesImage(view, std::clamp(shown + count, 0, last))) return false;
        emit Moved(view, shown);
        return true;
    }
    // StepSeries clears the counter. The steps are put back, together with the new series, so that
    // next carries on there.
    const int more = m_waiting;
    if (!ThroughSeries || !StepSeries(view, direction, direction < 0)) return false;
    m_series = m_placement.PlaceOf(view);
    m_waiting = more;
    emit Moved(view, view->LoadedImageNumber());
    return true;
}

// Scrolls a report. False at its end, so that the next image comes only then.
bool ImageSteps::scrollDocument(TdView* view, int direction) {
    if (!view->IsReportActive()) return false;
    QScrollBar* bar = view->Document()->HTMLview()->verticalScrollBar();
    if (bar->value() == (direction > 0 ? bar->maximum() : bar->minimum())) return false;
    // At least one line is scrolled, even if the system setting is 0, so the end of the report is
    // reached.
    bar->setValue(bar->value() + direction * std::max(1, QApplication::wheelScrollLines()) * pixelsPerLine);
    return true;
}

void ImageSteps::awaitChanges(const Shown& before) {
    m_sinceStep.start();
    const Shown after = shown();
    // A view missing from the earlier keys yields an empty key there, so one that has just
    // received an image is awaited too.
    for (auto it = after.cbegin(); it != after.cend(); ++it)
        if (before.value(it.key()) != it.value()) m_unpainted.insert(it.key(), it.value());
    if (!m_unpainted.isEmpty()) m_watch.start();
}

void ImageSteps::painted(TdView* view, const FrameKey& key) {
    const QList<TdView*> tiles = view->Tiles();
    // An untiled view counts only when it paints the awaited image, not a former one. A tiled view
    // counts once none of its tiles is loading.
    if (tiles.isEmpty() && m_unpainted.value(view) != key) return;
    if (std::any_of(tiles.cbegin(), tiles.cend(), [](const TdView* tile) { return tile->IsLoading(); }))
        return;
    // Paintings that nobody waits for, such as ordinary repaints, end here without starting a
    // step.
    if (m_unpainted.remove(view) == 0 || !m_unpainted.isEmpty()) return;
    m_watch.stop();
    next();
}

// Repaints views whose picture is loaded but not painted yet, since Qt can take long for that on a busy
// computer. Views that nobody can see, or that show another image by now, are no longer waited for.
void ImageSteps::checkUnpainted() {
    // The loop runs over a copy of the keys, since entries are removed inside it, also by painted
    // during a repaint.
    for (TdView* view : m_unpainted.keys()) {
        const QList<TdView*> parts = view->Tiles().isEmpty() ? QList{view} : view->Tiles();
        const auto isLoading = [](const TdView* part) { return part->IsLoading(); };
        // A picture that is still loading is waited for without limit; the longest wait applies
        // only after loading.
        if (std::any_of(parts.cbegin(), parts.cend(), isLoading)) continue;
        if (m_sinceStep.hasExpired(longestWait) || view->Key() != m_unpainted[view] ||
            std::none_of(parts.cbegin(), parts.cend(), canBeSeen))
            m_unpainted.remove(view);
        else
            for (TdView* part : parts) part->repaint();  // this sends Painted
    }
    if (!m_unpainted.isEmpty()) return;
    m_watch.stop();
    next();
}
