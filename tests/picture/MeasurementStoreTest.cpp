#include <gtest/gtest.h>

#include "picture/measuring/MeasurementStore.h"

namespace {

MeasurementEntry distanceEntry(const QString& uid, int frame, QPoint from, QPoint to) {
    MeasurementEntry entry;
    entry.sopUid = uid;
    entry.frame = frame;
    entry.kind = Measurement::Distance;
    entry.text = "1.0mm";
    entry.points = {from, to};
    return entry;
}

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

    store.Replace(first, distanceEntry("1", 1, {9, 9}, {1, 1}));
    EXPECT_EQ(store.Of("1", 1), (QList{first, second, third}));
    store.Remove({first, second});
    EXPECT_EQ(store.Texts().size(), 1);
    EXPECT_EQ(store.At(second), nullptr);
    store.Undo().undo();
    store.Undo().undo();
    EXPECT_EQ(store.Texts(), before);
    store.Undo().redo();
    EXPECT_EQ(store.At(first)->points.first(), QPoint(9, 9));
}

TEST(MeasurementStore, ACalibrationGoesWithItsLineOnly) {
    MeasurementStore store;
    const auto plain = store.Add(distanceEntry("1", 1, {0, 0}, {1, 1}));
    const auto line = store.Add(distanceEntry("1", 1, {0, 0}, {2, 2}));
    const auto calibration = store.Add(calibrationEntry("1"));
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
    store.AddMissing({*ReadEntry(store.Texts().first()), other});
    EXPECT_EQ(store.Texts().size(), 2);
    EXPECT_EQ(changes, 1);
    store.AddMissing({other});
    EXPECT_EQ(store.Texts().size(), 2);
    EXPECT_EQ(store.Undo().count(), 1);
}

TEST(MeasurementStore, CopiesDoNotCoverTheirOriginal) {
    MeasurementStore store;
    const MeasurementEntry original = distanceEntry("1", 1, {0, 0}, {1, 1});
    store.Add(original);
    store.Add(ShiftDuplicateMeasurement(original, store));
    const MeasurementEntry third = ShiftDuplicateMeasurement(original, store);
    EXPECT_EQ(third.points, (QList<QPointF>{{20, 20}, {21, 21}}));

    MeasurementEntry shutter = original;
    shutter.kind = Measurement::Shutter;
    store.Add(shutter);
    EXPECT_EQ(ShiftDuplicateMeasurement(shutter, store).points, shutter.points);
}

}  // namespace
