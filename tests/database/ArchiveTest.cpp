// Tests the study database as the other parts of the suite use it.
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLocale>
#include <QTest>
#include <QThread>
#include <atomic>
#include <thread>

#include "TestArchive.h"
#include "core/Config.h"
#include "core/Error.h"
#include "database/Archive.h"
#include "database/ModifiedCopy.h"
#include "database/NewObjects.h"
#include "database/PartialStudies.h"
#include "database/StudyElements.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "platform/Folders.h"
#include "platform/SharedNames.h"
#include "platform/StorageFolders.h"
#include "support/Phantom.h"

namespace {

// Gives each test a database and an image box of its own. The archive is one object for the whole
// process, so the constructor redirects the settings and opens it again; Open returns an empty
// text on success.
class ArchiveDoor : public testing::Test {
protected:
    ArchiveDoor() {
        TNyInfo* info = TConfig::GetInstance()->GetInfo();
        info->InitializeObject();
        info->GetServerSettings()->DatabaseDir = files.installation.path("db");
        info->GetServerSettings()->ImageBoxDir = files.boxFolder;
        EXPECT_EQ(archive.Open(), "");
    }

    // Only says where the file of an object belongs and does not create it. Some tests use this to
    // offer a file that is missing.
    PlacedFile placed(const TStudyInfo& object) const {
        const QString path = files.pathOf(object);
        return {.study = object, .path = path, .source = path};
    }
    // An image that now belongs to another study. Its file is copied to the new place.
    PlacedFile moved(int study, int series, int image, int toStudy) {
        TStudyInfo object = TestArchive::object(toStudy, series, image);
        // Study and series are those of the target, but the image keeps its own UID, by which the
        // archive recognizes it.
        imageOf(object).SopInstUID = TestArchive::sopUid(study, series, image);
        const PlacedFile file = placed(object);
        // QFile::copy makes no folders.
        QDir().mkpath(QFileInfo(file.path).path());
        EXPECT_TRUE(QFile::copy(files.pathOf(TestArchive::object(study, series, image)), file.path));
        return file;
    }
    // Asks the archive and not the disk, so it shows what the database holds.
    int imagesOf(int study) const {
        int count = 0;
        for (const TSeriesInfo& series : archive.SeriesOf(TestArchive::studyUid(study)))
            count += int(archive.ImagesOf(TestArchive::studyUid(study), series.SerInstUID).size());
        return count;
    }

    // The order of these members matters: the installation has to exist before the folder for
    // locks is made in it, and both before the archive is fetched.
    TestArchive files;
    const bool hasFolderForLocks = QDir().mkpath(Folders::run());
    Archive& archive = Archive::Instance();
};

const QString one = TestArchive::studyUid(1), two = TestArchive::studyUid(2);

}  // namespace

TEST_F(ArchiveDoor, StaysClosedWhileTheImageBoxIsMissing) {
    const QString box = files.boxFolder, disconnected = files.installation.path("disconnected");
    QDir().mkpath(Folders::server());
    ASSERT_TRUE(StorageFolders::mark(box));
    EXPECT_EQ(archive.Open(), "");
    // An empty folder takes the place of the marked box, as an empty mount point does when a disk
    // is not connected.
    ASSERT_TRUE(QDir().rename(box, disconnected) && QDir().mkdir(box));
    EXPECT_TRUE(archive.Open().contains(QDir::cleanPath(box)));
    EXPECT_FALSE(archive.IsOpen());
    EXPECT_FALSE(PlaceFile(disconnected + "/any.dcm", {box}));
    // Hidden entries count as well: nothing at all may be written into the wrong folder.
    EXPECT_TRUE(QDir(box).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));
    ASSERT_TRUE(QDir().rmdir(box) && QDir().rename(disconnected, box));
    EXPECT_EQ(archive.Open(), "");
}

TEST_F(ArchiveDoor, MakesNoFolderWhereTheProgramWasStarted) {
    // On a system without drive letters this is a relative name, and making it would put a folder
    // into the current directory.
    const QString windows = "D:\\Images/";
    // A reference into the live settings, so the assignment takes effect at the next Open.
    QString& folder = TConfig::GetInstance()->GetInfo()->GetServerSettings()->DatabaseDir;
    folder = windows;
    EXPECT_TRUE(archive.Open().startsWith("D:\\Images\n"));
    EXPECT_FALSE(archive.IsOpen());
    EXPECT_FALSE(QFileInfo::exists(windows));
}

TEST_F(ArchiveDoor, ListsMarksAndDeletes) {
    for (int image : {1, 2}) files.enter(TestArchive::object(1, 4, image));
    files.enter(TestArchive::object(1, 9, 1));
    files.enter(TestArchive::object(2, 1, 1));
    // The row shows the name with a comma; the table itself keeps the "^" form.
    EXPECT_EQ(archive.Row(one)->PatientName, "Doe, John");
    EXPECT_EQ(archive.SeriesOf(one).size(), 2);
    EXPECT_EQ(imagesOf(1), 3);
    // One more than the highest number in use, 9, and not the first gap. A study that is not there
    // starts with 1.
    EXPECT_EQ(archive.NextSeriesNumber(one), 10);
    EXPECT_EQ(archive.NextSeriesNumber("1.2.3.99"), 1);
    TStudyInfo filter;
    filter.PatientID = "P2";
    ASSERT_EQ(archive.Find(filter).size(), 1);
    EXPECT_EQ(archive.Find(TStudyKeys{.PatientIDs = {"P1", "P2"}}).size(), 2);

    EXPECT_TRUE(archive.SetRead(one, true));
    EXPECT_TRUE(archive.SetLocked(one, true));
    EXPECT_TRUE(archive.Row(one)->Read && archive.Row(one)->Locked);
    // False because there is no such study to mark.
    EXPECT_FALSE(archive.SetRead("1.2.3.99", true));

    EXPECT_TRUE(archive.Delete(one, TestArchive::seriesUid(1, 4), TestArchive::sopUid(1, 4, 2)));
    EXPECT_EQ(imagesOf(1), 2);
    EXPECT_FALSE(archive.Delete(one, {}, TestArchive::sopUid(1, 4, 1)))
        << "an image without its series is none";
    EXPECT_EQ(imagesOf(1), 2);
    EXPECT_TRUE(archive.Delete(one, TestArchive::seriesUid(1, 9)));
    EXPECT_TRUE(archive.Delete(one));
    EXPECT_FALSE(archive.Row(one));
    EXPECT_TRUE(archive.Row(two));

    // With "direct" there is no database. Open reports no problem, yet the archive stays closed,
    // and every request finds or changes nothing.
    TConfig::GetInstance()->GetInfo()->GetServerSettings()->DatabaseDir = "direct";
    EXPECT_EQ(archive.Open(), "");
    EXPECT_FALSE(archive.IsOpen() || archive.Row(two) || archive.Delete(two) || archive.SetRead(two, true));
    EXPECT_EQ(archive.Enter({placed(TestArchive::object(3, 1, 1))}).size(), 1) << "what was not stored";
}

TEST_F(ArchiveDoor, DividesAndJoinsStudiesInOneStep) {
    for (int image : {1, 2, 3}) files.enter(TestArchive::object(1, 1, image));
    files.enter(TestArchive::object(2, 1, 1));
    archive.SetRead(one, true);

    // The second image is moved to a study of its own.
    const QString moving = TestArchive::sopUid(1, 1, 2);
    // The first list names the images to take out, the second the files to enter instead. Both
    // happen together or not at all.
    ASSERT_TRUE(archive.Replace({moving}, {moved(1, 1, 2, 5)}));
    EXPECT_EQ(imagesOf(1), 2);
    EXPECT_EQ(imagesOf(5), 1);
    EXPECT_TRUE(archive.Row(one)->Read);
    EXPECT_TRUE(archive.Row(TestArchive::studyUid(5))->Read) << "read as the study it comes from";

    // The other images go into an unread study, which stays unread. The old study is empty and disappears.
    const QStringList rest{TestArchive::sopUid(1, 1, 1), TestArchive::sopUid(1, 1, 3)};
    ASSERT_TRUE(archive.Replace(rest, {moved(1, 1, 1, 2), moved(1, 1, 3, 2)}));
    // The one image it had and the two that came.
    EXPECT_EQ(imagesOf(2), 3);
    EXPECT_FALSE(archive.Row(two)->Read);
    EXPECT_FALSE(archive.Row(one));

    // When a new file is missing, nothing changes.
    const PlacedFile missing = placed(TestArchive::object(7, 1, 1));
    EXPECT_FALSE(archive.Replace({TestArchive::sopUid(2, 1, 1)}, {missing}));
    EXPECT_EQ(imagesOf(2), 3);
    EXPECT_FALSE(archive.Row(TestArchive::studyUid(7)));
}

TEST_F(ArchiveDoor, ACorrectedStudyShowsItsNewTextsAndKeepsItsMarks) {
    files.enter(TestArchive::object(1, 1, 1));
    archive.SetLocked(one, true);
    TStudyInfo corrected = TestArchive::object(1, 1, 1);
    corrected.PatientName = "Roe^Jane";
    QStringList told;
    QObject::connect(&archive.Notices(), &StudyNotices::changed,
                     [&](const QString& study) { told << study; });
    // The second round changes the description alone, with the patient already renamed. Each round
    // must replace the texts and keep the lock.
    for (const char* description : {"Knee", "Left knee"}) {
        corrected.StudyDescription = description;
        ASSERT_TRUE(archive.Replace({TestArchive::sopUid(1, 1, 1)}, {placed(corrected)}));
        const TStudyInfo row = *archive.Row(one);
        EXPECT_EQ(row.PatientName + row.StudyDescription, QString("Roe, Jane") + description);
        EXPECT_TRUE(row.Locked);
    }
    // One notice for each replacement, even though a replacement both removes and enters an image.
    EXPECT_EQ(told, QStringList({one, one}));
    // A single row: the patient with the former name does not stay behind.
    EXPECT_EQ(files.look("SELECT patient_name FROM patient"), QStringList("Roe^Jane"));
}

TEST_F(ArchiveDoor, AStudyIsInUseUntilTheLastUserEnds) {
    // A use lasts as long as the returned object lives. Two users with the same label appear once
    // in the list, and the label stays until both have ended.
    auto shown = archive.Use(one, "shown"), sent = archive.Use(one, "sent"), again = archive.Use(one, "sent");
    EXPECT_EQ(archive.UsesOf(one), QStringList({"shown", "sent"}));
    EXPECT_TRUE(archive.UsesOf(two).isEmpty());
    // A use may end in another thread than the one that began it.
    std::thread([user = std::move(sent)]() mutable { user.reset(); }).join();
    again.reset();
    EXPECT_EQ(archive.UsesOf(one), QStringList("shown"));
    shown.reset();
    EXPECT_TRUE(archive.UsesOf(one).isEmpty());

    // Another user's program sees the same uses.
    SharedNames other(Folders::run() + "StudiesInUse");
    // A second SharedNames on the same folder plays the part of another program. Its uses appear
    // without a label of their own, as "elsewhere".
    shown = archive.Use(one, "shown");
    EXPECT_TRUE(other.IsUsedByOthers(one));
    EXPECT_FALSE(other.IsUsedByOthers(two));
    other.Use(two);
    EXPECT_EQ(archive.UsesOf(two), QStringList("elsewhere"));
    other.Release(two);
    EXPECT_TRUE(archive.UsesOf(two).isEmpty());
}

TEST_F(ArchiveDoor, AStudyIsDeletedOrUsedByAnotherProgramNeverBoth) {
    files.enter(TestArchive::object(1, 1, 1));
    SharedNames other(Folders::run() + "StudiesInUse");
    other.Use(one);
    // A use by another program prevents the deletion, and the image stays in the database.
    EXPECT_FALSE(archive.Delete(one));
    EXPECT_EQ(imagesOf(1), 1);

    // This program's own uses of a study outlast a deletion that has failed.
    other.Release(one);
    const auto shown = archive.Use(one, "shown");
    // Claim asks for the name exclusively and fails while anyone else uses it. Here it serves as a
    // probe for the archive's own use.
    EXPECT_FALSE(other.Claim(one));
    // There is no series 9, so this deletion fails. The claim after it shows that the use of the
    // study was not given up on the way.
    EXPECT_FALSE(archive.Delete(one, TestArchive::seriesUid(1, 9)));
    EXPECT_FALSE(other.Claim(one));

    ASSERT_TRUE(other.Claim(two));
    std::atomic<bool> isReleased = false;
    std::thread deletion([&] {
        QThread::msleep(50);
        // Set before the release. The other way round, Use could return before the flag is set,
        // and the check below would fail by chance.
        isReleased = true;
        other.Release(two);
    });
    const auto sent = archive.Use(two, "sent");
    EXPECT_TRUE(isReleased) << "whoever begins waits for a deletion";
    deletion.join();
    // After the wait the use has really been entered, where the other program can see it.
    EXPECT_TRUE(other.IsUsedByOthers(two));

    // The own use "shown" is still alive here: uses within this program do not prevent its
    // deletions, only those of others do.
    EXPECT_TRUE(archive.Delete(one));
    EXPECT_FALSE(archive.Row(one));
}

TEST_F(ArchiveDoor, AMarkTellsWhatARetrieveHasNotBrought) {
    // Gives "-" without a mark, "all" while the whole study is pending, and otherwise the UIDs of
    // the missing series. An empty text means that a mark exists but names no series. Each call
    // also compares the stored mark with the one in memory.
    const auto missing = [&] {
        PartialStudies next(files.connection.Box());  // as the next start reads it
        next.Load();
        const std::optional<StudyPart> part = next.Find(one);
        EXPECT_EQ(part, archive.Parts()->Find(one));
        return !part ? QString("-") : part->wholeStudyPending ? QString("all") : part->missing.join(' ');
    };
    const auto parts = archive.Parts();
    // An empty list of series stands for the whole study.
    parts->Begin(one, {}, "Main");
    EXPECT_EQ(missing(), "all");
    parts->UpdateMark(one);
    EXPECT_EQ(missing(), "-") << "nothing has come, nothing is left";
    // The folder that held only the mark is removed with it.
    EXPECT_FALSE(QFile::exists(files.connection.Box().studyFolder(one)));

    // Series 1 is fetched completely. Series 2 breaks off.
    parts->Begin(one, {TestArchive::seriesUid(1, 1)}, "Main");
    files.enter(TestArchive::object(1, 1, 1));
    parts->End(one, {TestArchive::seriesUid(1, 1)}, "Main");
    EXPECT_EQ(missing(), "");
    EXPECT_TRUE(archive.Row(one)->Partial) << "the archive has more";
    parts->Begin(one, {TestArchive::seriesUid(1, 2)}, "Main");
    parts->UpdateMark(one);
    EXPECT_EQ(missing(), TestArchive::seriesUid(1, 2));
    parts->Begin(one, {}, "Main");
    // A second source, without a name, begins and ends while "Main" is still at work. Its end must
    // not clear what "Main" has yet to bring.
    parts->Begin(one, {}, {}, {{TestArchive::seriesUid(1, 1), 1}});
    parts->End(one, {}, {});
    EXPECT_EQ(missing(), "all") << "one more file of the study was opened: the archive still has the rest";
    // Only the end of the whole study, reported for the same source, removes the mark.
    parts->End(one, {}, "Main");
    EXPECT_EQ(missing(), "-");
    EXPECT_FALSE(archive.Row(one)->Partial);

    parts->Begin(one, {}, "Main");
    EXPECT_EQ(missing(), "all") << "also into a study that has images";
}

// A reader who has fetched one series must not see the study as complete, or the archive would not be asked
// again.
TEST_F(ArchiveDoor, OneSeriesWithAllItsImagesIsNoWholeStudy) {
    const auto parts = archive.Parts();
    const QString first = TestArchive::seriesUid(1, 1), second = TestArchive::seriesUid(1, 2);
    // The last argument tells how many images to expect in each series.
    parts->Begin(one, {first}, "Main", {{first, 1}});
    files.enter(TestArchive::object(1, 1, 1));
    parts->End(one, {first}, "Main");
    parts->UpdateMark(one);
    // Counting cannot make the study whole here, because only the one series was counted.
    EXPECT_FALSE(parts->LookAgain(one));
    ASSERT_TRUE(parts->Find(one));
    // Everything that was asked for has come, so the study is incomplete but not broken.
    EXPECT_FALSE(parts->Find(one)->IsBroken());

    // The archive does not say how many images the study has, and breaks off.
    parts->Begin(one, {}, "Main");
    parts->UpdateMark(one);
    ASSERT_TRUE(parts->Find(one));
    EXPECT_TRUE(parts->Find(one)->IsBroken());
    // Without counts nothing proves that the rest has come, so looking again cannot remove the
    // mark.
    EXPECT_FALSE(parts->LookAgain(one));

    parts->Begin(one, {}, "Main", {{first, 1}, {second, 1}});
    files.enter(TestArchive::object(1, 2, 1));
    // Now both series are counted and each has its one image. That is enough to drop the mark
    // without a call of End.
    parts->UpdateMark(one);
    EXPECT_FALSE(parts->Find(one));
}

// Series 1 is moved to another study while two of its images are still missing.
TEST_F(ArchiveDoor, TheMarkOfWhatIsMissingGoesWithTheImages) {
    const auto parts = archive.Parts();
    const QString two = TestArchive::studyUid(2), first = TestArchive::seriesUid(1, 1),
                  second = TestArchive::seriesUid(1, 2);
    const ImageBox& box = files.connection.Box();
    // First only series 1 is moved and the study is divided, then the study is moved as a whole.
    for (const bool isWhole : {false, true}) {
        // Three images are expected in series 1 and one in series 2. One of each is entered below,
        // so series 1 lacks two.
        parts->Begin(one, {}, "Main", {{first, 3}, {second, 1}});
        files.enter(TestArchive::object(1, 1, 1));
        files.enter(TestArchive::object(1, 2, 1));
        Correction correction(box);
        ModificationOrder order;
        order.studyUid = one;
        order.newStudyUid = two;
        if (!isWhole) order.series = {first};
        // After works out the marks as they will be once the order is done. They take their places
        // together with the files of the correction.
        correction.TakePlaces(parts->After(order, correction.Folder()));
        // The marks were changed on disk, so both studies have to be read into memory again.
        parts->ReadAgain({one, two});
        const std::optional<StudyPart> moved = parts->Find(two), left = parts->Find(one);
        ASSERT_TRUE(moved);
        EXPECT_TRUE(moved->missing.contains(first));
        EXPECT_EQ(moved->origins.value(first), one) << "the archive knows it as that study";
        EXPECT_EQ(moved->expected.value(first), 3);
        // Series 2 has its one image but counts as missing until its retrieve ends, so it appears
        // wherever it was moved.
        EXPECT_EQ(moved->missing.contains(second), isWhole);
        EXPECT_EQ(left.has_value(), !isWhole);
        EXPECT_FALSE(left && left->expected.contains(first));
        // The retrieve reports its end under the old study UID. The origin kept in the mark leads
        // it to the new study.
        parts->End(one, {first, second}, "Main");
        EXPECT_FALSE(parts->Find(two)) << "its retrieve has ended it";
        correction.Finish();
    }
}

TEST_F(ArchiveDoor, ACorrectionIsUndoneAlsoWhenACopyHasGone) {
    const TStudyInfo object = TestArchive::object(1, 1, 1);
    files.enter(object);
    const QString original = files.pathOf(object), place = files.pathOf(TestArchive::object(2, 1, 1));
    Correction correction(files.connection.Box());
    ASSERT_TRUE(QFile::copy(original, correction.Folder() + "0.dcm"));
    // Each entry names the file to be replaced, the prepared new file and the place where that
    // goes.
    correction.TakePlaces({{original, correction.Folder() + "0.dcm", place}});
    // Removes the new file behind the correction's back; Undo must still bring back the original.
    ASSERT_TRUE(!QFile::exists(original) && QFile::remove(place));
    correction.Undo();
    EXPECT_TRUE(QFile::exists(original));
    EXPECT_FALSE(QFile::exists(correction.Folder())) << "the next start would go on with it";
}

TEST_F(ArchiveDoor, SeriesThatNobodyHasCountedAreMissedInTheOtherStudy) {
    const auto parts = archive.Parts();
    parts->Begin(one, {}, "Main");
    files.enter(TestArchive::object(1, 1, 1));
    Correction correction(files.connection.Box());
    ModificationOrder order;
    // No series are given in the order, so the whole study is moved.
    order.studyUid = one;
    order.newStudyUid = TestArchive::studyUid(2);
    correction.TakePlaces(parts->After(order, correction.Folder()));
    parts->ReadAgain({one, order.newStudyUid});
    // The end of one series is not the end of the study: nobody has said how many series there
    // are.
    parts->End(one, {TestArchive::seriesUid(1, 1)}, "Main");
    EXPECT_TRUE(parts->LacksImages(order.newStudyUid)) << "there may be more series";
    parts->End(one, {}, "Main");
    EXPECT_FALSE(parts->LacksImages(order.newStudyUid));
    correction.Finish();
}

TEST_F(ArchiveDoor, TwoViewersThatFetchAStudyKeepEachOthersMark) {
    const QString series = TestArchive::seriesUid(1, 1);
    // Three objects on the same image box stand for two running programs and a later start. They
    // share nothing but the stored marks.
    PartialStudies mine(files.connection.Box()), other(files.connection.Box()), next(files.connection.Box());
    mine.Begin(one, {}, "Main");
    files.enter(TestArchive::object(1, 1, 1));
    other.Begin(one, {series}, "Main", {{series, 1}});
    // The other program's series is complete, which must not clear the mark of the whole study
    // that the first one is still fetching.
    other.End(one, {series}, "Main");
    other.UpdateMark(one);
    mine.UpdateMark(one);  // the retrieve has broken off
    next.Load();
    ASSERT_TRUE(next.Find(one));
    EXPECT_TRUE(next.Find(one)->IsBroken());
}

TEST_F(ArchiveDoor, AStudyIsWholeWhenTheRestHasComeByAnotherWay) {
    const auto parts = archive.Parts();
    const QString series = TestArchive::seriesUid(1, 1);
    // No source is named here, but two images are expected in series 1.
    parts->Begin(one, {}, {}, {{series, 2}});
    files.enter(TestArchive::object(1, 1, 1));
    parts->UpdateMark(one);
    EXPECT_EQ(parts->Find(one)->ImagesExpected(), 2);
    PartialStudies next(files.connection.Box());
    next.Load();
    EXPECT_EQ(next.Find(one), parts->Find(one)) << "the next start knows it, too";
    // The study now has two images, the expected number, but the count is kept for each series.
    files.enter(TestArchive::object(1, 2, 1));  // made here, so it is not one of the missing images
    EXPECT_FALSE(parts->LookAgain(one));
    files.enter(TestArchive::object(1, 1, 2));
    // True as soon as the missing image is there, whichever way it came. The mark is then removed.
    EXPECT_TRUE(parts->LookAgain(one));
    EXPECT_FALSE(parts->Find(one));

    // A file from a damaged disc is cut off. Later a complete copy replaces it.
    const QString file = files.connection.Box().imageFile(one, series, TestArchive::sopUid(1, 1, 1));
    const QString whole = Phantom(Phantom::CT).write(files.installation.path("whole")).first();
    // QFile::copy does not overwrite, so the old file has to go first.
    QFile::remove(file);
    ASSERT_TRUE(QFile::copy(whole, file) && QFile::resize(file, QFileInfo(whole).size() - 1000));
    // The file is remembered by its path as cut off. The number of images is right, and only this
    // note keeps the study marked.
    parts->AddCutOff(one, file);
    parts->End(one, {}, {});
    EXPECT_FALSE(parts->LookAgain(one));
    EXPECT_TRUE(parts->Find(one)->IsBroken()) << "whatever else has come";
    QFile::remove(file);
    ASSERT_TRUE(QFile::copy(whole, file));
    // Looks at the noted file again and finds it complete.
    EXPECT_TRUE(parts->LookAgain(one));
    EXPECT_FALSE(parts->Find(one));
}

TEST(StudyElements, AreDicomInOneCharacterSetWhateverTheRowHolds) {
    // With a German locale in force, the elements must still get the DICOM forms of date and time.
    QLocale::setDefault(QLocale("de_DE"));
    TStudyInfo row;
    row.PatientName = "Müller, Änne";  // from a device that knows no "^"
    row.PatientBD = "29.02.1960";
    row.StudyDate = "20240131";
    row.StudyTime = "9:05:07";
    row.PhysiciansName = "Papa^Doc";
    TdcmHdrObj object;
    // The object already holds a text in UTF-8. One character set applies to the whole object, so
    // this text has to be recoded with the others.
    object.AddTagUnicode(Tag::SeriesDescription, "Kopf über alles", "ISO_IR 192");
    object.AddTag(Tag::SpecificCharacterSet, "ISO_IR 192");
    WriteStudyElements(object, row);
    // Latin-1 is enough for these texts. The Greek name further down makes the whole object change
    // to UTF-8.
    EXPECT_EQ(object.ReadTagValue(Tag::SpecificCharacterSet), "ISO_IR 100");
    EXPECT_EQ(object.ReadTagValue(Tag::PatientName), "Müller, Änne");
    EXPECT_EQ(object.ReadTagValue(Tag::SeriesDescription), "Kopf über alles") << "brought along";
    EXPECT_EQ(object.ReadTagValue(Tag::PatientsBirthDate), "19600229");
    EXPECT_EQ(object.ReadTagValue(Tag::StudyDate), "20240131");
    // The missing leading zero is added. A time without seconds, "1030", becomes 103000 below.
    EXPECT_EQ(object.ReadTagValue(Tag::StudyTime), "090507");
    EXPECT_EQ(object.ReadTagValue(Tag::ReferringPhysiciansName), "Papa^Doc");

    row.PatientName = "Παπαδόπουλος^Γιώργος";
    row.StudyTime = "1030";
    row.StudyDate = "heute";
    WriteStudyElements(object, row);
    EXPECT_EQ(object.ReadTagValue(Tag::SpecificCharacterSet), "ISO_IR 192");
    EXPECT_EQ(object.ReadTagValue(Tag::PatientName), "Παπαδόπουλος^Γιώργος");
    EXPECT_EQ(object.ReadTagValue(Tag::SeriesDescription), "Kopf über alles");
    EXPECT_EQ(object.ReadTagValue(Tag::StudyTime), "103000");
    EXPECT_EQ(object.ReadTagValue(Tag::StudyDate), "") << "a text that is no date";
    QLocale::setDefault(QLocale::c());
}

TEST_F(ArchiveDoor, NewObjectsJoinTheirStudyEachByItself) {
    Phantom capture(Phantom::CT);
    capture.slices = 2;
    const QStringList made = capture.write(files.installation.path("made"));
    // Returns a writer that copies a finished file to the place it is given. The source is
    // captured by value, since the writer runs after this call has returned.
    const auto writes = [](const QString& source) {
        return [source](const QString& file) { EXPECT_TRUE(QFile::copy(source, file)); };
    };
    int notices = 0;
    // Declared after the counter and given as context, so the connection ends before the counter
    // does.
    QObject owner;
    QObject::connect(&archive.Notices(), &StudyNotices::changed, &owner, [&] { ++notices; });
    std::optional<QList<StoredObject>> stored;
    // Three writers: one throws, one leaves no file, one succeeds. The answer comes once for all
    // of them, in the order of the writers, and a failure does not stop the others.
    StoreNewObjects(&owner,
                    {[](const QString& file) { throw Error("No room for " + file.last(5)); },
                     [](const QString&) {},  // writes nothing
                     writes(made[0])},
                    [&](const QList<StoredObject>& all) { stored = all; });
    // The answer is delivered through the event loop, which has to run while the test waits.
    ASSERT_TRUE(QTest::qWaitFor([&] { return stored.has_value(); }, 60000));
    // The text of the exception becomes the problem of that object alone. The files are numbered
    // from 0.
    EXPECT_EQ((*stored)[0].problem, "No room for 0.dcm");
    EXPECT_FALSE((*stored)[1]);
    EXPECT_TRUE(QFile::exists((*stored)[2].path));
    EXPECT_EQ(files.look("SELECT COUNT(*) FROM image"), QStringList("1"));
    EXPECT_TRUE(QTest::qWaitFor([&] { return notices > 0; }, 60000));

    // The window that asked for the object may be closed. The study gets the object all the same.
    auto closed = std::make_unique<QObject>();
    // The callback must not run once its owner is gone, hence the failure in it.
    StoreNewObject(closed.get(), writes(made[1]), [](const StoredObject&) { ADD_FAILURE(); });
    closed.reset();
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return files.look("SELECT COUNT(*) FROM image") == QStringList("2"); }, 60000));
    // Both slices belong to the same series and were joined there, although they were stored
    // separately.
    EXPECT_EQ(archive.SeriesOf(capture.studyUid).size(), 1);
}
