#pragma once

#include "viewer/hanging/HangingProtocolFile.h"

/// The protocol that the editor changes: which series is where on the reader's monitors. Needs no window and
/// reads no file. Series are numbered from 0, in the order of the protocol.
class ProtocolDraft {
public:
    /// A view on a monitor. `number` counts from 1 in reading order; 0 means no view.
    struct Place {
        int monitor = 1, number = 0;
        bool operator==(const Place&) const = default;
    };

    explicit ProtocolDraft(const HangingProtocol& protocol) : m_protocol(protocol) {}

    int Monitors() const { return m_protocol.monitor2 ? 2 : 1; }
    QPoint Grid(int monitor) const;  ///< columns, rows
    int Views(int monitor) const;
    /// Sets the grid. Series that have no place in a smaller grid come back with a larger one.
    void SetGrid(int monitor, QPoint columnsAndRows);

    int Count() const { return int(m_protocol.series.size()); }
    const THPArray& Hanging(int series) const { return m_protocol.series[series].hanging; }
    /// Sets how the series is hung, except its place.
    void SetHanging(int series, const THPArray& hanging);
    Place PlaceOf(int series) const;
    int At(const Place& place) const;  ///< the series in this view; -1 when it is empty
    /// Moves the series to a place. A series that is already there changes places with it. Number 0 takes the
    /// series off the screen.
    void Put(int series, const Place& place);

    /// The protocol as it is saved: series beyond a grid have no place.
    HangingProtocol Protocol() const;

private:
    void setPlace(int series, const Place& place);
    HangingProtocol m_protocol;
};
