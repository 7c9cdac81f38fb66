/*
 * Groups single-frame images whose seven acquisition values are the same texts, and merges the
 * groups when they are too small. groupsOf builds them; while there are more than two with fewer
 * than two images on average, SplitSeries blanks the value that mostDifferent picks and groups
 * again. Only the groups are sorted at the end: inside each one the images keep the order in which
 * they were passed in.
 */
#include <QSet>
#include <algorithm>
#include <array>
#include <tuple>

#include "database/SplitSeriesStrategy.h"

namespace {

using Acquisition = std::array<QString, 7>;

// The order of the values matters twice: comesFirst compares from the front, and mostDifferent
// prefers the back when counts are equal.
Acquisition acquisitionOf(const TImage& image) {
    return {image.echo_time,
            image.echo_number,
            image.repetition_time,
            image.diffusion_bvalue,
            image.diffusion_gradient_orientation,
            image.temporal_position_identifier,
            image.trigger_time};
}

// Compares the first value that differs: as numbers when both are numbers, else as texts.
bool comesFirst(const Acquisition& a, const Acquisition& b) {
    for (size_t i = 0; i < a.size(); ++i) {
        if (a[i] == b[i]) continue;
        bool isNumberA = false, isNumberB = false;
        // As numbers, 80 comes before 120; as texts it would be the other way round.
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

std::vector<Group> groupsOf(const std::vector<std::pair<const TImage*, Acquisition>>& images) {
    std::vector<Group> groups;
    // Maps to indices and not to pointers, since the vector may move its groups as it grows.
    QHash<QString, size_t> positions;
    for (const auto& [image, acquisition] : images) {
        const QString key = QStringList(acquisition.begin(), acquisition.end()).join('\n');
        // A missing or unreadable instance number counts as 0.
        const int number = image->instance_number.toInt();
        const auto known = positions.constFind(key);
        if (known == positions.constEnd()) {
            positions.insert(key, groups.size());
            groups.push_back({acquisition, number, {image->sop_iuid}});
            continue;
        }
        Group& group = groups[*known];
        group.images.append(image->sop_iuid);
        group.lowestNumber = std::min(group.lowestNumber, number);
    }
    return groups;
}

// The index of the value that differs most often. When several do, it is the last of them, since times are at
// the end.
size_t mostDifferent(const std::vector<Group>& groups) {
    size_t most = 0;
    qsizetype contents = 0;
    for (size_t value = 0; value < std::tuple_size_v<Acquisition>; ++value) {
        QSet<QString> different;
        for (const Group& group : groups) different.insert(group.acquisition[value]);
        if (different.size() < contents) continue;
        contents = different.size();
        most = value;
    }
    return most;
}

}  // namespace

QList<QStringList> TSplitSingleFrameStrategy::SplitSeries(TSeries& Series,
                                                          const QStringList& SOPInstUIDs) const {
    // The values are copies, so blanking them below leaves the records of the series as they are.
    std::vector<std::pair<const TImage*, Acquisition>> images;
    for (const QString& uid : SOPInstUIDs)
        if (const TImage* image = Series.Images.value(uid)) images.emplace_back(image, acquisitionOf(*image));
    std::vector<Group> groups = groupsOf(images);
    // Images of one slice over time, such as a beating heart, stay together to run as a film. Two echoes stay
    // apart.
    while (groups.size() > 2 && images.size() < 2 * groups.size()) {
        // Twenty images that differ in two echo numbers and ten trigger times form 20 groups, and
        // 20 is less than 40. Trigger time has ten contents against two, so it is blanked, and two
        // groups of ten remain. Each pass leaves the chosen value with a single content, so the
        // loop ends.
        const size_t value = mostDifferent(groups);
        for (auto& [image, acquisition] : images) acquisition[value].clear();
        groups = groupsOf(images);
    }
    std::sort(groups.begin(), groups.end(), [](const Group& a, const Group& b) {
        return a.lowestNumber != b.lowestNumber ? a.lowestNumber < b.lowestNumber
                                                : comesFirst(a.acquisition, b.acquisition);
    });
    QList<QStringList> sequences;
    for (Group& group : groups) sequences.append(std::move(group.images));
    return sequences;
}
