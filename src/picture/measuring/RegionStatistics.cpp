/*
 * Measures what a region covers and writes the rounded figures into its entry. MeasureNew first
 * completes every mark, then passes those that had no text to Measured. There the stored values
 * are counted row by row, the counts are turned into modality values, and mean, extremes and
 * deviation follow from these pairs. The number of decimals comes from the step between the
 * image's values, for entries and texts alike.
 */
#include "picture/measuring/RegionStatistics.h"

#include <QPolygonF>
#include <algorithm>
#include <cmath>
#include <vector>

#include "dicom/DcmHdrObj.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/pixels/ValueCounts.h"

namespace {

constexpr double belowAir = -1024;

struct Statistics {
    qint64 count = 0;
    qint64 pixels = 0;  // all pixels of the region, also those without a value
    double mean = 0, deviation = 0, minimum = 0, maximum = 0;
};

// Works on pairs of a value and how often it occurs. The mean must be complete before the second
// pass can sum the squares: 1 twice and 4 once give mean 2, squares 6 and deviation sqrt(6 / 2) =
// 1.73.
Statistics statisticsOf(const std::vector<std::pair<double, qint64>>& values) {
    Statistics result;
    double sum = 0, squares = 0;
    for (const auto& [value, count] : values) {
        // The first pair sets both extremes; starting from 0 would be wrong for values that are
        // all positive or all negative.
        result.minimum = result.count ? std::min(result.minimum, value) : value;
        result.maximum = result.count ? std::max(result.maximum, value) : value;
        result.count += count;
        sum += value * double(count);
    }
    if (result.count > 0) result.mean = sum / double(result.count);
    for (const auto& [value, count] : values) squares += std::pow(value - result.mean, 2) * double(count);
    // Divides by one less than the count, so a single pixel keeps the deviation 0.
    if (result.count > 1) result.deviation = std::sqrt(squares / double(result.count - 1));
    return result;
}

Statistics statisticsOf(const MeasurementEntry& region, const LoadedImage& image) {
    const PixelFrame& frame = *image.frame;
    const MeasurementKind& kind = KindOf(region);
    const bool hasDensity = image.data.HasGreyValues();
    const QRectF around = QPolygonF(region.points).boundingRect();
    const int bottom = std::min(frame.rows, int(std::ceil(around.bottom())));
    ValueCounts counts(frame);
    qint64 pixels = 0;
    for (int y = std::max(0, int(around.top())); y < bottom; ++y)
        for (const auto& [first, end] : kind.Covers(region, y)) {
            // `end` is exclusive. A region may reach beyond the image; only the part inside is
            // counted.
            const int from = std::max(0, first), to = std::min(frame.columns, end);
            if (from >= to) continue;
            pixels += to - from;
            if (hasDensity) counts.Add(y, from, to);
        }
    std::vector<std::pair<double, qint64>> values, padding;
    if (hasDensity) {
        const bool isTomography = CountsHounsfield(image);
        counts.ForEach([&](int stored, qint64 count) {
            // Padding must meet all three conditions. In a CT, a value of -2000 stored outside the
            // frame's range is padding, while -1000 is kept.
            const double value = ModalityValue(frame, image.info, stored);
            // Air counts, also when the file declares it as padding.
            const bool isPadding =
                isTomography && value < belowAir && (stored < frame.lowest || stored > frame.highest);
            (isPadding ? padding : values).emplace_back(value, count);
        });
    } else if (pixels > 0) {
        // Without grey values all pixels enter as one pair with value 0, so the figures are 0 and
        // the area is still right.
        values.emplace_back(0, pixels);
    }
    // A region that holds nothing but padding gets its figures from the padding. The pixel number
    // includes both groups.
    Statistics result = statisticsOf(values.empty() ? padding : values);
    result.pixels = pixels;
    return result;
}

int decimalsOf(const LoadedImage& image) {
    // A slope of 0.25 gives 1 decimal, 0.05 gives 2; a slope of 0, or of 1 and more, gives none.
    // With a modality table the slope is not used.
    const double step = image.info.modalityTable ? 1 : std::abs(image.info.slope);
    return step > 0 && step < 1 ? std::min(6, int(std::ceil(-std::log10(step)))) : 0;
}

double rounded(double value, int decimals) {
    const double scale = std::pow(10.0, decimals);
    // In the default rounding mode a tie goes to the even neighbour: without decimals, 2.5 becomes
    // 2 and 3.5 becomes 4.
    return std::nearbyint(value * scale) / scale;
}

}  // namespace

// Maps of iodine or of atomic numbers are CT images, too; their Rescale Type names another unit.
bool CountsHounsfield(const LoadedImage& image) {
    static const QStringList tomography{"1.2.840.10008.5.1.4.1.1.2", "1.2.840.10008.5.1.4.1.1.2.1",
                                        "1.2.840.10008.5.1.4.1.1.2.2"};
    static const QStringList types{"", "HU", "HU_MOD", "US"};
    return tomography.contains(image.data.SopClassUID) && types.contains(image.info.rescaleType);
}

MeasurementEntry Measured(MeasurementEntry region, const LoadedImage& image) {
    // Without a frame the text stays as it was, so a region still lacking one is tried again by
    // the next MeasureNew.
    if (!region.IsRegion() || !image.frame) return region;
    const Statistics found = statisticsOf(region, image);
    const int decimals = decimalsOf(image);
    region.text = QString::number(rounded(found.mean, decimals), 'f', decimals);
    region.minimum = rounded(found.minimum, decimals);
    region.maximum = rounded(found.maximum, decimals);
    region.deviation = rounded(found.deviation, decimals + 1);
    const QPointF spacing = FilePixelSpacing(image);
    region.area = double(found.pixels) * spacing.x() * spacing.y();
    return region;
}

void MeasureNew(ViewMarks& marks, const LoadedImage& image) {
    const MeasurementScale scale(image.data, CalibrationOf(marks), image.header.get());
    for (ViewMarks::Mark& mark : marks.entries) {
        // Has to be read before Completed, which writes the texts of other kinds.
        const bool lacksValue = mark.entry.text.isEmpty();
        mark.entry = Completed(mark.entry, scale);
        // Regions that have a text are not counted again. A new calibration does not touch their
        // area, which rests on FilePixelSpacing.
        if (lacksValue) mark.entry = Measured(mark.entry, image);
    }
}

QPointF FilePixelSpacing(const LoadedImage& image) {
    const TPixelSpacing& spacing = image.data.PixelSpacing;
    if (spacing.HasValidPixelSpacing() && image.header) {
        // DICOM gives the distance between rows first and between columns second, so x is the
        // second value.
        const double x = image.header->ReadTagValue(TTagArray{0x0018, 0x1164}, 2).toDouble();
        const double y = image.header->ReadTagValue(TTagArray{0x0018, 0x1164}, 1).toDouble();
        if (x > 0 && y > 0) return {x, y};
    }
    // With 1 x 1 the area is the number of pixels.
    return spacing.X > 0 && spacing.Y > 0 ? QPointF(spacing.X, spacing.Y) : QPointF(1, 1);
}

QString ValueText(double value, const LoadedImage& image) {
    const int decimals = decimalsOf(image);
    return QString::number(rounded(value, decimals), 'f', decimals);
}

QString DeviationText(double deviation, const LoadedImage& image) {
    return QString::number(deviation, 'f', decimalsOf(image) + 1);
}
