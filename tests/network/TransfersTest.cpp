/*
 * Runs the client's echo, find, store, move and print operations against partners on free local
 * ports. An AnsweringPeer gives scripted answers and remembers what it was asked, while storescp,
 * an archive program and dcmprscp are real programs that really pass images or films on. The tests
 * point a fresh TDCMNetClass at the partner with SetNode, run the operation, and then compare the
 * return value with LastError, the log and the files that arrived. Partners must be up before the
 * client calls them, so they are built first.
 */
#include <QDir>
#include <QFile>
#include <QProcess>

#include "NetworkTest.h"
#include "dicom/DICOM.h"
#include "support/AnsweringPeer.h"
#include "support/PeerPrograms.h"

class TransfersTest : public NetworkTest {};

TEST_F(TransfersTest, MoveProgressFillsItsSlice) {
    AnsweringPeer peer;
    peer.setMovedImages(10);
    TDCMNetClass client;
    SetNode(client, peer.port());
    QList<QPair<int, int>> seen;
    const auto progress = [&](int position, int maximum) { seen << qMakePair(position, maximum); };

    ASSERT_TRUE(client.MoveSCUStudy("1.2.3", progress, "")) << client.LastError().toStdString();
    EXPECT_EQ(peer.moveDestination(), "TESTER") << "without a destination the images come here";
    EXPECT_EQ(peer.asked(0x0008, 0x0052), "STUDY");
    // Index 5 holds position 5, which fits a series of reports that begins at 0 of 10.
    EXPECT_EQ(seen.value(5), qMakePair(5, 10));
    EXPECT_EQ(seen.last(), qMakePair(10, 10));

    // Emptied so that index 5 below counts from the start of the second move.
    seen.clear();
    // The first number is the index of the last slice, not the count: 2 makes three slices. Half
    // of slice 0 is 0.5 / 3 = 0.167, reported as 167 of 1000, and slice 2 ends at 1000.
    client.StaticProgressbarMode(2, 0);
    ASSERT_TRUE(client.MoveSCUSeries("1.2.3", "1.2.3.1", progress, "OTHER"));
    EXPECT_EQ(peer.asked(0x0020, 0x000E), "1.2.3.1");
    EXPECT_EQ(peer.moveDestination(), "OTHER");
    EXPECT_EQ(seen.value(5), qMakePair(167, 1000)) << "half of the first third";
    client.StaticProgressbarMode(2, 2);
    ASSERT_TRUE(client.MoveSCUSeries("1.2.3", "1.2.3.1", progress, "OTHER"));
    EXPECT_EQ(seen.last(), qMakePair(1000, 1000));
}

TEST_F(TransfersTest, TheFinalStatusDecidesOnAMove) {
    AnsweringPeer peer;
    TDCMNetClass client;
    SetNode(client, peer.port());
    peer.setMovedImages(3);
    // 0xA801 is the DICOM status for an unknown move destination. The move fails although the peer
    // is set to three images.
    peer.setMoveStatus(0xA801);
    EXPECT_FALSE(client.MoveSCUStudy("1.2.3", {}, ""));
    EXPECT_EQ(Logged("Move Study Status Failed: Move Destination unknown.").size(), 1);
    EXPECT_EQ(client.LastError(), "Move destination unknown");

    // 0xB000 is only a warning in DICOM, yet the move must return false because two images failed.
    peer.setMoveStatus(0xB000);
    peer.setFailedImages(2);
    int share = 0;
    // The callback overwrites share, so the last report counts: one of three images moved, and 100
    // * 1 / 3 is 33 in whole numbers.
    EXPECT_FALSE(client.MoveSCUStudy(
        "1.2.3", [&](int done, int all) { share = 100 * done / all; }, ""));
    EXPECT_EQ(client.LastError(), "2 images could not be moved");
    EXPECT_EQ(share, 33) << "what failed is no progress";
}

TEST_F(TransfersTest, AStudyGoesIntoAnArchiveAndOnToAThirdNode) {
    const QString received = Path("received");
    const FreePort targetPort;
    // The target comes before the archive, which needs its port as the place to send moved images
    // to. Destruction runs the other way round, so the archive goes first.
    const PeerProgram target("storescp", {"--fork", "PORT"}, received, targetPort);
    const ArchiveProgram archive(Path("archive"), target.port());
    Phantom ct(Phantom::CT);
    ct.write(Path("study/1"));
    // A copy keeps the study UID, so the two series belong to one study and the study search below
    // must give a single row.
    Phantom second = ct;
    second.seriesNumber = 2;
    second.seriesUid = ct.seriesUid + ".2";
    second.slices = 3;
    second.write(Path("study/2"));

    TDCMNetClass client;
    SetNode(client, archive.port());
    EXPECT_TRUE(client.EchoSCU()) << client.LastError().toStdString();
    ASSERT_TRUE(client.StoreSCU(Path("study"), "1.2.840.10008.1.2.1", false))
        << client.LastError().toStdString();

    TArrStudyInfo rows;
    ASSERT_TRUE(client.FindSCUStudy({}, rows));
    ASSERT_EQ(rows.size(), 1);
    EXPECT_EQ(rows[0].PatientName, "Phantom, Anna");
    EXPECT_EQ(rows[0].StudyInstanceUID, ct.studyUid);
    TSeriesInfo filter;
    filter.StudyInstanceUID = ct.studyUid;
    // The series found are put into the row that is passed in, so the study search has to come
    // first.
    ASSERT_TRUE(client.FindSCUSeries(filter, rows[0]));
    EXPECT_EQ(rows[0].Series.size(), 2);

    ASSERT_TRUE(client.MoveSCUSeries(ct.studyUid, second.seriesUid, {}, "TARGET"))
        << client.LastError().toStdString();
    EXPECT_EQ(QDir(received).entryList({"CT.*"}).size(), 3);
    ASSERT_TRUE(client.MoveSCUStudy(ct.studyUid, {}, "TARGET"));
    // The study holds eight images, three of them in the second series. Those three arrive a
    // second time under the same file names, which is why the folder has 8 files and not 11.
    EXPECT_EQ(QDir(received).entryList({"CT.*"}).size(), 8);
    // A move that matches nothing counts as a failure, so the caller can tell it from a completed
    // one.
    EXPECT_FALSE(client.MoveSCUStudy("1.2.3.4", {}, "TARGET"));
    EXPECT_EQ(client.LastError(), "The node has no such images");
    EXPECT_FALSE(client.MoveSCUStudy(ct.studyUid, {}, "STRANGER")) << "no such destination";

    client.SetRemoteAET("WRONG");
    EXPECT_FALSE(client.EchoSCU());
    EXPECT_EQ(client.LastError(), "Called AE title not recognized");
}

TEST_F(TransfersTest, WhatIsNotThereIsNotSent) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"PORT"}, Path("received"), targetPort);
    TDCMNetClass client;
    SetNode(client, target.port());
    const QStringList files = Phantom(Phantom::CT).write(Path("study"));
    EXPECT_FALSE(client.StoreSCU(Path("missing"), {}, false));
    EXPECT_EQ(Logged("ERROR [StoreSCU] >> No such file: " + Path("missing")).size(), 1);

    QStringList problems;
    // The callback also gets calls with an empty problem, hence the filter. Returning true lets
    // the sending go on after the missing file; the result is still false because one of three
    // files failed.
    EXPECT_FALSE(client.StoreFiles({files[0], Path("gone.dcm"), files[1]}, {}, false,
                                   [&](const QString& path, const QString& problem) {
                                       if (!problem.isEmpty()) problems << path;
                                       return true;
                                   }));
    EXPECT_EQ(problems, QStringList{Path("gone.dcm")});
    EXPECT_EQ(QDir(Path("received")).entryList({"CT.*"}).size(), 2) << "the others are sent all the same";

    // Port is text, so something that is no number can get as far as StoreSCU and has to be turned
    // down there.
    client.Port = "x";
    EXPECT_FALSE(client.StoreSCU(files[0], {}, false));
    EXPECT_EQ(Logged("\"x\" is not valid Port value.").size(), 1);
}

// A picture as the print preview makes it: grey, 8 bits.
static QString WriteFilmPicture(const QString& path) {
    // One byte for each of 100 columns by 80 rows; the size has to agree with the dimensions and
    // the 8 bits given to Save.
    const std::vector<quint8> pixels(100 * 80, 128);
    const std::unique_ptr<IDcmRawImageFile, ToolkitDeleter> file(TDICOM::GetInstance()->CreateRawImageFile());
    // EXPECT and not ASSERT, since gtest's ASSERT macros cannot be used in a function that returns
    // a value.
    EXPECT_TRUE(file->Save(path.toStdU16String().c_str(), 1, u"MONOCHROME2", 100, 80, 8, 8, 0, 0, 8000,
                           pixels.data()));
    return path;
}

TEST_F(TransfersTest, AFilmReachesThePrinter) {
    const QString folder = Path("printer");
    // QFile creates no folders, so this one must exist before the configuration is opened.
    QDir().mkpath(folder);
    const FreePort port;
    QFile configuration(folder + "/printer.cfg");
    ASSERT_TRUE(configuration.open(QIODevice::WriteOnly));
    // The directories are given as ".", which works because the printer is started with this
    // folder as its working directory. FilmSizeID lists a single size, on which the refusal of A4
    // below relies.
    configuration.write(
        "[[GENERAL]]\n[DATABASE]\nDirectory = .\n[PRINT]\nDirectory = .\n[[COMMUNICATION]]\n"
        "[FILM]\nType = LOCALPRINTER\nHostname = localhost\nAetitle = FILM\n"
        "DisplayFormat = 1,1\nFilmSizeID = 14INX17IN\nMediumType = PAPER\n"
        "MagnificationType = NONE\nBorderDensity = 150\\BLACK\nPort = " +
        QByteArray::number(int(port)) + "\n");
    // Closing writes the buffered text to disk before the printer reads it.
    configuration.close();
    QProcess printer;
    printer.setWorkingDirectory(folder);
    printer.setProcessChannelMode(QProcess::MergedChannels);
    printer.start("dcmprscp", {"-d", "-c", "printer.cfg", "-p", "FILM"});
    ASSERT_TRUE(printer.waitForStarted());

    TDCMNetClass client;
    SetNode(client, port, "FILM");
    // A started process need not be listening yet, so the echo is repeated until it is answered.
    ASSERT_TRUE(WaitFor([&] { return client.EchoSCU(); })) << client.LastError().toStdString();
    const QString picture = WriteFilmPicture(Path("film.dcm"));
    TPrintConfig film;
    film.NumberOfCopies = 2;
    // Written in mixed case on purpose: the printer's log must show BLACK.
    film.BorderDensity = "Black";
    film.FilmSize = "14INX17IN";
    EXPECT_TRUE(client.DicomPrint(picture, film)) << client.LastError().toStdString();
    EXPECT_TRUE(client.Success());
    EXPECT_EQ(Logged("DICOM print association successful").size(), 1);

    film.FilmSize = "A4";
    EXPECT_FALSE(client.DicomPrint(picture, film)) << "the printer knows no such film";
    EXPECT_EQ(client.LastError(), "The printer refuses a value: film size A4");
    EXPECT_TRUE(client.IsValueRefused());
    EXPECT_EQ(Logged("DICOM printscu association failed").size(), 1);
    // The process has to be finished before its output is read, or the end of the log could be
    // missing.
    printer.kill();
    printer.waitForFinished();
    const QByteArray log = printer.readAll();
    EXPECT_TRUE(log.contains("[BLACK]")) << log.toStdString();
    EXPECT_TRUE(log.contains("(2000,0010) IS [2]"));
}
