// Tests every kind of measurement in the table, so a new kind needs no test of its own here.

#include <gtest/gtest.h>

#include <QLineF>
#include <QRectF>
#include <algorithm>

#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "picture/ViewMarks.h"
#include "picture/measuring/ExactPoints.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/RegionStatistics.h"
#include "support/DrawnPoints.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/Icons.h"

namespace {

// Opens a CT image of 300 x 200 pixels for each test. Made gives the entries that drawing with a
// kind leaves behind, and Picture paints entries over the image. What a test changes in state
// stays in force for its later pictures.
struct MeasurementKindsTest : testing::Test {
    MeasurementKindsTest() {
        Phantom ct(Phantom::CT);
        ct.columns = 300;
        ct.rows = 200;
        state = StateOfFile({ct.write(installation.path(ct.seriesUid))[0], 1});
        state.showTexts = true;
    }

    // The result is a list, as tests must be ready for a drawing that leaves several entries. They
    // are bound to the open image by its UID and frame 1.
    QList<MeasurementEntry> Made(const MeasurementKind& kind) const {
        MeasurementEntry empty;
        empty.sopUid = state.sopInstanceUid();
        empty.frame = 1;
        empty.kind = kind.facts.number;
        empty.text = kind.facts.gesture == Gesture::Text ? "Lesion" : "";
        return kind.Made(empty, DrawnBy(kind), MeasurementScale(state));
    }

    // The marks are replaced, not extended, so each picture shows just the entries given here. The
    // state keeps them afterwards.
    QImage Picture(const QList<MeasurementEntry>& entries, ViewLayers layers) {
        auto marks = std::make_shared<ViewMarks>();
        for (const MeasurementEntry& entry : entries) marks->entries += {1, entry};
        state.marks = marks;
        return RenderView(state, {900, 600}, layers);
    }

    TestInstallation installation;
    ViewState state;
};

// Calls `test` for all kinds that a mouse tool makes.
template <class Test>
void forEach(const Test& test) {
    for (const MeasurementKind* kind : MeasurementKinds())
        if (kind->facts.gesture != Gesture::None) {
            SCOPED_TRACE(kind->facts.caption);
            // An ASSERT that fails inside the test leaves only this call; the loop goes on with
            // the next kind.
            test(*kind);
        }
}

TEST_F(MeasurementKindsTest, AreKnownByTheirEntries) {
    forEach([&](const MeasurementKind& kind) {
        const QList<MeasurementEntry> entries = Made(kind);
        ASSERT_FALSE(entries.isEmpty());
        // Addresses are compared: KindOf has to return the very object from the table, not an
        // equal one.
        for (const MeasurementEntry& entry : entries) EXPECT_EQ(&KindOf(entry), &kind);
        EXPECT_TRUE(NyIconNames().contains(kind.facts.icon)) << kind.facts.icon;
    });
}

TEST_F(MeasurementKindsTest, ComeBackFromTheirStoredTexts) {
    forEach([&](const MeasurementKind& kind) {
        QList<MeasurementEntry> entries = Made(kind), read;
        for (MeasurementEntry& entry : entries) {
            entry = Measured(entry, *state.image);
            const auto one = ReadEntry(WriteEntry(entry));
            ASSERT_TRUE(one) << WriteEntry(entry).toStdString();
            // The stored text gives back whole pixels only. The exact positions travel separately
            // through ExactPoints, and have to be restored before the points can match.
            for (const QPointF& point : one->points) EXPECT_EQ(point, QPointF(point.toPoint()));
            read += *one;
        }
        ExactPoints::Restore(ExactPoints::Write(entries), read);
        for (int i = 0; i < entries.size(); ++i) {
            EXPECT_EQ(read[i].points, entries[i].points);
            EXPECT_EQ(WriteEntry(read[i]), WriteEntry(entries[i]));
        }
    });
}

// Needs no image, as ReadEntry works on the text alone. A huge count with few parts behind it,
// letters after a number as in 1mm, and empty parts must give no entry, rather than one that is
// partly filled.
TEST(MeasurementTexts, DamagedCountsAndPartsAreNoEntries) {
    for (const char* text :
         {"1.2.3#1\\20\\1>1>1>1>1\\1500000000\\1\\1\\2\\2", "1.2.3#1\\22\\1\\1\\1\\2\\2",
          "1.2.3#1\\5\\1mm\\1\\2\\3\\4\\1\\1\\NOR", "1.2.3#1\\17\\\\\\\\1\\2\\3\\4\\7\\NOR"})
        EXPECT_FALSE(ReadEntry(text)) << text;
}

TEST_F(MeasurementKindsTest, AreSeenAndCanBeGrabbed) {
    // The shutter layer is included because an entry of that kind shows by what it covers.
    const ViewLayers layers = ViewLayer::Picture | ViewLayer::Drawings | ViewLayer::Shutters;
    const QImage empty = Picture({}, layers);
    forEach([&](const MeasurementKind& kind) {
        for (const MeasurementEntry& entry : Made(kind)) {
            // Each entry is painted alone, so one that stays invisible cannot pass because of the
            // others in its group.
            EXPECT_NE(Picture({entry}, layers), empty);
            const QList<MeasurementHandle> handles = kind.Handles(entry);
            EXPECT_FALSE(handles.isEmpty());
            for (const MeasurementHandle& handle : handles)
                EXPECT_LT(handle.point, entry.points.size()) << "names one of its points";
        }
    });
}

TEST_F(MeasurementKindsTest, TurnWithThePictureAndHaveNoValueOutOfSight) {
    // The middle of the drawing. -1, -1 when nothing is drawn.
    const auto middle = [&](const MeasurementEntry& entry) {
        // The box around all bright pixels is used, not their mean, so the centre does not depend
        // on how densely each part of the outline is drawn.
        const QImage picture = Picture({entry}, ViewLayer::Drawings);
        QRect drawn;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                if (qRed(picture.pixel(x, y)) > 100) drawn |= QRect(x, y, 1, 1);
        return drawn.isNull() ? QPointF(-1, -1) : QRectF(drawn).center();
    };
    for (const Measurement number : {Measurement::Rectangle, Measurement::Ellipse})
        for (const double angle : {0.0, 30.0, 100.0}) {
            MeasurementEntry region;
            region.kind = number;
            region.points = {{100, 80}, {180, 140}};
            state.angle = angle;
            const QPointF expected = GeometryOf(state, {900, 600}).screenFromImage({140, 110});
            EXPECT_LE(QLineF(middle(region), expected).length(), 2) << int(number) << ' ' << angle;
            const QPointF alone = middle(region);
            region.text = "12";
            EXPECT_NE(middle(region), alone) << "its value stands beside it";
            // Moves the region out of the picture.
            for (QPointF& point : region.points) point += QPointF(900, 0);
            // The region now begins at column 1000 of an image 300 wide. It still has its text, so
            // this also shows that the value disappears together with the outline.
            EXPECT_EQ(middle(region), QPointF(-1, -1));
        }
}

TEST_F(MeasurementKindsTest, FollowADraggedHandle) {
    const MeasurementScale scale(state);
    forEach([&](const MeasurementKind& kind) {
        const QList<MeasurementEntry> entries = Made(kind);
        for (int member = 0; member < entries.size(); ++member)
            for (const MeasurementHandle& handle : kind.Handles(entries[member])) {
                QList<MeasurementEntry> moved = entries;
                // The whole group is handed over with the index of the member, and each handle
                // starts from an untouched copy. The move has a part in both directions, so a
                // handle that follows just one axis has to move too.
                kind.Drag(moved, member, handle.point, handle.image, handle.image + QPointF(10, 5), scale);
                EXPECT_NE(moved[member].points, entries[member].points) << member << ' ' << handle.point;
            }
    });
}

TEST_F(MeasurementKindsTest, TheNoteOnLengthsLeavesTheNameReadableInALowPicture) {
    state.showRuler = false;
    state.textStyle.minSize = 9;
    // The first call only puts the marks into the state; its large picture is dropped. The top 20
    // lines of the low picture then have to be the same with and without a length.
    const auto name = [this](const QList<MeasurementEntry>& entries) {
        Picture(entries, ViewLayer::Texts);
        return RenderView(state, {280, 102}, ViewLayer::Texts).copy(0, 0, 280, 20);
    };
    EXPECT_EQ(name(Made(*KindOfTool(int(Measurement::Distance)))), name({}));
}

TEST_F(MeasurementKindsTest, OnlyHounsfieldUnitsAreCalledSo) {
    const QList<MeasurementEntry> region{
        Measured(Made(*KindOfTool(int(Measurement::Ellipse))).first(), *state.image)};
    // The region was measured once before, so its values are the same in all three pictures and
    // only the unit can make a difference.
    const auto drawn = [&](const char* rescaleType) {
        const auto image = std::make_shared<LoadedImage>(*state.image);
        image->info.rescaleType = rescaleType;
        state.image = image;
        return Picture(region, ViewLayer::Drawings);
    };
    const QImage hounsfield = drawn("HU");
    EXPECT_EQ(drawn("US"), hounsfield) << "what older devices write";
    EXPECT_NE(drawn("MGML"), hounsfield);
}

TEST_F(MeasurementKindsTest, RegionsHaveValuesAndLengthsSayWhereTheyComeFrom) {
    state.showRuler = false;
    const QImage plain = Picture({}, ViewLayer::Texts);
    const MeasurementEntry calibration = *ReadEntry(state.sopInstanceUid() + "\\18\\100\\0.5\\0.5");
    forEach([&](const MeasurementKind& kind) {
        const QList<MeasurementEntry> entries = Made(kind);
        if (kind.facts.isRegion) {
            EXPECT_GT(Measured(entries.first(), *state.image).area, 0);
        }
        // For a length the text layer gains a note, and a calibration has to change that note
        // again. For all other kinds the three pictures are equal, so the calibration entry alone
        // must not bring a note.
        const QImage noted = Picture(entries, ViewLayer::Texts);
        EXPECT_EQ(noted != plain, kind.facts.isLength);
        const QImage calibrated = Picture(entries + QList{calibration}, ViewLayer::Texts);
        EXPECT_EQ(calibrated != plain, kind.facts.isLength) << "also after a calibration by hand";
        EXPECT_EQ(calibrated != noted, kind.facts.isLength);
    });
}

TEST_F(MeasurementKindsTest, NoPictureShowsALengthWithoutTheNote) {
    const QList<MeasurementEntry> length = Made(*KindOfTool(int(Measurement::Distance)));
    const QRect place(0, 240, 60, 45);  // above the letter of the left edge
    // A view of a capture has its own notes there.
    const QRect placeInCapture(840, 240, 60, 45);
    // Without the text layer the note stands at the right edge, as 840 + 60 = 900, and the place
    // on the left must not change.
    const ViewLayers capture = ~ViewLayers(ViewLayer::Texts);
    const QImage note = Picture(length, ViewLayer::All).copy(place);
    EXPECT_NE(Picture({}, ViewLayer::All).copy(place), note);
    EXPECT_NE(Picture({}, capture).copy(placeInCapture), Picture(length, capture).copy(placeInCapture));
    EXPECT_EQ(Picture({}, capture).copy(place), Picture(length, capture).copy(place));
    for (const bool texts : {false, true})
        for (const bool cine : {false, true}) {
            state.showTexts = texts;
            state.cineTexts = cine;
            EXPECT_EQ(Picture(length, ViewLayer::All).copy(place), note) << texts << cine;
        }
    // The loop has left both switches on. This picture has no entries and must show the note all
    // the same.
    state.realSize = true;
    EXPECT_EQ(Picture({}, ViewLayer::All).copy(place), note) << "each length on the paper is one";
}

TEST_F(MeasurementKindsTest, OtherProgramsGetFiguresInsideTheImage) {
    forEach([&](const MeasurementKind& kind) {
        for (const MeasurementEntry& entry : Made(kind))
            for (const AnnotationGraphic& graphic : kind.Graphics(entry)) {
                EXPECT_FALSE(graphic.label.isEmpty());
                // A graphic must have something to show, so a single point is enough only together
                // with a text.
                EXPECT_TRUE(graphic.points.size() > 1 || !graphic.text.isEmpty());
                if (graphic.isEllipse) {
                    // DICOM describes an ellipse by four points, the ends of its two axes.
                    EXPECT_EQ(graphic.points.size(), 4);
                }
            }
    });
}

}  // namespace
