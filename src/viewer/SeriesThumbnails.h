#pragma once

#include "viewer/StudyModel.h"

#include <QHash>
#include <QImage>
#include <QObject>
#include <QThreadPool>
#include <atomic>

class SeriesPlacement;
class TThumbBar;
class ViewPool;

/// Fills the two thumbnail bars: the active study's, and beside it that of a second study. The places and
/// captions stand at once; the pictures come from a worker, those that are in sight first.
class SeriesThumbnails : public QObject {
    Q_OBJECT
public:
    /// The bars belong to the window and outlive this object.
    SeriesThumbnails(TThumbBar& main, TThumbBar& second, StudyModel& studies, ViewPool& views,
                     SeriesPlacement& placement);
    ~SeriesThumbnails() override;

    /// Builds the bar that shows the study anew; without an index that of the active tab.
    void RefreshSeriesThumbnails(int index = -1);
    /// The bar that shows the study; the main one for a study that stands in none.
    TThumbBar& GetThumbBarOfStudy(const QString& studyUid) const;
    /// Frames the thumbnail of the active view's series.
    void FocusActiveSeriesThumb();
    /// The picture of a series as far as it has come; null before.
    QImage Picture(const SeriesPlace& place) const;
    void Clear();

private:
    void fill(TThumbBar& bar, int index);
    void fetch(const QList<SeriesPlace>& places);
    FrameKey pictureOf(const SeriesPlace& place) const;
    void arrived(const SeriesPlace& place, const FrameKey& key, const QImage& picture);

    TThumbBar &main, &second;
    StudyModel& studies;
    ViewPool& views;
    SeriesPlacement& placement;
    struct Known {
        FrameKey key;
        QImage picture;
    };
    QHash<QString, Known> pictures;  ///< by series and sub-sequence
    std::shared_ptr<std::atomic<int>> generation;
    QThreadPool workers;
};
