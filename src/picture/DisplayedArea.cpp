/*
 * Translates between a placement in the view, which is a zoom percentage and the position of the
 * turned picture's upper left corner, and the displayed area of a presentation state. AreaOf
 * records what the view shows, and PlaceArea turns such a record back, with the helpers above
 * choosing zoom and position. A point p of the picture appears at position + p * zoom, and each
 * formula here rests on that. Percentages are whole numbers within the zoom limits, and positions
 * are computed from the percentage after it was limited.
 */
#include "picture/DisplayedArea.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double leastInView = 20;

int withinLimits(double percent) {
    // The limits are applied while the value is still a double, so a huge quotient cannot overflow
    // the conversion to int.
    return int(std::clamp(std::nearbyint(percent), double(SmallestZoomPct), double(LargestZoomPct)));
}

// The recorded part in pixels of the turned picture.
QRectF turnedPart(const PRArea& area, const ViewGeometry& geometry) {
    // An area that is already turned needs no conversion. Otherwise turning can swap the corners,
    // and normalized() puts them in order again.
    if (area.isTurned) return {QPointF(area.topLeft), QPointF(area.bottomRight)};
    return QRectF(geometry.turnedFromImage(area.topLeft), geometry.turnedFromImage(area.bottomRight))
        .normalized();
}

// Whether the part covers the whole picture. A right or lower edge below 1 means that no end is recorded.
bool isWhole(const QRectF& part, QSize picture) {
    return part.left() <= 0 && part.top() <= 0 && (part.right() >= picture.width() || part.right() < 1) &&
           (part.bottom() >= picture.height() || part.bottom() < 1);
}

// The position of the picture at which the middle of the part is in the middle of the view.
QPointF around(const QRectF& part, double zoom, QSize client) {
    // With a view of 800 x 600, zoom 2 and a part centred at (100, 50), the position is (400 -
    // 200, 300 - 100) = (200, 200).
    return QPointF(client.width() / 2, client.height() / 2) - part.center() * zoom;
}

Placement partOfPicture(const QRectF& part, QSize picture, QSize client) {
    const int byWidth = withinLimits(100 * client.width() / part.width()),
              byHeight = withinLimits(100 * client.height() / part.height());
    // A part of 400 x 100 in a picture of 200 x 200 and a view of 800 x 600 gives 200 % by width
    // and 600 % by height. At 200 % the whole picture takes 400 x 400 and fits, so the larger zoom
    // wins; otherwise the smaller one does, which keeps the whole part visible.
    const bool wholeFits = std::trunc(picture.width() * byWidth / 100.0) < client.width() &&
                           std::trunc(picture.height() * byWidth / 100.0) < client.height();
    const int percent = wholeFits ? std::max(byWidth, byHeight) : std::min(byWidth, byHeight);
    return {false, percent, around(part, percent / 100.0, client)};
}

}  // namespace

int FittedZoomPct(QSize picture, QSize client) {
    if (picture.isEmpty() || client.isEmpty()) return 100;
    const double factor =
        std::min(double(client.width()) / picture.width(), double(client.height()) / picture.height());
    // Rounding down keeps the picture inside the view. The small addend makes up for binary
    // fractions: 29 / 100 * 100 is slightly below 29 and would become 28.
    return std::clamp(int(std::floor(100 * factor + 1e-9)), SmallestZoomPct, LargestZoomPct);
}

QPointF CentredPosition(QSize picture, double zoom, QSize client) {
    // Integer division gives whole pixels. The result is negative when the picture is larger than
    // the view: 500 - 1000 gives -250.
    return {double((client.width() - int(std::nearbyint(picture.width() * zoom))) / 2),
            double((client.height() - int(std::nearbyint(picture.height() * zoom))) / 2)};
}

QPointF KeptInView(QPointF position, QSize picture, double zoom, QSize client) {
    const auto kept = [](double place, double length, int room) {
        const double least = std::min(leastInView, length);
        // A length of 1000 in a room of 500 allows places from -980 to 480. The inner max keeps
        // the upper bound from falling below the lower one in a tiny view, which std::clamp does
        // not permit.
        return std::clamp(place, least - length, std::max(least - length, room - least));
    };
    return {kept(position.x(), picture.width() * zoom, client.width()),
            kept(position.y(), picture.height() * zoom, client.height())};
}

PRArea AreaOf(const ViewGeometry& geometry, bool fit) {
    PRArea area;
    if (fit) return area;  // an empty area means all of each image, whatever its size
    const QSize client = geometry.clientSize();
    const QRectF part(geometry.imageFromScreen({0, 0}),
                      geometry.imageFromScreen(QPointF(client.width(), client.height())));
    area.topLeft = part.normalized().topLeft().toPoint();
    area.bottomRight = part.normalized().bottomRight().toPoint();
    area.mode = PRArea::Magnify;
    // PlaceArea takes the zoom from here and needs the corners just for the centre, so their
    // rounding to whole pixels does not change the zoom.
    area.magnification = geometry.zoom();
    return area;
}

Placement PlaceArea(const std::optional<PRArea>& recorded, const Placement& present,
                    const ViewGeometry& geometry, bool forceFit) {
    const PRArea area = recorded.value_or(PRArea());
    const QSize picture = geometry.turnedSize(), client = geometry.clientSize();
    const bool isEmpty = area.topLeft.isNull() && area.bottomRight.isNull();
    const QRectF part = turnedPart(area, geometry);
    if (area.mode == PRArea::Magnify) {
        Placement result{false, withinLimits(area.magnification * 100), {}};
        const double zoom = result.zoomPct / 100.0;
        result.position = isEmpty ? CentredPosition(picture, zoom, client) : around(part, zoom, client);
        return result;
    }
    if (area.mode != PRArea::ScaleToFit) return present;
    if (isEmpty || isWhole(part, picture) || part.isEmpty()) {
        if (!recorded && present.zoomPct == 100 && !forceFit)
            return {false, 100, CentredPosition(picture, 1, client)};
        const int percent = FittedZoomPct(picture, client);
        return {true, percent, CentredPosition(picture, percent / 100.0, client)};
    }
    // The part is not empty here, so the divisions by its width and height are defined.
    return partOfPicture(part, picture, client);
}
