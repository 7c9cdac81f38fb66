#include "viewer/outside/VolumeOrder.h"

#include <algorithm>
#include <cmath>

#include "core/Logger.h"
#include "viewer/reading/SliceMath.h"

namespace {

constexpr double tenths = 10;

double distanceAlongNormal(const FramePlane& plane) {
    return NormalOf(plane).dot(plane.position);
}

// Two steps are equal when their hundredths are; one that turns back is never equal.
qint64 hundredths(double step) {
    return std::llrint(step * 100);
}

void warn(const QString& text) {
    TLogger::getInstance()->Log(LOG_WARNING, "ExportTo3D", text);
}

}  // namespace

VolumeOrder OrderVolume(const std::vector<VolumeSlice>& series, double thickness) {
    std::vector<const VolumeSlice*> placed;
    for (const VolumeSlice& slice : series) {
        if (slice.plane.valid)
            placed.push_back(&slice);
        else if (thickness <= 0)
            warn(slice.key.file + " does not tell where it lies. Image excluded from dataset.");
    }

    VolumeOrder volume;
    std::vector<double> steps;
    for (size_t i = 0; i + 1 < placed.size(); ++i) {
        const double step =
            (distanceAlongNormal(placed[i + 1]->plane) - distanceAlongNormal(placed[i]->plane)) * tenths;
        if (hundredths(step) == 0) continue;
        if (!steps.empty() && hundredths(steps.back()) != hundredths(step)) volume.isUniform = false;
        steps.push_back(step);
        volume.slices << placed[i]->key;
    }
    if (!steps.empty()) {
        if (volume.slices.size() + 1 < qsizetype(placed.size()))
            warn(QStringLiteral("z-Spacing of 0 calculated. %1 images excluded from dataset.")
                     .arg(qsizetype(placed.size()) - volume.slices.size() - 1));
        volume.slices << placed.back()->key;
        if (steps.back() > 0) std::reverse(volume.slices.begin(), volume.slices.end());
        // The middle one: a scout image among the slices has no say.
        std::nth_element(steps.begin(), steps.begin() + qsizetype(steps.size() / 2), steps.end(),
                         [](double a, double b) { return std::abs(a) < std::abs(b); });
        volume.spacing = std::abs(steps[steps.size() / 2]);
    } else if (thickness > 0) {
        for (const VolumeSlice& slice : series) volume.slices << slice.key;
        volume.spacing = thickness * tenths;
    }
    return volume;
}
