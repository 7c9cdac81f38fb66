#pragma once

#include <QDateTime>
#include <QHash>
#include <QPointF>

#include "picture/measuring/MeasurementStore.h"
#include "viewer/StudyModel.h"

/// A region in one phase.
struct PhaseRegion {
    MeasurementStore::Id id = 0;
    QDateTime time;        ///< of the image; invalid when it tells none
    QString text{};        ///< the region as stored: finds it again when its study was closed in between
    bool isDrawn = false;  ///< by the reader; the others have followed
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

    /// In the place of the study's former group; the curves stay.
    void SetGroup(const QString& studyUid, const QList<SeriesPlace>& phases) { m_groups[studyUid] = phases; }
    QList<SeriesPlace> Group(const QString& studyUid) const { return m_groups.value(studyUid); }
    bool IsSequenceGrouped(const SeriesPlace& phase) const { return Group(phase.studyUid).contains(phase); }

    /// `series`: the region in two phases at least.
    void AddROIDataSeries(const QString& studyUid, const TROIDataSeries& series);
    void ClearAllROIDataSeries(const QString& studyUid);  ///< the regions stay
    /// The series that a region belongs to; empty when it stands alone.
    TROIDataSeries SeriesOf(MeasurementStore::Id region) const;
    /// A region has been deleted: the same region of the other phases. Its curve is gone when they are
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
