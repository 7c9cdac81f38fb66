#pragma once

#include <QHash>
#include <QObject>
#include <QPoint>
#include <QSet>

#include "viewer/StudyModel.h"

class TdView;
class ViewPool;

/// Puts series into views and knows which series each view shows. Every command that opens a series uses this
/// class.
///
/// Commands act on the active study of StudyModel. This class makes it the study in the active view, when
/// another view becomes active (ViewPool::SetActiveView) and when the active view gets another study. An
/// empty view changes nothing.
class SeriesPlacement : public QObject {
    Q_OBJECT
public:
    SeriesPlacement(ViewPool& pool, StudyModel& studies);

    /// The series that the view shows; an empty place for an empty view.
    SeriesPlace PlaceOf(const TdView* view) const { return m_places.value(view); }
    /// Shows a series, beginning with the image. Without `force` a view that shows something is left alone.
    /// False when the series has no images. While the grid changes, the active series opens at the image last
    /// seen.
    bool LoadSeriesIntoView(TdView* view, const SeriesPlace& place, int image = 0, bool force = true);
    /// Shows another image of the view's series. False when there is no such image.
    bool ShowSeriesImage(TdView* view, int image);
    /// Empties the view for the reader: images that arrive do not fill it.
    void ClearView(TdView* view);
    bool IsCleared(const TdView* view) const { return m_cleared.contains(view); }
    /// Makes a view of the study active, unless the active view shows the study already. False when no view
    /// shows it.
    bool Frame(const QString& studyUid);

    /// Changes the grid of a monitor, keeps it in the settings and fills the new views.
    void SetSplitView(int columns, int rows, int monitor);
    /// Switches the monitor of the view between a single view and its former grid.
    void ToggleSplitView(TdView* view);
    /// The grid for `count` series or, without a count, for the series of the monitor's study.
    QPoint GetAutoSplitLayout(int monitor, int count = 0) const;
    void ApplyAutoSplitLayout();
    void RestoreMonitorSplits();  ///< takes the grids from the settings

    /// Opens a series in each empty view of the monitor, when the setting AutoLoadSeries is on and the study
    /// is laid out. With the setting off, the empty views say so.
    void AutoLoadSeries(int monitor);
    /// Sets the study for the second thumbnail bar, and for the second monitor if there is one. With an empty
    /// UID both monitors belong to the main study. The views change only at the next layout.
    void SetSecondStudy(const QString& studyUid);
    /// Sets the second study and shows it at once.
    void OpenSecondStudy(const QString& studyUid);
    /// The study to open on the second monitor: the newest other one of the main study's patient, since only
    /// the reader puts another patient's beside it. Empty when there is no second monitor or no such study,
    /// when a second study is shown already, or when the reader has closed it.
    QString StudyToStandBeside() const;
    /// Whether nothing stands beside the main study, and the reader has not closed what stood there.
    bool HasRoomBeside() const;
    QString SecondStudy() const { return m_secondStudy; }
    /// Whether the main study has both monitors: there is no second study, or the second monitor still shows
    /// the main one.
    bool HasMainStudyBoth() const;
    /// The study that was opened, or whose tab was clicked. The grid with all its series, the first thumbnail
    /// bar and the hanging protocol belong to it.
    QString MainStudy() const { return m_mainStudy; }
    void SetMainStudy(const QString& studyUid);
    /// The study for reports, dictation and the read mark: the main study or, while the active study is of
    /// another patient, the active study.
    QString StudyBeingRead() const;
    /// Whether the reader may put the series into the view. With a study on each monitor the setting
    /// AllowCrossDrag decides whether he may mix them.
    bool MayStandIn(const TdView* view, const SeriesPlace& place) const;

    /// The reader has closed the second study. From then on no study is placed beside the main one
    /// automatically.
    bool SecondStudyWasClosed = false;
    QSet<QString> WithReadersGrid;  ///< studies for which the reader has chosen a grid himself
    bool IsPlaced = false;          ///< the main study has its layout, and series may fill empty views

signals:
    /// The view is about to show a series of another study than before.
    void StudyComes(TdView* view, const QString& studyUid);
    /// A series has been opened in the view, or it shows none any more.
    void SeriesShown(TdView* view, const SeriesPlace& place);
    void MainStudyChanged(const QString& studyUid);
    void SecondStudyLeaves();  ///< sent while views still show the second study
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
    QSet<const TdView*> m_cleared;  ///< views that the reader has emptied, and that are still empty
    Seen m_lastSeen;                ///< the active view's picture before the last change of the grid
    QString m_mainStudy;
    QString m_secondStudy;
};
