/*
 * Puts a store of measurement entries through its calls and checks which entries an image has, in
 * which order, and what one undo or redo brings back. Entries go in by Add, Join or AddMissing;
 * ids returned by Add and Join lead back to them through At, Replace, Remove and GroupOf. Undo()
 * acts for the study that was set last. Findings, ShiftDuplicateMeasurement and FittedTo work on
 * entries themselves: they merge a reader's list with the files' list, place copies and fit
 * entries into another image.
 */
#include <gtest/gtest.h>

#include "picture/measuring/Findings.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementStore.h"

namespace {

// The text is the same whatever the points are, so two of these entries differ by uid, frame and
// points alone.
MeasurementEntry distanceEntry(const QString& uid, int frame, QPoint from, QPoint to) {
    MeasurementEntry entry;
    entry.sopUid = uid;
    entry.frame = frame;
    entry.kind = Measurement::Distance;
    entry.text = "1.0mm";
    entry.points = {from, to};
    return entry;
}

// No frame is set here. A calibration counts for the whole image, so a search for frame 1 has to
// find it too.
MeasurementEntry calibrationEntry(const QString& uid) {
    MeasurementEntry entry;
    entry.sopUid = uid;
    entry.kind = Measurement::Calibration;
    entry.length = 100;
    entry.spacing = {0.5, 0.5};
    return entry;
}

TEST(MeasurementStore, FindsEntriesByWholeUidAndFrame) {
    MeasurementStore store;
    // The other entries are near misses: uid 1.2.30 begins with 1.2.3, frame 18 begins with 1, and
    // this entry has 18 among its points. A search by pieces of the stored text would mix them up.
    const auto first = store.Add(distanceEntry("1.2.3", 1, {18, 18}, {5, 5}));
    store.Add(distanceEntry("1.2.30", 1, {1, 1}, {5, 5}));
    store.Add(distanceEntry("1.2.3", 18, {1, 1}, {5, 5}));
    const auto whole = store.Add(calibrationEntry("1.2.3"));
    EXPECT_EQ(store.Of("1.2.3", 1), (QList{first, whole}));
    EXPECT_TRUE(store.Of("1.2", 1).isEmpty());
}

TEST(MeasurementStore, GesturesAreUndoneInOneStepAndKeepTheirPlace) {
    MeasurementStore store;
    const auto first = store.Add(distanceEntry("1", 1, {0, 0}, {1, 1}));
    const auto second = store.Add(distanceEntry("1", 1, {0, 0}, {2, 2}));
    const auto third = store.Add(distanceEntry("1", 1, {0, 0}, {3, 3}));
    const QStringList before = store.Texts();

    // A replaced entry keeps its id and its place in the order, so an id held elsewhere still
    // leads to it.
    store.Replace(first, distanceEntry("1", 1, {9, 9}, {1, 1}));
    EXPECT_EQ(store.Of("1", 1), (QList{first, second, third}));
    store.Remove({first, second});
    EXPECT_EQ(store.Texts().size(), 1);
    EXPECT_EQ(store.At(second), nullptr);
    // The first undo brings both removed lines back, the second gives the replaced line its old
    // points. The three Adds are earlier steps and stay.
    store.Undo().undo();
    store.Undo().undo();
    EXPECT_EQ(store.Texts(), before);
    // Redo repeats the older of the two undone steps, the Replace, so the first line starts at (9,
    // 9) again.
    store.Undo().redo();
    EXPECT_EQ(store.At(first)->points.first(), QPoint(9, 9));
}

TEST(MeasurementStore, AStepPassesOverWhatAnotherStudysStepHasTaken) {
    MeasurementStore store;
    store.SetStudy("first");
    const auto line = store.Add(distanceEntry("1", 1, {0, 0}, {1, 1}));
    store.SetStudy("second");
    // This removal is a step of the second study. Back in the first study, undo takes the Add
    // instead, finds its line already gone and must neither fail nor bring the line back.
    store.Remove({line});
    store.SetStudy("first");
    store.Undo().undo();
    EXPECT_TRUE(store.IsEmpty());
}

TEST(MeasurementStore, ACalibrationGoesWithItsLineOnly) {
    MeasurementStore store;
    const auto plain = store.Add(distanceEntry("1", 1, {0, 0}, {1, 1}));
    const auto line = store.Add(distanceEntry("1", 1, {0, 0}, {2, 2}));
    const auto calibration = store.Add(calibrationEntry("1"));
    // The calibration is grouped with the line added just before it, not with the earlier one, and
    // the group is the same whichever of its members is asked for.
    EXPECT_EQ(store.GroupOf(calibration), (QList{line, calibration}));
    EXPECT_EQ(store.GroupOf(line), (QList{line, calibration}));
    EXPECT_EQ(store.GroupOf(plain), QList{plain});

    store.Clear();
    const auto alone = store.Add(calibrationEntry("1"));
    EXPECT_EQ(store.GroupOf(alone), QList{alone});
}

TEST(MeasurementStore, LoadingAddsWhatIsMissingAndIsNoStep) {
    MeasurementStore store;
    store.Add(distanceEntry("1", 1, {0, 0}, {1, 1}));
    const MeasurementEntry other = distanceEntry("2", 1, {0, 0}, {1, 1});
    int changes = 0;
    QObject::connect(&store, &MeasurementStore::Changed, [&] { ++changes; });
    // The first entry goes through its text and back and must still be recognised as present;
    // otherwise loading a stored state would double it. Just the entry of image 2 is new, and the
    // call signals one change.
    store.AddMissing({*ReadEntry(store.Texts().first()), other});
    EXPECT_EQ(store.Texts().size(), 2);
    EXPECT_EQ(changes, 1);
    store.AddMissing({other});
    EXPECT_EQ(store.Texts().size(), 2);
    // The one step is the Add at the top. Had loading become a step, undo would take stored
    // measurements away.
    EXPECT_EQ(store.Undo().count(), 1);
}

// Each letter is a measurement.
TEST(Findings, TheReadersChangesComeOnTopOfWhatTheFilesSayByNow) {
    const auto entries = [](const std::string& letters) {
        QList<MeasurementEntry> list;
        // The character code serves as an x coordinate, 'a' giving the point (97, 1), so two
        // entries are equal exactly when their letters are.
        for (const char letter : letters) list << distanceEntry("1", 1, {0, 0}, {letter, 1});
        return list;
    };
    const struct {
        // before is what the files said when the reader began, own is the reader's list, now is
        // what the files say at present, then is the merged list. In the row "changed by both" the
        // reader turned a into x and the colleague b into c: x takes the place of a, b goes, c
        // comes, which gives "xc".
        const char *before, *own, *now, *then;
        bool isChanged;
        const char* why;
    } cases[] = {{"ab", "abx", "ab", "abx", true, "added"},
                 {"ab", "abx", "abc", "abxc", true, "and a colleague has added another one"},
                 {"ab", "abx", "abx", "abx", false, "stored by now"},
                 {"ab", "a", "ab", "a", true, "deleted"},
                 {"ab", "a", "a", "a", false, "deleted by both"},
                 {"ab", "ab", "b", "b", false, "deleted by a colleague"},
                 {"ab", "xb", "ac", "xc", true, "changed by both"},
                 {"ab", "abx", "", "x", true, "the study was deleted and sent again"}};
    for (const auto& one : cases) {
        Findings findings{entries(one.before), entries(one.own)};
        // The second round brings the same files again. Follow has to be repeatable, or an added
        // measurement would appear twice.
        for (int again = 0; again < 2; ++again) {
            findings.Follow(entries(one.now));
            EXPECT_EQ(findings.own, entries(one.then)) << one.why;
            // The expected flag is true in just those rows where the merged list differs from what
            // the files say now.
            EXPECT_EQ(findings.IsChanged(), one.isChanged) << one.why;
        }
    }
}

TEST(MeasurementStore, CopiesDoNotCoverTheirOriginalAndStayInTheImage) {
    MeasurementStore store;
    const QSize image(30, 40);
    const MeasurementEntry original = distanceEntry("1", 1, {0, 0}, {1, 1});
    store.Add(original);
    // The first copy moves 10 pixels right and down. The next one finds that place taken and moves
    // 20, to (20, 20).
    store.Add(ShiftDuplicateMeasurement(original, store, image));
    const MeasurementEntry third = ShiftDuplicateMeasurement(original, store, image);
    EXPECT_EQ(third.points, (QList<QPointF>{{20, 20}, {21, 21}}));
    // Ten pixels further would be (35, 45) to (40, 50), outside the 30 x 40 image, so this copy
    // goes 10 pixels back instead.
    const MeasurementEntry corner = distanceEntry("1", 1, {25, 35}, {30, 40});
    store.Add(corner);
    EXPECT_EQ(ShiftDuplicateMeasurement(corner, store, image).points, (QList<QPointF>{{15, 25}, {20, 30}}));

    // The box around such a line has no height or no width, yet the line must be shifted like the
    // others.
    for (const QPoint end : {QPoint(12, 5), QPoint(5, 12)}) {  // level, upright
        const MeasurementEntry line = distanceEntry("2", 1, {5, 5}, end);
        store.Add(line);
        EXPECT_EQ(ShiftDuplicateMeasurement(line, store, image).points.first(), QPointF(15, 15));
    }

    MeasurementEntry shutter = original;
    shutter.kind = Measurement::Shutter;
    store.Add(shutter);
    EXPECT_EQ(ShiftDuplicateMeasurement(shutter, store, image).points, shutter.points);
}

TEST(MeasurementStore, AnImageHasOneShutterUnlessStoredStatesBringMore) {
    MeasurementStore store;
    MeasurementEntry first = distanceEntry("1", 1, {0, 0}, {9, 9}),
                     second = distanceEntry("1", 1, {1, 1}, {5, 5});
    first.kind = second.kind = Measurement::Shutter;
    // Loading keeps both shutters of image 1, while Add below leaves one for each image it
    // touches.
    store.AddMissing({first, second});
    EXPECT_EQ(store.All().size(), 2);

    MeasurementEntry other = first;
    other.sopUid = "2";
    store.Add(other);
    other.points = {{3, 3}, {4, 4}};
    store.Add(QList{first, other});  // the new shutters replace those of both images
    EXPECT_EQ(store.Of("1", 1).size(), 1);
    ASSERT_EQ(store.Of("2", 1).size(), 1);
    EXPECT_EQ(store.At(store.Of("2", 1).first())->points, other.points);
    // One undo reverts the whole list: image 1 has its two loaded shutters again and image 2 its
    // former points.
    store.Undo().undo();
    EXPECT_EQ(store.Of("1", 1).size(), 2);
    EXPECT_EQ(store.At(store.Of("2", 1).first())->points, first.points);
}

TEST(MeasurementStore, WhatAWorkerFindsBelongsToTheStepThatAskedForIt) {
    MeasurementStore store;
    const auto drawn = store.Add(distanceEntry("1", 1, {0, 0}, {1, 1}));
    // The number has to be taken before another step is made; Join compares by it whether the step
    // is still the latest.
    const quint64 step = store.LastStep();
    const QList<MeasurementStore::Id> others =
        store.Join(step, {}, {distanceEntry("2", 1, {0, 0}, {1, 1}), distanceEntry("3", 1, {0, 0}, {1, 1})});
    EXPECT_EQ(store.All().size(), 3);
    // The drawn line and the two joined ones lie in three images, and the one undo step covers
    // them.
    EXPECT_EQ(store.ImagesOfUndo().size(), 3);
    store.Undo().undo();
    EXPECT_TRUE(store.IsEmpty());
    store.Undo().redo();
    EXPECT_EQ(store.All(), (QList{drawn} + others));

    // A result that arrives after another step becomes a step of its own.
    store.Replace(drawn, distanceEntry("1", 1, {0, 0}, {5, 5}));
    store.Join(step, {others[0]}, {distanceEntry("2", 1, {0, 0}, {7, 7})});
    // Just the late result is undone: the line in image 2 ends at (1, 1) again, while the Replace
    // before it stays, with its end at (5, 5).
    store.Undo().undo();
    EXPECT_EQ(store.At(others[0])->points[1], QPointF(1, 1));
    EXPECT_EQ(store.At(drawn)->points[1], QPointF(5, 5));
}

TEST(MeasurementStore, CopiesGoOnlyWhereTheyFit) {
    DICOMdata image;
    image.XYZori = {100, 50, 0};
    MeasurementEntry region = distanceEntry("1", 1, {90, 10}, {120, 30});
    region.kind = Measurement::Rectangle;
    ASSERT_EQ(FittedTo(image, {region}).size(), 1);
    // The image is 100 wide and 50 high. The region reaches to 120, so it moves 20 to the left and
    // keeps its size.
    EXPECT_EQ(FittedTo(image, {region})[0].points, (QList<QPointF>{{70, 10}, {100, 30}}));
    region.points[1] = {120, 80};
    EXPECT_TRUE(FittedTo(image, {region}).isEmpty()) << "higher than the image";
    region.points[1] = {95, 15};
    image.PhotometricInterpretation = "PALETTE COLOR";
    EXPECT_TRUE(FittedTo(image, {region}).isEmpty()) << "its values are places in a table";
    // Lines and calibrations take no pixel values, so the palette does not keep them out.
    EXPECT_EQ(FittedTo(image, {distanceEntry("1", 1, {0, 0}, {9, 9}), calibrationEntry("1")}).size(), 2);
}

}  // namespace
