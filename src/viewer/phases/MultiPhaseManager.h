#pragma once

#include <QDateTime>
#include <QHash>
#include <QPointF>

#include "picture/measuring/MeasurementStore.h"
#include "viewer/StudyModel.h"

/// A region in one phase.
struct PhaseRegion {
    MeasurementStore::Id id = 0;
    QDateTime time;                ///< of the image; invalid when it tells none
    QString text{};                ///< finds the region again after its study was closed
    bool isDrawnByReader = false;  ///< the other phases got theirs from this one
};
/// One region in all phases.
using TROIDataSeries = QList<PhaseRegion>;

/// The mean values of one region: in seconds from the first phase on, or over the numbers of the phases when
/// their times do not tell them apart.
struct TimeCurve {
    QList<QPointF> points{};
    bool overTime = false;
};

/// The phases of each study, as the reader has grouped them, and what was measured in them. Values are those
/// of the regions in the store: a region that is moved or deleted changes its curve.
class TMultiPhaseManager : public QObject {
    Q_OBJECT
public:
    explicit TMultiPhaseManager(MeasurementStore& store);

    /// Replaces the study's group; the curves stay.
    void SetGroup(const QString& studyUid, const QList<SeriesPlace>& phases) { m_groups[studyUid] = phases; }
    QList<SeriesPlace> Group(const QString& studyUid) const { return m_groups.value(studyUid); }
    bool IsSequenceGrouped(const SeriesPlace& phase) const { return Group(phase.studyUid).contains(phase); }

    /// `series`: the region in two phases at least.
    void AddROIDataSeries(const QString& studyUid, const TROIDataSeries& series);
    void ClearAllROIDataSeries(const QString& studyUid);  ///< the regions stay
    /// The series that a region belongs to; empty when it stands alone.
    TROIDataSeries SeriesOf(MeasurementStore::Id region) const;
    /// After a region was deleted: the same region in the other phases. Its curve disappears when they are
    /// deleted, too, and comes back with them.
    QList<MeasurementStore::Id> OthersOf(const QString& measurementString) const;

    /// In order of drawing; those that have less than two regions left are missing.
    QList<TimeCurve> Curves(const QString& studyUid) const;

signals:
    void Changed();  ///< curves have come, gone or changed

private:
    void follow();

    MeasurementStore& m_store;
    QHash<QString, QList<SeriesPlace>> m_groups;     ///< by study
    QHash<QString, QList<TROIDataSeries>> m_series;  ///< by study
};
