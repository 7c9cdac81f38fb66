/*
 * Sends DICOM objects to a running server and checks that the files in the image box, the rows in
 * the database and the answers to the sender agree. Sound images come from Phantom files through
 * the sending program, while RawDicomPeer sends hand-made bytes that no proper sender would write.
 * The tests then disturb the server: they cut files, delete rows, kill it, fill its disc or
 * correct studies beside it as a viewer would. A resend or a restart must bring files and rows
 * together again. Several tests also check that no temporary file stays behind and that the user
 * gets the right notice, or none.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFileInfo>
#include <QThread>
#include <algorithm>
#include <atomic>
#include <memory>
#include <thread>

#include "QuorinProcess.h"
#include "core/Files.h"
#include "core/Workers.h"
#include "database/CorrectionNotes.h"
#include "database/DatabaseFile.h"
#include "database/ObjectRows.h"
#include "database/Regeneration.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "dcmtk/dcmdata/dcistrmb.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "platform/SharedUse.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/RawDicomPeer.h"

namespace {

// The standard's class UID for CT images. It serves both to open an association and as the class
// inside the objects.
const QByteArray ctImage = "1.2.840.10008.5.1.4.1.1.2";

QByteArray element(quint16 group, quint16 number, const QByteArray& value) {
    return RawDicomPeer::element(group, number, value);
}

// The bytes of a small object with these UIDs, in implicit little endian.
QByteArray object(const QByteArray& study, const QByteArray& series, const QByteArray& instance,
                  const QByteArray& more = {}) {
    // The elements stand in ascending order of their tags, as a data set requires. So what is
    // passed as `more` has to begin above (0020,000e).
    return element(8, 0x16, ctImage) + element(8, 0x18, instance) + element(0x20, 0xd, study) +
           element(0x20, 0xe, series) + more;
}

// The bytes of `depth` sequences inside each other, of one item each.
QByteArray nested(int depth) {
    // The length ffffffff means that it is not known, so the reader must go down into each level
    // to find its end. One level takes 16 bytes to open and 16 to close.
    const QByteArray sequence("\x08\x00\x40\x11\xff\xff\xff\xff", 8),
        item("\xfe\xff\x00\xe0\xff\xff\xff\xff", 8);
    // The sizes are given because the text contains zeros, at which a plain conversion would stop.
    const QByteArray itemEnd("\xfe\xff\x0d\xe0\0\0\0\0", 8), sequenceEnd("\xfe\xff\xdd\xe0\0\0\0\0", 8);
    return (sequence + item).repeated(depth) + (itemEnd + sequenceEnd).repeated(depth);
}

// Looks in the file's meta header first and then in the data set. A tag that is in neither, or a
// file that cannot be read, gives an empty string.
QString stringValue(const QString& file, const DcmTagKey& tag) {
    DcmFileFormat format;
    format.loadFile(file.toUtf8().constData());
    OFString value;
    if (format.getMetaInfo()->findAndGetOFStringArray(tag, value).bad())
        format.getDataset()->findAndGetOFStringArray(tag, value);
    return value.c_str();
}

// Each test gets its own folder for the files it makes. The servers are made in the tests, as many
// of them need special settings.
class StoreTest : public testing::Test {
protected:
    // Writes to the same folder at each call. A test that needs two sets side by side writes them
    // to folders of its own.
    QStringList phantom(const Phantom& phantom) { return phantom.write(m_files.path("phantom")); }
    // Corrects all stored files of a study, as the viewer does.
    static void correct(const QuorinProcess& server, const QString& study, const QString& newStudy,
                        const QString& name, bool isAnonymous = false) {
        // First makes changed copies in the correction's own folder, then puts them into their
        // places, and last replaces the rows. The stored files stay as they are until the copies
        // are complete.
        const ImageBox box(server.path("Tessaro_Database"));
        Correction correction(box);
        CorrectionNotes::FormerNames names;
        QList<Correction::Object> objects;
        for (const QString& file : server.storedFiles().filter('/' + study + '/')) {
            // The name counts the copies that have succeeded. A file that is skipped therefore
            // leaves no gap, and the next copy takes its number.
            const QString copy = correction.Folder() + QString::number(objects.size()) + ".dcm";
            // Must come before the change, as the former name is read from the stored file.
            CorrectionNotes::Learn(TdcmHdrObj(file), names);
            DcmFileFormat object;
            if (object.loadFile(file.toUtf8().constData()).bad()) continue;  // the file is being replaced
            object.getDataset()->putAndInsertString(DCM_PatientName, name.toUtf8().constData());
            object.getDataset()->putAndInsertString(DCM_StudyInstanceUID, newStudy.toUtf8().constData());
            if (object.saveFile(copy.toUtf8().constData()).bad()) continue;
            // Tells which file is replaced, by which copy, and where it goes. With a new study UID
            // the place lies in another folder, otherwise it is the same path.
            objects << Correction::Object{file, copy, QString(file).replace(study, newStudy)};
        }
        ModificationOrder order;
        order.studyUid = study;
        order.newStudyUid = newStudy;
        order.elements = {{Tag::PatientName, {}, name}};
        if (isAnonymous) order.anonymizer.emplace();
        const CorrectionNotes notes(box, box.folder());
        // Without a single readable file there is nothing to put in place, so the correction is
        // given up.
        if (objects.isEmpty()) return correction.Drop();
        // The notes about the correction come first in the list, before the images.
        correction.TakePlaces(notes.WriteNotesAfter(order, names, objects, correction.Folder()) + objects);
        try {
            DatabaseFile database(box.folder());
            // The rows are read from the files in their new places, so this has to come after
            // TakePlaces.
            ObjectRows::replace(database, correction.OriginalUids(),
                                Regeneration::Read(correction.Places(), box.folder()).objects);
            correction.Finish();
        } catch (const std::exception&) {
            // The rows could not be replaced. The files go back as well, so both still tell the
            // same.
            correction.Undo();
        }
    }
    TestInstallation m_files;
};

}  // namespace

// Follows one series from the sender to the files and rows, then sends it a second time.
TEST_F(StoreTest, SeriesIsStoredAndRegisteredOnce) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    const QuorinProcess server;
    ASSERT_EQ(server.send(files, {"-aet", "SCANNER"}), 0);
    const QStringList stored = server.storedFiles();
    ASSERT_EQ(stored.size(), files.size());
    EXPECT_EQ(server.leftovers(), QStringList());
    EXPECT_EQ(stringValue(stored[0], DCM_SourceApplicationEntityTitle), "SCANNER");
    const QString study = stringValue(files[0], DCM_StudyInstanceUID);
    const QString series = stringValue(files[0], DCM_SeriesInstanceUID);
    const QString instance = stringValue(files[0], DCM_SOPInstanceUID);
    // The place of a file follows from its three UIDs: study folder, series folder and instance as
    // the name.
    EXPECT_TRUE(
        stored.contains(server.path("Tessaro_Database/" + study + "/" + series + "/" + instance + ".dcm")));
    EXPECT_EQ(server.query("select count(*) from image"), QStringList("5"));
    EXPECT_EQ(server.query("select patient_name from patient"), QStringList("Phantom^Anna"));

    const QDateTime before = QFileInfo(stored[0]).lastModified();
    const QStringList rows = server.query("select * from image");
    EXPECT_EQ(server.send(files), 0) << "sent again";
    // Equal rows and an equal time of the file show that the second transfer was accepted without
    // writing anything.
    EXPECT_EQ(server.query("select * from image"), rows);
    EXPECT_EQ(QFileInfo(stored[0]).lastModified(), before);
}

// Inside a sequence that is marked as "UN", some devices write explicit VR, like the rest of the file,
// instead of implicit VR.
TEST_F(StoreTest, SequencesThatAreMarkedAsUnknownAreReadAsTheSettingSays) {
    // Turns an element from implicit into explicit form: the tag, the two letters of the type, and
    // the lower two bytes of the length. A length of 6 changes from 06 00 00 00 to "UI" 06 00.
    // This holds for the types with short lengths and for values below 65536 bytes.
    const auto explicitly = [](const QByteArray& vr, const QByteArray& implicitElement) {
        return implicitElement.left(4) + vr + implicitElement.mid(4, 2) + implicitElement.mid(8);
    };
    const QByteArray endless("\xff\xff\xff\xff", 4), item("\xfe\xff\x00\xe0", 4);
    const QByteArray ends("\xfe\xff\x0d\xe0\0\0\0\0\xfe\xff\xdd\xe0\0\0\0\0", 16);
    // The private sequence (0009,1001) is marked as UN and has no known length, but the element in
    // its item is written in explicit form. The elements around it are ordinary.
    const QByteArray dataset =
        explicitly("UI", element(8, 0x16, ctImage)) + explicitly("UI", element(8, 0x18, "1.2.3.1.1")) +
        explicitly("LO", element(9, 0x10, "MAKER")) + QByteArray("\x09\0\x01\x10UN\0\0", 8) + endless + item +
        endless + explicitly("LO", element(8, 0x103e, "Inside")) + ends +
        explicitly("UI", element(0x20, 0xd, "1.2.3")) + explicitly("UI", element(0x20, 0xe, "1.2.3.1"));
    for (const bool isExplicit : {false, true}) {
        const QuorinProcess server([&](DcmConfiguration& c) { c.server.advanced.disableCP246 = isExplicit; });
        RawDicomPeer peer(server.port());
        ASSERT_TRUE(peer.associate(ctImage, "1.2.840.10008.1.2.1"));
        // The same bytes must be refused with one setting and stored with the other.
        EXPECT_EQ(peer.store(ctImage, "1.2.3.1.1", dataset) == 0, isExplicit) << server.log().toStdString();
        if (!isExplicit) continue;
        // Other programs must read the stored file without this setting.
        DcmFileFormat stored;
        ASSERT_TRUE(stored.loadFile(server.storedFiles().value(0).toUtf8().constData()).good());
        OFString inside;
        // The last argument makes the toolkit search inside sequences too, where the description
        // stands.
        stored.getDataset()->findAndGetOFString(DCM_SeriesDescription, inside, 0, OFTrue);
        EXPECT_EQ(inside, "Inside");
    }
}

TEST_F(StoreTest, NamesWithoutACharacterSetAreReadInTheChosenOne) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    ct.patientName = QString::fromUtf8("Иванов^Иван");
    const QStringList files = phantom(ct);
    // Takes the character set out of the file, while the name's bytes stay in UTF-8. The server
    // cannot know from the object how to read them.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-ea", "(0008,0005)", files[0]}), 0);
    QuorinProcess server;
    server.stop();
    // Written between stop and start, so the server finds the setting when it starts.
    WriteFile(server.path("Tessaro.ini"), "[LocalVariables]\r\nDefaultCharacterSet=ISO_IR 192\r\n");
    server.start();
    ASSERT_EQ(server.send(files), 0);
    EXPECT_EQ(server.query("select patient_name from patient"), QStringList(ct.patientName));
}

TEST_F(StoreTest, NamesInAMisnamedCharacterSetAreReadAndAreNoOtherPatient) {
    Phantom ct(Phantom::CT);
    ct.slices = 2;
    ct.patientName = QString::fromUtf8("Müller^Jörg");
    // The names are written in Latin-1, but the files are then made to claim UTF-8. The bytes of
    // the umlauts are not valid there.
    ct.characterSet = "ISO_IR 100";
    const QStringList files = phantom(ct);
    for (const QString& file : files)
        ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", "(0008,0005)=ISO_IR 192", file}), 0);
    const QuorinProcess server;
    ASSERT_EQ(server.send({files[0]}), 0);
    EXPECT_EQ(server.query("select patient_name from patient"), QStringList(ct.patientName));
    // Makes the row look as if the umlauts had been lost on reading and replaced by the character
    // U+FFFD. The second image must still count as the same patient, so no notice may appear.
    server.query(
        "update patient set patient_name = replace(replace(patient_name, 'ü', char(65533)), 'ö', "
        "char(65533))");
    ASSERT_EQ(server.send({files[1]}), 0);
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
}

TEST_F(StoreTest, ObjectsThatAreEncodedAnewLeaveNothingBehind) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    // With group lengths the stored form differs from what the sender writes, so the objects
    // cannot be kept as they come.
    const QuorinProcess server(
        [](DcmConfiguration& c) { c.server.advanced.grouplengthencoding = EGL_withGL; });
    // The second round meets files that are there already. Its temporary files must go as well.
    for (int times = 0; times < 2; ++times) ASSERT_EQ(server.send(files), 0);
    EXPECT_EQ(server.storedFiles().size(), files.size());
    EXPECT_EQ(server.leftovers(), QStringList());
}

TEST_F(StoreTest, NamesOfAnyLengthAreEntered) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    // Far longer than the standard allows for a name. It must be neither refused nor cut.
    ct.patientName = QString(5000, 'x');
    const QuorinProcess server;
    ASSERT_EQ(server.send(phantom(ct)), 0);
    EXPECT_EQ(server.query("select length(patient_name) from patient"), QStringList("5000"));
}

TEST_F(StoreTest, ValuesFullOfPixelTagsHoldNobodyUp) {
    const QString file = phantom(Phantom(Phantom::CT)).first();
    DcmFileFormat object;
    ASSERT_TRUE(object.loadFile(file.toStdString().c_str()).good());
    DcmDataset& dataset = *object.getDataset();
    // Makes 200 000 empty private elements. The group grows by 2 after 30 000 elements, so it
    // stays odd, from 1001 to 100d, and the elements run from 1000 to 852f.
    for (int i = 0; i < 200'000; ++i)
        dataset.putAndInsertString(
            DcmTag(Uint16(0x1001 + i / 30'000 * 2), Uint16(0x1000 + i % 30'000), EVR_LO), "");
    // These four bytes are the tag of the pixel data, (7fe0,0010), in little endian. The value
    // holds 1.2 megabytes of them ahead of the real one, so a plain search for the tag would stop
    // at each.
    const QByteArray tags = QByteArray("\xe0\x7f\x10\x00", 4).repeated(300'000);
    dataset.putAndInsertUint8Array(DcmTag(0x7fd1, 0x1001, EVR_OB),
                                   reinterpret_cast<const Uint8*>(tags.constData()), tags.size());
    ASSERT_TRUE(object.saveFile(file.toStdString().c_str(), EXS_LittleEndianExplicit).good());
    const QuorinProcess server;
    EXPECT_EQ(server.send({file}), 0);
}

TEST_F(StoreTest, RefusalsOfTheDatabaseHaveAReason) {
    const QStringList files = phantom(Phantom(Phantom::MR));
    const QuorinProcess server;
    // The queries of the server now find no table of images. It must refuse, because it cannot
    // tell whether the study was corrected.
    server.query("ALTER TABLE image RENAME TO away");
    EXPECT_NE(server.send(files), 0);
    EXPECT_EQ(server.storedFiles(), QStringList());
    EXPECT_EQ(ServerNotice::After(0).last().values.value(2).toStdString(),
              "What is known of corrections of its study cannot be read");
    server.query("ALTER TABLE away RENAME TO image");
    // The same server stores again as soon as the table is back, without a new start.
    EXPECT_EQ(server.send(files), 0);
}

TEST_F(StoreTest, LostRowsComeBackWithAResend) {
    const QStringList files = phantom(Phantom(Phantom::MR));
    const QuorinProcess server;
    ASSERT_EQ(server.send(files), 0);
    // The files are still in place, so the server has to see that their rows are missing and may
    // not treat the resend as already done.
    server.query("delete from image");
    EXPECT_EQ(server.send(files), 0);
    EXPECT_EQ(server.query("select count(*) from image"), QStringList("5"));
}

// A transfer that fails removes its file. That must not be the file that another sender was told is stored.
TEST_F(StoreTest, SendersOfTheSameObjectTakeTurns) {
    Phantom ct(Phantom::CT);
    // Large images take time to receive and compress, which makes it likely that the four
    // transfers overlap.
    ct.columns = ct.rows = 1024;
    ct.slices = 1;
    const QStringList files = phantom(ct);
    const QuorinProcess server([](DcmConfiguration& c) { c.server.general.storagexfer = 3; });
    std::vector<std::thread> senders;
    for (int i = 0; i < 4; ++i) senders.emplace_back([&] { EXPECT_EQ(server.send(files), 0); });
    for (std::thread& sender : senders) sender.join();
    EXPECT_EQ(server.storedFiles().size(), 1);
    // One of the four stores the object, and the other three find it there. All four are told of
    // success.
    EXPECT_EQ(server.log().count("already exists"), 3);
}

TEST_F(StoreTest, FilesAndRowsAgreeWhileAViewerDeletesCorrectsAndRenewsWhatEightSend) {
    constexpr int senders = 8;
    // Each sender has a study of its own, so the disturbance comes from the viewer and not from
    // the senders.
    std::vector<Phantom> studies(senders, Phantom(Phantom::CT));
    std::vector<QStringList> files;
    for (int i = 0; i < senders; ++i) {
        Phantom& ct = studies[size_t(i)];
        ct.columns = ct.rows = 64;
        ct.slices = 25;
        ct.studyUid = "1.2.3." + QString::number(i + 1);
        ct.seriesUid = ct.studyUid + ".1";
        files.push_back(ct.write(m_files.path(ct.studyUid)));
    }
    const QuorinProcess server;
    // Set before the threads start. The loop below works on until the last one has counted down to
    // zero.
    std::atomic<int> running = senders;
    std::vector<std::thread> threads;
    for (const QStringList& series : files)
        threads.emplace_back([&] {
            // A transfer fails when its study is deleted meanwhile.
            for (int round = 0; round < 3; ++round) server.send(series);
            --running;
        });

    const ImageBox box(server.path("Tessaro_Database"));
    // Works on the same folder and database as the server, but from this process, as a viewer
    // does.
    TSQLiteAdapter viewer;
    viewer.SetIBDirectory(box.folder());
    viewer.SetDBDirectory(box.folder());
    // The three kinds of work take turns and the studies go round by eight. As 3 and 8 have no
    // common factor, each study has met each kind after 24 rounds. Round 0 deletes the fourth
    // study, round 1 renews the second and round 2 corrects the third.
    for (size_t round = 0; running > 0; ++round) {
        const QString study = studies[round % senders].studyUid;
        viewer.Connection().LoadModelFromDB();
        if (round % 3 == 0) viewer.DeleteStudy(studies[(round + 3) % senders].studyUid);
        if (round % 3 == 1) viewer.Connection().RenewStudy(study, Regeneration::ReadStudy(box, study));
        if (round % 3 == 2) correct(server, study, study, "Right^" + QString::number(round));
        QThread::msleep(20);
    }
    for (std::thread& thread : threads) thread.join();
    // Work that was given to background threads must have ended too, or it could change files and
    // rows during the comparison.
    Workers().waitForDone();

    // Images that are sent again get the study's present name. So afterwards all images of a study have the
    // same name.
    for (const QStringList& series : files) EXPECT_EQ(server.send(series), 0);
    QMap<QString, QString> names;
    for (const QString& file : server.storedFiles()) {
        const QString name = stringValue(file, DCM_PatientName);
        // Looking up a study for the first time makes an empty entry. The first file fills it, and
        // the others are compared with it.
        QString& ofStudy = names[box.uidsOf(file).study];
        if (ofStudy.isEmpty()) ofStudy = name;
        EXPECT_EQ(ofStudy.toStdString(), name.toStdString()) << file.toStdString();
    }

    QStringList stored;
    for (const QString& file : server.storedFiles()) stored << QFileInfo(file).completeBaseName();
    stored.sort();
    // Two empty lists would be equal as well, and prove nothing.
    EXPECT_FALSE(stored.isEmpty());
    // The joins leave out an image whose series, study or patient row is missing. So the lists
    // agree if the files and the complete chains of rows belong to each other.
    EXPECT_EQ(server.query("select sop_iuid from image join series using (series_iuid) "
                           "join study using (study_iuid) join patient using (local_patient_id) "
                           "order by sop_iuid"),
              stored);
}

TEST_F(StoreTest, EveryStorageSyntaxKeepsThePixels) {
    // The position is the value of the storage setting: explicit and implicit little endian, JPEG
    // lossless, JPEG 2000 lossless, JPEG-LS lossless and RLE. None of these loses anything, so the
    // decoded pixels can be compared exactly.
    const char* syntaxes[] = {"1.2.840.10008.1.2.1",    "1.2.840.10008.1.2",      "1.2.840.10008.1.2.4.70",
                              "1.2.840.10008.1.2.4.90", "1.2.840.10008.1.2.4.80", "1.2.840.10008.1.2.5"};
    Phantom ct(Phantom::CT), ultrasound(Phantom::Ultrasound), compressed(Phantom::MR);
    compressed.transferSyntax = "1.2.840.10008.1.2.4.70";
    const QStringList files = ct.write(m_files.path("ct")) + ultrasound.write(m_files.path("us"));
    const QStringList jpegFiles = compressed.write(m_files.path("mr"));
    for (int storage = 0; storage < 6; ++storage) {
        const QuorinProcess server([&](DcmConfiguration& c) { c.server.general.storagexfer = storage; });
        ASSERT_EQ(server.send(files), 0);
        // The option lets the sender offer JPEG lossless, so these files travel compressed and the
        // server has to decode them for the other syntaxes.
        ASSERT_EQ(server.send(jpegFiles, {"-xs"}), 0);
        ASSERT_EQ(server.storedFiles().size(), files.size() + jpegFiles.size());
        for (const QString& file : files + jpegFiles) {
            const QString stored =
                server.storedFiles().filter(stringValue(file, DCM_SOPInstanceUID) + ".dcm").value(0);
            EXPECT_EQ(stringValue(stored, DCM_TransferSyntaxUID), syntaxes[storage]);
            EXPECT_TRUE(decodedPixels(stored) == decodedPixels(file))
                << syntaxes[storage] << qPrintable(file);
        }
    }
}

// The server changes headers while objects arrive. The files must be equal to those that the toolkit would
// write.
TEST_F(StoreTest, EveryHeaderIsBroughtIntoTheStoredForm) {
    // A 16-bit value in little endian: 600 becomes 58 02.
    const auto number = [](int value) { return QByteArray(1, char(value)) + char(value >> 8); };
    const QByteArray pixels = element(0x7fe0, 0x10, QByteArray(600'000, 'p'));
    const QByteArray image = element(0x28, 2, number(1)) + element(0x28, 0x10, number(600)) +
                             element(0x28, 0x11, number(500)) + element(0x28, 0x100, number(16)) +
                             element(0x28, 0x101, number(16));
    // An icon image has pixel data of its own inside a sequence. The first pixel tag in the bytes
    // is then not that of the image.
    const QByteArray icon = QByteArray("\x88\0\0\2\xff\xff\xff\xff\xfe\xff\0\xe0\xff\xff\xff\xff", 16) +
                            element(0x7fe0, 0x10, "icon") +
                            QByteArray("\xfe\xff\x0d\xe0\0\0\0\0\xfe\xff\xdd\xe0\0\0\0\0", 16);
    // The group length counts what follows it in the group: 8 bytes of tag and length and 600 000
    // bytes of pixels, which is 600 008 or 000927c8.
    const QByteArray groupLength = element(0x7fe0, 0, QByteArray("\xc8\x27\x09\0", 4));
    // Each case sets another trap for finding the pixels: none, an icon and a group length before
    // them, their tag inside a text, padding behind them, and an icon without any image.
    const QByteArray cases[] = {image + pixels, image + icon + groupLength + pixels,
                                image + element(0x4001, 0x10, "x \xe0\x7f\x10\0 ") + pixels,
                                image + pixels + element(0xfffc, 0xfffc, QByteArray(100, '\0')),
                                element(0x40, 0xa040, "TEXT") + icon};
    const QuorinProcess server;
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    for (const QByteArray& rest : cases) {
        // The loop variable refers to the array's own element, so the distance from its start is
        // the index.
        const int index = int(&rest - cases);
        const QByteArray uid = "1.2.3.1." + QByteArray::number(index + 1),
                         sent = object("1.2.3", "1.2.3.1", uid, rest);
        ASSERT_EQ(peer.store(ctImage, uid, sent), 0) << index;
        const QString stored = server.path("Tessaro_Database/1.2.3/1.2.3.1/" + uid + ".dcm");
        DcmInputBufferStream bytes;
        bytes.setBuffer(sent.constData(), sent.size());
        // Tells the toolkit that no more bytes will come, so it does not wait for the rest.
        bytes.setEos();
        DcmFileFormat expected;
        expected.getDataset()->transferInit();
        ASSERT_TRUE(expected.getDataset()->read(bytes, EXS_LittleEndianImplicit).good());
        expected.getDataset()->transferEnd();
        const QString file = m_files.path("expected.dcm");
        // Explicit lengths, recalculated group lengths and no padding are the form in which the
        // server is expected to store.
        ASSERT_TRUE(expected
                        .saveFile(file.toUtf8().constData(), EXS_LittleEndianExplicit, EET_ExplicitLength,
                                  EGL_recalcGL, EPD_withoutPadding)
                        .good());
        // Leaves out the meta header and begins at the class UID in explicit form, the first
        // element of these objects.
        const auto dataset = [](const QString& path) {
            const QByteArray content = contentOf(path);
            return content.mid(content.indexOf(QByteArray("\x08\0\x16\0UI", 6)));
        };
        // Shows that the comparison below has something to compare.
        EXPECT_GT(dataset(file).size(), 50) << index;
        EXPECT_TRUE(dataset(stored) == dataset(file)) << index;
    }
}

// Ultrasound machines keep hundreds of megabytes of private data behind the pixels.
TEST_F(StoreTest, WhatStandsBehindThePixelsIsStoredInEverySyntax) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    DcmFileFormat object;
    ASSERT_TRUE(object.loadFile(files[0].toUtf8().constData()).good());
    DcmDataset& dataset = *object.getDataset();
    const QByteArray large(3'000'000, 'v');
    // Names the owner of the block 10xx in this group, to which the large element below belongs.
    dataset.putAndInsertString(DcmTag(0x7fe1, 0x10, EVR_LO), "MAKER");
    dataset.putAndInsertUint8Array(DcmTag(0x7fe1, 0x1001, EVR_OB),
                                   reinterpret_cast<const Uint8*>(large.constData()), large.size());
    // The first 30 000 elements fill group 7fe3, and the other 10 000 go to 7fe5. The last is
    // (7fe5,1000 + 9999), for which the end of the test looks.
    for (int i = 0; i < 40'000; ++i)
        dataset.putAndInsertString(
            DcmTag(Uint16(0x7fe3 + i / 30'000 * 2), Uint16(0x1000 + i % 30'000), EVR_LO), "x");
    dataset.putAndInsertUint8Array(DCM_DataSetTrailingPadding, reinterpret_cast<const Uint8*>(large.data()),
                                   10);
    const QString file = m_files.path("behind.dcm");
    ASSERT_TRUE(object.saveFile(file.toUtf8().constData(), EXS_LittleEndianExplicit).good());
    // Covers storing uncompressed in both forms and compressed, each with objects that arrive in
    // explicit and in implicit form. Where both sides agree bytes could be passed on, elsewhere
    // each header has to be rewritten.
    for (const int storage : {0, 1, 4})
        for (const char* sentAs : {"-xe", "-xi"}) {
            SCOPED_TRACE(std::to_string(storage) + sentAs);
            const QuorinProcess server([&](DcmConfiguration& c) { c.server.general.storagexfer = storage; });
            ASSERT_EQ(server.send({file}, {sentAs}), 0) << qPrintable(server.log());
            const QString stored = server.storedFiles().value(0);
            EXPECT_TRUE(decodedPixels(stored) == decodedPixels(file));
            DcmFileFormat format;
            ASSERT_TRUE(format.loadFile(stored.toUtf8().constData()).good());
            const Uint8* value = nullptr;
            unsigned long size = 0;
            format.getDataset()->findAndGetUint8Array(DcmTagKey(0x7fe1, 0x1001), value, &size);
            // The pointer stays null if the element is missing, so it is tested before the bytes
            // are compared.
            EXPECT_TRUE(value && QByteArray(reinterpret_cast<const char*>(value), qsizetype(size)) == large);
            // The very last of the small elements shows that nothing was cut off at the end.
            EXPECT_TRUE(format.getDataset()->tagExists(DcmTagKey(0x7fe5, 0x1000 + 9'999)));
        }
}

TEST_F(StoreTest, OnlyImagesAreStoredCompressed) {
    const QuorinProcess server([](DcmConfiguration& c) { c.server.general.storagexfer = 3; });
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    // There are no pixels to compress here, so the object is stored as explicit little endian in
    // spite of the setting.
    ASSERT_EQ(peer.store(ctImage, "1.2.3.1.1", object("1.2.3", "1.2.3.1", "1.2.3.1.1")), 0);
    ASSERT_EQ(server.storedFiles().size(), 1);
    EXPECT_EQ(stringValue(server.storedFiles()[0], DCM_TransferSyntaxUID), "1.2.840.10008.1.2.1");
}

TEST_F(StoreTest, HostileObjectsEndNothing) {
    const QuorinProcess server;
    // Held by a pointer so that the connection can be closed in the middle of the test, before the
    // files are counted.
    auto peer = std::make_unique<RawDicomPeer>(server.port());
    ASSERT_TRUE(peer->associate(ctImage));
    struct Case {
        const char* what;
        QByteArray dataset;
        int status;
    };
    // The UIDs become folder and file names, so a path in one of them would lead out of the image
    // box. The object that claims a length of 7ffffff0 ends long before that. The sound object
    // stands last and shows that the association has survived all the others.
    const Case cases[] = {
        {"path as study", object("../../../escaped", "1.2.3.1", "1.2.3.1.1"), 0xC000},
        {"path as instance", object("1.2.3", "1.2.3.1", "../x"), 0xC000},
        {"nested 10 000 deep", object("1.2.3", "1.2.3.1", "1.2.3.1.2", nested(10000)), 0xC000},
        {"element longer than the object",
         object("1.2.3", "1.2.3.1", "1.2.3.1.3") + QByteArray("\x20\0\x10\0\xf0\xff\xff\x7f", 8), 0xC000},
        {"no instance UID", element(8, 0x16, ctImage) + element(0x20, 0xd, "1.2.3"), 0xC000},
        {"empty instance UID", object("1.2.3", "1.2.3.1", ""), 0xC000},
        {"no study UID", element(8, 0x16, ctImage) + element(8, 0x18, "1.2.3.4"), 0xC000},
        {"a sound one at the end", object("1.2.3", "1.2.3.1", "1.2.3.1.4"), 0},
    };
    // The command names the same instance each time. The file is named after the UID in the object
    // itself, as the path below shows.
    for (const Case& c : cases) EXPECT_EQ(peer->store(ctImage, "1.2.3.1.1", c.dataset), c.status) << c.what;
    peer.reset();
    // Just the sound object has left a file, and nothing stands outside its folder.
    EXPECT_EQ(server.storedFiles(), QStringList(server.path("Tessaro_Database/1.2.3/1.2.3.1/1.2.3.1.4.dcm")));
    EXPECT_EQ(server.leftovers(), QStringList());
    EXPECT_EQ(server.query("select sop_iuid from image"), QStringList("1.2.3.1.4"));
    EXPECT_TRUE(server.log().contains("Too many sequences inside each other"));
}

TEST_F(StoreTest, HostileCommandEndsItsConnectionOnly) {
    const QuorinProcess server;
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    // The first 9600 bytes are the 600 openings of 16 bytes without any end. The 1 marks a part of
    // a command that is not the last, so each packet goes 600 levels deeper, up to 12 000.
    for (int i = 0; i < 20 && peer.isConnected(); ++i)
        peer.send(RawDicomPeer::dataPdu(nested(600).left(9600), 1));
    EXPECT_TRUE(peer.waitForClose(60000));
    // A new association shows that the server as a whole still works.
    RawDicomPeer next(server.port());
    EXPECT_TRUE(next.associate(ctImage));
}

TEST_F(StoreTest, AssociationControlDecidesWhatIsAccepted) {
    const QByteArray mpeg = "1.2.840.10008.1.2.4.100", jpeg = "1.2.840.10008.1.2.4.50",
                     implicitSyntax = "1.2.840.10008.1.2";
    struct Case {
        int mode;
        const char* profile;
        bool takesMpeg, takesJpeg;
    };
    // Mode 0 takes both compressed forms and mode 1 neither. In mode 2 the profile decides: spaces
    // around its name do not matter, and with an unknown name the server accepts what it accepts
    // in mode 0.
    for (const Case& c : {Case{0, "", true, true}, Case{1, "", false, false},
                          Case{2, " default ", false, true}, Case{2, "unknown", true, true}}) {
        const QuorinProcess server([&](DcmConfiguration& configuration) {
            configuration.server.assoccontrol.mode = c.mode;
            configuration.server.assoccontrol.profile = c.profile;
        });
        // Opens a connection of its own for each question, so one refusal does not affect the
        // next.
        const auto takes = [&](const QByteArray& syntax) {
            return RawDicomPeer(server.port()).associate(ctImage, syntax);
        };
        EXPECT_EQ(takes(mpeg), c.takesMpeg) << c.mode << c.profile;
        EXPECT_EQ(takes(jpeg), c.takesJpeg) << c.mode << c.profile;
        // Implicit little endian is what every DICOM program must understand, so no setting may
        // switch it off.
        EXPECT_TRUE(takes(implicitSyntax)) << c.mode << c.profile;
    }
}

TEST_F(StoreTest, CancellingIsIgnoredAndUnknownCommandsEndTheAssociation) {
    const QuorinProcess server;
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    // Puts the group length before the elements. It is built from one byte and three zeros, so the
    // elements must stay below 256 bytes. The 3 marks a command that is complete in this packet.
    const auto command = [](const QByteArray& elements) {
        const QByteArray length(1, char(elements.size()));
        return RawDicomPeer::dataPdu(element(0, 0, length + QByteArray(3, '\0')) + elements, 3);
    };
    // The value 0101 says that no data set follows. Otherwise the server would wait for one.
    const QByteArray noDataset = element(0, 0x800, "\x01\x01"), messageId("\x07\x00", 2);
    // Command 0fff asks to cancel a message that is not under way. The store after it must work as
    // usual.
    peer.send(command(element(0, 0x100, "\xff\x0f") + element(0, 0x120, messageId) + noDataset));
    EXPECT_EQ(peer.store(ctImage, "1.2.3.1.1", object("1.2.3", "1.2.3.1", "1.2.3.1.1")), 0);
    // Command 0110 reads the attributes of an object, which this server does not offer.
    peer.send(command(element(0, 3, ctImage) + element(0, 0x100, "\x10\x01") + element(0, 0x110, messageId) +
                      noDataset + element(0, 0x1001, "1.2.3.1.1")));
    // The first byte of a packet is its type, and 7 stands for an abort.
    EXPECT_EQ(peer.receivePdu().left(1), "\x07") << "an abort";
    EXPECT_TRUE(server.log().contains("Late C-CANCEL-RQ, ignoring"));
    EXPECT_TRUE(server.log().contains("Cannot handle command: 0x0110"));
}

TEST_F(StoreTest, ObjectOfAnotherClassIsStoredWithAWarning) {
    const QuorinProcess server;
    RawDicomPeer peer(server.port());
    const QByteArray mrImage = "1.2.840.10008.5.1.4.1.1.4";
    ASSERT_TRUE(peer.associate(mrImage));
    // The association and the command speak of an MR image while the object calls itself CT. This
    // status is a warning, so the sender may count the object as stored.
    EXPECT_EQ(peer.store(mrImage, "1.2.3.1.1", object("1.2.3", "1.2.3.1", "1.2.3.1.1")), 0xB007);
    EXPECT_EQ(server.storedFiles().size(), 1);
}

TEST_F(StoreTest, ObjectsOfVeryManyElementsAreStored) {
    const QuorinProcess server;
    // Each item takes 8 bytes and is empty. 1.2 megabytes thus make 150 000 objects in memory.
    const QByteArray items = QByteArray("\xfe\xff\x00\xe0\0\0\0\0", 8).repeated(150'000);
    const auto send = [&](const QByteArray& instance) {
        RawDicomPeer peer(server.port());
        ASSERT_TRUE(peer.associate(ctImage));
        EXPECT_EQ(
            peer.store(ctImage, instance, object("1.2.3", "1.2.3.1", instance, element(0x28, 0x3010, items))),
            0);
    };
    // Two such objects arrive at the same time, one from the thread and one from here, each over a
    // connection of its own.
    std::thread other(send, "1.2.3.1.1");
    send("1.2.3.1.2");
    other.join();
    EXPECT_EQ(server.query("select sop_iuid from image order by 1"), QStringList({"1.2.3.1.1", "1.2.3.1.2"}));
}

TEST_F(StoreTest, ImagesOfAnotherPatientInAStudyAreToldOnce) {
    QuorinProcess server;
    const Phantom first(Phantom::CT);
    Phantom sameName(Phantom::CT), other(Phantom::CT);
    sameName.studyUid = other.studyUid = first.studyUid;
    // Differs in case and by an empty part at the end. That is the same person, so no notice may
    // appear.
    sameName.patientName = "PHANTOM^ANNA^";
    other.patientName = "Roe^Jane";
    EXPECT_EQ(server.send(first.write(m_files.path("first"))), 0);
    EXPECT_EQ(server.send(sameName.write(m_files.path("same"))), 0);
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
    EXPECT_EQ(server.send(other.write(m_files.path("other"))), 0);
    // The series has several images, but the user is told once and not for each of them.
    ASSERT_EQ(ServerNotice::After(0).size(), 1);
    EXPECT_EQ(ServerNotice::After(0)[0].kind, ServerNotice::otherPatient);
    EXPECT_EQ(ServerNotice::After(0)[0].values.value(1), first.studyUid);
}

TEST_F(StoreTest, FullDiscLosesNothingThatWasAcknowledged) {
    Phantom large(Phantom::CT);
    large.columns = large.rows = 512;
    large.slices = 1;
    // Compressed, the image stays below the limit, as the check below makes sure. The server
    // stores it uncompressed, and then it is too large.
    large.transferSyntax = "1.2.840.10008.1.2.4.70";
    const QStringList growingFiles = large.write(m_files.path("large"));
    ASSERT_LT(QFileInfo(growingFiles[0]).size(), 400'000);
    const QStringList smallFiles = phantom(Phantom(Phantom::CT));
    // The limit has room for small objects and the database, but not for the large object.
    QuorinProcess server({}, 400);
    EXPECT_EQ(server.send(smallFiles), 0);
    EXPECT_NE(server.send(growingFiles, {"-xs"}), 0) << "fits as it comes, but not as it is stored";
    auto peer = std::make_unique<RawDicomPeer>(server.port());
    ASSERT_TRUE(peer->associate(ctImage));
    // The status a700 means that the resources do not suffice. Unlike c000 it does not blame the
    // object.
    EXPECT_EQ(
        peer->store(ctImage, "1.2.3.1.1",
                    object("1.2.3", "1.2.3.1", "1.2.3.1.1") + element(0x7fe0, 0x10, QByteArray(500000, 'x'))),
        0xA700);
    EXPECT_EQ(peer->store(ctImage, "1.2.3.1.2", object("1.2.3", "1.2.3.1", "1.2.3.1.2")), 0)
        << "the association goes on";
    peer.reset();
    const ServerNotice notice = ServerNotice::After(0).last();
    EXPECT_EQ(notice.kind, ServerNotice::objectsRefused);
    // Says who sent, how many objects were refused and why. The one object that went through over
    // the same association is not counted.
    EXPECT_EQ(notice.values, QStringList({"RAW", "1", "File too large"}));
    // These are the five small images and the one small object after the refusal.
    EXPECT_EQ(server.storedFiles().size(), 6);
    EXPECT_EQ(server.leftovers(), QStringList());

    // The database is now larger than the limit. The server ends all the same, and leaves its last rows in
    // the journal.
    server.query("CREATE TABLE filler AS SELECT randomblob(800000)");
    EXPECT_TRUE(server.stop());
}

// A power cut would lose acknowledged objects that have not reached the disc.
TEST_F(StoreTest, NothingIsAcknowledgedThatCannotBeFlushed) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const QStringList files = phantom(ct);
    // The first ending makes the flush of the image file fail, the second that of the folder in
    // which its name is entered. A file whose name is lost after a power cut would be lost too.
    for (const QString& ending : {QString(".dcm"), ct.seriesUid}) {
        const QString library = QCoreApplication::applicationDirPath() + "/libfailing_flush.so";
        // The library is loaded into the server before everything else and can take the place of
        // its flush function. The variables count for processes that start while they are set.
        qputenv("LD_PRELOAD", library.toUtf8());
        qputenv("FLUSH_FAILS", ending.toUtf8());
        QuorinProcess server;
        // Taken back at once, so the start further below gives a server with a working disc.
        qunsetenv("LD_PRELOAD");
        qunsetenv("FLUSH_FAILS");
        EXPECT_NE(server.send(files), 0) << qPrintable(ending);
        // The notice carries the system's reason for the failure.
        EXPECT_EQ(ServerNotice::After(0).last().values.value(2), "Input/output error");
        ASSERT_TRUE(server.stop());
        server.start();
        EXPECT_EQ(server.send(files), 0) << "the disc works again";
    }
}

TEST_F(StoreTest, ObjectThatIsSentAgainMendsADamagedFile) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    const QuorinProcess server;
    ASSERT_EQ(server.send(files), 0);
    const QStringList stored = server.storedFiles();
    QFile cutOff(stored[0]), changed(stored[1]);
    // One file gets shorter, which its size shows. The other keeps its size and has one wrong byte
    // near the end, so a look at the size alone would not find it.
    ASSERT_TRUE(cutOff.resize(cutOff.size() - 1000));
    ASSERT_TRUE(changed.open(QFile::ReadWrite) && changed.seek(changed.size() - 10) &&
                changed.write("?") == 1);
    // The byte must be in the file before the server compares it with the new copy.
    changed.close();
    ASSERT_EQ(server.send(files), 0);
    for (const QString& file : files) {
        const QString again =
            server.storedFiles().filter(stringValue(file, DCM_SOPInstanceUID) + ".dcm").value(0);
        // The resend has brought back the right pixels in both files, and the undamaged ones are
        // unchanged.
        EXPECT_TRUE(decodedPixels(again) == decodedPixels(file)) << qPrintable(again);
    }
    EXPECT_EQ(server.leftovers(), QStringList());
}

TEST_F(StoreTest, CorrectedStudyTakesThePlaceOfTheOlderOne) {
    Phantom ct(Phantom::CT);
    const QStringList wrong = ct.write(m_files.path("wrong"));
    // Just the name changes. The UIDs stay, so the second set claims to be the same objects.
    ct.patientName = "Right^Rita";
    const QStringList right = ct.write(m_files.path("right"));
    const QuorinProcess server;
    ASSERT_EQ(server.send(wrong), 0);
    // The mark is known to the database alone, not to the files. It must survive the replacement.
    server.query("update study set read = 1");
    ASSERT_EQ(server.send(right), 0);
    EXPECT_EQ(server.query("select patient_name, read from patient join study using (local_patient_id)"),
              QStringList("Right^Rita|1"));
    // Five images, not ten: the new objects have taken the rows of the old ones.
    EXPECT_EQ(server.query(
                  "select count(*) from image join series using (series_iuid) join study using (study_iuid)"),
              QStringList("5"));
    for (const QString& file : server.storedFiles())
        EXPECT_EQ(stringValue(file, DCM_PatientName), "Right^Rita");

    // A study that was corrected on this computer is newer than the devices' copies.
    QFile(QFileInfo(server.storedFiles()[0]).path() + "/.corrected").open(QFile::WriteOnly);
    // The sender is told of success although nothing is replaced. An error would make the device
    // send again and again.
    EXPECT_EQ(server.send(wrong), 0);
    for (const QString& file : server.storedFiles())
        EXPECT_EQ(stringValue(file, DCM_PatientName), "Right^Rita");
    EXPECT_EQ(server.log().count("was corrected here"), 5);
}

// Some devices send images without pixels. After a correction such a file must not count as damaged, or the
// device's next copy would replace it.
TEST_F(StoreTest, WhatWasNeverWholeIsNotDamagedByItsCorrection) {
    const QString file = phantom(Phantom(Phantom::CT))[0];
    const QuorinProcess server;
    DcmFileFormat object;
    ASSERT_TRUE(object.loadFile(file.toUtf8().constData()).good());
    // The stored object is thus incomplete from the beginning, and the next copy is no better.
    object.getDataset()->findAndDeleteElement(DCM_PixelData);
    // The first round stores the file and then marks its folder as corrected. The second round
    // brings the former name, which must not replace the right one.
    for (const char* name : {"Right^Rita", "Former^Name"}) {
        object.getDataset()->putAndInsertString(DCM_PatientName, name);
        ASSERT_TRUE(object.saveFile(file.toUtf8().constData()).good());
        EXPECT_EQ(server.send({file}), 0) << server.log().toStdString();
        QFile(QFileInfo(server.storedFiles()[0]).path() + "/.corrected").open(QFile::WriteOnly);
    }
    EXPECT_EQ(stringValue(server.storedFiles()[0], DCM_PatientName), "Right^Rita");
}

TEST_F(StoreTest, ObjectsOfACorrectedStudyGetTheNewNameAndPlace) {
    // Both kinds are tried because a setting gives each ultrasound image a series of its own, so
    // their places are not those that the device's UIDs name.
    for (const bool isUltrasound : {false, true}) {
        Phantom device(isUltrasound ? Phantom::Ultrasound : Phantom::CT);
        device.slices = 3;
        const QuorinProcess server([](DcmConfiguration& c) { c.server.advanced.oneimageperseries = true; });
        ASSERT_EQ(server.send(device.write(m_files.path("device"))), 0);
        const QString file = server.storedFiles()[0], copy = m_files.path(isUltrasound ? "US" : "CT");
        // Saved before the correction moves the study, so that the old file can be put back
        // afterwards.
        ASSERT_TRUE(QFile::copy(file, copy));
        correct(server, device.studyUid, "1.2.3.4.5", "Right^Rita");
        // The former file lies in its old place again, as if the correction had been interrupted
        // before removing it.
        ASSERT_TRUE(QDir().mkpath(QFileInfo(file).path()) && QFile::copy(copy, file))
            << "as a kill can leave";

        // With CT, two images are new and three are known already. The server must bring both
        // sorts to the corrected study.
        device.slices = isUltrasound ? 3 : 5;
        const QStringList files = device.write(m_files.path("device"));
        EXPECT_EQ(server.send(files), 0);
        EXPECT_EQ(server.send(files), 0) << "devices repeat what they are not sure of";
        // Uses the same study UID, but for another person and in another series. These images must
        // not follow the correction.
        Phantom another = device;
        another.patientName = "Other^Otto";
        another.seriesUid += ".7";
        EXPECT_EQ(server.send(another.write(m_files.path("another"))), 0);
        // The short UID sorts first. For CT the rows are 1.2.3.4.5 with 5 images of the right
        // name, and the device's own UID with 5 images of the other patient.
        EXPECT_EQ(server.query(
                      "select study_iuid, patient_name, count(*) from image join series using (series_iuid) "
                      "join study using (study_iuid) join patient using (local_patient_id) "
                      "group by study_iuid order by length(study_iuid)"),
                  QStringList({QString("1.2.3.4.5|Right^Rita|%1").arg(device.slices),
                               device.studyUid + QString("|Other^Otto|%1").arg(device.slices)}))
            << server.log().toStdString();
        // The old file that was put back would show here, since its name is neither of the two
        // expected ones.
        for (const QString& file : server.storedFiles())
            EXPECT_EQ(stringValue(file, DCM_PatientName),
                      file.contains("/1.2.3.4.5/") ? "Right^Rita" : "Other^Otto");
        const QDir left(server.path("Tessaro_Database/" + device.studyUid));
        // Series whose images have moved must not leave empty folders.
        for (const QString& series : left.entryList(QDir::Dirs | QDir::NoDotAndDotDot))
            EXPECT_FALSE(QDir(left.filePath(series)).isEmpty()) << series.toStdString();
    }
}

// The server was killed before it wrote the file's row, so the correction of the study missed the file.
TEST_F(StoreTest, AFileWithoutARowFindsItsCorrectedStudy) {
    Phantom device(Phantom::CT);
    const QStringList files = device.write(m_files.path("device"));
    QuorinProcess server;
    ASSERT_EQ(server.send(files.first(4)), 0);
    server.kill();
    correct(server, device.studyUid, "1.2.3.4.5", "Right^Rita");
    const ImageBox box(server.path("Tessaro_Database"));
    // This is the place under the device's own UIDs, where the server would have put the fifth
    // image.
    const QString place = box.imageFile(device.studyUid, device.seriesUid, device.sopInstanceUid(4));
    // The study has moved meanwhile, so the folder has to be made again.
    ASSERT_TRUE(QDir().mkpath(QFileInfo(place).path()) && QFile::copy(files[4], place));
    server.start();
    const QString all =
        "select study_iuid, patient_name, count(*) from image join series using (series_iuid) "
        "join study using (study_iuid) join patient using (local_patient_id) group by study_iuid";
    const QStringList expected("1.2.3.4.5|Right^Rita|5");
    // The server looks for such files while it runs, so the test asks again for up to one minute.
    for (int i = 0; i < 1200 && server.query(all) != expected; ++i) QThread::msleep(50);
    EXPECT_EQ(server.query(all), expected);
    for (const QString& file : server.storedFiles())
        EXPECT_EQ(stringValue(file, DCM_PatientName), "Right^Rita") << file.toStdString();

    // Cuts the record of the correction so that it can no longer be read. The server cannot tell
    // then where the images belong, and refuses them instead of guessing.
    ASSERT_TRUE(QFile::resize(box.studyFolder("1.2.3.4.5") + ".corrected", 10));
    EXPECT_NE(server.send(files), 0);
    EXPECT_TRUE(ServerNotice::After(0).last().values.value(2).contains("delete it here first"));
}

// An anonymous study takes no documents. Here the server was killed before it could refuse one.
TEST_F(StoreTest, NoDocumentIsLeftInAnAnonymousStudy) {
    Phantom device(Phantom::CT);
    const QStringList files = device.write(m_files.path("device"));
    QuorinProcess server;
    ASSERT_EQ(server.send(files.first(4)), 0);
    server.kill();
    // The study keeps its UID but becomes anonymous, which is what the last argument says.
    correct(server, device.studyUid, device.studyUid, "Anonymous", true);
    DcmFileFormat letter;
    ASSERT_TRUE(letter.loadFile(files[4].toUtf8().constData()).good());
    // The fifth image becomes a document by the element that holds an embedded PDF file.
    letter.getDataset()->putAndInsertUint8Array(DCM_EncapsulatedDocument,
                                                reinterpret_cast<const Uint8*>("%PDF"), 4);
    const QString place = QFileInfo(server.storedFiles()[0]).path() + "/1.2.3.dcm";
    // The UID has to fit the file's name, and it must differ from those of the images, which are
    // to stay.
    letter.getDataset()->putAndInsertString(DCM_SOPInstanceUID, "1.2.3");
    ASSERT_TRUE(letter.saveFile(place.toUtf8().constData()).good());
    server.start();
    // The server removes the file some time after its start, for which the test waits up to one
    // minute.
    for (int i = 0; i < 1200 && QFileInfo::exists(place); ++i) QThread::msleep(50);
    EXPECT_EQ(server.storedFiles().size(), 4);
    EXPECT_EQ(server.query("select count(*) from image"), QStringList("4"));
}

// Copies that were forwarded as JPEG come back from an archive under the same UIDs.
TEST_F(StoreTest, LossyCopyReplacesNothingAndAWholeOneReplacesIt) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const QString original = ct.write(m_files.path("original"))[0];
    ct.patientName = "Wrong^Name";
    // This is a lossy JPEG form for up to 12 bits.
    ct.transferSyntax = "1.2.840.10008.1.2.4.51";
    const QString copy = ct.write(m_files.path("copy"))[0];
    // Makes sure that the copy has really lost something. Otherwise the comparisons below could
    // not tell the two apart.
    ASSERT_FALSE(decodedPixels(copy) == decodedPixels(original));
    const QuorinProcess server;
    ASSERT_EQ(server.send({original}), 0);
    // Offers the lossy form, so the copy travels as it is. It is acknowledged, but neither its
    // pixels nor its name are taken over.
    EXPECT_EQ(server.send({copy}, {"-xx"}), 0);
    EXPECT_TRUE(decodedPixels(server.storedFiles()[0]) == decodedPixels(original));
    EXPECT_EQ(server.query("select patient_name from patient"), QStringList("Phantom^Anna"));
    EXPECT_TRUE(server.log().contains("not taken over: PatientName")) << qPrintable(server.log());

    // Removes rows and file alike, so the server knows nothing of the image. Then the two arrive
    // in the opposite order.
    server.query("delete from image; delete from series; delete from study");
    ASSERT_TRUE(QFile::remove(server.storedFiles()[0]));
    ASSERT_EQ(server.send({copy}, {"-xx"}), 0);
    ASSERT_EQ(server.send({original}), 0);
    // The lossless image has replaced the lossy one.
    EXPECT_TRUE(decodedPixels(server.storedFiles()[0]) == decodedPixels(original));
}

TEST_F(StoreTest, FormerReportReplacesNoLaterOne) {
    const QByteArray textReport = "1.2.840.10008.5.1.4.1.1.88.11";
    const QuorinProcess server;
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(textReport));
    // The name marks reports of our own in a private element. The space gives it an even length of
    // 12, as the standard demands. The function below refers to both variables, so changing them
    // changes the next report.
    QByteArray maker = "ORV_TESSARO ", uid = "1.2.3.1.1";
    const auto storedAfter = [&](const QByteArray& time) {
        const QByteArray report = element(8, 0x16, textReport) + element(8, 0x18, uid) +
                                  element(8, 0x23, "20270102") + element(8, 0x33, time) +
                                  element(0x20, 0xd, "1.2.3") + element(0x20, 0xe, "1.2.3.1") +
                                  element(0x71, 0x10, maker);
        // Each report is acknowledged, also the one that is then not taken. What counts is the
        // time in the stored file.
        EXPECT_EQ(peer.store(textReport, uid, report), 0);
        return stringValue(server.storedFiles().filter(uid + ".dcm")[0], DCM_ContentTime);
    };
    EXPECT_EQ(storedAfter("100000"), "100000");
    EXPECT_EQ(storedAfter("110000"), "110000");
    // The report from 10 o'clock comes after that from 11 o'clock and must not win.
    EXPECT_EQ(storedAfter("100000"), "110000");
    // From here on the reports have no maker's mark.
    maker.clear();
    EXPECT_EQ(storedAfter("120000"), "120000") << "another system has amended it";
    uid = "1.2.3.1.2";  // what others mean by the time of their own reports is not known
    EXPECT_EQ(storedAfter("110000"), "110000");
    // With a UID of its own and no mark at all, the last report that arrives wins, even if its
    // time is earlier.
    EXPECT_EQ(storedAfter("100000"), "100000");
}

TEST_F(StoreTest, CutOffObjectReplacesNothing) {
    const auto number = [](int value) { return QByteArray(1, char(value)) + char(value >> 8); };
    const auto image = [&](int size) {
        // 16 by 16 pixels of 8 bits need 256 bytes, so a size of 100 is an image that breaks off.
        return object("1.2.3", "1.2.3.1", "1.2.3.1.1",
                      element(0x28, 2, number(1)) + element(0x28, 4, "MONOCHROME2 ") +
                          element(0x28, 0x10, number(16)) + element(0x28, 0x11, number(16)) +
                          element(0x28, 0x100, number(8)) + element(0x28, 0x101, number(8)) +
                          element(0x28, 0x102, number(7)) + element(0x28, 0x103, number(0)) +
                          element(0x7fe0, 0x10, QByteArray(size, 'x')));
    };
    const QuorinProcess server;
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    EXPECT_EQ(peer.store(ctImage, "1.2.3.1.1", image(256)), 0);
    EXPECT_EQ(peer.store(ctImage, "1.2.3.1.1", image(100)), 0xC000);
    // The refused object has left the complete file in its place.
    EXPECT_EQ(decodedPixels(server.storedFiles()[0]).size(), 256);
    EXPECT_EQ(peer.store(ctImage, "1.2.3.1.1", image(256)), 0);
}

TEST_F(StoreTest, LengthsAreNotBelievedWhateverIsIgnored) {
    const QuorinProcess server([](DcmConfiguration& c) { c.server.advanced.ignoreparsingerrors = true; });
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    // The length of the pixels is given as fffffff0, but two bytes follow. The setting that
    // ignores errors must not make the server accept this or reserve so much.
    const QByteArray pixels("\xe0\x7f\x10\0\xf0\xff\xff\xff", 8);
    EXPECT_EQ(peer.store(ctImage, "1.2.3.1.1", object("1.2.3", "1.2.3.1", "1.2.3.1.1") + pixels + "12"),
              0xC000);
    EXPECT_EQ(server.storedFiles(), QStringList());
}

TEST_F(StoreTest, DamagedDatabaseIsMadeAnewWhenNobodyUsesIt) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    QuorinProcess server;
    ASSERT_EQ(server.send(files), 0);
    // These two marks exist in the database alone. They show later what could be rescued from it.
    server.query("update study set read = 1, locked = 1");
    ASSERT_TRUE(server.stop());
    const QString folder = server.path("Tessaro_Database/");
    QFile database(folder + "Tessaro_Database.db");
    ASSERT_TRUE(database.open(QFile::ReadWrite));
    // Damages the table of images. Patients and studies come first in the file.
    ASSERT_TRUE(database.seek(database.size() - 8192) && database.write(QByteArray(8192, 'x')) == 8192);
    // The server must find the damage on the disc when it starts.
    database.close();

    // Marks the database as in use, as an open viewer does. The server may not replace it as long
    // as this is held.
    auto viewer = std::make_unique<SharedUse>(database.fileName() + "-use");
    ASSERT_TRUE(viewer->Share(1000));
    server.start();
    // The server answers but does not take objects, which the failed transfer below confirms.
    EXPECT_EQ(AskServer(PipeIsRunning), PipeServerNotReady);
    EXPECT_NE(server.send(files), 0);
    EXPECT_EQ(ServerNotice::After(0).first().kind, ServerNotice::databaseDamaged);
    // Gives the database free. The server notices by itself and needs no new start.
    viewer.reset();
    for (int i = 0; i < 1200 && !IsServerRunning(); ++i) QThread::msleep(50);
    EXPECT_EQ(server.send(files), 0);
    // The joins repeat the one study for each of its five images, so each mark of 1 adds up to 5.
    // Both marks have thus come through from the undamaged tables.
    EXPECT_EQ(
        server.query("select count(*), sum(read), sum(locked) from study join series using (study_iuid) join "
                     "image using (series_iuid)"),
        QStringList("5|5|5"));
    // The damaged database was put aside under a longer name, and the test waits until it has
    // gone.
    for (int i = 0; i < 1200 && !QDir(folder).entryList({"*.db.*"}, QDir::Files).isEmpty(); ++i)
        QThread::msleep(50);
    EXPECT_EQ(QDir(folder).entryList({"*.db.*"}, QDir::Files), QStringList())
        << "it would name who was made anonymous since";
}

TEST_F(StoreTest, DatabaseThatIsDeletedBesideTheServerIsMadeAnew) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    QuorinProcess server;
    ASSERT_EQ(server.send(files.first(4)), 0);
    const QDir folder(server.path("Tessaro_Database"));
    // The pattern also takes the files that belong to the database and begin with its name, such
    // as the journal.
    for (const QString& name : folder.entryList({"*.db*"})) ASSERT_TRUE(QFile::remove(folder.filePath(name)));
    // The server still has the deleted file open. It must notice and refuse rather than enter the
    // image there; the next attempt finds a new database.
    EXPECT_NE(server.send({files[4]}), 0) << "nobody would ever see it";
    EXPECT_EQ(server.send({files[4]}), 0);
    ASSERT_TRUE(server.stop());
    // Four images were found again in the image box, and the fifth came with the second attempt.
    EXPECT_EQ(server.query("select count(*) from image"), QStringList("5"));
}

TEST_F(StoreTest, NothingIsWrittenWhereTheImageBoxIsMissing) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    const QString box = m_files.path("share"), disconnected = m_files.path("elsewhere");
    QuorinProcess server([&](DcmConfiguration& c) { c.server.general.imagebox = box.toStdString(); });
    const auto contents = [&] {
        // Hidden files are listed too, so a folder for incoming objects would be seen.
        return QDir(box).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    };
    ASSERT_EQ(server.send({files[0]}), 0);
    // The share disconnects while the server runs, and is still missing when the server starts again.
    ASSERT_TRUE(QDir().rename(box, disconnected) && QDir().mkdir(box));
    // The first round meets a server that was running when the share went, the second one that has
    // started without it. Neither may write to the empty folder, where the files would be hidden
    // once the share is back.
    for (int start = 0; start < 2; ++start) {
        EXPECT_NE(server.send({files[1]}), 0);
        EXPECT_EQ(contents(), QStringList());
        ASSERT_TRUE(server.stop());
        server.start();
    }
    EXPECT_TRUE(ServerNotice::After(0).last().values[0].contains(box));
    // The process runs, but it does not count as ready.
    EXPECT_FALSE(IsServerRunning());

    // The empty folder must go first, as a folder is renamed to the name it had.
    ASSERT_TRUE(QDir().rmdir(box) && QDir().rename(disconnected, box));
    // Nobody starts the server again. It has to find out by itself that the image box is back.
    for (int i = 0; i < 1200 && !IsServerRunning(); ++i) QThread::msleep(50);
    EXPECT_EQ(server.send(files), 0);
    EXPECT_EQ(server.query("select count(*) from image"), QStringList("5"));
}

TEST_F(StoreTest, DatabaseInAnotherFolderIsMadeFromTheImageBox) {
    const QStringList files = phantom(Phantom(Phantom::CT));
    QuorinProcess server;
    ASSERT_EQ(server.send(files), 0);
    server.query("update study set read = 1");
    ASSERT_TRUE(server.stop());
    DcmConfiguration configuration;
    configuration.Load(GetConfigurationFile());
    // The images stay where they are, and the new folder has no database yet.
    configuration.server.general.database = server.path("Other").toStdString();
    configuration.Save(GetConfigurationFile());
    server.start();
    // Asks the database at its new place directly.
    QProcess sqlite;
    sqlite.start("sqlite3",
                 {server.path("Other/Tessaro_Database.db"),
                  "select read, count(*) from study join series using (study_iuid) join image using "
                  "(series_iuid)"});
    sqlite.waitForFinished();
    // Five images have been read from the files. The mark was set by a query and is in no file, so
    // it must have come from the former database.
    EXPECT_EQ(sqlite.readAllStandardOutput(), "1|5\n");
}

TEST_F(StoreTest, OptionsForStoredObjects) {
    const QStringList files = phantom(Phantom(Phantom::Ultrasound));
    const QuorinProcess server([](DcmConfiguration& c) {
        // Several settings are switched on together, so the test also shows that they do not get
        // in each other's way.
        c.server.advanced.oneimageperseries = true;
        c.server.advanced.addcharset = true;
        c.server.advanced.charset = "ISO_IR 100";
        c.server.advanced.thumbnailenabled = true;
        c.server.advanced.enablehostlookup = true;
    });
    ASSERT_EQ(server.send(files), 0);
    EXPECT_TRUE(server.log().contains(" (127.0.0.1)")) << "the peer's name";
    // Each image has become a series of its own.
    EXPECT_EQ(server.query("select count(*) from series"),
              QStringList::fromVector({QString::number(files.size())}));
    for (const QString& stored : server.storedFiles()) {
        const QString series = stringValue(stored, DCM_SeriesInstanceUID);
        // The folder is named after the new series UID in the file, not after the one that was
        // sent.
        EXPECT_EQ(QFileInfo(stored).dir().dirName(), series);
        EXPECT_EQ(stringValue(stored, DCM_SpecificCharacterSet), "ISO_IR 192") << "a set that is there stays";
        // The preview lies beside the image under the same name.
        EXPECT_TRUE(QFileInfo::exists(QString(stored).replace(".dcm", ".bmp")));
    }

    Phantom without(Phantom::MR);
    // This phantom names no character set, so the one from the settings has to be added.
    without.characterSet = "";
    ASSERT_EQ(server.send(without.write(m_files.path("without"))), 0);
    const QStringList stored = server.storedFiles().filter("/" + without.seriesUid + "/");
    ASSERT_EQ(stored.size(), without.slices);
    EXPECT_EQ(stringValue(stored[0], DCM_SpecificCharacterSet), "ISO_IR 100");
}

TEST_F(StoreTest, UltrasoundImagesKeepTheSeriesInWhichTheyAreStored) {
    Phantom ultrasound(Phantom::Ultrasound);
    ultrasound.slices = 2;
    // The setting is turned round between the two transfers, in both directions. Without looking
    // at what is stored, the server would work out other series UIDs and store each image a second
    // time.
    for (const bool isAlone : {false, true}) {
        ultrasound.patientName = "Former^Name";
        const QStringList files = phantom(ultrasound);
        QuorinProcess server([&](DcmConfiguration& c) { c.server.advanced.oneimageperseries = isAlone; });
        ASSERT_EQ(server.send(files), 0);
        const QStringList stored = server.storedFiles();
        server.stop();
        DcmConfiguration configuration;
        configuration.Load(GetConfigurationFile());
        // Changed while the server is stopped, and valid from the next start.
        configuration.server.advanced.oneimageperseries = !isAlone;
        configuration.Save(GetConfigurationFile());
        server.start();
        EXPECT_EQ(server.send(files), 0);
        // Both images were recognised in spite of the changed setting.
        EXPECT_EQ(server.log().count("already exists"), 2);
        ultrasound.patientName = "Right^Name";
        // Now the name differs, so the files are replaced. They must stay at the same paths.
        EXPECT_EQ(server.send(phantom(ultrasound)), 0);
        EXPECT_EQ(server.storedFiles(), stored);
        EXPECT_EQ(stringValue(stored[1], DCM_PatientName), "Right^Name");
        // The number of series still follows the setting with which the images came first.
        EXPECT_EQ(server.query("select count(*) from series"), QStringList(isAlone ? "2" : "1"));
    }
}

TEST_F(StoreTest, ThumbnailShowsTheFirstFrameInItsOwnRange) {
    const QuorinProcess server([](DcmConfiguration& c) { c.server.advanced.thumbnailenabled = true; });
    const auto number = [](int value) { return QByteArray(1, char(value)) + char(value >> 8); };
    QByteArray frames;
    // The first frame has the values 0 to 255, the second 0 to 51 000. If the range were taken
    // from both, the brightest value of the first would be about 1 of 255 and the preview black.
    for (const int step : {1, 200})
        for (int i = 0; i < 256; ++i) frames += number(i * step);
    const QByteArray pixels = element(0x28, 2, number(1)) + element(0x28, 4, "MONOCHROME2 ") +
                              element(0x28, 8, "2 ") + element(0x28, 0x10, number(16)) +
                              element(0x28, 0x11, number(16)) + element(0x28, 0x100, number(16)) +
                              element(0x28, 0x101, number(16)) + element(0x28, 0x102, number(15)) +
                              element(0x28, 0x103, number(0)) + element(0x7fe0, 0x10, frames);
    RawDicomPeer peer(server.port());
    ASSERT_TRUE(peer.associate(ctImage));
    ASSERT_EQ(peer.store(ctImage, "1.2.3.1.1", object("1.2.3", "1.2.3.1", "1.2.3.1.1", pixels)), 0);
    QFile bitmap(server.path("Tessaro_Database/1.2.3/1.2.3.1/1.2.3.1.1.bmp"));
    ASSERT_TRUE(bitmap.open(QFile::ReadOnly));
    // A bitmap begins with headers of 14 and 40 bytes.
    const QByteArray colours = bitmap.readAll().mid(54);
    // 200 by 200 pixels of 3 bytes. A line takes 600 bytes, which can be divided by 4, so there is
    // no padding.
    ASSERT_EQ(colours.size(), 200 * 200 * 3);
    // A char can be signed, and 255 would then count as -1 and be darker than 0.
    const auto isDarker = [](char a, char b) { return quint8(a) < quint8(b); };
    EXPECT_EQ(quint8(*std::max_element(colours.begin(), colours.end(), isDarker)), 255);
    EXPECT_EQ(quint8(*std::min_element(colours.begin(), colours.end(), isDarker)), 0);
}

TEST_F(StoreTest, StopInTheMiddleEndsInSecondsAndTheSendersKnow) {
    Phantom ct(Phantom::CT);
    ct.columns = ct.rows = 512;
    ct.slices = 50;
    const QStringList files = phantom(ct);
    QuorinProcess server;
    std::vector<std::unique_ptr<QProcess>> senders;
    for (int i = 0; i < 8; ++i) {
        // Separate processes, so that all eight send at once and each has an exit code. Each sends
        // the 50 images four times and so is still busy when the server stops.
        senders.push_back(std::make_unique<QProcess>());
        senders.back()->start("storescu", QStringList{"-q", "localhost", QString::number(server.port())} +
                                              files + files + files + files);
    }
    while (server.storedFiles().size() < 10) QThread::msleep(10);
    EXPECT_TRUE(server.stop());
    for (const auto& sender : senders) {
        EXPECT_TRUE(sender->waitForFinished(60000));
        // A sender that believed in success would not send the rest again.
        EXPECT_NE(sender->exitCode(), 0);
    }
    // The new start removes what the interrupted transfers have left.
    server.start();
    EXPECT_EQ(server.leftovers(), QStringList());
    EXPECT_EQ(server.query("select count(*) from image"),
              QStringList(QString::number(server.storedFiles().size())));
    // No file was kept that had arrived just in part.
    for (const QString& file : server.storedFiles()) EXPECT_FALSE(decodedPixels(file).isEmpty());
}
