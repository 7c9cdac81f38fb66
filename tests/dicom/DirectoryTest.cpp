/*
 * Builds DICOMDIR files from generated images and checks what comes back from them. Most tests
 * fill the directory of a Disc, write it into a temporary folder and load it with a fresh
 * TdcmDirObj, so that nothing can be remembered from the making. Both sides are then compared as
 * lists of patients, studies, series and files. Other tests break the file or the input on
 * purpose, or hand the result to the programs dciodvfy and dcmmkdir, which must be installed. The
 * keys for lookups are not bare UIDs: a study's has a "1" behind it and a series' a "2".
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>

#include "dicom/DcmDirObj.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// A disc in the making: a folder with a DICOMDIR.
class Disc {
public:
    TdcmDirObj directory;
    // Collects the notifications of the directory, so that tests can count warnings or demand that
    // there are none.
    QStringList messages;

    Disc() {
        QDir().mkpath(path(""));
        // The handler holds a pointer to this object, so a Disc must stay where it was made and
        // not be copied or moved.
        directory.OnNotification = [this](const QString& message) { messages << message; };
    }
    QString path(const QString& name) const { return m_installation.path("disc/" + name); }

    // Adds one file under the given file ID and tells whether the directory took it. The file
    // itself is not touched.
    bool add(const QString& file, const QString& id) {
        TdcmHdrObj header(file);
        return directory.AddDatasetToDir(header, id);
    }
    // Writes the images of a phantom into a folder of the disc and adds them all.
    void add(const Phantom& phantom, const QString& folder) {
        const QStringList files = phantom.write(path(folder));
        // File IDs separate their parts with backslashes and allow no dot, so the ending of the
        // file name is left out.
        for (const QString& file : files)
            EXPECT_TRUE(add(file, folder + '\\' + QFileInfo(file).completeBaseName()));
        // Renaming makes the files match their IDs. It has to wait until all are added, because
        // add() reads each file under its first name.
        for (const QString& file : files)
            QFile::rename(file, path(folder + '/' + QFileInfo(file).completeBaseName()));
    }
    // Returns the path even when writing fails. The failure is noted, and the test goes on to its
    // own checks.
    QString write() {
        EXPECT_TRUE(directory.WriteToFile(path("DICOMDIR")));
        return path("DICOMDIR");
    }

private:
    TestInstallation m_installation;
};

// Runs a program and returns all that it printed. A program that is missing, hangs or ends with an
// error code fails the test.
QByteArray output(const QString& program, const QStringList& arguments) {
    QProcess process;
    // Error messages usually go to the error channel, so both channels are merged, or the callers
    // would search in vain for them.
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    EXPECT_TRUE(process.waitForFinished()) << program.toStdString();
    EXPECT_EQ(process.exitCode(), 0) << program.toStdString();
    return process.readAll();
}

// Gives one line for each image, with its patient, study, series and referenced file ID
// (0004,1500). Two directories with equal lists have the same structure in the same order.
QStringList tree(const TdcmDirObj& directory) {
    QStringList lines;
    for (const QString& patient : directory.GetListOfPatIDs())
        for (const QString& study : directory.GetListOfStudyUIDs(patient))
            for (const QString& series : directory.GetListOfSeriesUIDs(patient, study))
                for (const QString& image : directory.GetListOfSOPUIDs(patient, study, series))
                    lines << patient + ' ' + study + ' ' + series + ' ' +
                                 directory.GetImgLevelTags(patient, study, series, image)
                                     ->ReadTagValue(0x0004, 0x1500);
    return lines;
}

}  // namespace

TEST(Directory, IsReadBackAsWritten) {
    Disc disc;
    Phantom ct(Phantom::CT), mr(Phantom::MR), other(Phantom::CT);
    ct.slices = 3;
    ct.patientName = QString::fromUtf8("Müller^Änne");
    // The MR images join the study of the CT. They need the same patient name as well, since
    // another name under the same ID would count as another person.
    mr.studyUid = ct.studyUid;
    mr.patientName = ct.patientName;
    other.patientId = "PH-0002";
    disc.add(ct, "CT");
    disc.add(mr, "MR");
    disc.add(other, "OTHER");
    const QString file = disc.write();
    EXPECT_EQ(disc.messages, QStringList());

    TdcmDirObj read;
    ASSERT_TRUE(read.LoadFromFile(file));
    EXPECT_EQ(tree(read), tree(disc.directory));
    // Three CT slices were asked for; the other two phantoms have five by default.
    EXPECT_EQ(tree(read).size(), 3 + 5 + 5);
    EXPECT_EQ(read.GetListOfPatIDs(), QStringList({"PH-0001", "PH-0002"}));
    EXPECT_EQ(read.GetPatLevelTags("PH-0001")->ReadTagValue(0x0010, 0x0010), ct.patientName);
    // With true, the tags of the study also hold those of its patient, such as the name, but the
    // record type stays that of the study.
    TdcmHdrObj* study = read.GetStudyLevelTags("PH-0001", ct.studyUid + '1', true);
    ASSERT_NE(study, nullptr);
    EXPECT_EQ(study->ReadTagValue(0x0010, 0x0010), ct.patientName);
    EXPECT_EQ(study->ReadTagValue(0x0004, 0x1430), "STUDY");
}

// A validator finds no error, and DCMTK can add a patient to the DICOMDIR.
TEST(Directory, IsSoundForOthers) {
    Disc disc;
    disc.add(Phantom(Phantom::CT), "CT");
    const QString file = disc.write();
    const QByteArray verdict = output("dciodvfy", {file});
    // The validator must recognise the file as a directory. Without this, output about something
    // else entirely would pass for a lack of errors.
    EXPECT_TRUE(verdict.contains("BasicDirectory") && !verdict.contains("Error")) << verdict.toStdString();

    Phantom next(Phantom::MR);
    next.patientId = "PH-0003";
    next.slices = 1;
    // The file gets a short name in capitals without an ending, because dcmmkdir makes the file ID
    // from the path.
    QFile::rename(next.write(disc.path("MORE"))[0], disc.path("MORE/IM1"));
    // The option +A adds to the DICOMDIR that +D names, and +id gives the folder in which MORE/IM1
    // is looked up. An empty output means that there was no complaint.
    EXPECT_EQ(output("dcmmkdir", {"+A", "-Pgp", "+D", file, "+id", disc.path(""), "MORE/IM1"}), "");
    TdcmDirObj read;
    ASSERT_TRUE(read.LoadFromFile(file));
    // Five CT images of our own and the one that dcmmkdir added.
    EXPECT_EQ(tree(read).size(), 6);
}

TEST(Directory, TellsHowManyFramesAFilmHas) {
    Disc disc;
    Phantom clip(Phantom::UltrasoundClip);
    disc.add(clip, "CLIP");
    TdcmDirObj read;
    ASSERT_TRUE(read.LoadFromFile(disc.write()));
    // With an empty list, value(0) gives an empty text instead of reaching beyond the list's end.
    const QString patient = read.GetListOfPatIDs().value(0),
                  study = read.GetListOfStudyUIDs(patient).value(0),
                  series = read.GetListOfSeriesUIDs(patient, study).value(0),
                  image = read.GetListOfSOPUIDs(patient, study, series).value(0);
    const TdcmHdrObj* record = read.GetImgLevelTags(patient, study, series, image);
    ASSERT_TRUE(record);
    // The clip is a single file whose slices are its frames, and their number must be found in the
    // record without opening the image.
    EXPECT_EQ(record->ReadTagValue(0x0028, 0x0008), QString::number(clip.slices));
}

// Each kind of object gets the record that other programs look for, with the keys that it must have.
TEST(Directory, KnowsAllKindsOfObjects) {
    // Each first text is the end of a SOP class UID, put behind "1.2.840.10008.5.1.4.1.1." below.
    // "66.4" and "66.1" stand beside "66" because their UIDs begin alike but need different
    // records.
    const std::pair<const char*, const char*> kinds[] = {
        {"2", "IMAGE"},
        {"66.4", "IMAGE"},
        {"481.2", "RT DOSE"},
        {"481.3", "RT STRUCTURE SET"},
        {"481.5", "RT PLAN"},
        {"9.1.1", "WAVEFORM"},
        {"88.59", "KEY OBJECT DOC"},
        {"88.11", "SR DOCUMENT"},
        {"104.1", "ENCAP DOC"},
        {"66.1", "REGISTRATION"},
        {"66", "RAW DATA"},
    };
    Disc disc;
    QStringList types;
    int number = 0;
    for (const auto& [sopClass, type] : kinds) {
        TdcmHdrObj object;
        // Every object gets its own UID, as all of them lie in the same study and series.
        const QByteArray uid = "1.2.3." + QByteArray::number(++number);
        object.AddTag(0x0008, 0x0016, QByteArray("1.2.840.10008.5.1.4.1.1.") + sopClass);
        object.AddTag(0x0008, 0x0018, uid);
        object.AddTag(0x0008, 0x0008, "ORIGINAL\\PRIMARY");
        object.AddTag(0x0010, 0x0010, "Holm^Ida");
        object.AddTag(0x0010, 0x0020, "7");
        object.AddTag(0x0020, 0x000D, "1.2.3");
        object.AddTag(0x0020, 0x0010, "1");
        object.AddTag(0x0020, 0x000E, "1.2.4");
        // Some records have keys of their own: the completion and verification flags for
        // structured reports, the MIME type for encapsulated documents, and a coded title. Every
        // object gets all of them, so that one loop serves all kinds.
        object.AddTag(0x0040, 0xA491, "COMPLETE");
        object.AddTag(0x0040, 0xA493, "UNVERIFIED");
        object.AddTag(0x0042, 0x0012, "application/pdf");
        TdcmHdrObj* title = object.AddSequence({0x0040, 0xA043})->AddItem();
        title->AddTag(0x0008, 0x0100, "113000");
        title->AddTag(0x0008, 0x0102, "DCM");
        title->AddTag(0x0008, 0x0104, "Of Interest");
        ASSERT_TRUE(disc.directory.AddDatasetToDir(object, "OBJ" + QString::number(number))) << sopClass;
        types << type;
    }
    TdcmDirObj read;
    ASSERT_TRUE(read.LoadFromFile(disc.write()));
    QStringList found;
    // The study UID 1.2.3 is asked for as 1.2.31, and the series UID 1.2.4 as 1.2.42.
    for (const QString& key : read.GetListOfSOPUIDs("7", "1.2.31", "1.2.42"))
        found << read.GetImgLevelTags("7", "1.2.31", "1.2.42", key)->ReadTagValue(0x0004, 0x1430);
    // The order counts too: the records must come back in the order in which the objects were
    // added.
    EXPECT_EQ(found, types);
    const QByteArray verdict = output("dciodvfy", {disc.path("DICOMDIR")});
    EXPECT_FALSE(verdict.contains("Error")) << verdict.toStdString();
}

TEST(Directory, AStudyWithoutDateIsAsOldAsTheImagesOfItsDevice) {
    Disc disc;
    Phantom ct(Phantom::CT);
    ct.studyDate = ct.studyId = "";
    ct.slices = 3;
    const QStringList files = ct.write(disc.path("CT"));
    // The first image is a capture of today.
    const std::pair<const char*, const char*> dates[] = {
        {"1.2.840.10008.5.1.4.1.1.7", "20260101"}, {"", "20070305"}, {"", "20070304"}};
    for (int i = 0; i < 3; ++i) {
        TdcmHdrObj image(files[i]);
        // The empty text means that the image keeps its own class. The first one alone becomes a
        // secondary capture.
        if (*dates[i].first) image.AddTag({0x0008, 0x0016}, dates[i].first);
        // Removes the dates of creation, series, acquisition and content that the phantom wrote,
        // so that the date set next is the only one to go by.
        for (const int element : {0x0012, 0x0021, 0x0022, 0x0023}) image.DeleteTag(0x0008, element);
        image.AddTag({0x0008, i == 0 ? 0x0012 : 0x0022}, dates[i].second);
        EXPECT_TRUE(disc.directory.AddDatasetToDir(image, "CT\\IM" + QString::number(i)));
    }
    const TdcmHdrObj* study = disc.directory.GetStudyLevelTags("PH-0001", ct.studyUid + '1', false);
    ASSERT_TRUE(study);
    // The third image is the oldest, so the date must still move back after the study's record was
    // made. The date of the capture, 20260101, does not count.
    EXPECT_EQ(study->ReadTagValue(0x0008, 0x0020), "20070304");
    // The study ID was empty in the images. Whatever the record holds must fit the 16 characters
    // of its VR, SH.
    EXPECT_LE(study->ReadTagValue(0x0020, 0x0010).size(), 16);
}

TEST(Directory, InventsOneIdForEachPerson) {
    Disc disc;
    Phantom first(Phantom::CT), second(Phantom::CT), nameless(Phantom::MR);
    second.patientName = "Other^Person";  // the ID is the same as the first patient's
    nameless.patientId = "";
    disc.add(first, "A");
    disc.add(second, "B");
    disc.add(nameless, "C");
    // The first patient keeps the ID. The second has the same ID but another name, and the third
    // has none, so both get invented ones, numbered in the order of their coming.
    EXPECT_EQ(disc.directory.GetListOfPatIDs(), QStringList({"PH-0001", "PATID1", "PATID2"}));
    // Fifteen images were added, but the messages do not repeat for every slice.
    EXPECT_EQ(disc.messages.size(), 2);
}

TEST(Directory, APatientWhoIsWrittenInSeveralWaysIsOne) {
    Disc disc;
    Phantom phantom(Phantom::CT);
    phantom.patientId = "77";
    phantom.slices = 1;
    // The first two are one person: case and trailing carets do not count, and a missing birth
    // date contradicts nothing. The third has another birth date and the fourth another name, so
    // each becomes a new patient.
    const std::pair<const char*, const char*> people[] = {
        {"Doe^John", ""}, {"DOE^JOHN^^^", "19600229"}, {"Doe^John", "19610301"}, {"Doe^Jane", ""}};
    int folder = 0;
    for (const auto& [name, birth] : people) {
        phantom.patientName = name;
        phantom.birthDate = birth;
        // The first two share a study, which shows that they really meet in one patient. The later
        // ones need their own, since a study belongs to one patient.
        if (folder >= 2) phantom.studyUid += QString::number(folder);
        phantom.seriesUid += QString::number(folder);
        disc.add(phantom, QString("F%1").arg(++folder));
    }
    EXPECT_EQ(disc.directory.GetListOfPatIDs(), QStringList({"77", "PATID1", "PATID2"}));
    // The record was made without a birth date, and the second way of writing the patient filled
    // it in.
    EXPECT_EQ(disc.directory.GetPatLevelTags("77")->ReadTagValue(0x0010, 0x0030), "19600229");
    EXPECT_EQ(disc.directory.GetListOfStudyUIDs("77").size(), 1);
}

TEST(Directory, KeepsPeopleOfOneIdApart) {
    // Other programs write a record for each patient, even when two have the same ID.
    Disc disc;
    int folder = 0;
    for (const char* name : {"Holm^Ida", "Berg^Maja", "Holm^Ida"}) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = name;
        // The IDs are "H", "B" and "H". With one letter each they all take two bytes in the file,
        // the letter and a blank.
        phantom.patientId = QString(name).left(1);
        phantom.slices = 1;
        disc.add(phantom, QString("F%1").arg(++folder));
    }
    QFile file(disc.write());
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    QByteArray bytes = file.readAll();
    // This is the head of Patient ID (0010,0020) in explicit little-endian form: tag, VR "LO" and
    // length 2. The size is given because the zero bytes would otherwise end the text at once.
    const QByteArray element("\x10\0\x20\0LO\x02\0", 8);
    // Behind the 8 bytes of the head comes the letter, which is replaced by "7" to give both
    // people the same ID. The length of the file does not change, so the offsets between its
    // records stay valid.
    for (qsizetype at = bytes.indexOf(element); at >= 0; at = bytes.indexOf(element, at + 1))
        bytes[at + 8] = '7';
    file.seek(0);
    file.write(bytes);
    file.close();

    TdcmDirObj read;
    ASSERT_TRUE(read.LoadFromFile(file.fileName()));
    QStringList people;
    for (const QString& patient : read.GetListOfPatIDs())
        for (const QString& study : read.GetListOfStudyUIDs(patient))
            people << read.GetStudyLevelTags(patient, study, true)->ReadTagValue(0x0010, 0x0010);
    // The two studies of Holm^Ida are listed together under one patient. Berg^Maja stays a patient
    // of her own, although the file now gives both the ID "7".
    EXPECT_EQ(people, QStringList({"Holm^Ida", "Holm^Ida", "Berg^Maja"}));
    EXPECT_EQ(read.GetListOfPatIDs().size(), 2);
}

TEST(Directory, RefusesObjectsWithoutUids) {
    Disc disc;
    int errors = 0;
    disc.directory.OnError = [&](TdcmDirObj*) { ++errors; };
    // The object has a class and a series UID but neither a study UID nor an instance UID.
    TdcmHdrObj header;
    header.AddTag(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
    header.AddTag(0x0020, 0x000E, "1.2.3");
    EXPECT_FALSE(disc.directory.AddDatasetToDir(header, "IM1"));
    EXPECT_TRUE(disc.directory.ErrorState());
    EXPECT_TRUE(tree(disc.directory).isEmpty());
    // The last message holds the refused dataset, so that a user can see what was missing.
    EXPECT_TRUE(disc.messages.last().startsWith("Dataset dump:\r"));
    disc.write();
    EXPECT_EQ(errors, 1);
    // The folder does not exist, so writing fails, and that is reported through the return value
    // and the handler alike.
    EXPECT_FALSE(disc.directory.WriteToFile(disc.path("no/such/DICOMDIR")));
    EXPECT_EQ(errors, 2);
}

TEST(Directory, NamesAFileOnlyOnce) {
    Disc disc;
    const QString file = Phantom(Phantom::CT).write(disc.path("CT"))[0];
    // The ID is given in small letters with a slash. It is brought into the DICOM form,
    // CT\LONGER_NAME, which the warning below shows.
    EXPECT_TRUE(disc.add(file, "ct/longer_name"));
    EXPECT_TRUE(disc.add(file, "ct/longer_name"));
    // Adding a file again succeeds but changes nothing: there is one message and still a single
    // image in the tree.
    EXPECT_EQ(disc.messages.count("Error: File already referenced."), 1);
    // The warning about the long name comes with each call, also for the file that is already
    // there.
    EXPECT_EQ(
        disc.messages.count("Warning: ReferencedFileID component's lenght > 8 characters. Affected value: "
                            "CT\\LONGER_NAME."),
        2);
    EXPECT_EQ(tree(disc.directory).size(), 1);
}

TEST(Directory, SurvivesDamagedOffsets) {
    Disc disc;
    disc.add(Phantom(Phantom::CT), "CT");
    disc.write();
    const QStringList whole = tree(disc.directory);

    // Reads the DICOMDIR as a plain dataset, so that single offsets can be changed behind the
    // directory's back.
    TdcmHdrObj file(disc.path("DICOMDIR"));
    const TdcmHdrObj& records = *file.GetObject(0x0004, 0x1220).sequence;
    file.SetWriteWithPreamble(true);
    // Saves the changed dataset under another name and lists what a new directory finds in it.
    // Loading must succeed in spite of the damage.
    const auto reload = [&] {
        EXPECT_TRUE(file.SaveAsDicom(disc.path("damaged")));
        TdcmDirObj directory;
        EXPECT_TRUE(directory.LoadFromFile(disc.path("damaged")));
        return tree(directory);
    };
    // The record of the second image names the first record as the next one. The reader must stop there.
    records.GetSequenceItem(5)->AddTag(0x0004, 0x1400,
                                       QByteArray::number(records.GetSequenceItem(1)->ItemBytePosition()));
    // The first two images are found before the circle closes, and the three behind them are lost.
    EXPECT_EQ(reload(), whole.mid(0, 2));
    // When the first record is not named, the order of the records in the file counts.
    file.AddTag(0x0004, 0x1200, "0");
    // The false link is still in the file, but it is no longer followed, so all five images are
    // back.
    EXPECT_EQ(reload(), whole);
}

TEST(Directory, StartsAfreshAfterAFileThatIsNone) {
    Disc disc;
    TdcmHdrObj strange;
    // The tag of the record sequence holds a text here, so the file has no records to read.
    strange.AddTag({0x0004, 0x1220}, "no sequence", "LO");
    strange.AddTag(0x0010, 0x0020, "not wanted");
    strange.SetWriteWithPreamble(true);
    ASSERT_TRUE(strange.SaveAsDicom(disc.path("strange")));
    EXPECT_FALSE(disc.directory.LoadFromFile(disc.path("strange")));
    disc.add(Phantom(Phantom::CT), "CT");
    const TdcmHdrObj written(disc.write());
    // Nothing of the refused file may stay in the object, or it would be written into the next
    // DICOMDIR.
    EXPECT_FALSE(written.TagExists({0x0010, 0x0020}));
    // One record each for patient, study and series, and five for the images.
    EXPECT_EQ(written.GetObject(0x0004, 0x1220).sequence->ItemsCount(), 3 + 5);
}

TEST(Directory, FindsFilesOnDiscsButNowhereElse) {
    const TestInstallation installation;
    const QString disc = installation.path("disc");
    ASSERT_TRUE(QDir().mkpath(disc + "/dicom"));
    // The disc has names in small letters and one with the version number ";1" of ISO 9660. The
    // third file really exists beside the disc's folder, so its absence cannot be the reason why
    // it is not found below.
    for (const char* name : {"/dicom/im1", "/dicom/IM2;1", "/../secret"}) {
        QFile file(disc + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    }
    // File IDs are in capitals, so names are compared without regard to case, and the path comes
    // back as it is spelled on the disc.
    EXPECT_EQ(TdcmDirObj::FindReferencedFile(disc, "DICOM\\IM1"), disc + "/dicom/im1");
    EXPECT_EQ(TdcmDirObj::FindReferencedFile(disc, "DICOM\\IM2"), disc + "/dicom/IM2;1");
    EXPECT_EQ(TdcmDirObj::FindReferencedFile(disc, "DICOM/IM1"), disc + "/dicom/im1");
    EXPECT_EQ(TdcmDirObj::ReferencedFile(disc, "DICOM\\IM1"), disc + "/dicom/im1");
    // ReferencedFile still names the path of a missing file, so that a message can tell what is
    // absent. FindReferencedFile gives an empty text for what it cannot find.
    EXPECT_EQ(TdcmDirObj::ReferencedFile(disc, "DICOM\\IM3"), disc + "/DICOM/IM3") << "missing, but named";
    EXPECT_EQ(TdcmDirObj::ReferencedFile(disc, "..\\secret"), "");
    // Refused are IDs that lead out of the disc, also by way of a folder on it, as well as empty
    // ones, folders, absolute paths and IDs with an empty part.
    for (const char* id : {"..\\secret", "DICOM\\..\\..\\secret", "", "DICOM", "/etc/passwd", "DICOM\\\\IM1"})
        EXPECT_EQ(TdcmDirObj::FindReferencedFile(disc, id), "") << id;
}
