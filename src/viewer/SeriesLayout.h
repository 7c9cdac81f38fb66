#pragma once

#include <QList>
#include <QPoint>

/// How many views a study gets. Plain values: ViewPool and SeriesPlacement carry them out.

/// Columns and rows for a number of series, in an area that is wider than high or not.
QPoint AutoSplitLayout(int seriesCount, bool wide);

/// The grids that the layout menu offers. A grid's number is its place here, counted from 1.
const QList<QPoint>& OfferedGrids();
