#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <QTimer>
#include <list>

#include "viewer/StudyModel.h"
#include "viewer/reading/SliceMath.h"

class ImageSteps;
class SeriesPlacement;
class TdView;
class ViewPool;

/// Moves synchronised views together. Those of one body, which is a frame of reference, show one level. A
/// series that ends before the level waits there. The levels of other bodies go as many millimetres on,
/// also while no view shows them. Planes that are not comparable have levels of their own.
///
/// Series without positions move image by image. While a film without positions plays, other such films play
/// at their own speed and begin again at their end. TdView::Synchronize marks a coupled view.
class SliceSync : public QObject {
    Q_OBJECT
public:
    SliceSync(ViewPool& views, StudyModel& studies, SeriesPlacement& placement, ImageSteps& steps);

    /// Couples all views that have an image. Those of a body go to the level to which the reader has paged
    /// there last; while he has not, nothing moves before the next step.
    void CoupleAll();
    void ReleaseAll();
    /// Uncouples the view, or couples it with the active one at the distance that it has. The distance stays
    /// until CoupleAll is called or the view gets another series. Called for a click with Ctrl.
    void Toggle(TdView* view);
    /// Remembers which views are coupled, for when the tab of the main study comes back.
    void KeepTab();
    /// Couples the views of the main study's tab as they were. Those that show another series now stay free.
    void BringTabBack();
    /// Begins anew with the slices that the views show. Call when something else than the reader's steps has
    /// moved them.
    void ForgetLevels();

private:
    struct BodyLevel {
        QString body;
        FramePlane plane;  ///< the level holds for planes that are comparable with this one
        Level shown{};     ///< by the coupled views; not valid before the first step
        Level paged{};     ///< where the reader has paged last, also in a view that is not coupled
    };
    struct Coupled {
        TdView* view;
        SeriesPlace series;
        bool isApart;
        int gone;  ///< images since it was coupled
    };
    QList<TdView*> coupled() const;
    bool hasPicture(const TdView* view) const;
    QString bodyOf(const TdView* view) const;
    Level sliceOf(const TdView* view, int image) const;
    Level sliceOf(const TdView* view) const;
    BodyLevel* levelOf(const TdView* view);
    bool isCoupled(const BodyLevel* level);
    void release(const QList<TdView*>& views);
    void follow(TdView* moved, int before);
    void moveLevels(const TdView* moved, int before, const QList<TdView*>& views);
    void showLevels();
    void placeDose(TdView* view);
    void takePlaces(int gone = 0);
    void show(TdView* view, int image);
    void showHidden();
    int imageInTime(const TdView* view, const TdView* film);

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    QHash<QString, std::list<BodyLevel>> m_levels;  ///< of each main study, for when its tab comes back
    QSet<const TdView*> m_apart;            ///< views that keep their distance, like a body of their own
    QHash<QString, QList<Coupled>> m_left;  ///< the coupled views of each main study whose tab was left
    QTimer m_wait;                          ///< runs while the body of a view is not known
    /// For a film that follows another one: how much of its present image's time has passed, from 0 to 1.
    QHash<const TdView*, double> m_begun;
};
