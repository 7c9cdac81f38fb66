/*
 * Turns the pictures of a series into the ordered slice list and the spacing of a volume.
 * OrderVolume does not sort: it relies on the order it is given, drops what lies outside the
 * common plane direction, and measures the steps between neighbours along the common normal. The
 * steps decide the spacing, the direction of the list and whether it is uniform.
 */
#include "viewer/outside/VolumeOrder.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "core/Logger.h"
#include "viewer/reading/SliceMath.h"

namespace {

constexpr double tenths = 10;

const double Parallel = 0.9998;  // cosine of a degree

bool isParallel(const Vec3& normal, const VolumeSlice& slice) {
    // The absolute value lets opposite normals count as parallel.
    return std::abs(normal.dot(NormalOf(slice.plane))) >= Parallel;
}

// The normal that more than half of the slices have.
std::optional<Vec3> normalOfMost(const std::vector<const VolumeSlice*>& slices) {
    Vec3 candidate;
    // Slices with another normal count against the candidate, so only the last one can have a majority.
    size_t lead = 0;
    for (const VolumeSlice* slice : slices) {
        if (lead == 0) candidate = NormalOf(slice->plane);
        isParallel(candidate, *slice) ? ++lead : --lead;
    }
    // The loop finds the majority only if there is one, so the candidate is counted again. With
    // three different normals the last one stays candidate, but 2 * 1 > 3 fails.
    const auto votes = std::count_if(slices.begin(), slices.end(),
                                     [&](const VolumeSlice* slice) { return isParallel(candidate, *slice); });
    return 2 * size_t(votes) > slices.size() ? std::optional(candidate) : std::nullopt;
}

// A step in hundredths, so that nearly equal steps compare as equal. A step back is negative.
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
    // Without a single position the default normal is used, so that the code goes on to the case
    // with `thickness` instead of ending here.
    const std::optional<Vec3> normal = placed.empty() ? Vec3() : normalOfMost(placed);
    if (!normal) {
        warn("The slices lie in different planes.");
        return volume;
    }
    std::erase_if(placed, [&](const VolumeSlice* slice) {
        const bool isOther = !isParallel(*normal, *slice);
        if (isOther) warn(slice->key.file + " lies in another plane. Image excluded from dataset.");
        return isOther;
    });
    std::vector<double> steps;
    for (size_t i = 0; i + 1 < placed.size(); ++i) {
        const double step = (placed[i + 1]->plane.position - placed[i]->plane.position).dot(*normal) * tenths;
        // Skipping the earlier of two pictures at one position keeps the later one: positions 0,
        // 0, 3, 6 mm give steps 30, 30 and pictures 2, 3, 4.
        if (hundredths(step) == 0) continue;
        if (!steps.empty() && hundredths(steps.back()) != hundredths(step)) volume.isUniform = false;
        steps.push_back(step);
        volume.slices << placed[i]->key;
    }
    if (!steps.empty()) {
        if (volume.slices.size() + 1 < qsizetype(placed.size()))
            warn(QStringLiteral("z-Spacing of 0 calculated. %1 images excluded from dataset.")
                     .arg(qsizetype(placed.size()) - volume.slices.size() - 1));
        // The last picture has no step after it, so the loop has not added it.
        volume.slices << placed.back()->key;
        if (steps.back() > 0) std::reverse(volume.slices.begin(), volume.slices.end());
        // The median, which a scout image among the slices does not change.
        std::nth_element(steps.begin(), steps.begin() + qsizetype(steps.size() / 2), steps.end(),
                         [](double a, double b) { return std::abs(a) < std::abs(b); });
        // Steps of 30, 30 and 500 give 30.
        volume.spacing = std::abs(steps[steps.size() / 2]);
    } else if (thickness > 0) {
        for (const VolumeSlice& slice : series) volume.slices << slice.key;
        volume.spacing = thickness * tenths;
    }
    return volume;
}
