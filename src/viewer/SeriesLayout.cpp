#include "viewer/SeriesLayout.h"

QPoint AutoSplitLayout(int seriesCount, bool wide) {
    if (seriesCount <= 1) return {1, 1};
    if (seriesCount == 2) return {2, 1};
    if (seriesCount <= 4) return {2, 2};
    if (seriesCount <= 6) return wide ? QPoint(3, 2) : QPoint(2, 3);
    if (seriesCount <= 9) return {3, 3};
    if (seriesCount <= 16) return {4, 4};
    return {5, 5};
}

const QList<QPoint>& OfferedGrids() {
    // Add new grids at the end, since captions and users' keys name a grid by its place here.
    static const QList<QPoint> grids{{1, 1}, {2, 1}, {2, 2}, {3, 2}, {2, 3}, {3, 3}, {1, 2}, {3, 1},
                                     {1, 3}, {4, 4}, {4, 1}, {5, 5}, {4, 3}, {3, 4}, {4, 2}};
    return grids;
}
