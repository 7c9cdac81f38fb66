#pragma once

#include <QElapsedTimer>
#include <QHash>
#include <QObject>
#include <QTimer>

#include "dicom/Frames.h"
#include "viewer/StudyModel.h"

class SeriesPlacement;
class TdView;
class ViewPool;

/// Goes through the images of a view as the reader asks: wheel, keys, stack tool, cine.
///
/// No image is left out. The next one is asked for when the last one is on the screen, in this view and in
/// those that follow it, at most 60 a second. Steps that come meanwhile wait. When pictures are slow, paging
/// slows down and does not jump. Only Follow leaves images out.
class ImageSteps : public QObject {
    Q_OBJECT
public:
    ImageSteps(ViewPool& views, StudyModel& studies, SeriesPlacement& placement);

    /// Steps by `count` images, or back when it is negative. Steps that wait for another view, another series
    /// or the other direction are dropped. A report is scrolled to its end first.
    void Step(TdView* view, int count);
    /// Steps for a drag of the mouse. Leaves images out when the drag is quicker than the pictures, so that
    /// they stay close behind it.
    void Follow(TdView* view, int count);
    /// Shows an image at once, without those between. The number is kept within the series.
    void Jump(TdView* view, int image);
    /// Forgets the steps that wait.
    void Drop() { m_waiting = 0; }
    /// Whether steps wait, or a picture that was asked for is not on the screen yet.
    bool IsBusy() const { return m_waiting != 0 || !m_unpainted.isEmpty(); }

    /// Opens in the view the series or sub-sequence that is `step` places further. Those without images are
    /// passed over. False, and nothing changes, when there is none.
    bool StepSeries(TdView* view, int step, bool fromLastImage = false);
    bool HasNeighbour(const TdView* view, int step) const { return !neighbour(view, step).IsEmpty(); }

    /// Whether steps go on into the next series after the last image, and into the previous one before the
    /// first.
    bool ThroughSeries = false;

signals:
    /// The reader has gone from image `before` of the view's series to another one, which may not be painted
    /// yet. Not sent for views that only follow another one. In a series that has just come, `before` is the
    /// image at which it begins.
    void Moved(TdView* view, int before);

private:
    using Shown = QHash<TdView*, FrameKey>;
    Shown shown() const;
    void next();
    void take(TdView* view, int count);
    bool move(TdView* view, int count);
    bool scrollDocument(TdView* view, int direction);
    void awaitChanges(const Shown& before);
    void painted(TdView* view, const FrameKey& key);
    void checkUnpainted();
    SeriesPlace neighbour(const TdView* view, int step) const;

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    TdView* m_stepping = nullptr;
    SeriesPlace m_series;  ///< the series of the waiting steps
    int m_waiting = 0;
    bool m_follows = false;
    Shown m_unpainted;
    QElapsedTimer m_sinceStep;
    QTimer m_pause, m_watch;
};
