#pragma once

#include <QDateTime>
#include <QHash>
#include <QPointF>

#include "picture/measuring/MeasurementStore.h"
#include "viewer/StudyModel.h"

/// A region in one phase.
struct PhaseRegion {
    MeasurementStore::Id id = 0;
    QDateTime time;                ///< time of the image; invalid when it is not known
    QString text{};                ///< finds the region again after its study was closed
    bool isDrawnByReader = false;  ///< the regions in the other phases are copies of this one
};
/// One region in all phases.
using TROIDataSeries = QList<PhaseRegion>;

/// The mean values of one region over time, in seconds from the first phase on. When a time is unknown, or
/// two phases have the same, the numbers of the phases take their place.
struct TimeCurve {
    QList<QPointF> points{};
    bool overTime = false;
};

/// The phases of each study, as the reader has grouped them, and the regions measured in them. Values come
/// from the regions in the MeasurementStore, so moving or deleting a region changes its curve.
class TMultiPhaseManager : public QObject {
    Q_OBJECT
public:
    explicit TMultiPhaseManager(MeasurementStore& store);

    /// Replaces the study's group; the curves stay.
    void SetGroup(const QString& studyUid, const QList<SeriesPlace>& phases) { m_groups[studyUid] = phases; }
    QList<SeriesPlace> Group(const QString& studyUid) const { return m_groups.value(studyUid); }
    bool IsSequenceGrouped(const SeriesPlace& phase) const { return Group(phase.studyUid).contains(phase); }

    /// `series`: the same region in at least two phases.
    void AddROIDataSeries(const QString& studyUid, const TROIDataSeries& series);
    void ClearAllROIDataSeries(const QString& studyUid);  ///< the regions stay
    /// The region and those that belong to it in the other phases; empty when there are no others.
    TROIDataSeries SeriesOf(MeasurementStore::Id region) const;
    /// The regions in other phases that belong to a deleted one. When they are deleted, too, the curve
    /// disappears. It comes back when undo restores them.
    QList<MeasurementStore::Id> OthersOf(const QString& measurementString) const;

    /// The curves in order of drawing, without those that have fewer than two regions left.
    QList<TimeCurve> Curves(const QString& studyUid) const;

signals:
    void Changed();  ///< curves have come, gone or changed

private:
    void follow();

    MeasurementStore& m_store;
    QHash<QString, QList<SeriesPlace>> m_groups;     ///< by study
    QHash<QString, QList<TROIDataSeries>> m_series;  ///< by study
};
