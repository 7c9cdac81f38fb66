/*
 * Keeps the protocol being edited and converts between its single FPosition number and a pair of
 * monitor and view. A position outside the present grid stays stored but reads as no place, so
 * enlarging the grid brings the series back. Protocol() turns such positions into -1 in the copy
 * it returns.
 */
#include "viewer/hanging/ProtocolDraft.h"

#include "viewer/ViewPool.h"

QPoint ProtocolDraft::Grid(int monitor) const {
    return (monitor == 2 ? m_protocol.monitor2 : m_protocol.monitor1).value_or(QPoint(1, 1));
}

int ProtocolDraft::Views(int monitor) const {
    const QPoint grid = Grid(monitor);
    // Grid falls back to 1 by 1 for a missing second monitor, so the monitor is checked here to
    // give 0 views.
    return monitor > Monitors() ? 0 : grid.x() * grid.y();
}

void ProtocolDraft::SetGrid(int monitor, QPoint columnsAndRows) {
    (monitor == 2 ? m_protocol.monitor2 : m_protocol.monitor1) = columnsAndRows;
}

void ProtocolDraft::SetHanging(int series, const THPArray& hanging) {
    THPArray& own = m_protocol.series[series].hanging;
    const THPArray before = own;
    own = hanging;
    own.FPosition = before.FPosition;
    own.FMonitor = before.FMonitor;
    own.FSerInstUID = before.FSerInstUID;
}

ProtocolDraft::Place ProtocolDraft::PlaceOf(int series) const {
    const int position = Hanging(series).FPosition;
    if (position < 1) return {};
    const int monitor = position > ViewPool::PerMonitor ? 2 : 1;
    // Position PerMonitor + 2 is view 2 of monitor 2, or no place if that grid is 1 by 1.
    const int number = position - (monitor - 1) * ViewPool::PerMonitor;
    return number <= Views(monitor) ? Place{monitor, number} : Place{};
}

int ProtocolDraft::At(const Place& place) const {
    for (int series = 0; series < Count(); ++series)
        if (place.number > 0 && PlaceOf(series) == place) return series;
    return -1;
}

void ProtocolDraft::setPlace(int series, const Place& place) {
    THPArray& hanging = m_protocol.series[series].hanging;
    hanging.FMonitor = place.monitor;
    hanging.FPosition = place.number < 1 ? -1 : (place.monitor - 1) * ViewPool::PerMonitor + place.number;
}

void ProtocolDraft::Put(int series, const Place& place) {
    // Both lookups must come before the first setPlace, after which two series could share the
    // place. If the moved series had no place, the one it displaces leaves the screen.
    const Place before = PlaceOf(series);
    const int other = At(place);
    if (other == series) return;
    setPlace(series, place);
    if (other >= 0) setPlace(other, before);
}

HangingProtocol ProtocolDraft::Protocol() const {
    HangingProtocol protocol = m_protocol;
    for (int series = 0; series < Count(); ++series)
        if (PlaceOf(series).number == 0) protocol.series[series].hanging.FPosition = -1;
    return protocol;
}
