// Corrections of studies in the local database: files, rows and what refers to them.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QRandomGenerator>
#include <QThreadPool>

#include "core/Config.h"
#include "core/Files.h"
#include "core/Workers.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/ImageBox.h"
#include "database/ImportFileToDatabase.h"
#include "database/PartialStudies.h"
#include "database/ReportedStudy.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "import/ModificationRun.h"
#include "platform/Installation.h"
#include "support/DcmtkTools.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// DICOM's SOP class UID for grayscale softcopy presentation states. writeState() gives it to the
// test object, so that the archive receives a state next to the images.
constexpr const char* stateClass = "1.2.840.10008.5.1.4.1.1.11.1";

// Stands for a program start. The singletons go first, so that the configuration and the archive
// are set up again from what lies on the disc. Tests call it a second time to see what the next
// start makes of leftovers, and run() calls it in each child process.
void openArchive() {
    FreeAllSingletons();
    EXPECT_TRUE(Installation::prepare());
    TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    info.InitializeObject();
    info.GetServerSettings()->ReadServerConfig();
    EXPECT_EQ(Archive::Instance().Open(), "");
}

// Writes a presentation state of this suite, with a measurement on one image.
QString writeState(const QString& file, const Phantom& phantom) {
    // The state gets UIDs derived from the first series: ".99" for the object and ".9" for its
    // series. Tests look it up by these endings, so a change here has to be repeated there.
    TdcmHdrObj state;
    const std::pair<TTagArray, QString> elements[] = {{Tag::SpecificCharacterSet, "ISO_IR 100"},
                                                      {Tag::SOPClassUID, stateClass},
                                                      {Tag::SOPInstanceUID, phantom.seriesUid + ".99"},
                                                      {Tag::StudyInstanceUID, phantom.studyUid},
                                                      {Tag::SeriesInstanceUID, phantom.seriesUid + ".9"},
                                                      {Tag::Modality, "PR"},
                                                      {Tag::PatientName, phantom.patientName},
                                                      {Tag::PatientID, phantom.patientId},
                                                      {{0x0071, 0x0010}, "ORV_TESSARO"},
                                                      {{0x0071, 0x0030}, "PS0.pre"}};
    // These values go in as Latin-1, which fits the declared character set ISO_IR 100.
    for (const auto& [tag, value] : elements) state.AddTag(tag, value.toLatin1());
    // The private text begins with the UID of image 1, followed by comma-separated values. Unlike
    // the elements above it is stored as UTF-8. Its umlaut lets a test see whether the text
    // survives a change of character set, and its first field whether the UID is replaced along
    // with the image's.
    state.AddTag({0x0071, 0x0120}, (phantom.sopInstanceUid(1) + ",5,10,10,20,20,größer").toUtf8(), "UT");
    // The same image is referenced a second time in the standard way, by series and then by image.
    // ReferencesFollowNewUids compares both references after the UIDs have changed.
    TdcmHdrObj* series = state.AddSequence(Tag::ReferencedSeriesSequence)->AddItem();
    series->AddTag(Tag::SeriesInstanceUID, phantom.seriesUid.toLatin1());
    series->AddSequence(Tag::ReferencedImageSequence)
        ->AddItem()
        ->AddTag(Tag::ReferencedSOPInstanceUID, phantom.sopInstanceUid(1).toLatin1());
    state.SetWriteWithPreamble(true);
    EXPECT_TRUE(state.SaveAsDicom(file));
    return file;
}

// Carries out an order and returns its outcome with the text that came along. A Question ends the
// waiting too. The run is then destroyed without an answer, so a test that wants to go on after a
// question must keep a ModificationRun of its own.
std::pair<ModificationRun::Outcome, QString> modify(const ModificationOrder& order) {
    ModificationRun run;
    std::optional<std::pair<ModificationRun::Outcome, QString>> result;
    QObject::connect(&run, &ModificationRun::Finished, [&](auto outcome, const QString& text) {
        result = {outcome, text};
    });
    run.Start(order);
    QElapsedTimer elapsed;
    elapsed.start();
    // The event loop has to be turned here for queued signals to arrive. After 60 seconds without
    // an outcome the loop ends, and value() throws because the optional is still empty.
    while (!result && elapsed.elapsed() < 60000)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
    return result.value();
}

// One study of two series, with a presentation state for the first series.
class Modification : public testing::Test {
protected:
    // Leaves nine sources: images 0 to 3 of the first series, four of the second, and the state at
    // the end. Tests rely on this order, for example when they send sources[0] again as image 0 of
    // the first series.
    Modification() {
        openArchive();
        // A shared study UID makes two series of one study out of two independent phantoms.
        second.studyUid = first.studyUid;
        first.slices = second.slices = 4;
        // The first series is stored as lossless JPEG, so corrections also have compressed pixel
        // data to carry over.
        first.transferSyntax = "1.2.840.10008.1.2.4.70";
        second.seriesNumber = 2;
        for (const Phantom* phantom : {&first, &second})
            for (const QString& file : phantom->write(installation.path("source" + phantom->seriesUid)))
                sources << file;
        sources << writeState(installation.path("state.dcm"), first);
        // An empty result means that the file was refused. Tests of anonymous studies expect
        // exactly that, so the result is compared here as well.
        for (const QString& file : std::as_const(sources)) EXPECT_NE(ImportFileToDatabase(file, false), "");
    }
    // The body of a destructor runs before the members are destroyed, so the archive is closed
    // while its installation still exists.
    ~Modification() override { FreeAllSingletons(); }

    // The basic order, which tests adapt: the study keeps its UID, an empty series list means the
    // whole study, and the patient gets the ID 77. Tests change the ID through elements[1], so the
    // order of the two elements matters.
    ModificationOrder order(const QString& name) const {
        return {
            .studyUid = first.studyUid,
            .newStudyUid = first.studyUid,
            .series = {},
            .elements = {{Tag::PatientName, "Patient's name", name}, {Tag::PatientID, "Patient ID", "77"}},
            .characterSet = {},
            .newUids = {}};
    }
    // Every file of the image box by its SOP instance UID.
    QMap<QString, QString> objects() const {
        // The ending belongs to the key because the state lies in the box twice, as .dcm and as
        // .pre. That is why the fixture's nine sources make ten objects: 4 + 4 + 2. Files with
        // equal UID and ending share one key, so the size counts distinct objects.
        QMap<QString, QString> found;
        QDirIterator files(Archive::Instance().Box().folder(), {"*.dcm", "*.pre"}, QDir::Files | QDir::Hidden,
                           QDirIterator::Subdirectories);
        while (files.hasNext()) {
            const QString file = files.next();
            found[TdcmHdrObj(file).ReadTagValue(Tag::SOPInstanceUID) + file.right(4)] = file;
        }
        return found;
    }

    TestInstallation installation;
    Phantom first{Phantom::CT}, second{Phantom::MR};
    QStringList sources;
};

// Runs `work` in another process, which begins as a copy of this one. So this process must have neither
// threads nor an open database.
template <class Work>
pid_t run(Work work) {
    // waitForDone() also removes the threads of a pool. A fork copies just the calling thread, and
    // a lock held by another one would stay locked in the child.
    Workers().waitForDone();
    PartWorkers().waitForDone();
    const pid_t program = fork();
    if (program == 0) {
        openArchive();
        // The result of the work becomes the exit status. _exit() skips the exit handlers and
        // static destructors copied from the parent, and the child does not return into the test
        // that called run().
        _exit(work());
    }
    return program;
}

// Returns the raw status, which is 0 just for a normal end with result 0. A result of 2 appears as
// 512, and death by a signal gives another non-zero value. If waitpid() fails, the -1 remains and
// does not pass for success.
int wait(pid_t program) {
    int status = -1;
    waitpid(program, &status, 0);
    return status;
}

// These letters do not exist in Latin-1, which the presentation state declares. Whoever writes
// this name into it must change the character set and convert the other texts.
const QString cyrillic = QString::fromUtf8("Сорокина^Анна");

}  // namespace

TEST_F(Modification, ANewNameReachesFilesRowsAndStates) {
    // The lock is a property of the row and is found in no file. The check further down shows that
    // a correction keeps it when it updates the row.
    Archive::Instance().SetLocked(first.studyUid, true);
    const QMap<QString, QString> before = objects();
    // Frame 1 of an image from the compressed series, kept to show that new header values leave
    // the pixel data as it was.
    const QByteArray pixels = TdcmHdrObj(before[first.sopInstanceUid(2) + ".dcm"]).ReadFrame(1)->bytes;
    ASSERT_EQ(modify(order(cyrillic)), std::pair(ModificationRun::Done, QString()));
    EXPECT_EQ(objects(), before);  // each at its place
    for (const QString& file : before) EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientName), cyrillic);
    EXPECT_EQ(TdcmHdrObj(before[first.sopInstanceUid(2) + ".dcm"]).ReadFrame(1)->bytes, pixels);
    // The umlaut was written under another character set than the Cyrillic name needs. It must
    // still be readable after the change.
    EXPECT_TRUE(TdcmHdrObj(before[first.seriesUid + ".99.pre"])
                    .ReadTagValueAsANSIString({0x0071, 0x0120})
                    .contains("größer"));
    const std::optional<TStudyInfo> row = Archive::Instance().Row(first.studyUid);
    ASSERT_TRUE(row);
    EXPECT_EQ(row->PatientID, "77");
    EXPECT_TRUE(row->Locked);
    // Two series of images and the one that holds the presentation state.
    EXPECT_EQ(Archive::Instance().SeriesOf(first.studyUid).size(), 3);

    // The device sends its images once more. None of them passes through the common temporary folder, where a
    // killed program would leave them.
    qputenv("TMPDIR", "/nowhere");
    // The sources still have the former name and ID. They must be accepted and yet end up with the
    // corrected values. EXPECT rather than ASSERT makes sure that the variable is unset again
    // afterwards.
    for (const QString& file : std::as_const(sources)) EXPECT_NE(ImportFileToDatabase(file, false), "");
    qunsetenv("TMPDIR");
    for (const QString& file : before) EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientID), "77");
    EXPECT_EQ(Archive::Instance().Row(first.studyUid)->PatientID, "77");
}

// The order names only the series of the state. Comparing two truth values checks both directions
// at once: the state's two files must have the new name, and the images must not have it.
TEST_F(Modification, FindingsAreRenamedWithoutTheirImages) {
    ModificationOrder ofState = order("Berg^Ole");
    ofState.series = {first.seriesUid + ".9"};
    ASSERT_EQ(modify(ofState).first, ModificationRun::Done);
    for (const auto& [object, file] : objects().asKeyValueRange())
        EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientName) == "Berg^Ole",
                  object.startsWith(first.seriesUid + ".99"))
            << qPrintable(object);
}

// A power cut could lose a copy that is not flushed after its original has been deleted.
TEST_F(Modification, OriginalsStayWhenACopyCannotBeFlushed) {
    const QMap<QString, QString> before = objects();
    qputenv("FLUSH_FAILS", "/0.dcm");
    const auto [outcome, text] = modify(order("Other^Name"));
    // Unset before the expectations, so that neither they nor later tests run with the failure.
    qunsetenv("FLUSH_FAILS");
    EXPECT_EQ(outcome, ModificationRun::Failed);
    EXPECT_TRUE(text.contains("cannot be written")) << qPrintable(text);
    // One copy that fails is enough to fail the whole order. Every former file must then still be
    // at its place, and none may have the new name, not even those whose copies succeeded.
    EXPECT_EQ(objects(), before);
    for (const QString& file : before)
        EXPECT_NE(TdcmHdrObj(file).ReadTagValue(Tag::PatientName), "Other^Name");
}

// Splits the first series off into a new study with another patient, then merges it back with the
// former name and ID. In between, each study must have the patient that belongs to it.
TEST_F(Modification, ASeriesMovesIntoAStudyOfItsOwnAndBack) {
    ModificationOrder split = order("Berg^Ole");
    split.newStudyUid = "1.2.3.4.5";
    split.series = {first.seriesUid};
    ASSERT_EQ(modify(split).first, ModificationRun::Done);
    // Rows hold the name as "Berg, Ole", whereas the files have the DICOM form "Berg^Ole".
    EXPECT_EQ(Archive::Instance().Row("1.2.3.4.5")->PatientName, "Berg, Ole");
    EXPECT_EQ(Archive::Instance().Row(first.studyUid)->PatientID, first.patientId);
    const ImageBox box = Archive::Instance().Box();
    // The order names just the image series. The state refers to one of its images and therefore
    // has to follow it.
    EXPECT_EQ(box.presentationStates("1.2.3.4.5").size(), 1);  // the state of the moved series
    EXPECT_TRUE(box.presentationStates(first.studyUid).isEmpty());
    const QString states =
        TdcmHdrObj(box.presentationStates("1.2.3.4.5").value(0)).ReadTagValue(Tag::SeriesInstanceUID);
    EXPECT_EQ(Archive::Instance().ImagesOf("1.2.3.4.5", states).size(), 1) << "its object comes along";
    EXPECT_NE(states, first.seriesUid + ".9")
        << "in a series of its own: others may have stayed in the former one";
    // Just the second series is left, since both the first one and the state have gone.
    EXPECT_EQ(Archive::Instance().SeriesOf(first.studyUid).size(), 1);

    // order() already has the first study as its target, so changing the source is enough to turn
    // the order into a merge. The patient's former name and ID go along with it.
    ModificationOrder merge = order(first.patientName);
    merge.studyUid = "1.2.3.4.5";
    merge.elements[1].text = first.patientId;
    ASSERT_EQ(modify(merge).first, ModificationRun::Done);
    // A study that has given away its last series must not leave a row behind.
    EXPECT_FALSE(Archive::Instance().Row("1.2.3.4.5"));
    EXPECT_EQ(Archive::Instance().ImagesOf(first.studyUid, first.seriesUid).size(), 4);
    EXPECT_EQ(objects().size(), 10);
}

// The fixture's study plays the mixed one. Each of its series is merged into a study of its
// rightful patient, and afterwards neither target may count as incomplete because of what was
// moved.
TEST_F(Modification, OfTwoPatientsInOneStudyNothingIsMissingOnceTheyAreTakenApart) {
    Phantom own[2] = {Phantom(Phantom::CT), Phantom(Phantom::CT)};
    for (int i = 0; i < 2; ++i) {
        own[i].patientId = QString::number(i);
        for (const QString& file : own[i].write(installation.path(own[i].patientId)))
            ASSERT_NE(ImportFileToDatabase(file, false), "");
        ModificationOrder merge = order(own[i].patientName);
        merge.newStudyUid = own[i].studyUid;
        merge.elements[1].text = own[i].patientId;
        // Round 0 takes the first series alone. Round 1 names no series and so takes all that is
        // left, after which the mixed study has no row any more.
        if (i == 0) merge.series = {first.seriesUid};
        ASSERT_EQ(modify(merge).first, ModificationRun::Done);
    }
    EXPECT_FALSE(Archive::Instance().Row(first.studyUid));
    for (const Phantom& patient : own)
        EXPECT_FALSE(Archive::Instance().Parts()->LacksImages(patient.studyUid))
            << patient.patientId.toStdString();
}

// One series of several was wanted, and its retrieve broke off before somebody gave the study a new UID.
TEST_F(Modification, AStudyOfWhichOnlyAPartWasWantedDoesNotBecomeWhole) {
    const auto parts = Archive::Instance().Parts();
    parts->DoNotFetchAgain(first.studyUid, "Main");
    // The retrieve is begun but not ended when the study gets its new UID, so the record of the
    // wanted part has to move along with the study.
    parts->Begin(first.studyUid, {first.seriesUid}, "Main");
    ModificationOrder renewed = order("Right^Rita");
    renewed.newStudyUid = first.studyUid + ".9";
    ASSERT_EQ(modify(renewed).first, ModificationRun::Done);
    // The end is reported under the former UID, because the retrieve knows no other. The record
    // under the new UID must still be there afterwards.
    parts->End(first.studyUid, {first.seriesUid}, "Main");
    const std::optional<StudyPart> part = parts->Find(renewed.newStudyUid);
    ASSERT_TRUE(part) << "it looks whole";
    EXPECT_FALSE(part->IsBroken() || part->IsWhole());
}

// With makeNewUids the images get new UIDs as well, while the study gets the one given in the
// order. What refers to an image must then use the image's new UID.
TEST_F(Modification, ReferencesFollowNewUids) {
    ModificationOrder anonymous = order("Anonymous^1");
    anonymous.makeNewUids = true;
    anonymous.newStudyUid = "1.2.3.4.5";
    ASSERT_EQ(modify(anonymous).first, ModificationRun::Done);
    const QMap<QString, QString> after = objects();
    // Still ten: the renewed objects replace the former ones and do not join them.
    EXPECT_EQ(after.size(), 10);
    const TdcmHdrObj state(Archive::Instance().Box().presentationStates("1.2.3.4.5").value(0));
    // The first field of the private text is the image's UID. It must be the key of a stored file
    // and equal the UID in the standard reference.
    const QString image = state.ReadTagValue({0x0071, 0x0120}).section(',', 0, 0);
    EXPECT_TRUE(after.contains(image + ".dcm")) << image.toStdString();
    EXPECT_EQ(state.GetSubSequenceItem(Tag::ReferencedSeriesSequence, 1)
                  ->GetSubSequenceItem(Tag::ReferencedImageSequence, 1)
                  ->ReadTagValue(Tag::ReferencedSOPInstanceUID),
              image);
    const TdcmHdrObj moved(after[image + ".dcm"]);
    EXPECT_EQ(moved.ReadTagValue(Tag::StudyInstanceUID), "1.2.3.4.5");
    // Element (0002,0003) of the file header repeats the SOP instance UID of the data set. DICOM
    // requires both to be equal, so it has to be renewed too.
    EXPECT_EQ(moved.ReadTagValue({0x0002, 0x0003}), image);
}

TEST_F(Modification, WhatComesLaterGetsTheNewNameToo) {
    // Sends eight images of the first series under the given name: the four that are stored
    // already and four new ones.
    const auto renamed = [this](const QString& patient) {
        Phantom later = first;
        later.slices = 8;
        later.patientName = patient;
        const QStringList files = later.write(installation.path("later" + patient));
        for (const QString& file : files) ImportFileToDatabase(file, false);
    };
    ASSERT_EQ(modify(order("Berg^Ole")).first, ModificationRun::Done);
    renamed(first.patientName);
    const QList<TImageInfo> images = Archive::Instance().ImagesOf(first.studyUid, first.seriesUid);
    // Neither the repeats nor the new images may remain under the name with which they were sent.
    EXPECT_EQ(images.size(), 8);
    for (const TImageInfo& image : images)
        EXPECT_EQ(TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientName), "Berg^Ole");

    // Another patient's image stays as it is.
    Phantom other = first;
    other.patientName = "Other^Otto";
    // The same study but another series and another name. The correction was made for the former
    // patient, so it must not apply to this one.
    other.seriesUid += ".5";
    ImportFileToDatabase(other.write(installation.path("other")).first(), false);
    EXPECT_EQ(TdcmHdrObj(Archive::Instance().Box().imageFile(other.studyUid, other.seriesUid,
                                                             other.sopInstanceUid(0)))
                  .ReadTagValue(Tag::PatientName),
              "Other^Otto");

    // A deleted study comes back as it was.
    ASSERT_TRUE(Archive::Instance().Delete(first.studyUid));
    renamed(first.patientName);
    EXPECT_EQ(Archive::Instance().Row(first.studyUid)->PatientID, first.patientId);
}

// Corrects a patient twice. First the name alone is spelled differently, which leaves the same
// person with all details. Then name and ID both change, and what described the former person must
// disappear, also from an image that arrives afterwards.
TEST_F(Modification, AnotherPatientInheritsNothing) {
    constexpr TTagArray comment{0x0020, 0x4000}, weight{0x0010, 0x1030}, address{0x0010, 0x1040},
        items{0x0008, 0x1140};
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    const QStringList files = phantom.write(installation.path("known"));
    for (const QString& file : files) {
        TdcmHdrObj object;
        // Set before reading, because the object is written back to the same file and needs its
        // pixel data for that.
        object.SetReadPixelData(true);
        object.SetWriteWithPreamble(true);
        object.ReadDCMHeader(file);
        for (const TTagArray tag : {comment, weight, address}) object.AddTag(tag, "80");
        // A name inside a sequence item, which a correction of the top level alone would miss.
        object.AddSequence(items)->AddItem()->AddTag(Tag::PatientName, "Former^Name");
        ASSERT_TRUE(object.WriteDCMHeader(file, true));
    }
    const auto correct = [&](const QString& name, const QString& id) {
        ModificationOrder correction = order(name);
        correction.studyUid = correction.newStudyUid = phantom.studyUid;
        correction.elements[1].text = id;
        ASSERT_EQ(modify(correction).first, ModificationRun::Done);
    };
    // Returns six values of one stored image: name, comment, weight, address, study description
    // and the name in the item. "no item" tells a missing item from one whose name is empty.
    const auto values = [&](int slice) {
        const TdcmHdrObj object(Archive::Instance().Box().imageFile(phantom.studyUid, phantom.seriesUid,
                                                                    phantom.sopInstanceUid(slice)));
        QStringList found;
        for (const TTagArray tag : {Tag::PatientName, comment, weight, address, Tag::StudyDescription})
            found << object.ReadTagValue(tag);
        const TdcmHdrObj* item = object.GetSubSequenceItem(items, 1);
        return found << (item ? item->ReadTagValue(Tag::PatientName) : "no item");
    };
    ImportFileToDatabase(files[0], false);
    correct("Phantom^Anne", phantom.patientId);
    EXPECT_EQ(values(0), QStringList({"Phantom^Anne", "80", "80", "80", "Phantom study", "Former^Name"}));
    correct("Berg^Ole", "77");
    // The person's values are emptied, but the study description stays since it describes no
    // person. The last value is empty and not "no item", so the sequence item itself remains.
    const QStringList other{"Berg^Ole", "", "", "", "Phantom study", ""};
    EXPECT_EQ(values(0), other);
    // This file still has the former name, weight and address. Its import has to catch up on both
    // corrections.
    ImportFileToDatabase(files[1], false);
    EXPECT_EQ(values(1), other) << "it came late";
}

// The images come without an ID, so a new ID alone does not show whether the patient is the same.
// The name changes in both rounds. The birth date decides: where it agrees the allergies stay,
// where it differs as well they are removed.
TEST_F(Modification, MedicalTextsStayWithAPatientWhoGetsHisFirstId) {
    constexpr TTagArray allergies{0x0010, 0x2110};
    for (const char* birth : {"19600229", "19770101"}) {
        Phantom phantom(Phantom::CT);
        phantom.slices = 1;
        phantom.patientId.clear();
        const QString file = phantom.write(installation.path(birth)).first();
        // dcmodify inserts the allergies into the file that was just written; -nb keeps it from
        // leaving a backup copy beside it.
        output("dcmodify", {"-nb", "-i", "(0010,2110)=Penicillin", file});
        ImportFileToDatabase(file, false);
        ModificationOrder correction = order("Phantom^Anne");
        correction.studyUid = correction.newStudyUid = phantom.studyUid;
        correction.elements << ModifiedElement{Tag::PatientsBirthDate, "Birth date", birth};
        ASSERT_EQ(modify(correction).first, ModificationRun::Done);
        const TdcmHdrObj stored(Archive::Instance().Box().imageFile(phantom.studyUid, phantom.seriesUid,
                                                                    phantom.sopInstanceUid(0)));
        EXPECT_EQ(stored.ReadTagValue(Tag::PatientID), "77");
        const bool isSame = birth == phantom.birthDate;
        EXPECT_EQ(stored.ReadTagValue(allergies), isSame ? "Penicillin" : "") << "name and birth date differ";
    }
}

// An enhanced MR object holds many frames in one file and gives the side per frame, inside the
// shared functional groups. Correcting the top-level laterality alone would leave the old side
// there.
TEST_F(Modification, ANewSideReachesTheFrames) {
    Phantom film(Phantom::EnhancedMR);
    ASSERT_NE(ImportFileToDatabase(film.write(installation.path("film")).first(), false), "");
    ModificationOrder side = order({});
    side.studyUid = side.newStudyUid = film.studyUid;
    // Replaces both elements of order(), so name and ID are not part of this correction.
    side.elements = {{Tag::Laterality, "Laterality", "R"}};
    ASSERT_EQ(modify(side).first, ModificationRun::Done);
    const TdcmHdrObj stored(
        Archive::Instance().Box().imageFile(film.studyUid, film.seriesUid, film.sopInstanceUid(0)));
    EXPECT_EQ(stored.GetSubSequenceItem(Tag::SharedFunctionalGroupsSequence, 1)
                  ->GetSubSequenceItem(Tag::FrameAnatomySequence, 1)
                  ->ReadTagValue(Tag::FrameLaterality),
              "R");
}

// Six images of the series being corrected are imported after the run has started and before its
// outcome is handled. They must be corrected too, whether or not the run still meets them.
TEST_F(Modification, WhatComesMeanwhileIsNotForgotten) {
    first.slices = 10;
    // Images 4 to 9; the four before them are stored already.
    const QStringList more = first.write(installation.path("more")).mid(4);
    ModificationRun run;
    QEventLoop loop;
    QObject::connect(&run, &ModificationRun::Finished, &loop, &QEventLoop::quit);
    run.Start(order("Berg^Ole"));
    for (const QString& file : more) ImportFileToDatabase(file, false);
    loop.exec();
    // Ten images of the first series, four of the second, and the state's two files.
    EXPECT_EQ(objects().size(), 16);
    for (const QString& file : objects())
        EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientID), "77") << file.toStdString();
    EXPECT_EQ(Archive::Instance().ImagesOf(first.studyUid, first.seriesUid).size(), 10);
}

// The device replaces an image while the run is at work. The stored file must end up with both
// changes: the device's new description and the patient from the order. A run that put its earlier
// copy in place would lose the description.
TEST_F(Modification, WhatADeviceCorrectsMeanwhileIsNotLost) {
    Phantom left = first;
    // With forty images the run has plenty left to do when its progress reaches 4.
    left.slices = 40;
    for (const QString& file : left.write(installation.path("more"))) ImportFileToDatabase(file, false);
    left.seriesDescription = "Left";
    const QStringList again = left.write(installation.path("again"));
    ModificationRun run;
    QEventLoop loop;
    QObject::connect(&run, &ModificationRun::Finished, &loop, &QEventLoop::quit);
    QObject::connect(&run, &ModificationRun::Progress, [&](int done) {
        if (done == 4) ImportFileToDatabase(again[0], false);
    });
    run.Start(order("Berg^Ole"));
    loop.exec();
    const TdcmHdrObj stored(
        Archive::Instance().Box().imageFile(left.studyUid, left.seriesUid, left.sopInstanceUid(0)));
    EXPECT_EQ(stored.ReadTagValue(Tag::SeriesDescription), "Left");
    EXPECT_EQ(stored.ReadTagValue(Tag::PatientID), "77");
}

// At the program's end the files are still corrected. The next start enters their rows.
TEST_F(Modification, TheWorkGoesOnWithoutItsWindow) {
    auto run = std::make_unique<ModificationRun>();
    run->Start(order("Berg^Ole"));
    run.reset();
    // The run object is gone, but its work goes on in the worker threads. They have to end before
    // the archive is opened again.
    EndWorkers();
    openArchive();
    for (const QString& file : objects())
        EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientID), "77") << file.toStdString();
    EXPECT_EQ(Archive::Instance().Row(first.studyUid)->PatientID, "77");
}

// Moves the first series to another study and then sends it again under its former study UID. The
// images must follow the series to its new study and not found the old one anew for themselves.
TEST_F(Modification, AMergedSeriesKeepsItsNewStudy) {
    ModificationOrder merge = order("Berg^Ole");
    merge.newStudyUid = "1.2.3.4.5";
    merge.series = {first.seriesUid};
    // The path is taken before the move, since this place no longer belongs to the series
    // afterwards.
    const QString left =
        Archive::Instance().Box().imageFile(first.studyUid, first.seriesUid, first.sopInstanceUid(3));
    ASSERT_EQ(modify(merge).first, ModificationRun::Done);
    first.slices = 6;  // four are repeated, two are new
    const QStringList again = first.write(installation.path("again"));
    // Puts image 3 back at its former place. The folder may have gone with the move, so it is
    // created first. The repeated import has to remove this second copy.
    ASSERT_TRUE(QDir().mkpath(QFileInfo(left).path()) && QFile::copy(again[3], left))
        << "as a killed run can";
    for (const QString& file : again) EXPECT_NE(ImportFileToDatabase(file, false), "");
    EXPECT_FALSE(QFileInfo::exists(left));
    EXPECT_EQ(Archive::Instance().ImagesOf("1.2.3.4.5", first.seriesUid).size(), 6);
    EXPECT_EQ(Archive::Instance().ImagesOf(first.studyUid, second.seriesUid).size(), 4);
    EXPECT_EQ(Archive::Instance().Row("1.2.3.4.5")->PatientName, "Berg, Ole");
}

// Here the only series left in the study is one that was merged into it from another study.
TEST_F(Modification, TheArchivesPatientOfACorrectedStudyIsKnown) {
    // The row from before the correction serves as what an archive would answer about this study.
    const TStudyInfo ofArchive = Archive::Instance().Row(first.studyUid).value();
    ASSERT_EQ(modify(order("Berg^Ole")).first, ModificationRun::Done);
    Phantom other(Phantom::CT);
    other.patientName = "Holm^Ida";
    other.patientId = "5";
    for (const QString& file : other.write(installation.path("other"))) ImportFileToDatabase(file, false);
    ModificationOrder merge = order("Berg^Ole");
    merge.studyUid = other.studyUid;
    ASSERT_EQ(modify(merge).first, ModificationRun::Done);
    // Removes the study's own series, so that the files left come from another patient's study.
    // Only the notes about the correction can now tell that the archive's patient belongs here.
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(first.studyUid))
        if (series.SerInstUID != other.seriesUid)
            Archive::Instance().Delete(first.studyUid, series.SerInstUID);
    ASSERT_EQ(Archive::Instance().SeriesOf(first.studyUid).size(), 1);
    EXPECT_FALSE(CorrectionNotes::Here().StoredAsOther(ofArchive));
}

// Makes the study anonymous and then sends it again with the patient's data: four repeats and one
// new image. These must become anonymous as well.
TEST_F(Modification, AnAnonymousStudyStaysSo) {
    ModificationOrder anonymous = order("Anonymous^1");
    anonymous.anonymizer.emplace();
    ReportedStudy::SetArchive(first.studyUid, "Main");
    const TStudyInfo study = Archive::Instance().Row(first.studyUid).value();
    EXPECT_EQ(ReportedStudy::Receiver(study), "Main");
    ASSERT_EQ(modify(anonymous).first, ModificationRun::Done);
    // The receiver is asked with the same row as before, so the answer changes because of the
    // correction and not because of the question.
    EXPECT_EQ(ReportedStudy::Receiver(study), "") << "reports would join the patient's study there";
    first.slices = 5;
    for (const QString& file : first.write(installation.path("again"))) ImportFileToDatabase(file, false);
    EXPECT_EQ(objects().size(), 11);
    for (const QString& file : objects()) {
        QFile content(file);
        ASSERT_TRUE(content.open(QFile::ReadOnly));
        // The bytes are searched instead of single elements, so that the ID is also found in
        // private elements and nested items.
        EXPECT_FALSE(content.readAll().contains(first.patientId.toLatin1())) << file.toStdString();
    }
}

// Compares the stored patient with rows as archives may give them. Case, a further given name,
// leading zeros in the ID, a different birth date or a "?" in place of a letter do not make
// another patient. Another name does even with the same ID, and so does a missing name or ID.
TEST_F(Modification, AnArchivesRowTellsWhetherTheStudyIsAnothers) {
    const struct {
        const char *name, *id, *birth;
        bool isOthers;
    } rows[] = {{"PHANTOM, ANNA, Maria", "ph-0001", "19600229", false},
                {"Phantom, Anna", "PH-0001", "", false},
                {"Phantom, Anna", "00PH-0001", "", false},
                {"Phantom, Anna", "PH-0001", "19610301", false},
                {"Ph?ntom, Anna", "PH-0001", "", false},
                {"Holm, Ida", "PH-0001", "19600229", true},
                {"Holm, Ida", "7700", "", true},
                {"Phantom, Anna", "", "19600229", true},
                {"", "PH-0001", "19600229", true},
                {"RS-017", "", "", true}};
    TStudyInfo ofArchive = Archive::Instance().Row(first.studyUid).value();
    for (const auto& row : rows) {
        ofArchive.PatientName = row.name;
        ofArchive.PatientID = row.id;
        ofArchive.PatientBD = row.birth;
        const std::optional<TStudyInfo> other = CorrectionNotes::Here().StoredAsOther(ofArchive);
        EXPECT_EQ(other.has_value(), row.isOthers) << row.name << ' ' << row.id;
        // When the study is another patient's, the result describes the patient who is stored
        // here, not the one in the archive's row.
        EXPECT_TRUE(!other || other->PatientID == first.patientId);
    }
}

// An archive can lose letters or replace them with plain ones: "ŁUKASZ" becomes "UKASZ" or
// "LUKASZ". A Cyrillic name can vanish entirely, so an empty name is no contradiction here,
// although it is one for the Latin name in the test above.
TEST_F(Modification, LettersThatAnArchiveLacksMakeNoOtherPatient) {
    const struct {
        const char *stored, *ofArchive;
        bool isOthers;
    } names[] = {{"ŁUKASZ^ŻANETA", "UKASZ, ANETA", false},
                 {"ŁUKASZ^ŻANETA", "LUKASZ, ZANETA", false},
                 {"ŁUKASZ^ŻANETA", "HOLM, IDA", true},
                 {"Иванова^Анна", "", false},
                 {"Иванова^Анна", "HOLM, IDA", true}};
    for (const auto& name : names) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = QString::fromUtf8(name.stored);
        phantom.slices = 1;
        ImportFileToDatabase(phantom.write(installation.path("stored")).first(), false);
        TStudyInfo ofArchive = Archive::Instance().Row(phantom.studyUid).value();
        ofArchive.PatientName = name.ofArchive;
        EXPECT_EQ(CorrectionNotes::Here().StoredAsOther(ofArchive).has_value(), name.isOthers)
            << name.stored << ' ' << name.ofArchive;
    }
}

// An emergency's images come without name or ID, which the archive may have got later.
TEST_F(Modification, AnArchiveThatTellsMoreThanTheImagesNamesAnother) {
    for (const auto& [name, id] : {std::pair("", "NF1"), std::pair("Holm^Ida", "")}) {
        Phantom emergency(Phantom::CT);
        emergency.patientName = name;
        emergency.patientId = id;
        emergency.birthDate.clear();
        emergency.slices = 1;
        ImportFileToDatabase(emergency.write(installation.path("emergency")).first(), false);
        // While the archive tells no more than the images, the study is not another's. Once it
        // gives both name and ID it is, because the images lack one of them and cannot confirm it.
        TStudyInfo ofArchive = Archive::Instance().Row(emergency.studyUid).value();
        EXPECT_FALSE(CorrectionNotes::Here().StoredAsOther(ofArchive)) << name;
        ofArchive.PatientName = "Holm, Ida";
        ofArchive.PatientID = "NF1";
        EXPECT_TRUE(CorrectionNotes::Here().StoredAsOther(ofArchive)) << name;
    }
}

// A study counts as another patient's as soon as one series is. The other series can have arrived before the
// patient got a name.
TEST_F(Modification, EachSeriesOfAStudyTellsWhoseItIs) {
    TStudyInfo ofArchive = Archive::Instance().Row(first.studyUid).value();
    Phantom named(Phantom::CT);
    named.studyUid = first.studyUid;
    named.patientName = "Holm^Ida";
    named.patientId = "7700";
    EXPECT_FALSE(CorrectionNotes::Here().StoredAsOther(ofArchive));
    // One image is enough to give the study a series of another patient. The fixture's series
    // still agree with the archive's row.
    ImportFileToDatabase(named.write(installation.path("named")).first(), false);
    // value_or() lets an empty result fail the comparison instead of throwing.
    EXPECT_EQ(CorrectionNotes::Here().StoredAsOther(ofArchive).value_or(TStudyInfo()).PatientName,
              "Holm^Ida");
}

// The archive still has the name from before the correction. That is not another patient, but the name of a
// research copy is.
TEST_F(Modification, ACorrectedStudyIsStillTheArchives) {
    // Obtained once, before any correction is made. The same object must find the notes that the
    // loop's corrections write later.
    const CorrectionNotes notes = CorrectionNotes::Here();
    // Different spellings, with capitals, spaces, a title and a name in two scripts. The archive's
    // row has to be recognised from the note in each case.
    for (const char* name : {"Holm^Ida", "HOLM, IDA", "Holm^ Ida^^Dr.^", "Yamada^Tarou=山田^太郎"}) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = QString::fromUtf8(name);
        phantom.slices = 1;
        ImportFileToDatabase(phantom.write(installation.path("named")).first(), false);
        // The row is read before the correction and so still has the former name, as the archive
        // would.
        TStudyInfo ofArchive = Archive::Instance().Row(phantom.studyUid).value();
        ModificationOrder correction = order("Berg^Ole");
        correction.studyUid = correction.newStudyUid = phantom.studyUid;
        ASSERT_EQ(modify(correction).first, ModificationRun::Done);
        EXPECT_FALSE(notes.StoredAsOther(ofArchive)) << name;
        ofArchive.PatientName = "Pseudonym, 1";
        ofArchive.PatientID = "R1";
        EXPECT_TRUE(notes.StoredAsOther(ofArchive)) << name;
    }
}

// Earlier versions noted the patient's name as it was written, with accents and title.
TEST_F(Modification, NotesOfEarlierVersionsGoOnCounting) {
    // Builds a note as an earlier version would have left it, by replacing the hash of the
    // simplified name with that of the full one. Both the comparison with the archive and a
    // repeated import have to accept it.
    Phantom phantom(Phantom::CT);
    phantom.patientName = "Müller^Jürgen^^Dr.";
    phantom.slices = 1;
    const QString sent = phantom.write(installation.path("sent")).first();
    ImportFileToDatabase(sent, false);
    const TStudyInfo ofArchive = Archive::Instance().Row(phantom.studyUid).value();
    ModificationOrder correction = order("Berg^Ole");
    correction.studyUid = correction.newStudyUid = phantom.studyUid;
    ASSERT_EQ(modify(correction).first, ModificationRun::Done);
    // Computes the hash as it stands in the note: SHA-256 over the study UID, a fixed line and the
    // name, written in hex.
    const auto hashOf = [&](const char* name) {
        const QString text = phantom.studyUid + "\n16\n" + QString::fromUtf8(name);
        return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toHex();
    };
    const QString note = Archive::Instance().Box().studyFolder(phantom.studyUid) + ".corrected";
    const QByteArray written = contentOf(note), name = hashOf("MULLER^JURGEN");
    // Makes sure that the note has the simplified form, in capitals and without umlauts or title.
    // Otherwise the replacement below would change nothing and the test would pass without testing
    // anything.
    ASSERT_TRUE(written.contains(name));
    WriteFile(note, QByteArray(written).replace(name, hashOf("MÜLLER^JÜRGEN^^DR.")));
    EXPECT_FALSE(CorrectionNotes::Here().StoredAsOther(ofArchive));
    // The file still has the former name. If its hash in the note were not recognised, the import
    // would bring the former ID back.
    ImportFileToDatabase(sent, false);
    EXPECT_EQ(Archive::Instance().Row(phantom.studyUid)->PatientID, "77");
}

// Notes of earlier versions tell "JEAN-PIERRE" from "JEANPIERRE".
TEST_F(Modification, NotesThatCountHyphensGoOnCounting) {
    // Like the test before, but for names whose apostrophe and hyphen were still part of the hash.
    // The present form drops both: "OCONNOR^JEANPIERRE".
    Phantom phantom(Phantom::CT);
    phantom.patientName = "O'Connor^Jean-Pierre";
    phantom.slices = 1;
    ImportFileToDatabase(phantom.write(installation.path("sent")).first(), false);
    const TStudyInfo ofArchive = Archive::Instance().Row(phantom.studyUid).value();
    ModificationOrder correction = order("Berg^Ole");
    correction.studyUid = correction.newStudyUid = phantom.studyUid;
    ASSERT_EQ(modify(correction).first, ModificationRun::Done);
    const auto hashOf = [&](const char* name) {
        const QByteArray text = phantom.studyUid.toUtf8() + "\n16\n" + name;
        return QCryptographicHash::hash(text, QCryptographicHash::Sha256).toHex();
    };
    const QString note = Archive::Instance().Box().studyFolder(phantom.studyUid) + ".corrected";
    const QByteArray written = contentOf(note), name = hashOf("OCONNOR^JEANPIERRE");
    ASSERT_TRUE(written.contains(name));
    WriteFile(note, QByteArray(written).replace(name, hashOf("O'CONNOR^JEAN-PIERRE")));
    EXPECT_FALSE(CorrectionNotes::Here().StoredAsOther(ofArchive));
}

// The whole first study is merged into another patient's. As long as that holds, repeats go there.
// Once one series is deleted and one split off, each must go its own way: the deleted one back to
// its own study and patient, the other to the study it was split into.
TEST_F(Modification, WhatWasMergedByMistakeIsTheFirstPatientsAgain) {
    Phantom other(Phantom::CT);
    other.patientName = "Berg^Ole";
    other.patientId = "77";
    for (const QString& file : other.write(installation.path("other"))) ImportFileToDatabase(file, false);
    ModificationOrder merge = order("Berg^Ole");
    merge.newStudyUid = other.studyUid;
    ASSERT_EQ(modify(merge).first, ModificationRun::Done);
    const auto sendAgain = [this] {
        for (const QString& file : std::as_const(sources)) EXPECT_NE(ImportFileToDatabase(file, false), "");
    };
    // Reads the ID from the first stored image. An empty text means that the series has no images
    // in this study.
    const auto patientOf = [](const QString& study, const QString& series) {
        const QList<TImageInfo> images = Archive::Instance().ImagesOf(study, series);
        return images.isEmpty() ? QString() : TdcmHdrObj(images[0].ImgFilename).ReadTagValue(Tag::PatientID);
    };
    sendAgain();
    EXPECT_FALSE(Archive::Instance().Row(first.studyUid)) << "they belong to the other study for now";

    // One series is deleted in the other study, and one is split off. That study's own images stay unchanged.
    ASSERT_TRUE(Archive::Instance().Delete(other.studyUid, first.seriesUid));
    ModificationOrder split = order(second.patientName);
    split.elements[1].text = second.patientId;
    split.studyUid = other.studyUid;
    split.newStudyUid = "1.2.3.4.5";
    split.series = {second.seriesUid};
    ASSERT_EQ(modify(split).first, ModificationRun::Done);
    sendAgain();
    EXPECT_EQ(patientOf(first.studyUid, first.seriesUid), first.patientId);
    EXPECT_EQ(patientOf("1.2.3.4.5", second.seriesUid), second.patientId);
    EXPECT_EQ(patientOf(other.studyUid, other.seriesUid), "77");
}

// Distinguishes what the device changes from what was corrected here. A plain repeat leaves the
// file alone, a new description from the device is taken over, and the corrected name stays in
// either case.
TEST_F(Modification, ADevicesOwnCorrectionKeepsTheNewName) {
    ASSERT_EQ(modify(order("Berg^Ole")).first, ModificationRun::Done);
    const QString place =
        Archive::Instance().Box().imageFile(first.studyUid, first.seriesUid, first.sopInstanceUid(0));
    QFile stored(place);
    ASSERT_TRUE(stored.open(QFile::ReadOnly));
    const QByteArray before = stored.readAll();
    ImportFileToDatabase(sources[0], false);
    stored.close();
    // Opened anew, because an import may put another file in its place, and the former handle
    // would go on reading the old content.
    ASSERT_TRUE(stored.open(QFile::ReadOnly));
    EXPECT_TRUE(stored.readAll() == before) << "a plain repeat changes nothing";

    first.seriesDescription = "Left knee";
    ImportFileToDatabase(first.write(installation.path("left"))[0], false);
    const TdcmHdrObj after(place);
    EXPECT_EQ(after.ReadTagValue(Tag::SeriesDescription), "Left knee");
    EXPECT_EQ(after.ReadTagValue(Tag::PatientName), "Berg^Ole");

    // A value that was changed in one image alone stays in that image.
    ModificationOrder single = order("Berg^Ole");
    // Limits the order to one file, so this comment is a matter of that image and not of its
    // series.
    single.files = {place};
    single.elements = {{Tag::ImageComments, "Comment", "Mine"}};
    ASSERT_EQ(modify(single).first, ModificationRun::Done);
    ImportFileToDatabase(sources[0], false);
    EXPECT_EQ(TdcmHdrObj(place).ReadTagValue(Tag::ImageComments), "Mine");
}

namespace {

// A study that its device and people here give to one patient and the other.
struct DisputedStudy {
    using Patient = std::pair<QString, QString>;
    const Patient anna{"Phantom^Anna", "PH-0001"}, ole{"Berg^Ole", "77"};
    const QString folder;
    Phantom phantom{Phantom::CT};
    // Follows the study through corrections that change its UID, while phantom.studyUid stays the
    // one under which the device sends. It takes its value from phantom and must therefore be
    // declared after it.
    QString uid = phantom.studyUid;

    // Sends the images as the device would, with the given patient and the original UIDs. Placing
    // a file and entering its rows are separate steps here, and both must succeed.
    void Send(const Patient& patient) {
        std::tie(phantom.patientName, phantom.patientId) = patient;
        const QString box = Archive::Instance().Box().folder();
        for (const QString& file : phantom.write(folder)) {
            const auto placed = PlaceFile(file, {box, false, false, {phantom.studyUid}});
            EXPECT_TRUE(placed && EnterRows(*placed)) << "refused";
        }
    }
    // Corrects the study here, under the UID it has at the moment. Without a new UID it keeps that
    // one; otherwise uid is updated, so that the next correction and Name() find the study.
    void Correct(const Patient& patient, const QString& newUid = {}) {
        const ModificationOrder order{.studyUid = uid,
                                      .newStudyUid = newUid.isEmpty() ? uid : newUid,
                                      .series = {},
                                      .elements = {{Tag::PatientName, "Patient's name", patient.first},
                                                   {Tag::PatientID, "Patient ID", patient.second}},
                                      .characterSet = {},
                                      .newUids = {}};
        EXPECT_EQ(modify(order).first, ModificationRun::Done);
        uid = order.newStudyUid;
    }
    // The name in all images; several when they differ.
    std::string Name() const {
        QSet<QString> names;
        for (const TImageInfo& image : Archive::Instance().ImagesOf(uid, phantom.seriesUid))
            names << TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientName);
        return names.values().join(", ").toStdString();
    }
};

}  // namespace

// Somebody takes a correction back. Later the device makes the same one.
TEST_F(Modification, ADeviceCanCorrectAStudyToAPatientWhoWasTakenBackHere) {
    // Taking a correction back once or twice must give the same result. In between, ole was a name
    // given here and withdrawn. When the device then sends ole itself, that is new information and
    // counts. Only when this is corrected to anna as well does the device's ole lead to anna.
    for (const int times : {1, 2}) {
        DisputedStudy study{.folder = installation.path("sent")};
        study.Send(study.anna);
        for (int i = 0; i < times; ++i) {
            study.Correct(study.ole);
            study.Correct(study.anna);
        }
        study.Send(study.ole);
        EXPECT_EQ(study.Name(), "Berg^Ole") << times;
        study.Correct(study.anna);
        study.Send(study.ole);
        EXPECT_EQ(study.Name(), "Phantom^Anna") << "what the device itself has said is corrected for good";
    }
}

TEST_F(Modification, AStudyThatBecomesAnotherOneIsFoundByAllItsNames) {
    DisputedStudy study{.folder = installation.path("sent")};
    study.Send(study.anna);
    study.Correct(study.ole);
    // Here anna comes back together with a new study UID. The device still sends ole under the
    // former UID, and this name, too, must lead to the renumbered study with anna's name.
    study.Correct(study.anna, "1.2.3.4.5");
    study.Send(study.ole);
    EXPECT_EQ(study.Name(), "Phantom^Anna");
}

// Gives the first series a new UID and sends the files with the former one again. They must be
// recognised as the same series, also after a further move to another study, or else the images
// would be stored twice.
TEST_F(Modification, ARenumberedSeriesStaysOne) {
    ModificationOrder renumber = order("Berg^Ole");
    renumber.series = {first.seriesUid};
    renumber.newUids = {{first.seriesUid, "1.2.3.4.6"}};
    ASSERT_EQ(modify(renumber).first, ModificationRun::Done);
    for (const QString& file : std::as_const(sources)) EXPECT_NE(ImportFileToDatabase(file, false), "");
    EXPECT_EQ(Archive::Instance().ImagesOf(first.studyUid, "1.2.3.4.6").size(), 4);
    EXPECT_EQ(objects().size(), 10);

    // The series is also recognised after it has moved to another study.
    ModificationOrder split = order("Berg^Ole");
    split.series = {"1.2.3.4.6"};
    split.newStudyUid = "1.2.3.4.7";
    ASSERT_EQ(modify(split).first, ModificationRun::Done);
    for (const QString& file : std::as_const(sources)) EXPECT_NE(ImportFileToDatabase(file, false), "");
    EXPECT_EQ(Archive::Instance().ImagesOf("1.2.3.4.7", "1.2.3.4.6").size(), 4);
    EXPECT_EQ(objects().size(), 10);
    // Turns the split round, so that the series returns to its first study before the next part.
    split.studyUid = split.newStudyUid;
    split.newStudyUid = first.studyUid;
    ASSERT_EQ(modify(split).first, ModificationRun::Done);

    // Images that have got new UIDs throughout can come a second time, in a study of their own.
    ModificationOrder renew = order("Berg^Ole");
    renew.newStudyUid = "1.2.3.4.5";
    renew.makeNewUids = true;
    ASSERT_EQ(modify(renew).first, ModificationRun::Done);
    for (const QString& file : std::as_const(sources)) EXPECT_NE(ImportFileToDatabase(file, false), "");
    // Ten renewed objects and ten as they were sent. With new UIDs throughout, the repeats are not
    // matched with the stored images and come back under their original patient.
    EXPECT_EQ(objects().size(), 20);
    EXPECT_EQ(Archive::Instance().Row(first.studyUid)->PatientID, first.patientId);
}

// Describes the whole study, then the first series together with a new UID, then the second
// series. The renumbered series must keep "Hip" and take neither the earlier text of the study nor
// the later one of its neighbour.
TEST_F(Modification, ARenumberedSeriesKeepsItsOwnTexts) {
    const auto describe = [this](const QString& series, const QString& text) {
        ModificationOrder texts = order(first.patientName);
        texts.elements = {{Tag::StudyDescription, "Description", text}};
        if (!series.isEmpty()) texts.series = {series};
        if (series == first.seriesUid) texts.newUids = {{series, "1.2.3.4.6"}};
        EXPECT_EQ(modify(texts).first, ModificationRun::Done);
    };
    describe({}, "Knee");
    describe(first.seriesUid, "Hip");
    describe(second.seriesUid, "Foot");
    for (const TImageInfo& image : Archive::Instance().ImagesOf(first.studyUid, "1.2.3.4.6"))
        EXPECT_EQ(TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::StudyDescription), "Hip");
}

// A colleague or a failing disc can damage the note that tells how a study was made anonymous.
TEST_F(Modification, WithoutItsNoteAnAnonymousStudyTakesNothing) {
    ModificationOrder anonymous = order("Anonymous^1");
    anonymous.anonymizer.emplace();
    ASSERT_EQ(modify(anonymous).first, ModificationRun::Done);
    QFile note(Archive::Instance().Box().studyFolder(first.studyUid) + ".corrected");
    // Half a note no longer tells how the study was made anonymous. A late image could not be
    // treated the same way and must be refused, or it would bring the patient's name into the
    // study.
    ASSERT_TRUE(note.resize(note.size() / 2));
    first.slices = 5;
    const QString late = first.write(installation.path("late")).last();
    EXPECT_EQ(ImportFileToDatabase(late, false), "");
    EXPECT_EQ(objects().size(), 10);
    ASSERT_TRUE(Archive::Instance().Delete(first.studyUid));
    // With the study its damaged note is gone as well, so the same image is accepted again.
    EXPECT_NE(ImportFileToDatabase(late, false), "");
}

TEST_F(Modification, NothingNamesThePatientOfAnAnonymousStudy) {
    // Gives the study a second name first, so that there are two former names to forget, in the
    // images as well as in the notes.
    ASSERT_EQ(modify(order("Sorokina^Anna")).first, ModificationRun::Done);
    TdcmHdrObj document;
    for (const auto& [tag, value] : {std::pair{Tag::SOPClassUID, QString("1.2.840.10008.5.1.4.1.1.104.1")},
                                     {Tag::SOPInstanceUID, first.seriesUid + ".88"},
                                     {Tag::StudyInstanceUID, first.studyUid},
                                     {Tag::SeriesInstanceUID, first.seriesUid + ".8"},
                                     {Tag::Modality, QString("DOC")},
                                     {Tag::PatientName, first.patientName},
                                     {Tag::PatientID, first.patientId}})
        document.AddTag(tag, value.toLatin1());
    // The name stands inside the document, where changing DICOM elements does not reach it. So
    // somebody has to decide whether such a document is deleted or kept.
    document.AddTag(Tag::EncapsulatedDocument, "%PDF Phantom^Anna", "OB");
    document.SetWriteWithPreamble(true);
    const QString letter = installation.path("letter.dcm");
    ASSERT_TRUE(document.SaveAsDicom(letter));

    ModificationOrder anonymous = order("Anonymous^1");
    // Removes the patient ID from the order. Which ID the study then has is read from its row
    // further down.
    anonymous.elements.removeLast();
    anonymous.anonymizer.emplace();
    const QString arrived = ImportFileToDatabase(letter, false);
    EXPECT_EQ(modify(anonymous).first, ModificationRun::Question) << "nobody was asked about this document";
    // The result of the import names the stored document, and listing it in the order answers the
    // question in advance.
    anonymous.deleted = {arrived};
    ASSERT_EQ(modify(anonymous).first, ModificationRun::Done);
    // The deleted letter must not return by being sent once more.
    EXPECT_EQ(ImportFileToDatabase(letter, false), "");
    // Goes through every file in the box, hidden ones included, and not just the images: the notes
    // beside the studies must not have the names either.
    for (QDirIterator files(Archive::Instance().Box().folder(), QDir::Files | QDir::Hidden,
                            QDirIterator::Subdirectories);
         files.hasNext();) {
        QFile content(files.next());
        ASSERT_TRUE(content.open(QFile::ReadOnly));
        const QByteArray bytes = content.readAll();
        for (const char* name : {"Sorokina", "Phantom^Anna", "PH-0001"})
            EXPECT_FALSE(bytes.contains(name)) << name << " in " << content.fileName().toStdString();
    }

    const QString id = Archive::Instance().Row(first.studyUid)->PatientID;
    ModificationOrder renamed = order("Anonymous^2");
    renamed.elements.removeLast();
    ASSERT_EQ(modify(renamed).first, ModificationRun::Done);
    // A document with the name and ID of the anonymous study itself reveals nobody and is
    // therefore accepted, unlike the letter.
    document.AddTag(Tag::PatientName, "Anonymous^2");
    document.AddTag(Tag::PatientID, id.toLatin1());
    ASSERT_TRUE(document.SaveAsDicom(installation.path("own.dcm")));
    EXPECT_NE(ImportFileToDatabase(installation.path("own.dcm"), false), "") << "made of the anonymous study";

    // Once it is decided that documents are kept, the letter refused before is accepted.
    anonymous.keepDocuments = true;
    ASSERT_EQ(modify(anonymous).first, ModificationRun::Done);
    EXPECT_NE(ImportFileToDatabase(letter, false), "");
}

TEST_F(Modification, ADamagedImageIsNamedAndCanGo) {
    const QMap<QString, QString> before = objects();
    // Cuts the file off after 200 bytes. It is image 3 counted from 0 in the second series, so the
    // question has to call it "Series 2, image 4".
    QFile::resize(before[second.sopInstanceUid(3) + ".dcm"], 200);
    ModificationRun run;
    std::pair<ModificationRun::Outcome, QString> result;
    QEventLoop loop;
    QObject::connect(&run, &ModificationRun::Finished, [&](auto outcome, const QString& text) {
        result = {outcome, text};
        loop.quit();
    });
    run.Start(order("Berg^Ole"));
    loop.exec();
    EXPECT_EQ(result.first, ModificationRun::Question);
    EXPECT_TRUE(result.second.endsWith("Series 2, image 4")) << result.second.toStdString();
    // While the question is open nothing may have changed: the images still have the former ID,
    // and no folder of unfinished copies remains.
    EXPECT_EQ(TdcmHdrObj(before.first()).ReadTagValue(Tag::PatientID), first.patientId);
    EXPECT_FALSE(QDir(Archive::Instance().Box().folder() + ".modified").exists());

    // Continues the same run without the damaged image. It reports through the same signal again,
    // which is why the test keeps the run and the connection and does not use modify().
    run.GoOn();
    loop.exec();
    EXPECT_EQ(result.first, ModificationRun::Done) << result.second.toStdString();
    EXPECT_EQ(objects().size(), before.size() - 1);
    EXPECT_EQ(Archive::Instance().ImagesOf(second.studyUid, second.seriesUid).size(), 3);
    EXPECT_EQ(TdcmHdrObj(before.first()).ReadTagValue(Tag::PatientID), "77");
}

// Leaves two runs with former files. The first has no objects.json and counts as done, so it is
// erased. The second has a list that cannot be read, so its files are kept.
TEST_F(Modification, TheNextStartErasesFormerNames) {
    const QString runs = Archive::Instance().Box().folder() + ".modified/";
    for (const char* run : {"1/old", "2/old"}) {
        QDir().mkpath(runs + run);
        ASSERT_TRUE(QFile::copy(sources.first(), runs + run + "/0"));
    }
    QFile unreadable(runs + "2/objects.json");
    ASSERT_TRUE(unreadable.open(QFile::WriteOnly) && unreadable.write("{\"obj") > 0);
    unreadable.close();
    const QString ofEarlierVersions = Archive::Instance().Box().folder() + ".corrected";
    ASSERT_TRUE(QDir().mkpath(ofEarlierVersions));
    openArchive();
    EXPECT_FALSE(QFileInfo::exists(ofEarlierVersions));
    EXPECT_FALSE(QFileInfo::exists(runs + "1")) << "that correction was done";
    EXPECT_TRUE(QFileInfo::exists(runs + "2/old/0")) << "nobody knows where it belongs";
}

// A colleague corrects the study again before the killed program is started again.
TEST_F(Modification, WhatAKilledProgramLeftUndoesNoLaterCorrection) {
    ASSERT_EQ(modify(order("Berg^Ole")).first, ModificationRun::Done);
    const ImageBox box = Archive::Instance().Box();
    const QString file = box.imageFile(second.studyUid, second.seriesUid, second.sopInstanceUid(0)),
                  run = box.folder() + ".modified/1/";
    // The image as it was before the correction. It is placed among the leftovers as if a killed
    // run still had to put it in its place.
    const QString former = second.write(installation.path("former"))[0];
    ASSERT_TRUE(QDir().mkpath(run + "old") && QFile::copy(former, run + "0.dcm"));
    QFile list(run + "objects.json");
    // The list holds paths relative to the box folder, so the leading part is cut off.
    const QByteArray name = file.mid(box.folder().size()).toUtf8();
    ASSERT_TRUE(list.open(QFile::WriteOnly));
    list.write("{\"objects\":[[\"" + name + "\",\"0.dcm\",\"" + name + "\",1]]}");
    list.close();
    // The next start erases the run's folder, list included. The copy serves to set up the same
    // leftovers again for the second part.
    list.copy(installation.path("list"));
    openArchive();
    // The stored file comes from a later correction and must win over the copy that the killed run
    // left.
    EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientID), "77");
    EXPECT_FALSE(QFileInfo::exists(run));

    // What a killed program has left must not keep the next one from starting either.
    ASSERT_TRUE(QFile::resize(box.studyFolder(second.studyUid) + ".corrected", 10));
    ASSERT_TRUE(QDir().mkpath(run + "old") && QFile::copy(file, run + "0.dcm") &&
                QFile::copy(installation.path("list"), list.fileName()));
    openArchive();
    EXPECT_EQ(objects().size(), 10);
    EXPECT_EQ(Archive::Instance().ImagesOf(second.studyUid, second.seriesUid).size(), 4);
}

// Kills a program in the middle of corrections, twenty times over, and lets the next start clean
// up. No fixture is used, because the archive must be open just in the child processes and not in
// this one.
TEST(KilledModification, LeavesEachImageOnceUnderOneName) {
    const TestInstallation installation;
    Phantom phantom(Phantom::CT);
    phantom.slices = 12;
    const QStringList files = phantom.write(installation.path("source"));
    // Waits until the copies take their places. From then on the next start has to finish the correction.
    // False when this never happens.
    const auto copiesTakeTheirPlaces = [&] {
        // Looks for objects.json every 100 microseconds for up to 60 seconds. The short interval
        // matters, as the phase in which the file exists soon passes.
        for (const QDeadlineTimer end(60'000); !end.hasExpired(); usleep(100))
            if (QDirIterator(installation.path(), {"objects.json"}, QDir::Files | QDir::Hidden,
                             QDirIterator::Subdirectories)
                    .hasNext())
                return true;
        return false;
    };
    ASSERT_EQ(wait(run([&] {
                  for (const QString& file : files) ImportFileToDatabase(file, false);
                  return 0;
              })),
              0);
    for (int round = 0; round < 20; ++round) {
        const pid_t program = run([&] {
            // Gives one new ID after the other until the process is killed, so that a correction
            // is under way at almost any moment.
            for (int name = 0;; ++name)
                modify({.studyUid = phantom.studyUid,
                        .newStudyUid = phantom.studyUid,
                        .series = {},
                        .elements = {{Tag::PatientID, "Patient ID", QString::number(name)}},
                        .characterSet = {},
                        .newUids = {}});
            // Not reached, but it gives the lambda the int result that run() passes to _exit().
            return 0;
        });
        // Odd rounds kill after 30 to 250 milliseconds at random and so hit any phase. Even rounds
        // aim at the phase in which the copies take their places.
        if (round % 2)
            usleep(useconds_t(QRandomGenerator::global()->bounded(30'000, 250'000)));
        else
            EXPECT_TRUE(copiesTakeTheirPlaces()) << "in round " << round;
        kill(program, SIGKILL);
        wait(program);
        // Opening the archive in this process finishes or discards what was left. Result 1 means a
        // missing row or a wrong number of images, and 2 an image whose ID differs from the row's.
        ASSERT_EQ(wait(run([&] {
                      const std::optional<TStudyInfo> row = Archive::Instance().Row(phantom.studyUid);
                      const QList<TImageInfo> images =
                          Archive::Instance().ImagesOf(phantom.studyUid, phantom.seriesUid);
                      if (!row || images.size() != files.size()) return 1;
                      for (const TImageInfo& image : images)
                          if (TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientID) != row->PatientID)
                              return 2;
                      return 0;
                  })),
                  0)
            << "after round " << round;
    }
}

// The device repeats its images and adds some while the study is corrected and moved.
TEST(KilledModification, WhatComesLaterFindsItsStudy) {
    const TestInstallation installation;
    Phantom phantom(Phantom::CT);
    phantom.slices = 8;
    const QStringList files = phantom.write(installation.path("source"));
    const QString studies[] = {phantom.studyUid, "1.2.3.4.5"};
    const auto send = [&](qsizetype count) {
        for (const QString& file : files.first(count)) ImportFileToDatabase(file, false);
        return 0;
    };
    ASSERT_EQ(wait(run([&] { return send(4); })), 0);
    for (int round = 0; round < 20; ++round) {
        // This process corrects and moves the study without end. The move depends on where the
        // study is: names 0, 3, 6 and so on take it to the other UID, the rest leave it there. So
        // each round begins with a move, whatever the last one left.
        const pid_t program = run([&] {
            for (int name = 0;; ++name) {
                const bool isMoved = Archive::Instance().Row(studies[1]).has_value();
                modify({.studyUid = studies[isMoved],
                        .newStudyUid = studies[name % 3 == 0 ? !isMoved : isMoved],
                        .series = {},
                        .elements = {{Tag::PatientID, "Patient ID", QString::number(name)}},
                        .characterSet = {},
                        .newUids = {}});
            }
            return 0;
        });
        // Sends at the same time from a process of its own, between four and eight images
        // depending on the round: four repeats and up to four new ones, under the original study
        // UID.
        const pid_t device = run([&] { return send(4 + round % 5); });
        usleep(useconds_t(QRandomGenerator::global()->bounded(30'000, 250'000)));
        kill(program, SIGKILL);
        wait(program);
        // In odd rounds the device's import is killed too; in even ones it may finish after the
        // correcting program has died.
        if (round % 2) kill(device, SIGKILL);
        wait(device);
        ASSERT_EQ(wait(run([&] {
                      // Sends the complete series first, so that images which an interrupted
                      // import did not store are there. After that all eight are expected.
                      send(8);
                      const QString study = studies[Archive::Instance().Row(studies[1]).has_value()];
                      const std::optional<TStudyInfo> row = Archive::Instance().Row(study);
                      // The index picks the other one of the two UIDs. The study must exist under
                      // exactly one of them, otherwise the result is 1. A wrong number of images
                      // gives 2, and an ID that differs from the row's gives 3.
                      if (!row || Archive::Instance().Row(studies[study == studies[0]])) return 1;
                      const QList<TImageInfo> images = Archive::Instance().ImagesOf(study, phantom.seriesUid);
                      if (images.size() != files.size()) return 2;
                      for (const TImageInfo& image : images)
                          if (TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientID) != row->PatientID)
                              return 3;
                      return 0;
                  })),
                  0)
            << "after round " << round;
    }
}
