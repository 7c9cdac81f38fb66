#include "picture/DisplayedArea.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double leastInView = 20;

int withinLimits(double percent) {
    return int(std::clamp(std::nearbyint(percent), double(SmallestZoomPct), double(LargestZoomPct)));
}

bool isEmpty(const PRArea& area) {
    return area.topLeft.isNull() && area.bottomRight.isNull();
}

bool coversWhole(const PRArea& area, QSize picture) {
    return area.topLeft.x() <= 0 && area.topLeft.y() <= 0 &&
           (area.bottomRight.x() >= picture.width() || area.bottomRight.x() < 1) &&
           (area.bottomRight.y() >= picture.height() || area.bottomRight.y() < 1);
}

// The part of the view that shows the middle of the area.
QPointF around(const PRArea& area, double zoom, QSize client) {
    const QPointF middle = QPointF(area.topLeft + area.bottomRight) / 2;
    return QPointF(client.width() / 2, client.height() / 2) - middle * zoom;
}

Placement partOfPicture(const PRArea& area, QSize picture, QSize client) {
    const double width = area.bottomRight.x() - area.topLeft.x(),
                 height = area.bottomRight.y() - area.topLeft.y();
    const int byWidth = withinLimits(100 * client.width() / width),
              byHeight = withinLimits(100 * client.height() / height);
    const bool wholeFits = std::trunc(picture.width() * byWidth / 100.0) < client.width() &&
                           std::trunc(picture.height() * byWidth / 100.0) < client.height();
    const int percent = wholeFits ? std::max(byWidth, byHeight) : std::min(byWidth, byHeight);
    return {false, percent, around(area, percent / 100.0, client)};
}

}  // namespace

int FittedZoomPct(QSize picture, QSize client) {
    if (picture.isEmpty() || client.isEmpty()) return 100;
    const double factor =
        std::min(double(client.width()) / picture.width(), double(client.height()) / picture.height());
    return std::clamp(int(std::floor(100 * factor + 1e-9)), SmallestZoomPct, LargestZoomPct);
}

QPointF CentredPosition(QSize picture, double zoom, QSize client) {
    return {double((client.width() - int(std::nearbyint(picture.width() * zoom))) / 2),
            double((client.height() - int(std::nearbyint(picture.height() * zoom))) / 2)};
}

QPointF KeptInView(QPointF position, QSize picture, double zoom, QSize client) {
    const auto kept = [](double place, double length, int room) {
        const double least = std::min(leastInView, length);
        return std::clamp(place, least - length, std::max(least - length, room - least));
    };
    return {kept(position.x(), picture.width() * zoom, client.width()),
            kept(position.y(), picture.height() * zoom, client.height())};
}

PRArea AreaOf(const Placement& placement, QSize picture, QSize client) {
    PRArea area;
    if (placement.fit) {
        area.bottomRight = {picture.width(), picture.height()};
        return area;
    }
    const double zoom = placement.zoomPct / 100.0;
    const auto pixel = [zoom](double screen) { return int(std::nearbyint(screen / zoom)); };
    area.topLeft = {pixel(-placement.position.x()), pixel(-placement.position.y())};
    area.bottomRight = {pixel(client.width() - placement.position.x()),
                        pixel(client.height() - placement.position.y())};
    area.mode = PRArea::Magnify;
    area.magnification = zoom;
    return area;
}

Placement PlaceArea(const std::optional<PRArea>& recorded, const Placement& present, QSize picture,
                    QSize client, const AreaContext& context) {
    const PRArea area = recorded.value_or(PRArea());
    const bool changed = !context.previousPicture.isEmpty() && context.previousPicture != picture;
    if (area.mode == PRArea::Magnify) {
        Placement result{false, withinLimits(area.magnification * 100), {}};
        const double zoom = result.zoomPct / 100.0;
        result.position = isEmpty(area) ? CentredPosition(picture, zoom, client) : around(area, zoom, client);
        if (changed && context.forImage) {
            const QSize difference = context.previousPicture - picture;
            result.position += QPointF(difference.width(), difference.height()) * zoom / 2;
        }
        return result;
    }
    if (area.mode != PRArea::ScaleToFit) return present;
    if ((changed && context.forImage) || coversWhole(area, picture) ||
        area.bottomRight.x() <= area.topLeft.x() || area.bottomRight.y() <= area.topLeft.y()) {
        if (isEmpty(area) && present.zoomPct == 100 && !context.forceFit)
            return {false, 100, CentredPosition(picture, 1, client)};
        const int percent = FittedZoomPct(picture, client);
        return {true, percent, CentredPosition(picture, percent / 100.0, client)};
    }
    return partOfPicture(area, picture, client);
}
