#pragma once

#include <QLineF>
#include <QPolygonF>
#include <optional>

#include "picture/DicomData.h"
#include "picture/ViewGeometry.h"

/// The position of two images' planes to each other.

/// True unless the planes are at right angles, within five degrees, or an image has no plane.
bool PlanesAreParallel(const DICOMdata& a, const DICOMdata& b);

/// How far the pixel under the target's pointer lies from the plane of the source, in mm. -1 without a pixel
/// or plane, and in the first column or row.
double CalculateDistance(const DICOMdata& source, const DICOMdata& target);

/// Signed distance of the target's middle from the plane of the source: 0 and not parallel for planes at
/// right angles.
struct PlaneDistance {
    double distance = 0;
    bool parallel = false;
};
/// The distance of two images' planes; nothing when one of them has no plane.
std::optional<PlaneDistance> CalculateDistanceNonAbs(const DICOMdata& source, const DICOMdata& target);

/// The geometry that maps an image's stored pixels to the patient.
ViewGeometry PlaneOf(const DICOMdata& image);
ViewGeometry PlaneOf(QSize size, const QString& orientation, const QString& position,
                     const TPixelSpacing& spacing);

/// How one image appears in the plane of another, in pixels of the other.
struct ScoutFigure {
    QPolygonF outline;          ///< the image's four corners, projected
    std::optional<QLineF> cut;  ///< the line in which both planes meet, as far as the image reaches
    double degrees = 0;         ///< angle between the planes, 0 to 90
};
/// Projects `reference` into the plane of `onto`; nothing when one of them has no plane.
std::optional<ScoutFigure> ProjectImage(const ViewGeometry& reference, const ViewGeometry& onto);
