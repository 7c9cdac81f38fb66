#pragma once

#include <QHash>
#include <QObject>

#include "dicom/Frames.h"
#include "viewer/reading/SliceMath.h"

class ImageSteps;
class SeriesPlacement;
class StudyModel;
class TdView;
class ViewPool;

/// Synchronised views go on together by millimetres. In one frame of reference they keep the place to each
/// other that they had when they were coupled; otherwise one goes as far as the other. Where positions are
/// missing, they go on by the distance between their slices, or image by image. Views of planes that are not
/// comparable leave each other alone. While a film without positions plays, other such films go on at their
/// own speed and begin again at their end. A view carries its mark itself (TdView::Synchronize).
class SliceSync : public QObject {
    Q_OBJECT
public:
    SliceSync(ViewPool& views, StudyModel& studies, SeriesPlacement& placement, ImageSteps& steps);

    /// Couples all visible views that have an image.
    void CoupleAll();
    /// Couples the views when the reader has not brought them to one level: those that lie alike in one body
    /// go to the level of the first one as soon as their pictures are there.
    void CoupleAtOneLevel();
    void ReleaseAll();
    /// Ctrl and a click: takes the view out, or couples it with the active one.
    void Toggle(TdView* view);
    /// From now on the views keep the places to each other that they have now.
    void UpdateSyncFrameDistances();

private:
    void goToOneLevel(int attempts);
    void takePlace(TdView* view, int image);
    void keepPlaces();
    void follow(TdView* moved);
    std::optional<int> imageFor(const TdView* view, const TdView* moved) const;
    int imageInTime(const TdView* view, const TdView* film);

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    /// Where a view was coupled: FSyncOffset is the number of this picture.
    struct Place {
        FramePlane plane;
        SliceStep step;
        FrameKey picture;
    };
    QHash<const TdView*, Place> m_places;
    QHash<const TdView*, double> m_begun;  ///< time since a film's image, as a share of its frame time
};
