/*
 * Keeps, for each study, the regions that belong together across its phases, and makes curves of
 * their values. No value is held here: a region is known by its number and its written text, and
 * Curves reads the values from the store when asked. A change in the store leads to follow, which
 * renews numbers and texts and then sends Changed, so whoever shows the curves has to listen to
 * that signal alone.
 */
#include "viewer/phases/MultiPhaseManager.h"

#include <algorithm>

TMultiPhaseManager::TMultiPhaseManager(MeasurementStore& store) : m_store(store) {
    connect(&store, &MeasurementStore::Changed, this, &TMultiPhaseManager::follow);
}

// Updates number and text of each region. The number changes when the study is opened again, the text when
// the region is moved.
void TMultiPhaseManager::follow() {
    if (m_series.isEmpty()) return;
    for (QList<TROIDataSeries>& ofStudy : m_series)
        for (TROIDataSeries& series : ofStudy)
            for (PhaseRegion& region : series) {
                // The number is repaired before the text is rewritten, because Find needs the text
                // that was written last. A deleted region keeps that text.
                if (!m_store.At(region.id)) region.id = m_store.Find(region.text);
                if (const MeasurementEntry* entry = m_store.At(region.id)) region.text = WriteEntry(*entry);
            }
    emit Changed();
}

void TMultiPhaseManager::AddROIDataSeries(const QString& studyUid, const TROIDataSeries& series) {
    m_series[studyUid] << series;
    follow();
}

void TMultiPhaseManager::ClearAllROIDataSeries(const QString& studyUid) {
    if (m_series.remove(studyUid)) emit Changed();
}

TROIDataSeries TMultiPhaseManager::SeriesOf(MeasurementStore::Id id) const {
    const auto isRegion = [id](const PhaseRegion& region) { return region.id == id; };
    for (const QList<TROIDataSeries>& ofStudy : m_series)
        for (const TROIDataSeries& series : ofStudy)
            if (std::any_of(series.begin(), series.end(), isRegion)) return series;
    return {};
}

QList<MeasurementStore::Id> TMultiPhaseManager::OthersOf(const QString& measurementString) const {
    QList<MeasurementStore::Id> others;
    for (const QList<TROIDataSeries>& ofStudy : m_series)
        for (const TROIDataSeries& series : ofStudy) {
            // Numbers cannot be compared here, since the deleted region has none that is valid. A
            // live region with the same text does not match.
            const auto isDeleted = [&](const PhaseRegion& region) {
                return region.text == measurementString && !m_store.At(region.id);
            };
            if (std::none_of(series.begin(), series.end(), isDeleted)) continue;
            for (const PhaseRegion& region : series)
                if (m_store.At(region.id)) others << region.id;
        }
    return others;
}

QList<TimeCurve> TMultiPhaseManager::Curves(const QString& studyUid) const {
    QList<TimeCurve> curves;
    for (TROIDataSeries series : m_series.value(studyUid)) {
        // Works on a copy: the stored series keeps its deleted regions, so the curve can return
        // with them.
        series.removeIf([this](const PhaseRegion& region) { return !m_store.At(region.id); });
        if (series.size() < 2) continue;
        QList<QDateTime> times;
        for (const PhaseRegion& region : series) times << region.time;
        // Invalid times sort before valid ones, so a valid first time means that all are known.
        // Equal times end up side by side, where adjacent_find sees them.
        std::sort(times.begin(), times.end());
        TimeCurve curve;
        curve.overTime =
            times.first().isValid() && std::adjacent_find(times.cbegin(), times.cend()) == times.cend();
        // Phases at 10:00:00, 10:00:30 and 10:01:10 get x = 0, 30 and 70. Without usable times
        // they get 0, 1 and 2 in the order of the series.
        for (const PhaseRegion& region : series) {
            const double x = curve.overTime ? double(times.first().msecsTo(region.time)) / 1000
                                            : double(curve.points.size());
            curve.points << QPointF(x, m_store.At(region.id)->text.toDouble());
        }
        std::sort(curve.points.begin(), curve.points.end(),
                  [](const QPointF& a, const QPointF& b) { return a.x() < b.x(); });
        curves << curve;
    }
    return curves;
}
