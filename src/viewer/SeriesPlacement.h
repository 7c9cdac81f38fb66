#pragma once

#include <QHash>
#include <QObject>
#include <QPoint>
#include <QSet>

#include "viewer/StudyModel.h"

class TdView;
class ViewPool;

/// Puts series into views and knows what stands where. Every command that opens a series comes here.
///
/// It also sees to it that frame and tab agree: whichever view becomes the active one
/// (ViewPool::SetActiveView) and whatever comes into it, the study shown there is the active study of
/// StudyModel, and that is the one which commands mean. Above an empty view the tab stays.
class SeriesPlacement : public QObject {
    Q_OBJECT
public:
    SeriesPlacement(ViewPool& pool, StudyModel& studies);

    /// What the view shows; an empty place for an empty view.
    SeriesPlace PlaceOf(const TdView* view) const { return m_places.value(view); }
    /// Shows a series from the image on. A view that shows something already is left alone unless `force`.
    /// False when the series has no images. When the grid changes, the active series comes back with the
    /// image last seen.
    bool LoadSeriesIntoView(TdView* view, const SeriesPlace& place, int image = 0, bool force = true);
    /// Steps within the series of a view. False outside it.
    bool ShowSeriesImage(TdView* view, int image);
    /// The reader wants the view empty: images that arrive do not fill it.
    void ClearView(TdView* view);
    bool IsCleared(const TdView* view) const { return m_cleared.contains(view); }
    /// Takes the frame to a view that shows the study: it stays where it is when that one does. False when
    /// none does.
    bool Frame(const QString& studyUid);

    /// Changes the grid of a monitor, keeps it in the settings and fills the new views.
    void SetSplitView(int columns, int rows, int monitor);
    /// Between one view and the grid before, on the monitor of the view.
    void ToggleSplitView(TdView* view);
    /// The grid for so many series; without a number for those of the study that the monitor shows.
    QPoint GetAutoSplitLayout(int monitor, int count = 0) const;
    void ApplyAutoSplitLayout();
    void RestoreMonitorSplits();  ///< the grids of the settings

    /// One series for each empty view of the monitor, when the setting AutoLoadSeries is on and the study is
    /// laid out.
    void AutoLoadSeries(int monitor);
    /// The study in the second thumbnail bar, and on the second monitor where there is one; empty: none, both
    /// monitors belong to the active study. Takes effect with the next layout.
    void SetSecondStudy(const QString& studyUid);
    /// Shows it at once, too.
    void OpenSecondStudy(const QString& studyUid);
    /// Over two monitors the next study stands beside the active one, unless the reader has closed it. Empty
    /// when none is wanted.
    QString StudyToStandBeside() const;
    QString SecondStudy() const { return m_secondStudy; }
    /// Over two monitors: no other study stands on the second one, or the main study's protocol needs both.
    bool HasMainStudyBoth() const;
    /// The study that was opened, or whose tab was clicked: the grid is its own, with all that the reader
    /// puts there, and so are the first thumbnail bar and the hanging protocol.
    QString MainStudy() const { return m_mainStudy; }
    void SetMainStudy(const QString& studyUid);
    /// The study that report, dictation and read mark mean: the main study, also while the frame is on a
    /// prior one. While the frame is on another patient, the study in the frame.
    QString StudyBeingRead() const;
    /// With a study on each monitor the setting AllowCrossDrag decides whether the reader may mix them.
    bool MayStandIn(const TdView* view, const SeriesPlace& place) const;

    /// The reader does not want a second study beside the active one.
    bool SecondStudyWasClosed = false;
    bool IsPlaced = false;  ///< the main study has its layout, and series may fill empty views

signals:
    /// A series of another study than before is about to take the view.
    void StudyComes(TdView* view, const QString& studyUid);
    /// Another series stands in the view, or none.
    void SeriesShown(TdView* view, const SeriesPlace& place);
    void MainStudyChanged(const QString& studyUid);
    void SecondStudyLeaves();  ///< its views show it still
    void SecondStudyChanged(const QString& studyUid);

private:
    struct Seen {
        SeriesPlace place;
        FrameKey key;
    };
    void showGrid(QPoint grid, int monitor);
    void takeFiles(TdView* view);
    void followPicture(TdView* view);
    void takeStudyFiles(int index);
    void forget(TdView* view);
    void fillViews(int monitor);
    bool isShown(const SeriesPlace& place, int monitor) const;
    int announcedSeries() const;
    int studyOf(int monitor) const;
    void takeMeantStudy();
    void layOutSecondStudy();

    ViewPool& m_pool;
    StudyModel& m_studies;
    QHash<const TdView*, SeriesPlace> m_places;
    QSet<const TdView*> m_cleared;  ///< by the reader, and still empty
    Seen m_lastSeen;                ///< the active view's picture before the last change of the grid
    QString m_mainStudy;
    QString m_secondStudy;
};
