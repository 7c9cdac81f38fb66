/*
 * Keeps an image's size, pixel shape, flips, turn, zoom and position, and converts points between
 * image, turned picture, screen and patient. Stretch, flips and turn live in one matrix and its
 * inverse, which setImage and setTurn rebuild from the stored members, so these setters may be
 * called in either order. Zoom and position are applied on top at each call, so moving the picture
 * rebuilds nothing. The patient's plane is separate: it links image points to millimetres and
 * exists only if orientation, position and spacing could all be read. The edge letters follow
 * screen directions back through the inverse matrix.
 */
#include "picture/ViewGeometry.h"

#include <QRegularExpression>
#include <QStringList>
#include <algorithm>
#include <array>
#include <cmath>
#include <span>

namespace {

// A greater difference between a pixel's sides stretches the picture.
constexpr double visibleDifference = 0.01;
// Degrees between an axis of the patient and the edge that still has its letter.
constexpr double mostOblique = 25;

// Reads the first `count` values of a backslash-separated text and ignores further ones. Too few
// parts, an empty part, or one that is no finite number gives nothing at all, so callers never get
// a partly filled list.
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

// Turns a picture of this size clockwise on the screen, where y runs down. The box around the result begins
// at (0,0).
QTransform turn(QSizeF size, double degrees) {
    const double w = size.width(), h = size.height();
    // Quarter turns have exact matrices, since sine and cosine would leave small rounding errors
    // in them. At 90 degrees (x, y) goes to (h - y, x), so the upper left corner lands at the
    // upper right.
    if (degrees == 0) return {};
    if (degrees == 90) return {0, 1, -1, 0, h, 0};
    if (degrees == 180) return {-1, 0, 0, -1, w, h};
    if (degrees == 270) return {0, -1, 1, 0, 0, w};
    const double radians = degrees * M_PI / 180, c = std::cos(radians), s = std::sin(radians);
    const double boxW = std::ceil(std::abs(w * c) + std::abs(h * s)),
                 boxH = std::ceil(std::abs(w * s) + std::abs(h * c));
    // Turns about the picture's middle, then moves that middle to the middle of the box, whose
    // sides were rounded up to whole pixels.
    return QTransform::fromTranslate(-w / 2, -h / 2) * QTransform(c, s, -s, c, 0, 0) *
           QTransform::fromTranslate(boxW / 2, boxH / 2);
}

// std::fmod keeps the sign of its first argument, so -90 stays -90 there and becomes 270 here. The
// comparisons with 90, 180 and 270 rely on this range.
double withinCircle(double degrees) {
    const double rest = std::fmod(degrees, 360.0);
    return rest < 0 ? rest + 360 : rest;
}

struct Direction {
    const char *code, *opposite;
};
constexpr Direction directionsOfPeople[] = {{"L", "R"}, {"R", "L"}, {"A", "P"},
                                            {"P", "A"}, {"H", "F"}, {"F", "H"}};
// The search takes the first code that the text starts with, so two-letter codes must stand before
// their own first letter: with "D" ahead of "DI", "DI" would be read as "D" and a stray "I".
constexpr Direction directionsOfAnimals[] = {
    {"LE", "RT"}, {"RT", "LE"}, {"CR", "CD"}, {"CD", "CR"}, {"PR", "DI"}, {"DI", "PR"}, {"PA", "D"},
    {"PL", "D"},  {"R", "CD"},  {"D", "V"},   {"V", "D"},   {"M", "L"},   {"L", "M"}};

// The letters at the other end of an axis: "RP" for "LA".
QString oppositeLetters(const QString& codes, const QString& otherAxis, bool isAnimal) {
    const std::span<const Direction> directions =
        isAnimal ? std::span<const Direction>(directionsOfAnimals) : directionsOfPeople;
    // The side opposite the back of a paw ("D") is its palm or its sole. It gets no letter, since the codes
    // do not tell which.
    const bool isLimb = isAnimal && (otherAxis.contains("PR") || otherAxis.contains("DI"));
    QString result;
    for (QStringView rest = codes; !rest.isEmpty();) {
        const auto known = std::find_if(directions.begin(), directions.end(), [&](const Direction& one) {
            return rest.startsWith(QLatin1StringView(one.code));
        });
        // An unknown letter is copied unchanged, and the search goes on behind it.
        if (known == directions.end()) {
            result += rest[0];
            rest = rest.mid(1);
            continue;
        }
        const QLatin1StringView code(known->code);
        if (!isLimb || code != QLatin1StringView("D")) result += QLatin1StringView(known->opposite);
        rest = rest.mid(code.size());
    }
    return result;
}

}  // namespace

// Stretching only enlarges: the shorter side of a pixel keeps factor 1. A shape of X 0.5 and Y 1
// gives m_stretchY = 2, so no stored column or row is lost.
void ViewGeometry::setImage(QSize stored, const FrameInfo& info, const TPixelSpacing& shape) {
    m_stored = stored;
    m_stretchX = m_stretchY = 1;
    if (shape.X > 0 && shape.Y > 0 &&
        std::abs(shape.X - shape.Y) > visibleDifference * std::min(shape.X, shape.Y))
        (shape.Y > shape.X ? m_stretchY : m_stretchX) =
            std::max(shape.X, shape.Y) / std::min(shape.X, shape.Y);

    // Kept even when the plane below is incomplete, because edgeLetters needs the orientation
    // alone.
    m_orientation = info.orientation;
    const auto directions = numbers(info.orientation, 6), place = numbers(info.position, 3),
               spacing = numbers(info.pixelSpacing, 2);
    m_hasPlane = directions && place && spacing && (*spacing)[0] > 0 && (*spacing)[1] > 0;
    if (m_hasPlane) {
        const auto& d = *directions;
        m_row = Vec3{d[0], d[1], d[2]}.normalized();
        m_column = Vec3{d[3], d[4], d[5]}.normalized();
        m_origin = {(*place)[0], (*place)[1], (*place)[2]};
        // Pixel Spacing in DICOM names the distance between rows first, which is the step down the
        // image, and then the one between columns.
        m_spacingY = (*spacing)[0];
        m_spacingX = (*spacing)[1];
        // Parallel directions span no plane and have no normal. When m_hasPlane is false the
        // vectors may be left from an earlier image, so they are read only after checking it.
        m_hasPlane = m_row.cross(m_column).length() > 1e-4;
    }
    updateMaps();
}

void ViewGeometry::setTurn(bool flipRight, bool flipDown, double degrees) {
    m_flipRight = flipRight;
    m_flipDown = flipDown;
    m_degrees = withinCircle(degrees);
    updateMaps();
}

void ViewGeometry::setClient(QSize client) {
    m_client = client;
}

// `percent` must be above 0, as imageFromScreen and fov divide by the zoom.
void ViewGeometry::setZoom(double percent, QPointF position) {
    m_zoom = percent / 100;
    m_position = position;
}

// With `*=` the matrix on the right acts later, so the order is stretch, flips, turn. The flips
// therefore mirror within the stretched size w by h, and the turn gets that size too.
void ViewGeometry::updateMaps() {
    const double w = m_stored.width() * m_stretchX, h = m_stored.height() * m_stretchY;
    m_toTurned = QTransform::fromScale(m_stretchX, m_stretchY);
    if (m_flipRight) m_toTurned *= QTransform(-1, 0, 0, 1, w, 0);
    if (m_flipDown) m_toTurned *= QTransform(1, 0, 0, -1, 0, h);
    m_toTurned *= turn({w, h}, m_degrees);
    m_toImage = m_toTurned.inverted();
}

QPointF ViewGeometry::turnedFromImage(QPointF point) const {
    return m_toTurned.map(point);
}

QPointF ViewGeometry::imageFromTurned(QPointF point) const {
    return m_toImage.map(point);
}

QPointF ViewGeometry::screenFromImage(QPointF point) const {
    return m_position + m_zoom * turnedFromImage(point);
}

QPointF ViewGeometry::imageFromScreen(QPointF point) const {
    return imageFromTurned((point - m_position) / m_zoom);
}

QTransform ViewGeometry::imageToScreen() const {
    return m_toTurned * QTransform(m_zoom, 0, 0, m_zoom, m_position.x(), m_position.y());
}

std::optional<QPoint> ViewGeometry::pixelAt(QPoint screen) const {
    // Asks for the middle of the screen pixel. At zoom 2 and position 0, screen column 3 gives 3.5
    // / 2 = 1.75, hence image column 1.
    const QPointF point = imageFromScreen(QPointF(screen) + QPointF(0.5, 0.5));
    // Rounding down matters left of and above the image: a plain cast would turn -0.3 into 0 and
    // report a pixel that is not under the pointer.
    const QPoint pixel(int(std::floor(point.x())), int(std::floor(point.y())));
    if (!QRect(QPoint(0, 0), m_stored).contains(pixel)) return std::nullopt;
    return pixel;
}

std::optional<Vec3> ViewGeometry::patientFromImage(QPointF point) const {
    if (!m_hasPlane) return std::nullopt;
    // The position in the file is the middle of the first pixel, which lies at (0.5, 0.5) here.
    // With a spacing of 0.5 mm, x = 2.5 is 1 mm along the row.
    return m_origin + m_row * (m_spacingX * (point.x() - 0.5)) + m_column * (m_spacingY * (point.y() - 0.5));
}

std::optional<ViewGeometry::PlanePoint> ViewGeometry::imageFromPatient(const Vec3& point) const {
    if (!m_hasPlane) return std::nullopt;
    const Vec3 v = point - m_origin;
    // Undoes patientFromImage for points in the plane. Others are dropped onto it along the
    // normal, and `distance` tells how far off they were. This takes row and column to be
    // perpendicular.
    return PlanePoint{{m_row.dot(v) / m_spacingX + 0.5, m_column.dot(v) / m_spacingY + 0.5},
                      m_row.cross(m_column).dot(v)};
}

QSize ViewGeometry::turnedSize() const {
    if (m_stored.isEmpty()) return {};
    const QRectF box = m_toTurned.mapRect(QRectF(QPointF(0, 0), QSizeF(m_stored)));
    if (isQuarterTurn()) return {int(std::nearbyint(box.width())), int(std::nearbyint(box.height()))};
    // The small allowance keeps a rounding error just above a whole number from adding a pixel.
    return {int(std::ceil(box.width() - 1e-9)), int(std::ceil(box.height() - 1e-9))};
}

bool ViewGeometry::isQuarterTurn() const {
    return m_degrees == 0 || m_degrees == 90 || m_degrees == 180 || m_degrees == 270;
}

// Rounds outwards, so pixels that are partly visible count. With position -30, zoom 2, a view 100
// wide and a picture 200 wide, it reaches from 15 to 65.
QRect ViewGeometry::fov() const {
    const QSize size = turnedSize();
    const int left = int(std::floor(std::max(0.0, -m_position.x()) / m_zoom));
    const int top = int(std::floor(std::max(0.0, -m_position.y()) / m_zoom));
    const int right =
        int(std::min(double(size.width()), std::ceil((m_client.width() - m_position.x()) / m_zoom)));
    const int bottom =
        int(std::min(double(size.height()), std::ceil((m_client.height() - m_position.y()) / m_zoom)));
    return right > left && bottom > top ? QRect(left, top, right - left, bottom - top) : QRect();
}

QRect ViewGeometry::pictureRect() const {
    const QSize size = turnedSize();
    return {int(std::nearbyint(m_position.x())), int(std::nearbyint(m_position.y())),
            int(std::nearbyint(size.width() * m_zoom)), int(std::nearbyint(size.height() * m_zoom))};
}

// Turns a direction on the screen into one in the image: x along its rows, y along its columns, both in true
// proportion.
QPointF ViewGeometry::directionInImage(QPointF screen) const {
    // Subtracting the mapped origin removes the shift and leaves the direction.
    const QPointF d = m_toImage.map(screen) - m_toImage.map(QPointF(0, 0));
    return {d.x() * m_stretchX, d.y() * m_stretchY};
}

std::pair<QString, QString> ViewGeometry::edgeLetters(const QString& patientOrientation) const {
    const QPointF left = directionInImage({-1, 0}), top = directionInImage({0, -1});
    if (!patientOrientation.isEmpty()) {
        const QStringList axes = patientOrientation.split('\\');
        // The remainder is the distance to the nearest quarter turn: 70 degrees gives -20 and has
        // letters, 60 gives -30 and has none.
        if (axes.size() < 2 || std::abs(std::remainder(m_degrees, 90)) > mostOblique) return {};
        static const QRegularExpression ofAnimals("[CDEIMTV]");
        const bool isAnimal = patientOrientation.contains(ofAnimals);
        const auto letters = [&](QPointF d) {
            // The image axis nearest to the edge's direction supplies the letters. Each axis names
            // where it runs to, so an edge against it gets the opposite: "L\P" without a turn
            // shows R at the left and A at the top.
            const bool alongRow = std::abs(d.x()) > std::abs(d.y());
            const QString axis = axes[alongRow ? 0 : 1].trimmed();
            return (alongRow ? d.x() : d.y()) < 0 ? oppositeLetters(axis, axes[alongRow ? 1 : 0], isAnimal)
                                                  : axis;
        };
        return {letters(left), letters(top)};
    }
    const auto d = numbers(m_orientation, 6);
    if (!d) return {};
    // Here the edge's direction is calculated in the patient's space, so letters exist at any
    // angle.
    const Vec3 row{(*d)[0], (*d)[1], (*d)[2]}, column{(*d)[3], (*d)[4], (*d)[5]};
    return {DirectionLetters(row * left.x() + column * left.y()),
            DirectionLetters(row * top.x() + column * top.y())};
}

// Takes the largest part, adds its letter, clears it and repeats. (0.8, -0.6, 0) gives "LA". A tie
// ends the search but keeps earlier letters: (0.8, 0.4, 0.4) gives "L".
QString DirectionLetters(const Vec3& direction) {
    std::array<double, 3> size{std::abs(direction.x), std::abs(direction.y), std::abs(direction.z)};
    const std::array<char, 3> letters{direction.x >= 0 ? 'L' : 'R', direction.y >= 0 ? 'P' : 'A',
                                      direction.z >= 0 ? 'H' : 'F'};
    QString result;
    for (int step = 0; step < 3; ++step) {
        const auto largest = std::max_element(size.begin(), size.end());
        if (*largest <= 0.0001 || std::count(size.begin(), size.end(), *largest) > 1) break;
        result += QLatin1Char(letters[largest - size.begin()]);
        *largest = 0;
    }
    return result;
}
