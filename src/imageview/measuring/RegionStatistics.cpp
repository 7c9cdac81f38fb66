/*
 * Works out the mean, extremes and deviation of the pixels inside a region, and formats single
 * values for display. Measured walks the region's bounding box, puts each pixel's centre to the
 * test built by InsideOf, and feeds the accepted pixels to Sums. Covers uses the same test, so
 * both agree on which pixels belong to a region. Decimals sets the rounding for the region's text
 * and for ValueText, so a mean and a single value show the same precision.
 */
#include "imageview/measuring/RegionStatistics.h"

#include "dicom/DcmHdrObj.h"
#include "imageview/measuring/PlanarMath.h"

#include <QPolygon>

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

using Test = std::function<bool(double x, double y)>;

// The returned test holds copies of the coordinates and does not need the region afterwards. Kinds
// other than polygon and rectangle are taken as an ellipse, and both box shapes need two points.
Test InsideOf(const MeasurementEntry& region) {
    const QList<QPoint>& p = region.points;
    if (region.kind == Measurement::Polygon) {
        TPlanarPolygon polygon;
        for (QPoint corner : p) polygon.push_back(QPointF(corner));
        return [polygon](double x, double y) { return PlanarMath::Contains(polygon, {x, y}); };
    }
    const double left = std::min(p[0].x(), p[1].x()), right = std::max(p[0].x(), p[1].x());
    const double top = std::min(p[0].y(), p[1].y()), bottom = std::max(p[0].y(), p[1].y());
    if (region.kind == Measurement::Rectangle)
        return [=](double x, double y) { return x > left && x < right && y > top && y < bottom; };
    const double cx = (left + right) / 2, cy = (top + bottom) / 2, rx = (right - left) / 2,
                 ry = (bottom - top) / 2;
    return [=](double x, double y) {
        // Checking the radii first avoids a division by zero; a flat ellipse contains nothing.
        return rx > 0 && ry > 0 && std::pow((x - cx) / rx, 2) + std::pow((y - cy) / ry, 2) <= 1;
    };
}

// The values of a region, summed without keeping them: large frames have millions.
struct Sums {
    qint64 count = 0;
    double mean = 0, squares = 0, minimum = 0, maximum = 0;

    void Add(double value) {
        minimum = count ? std::min(minimum, value) : value;
        maximum = count ? std::max(maximum, value) : value;
        ++count;
        // A running mean and sum of squares. The second factor must use the mean already updated:
        // for 2 and then 4 the mean goes from 2 to 3, and squares becomes 2 * 1 = 2.
        const double difference = value - mean;
        mean += difference / double(count);
        squares += difference * (value - mean);
    }
    double Deviation() const { return count > 1 ? std::sqrt(squares / double(count - 1)) : 0; }
};

int Decimals(const LoadedImage& image) {
    // A slope of 0.05 gives 2 decimals, since -log10 of it is about 1.3. A table, or a slope of 1
    // or more, gives none.
    const double step = image.info.modalityTable ? 1 : std::abs(image.info.slope);
    return step > 0 && step < 1 ? std::min(6, int(std::ceil(-std::log10(step)))) : 0;
}

double Rounded(double value, int decimals) {
    const double scale = std::pow(10.0, decimals);
    return std::nearbyint(value * scale) / scale;
}

}  // namespace

bool Covers(const MeasurementEntry& region, int x, int y) {
    return InsideOf(region)(x + 0.5, y + 0.5);
}

MeasurementEntry Measured(MeasurementEntry region, const LoadedImage& image) {
    if (!region.IsRegion() || !image.frame) return region;
    if (region.kind != Measurement::Polygon) {
        const QPoint a = region.points[0], b = region.points[1];
        region.points = {{std::min(a.x(), b.x()), std::min(a.y(), b.y())},
                         {std::max(a.x(), b.x()), std::max(a.y(), b.y())}};
    }
    const PixelFrame& frame = *image.frame;
    // Clipping to the frame keeps the reads below within the picture; parts of the region beyond
    // it do not count.
    const QRect around = QPolygon(region.points).boundingRect() & QRect(0, 0, frame.columns, frame.rows);
    const Test inside = InsideOf(region);
    Sums sums;
    for (int y = around.top(); y <= around.bottom(); ++y)
        for (int x = around.left(); x <= around.right(); ++x)
            if (inside(x + 0.5, y + 0.5))
                sums.Add(frame.samples == 1 ? ModalityValue(frame, image.info, frame.value(x, y)) : 0);

    const int decimals = Decimals(image);
    region.text = QString::number(Rounded(sums.mean, decimals), 'f', decimals);
    region.minimum = Rounded(sums.minimum, decimals);
    region.maximum = Rounded(sums.maximum, decimals);
    region.deviation = Rounded(sums.Deviation(), decimals + 1);
    const QPointF spacing = FilePixelSpacing(image);
    region.area = region.kind == Measurement::Polygon
                      ? Rounded(double(std::max<qint64>(0, sums.count - 1)) * spacing.x() * spacing.y(), 1)
                      : 0;
    return region;
}

QPointF FilePixelSpacing(const LoadedImage& image) {
    const TPixelSpacing& spacing = image.data.PixelSpacing;
    if (spacing.HasValidPixelSpacing() && image.header) {
        // DICOM spacings name the distance between rows first, so the second value is the one
        // along x.
        const double x = image.header->ReadTagValue(TTagArray{0x0018, 0x1164}, 2).toDouble();
        const double y = image.header->ReadTagValue(TTagArray{0x0018, 0x1164}, 1).toDouble();
        if (x > 0 && y > 0) return {x, y};
    }
    // Without a usable spacing 1 by 1 remains, which makes lengths count in pixels.
    return spacing.X > 0 && spacing.Y > 0 ? QPointF(spacing.X, spacing.Y) : QPointF(1, 1);
}

QString ValueText(double value, const LoadedImage& image) {
    const int decimals = Decimals(image);
    return QString::number(Rounded(value, decimals), 'f', decimals);
}
