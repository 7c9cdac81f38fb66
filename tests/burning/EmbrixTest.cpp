/*
 * Drives the C interface from end to end with recorders that are folders on disk, and compares the
 * burnt images with the source folder. The fixture holds one master and one error slot for each
 * test; Burn and Found wrap the usual chains of construct, use and destruct, and Error reads and
 * empties the slot. Callbacks hand their results over through shared objects: steps and onStep for
 * the progress of a burn, told for the ends of jobs and for notices. A test must fetch each
 * failure it expects, as TearDown fails when one is left.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <atomic>
#include <condition_variable>
#include <mutex>

#include "SourceFolder.h"
#include "burning/embrix_api.h"
#include "platform/disc/DeviceChanges.h"
#include "support/FileRecorders.h"

namespace {

/// Collects the texts that callbacks get. They are C functions, so this needs a global object.
struct Told {
    // Guards texts, since callbacks may add to them from another thread while the test waits.
    std::mutex lock;
    std::condition_variable changed;
    QStringList texts;

    void add(const QString& text) {
        const std::lock_guard guard(lock);
        texts.append(text);
        changed.notify_all();
    }
    // Waits until `count` texts are there, then takes all of them, which can be more. After 60
    // seconds it returns what has come, so a missing callback fails the comparison instead of
    // hanging the test.
    QStringList waitForSome(int count = 1) {
        std::unique_lock guard(lock);
        changed.wait_for(guard, std::chrono::seconds(60), [&] { return texts.size() >= count; });
        return std::exchange(texts, {});
    }
};
Told told;
// These two have no lock: a test sets onStep before the burn and reads steps after burn() has
// returned.
std::vector<std::pair<int, int>> steps;              // percent and stage
std::function<bool(int percent, int stage)> onStep;  // returns false to stop the burn

class EmbrixTest : public testing::Test {
protected:
    // The globals outlive a test, so what the last one left in them is cleared first.
    void SetUp() override {
        steps.clear();
        onStep = nullptr;
        embrix::setLogCallback([](std::uint32_t level, const char* text) {
            // Keeps levels 0 to 2 and puts the level before the text, as in "2 5 is not a valid
            // burn verification mode."
            if (level < 3) logged.add(QString("%1 %2").arg(level).arg(text));
        });
        master = embrix::master_construct(&error);
    }
    void TearDown() override {
        embrix::master_destruct(master);
        embrix::setLogCallback(nullptr);
        // Catches failures that a test caused but did not look at.
        EXPECT_EQ(Error(), "");
    }

    /// Returns and clears the text of the last failure. Empty when there was none.
    QString Error() {
        if (!error) return {};
        char* const text = embrix::errorMessage(error);
        const QString message = QString::fromUtf8(text);
        embrix::freeString(text);
        // The slot is nulled as the error is destroyed, so it cannot be destroyed twice and the
        // next call starts with an empty one.
        embrix::error_destruct(std::exchange(error, nullptr));
        return message;
    }

    // Burns and waits for the end. All steps share the error slot, so after false the caller gets
    // the reason from Error().
    bool Burn(const SourceFolder& source, int verification = 1, int recorder = 0) {
        auto* device = embrix::recorder_construct_fromDriveLetter(
            master, qUtf8Printable(recorders.device(recorder)), &error);
        auto* writer = embrix::writer_construct(device, &error);
        // The UTF-16 text is a temporary that ends with this line, so the burn data must not hold
        // on to the pointer.
        auto* data = embrix::burnData_construct(7, source.path().toStdU16String().c_str(), u"DCM_1");
        auto* options = embrix::burnOptions_construct(1);
        embrix::setBurnVerification(options, std::uint32_t(verification));
        const bool isBurnt = embrix::burn(
            writer, data, options,
            [](std::uint64_t context, std::int32_t percent, std::int32_t stage) -> embrix::EmbrixBool {
                // The 7 given to burnData_construct has to come back unchanged in each step.
                EXPECT_EQ(context, 7u);
                steps.emplace_back(percent, stage);
                // Without onStep the burn is never stopped.
                return !onStep || onStep(percent, stage);
            },
            &error);
        embrix::burnOption_destruct(options);
        embrix::burnData_destruct(data);
        embrix::writer_destruct(writer);
        embrix::recorder_destruct(device);
        return isBurnt;
    }

    /// The device of the recorder that `text` names, or the error.
    QString Found(const char* text) {
        auto* recorder = embrix::recorder_construct_fromDriveLetter(master, text, &error);
        if (!recorder) return Error();
        char* const letter = embrix::getDriveLetter(recorder, &error);
        const QString device = letter;
        embrix::freeString(letter);
        embrix::recorder_destruct(recorder);
        return device;
    }

    // Static because the log callback is a lambda without captures and cannot reach a member of
    // the fixture object.
    static Told logged;
    // Twelve, so that there are numbers with two digits: the name of recorder 1 is then the
    // beginning of the name of recorder 10.
    FileRecorders recorders{12};
    embrix::EmbrixMaster* master = nullptr;
    embrix::EmbrixError* error = nullptr;
};

Told EmbrixTest::logged;

// Jobs end with this or noteFailure. The text in `told` shows which of them was called.
void noteFinished() {
    told.add("finished");
}

void noteFailure(const char* message) {
    told.add(message);
}

}  // namespace

TEST_F(EmbrixTest, aProgramInCListsAndBurns) {
    recorders.insert(FileRecorders::DvdPlusR, 0, 4482);
    recorders.insert(FileRecorders::CdRom, 1);
    recorders.insert(FileRecorders::CdRw, 2);
    auto* third = embrix::recorder_construct_fromIndex(master, 2, &error);
    // Recorder 2 keeps its place in the list but has no disc, which covers the "no medium" line.
    EXPECT_TRUE(embrix::ejectMedium(third, &error));
    embrix::recorder_destruct(third);
    const SourceFolder source;
    source.add("DICOM/I0000001", "image");

    const auto run = [](const QStringList& arguments) {
        QProcess burner;
        // The burner is a process of its own, so it sees the recorders and discs just as they are
        // on disk.
        burner.start(QCoreApplication::applicationDirPath() + "/burner", arguments);
        EXPECT_TRUE(burner.waitForFinished(-1));
        EXPECT_EQ(burner.exitCode(), 0) << burner.readAllStandardError().constData();
        return QString(burner.readAllStandardOutput());
    };
    // Free space is counted in sectors of 2048 bytes, 512 to a MiB: 4482 * 512 = 2294784. A disc
    // inserted without a size has 100 MiB, so 100 * 512 = 51200.
    EXPECT_EQ(run({"list"}), recorders.device(0) + " R:\\ DVD+R blank 2294784\n" + recorders.device(1) +
                                 " S:\\ CD-ROM blank 51200\n" + recorders.device(2) + " T:\\ no medium\n");
    run({"burn", "R", source.path(), "2"});
    // The program adds two file systems to its options, so the ISO side is read here. Burn() adds
    // none, and its tests read UDF.
    source.expectOn(recorders.image(), "iso");
    EXPECT_TRUE(run({"list"}).contains("DVD+R written 0\n"));
}

TEST_F(EmbrixTest, burnsAFolderOnceAndTellsHowFarItIs) {
    recorders.insert(FileRecorders::DvdPlusR);
    const SourceFolder source;
    source.add("DICOMDIR", "directory");
    source.add("DICOM/I0000001", QByteArray(3'000'000, 'x'));
    EXPECT_TRUE(Burn(source, 2)) << qPrintable(Error());
    source.expectOn(recorders.image(), "udf");
    EXPECT_EQ(steps.front(), std::pair(0, 1));
    EXPECT_EQ(steps.back(), std::pair(100, 7));
    // Compares percentages alone, and equal neighbours are fine. Stage numbers do not rise
    // steadily: 7 comes last, although 8 is reached before it.
    EXPECT_TRUE(std::is_sorted(steps.begin(), steps.end(),
                               [](const auto& a, const auto& b) { return a.first < b.first; }));

    EXPECT_FALSE(Burn(source));
    EXPECT_EQ(Error(), "The disc is not blank. (Code: 0xc0aa1002)");
    // The refused second burn must leave the first one's data as they were.
    source.expectOn(recorders.image(), "udf");
}

TEST_F(EmbrixTest, aCallbackStopsTheBurnAtAnyStage) {
    const SourceFolder source;
    source.addZeros("large", 300'000'000);
    for (int stage : {1, 5}) {
        // A new blank disc for each round, with 1000 MiB so that the 300 MB fit and nothing but
        // the callback can end the burn early.
        recorders.insert(FileRecorders::BdR, 0, 1000);
        steps.clear();
        onStep = [stage](int, int reached) { return reached != stage; };
        // A burn stopped by its callback counts as success and leaves no error.
        EXPECT_TRUE(Burn(source)) << qPrintable(Error());
        // The step that was answered with false must be the last one told.
        EXPECT_EQ(steps.back().second, stage);
        // A complete image would hold at least the 300,000,000 bytes of the file, so a smaller one
        // shows that writing broke off.
        EXPECT_LT(QFileInfo(recorders.image()).size(), 300'000'000) << stage;
    }
}

TEST_F(EmbrixTest, theCheckFindsADamagedDisc) {
    const SourceFolder source;
    source.add("file", QByteArray(10'000'000, 'x'));
    for (int verification : {0, 1, 2}) {
        recorders.insert(FileRecorders::DvdPlusR);
        onStep = [this](int, int stage) {
            // At stage 8 the data are written but not yet compared. One byte in the middle of the
            // file's ten million is changed from x to y.
            if (stage != 8) return true;
            QFile image(recorders.image());
            EXPECT_TRUE(image.open(QIODevice::ReadWrite) && image.seek(5'000'000) &&
                        image.write("y", 1) == 1);
            return true;
        };
        // With 0 nothing is compared and the burn succeeds despite the damage; 1 and 2 must both
        // notice the single byte.
        EXPECT_EQ(Burn(source, verification), verification == 0);
        EXPECT_EQ(Error(), verification ? "The disc does not hold what was written. (Code: 0xc0aa1007)" : "");
    }
}

TEST_F(EmbrixTest, refusesWhatCannotBecomeADisc) {
    const SourceFolder source;
    source.addZeros("large", 20'000'000);
    // 10 MiB are 10,485,760 bytes, about half of what the file needs.
    recorders.insert(FileRecorders::DvdPlusR, 0, 10);
    EXPECT_FALSE(Burn(source));
    EXPECT_EQ(Error(), "The data do not fit on the disc. (Code: 0xc0aa1008)");
    // This disc has the usual 100 MiB, so the data would fit and the kind of disc is the sole
    // reason to refuse.
    recorders.insert(FileRecorders::CdRom);
    EXPECT_FALSE(Burn(source));
    EXPECT_EQ(Error(), "The recorder cannot write or erase this kind of disc. (Code: 0xc0aa1003)");
    // The refusal has to come before an image is created.
    EXPECT_FALSE(QFile::exists(recorders.image()));
}

TEST_F(EmbrixTest, onlyRewritableDiscsAreErased) {
    const SourceFolder source;
    source.add("file", QByteArray(5'000'000, 'x'));
    for (int profile : {FileRecorders::CdRw, FileRecorders::DvdPlusRw, FileRecorders::DvdPlusR}) {
        recorders.insert(profile);
        ASSERT_TRUE(Burn(source)) << qPrintable(Error());
        auto* recorder = embrix::recorder_construct_fromIndex(master, 0, &error);
        auto* eraser = embrix::eraser_construct(recorder, &error);
        auto* medium = embrix::medium_construct(recorder, &error);
        EXPECT_FALSE(embrix::mediumIsBlank(medium, &error));
        // A written disc has no room left, so its size is 0 here and the full 100 MiB again after
        // erasing.
        EXPECT_EQ(embrix::mediaSize(medium, &error), 0);
        const bool isErased = embrix::erase(
            eraser, 9,
            [](std::uint64_t context, std::int32_t elapsed, std::int32_t expected) {
                EXPECT_EQ(context, 9u);
                EXPECT_LE(elapsed, expected);
                told.add("progress");
            },
            &error);
        if (profile == FileRecorders::DvdPlusR) {
            EXPECT_FALSE(isErased);
            EXPECT_EQ(Error(),
                      "Unable to erase medium: The recorder cannot write or erase this kind of disc. "
                      "(Code: 0xc0aa1003)");
        } else {
            EXPECT_TRUE(isErased) << qPrintable(Error());
            EXPECT_FALSE(told.waitForSome().isEmpty());
            // The same medium handle as before the erase: it must ask the disc again and not
            // repeat its earlier answer.
            EXPECT_TRUE(embrix::mediumIsBlank(medium, &error));
            EXPECT_EQ(embrix::mediaSize(medium, &error), 100 << 20);
            // Blank has to mean usable, so the erased disc is burnt a second time.
            EXPECT_TRUE(Burn(source)) << qPrintable(Error());
            source.expectOn(recorders.image(), "udf");
        }
        embrix::medium_destruct(medium);
        embrix::eraser_destruct(eraser);
        embrix::recorder_destruct(recorder);
    }
}

TEST_F(EmbrixTest, findsRecordersByTheirWholeNameOrTheBeginningOfTheirLetter) {
    // Recorders exist once they have been given a disc, and letters go to the existing ones in
    // order: recorder 1 gets R and recorder 11 gets T.
    for (int recorder : {1, 10, 11}) recorders.insert(FileRecorders::CdRw, recorder);
    const QString first = recorders.device(1);
    for (const char* text : {"R", "R:", "R:\\", ""}) EXPECT_EQ(Found(text), first) << text;
    EXPECT_EQ(Found("T"), recorders.device(11));
    EXPECT_EQ(Found(qUtf8Printable(recorders.device(10))), recorders.device(10));
    // Letters are compared with regard to case.
    EXPECT_EQ(Found("r:"), "No Recorder with drive letter 'r:'");
    // Removing the folder removes the recorder. Its full name is still the beginning of recorder
    // 10's, so matching names by their beginning would find the wrong one.
    QDir(first).removeRecursively();
    EXPECT_EQ(Found(qUtf8Printable(first)), "No Recorder with drive letter '" + first + "'")
        << "not recorder10";
}

// Each wait takes all texts there are, so a second callback from one job would turn up in this or
// the next comparison.
TEST_F(EmbrixTest, aJobEndsWithExactlyOneCallback) {
    recorders.insert(FileRecorders::CdRom);
    const SourceFolder source;
    auto* data = embrix::burnData_construct(0, source.path().toStdU16String().c_str(), u"DCM_1");
    auto* options = embrix::burnOptions_construct(1);
    embrix::closeTrayAsync("R", noteFinished, noteFailure);
    EXPECT_EQ(told.waitForSome(), QStringList("finished"));
    embrix::ejectMediumAsync("X", noteFinished, noteFailure);
    EXPECT_EQ(told.waitForSome(), QStringList("No Recorder with drive letter 'X'"));
    embrix::burnAsync("R", data, options, nullptr, noteFinished, noteFailure);
    EXPECT_EQ(told.waitForSome(),
              QStringList("The recorder cannot write or erase this kind of disc. (Code: 0xc0aa1003)"));
    // A null handle is reported through the failure callback like any other error.
    embrix::burnAsync("R", nullptr, options, nullptr, noteFinished, noteFailure);
    EXPECT_EQ(told.waitForSome(), QStringList("The handle is null."));
    recorders.insert(FileRecorders::CdRw);
    embrix::burnAsync("R", data, options, nullptr, noteFinished, noteFailure);
    // Destroyed while the job may still be running, so the job must not depend on the caller's
    // handles.
    embrix::burnData_destruct(data);
    embrix::burnOption_destruct(options);
    EXPECT_EQ(told.waitForSome(), QStringList("finished"));
    EXPECT_TRUE(QFile::exists(recorders.image()));
}

TEST_F(EmbrixTest, severalRecordersBurnAtOnce) {
    const SourceFolder source;
    source.add("file", QByteArray(20'000'000, 'x'));
    auto* data = embrix::burnData_construct(0, source.path().toStdU16String().c_str(), u"DCM_1");
    auto* options = embrix::burnOptions_construct(1);
    for (int recorder = 0; recorder < 3; ++recorder) {
        recorders.insert(FileRecorders::DvdPlusR, recorder);
        // Returns without waiting for the burn, so the three jobs overlap. The device text ends
        // with this statement and must not be needed later.
        embrix::burnAsync(qUtf8Printable(recorders.device(recorder)), data, options, nullptr, noteFinished,
                          noteFailure);
    }
    embrix::burnData_destruct(data);
    embrix::burnOption_destruct(options);
    // The jobs may end in any order; equal texts make that irrelevant, and the images below show
    // that each disc got its data.
    EXPECT_EQ(told.waitForSome(3), QStringList({"finished", "finished", "finished"}));
    for (int recorder = 0; recorder < 3; ++recorder) source.expectOn(recorders.image(recorder), "udf");
}

TEST_F(EmbrixTest, optionsTakeKnownValuesOnly) {
    auto* options = embrix::burnOptions_construct(1);
    EXPECT_FALSE(embrix::addFileSystem(options, 3));
    EXPECT_TRUE(embrix::addFileSystem(options, 2));
    // `logged` is shared by all tests of the fixture, so older messages have to go first.
    logged.texts.clear();
    // A value that is not known is answered with a log message and not through an error.
    embrix::setBurnVerification(options, 5);
    EXPECT_EQ(logged.waitForSome(), QStringList("2 5 is not a valid burn verification mode."));
    embrix::burnOption_destruct(options);
}

TEST_F(EmbrixTest, failuresAnswerTheirValueAndLeaveTheRestAlone) {
    EXPECT_EQ(embrix::getRecorderCount(nullptr, &error), -1);
    EXPECT_EQ(embrix::errorCode(error), -1);
    // Empties the slot before the next failure.
    Error();
    EXPECT_EQ(embrix::recorder_construct_fromIndex(master, 99, &error), nullptr);
    EXPECT_TRUE(Error().startsWith("Unable to get recorder at index 99: "));
    // An id that nobody has is no failure: the answer is null and the error stays null.
    EXPECT_EQ(embrix::recorder_construct_fromUniqueID(master, u"none", &error), nullptr);
    EXPECT_EQ(error, nullptr);

    recorders.insert(FileRecorders::CdRw);
    auto* recorder = embrix::recorder_construct_fromIndex(master, 0, &error);
    EXPECT_TRUE(embrix::ejectMedium(recorder, &error));
    EXPECT_FALSE(embrix::hasMedium(recorder, &error));
    // The handle can be made without a disc; the failure comes when the type is asked for, along
    // with 19, the value for unknown.
    auto* medium = embrix::medium_construct(recorder, &error);
    EXPECT_EQ(embrix::mediaType(medium, &error), 19);
    EXPECT_EQ(Error(),
              "Unable to get current media type: There is no disc in the recorder. (Code: 0xc0aa1001)");
    // Callers who do not want the error may pass null and go by the -1.
    EXPECT_EQ(embrix::mediaSize(medium, nullptr), -1);
    embrix::medium_destruct(medium);
    embrix::recorder_destruct(recorder);
}

TEST_F(EmbrixTest, tellsDiscsAndRecordersThatComeAndGo) {
    recorders.insert(FileRecorders::CdRw);
    auto* recorder = embrix::recorder_construct_fromIndex(master, 0, &error);
    embrix::setMediumAddedCallback(master, [](const char* drive) { told.add(QString("disc in ") + drive); });
    embrix::setMediumRemovedCallback(master,
                                     [](const char* drive) { told.add(QString("no disc in ") + drive); });
    embrix::setDeviceAddedCallback(master, [](const char16_t* id) { told.add(QString::fromUtf16(id)); });
    // Passes the notices on to the library, as a program does with the device messages of its
    // window. The record is const, so a copy is handed over.
    const int listener =
        disc::DeviceChanges::adviseDiscs([this](auto message, auto event, const auto* record) {
            auto copy = *record;
            embrix::checkForMediaChange(master, message, event, &copy);
        });
    EXPECT_TRUE(embrix::ejectMedium(recorder, &error));
    EXPECT_EQ(told.waitForSome(), QStringList("no disc in R"));
    EXPECT_TRUE(embrix::closeTray(recorder, &error));
    EXPECT_EQ(told.waitForSome(), QStringList("disc in R"));
    // The listener uses the fixture's master, so it must be gone before TearDown destroys that.
    disc::DeviceChanges::unadvise(listener);
    embrix::recorder_destruct(recorder);

    // A new folder is a new recorder, which the added callback reports by its id.
    QDir().mkpath(recorders.device(1));
    const QStringList ids = told.waitForSome();
    ASSERT_EQ(ids.size(), 1);
    // The id is found in upper case too, so case does not matter here.
    recorder = embrix::recorder_construct_fromUniqueID(master, ids.first().toUpper().toStdU16String().c_str(),
                                                       &error);
    EXPECT_NE(recorder, nullptr) << qPrintable(ids.first());
    embrix::recorder_destruct(recorder);
}

TEST_F(EmbrixTest, onlyNoticesAboutDiscsCount) {
    embrix::setMediumAddedCallback(master, [](const char* drive) { told.add(drive); });
    const auto notice = [&](std::uint32_t message, std::uint64_t event, disc::DeviceChanges::Volume record) {
        embrix::checkForMediaChange(master, message, event, &record);
    };
    using Changes = disc::DeviceChanges;
    // This and the next four calls each spoil one thing: the flags, the type, the event, the
    // message or the record. None of them may reach the callback.
    notice(Changes::deviceMessage, Changes::discArrived, {.unitMask = 0x10, .flags = 0});  // a memory stick
    notice(Changes::deviceMessage, Changes::discArrived, {.type = 3, .unitMask = 0x10});
    notice(Changes::deviceMessage, 0x7, {.unitMask = 0x10});
    notice(0x218, Changes::discArrived, {.unitMask = 0x10});
    embrix::checkForMediaChange(master, Changes::deviceMessage, Changes::discArrived, nullptr);
    // Bit 0 is drive A, so 0x30 has bits 4 and 5 set, for E and F. The lowest one is told, and a
    // single E also shows that the calls above added nothing.
    notice(Changes::deviceMessage, Changes::discArrived, {.unitMask = 0x30});
    EXPECT_EQ(told.waitForSome(), QStringList("E"));
}
