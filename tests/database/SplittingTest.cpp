/*
 * Checks how a series is cut into sub-sequences and how images are ordered inside them. The tests
 * enter records with chosen echo, trigger or position values, or write enhanced files with values
 * for the frames, into a fresh TestArchive and read the division back as one short text. Rows are
 * entered before the series is loaded, and the series is loaded before its sequences are read. The
 * last two tests follow the division into a series source that a worker fills, and into an index
 * that narrows the file list of the adapter.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <stdexcept>

#include "TestArchive.h"
#include "database/MultiSequenceIndex.h"
#include "database/SeriesSource.h"
#include "dicom/DcmHdrObj.h"

namespace {

// The sub-sequences of series 1.1 as lists of image numbers.
QString sequencesOf(TestArchive& archive, TSortDCMImage order = stInstanceNo) {
    // Loading and dividing are repeated on each call, so images entered since the last call are
    // taken in.
    archive.connection.LoadSeriesFromDB(TestArchive::studyUid(1));
    archive.connection.ReadSequences(TestArchive::seriesUid(1, 1));
    QStringList lists;
    for (const QStringList& sequence :
         archive.connection.MultiSequences(TestArchive::seriesUid(1, 1), order)) {
        // An entry ending in "1.1.2.dcm#FRM1" gives "1", the frame number, and one ending in
        // "1.1.7" gives "7", the image number. Which file a frame belongs to does not show in the
        // result.
        QStringList numbers;
        for (const QString& entry : sequence)
            numbers.append(entry.contains("#FRM") ? entry.section(".dcm#FRM", 1) : entry.section('.', -1));
        lists.append(numbers.join(' '));
    }
    return lists.join(" | ");
}

// An enhanced file with a stack, a position and a time point for each frame; a frame of stack "" has no such
// values.
struct FramePlace {
    const char* stack;
    int position, time;
};

// A failed ASSERT_TRUE leaves this function but not the calling test, which runs on; the macro
// also needs the function to return void.
void enterEnhanced(TestArchive& archive, int number, const std::vector<FramePlace>& frames) {
    TStudyInfo object = TestArchive::object(1, 1, number);
    // The count in the rows and the groups in the file both come from frames, so they agree.
    imageOf(object).NumberOfFrames = QString::number(frames.size());
    imageOf(object).SopClassUID = "1.2.840.10008.5.1.4.1.1.4.1";
    TdcmHdrObj file;
    file.SetWriteWithPreamble(true);
    file.AddTag({0x0002, 0x0010}, "1.2.840.10008.1.2.1");
    file.AddTag({0x0008, 0x0016}, imageOf(object).SopClassUID.toLatin1());
    TdcmHdrObj* groups = file.AddSequence({0x5200, 0x9230});
    for (const FramePlace& frame : frames) {
        TdcmHdrObj* group = groups->AddItem();
        group->AddSequence({0x0020, 0x9116})->AddItem()->AddTag({0x0020, 0x0037}, "1\\0\\0\\0\\1\\0");
        // The orientation is already written at this point, so a frame of stack "" still has its
        // group and merely lacks the content item.
        if (*frame.stack == 0) continue;
        TdcmHdrObj* content = group->AddSequence({0x0020, 0x9111})->AddItem();
        content->AddTag({0x0020, 0x9056}, frame.stack);
        content->AddTag({0x0020, 0x9057}, QByteArray::number(frame.position));
        content->AddTag({0x0020, 0x9128}, QByteArray::number(frame.time));
    }
    QDir().mkpath(QFileInfo(archive.pathOf(object)).path());
    // Stack, position and time stand in the file and not in the rows, so the file is saved first,
    // under the same path that the rows are given.
    ASSERT_TRUE(file.SaveAsDicom(archive.pathOf(object)));
    ASSERT_TRUE(EnterRows(object, archive.pathOf(object)));
}

}  // namespace

TEST(Splitting, DividesByAcquisitionNotByNumber) {
    // A series has two echoes that both count from 1, an image without number, and one with a trigger time.
    TestArchive archive;
    // Objects 1, 3 and 5 get echo 80 and objects 2, 4 and 6 echo 10, while the image numbers run 1
    // 1 2 2 3 3. Sorting by number alone would mix the echoes; the lower echo is expected in
    // front.
    const char* const echoes[] = {"80", "10", "80", "10", "80", "10"};
    const char* const numbers[] = {"1", "1", "2", "2", "3", "3"};
    for (int i = 0; i < 6; ++i) {
        TStudyInfo object = TestArchive::object(1, 1, i + 1);
        imageOf(object).EchoTime = echoes[i];
        imageOf(object).ImageNumber = numbers[i];
        imageOf(object).SliceLocation = QString::number(i);
        archive.enter(object);
    }
    EXPECT_EQ(sequencesOf(archive), "2 4 6 | 1 3 5");
    // Locations rise from 0 to 5 with the object, so this order turns each list round but leaves
    // echo 10 ahead of echo 80.
    EXPECT_EQ(sequencesOf(archive, stRevSlicePos), "6 4 2 | 5 3 1")
        << "the same sub-sequences in another order";
    EXPECT_EQ(sequencesOf(archive), "2 4 6 | 1 3 5");

    // Image 7 has no echo time either. It becomes a sub-sequence of its own at the front, which
    // moves the two others back by one place.
    TStudyInfo object = TestArchive::object(1, 1, 7);
    imageOf(object).ImageNumber = "";
    imageOf(object).TriggerTime = "120";
    archive.enter(object);
    EXPECT_EQ(sequencesOf(archive), "7 | 2 4 6 | 1 3 5") << "a new image is sorted in";

    QStringList images;
    const QString series = TestArchive::seriesUid(1, 1);
    // The three sub-sequences count from 0, so 3 is just past the end. With true as the last
    // argument, the call after this one yields all seven images, although sub-sequence 0 holds
    // one.
    EXPECT_THROW(archive.connection.SortImagesBySortType(series, stInstanceNo, images, 3, false),
                 std::out_of_range);
    archive.connection.SortImagesBySortType(series, stInstanceNo, images, 0, true);
    EXPECT_EQ(images.size(), 7);
    // Turning the switch off hides a division that was already found.
    archive.connection.AutoSplitMultiSequenceEnabled = false;
    EXPECT_FALSE(archive.connection.IsMultiSequenceSeries(series));
}

TEST(Splitting, KeepsTheBeatsOfAHeartTogether) {
    TestArchive archive;
    for (int phase = 1; phase <= 6; ++phase) {
        TStudyInfo object = TestArchive::object(1, 1, phase);
        // Phases 1 to 6 get the times 40, 80, 0, 41, 81 and 1: all different, and not rising with
        // the image number. A result ordered by time would begin with image 3.
        imageOf(object).TriggerTime = QString::number(phase % 3 * 40 + phase / 4);
        archive.enter(object);
    }
    EXPECT_EQ(sequencesOf(archive), "1 2 3 4 5 6") << "one image to a sub-sequence leaves nothing to play";
    EXPECT_EQ(sequencesOf(archive, stRevInstanceNo), "6 5 4 3 2 1");

    TStudyInfo object = TestArchive::object(1, 1, 7);
    imageOf(object).TriggerTime = "40";
    archive.enter(object);
    EXPECT_EQ(sequencesOf(archive), "1 2 3 4 5 6 7") << "also when two times are equal";
}

TEST(Splitting, KeepsTwoEchoesApart) {
    TestArchive archive;
    // Unlike a trigger time, an echo time held by a single image is enough to set that image
    // apart.
    const char* const echoes[] = {"10", "10", "90"};
    for (int i = 0; i < 3; ++i) {
        TStudyInfo object = TestArchive::object(1, 1, i + 1);
        imageOf(object).EchoTime = echoes[i];
        archive.enter(object);
    }
    EXPECT_EQ(sequencesOf(archive), "1 2 | 3");
}

// Images over time show how contrast medium passes. Those of one slice are one film, those of several slices
// are a stack for each time.
TEST(Splitting, DividesTimePointsOnlyIntoStacks) {
    for (const int slices : {1, 2}) {
        TestArchive archive;
        for (int i = 0; i < 8; ++i) {
            TStudyInfo object = TestArchive::object(1, 1, i + 1);
            // Integer division: one slice gives the identifiers 0 to 7, one image to a time, and
            // the series stays whole. Two slices give 0 0 1 1 2 2 3 3, hence four pairs.
            imageOf(object).TemporalPositionIdentifier = QString::number(i / slices);
            archive.enter(object);
        }
        EXPECT_EQ(sequencesOf(archive), slices == 1 ? "1 2 3 4 5 6 7 8" : "1 2 | 3 4 | 5 6 | 7 8");
    }
}

TEST(Splitting, OrdersImagesByTheirValues) {
    TestArchive archive;
    // Text order would put "100" before "3", and image 10 before image 2, so these have to be
    // compared as numbers. In the times below, the digits behind the point are a fraction: .25 is
    // earlier than .7.
    const char* const locations[] = {"-12.5", "3", "100"};
    const char* const times[] = {"101112.7", "101112.25", "095959"};
    for (int i = 0; i < 3; ++i) {
        TStudyInfo object = TestArchive::object(1, 1, i == 2 ? 10 : i + 1);
        imageOf(object).SliceLocation = locations[i];
        imageOf(object).ImageTime = times[i];
        archive.enter(object);
    }
    // The test sets no acquisition number, and for stAquisitionNo the order of the image numbers
    // is expected.
    const std::pair<TSortDCMImage, const char*> cases[] = {
        {stInstanceNo, "1 2 10"},     {stRevInstanceNo, "10 2 1"}, {stAquisitionNo, "1 2 10"},
        {stSlicePos, "1 2 10"},       {stRevSlicePos, "10 2 1"},   {stInstanceTime, "10 2 1"},
        {stRevInstanceTime, "1 2 10"}};
    for (const auto& [order, expected] : cases) EXPECT_EQ(sequencesOf(archive, order), expected) << order;
}

TEST(Splitting, SlicesWithoutALocationStandWhereTheyLieInThePatient) {
    for (const char* const location : {"", "50"}) {  // Slice Location of the first image, on its own scale
        TestArchive archive;
        const char* const places[] = {"-12.5", "100", "3"};
        for (int i = 0; i < 3; ++i) {
            TStudyInfo object = TestArchive::object(1, 1, i + 1);
            // In the second pass image 1 alone has a location. Comparing its 50 with the positions
            // 3 and 100 of the others would give 3 1 2, so one location among slices without any
            // must not count.
            imageOf(object).SliceLocation = i == 0 ? location : "";
            // Rows along x and columns along y make z the axis across the slices. The third value
            // of the position then decides: -12.5, 3, 100 are images 1, 3, 2.
            imageOf(object).ImOrPat = "1\\0\\0\\0\\1\\0";
            imageOf(object).ImPosPat = QString("0\\0\\") + places[i];
            archive.enter(object);
        }
        EXPECT_EQ(sequencesOf(archive, stSlicePos), "1 3 2") << location;
        EXPECT_EQ(sequencesOf(archive, stRevSlicePos), "2 3 1") << location;
    }
}

TEST(Splitting, DividesFilesWhereStackOrTimeChange) {
    struct Case {
        const char* what;
        std::vector<FramePlace> frames;
        const char* expected;
    };
    // A cut needs parts worth playing: a new time for each frame leaves the file whole. In
    // "backwards twice" the step from position 2 to 1 does not cut, but the return to position 2
    // in frame 3 does.
    const Case cases[] = {
        {"two stacks", {{"1", 1, 1}, {"1", 2, 1}, {"2", 1, 1}, {"2", 2, 1}}, "1 2 | 3 4"},
        {"two time points", {{"1", 1, 1}, {"1", 2, 1}, {"1", 1, 2}, {"1", 2, 2}}, "1 2 | 3 4"},
        {"backwards twice", {{"1", 2, 1}, {"1", 1, 1}, {"1", 2, 1}, {"1", 1, 1}}, "1 2 | 3 4"},
        {"each frame its own time", {{"1", 1, 1}, {"1", 1, 2}, {"1", 1, 3}}, "1 2 3"},
        {"a frame without values", {{"1", 1, 1}, {"2", 1, 1}, {"", 0, 0}}, "1 2 3"},
        {"one frame", {{"1", 1, 1}}, "1"}};
    for (const Case& one : cases) {
        TestArchive archive;
        enterEnhanced(archive, 1, one.frames);
        EXPECT_EQ(sequencesOf(archive), one.expected) << one.what;
    }
}

TEST(Splitting, KeepsSingleImagesBesideFiles) {
    TestArchive archive;
    enterEnhanced(archive, 1, {{"1", 1, 1}, {"1", 2, 1}, {"2", 1, 1}, {"2", 2, 1}});
    archive.enter(TestArchive::object(1, 1, 2));
    // The last "1" is not image 1 but frame 1 of object 2: beside a file with frames, a single
    // image is listed with a frame number too. The count of 5 is four frames and this image.
    EXPECT_EQ(sequencesOf(archive), "1 2 | 3 4 | 1");
    EXPECT_EQ(archive.connection.GetSeriesMultiFrameCount(TestArchive::seriesUid(1, 1)), 5);

    archive.database.SetStudyInstanceUID(TestArchive::studyUid(1));
    ASSERT_TRUE(archive.database.SetSeriesInstanceUID(TestArchive::seriesUid(1, 1), true));
    // Five names, one to a frame, come from two objects. No MultiSequenceIndex is set here, so the
    // list covers the whole series.
    EXPECT_EQ(archive.database.getFileNamesInSeries().size(), 5);
    EXPECT_EQ(archive.database.SOPInstUIDsInSeriesList().size(), 2);
}

TEST(Splitting, OneSliceTakenAgainAndAgainIsAFilm) {
    TestArchive archive;
    // Time 3 occurs twice, so the frames do not all differ in time; what keeps them together is
    // that they share one position.
    enterEnhanced(archive, 1, {{"1", 1, 1}, {"1", 1, 2}, {"1", 1, 3}, {"1", 1, 3}, {"1", 1, 4}});
    EXPECT_EQ(sequencesOf(archive), "1 2 3 4 5");
}

TEST(Splitting, AWindowLearnsOfItFromAWorker) {
    TestArchive archive;
    enterEnhanced(archive, 1, {{"1", 1, 1}, {"1", 2, 1}, {"2", 1, 1}, {"2", 2, 1}});
    TStudyInfo study;
    study.StudyInstanceUID = TestArchive::studyUid(1);
    const auto source = FromDatabase(study);
    // Asks the source anew at each use, so the same lambda shows the count before and after the
    // worker.
    const auto sequences = [&] { return source->Series().at(0).sequences; };
    EXPECT_EQ(sequences(), 1) << "no file is opened to answer";
    const quint64 before = source->Revision();
    bool isDone = false;
    // The callback does not run inside Prepare; the loop below handles events until it has come.
    // It writes to a local variable by reference, so the test must not end before that.
    source->Prepare([&] { isDone = true; });
    EXPECT_FALSE(isDone);
    while (!isDone) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_GT(source->Revision(), before);
    EXPECT_EQ(sequences(), 2);
    EXPECT_TRUE(FromDatabase(study)->Series().at(0).sequences == 2) << "the next window knows it at once";
    // Changes in series 2 of the same study must not throw away what the worker found for series
    // 1.
    archive.enter(TestArchive::object(1, 2, 1));
    EXPECT_EQ(sequences(), 2);
    ASSERT_TRUE(ReplaceRows({TestArchive::sopUid(1, 2, 1)}, {}));
    EXPECT_EQ(sequences(), 2) << "an object beside was replaced";
}

TEST(Splitting, IndexFollowsItsSeries) {
    TestArchive archive;
    enterEnhanced(archive, 1, {{"1", 1, 1}, {"1", 2, 1}, {"2", 1, 1}, {"2", 2, 1}});
    enterEnhanced(archive, 2, {{"1", 1, 1}, {"1", 2, 1}});
    archive.connection.LoadSeriesFromDB(TestArchive::studyUid(1));
    TMultiSequenceIndex index;
    // Without a series the count is 1, not 0.
    EXPECT_EQ(index.Count(), 1);
    index.SetSerInstUID(TestArchive::seriesUid(1, 1));
    EXPECT_EQ(index.Count(), 3);
    // Valid numbers are 0 to 2, so 3 is ignored, and stepping down from 0 stays at 0.
    index.SetSequenceID(3);
    index.DecreaseCurrentSequenceID();
    EXPECT_EQ(index.CurrentSequenceID(), 0) << "both lead nowhere";
    index.IncreaseCurrentSequenceID();
    // Sub-sequence 1 is frames 3 and 4 of the first file, so two frames lie before it.
    EXPECT_EQ(index.GetMultiframeOffset(), 2);
    EXPECT_EQ(index.CurrentFileCount(), 2);
    index.SetSequenceID(2);
    EXPECT_EQ(index.GetMultiframeOffset(), 0) << "of its own file";

    // With an index set, the adapter lists just the current sub-sequence, here the two frames of
    // object 2.
    archive.database.MultiSequenceIndex = &index;
    ASSERT_TRUE(archive.database.SetSeriesInstanceUID(TestArchive::seriesUid(1, 1)));
    EXPECT_EQ(archive.database.getFileNamesInSeries(),
              QStringList(
                  {TestArchive::sopUid(1, 1, 2) + ".dcm#FRM1", TestArchive::sopUid(1, 1, 2) + ".dcm#FRM2"}));

    ASSERT_TRUE(archive.database.DeleteImage(TestArchive::studyUid(1), TestArchive::seriesUid(1, 1),
                                             TestArchive::sopUid(1, 1, 2)));
    // Two sub-sequences are left, so the current number 2 is past the end and drops to 1.
    index.Refresh();
    EXPECT_EQ(index.CurrentSequenceID(), 1) << "the last one that is left";
    // No Refresh follows: the index has to notice by itself that its series is gone, and answers
    // as it did before one was set.
    archive.database.DeleteStudy(TestArchive::studyUid(1));
    EXPECT_EQ(index.Count(), 1);
    EXPECT_EQ(index.SerInstUID(), "");
}
