#pragma once

#include <QHash>
#include <QImage>
#include <QObject>
#include <QThreadPool>
#include <QTimer>
#include <atomic>
#include <vector>

#include "picture/pixels/FrameLoader.h"
#include "viewer/StudyModel.h"

class SeriesPlacement;
class TThumbBar;
struct TThumbImage;
class ViewPool;

/// Fills the two thumbnail bars, one for the main study and one for the second study. Captions are there at
/// once. Workers make the pictures a little later, so that the views can read their first images before, and
/// use images that a view has read. A double click opens a series in the active view.
class SeriesThumbnails : public QObject {
    Q_OBJECT
public:
    /// The bars belong to the window and outlive this object.
    SeriesThumbnails(TThumbBar& main, TThumbBar& second, StudyModel& studies, ViewPool& views,
                     SeriesPlacement& placement);
    ~SeriesThumbnails() override;

    /// Updates the bar that shows the study; without an index the main bar.
    void RefreshSeriesThumbnails(int index = -1);
    TThumbBar& MainBar() const { return m_main; }
    /// The bar that shows the study; the main bar when none does.
    TThumbBar& GetThumbBarOfStudy(const QString& studyUid) const;
    /// Frames the thumbnail of the active view's series.
    void FocusActiveSeriesThumb();
    /// The text for the thumbnail of a series, also when there is no thumbnail.
    QString Caption(const SeriesPlace& place) const;
    /// The thumbnail of a series; null until it is made.
    QImage Picture(const SeriesPlace& place) const;
    /// Gives the thumbnails of these phases a button that lays out all phases of the study.
    void MarkPhases(const QString& studyUid, const QList<SeriesPlace>& phases);
    void Clear();

signals:
    void PhasesWanted(const QString& studyUid);  ///< a button from MarkPhases was clicked
    /// A bar was clicked with the right button, at this point of the screen.
    void MenuWanted(const QPoint& position);

private:
    void fill(TThumbBar& bar, int index);
    std::vector<TThumbImage> thumbnailsOf(int index);
    void open(const TThumbBar& bar);
    void fetch();
    void make(const SeriesPlace& place, const FrameKey& key, const LoadedImagePtr& image);
    void arrived(const SeriesPlace& place, const FrameKey& key, const QImage& picture);
    /// The image that stands for a series: its middle one once the series is complete.
    FrameKey imageFor(const SeriesPlace& place, bool complete) const;

    struct Known {
        FrameKey image;
        QImage picture;  ///< null until it has been read
    };
    TThumbBar &m_main, &m_second;
    StudyModel& m_studies;
    ViewPool& m_views;
    SeriesPlacement& m_placement;
    QHash<std::pair<QString, int>, Known> m_pictures;  ///< by series and sub-sequence
    QHash<QString, QList<SeriesPlace>> m_phases;       ///< by study
    /// What each bar shows. A bar is built anew only when this has changed.
    QHash<const TThumbBar*, QStringList> m_shown;
    QList<SeriesPlace> m_wanted;
    std::shared_ptr<FrameLoader> m_loader;
    /// Series that wait for their picture, by the image that the loader reads.
    QMultiHash<QString, SeriesPlace> m_awaited;
    QTimer m_start;
    std::shared_ptr<std::atomic<int>> m_generation = std::make_shared<std::atomic<int>>(0);
    QThreadPool m_workers;
};
