#include "picture/measuring/RegionStatistics.h"

#include <QPolygon>
#include <algorithm>
#include <cmath>
#include <vector>

#include "dicom/DcmHdrObj.h"
#include "picture/pixels/ValueCounts.h"

namespace {

// Columns from one to before another.
struct Stretch {
    int from, to;
};

// Where the even-odd rule finds the middles of a row's pixels inside.
std::vector<Stretch> insidePolygon(const QList<QPoint>& corners, double y) {
    std::vector<double> crossings;
    QPointF before = corners.last();
    for (QPointF corner : corners) {
        if ((before.y() > y) != (corner.y() > y))
            crossings.push_back(corner.x() +
                                (y - corner.y()) * (before.x() - corner.x()) / (before.y() - corner.y()));
        before = corner;
    }
    std::sort(crossings.begin(), crossings.end());
    std::vector<Stretch> stretches;
    const auto behind = [](double x) { return int(std::floor(x - 0.5)) + 1; };
    for (size_t i = 0; i + 1 < crossings.size(); i += 2)
        stretches.push_back({behind(crossings[i]), behind(crossings[i + 1])});
    return stretches;
}

std::vector<Stretch> stretchesIn(const MeasurementEntry& region, int row) {
    const double y = row + 0.5;
    if (region.kind == Measurement::Polygon) return insidePolygon(region.points, y);
    const QPoint upper = region.points[0], lower = region.points[1];
    if (region.kind == Measurement::Rectangle) return {{upper.x(), lower.x()}};
    const double cx = (upper.x() + lower.x()) / 2.0, cy = (upper.y() + lower.y()) / 2.0;
    const double away = (y - cy) / ((lower.y() - upper.y()) / 2.0);
    const double half = (lower.x() - upper.x()) / 2.0 * std::sqrt(std::max(0.0, 1 - away * away)) + 1e-9;
    return {{int(std::ceil(cx - half - 0.5)), int(std::floor(cx + half - 0.5)) + 1}};
}

struct Statistics {
    qint64 count = 0;
    double mean = 0, deviation = 0, minimum = 0, maximum = 0;
};

Statistics statisticsOf(const std::vector<std::pair<double, qint64>>& values) {
    Statistics result;
    double sum = 0, squares = 0;
    for (const auto& [value, count] : values) {
        result.minimum = result.count ? std::min(result.minimum, value) : value;
        result.maximum = result.count ? std::max(result.maximum, value) : value;
        result.count += count;
        sum += value * double(count);
    }
    if (result.count > 0) result.mean = sum / double(result.count);
    for (const auto& [value, count] : values) squares += std::pow(value - result.mean, 2) * double(count);
    if (result.count > 1) result.deviation = std::sqrt(squares / double(result.count - 1));
    return result;
}

Statistics statisticsOf(const MeasurementEntry& region, const LoadedImage& image) {
    const PixelFrame& frame = *image.frame;
    const bool hasDensity = frame.samples == 1;
    const QRect around = QPolygon(region.points).boundingRect();
    const int bottom = std::min(frame.rows, around.bottom());  // corners of pixels: the last row ends there
    ValueCounts counts(frame);
    qint64 pixels = 0;
    for (int y = std::max(0, around.top()); y < bottom; ++y)
        for (const Stretch& stretch : stretchesIn(region, y)) {
            const int from = std::max(0, stretch.from), to = std::min(frame.columns, stretch.to);
            if (from >= to) continue;
            pixels += to - from;
            if (hasDensity) counts.Add(y, from, to);
        }
    std::vector<std::pair<double, qint64>> values;
    if (hasDensity)
        counts.ForEach([&](int stored, qint64 count) {
            values.emplace_back(ModalityValue(frame, image.info, stored), count);
        });
    else if (pixels > 0)
        values.emplace_back(0, pixels);
    return statisticsOf(values);
}

int decimalsOf(const LoadedImage& image) {
    const double step = image.info.modalityTable ? 1 : std::abs(image.info.slope);
    return step > 0 && step < 1 ? std::min(6, int(std::ceil(-std::log10(step)))) : 0;
}

double rounded(double value, int decimals) {
    const double scale = std::pow(10.0, decimals);
    return std::nearbyint(value * scale) / scale;
}

}  // namespace

MeasurementEntry Measured(MeasurementEntry region, const LoadedImage& image) {
    if (!region.IsRegion() || !image.frame) return region;
    if (region.kind != Measurement::Polygon) {
        const QPoint a = region.points[0], b = region.points[1];
        region.points = {{std::min(a.x(), b.x()), std::min(a.y(), b.y())},
                         {std::max(a.x(), b.x()), std::max(a.y(), b.y())}};
    }
    const Statistics found = statisticsOf(region, image);
    const int decimals = decimalsOf(image);
    region.text = QString::number(rounded(found.mean, decimals), 'f', decimals);
    region.minimum = rounded(found.minimum, decimals);
    region.maximum = rounded(found.maximum, decimals);
    region.deviation = rounded(found.deviation, decimals + 1);
    const QPointF spacing = FilePixelSpacing(image);
    region.area = region.kind == Measurement::Polygon
                      ? rounded(double(std::max<qint64>(0, found.count - 1)) * spacing.x() * spacing.y(), 1)
                      : 0;
    return region;
}

QPointF FilePixelSpacing(const LoadedImage& image) {
    const TPixelSpacing& spacing = image.data.PixelSpacing;
    if (spacing.HasValidPixelSpacing() && image.header) {
        const double x = image.header->ReadTagValue(TTagArray{0x0018, 0x1164}, 2).toDouble();
        const double y = image.header->ReadTagValue(TTagArray{0x0018, 0x1164}, 1).toDouble();
        if (x > 0 && y > 0) return {x, y};
    }
    return spacing.X > 0 && spacing.Y > 0 ? QPointF(spacing.X, spacing.Y) : QPointF(1, 1);
}

QString ValueText(double value, const LoadedImage& image) {
    const int decimals = decimalsOf(image);
    return QString::number(rounded(value, decimals), 'f', decimals);
}
