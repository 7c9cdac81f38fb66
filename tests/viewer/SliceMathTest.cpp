#include <gtest/gtest.h>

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
    uneven.push_back(axial(22));  // 7 mm behind the one before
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
