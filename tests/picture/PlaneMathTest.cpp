/*
 * Writes small artificial series with known positions to disk, reads their headers back and
 * compares projections and distances with values calculated by hand. Plane() describes a series,
 * Read() stores it and loads the header of one slice, and PlaneOf() makes the geometry that
 * ProjectImage() lays onto another image. Parallel planes give an outline without a cut, while an
 * image without a plane gives no result.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "dicom/DcmHdrObj.h"
#include "picture/HeaderData.h"
#include "picture/PlaneMath.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// Series of one patient in three planes and an oblique one.
struct PlaneMath : testing::Test {
    // The common frame of reference UID puts the series into one coordinate system; positions from
    // different frames cannot be compared.
    static Phantom Plane(Phantom::Point row, Phantom::Point column, Phantom::Point origin) {
        Phantom phantom(Phantom::MR);
        phantom.frameOfReferenceUid = "1.2.3";
        phantom.rowDirection = row;
        phantom.columnDirection = column;
        phantom.origin = origin;
        return phantom;
    }
    // Writes the whole series again at each call; `slice` is an index into the written files.
    DICOMdata Read(const Phantom& phantom, int slice) {
        DICOMdata data;
        const QStringList files = phantom.write(installation.path(phantom.seriesUid));
        LoadHeaderData(TdcmHdrObj(files[slice]), 1, data);
        return data;
    }
    TestInstallation installation;
    const Phantom axial = Plane({1, 0, 0}, {0, 1, 0}, {-20, -30, 0});
    const Phantom sagittal = Plane({0, 1, 0}, {0, 0, -1}, {5, -30, 30});
    const Phantom coronal = Plane({1, 0, 0}, {0, 0, -1}, {-20, 2, 30});
    const double s = std::sqrt(0.5);
    const Phantom oblique = Plane({1, 0, 0}, {0, s, -s}, {-20, -20, 20});
};

TEST_F(PlaneMath, CutsStandAtTheCalculatedColumnAndRow) {
    const ViewGeometry onto = PlaneOf(Read(axial, 0));
    // The axial image at z = 0 has its first pixel at (-20, -30), pixels of 0.8 x 1.25 mm.
    const auto ofSagittal = ProjectImage(PlaneOf(Read(sagittal, 0)), onto);
    ASSERT_TRUE(ofSagittal && ofSagittal->cut);
    // 25 mm from the centre of the first pixel. The half is added because image coordinates begin
    // at that pixel's outer edge.
    const double column = (5 + 20) / axial.columnSpacing + 0.5;
    EXPECT_NEAR(ofSagittal->cut->x1(), column, 1e-6);
    EXPECT_NEAR(ofSagittal->cut->x2(), column, 1e-6);

    const auto ofCoronal = ProjectImage(PlaneOf(Read(coronal, 0)), onto);
    ASSERT_TRUE(ofCoronal && ofCoronal->cut);
    EXPECT_NEAR(ofCoronal->cut->y1(), (2 + 30) / axial.rowSpacing + 0.5, 1e-6);

    // y + z = 0 in the oblique plane, so y = 0 where it meets the axial one.
    const auto ofOblique = ProjectImage(PlaneOf(Read(oblique, 0)), onto);
    ASSERT_TRUE(ofOblique && ofOblique->cut);
    EXPECT_NEAR(ofOblique->cut->y1(), 30 / axial.rowSpacing + 0.5, 1e-6);
    EXPECT_NEAR(ofOblique->cut->y2(), 30 / axial.rowSpacing + 0.5, 1e-6);
}

TEST_F(PlaneMath, ParallelImagesHaveAnOutlineAndNoCut) {
    const auto figure = ProjectImage(PlaneOf(Read(axial, 3)), PlaneOf(Read(axial, 0)));
    ASSERT_TRUE(figure);
    EXPECT_FALSE(figure->cut);
    // The corner opposite the origin lies on the outer pixel edge, so it equals the full size and
    // not size - 1.
    EXPECT_NEAR(figure->outline[2].x(), axial.columns, 1e-6);
    EXPECT_NEAR(figure->outline[2].y(), axial.rows, 1e-6);
    EXPECT_FALSE(ProjectImage(PlaneOf(DICOMdata()), PlaneOf(Read(axial, 0)))) << "an image without a plane";
}

TEST_F(PlaneMath, Distances) {
    const DICOMdata first = Read(axial, 0), side = Read(sagittal, 0);
    DICOMdata third = Read(axial, 2);
    EXPECT_EQ(CalculateDistance(first, third), -1) << "nothing is pointed at";
    // Both coordinates have to be set: with x back at 0 the answer is -1 again.
    third.ScrPosX = third.ScrPosY = 1;
    EXPECT_NEAR(CalculateDistance(first, third), 2 * axial.sliceDistance, 1e-6);
    third.ScrPosX = 0;
    EXPECT_EQ(CalculateDistance(first, third), -1);

    // The sign follows the order of the images. No position is needed here: `third` has lost its
    // own.
    const auto along = CalculateDistanceNonAbs(first, third), back = CalculateDistanceNonAbs(third, first);
    ASSERT_TRUE(along && back);
    EXPECT_TRUE(along->parallel);
    EXPECT_NEAR(along->distance, -back->distance, 1e-6);
    EXPECT_NEAR(std::abs(along->distance), 2 * axial.sliceDistance, 1e-6);
    const auto across = CalculateDistanceNonAbs(side, first);
    ASSERT_TRUE(across);
    EXPECT_FALSE(across->parallel);
    // Crossing planes still give a result, unlike a missing plane.
    EXPECT_EQ(across->distance, 0);
    EXPECT_FALSE(CalculateDistanceNonAbs(first, DICOMdata()));
    EXPECT_TRUE(PlanesAreParallel(first, third));
    EXPECT_FALSE(PlanesAreParallel(first, side));
}

}  // namespace
