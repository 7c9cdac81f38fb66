#include <algorithm>
#include <array>

#include "database/SplitSeriesStrategy.h"

namespace {

using Acquisition = std::array<QString, 7>;
constexpr size_t triggerTime = 6;

Acquisition acquisitionOf(const TImage& image) {
    return {image.echo_time,
            image.echo_number,
            image.repetition_time,
            image.diffusion_bvalue,
            image.diffusion_gradient_orientation,
            image.temporal_position_identifier,
            image.trigger_time};
}

// As numbers where both are.
bool comesFirst(const Acquisition& a, const Acquisition& b) {
    for (size_t i = 0; i < a.size(); ++i) {
        if (a[i] == b[i]) continue;
        bool isNumberA = false, isNumberB = false;
        const double x = a[i].toDouble(&isNumberA), y = b[i].toDouble(&isNumberB);
        return isNumberA && isNumberB && x != y ? x < y : a[i] < b[i];
    }
    return false;
}

struct Group {
    Acquisition acquisition;
    int lowestNumber;
    QStringList images;
};

// The phases of one beating heart, each with the time of its own: people want to see them run.
bool isCine(const std::vector<Group>& groups) {
    return std::all_of(groups.begin(), groups.end(), [&](const Group& group) {
        Acquisition acquisition = group.acquisition;
        acquisition[triggerTime] = groups.front().acquisition[triggerTime];
        return group.images.size() == 1 && acquisition == groups.front().acquisition;
    });
}

}  // namespace

QList<QStringList> TSplitSingleFrameStrategy::SplitSeries(TSeries& Series,
                                                          const QStringList& SOPInstUIDs) const {
    std::vector<Group> groups;
    QHash<QString, size_t> positions;
    for (const QString& uid : SOPInstUIDs) {
        const TImage* image = Series.Images.value(uid);
        if (!image) continue;
        const Acquisition acquisition = acquisitionOf(*image);
        const QString key = QStringList(acquisition.begin(), acquisition.end()).join('\n');
        const int number = image->instance_number.toInt();
        const auto known = positions.constFind(key);
        if (known == positions.constEnd()) {
            positions.insert(key, groups.size());
            groups.push_back({acquisition, number, {uid}});
            continue;
        }
        Group& group = groups[*known];
        group.images.append(uid);
        group.lowestNumber = std::min(group.lowestNumber, number);
    }
    QList<QStringList> sequences;
    if (groups.size() > 1 && isCine(groups)) {
        sequences.emplaceBack();
        for (const Group& group : groups) sequences.first() += group.images;
        return sequences;
    }
    std::sort(groups.begin(), groups.end(), [](const Group& a, const Group& b) {
        return a.lowestNumber != b.lowestNumber ? a.lowestNumber < b.lowestNumber
                                                : comesFirst(a.acquisition, b.acquisition);
    });
    for (Group& group : groups) sequences.append(std::move(group.images));
    return sequences;
}
