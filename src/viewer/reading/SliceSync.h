#pragma once

#include <QHash>
#include <QObject>
#include <QTimer>

#include "dicom/Frames.h"
#include "viewer/reading/SliceMath.h"

class ImageSteps;
class SeriesPlacement;
class StudyModel;
class TdView;
class ViewPool;

/// Moves synchronised views together by millimetres. In one frame of reference they keep the distance that
/// they had when they were coupled, but a series that ends before the level of the others waits there until
/// they reach it. In different frames one goes as far as the other. Without positions they move by the
/// distance between their slices, or image by image. Views whose planes are not comparable do not move each
/// other. While a film without positions plays, other such films play at their own speed and begin again at
/// their end. TdView::Synchronize marks a coupled view.
class SliceSync : public QObject {
    Q_OBJECT
public:
    SliceSync(ViewPool& views, StudyModel& studies, SeriesPlacement& placement, ImageSteps& steps);

    /// Couples all visible views that have an image.
    void CoupleAll();
    /// Couples the views when the reader has not brought them to one level. Views with comparable planes of
    /// the same body go to the level of the active one as soon as their pictures are there.
    void CoupleAtOneLevel();
    void ReleaseAll();
    /// Uncouples the view, or couples it with the active one. Called for a click with Ctrl.
    void Toggle(TdView* view);
    /// From now on the coupled views keep the distances that they have at present.
    void UpdateSyncFrameDistances();

private:
    QList<TdView*> coupled() const;
    void goToOneLevel();
    void couple(bool atOneLevel);
    bool join(TdView* view, const QList<TdView*>& others, bool goes);
    QString spaceOf(const TdView* view) const;
    std::shared_ptr<const SlicePlanes> planesOf(const TdView* view) const;
    void takePlace(TdView* view, int image);
    void keepPlaces();
    void follow(TdView* moved);
    void showHidden();
    std::optional<int> imageFor(const TdView* view, const TdView* moved) const;
    int imageInTime(const TdView* view, const TdView* film);

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    /// The slice at which a view was coupled. FSyncOffset is the number of its picture in the series.
    struct Place {
        FramePlane plane;
        SliceStep step;
        FrameKey picture;
    };
    QHash<const TdView*, Place> m_places;
    QTimer m_wait;  ///< runs while CoupleAtOneLevel waits for pictures
    /// For a film that follows another one: how much of its present image's time has passed, from 0 to 1.
    QHash<const TdView*, double> m_begun;
};
