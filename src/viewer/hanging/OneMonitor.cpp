/*
 * Folds a protocol laid out over two monitors into one grid. Positions above ViewPool::PerMonitor
 * belong to the second monitor, so sorting by position puts the first monitor's series ahead. A
 * series outside its monitor's grid neither calls for two monitors nor gets a view.
 */
#include "viewer/hanging/OneMonitor.h"

#include <algorithm>

#include "viewer/ViewPool.h"

namespace {

constexpr int longestSide = 5;

// Whether the series is in a view of its monitor's grid.
bool isPlaced(const THPArray& hanging, const HangingProtocol& protocol) {
    const bool isOnSecond = hanging.FPosition > ViewPool::PerMonitor;
    // A missing grid counts as 1 by 1, so only view 1 of that monitor is a place.
    const QPoint grid = (isOnSecond ? protocol.monitor2 : protocol.monitor1).value_or(QPoint(1, 1));
    const int number = hanging.FPosition - (isOnSecond ? ViewPool::PerMonitor : 0);
    return number >= 1 && number <= grid.x() * grid.y();
}

}  // namespace

bool NeedsTwoMonitors(const HangingProtocol& protocol) {
    return std::any_of(protocol.series.begin(), protocol.series.end(), [&](const auto& series) {
        return series.hanging.FPosition > ViewPool::PerMonitor && isPlaced(series.hanging, protocol);
    });
}

QPoint SmallestGrid(int views) {
    // The 5 by 5 start is also the result when more than 25 views are asked for.
    QPoint best(longestSide, longestSide);
    for (int rows = 1; rows <= longestSide; ++rows)
        for (int columns = rows; columns <= std::min(longestSide, rows + 2); ++columns) {  // avoids long rows
            const int size = columns * rows, smallest = best.x() * best.y();
            const bool isSquarer = size == smallest && columns - rows < best.x() - best.y();
            // Seven views get 4 columns by 2 rows, since 8 places are fewer than the 9 of 3 by 3.
            if (size >= views && (size < smallest || isSquarer)) best = {columns, rows};
        }
    return best;
}

HangingProtocol OnOneMonitor(HangingProtocol protocol) {
    if (!NeedsTwoMonitors(protocol)) return protocol;
    // These pointers lead into protocol.series, which must not grow or shrink while they are in
    // use.
    QList<THPArray*> placed;
    for (HangingProtocol::Series& series : protocol.series) {
        if (isPlaced(series.hanging, protocol))
            placed += &series.hanging;
        else
            series.hanging.FPosition = -1;
    }
    std::stable_sort(placed.begin(), placed.end(),
                     [](const THPArray* a, const THPArray* b) { return a->FPosition < b->FPosition; });
    // Closes the gaps: positions 1, 3 and PerMonitor + 1 become 1, 2 and 3.
    for (int i = 0; i < placed.size(); ++i) {
        placed[i]->FPosition = i + 1;
        placed[i]->FMonitor = 1;
    }
    protocol.monitor1 = SmallestGrid(int(placed.size()));
    protocol.monitor2.reset();
    return protocol;
}
