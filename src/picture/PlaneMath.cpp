#include "picture/PlaneMath.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

std::optional<Vec3> normalOf(const ViewGeometry& plane) {
    const auto corner = plane.patientFromImage({0, 0}), right = plane.patientFromImage({1, 0}),
               below = plane.patientFromImage({0, 1});
    if (!corner || !right || !below) return std::nullopt;
    return (*right - *corner).cross(*below - *corner).normalized();
}

// The angle between two planes with these normals, 0 to 90.
double degreesBetween(const Vec3& a, const Vec3& b) {
    return std::acos(std::min(std::abs(a.dot(b)), 1.0)) * 180 / std::numbers::pi;
}

bool atRightAngles(const Vec3& a, const Vec3& b) {
    return degreesBetween(a, b) > 85;
}

// Where the line through two points meets a plane: 0 at the first point, 1 at the second. `from` and `to` are
// their distances from the plane. Nothing when these are equal.
std::optional<double> zero(double from, double to) {
    const double slope = to - from;
    return std::abs(slope) < 1e-6 ? std::nullopt : std::optional(-from / slope);
}

}  // namespace

ViewGeometry PlaneOf(QSize size, const QString& orientation, const QString& position,
                     const TPixelSpacing& spacing) {
    FrameInfo info;
    info.orientation = orientation;
    info.position = position;
    if (spacing.HasValidPixelSpacing())
        info.pixelSpacing = QString::number(spacing.Y, 'g', 17) + '\\' + QString::number(spacing.X, 'g', 17);
    ViewGeometry plane;
    plane.setImage(size, info, spacing);
    return plane;
}

ViewGeometry PlaneOf(const DICOMdata& image) {
    return PlaneOf({image.XYZori[0], image.XYZori[1]}, image.ImageOrientPat, image.ImagePosPat,
                   image.PixelSpacing);
}

bool PlanesAreParallel(const DICOMdata& a, const DICOMdata& b) {
    const auto first = normalOf(PlaneOf(a)), second = normalOf(PlaneOf(b));
    return first && second && !atRightAngles(*first, *second);
}

double CalculateDistance(const DICOMdata& source, const DICOMdata& target) {
    if (target.ScrPosX <= 0 || target.ScrPosY <= 0) return -1;
    const auto pointed = PlaneOf(target).patientFromImage({target.ScrPosX + 0.5, target.ScrPosY + 0.5});
    const auto place = pointed ? PlaneOf(source).imageFromPatient(*pointed) : std::nullopt;
    return place ? std::abs(place->distance) : -1;
}

std::optional<PlaneDistance> CalculateDistanceNonAbs(const DICOMdata& source, const DICOMdata& target) {
    const ViewGeometry from = PlaneOf(source), to = PlaneOf(target);
    const auto first = normalOf(from), second = normalOf(to);
    if (!first || !second) return std::nullopt;
    if (atRightAngles(*first, *second)) return PlaneDistance{};
    const QSizeF size = to.storedSize();
    const auto middle = to.patientFromImage({size.width() / 2, size.height() / 2});
    return PlaneDistance{from.imageFromPatient(*middle)->distance, true};
}

std::optional<ScoutFigure> ProjectImage(const ViewGeometry& reference, const ViewGeometry& onto) {
    const double w = reference.storedSize().width(), h = reference.storedSize().height();
    const auto normal = normalOf(reference), ontoNormal = normalOf(onto);
    if (w <= 0 || h <= 0 || !normal || !ontoNormal) return std::nullopt;
    ScoutFigure figure;
    figure.degrees = degreesBetween(*normal, *ontoNormal);
    double away[4];
    const QPointF corners[4] = {{0, 0}, {w, 0}, {w, h}, {0, h}};
    for (int i = 0; i < 4; ++i) {
        const auto patient = reference.patientFromImage(corners[i]);
        const auto place = patient ? onto.imageFromPatient(*patient) : std::nullopt;
        if (!place) return std::nullopt;
        figure.outline += place->image;
        away[i] = place->distance;
    }
    // The two planes meet where the distance is 0. Opposite edges of the image give a line between the places
    // where they meet the other plane; of the two pairs of edges the one with the shorter line counts. The
    // line may lie beside the image.
    double shortest = 0;
    for (int i : {0, 1}) {
        const int j = i + 1, k = (i + 3) % 4, l = (i + 2) % 4;
        const auto near = zero(away[i], away[j]), far = zero(away[k], away[l]);
        if (!near || !far) continue;
        const QPointF a = corners[i] + (corners[j] - corners[i]) * *near;
        const QPointF b = corners[k] + (corners[l] - corners[k]) * *far;
        const auto pa = reference.patientFromImage(a), pb = reference.patientFromImage(b);
        const double length = (*pb - *pa).length();
        if (figure.cut && length >= shortest) continue;
        shortest = length;
        figure.cut = QLineF(onto.imageFromPatient(*pa)->image, onto.imageFromPatient(*pb)->image);
    }
    return figure;
}
