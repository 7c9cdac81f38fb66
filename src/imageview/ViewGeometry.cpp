/*
 * Maps points between the stored image, the turned picture, the screen and the patient. Image and
 * turn go into a transform and its inverse, rebuilt together; zoom and position are applied on
 * top, so moving the picture leaves the maps alone. Image coordinates are continuous: pixel n
 * reaches from n to n + 1, with its centre at n + 0.5. Patient positions need a complete plane,
 * whereas the letters at the edges need an orientation only.
 */
#include "imageview/ViewGeometry.h"

#include <QStringList>
#include <algorithm>
#include <array>
#include <cmath>

namespace {

// Relative to the shorter side: 0.500 and 0.504 count as square.
constexpr double VisibleDifference = 0.01;  // between the sides of a pixel

// All or nothing: one bad or infinite number among the first `count` rejects the text. Further
// parts are ignored.
std::optional<std::vector<double>> numbers(const QString& text, int count) {
    const QStringList parts = text.split('\\');
    if (parts.size() < count) return std::nullopt;
    std::vector<double> values;
    for (int i = 0; i < count; ++i) {
        bool ok = false;
        values.push_back(parts[i].trimmed().toDouble(&ok));
        if (!ok || !std::isfinite(values.back())) return std::nullopt;
    }
    return values;
}

// Clockwise on a screen whose y runs down, about the middle of a picture of this size, into the box around
// it.
QTransform turn(QSizeF size, double degrees) {
    const double w = size.width(), h = size.height();
    // Quarter turns use exact matrices, since sine and cosine would leave rounding errors in whole
    // coordinates. At 90 degrees (x, y) goes to (h - y, x), so the upper left corner moves to the
    // upper right.
    if (degrees == 0) return {};
    if (degrees == 90) return {0, 1, -1, 0, h, 0};
    if (degrees == 180) return {-1, 0, 0, -1, w, h};
    if (degrees == 270) return {0, -1, 1, 0, 0, w};
    const double radians = degrees * M_PI / 180, c = std::cos(radians), s = std::sin(radians);
    const double boxW = std::ceil(std::abs(w * c) + std::abs(h * s)),
                 boxH = std::ceil(std::abs(w * s) + std::abs(h * c));
    // QTransform products apply from left to right: the middle goes to the origin, is turned
    // there, and moves to the middle of the box.
    return QTransform::fromTranslate(-w / 2, -h / 2) * QTransform(c, s, -s, c, 0, 0) *
           QTransform::fromTranslate(boxW / 2, boxH / 2);
}

double withinCircle(double degrees) {
    const double rest = std::fmod(degrees, 360.0);
    return rest < 0 ? rest + 360 : rest;
}

QString opposite(const QString& letters) {
    static const QString from = QStringLiteral("LRAPHF"), to = QStringLiteral("RLPAFH");
    QString result = letters;
    // Swaps letter by letter, so "AL" becomes "PR"; other characters stay.
    for (QChar& letter : result)
        if (const auto i = from.indexOf(letter); i >= 0) letter = to[i];
    return result;
}

}  // namespace

void ViewGeometry::setImage(QSize stored, const FrameInfo& info, const TPixelSpacing& shape) {
    stored_ = stored;
    stretchX_ = stretchY_ = 1;
    // Only the direction with the longer pixel side is stretched, so no stored pixels are lost.
    // With X = 1 and Y = 2, an image of 100 x 100 is shown as 100 x 200.
    if (shape.X > 0 && shape.Y > 0 &&
        std::abs(shape.X - shape.Y) > VisibleDifference * std::min(shape.X, shape.Y))
        (shape.Y > shape.X ? stretchY_ : stretchX_) = std::max(shape.X, shape.Y) / std::min(shape.X, shape.Y);

    orientation_ = info.orientation;
    const auto directions = numbers(info.orientation, 6), place = numbers(info.position, 3),
               spacing = numbers(info.pixelSpacing, 2);
    hasPlane_ = directions && place && spacing && (*spacing)[0] > 0 && (*spacing)[1] > 0;
    if (hasPlane_) {
        const auto& d = *directions;
        row_ = Vec3{d[0], d[1], d[2]}.normalized();
        column_ = Vec3{d[3], d[4], d[5]}.normalized();
        origin_ = {(*place)[0], (*place)[1], (*place)[2]};
        // DICOM gives the distance between rows first, which is the vertical one.
        spacingY_ = (*spacing)[0];
        spacingX_ = (*spacing)[1];
        // Parallel directions span no plane and have no normal.
        hasPlane_ = row_.cross(column_).length() > 1e-4;
    }
    updateMaps();
}

void ViewGeometry::setTurn(bool flipRight, bool flipDown, double degrees) {
    flipRight_ = flipRight;
    flipDown_ = flipDown;
    degrees_ = withinCircle(degrees);
    updateMaps();
}

void ViewGeometry::setClient(QSize client) {
    client_ = client;
}

void ViewGeometry::setZoom(double percent, QPointF position) {
    zoom_ = percent / 100;
    position_ = position;
}

void ViewGeometry::updateMaps() {
    // Flips and turn work on the stretched picture, so they need its size and not the stored one.
    const double w = stored_.width() * stretchX_, h = stored_.height() * stretchY_;
    toTurned_ = QTransform::fromScale(stretchX_, stretchY_);
    if (flipRight_) toTurned_ *= QTransform(-1, 0, 0, 1, w, 0);
    if (flipDown_) toTurned_ *= QTransform(1, 0, 0, -1, 0, h);
    toTurned_ *= turn({w, h}, degrees_);
    toImage_ = toTurned_.inverted();
}

QPointF ViewGeometry::turnedFromImage(QPointF point) const {
    return toTurned_.map(point);
}

QPointF ViewGeometry::imageFromTurned(QPointF point) const {
    return toImage_.map(point);
}

QPointF ViewGeometry::screenFromImage(QPointF point) const {
    return position_ + zoom_ * turnedFromImage(point);
}

QPointF ViewGeometry::imageFromScreen(QPointF point) const {
    return imageFromTurned((point - position_) / zoom_);
}

QTransform ViewGeometry::imageToScreen() const {
    return toTurned_ * QTransform(zoom_, 0, 0, zoom_, position_.x(), position_.y());
}

std::optional<QPoint> ViewGeometry::pixelAt(QPoint screen) const {
    // Takes the middle of the screen pixel. The floor below matters left of and above the image:
    // -0.3 becomes -1 and is outside, while a plain cast would give pixel 0.
    const QPointF point = imageFromScreen(QPointF(screen) + QPointF(0.5, 0.5));
    const QPoint pixel(int(std::floor(point.x())), int(std::floor(point.y())));
    if (!QRect(QPoint(0, 0), stored_).contains(pixel)) return std::nullopt;
    return pixel;
}

std::optional<Vec3> ViewGeometry::patientFromImage(QPointF point) const {
    if (!hasPlane_) return std::nullopt;
    // The DICOM position is the centre of the first pixel, hence the half: image point (0.5, 0.5)
    // maps to the origin.
    return origin_ + row_ * (spacingX_ * (point.x() - 0.5)) + column_ * (spacingY_ * (point.y() - 0.5));
}

std::optional<ViewGeometry::PlanePoint> ViewGeometry::imageFromPatient(const Vec3& point) const {
    if (!hasPlane_) return std::nullopt;
    const Vec3 v = point - origin_;
    // The last value is the distance from the image plane, with a sign for the side.
    return PlanePoint{{row_.dot(v) / spacingX_ + 0.5, column_.dot(v) / spacingY_ + 0.5},
                      row_.cross(column_).dot(v)};
}

QSize ViewGeometry::turnedSize() const {
    if (stored_.isEmpty()) return {};
    const QRectF box = toTurned_.mapRect(QRectF(QPointF(0, 0), QSizeF(stored_)));
    if (isQuarterTurn()) return {int(std::nearbyint(box.width())), int(std::nearbyint(box.height()))};
    // The small allowance keeps a rounding error from adding a pixel: 300.0000000001 stays 300.
    return {int(std::ceil(box.width() - 1e-9)), int(std::ceil(box.height() - 1e-9))};
}

bool ViewGeometry::isQuarterTurn() const {
    return degrees_ == 0 || degrees_ == 90 || degrees_ == 180 || degrees_ == 270;
}

QRect ViewGeometry::fov() const {
    const QSize size = turnedSize();
    // The visible part in pixels of the turned picture, rounded outwards to include cut pixels. At
    // position -100, zoom 2 and 400 wide, it runs from 50 to 250.
    const int left = int(std::floor(std::max(0.0, -position_.x()) / zoom_));
    const int top = int(std::floor(std::max(0.0, -position_.y()) / zoom_));
    const int right =
        int(std::min(double(size.width()), std::ceil((client_.width() - position_.x()) / zoom_)));
    const int bottom =
        int(std::min(double(size.height()), std::ceil((client_.height() - position_.y()) / zoom_)));
    return right > left && bottom > top ? QRect(left, top, right - left, bottom - top) : QRect();
}

QRect ViewGeometry::pictureRect() const {
    const QSize size = turnedSize();
    return {int(std::nearbyint(position_.x())), int(std::nearbyint(position_.y())),
            int(std::nearbyint(size.width() * zoom_)), int(std::nearbyint(size.height() * zoom_))};
}

// A direction on the screen as steps along the image's rows and columns, in true proportion.
QPointF ViewGeometry::directionInImage(QPointF screen) const {
    // Subtracting the mapped origin removes the shift and leaves a pure direction.
    const QPointF d = toImage_.map(screen) - toImage_.map(QPointF(0, 0));
    return {d.x() * stretchX_, d.y() * stretchY_};
}

std::pair<QString, QString> ViewGeometry::edgeLetters(const QString& patientOrientation) const {
    const QPointF left = directionInImage({-1, 0}), top = directionInImage({0, -1});
    if (!patientOrientation.isEmpty()) {
        const QStringList axes = patientOrientation.split('\\');
        // These letters name just the two image axes, so an oblique turn gets none.
        if (axes.size() != 2 || !isQuarterTurn()) return {};
        const auto letters = [&](QPointF d) {
            const bool alongRow = std::abs(d.x()) > std::abs(d.y());
            const QString axis = axes[alongRow ? 0 : 1].trimmed();
            // An unturned image with "L\P" has R at the left edge and A at the top.
            return (alongRow ? d.x() : d.y()) < 0 ? opposite(axis) : axis;
        };
        return {letters(left), letters(top)};
    }
    const auto d = numbers(orientation_, 6);
    if (!d) return {};
    const Vec3 row{(*d)[0], (*d)[1], (*d)[2]}, column{(*d)[3], (*d)[4], (*d)[5]};
    return {DirectionLetters(row * left.x() + column * left.y()),
            DirectionLetters(row * top.x() + column * top.y())};
}

QString DirectionLetters(const Vec3& direction) {
    std::array<double, 3> size{std::abs(direction.x), std::abs(direction.y), std::abs(direction.z)};
    const std::array<char, 3> letters{direction.x >= 0 ? 'L' : 'R', direction.y >= 0 ? 'P' : 'A',
                                      direction.z >= 0 ? 'H' : 'F'};
    QString result;
    for (int step = 0; step < 3; ++step) {
        const auto largest = std::max_element(size.begin(), size.end());
        // Stops at negligible parts and at ties, where no order of letters would be right: (0.8,
        // -0.6, 0) gives "LA", and (0.7, 0.7, 0) gives nothing.
        if (*largest <= 0.0001 || std::count(size.begin(), size.end(), *largest) > 1) break;
        result += QLatin1Char(letters[largest - size.begin()]);
        *largest = 0;
    }
    return result;
}
