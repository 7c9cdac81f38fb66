#pragma once

#include <QPointF>
#include <QSize>
#include <optional>

#include "picture/ViewGeometry.h"
#include "picture/states/PresentationState.h"

inline constexpr int SmallestZoomPct = 1, LargestZoomPct = 2000;

/// The size and position of a picture in its view.
struct Placement {
    bool fit = true;
    int zoomPct = 100;
    QPointF position;
};

/// The largest whole percentage at which all of the picture is seen.
int FittedZoomPct(QSize picture, QSize client);
QPointF CentredPosition(QSize picture, double zoom, QSize client);
/// The position, changed so that at least 20 pixels of the picture stay in view on each axis.
QPointF KeptInView(QPointF position, QSize picture, double zoom, QSize client);

/// What a presentation state records of the placement that the geometry shows.
PRArea AreaOf(const ViewGeometry& geometry, bool fit);

/// Turns a recorded area, or none, back into a placement. `present` is the placement of the image before; the
/// geometry tells size and turn of the picture. Without `forceFit` a zoom of 100 % stays when no area is
/// recorded.
Placement PlaceArea(const std::optional<PRArea>& recorded, const Placement& present,
                    const ViewGeometry& geometry, bool forceFit = true);
