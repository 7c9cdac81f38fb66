/*
 * Checks the geometry that keeps several series at one place of the body while one of them is
 * scrolled. Helpers build planes by hand, as straight stacks or as the discs of a bent spine, and
 * at() turns a slice into a Level with its middle point. The tests hand such levels to SliceAt(),
 * move them with GoAlong(), and compare the result with indices that follow from the positions in
 * millimetres.
 */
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

// The corner lies at -100, -100, so a picture of 200 mm has its middle at (0, 0, z), and row cross
// column points along +z.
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

TEST(SliceMath, TheNearestSliceIsNoLocalizerAtTheEnd) {
    SlicePlanes planes = stack(6, 10);
    EXPECT_EQ(SliceNearestTo({0, 0, 33}, planes)->index, 3);
    EXPECT_DOUBLE_EQ(SliceNearestTo({0, 0, 33}, planes)->distance, 3);
    EXPECT_EQ(SliceNearestTo({0, 0, 900}, planes)->index, 5);

    planes.push_back(sagittal(1));  // closer to the point than any axial slice
    // z = 46 is 4 mm from slice 5 at 50 mm but 1 mm from the sagittal plane at index 6, which must
    // not win all the same.
    EXPECT_EQ(SliceNearestTo({0, 0, 46}, planes)->index, 5);
    EXPECT_FALSE(SliceNearestTo({0, 0, 0}, SlicePlanes(3)));
    EXPECT_FALSE(SliceNearestTo({0, 0, 0}, {}));
}

namespace {

constexpr double side = 200;  // mm of each picture

// Slices through the discs of a bent spine: five groups, each tilted its own way, about points 40 mm apart.
SlicePlanes discs() {
    SlicePlanes planes;
    const double tilts[] = {0.7, 0.13, -0.2, -0.4, -0.47};
    for (int disc = 0; disc < 5; ++disc)
        for (int slice = -2; slice <= 2; ++slice) {
            const Vec3 row{1, 0, 0}, column{0, std::cos(tilts[disc]), std::sin(tilts[disc])};
            // row.cross(column) is (0, -sin, cos), so the slices of a group lie 4 mm apart along
            // their own normal. Slice s of disc d gets the index 5 * d + s + 2.
            const Vec3 middle = Vec3{0, 0, disc * 40.0} + row.cross(column) * (slice * 4.0);
            planes.push_back(plane(row, column, middle - (row + column) * (side / 2)));
        }
    return planes;
}

Level at(int image, const SlicePlanes& series) {
    const FramePlane& slice = series[size_t(image)];
    return {StraightestNear(image, series), slice.position + (slice.row + slice.column) * (side / 2)};
}
Level at(const FramePlane& slice) {
    return at(0, {slice});
}

// Height of a slice on the line through the middle of the body.
double levelOf(const FramePlane& slice) {
    // Points p of the plane satisfy p.dot(normal) = position.dot(normal); with x = y = 0 this
    // leaves z = position.dot(normal) / normal.z.
    const Vec3 normal = NormalOf(slice);
    return slice.position.dot(normal) / normal.z;
}

}  // namespace

TEST(SliceMath, OneLevelStaysOneLevelHoweverTheSlicesAreTilted) {
    const SlicePlanes straight = stack(45, 4, -10), tilted = discs();
    for (int i = 0; i < int(tilted.size()); ++i) {
        const Level level = at(i, tilted);
        const auto found = SliceAt(level, straight, 2);
        ASSERT_TRUE(found);
        EXPECT_LE(std::abs(straight[size_t(*found)].position.z - level.middle.z), 2.01);
        for (const int shown : {2, 22}) EXPECT_EQ(SliceAt(level, tilted, shown), i) << "the same discs";
    }
    for (const FramePlane& slice : straight) {
        const auto found = SliceAt(at(slice), tilted, 2);
        ASSERT_TRUE(found);
        const double wanted = slice.position.z;
        for (const FramePlane& other : tilted)
            EXPECT_LE(std::abs(levelOf(tilted[size_t(*found)]) - wanted),
                      std::abs(levelOf(other) - wanted) + 2);
    }
}

TEST(SliceMath, ASeriesStaysInItsPhaseAndLeavesOtherPlanesAlone) {
    SlicePlanes phases = stack(10, 5);
    for (const FramePlane& again : stack(10, 5)) phases.push_back(again);
    // Both phases have a slice at z = 20, with the indices 4 and 14; the last argument, the image
    // shown now, decides between them.
    EXPECT_EQ(SliceAt(at(axial(20)), phases, 12), 14);
    EXPECT_EQ(SliceAt(at(axial(20)), phases, 2), 4);
    EXPECT_EQ(SliceAt(at(axial(900)), phases, 12), 19);
    EXPECT_EQ(SliceAt(at(sagittal(0)), phases, 12), std::nullopt) << "a localizer that holds all planes";
    phases.push_back(sagittal(0));
    EXPECT_EQ(SliceAt(at(axial(20)), phases, 20), std::nullopt);
    EXPECT_EQ(SliceAt(at(axial(20.1)), stack(9, 0, 20), 5), 5) << "images of one place";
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
    for (const auto& c : cases) {
        Level level = at(c.planes[size_t(c.coupled)]);
        // Only the way between the two slices counts, as they lie far from the series at -300 mm.
        // From slice 1 at 105 mm, 14 mm lead to 119 and so to index 4 at 120 mm; 37 mm lead across
        // the gap to 142, index 7.
        GoAlong(level, at(axial(-300)), at(axial(-300 + c.way)));
        EXPECT_EQ(SliceAt(level, c.planes, c.coupled), c.image) << c.what;
    }

    Level other = at(sagittal(0));
    GoAlong(other, at(axial(0)), at(axial(5)));
    EXPECT_EQ(other.middle, at(sagittal(0)).middle);
    Level earlier = at(axial(7));
    const SlicePlanes spine = discs();
    const int last = int(spine.size()) - 1;
    // The single steps must add up to the same way as the one step back from the last slice to the
    // first, whatever the tilts between them.
    for (int i = 1; i <= last; ++i) GoAlong(earlier, at(i - 1, spine), at(i, spine));
    EXPECT_GT(earlier.middle.z, 150);
    GoAlong(earlier, at(last, spine), at(0, spine));
    EXPECT_NEAR(earlier.middle.z, 7, 1e-9) << "there slice by slice, and back at once";
}

TEST(SliceMath, ASeriesThatReachesFurtherIsNoLocalizer) {
    SlicePlanes localizer = stack(5, 40);
    localizer.push_back(sagittal(0));
    EXPECT_EQ(ReachOf(localizer), 0);
    EXPECT_EQ(ReachOf(stack(9, 0, 20)), 0) << "images of one place";
    EXPECT_EQ(ReachOf({}), 0);
    EXPECT_GT(ReachOf(discs()), 100) << "a bent spine";
}
