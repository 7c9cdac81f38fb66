#include <gtest/gtest.h>

#include <cmath>

#include "viewer/reading/SliceMath.h"

namespace {

FramePlane plane(Vec3 row, Vec3 column, Vec3 position) {
    FramePlane result;
    result.valid = true;
    result.row = row;
    result.column = column;
    result.position = position;
    return result;
}

FramePlane axial(double z) {
    return plane({1, 0, 0}, {0, 1, 0}, {-100, -100, z});
}
FramePlane sagittal(double x) {
    return plane({0, 1, 0}, {0, 0, -1}, {x, -100, 100});
}

SlicePlanes stack(int count, double distance, double first = 0) {
    SlicePlanes planes;
    for (int i = 0; i < count; ++i) planes.push_back(axial(first + i * distance));
    return planes;
}

}  // namespace

TEST(SliceMath, TheStepIsTakenBetweenNeighbours) {
    SlicePlanes uneven = stack(4, 5);
    uneven.push_back(axial(22));  // 7 mm behind the last slice
    SlicePlanes withLocalizer = stack(5, 5);
    withLocalizer[2] = sagittal(0);
    SlicePlanes gap = stack(5, 5);
    gap[1] = {};
    const struct {
        const char* what;
        SlicePlanes planes;
        int index;
        double distance;
    } cases[] = {{"first", stack(5, 3), 0, 3},
                 {"sorted downwards", stack(5, -3), 2, -3},
                 {"last one: the pair behind it", uneven, 4, 7},
                 {"a localizer follows", withLocalizer, 1, 5},
                 {"no plane known", gap, 0, 5},
                 {"several images of one place", stack(5, 0), 2, 0},
                 {"two images", stack(2, 5), 0, 0},
                 {"beyond the series", stack(5, 3), 5, 0}};
    for (const auto& c : cases) EXPECT_DOUBLE_EQ(StepAt(c.planes, c.index).distance, c.distance) << c.what;
}

TEST(SliceMath, ViewsFollowByDistance) {
    const SliceStep five = StepAt(stack(9, 5), 0), half = StepAt(stack(9, 2.5), 0),
                    down = StepAt(stack(9, -5), 0);
    SlicePlanes mirrored;  // the same places, seen from the feet
    for (int i = 0; i < 5; ++i) mirrored.push_back(plane({-1, 0, 0}, {0, 1, 0}, {100, -100, i * 5.0}));
    EXPECT_DOUBLE_EQ(StepRatio(five, half), 2);
    EXPECT_DOUBLE_EQ(StepRatio(half, five), 0.5);
    EXPECT_DOUBLE_EQ(StepRatio(five, down), -1);
    EXPECT_DOUBLE_EQ(StepRatio(five, StepAt(mirrored, 0)), 1) << "both go up";
    EXPECT_DOUBLE_EQ(StepRatio(five, {}), 1);
    EXPECT_DOUBLE_EQ(StepRatio({}, five), 1);
}

TEST(SliceMath, TheNearestSliceIsNoLocalizerAtTheEnd) {
    SlicePlanes planes = stack(6, 10);
    EXPECT_EQ(SliceNearestTo({0, 0, 33}, planes)->index, 3);
    EXPECT_DOUBLE_EQ(SliceNearestTo({0, 0, 33}, planes)->distance, 3);
    EXPECT_EQ(SliceNearestTo({0, 0, 900}, planes)->index, 5);

    planes.push_back(sagittal(1));  // closer to the point than any axial slice
    EXPECT_EQ(SliceNearestTo({0, 0, 46}, planes)->index, 5);
    EXPECT_FALSE(SliceNearestTo({0, 0, 0}, SlicePlanes(3)));
    EXPECT_FALSE(SliceNearestTo({0, 0, 0}, {}));
}

namespace {

constexpr double side = 200;  // mm of each picture

// Slices through the discs of a bent spine: five groups, each tilted its own way, about points 40 mm apart.
SlicePlanes discs() {
    SlicePlanes planes;
    const double tilts[] = {0.4, 0.1, -0.1, -0.25, -0.3};
    for (int disc = 0; disc < 5; ++disc)
        for (int slice = -2; slice <= 2; ++slice) {
            const Vec3 row{1, 0, 0}, column{0, std::cos(tilts[disc]), std::sin(tilts[disc])};
            const Vec3 middle = Vec3{0, 0, disc * 40.0} + row.cross(column) * (slice * 4.0);
            planes.push_back(plane(row, column, middle - (row + column) * (side / 2)));
        }
    return planes;
}

LeadingSlice leading(const FramePlane& slice) {
    return {slice, slice.position + (slice.row + slice.column) * (side / 2)};
}

// Height of a slice on the line through the middle of the body.
double levelOf(const FramePlane& slice) {
    const Vec3 normal = NormalOf(slice);
    return slice.position.dot(normal) / normal.z;
}

}  // namespace

TEST(SliceMath, OneLevelStaysOneLevelHoweverTheSlicesAreTilted) {
    const SlicePlanes straight = stack(45, 4, -10), tilted = discs();
    for (int slice = 0; slice < int(tilted.size()); ++slice) {
        const auto found =
            SliceThatFollows(leading(tilted[2]), leading(tilted[size_t(slice)]), straight[2], straight, 2);
        ASSERT_TRUE(found);
        // At the beginning the third slices of both series were 2 mm apart.
        EXPECT_LE(std::abs(straight[size_t(*found)].position.z - levelOf(tilted[size_t(slice)]) + 2), 2.01);
    }
    for (int slice = 0; slice < int(straight.size()); ++slice) {
        const auto found =
            SliceThatFollows(leading(straight[2]), leading(straight[size_t(slice)]), tilted[2], tilted, 2);
        ASSERT_TRUE(found);
        const double wanted = straight[size_t(slice)].position.z + 2;
        for (const FramePlane& other : tilted)
            EXPECT_LE(std::abs(levelOf(tilted[size_t(*found)]) - wanted),
                      std::abs(levelOf(other) - wanted) + 2);
    }
}

TEST(SliceMath, WhoFollowsStaysInItsPhaseAndLeavesOtherPlanesAlone) {
    SlicePlanes phases = stack(10, 5);
    for (const FramePlane& again : stack(10, 5)) phases.push_back(again);
    const auto follows = [&](const FramePlane& now, const FramePlane& followed, int shown) {
        return SliceThatFollows(leading(axial(10)), leading(now), followed, phases, shown);
    };
    EXPECT_EQ(follows(axial(20), axial(10), 12), 14);
    EXPECT_EQ(follows(axial(20), axial(10), 2), 4);
    EXPECT_EQ(follows(axial(900), axial(10), 12), 19);
    EXPECT_EQ(follows(axial(20), sagittal(0), 12), std::nullopt);
    EXPECT_EQ(follows(sagittal(0), axial(10), 12), std::nullopt) << "a localizer that holds all planes";
}

TEST(SliceMath, AnotherExaminationGoesAsManyMillimetresOn) {
    SlicePlanes gaps = stack(5, 5, 100);  // slices from 100 to 120 mm, then from 132 mm on
    for (const FramePlane& behind : stack(5, 5, 132)) gaps.push_back(behind);
    SlicePlanes fromBelow;  // the same places, seen from the feet
    for (int i = 0; i < 10; ++i) fromBelow.push_back(plane({-1, 0, 0}, {0, 1, 0}, {100, -100, i * 5.0}));
    const struct {
        const char* what;
        const SlicePlanes& planes;
        int coupled;
        double way;
        int image;
    } cases[] = {{"thin slices lead thick ones", gaps, 1, 14, 4},
                 {"past a gap", gaps, 1, 37, 7},
                 {"beyond the end", gaps, 1, 900, 9},
                 {"back", gaps, 6, -32, 1},
                 {"the other way round", fromBelow, 4, 10, 6}};
    for (const auto& c : cases)
        EXPECT_EQ(SliceAsFarOn(leading(axial(-300)), leading(axial(-300 + c.way)),
                               leading(c.planes[size_t(c.coupled)]), c.planes, c.coupled),
                  c.image)
            << c.what;
    EXPECT_EQ(SliceAsFarOn(leading(axial(0)), leading(axial(5)), leading(sagittal(0)), gaps, 0),
              std::nullopt);
}
