#pragma once

#include <QPointer>

#include "viewer/ViewerParts.h"
#include "viewer/phases/MultiPhaseManager.h"

class TdView;
class TTimeIntensityCurveForm;

/// Commands for dynamic studies: the reader groups the phases, and a region drawn in one of them is measured
/// in all.
class MultiPhase : public QObject {
    Q_OBJECT
public:
    explicit MultiPhase(const ViewerParts& parts);

private:
    void GroupSeries1Click();
    void setGroup(const QString& studyUid, const QList<SeriesPlace>& phases);
    void followImages(int study);
    void TimeIntensityCurve1Click();
    void RegionCreated(const TdView* view);
    void regionDragged();
    void joinRegions(const QString& studyUid);
    std::optional<int> imageOf(const SeriesPlace& phase, const ImagePlace& drawn) const;
    QList<SeriesPlace> presentPhases(const QString& studyUid) const;
    void step(int by);
    void layOut(const QString& studyUid);
    void showStudy();
    void store();

    const ViewerParts m_parts;
    TMultiPhaseManager m_manager;
    /// The images of each phase in the group, by study.
    QHash<QString, QList<std::shared_ptr<const SeriesFiles>>> m_images;
    /// The region that the mouse has grabbed, as it was before the drag.
    struct {
        MeasurementStore::Id id = 0;
        MeasurementEntry before;
    } m_grabbed;
    QPointer<TTimeIntensityCurveForm> m_form;
};
