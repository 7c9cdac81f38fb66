#pragma once

#include <QList>
#include <QPoint>

/// Computes how many views a study gets. ViewPool and SeriesPlacement apply the results.

/// Columns and rows for this number of series. `wide`: the area is wider than high.
QPoint AutoSplitLayout(int seriesCount, bool wide);

/// The grids that the layout menu offers. A grid's number is its place here, counted from 1.
const QList<QPoint>& OfferedGrids();
