/*
 * Makes disc projects from a small archive and checks what lies in the folder afterwards. Order()
 * turns ticked rows into an order with all their objects, Create() runs DiscProject on it and can
 * cancel it at a chosen step, and the tests then read the DICOMDIR, the pages and the files back.
 * Several tests extend a project that an earlier Create() left in the same folder, so the order of
 * their calls matters. Others put damaged, foreign or half-moved files in the way first.
 */
#include <QDirIterator>
#include <QFile>
#include <QImage>
#include <QProcess>
#include <QRegularExpression>

#include "DiscArchive.h"
#include "core/Files.h"
#include "core/Texts.h"
#include "database/HeaderClass.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DcmSRObj.h"
#include "exchange/Pictures.h"
#include "exchange/disc/DiscFiles.h"
#include "exchange/disc/DiscProject.h"
#include "picture/states/PresentationState.h"
#include "platform/Folders.h"
#include "support/FileContent.h"
#include "support/SharedInstallation.h"

namespace {

class DiscProjectTest : public testing::Test {
protected:
    DiscOrder Order(const TArrStudyInfo& ticked) const {
        DiscOrder order;
        // WithObjects() adds the series and images to the bare row, as they are in the archive at
        // this moment. What is stored later needs a new order.
        for (const TStudyInfo& study : ticked) order.studies << WithObjects(study);
        // The slash at the end is needed, since the tests append names directly to the root.
        order.root = archive.installation.path("project") + '/';
        order.toLittleEndian = true;
        return order;
    }
    // The flag is set from within the progress report, so the run stops at a known step and not at
    // a chance moment. The default of -1 matches no count of finished steps.
    DiscOutcome Create(const DiscOrder& order, int cancelAt = -1) {
        std::atomic<bool> isCancelled = false;
        const DiscOutcome outcome = DiscProject(
                                        order,
                                        [&](int done) {
                                            if (done == cancelAt) isCancelled = true;
                                            progress = qMax(progress.load(), done);
                                        },
                                        isCancelled)
                                        .Create();
        return outcome;
    }
    static QStringList NamesBelow(const QString& folder) { return filesBelow(folder).keys(); }

    DiscArchive archive;
    // Keeps the highest step reported, and Create() does not set it back. It is atomic because the
    // reports may come from other threads.
    std::atomic<int> progress = 0;
};

}  // namespace

TEST_F(DiscProjectTest, AStudyIsCalledAsItIsCalledNow) {
    TStudyInfo ticked = archive.Add(Phantom(Phantom::CT));
    // Puts an outdated name into the row and keeps the right one. The result must come from the
    // archive, not from the row handed in.
    const QString name = std::exchange(ticked.PatientName, "Before^Correction");
    EXPECT_EQ(WithObjects(ticked).PatientName, name);
}

TEST_F(DiscProjectTest, WhatArrivesMeanwhileIsKnown) {
    Phantom ct(Phantom::CT), late(Phantom::MR);
    const TStudyInfo ticked = archive.Add(ct), other = archive.Add(Phantom(Phantom::MR));
    // The files as they were when the order was made. Anything the archive holds beyond them has
    // arrived since.
    const QStringList files = FilesOf(Order({ticked, other}).studies);
    EXPECT_EQ(ArrivedMeanwhile({ticked, other}, files), QStringList());
    late.studyUid = ct.studyUid;
    late.slices = 2;
    archive.Add(late);
    const QStringList lines = ArrivedMeanwhile({ticked, other}, files);
    // One line for the study that grew by two images, none for the other.
    ASSERT_EQ(lines.size(), 1);
    EXPECT_TRUE(lines[0].endsWith(", images: 2")) << lines[0].toStdString();
}

TEST_F(DiscProjectTest, NobodyElsesObjectsGoAlong) {
    Phantom ct(Phantom::CT);
    const TSeriesInfo series = Order({archive.Add(ct)}).studies[0].Series.value(0);
    const QString folder = QFileInfo(series.Images.value(0).ImgFilename).path() + '/';
    // With one slice more, the last file written is an image that the series in the archive does
    // not list.
    ++ct.slices;
    ASSERT_TRUE(QFile::copy(ct.write(archive.installation.path("late")).last(), folder + "late.dcm"));
    // The same slice again under another patient's name. It lies in the same folder but must not
    // be reported as belonging to the series.
    ct.patientName = "Holm^Ida";
    ASSERT_TRUE(QFile::copy(ct.write(archive.installation.path("other")).last(), folder + "other.dcm"));
    EXPECT_EQ(UnlistedFiles(series), QStringList(folder + "late.dcm"));
}

TEST_F(DiscProjectTest, ACopyLeavesAloneWhatIsThere) {
    const QString there = archive.installation.path("there"), other = archive.installation.path("other");
    WriteFile(there, "there");
    WriteFile(other, "other");
    // Tried with a source that exists and one that does not. In both cases the copy must fail
    // without overwriting or removing the file at the target.
    for (const QString& source : {other, archive.installation.path("missing")}) {
        QFile file(source);
        EXPECT_FALSE(CopyForReaders(file, there));
        EXPECT_EQ(contentOf(there), "there");
    }
}

TEST_F(DiscProjectTest, EveryObjectLiesWhereTheDirectorySays) {
    Phantom ct(Phantom::CT), clip(Phantom::UltrasoundClip), other(Phantom::MR);
    clip.studyUid = ct.studyUid;
    clip.seriesNumber = 2;
    // RLE compression, so that the check for Explicit VR Little Endian further down shows that the
    // clip was really converted.
    clip.transferSyntax = "1.2.840.10008.1.2.5";
    other.patientId = "PH-0002";
    other.slices = 1;
    // The clip goes in first and its row is dropped. The row that comes back for the CT stands for
    // the whole study, with both series.
    archive.Add(clip);
    const TArrStudyInfo ticked{archive.Add(ct), archive.Add(other)};
    DiscOrder order = Order(ticked);
    const DiscOutcome outcome = Create(order);
    EXPECT_EQ(outcome.result, DiscOutcome::Complete);
    EXPECT_TRUE(outcome.notCopied.isEmpty() && outcome.notListed.isEmpty());
    // The last step reported must equal the number announced beforehand, or a progress bar would
    // stop short or run over.
    EXPECT_EQ(progress, DiscProject::StepCount(order));

    TArrStudyInfo studies;
    THeaderClass().DicomDir(order.root + "DICOMDIR", studies);
    ASSERT_EQ(studies.size(), 2);
    QStringList listed;
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images) {
                listed << QDir(order.root).relativeFilePath(image.ImgFilename);
                TdcmHdrObj header(image.ImgFilename);
                EXPECT_EQ(header.ReadTagValue(0x0008, 0x0018), image.SopInstUID);
                // The transfer syntax in the file's own header. It must be Explicit VR Little
                // Endian for each object, whatever it was stored in.
                EXPECT_EQ(header.ReadTagValue(0x0002, 0x0010), "1.2.840.10008.1.2.1");
            }
    listed.sort();
    // Equality covers both directions: no file that the directory leaves out and no entry without
    // a file.
    EXPECT_EQ(listed, NamesBelow(order.root).filter("DICOM/"));
    // Five CT slices, the clip as a single file with all its frames, and one MR slice in the
    // second study.
    EXPECT_EQ(listed, QStringList({"DICOM/S00001/SER00001/I00001", "DICOM/S00001/SER00001/I00002",
                                   "DICOM/S00001/SER00001/I00003", "DICOM/S00001/SER00001/I00004",
                                   "DICOM/S00001/SER00001/I00005", "DICOM/S00001/SER00002/I00001",
                                   "DICOM/S00002/SER00001/I00001"}));
}

TEST_F(DiscProjectTest, PicturesAreTurnedAsStoredAndNameTheSide) {
    const Phantom film(Phantom::Radiograph);
    const TStudyInfo study = archive.Add(film);
    const QString file = FilesOf(Order({study}).studies).first();
    // Makes the picture anew at each call, since the test changes the stored states and the file
    // in between.
    const auto picture = [&] {
        const QString jpeg = archive.installation.path("film.jpg");
        SaveWholePicture({file}, *StoredStates(study), jpeg);
        return QImage(jpeg).convertToFormat(QImage::Format_Grayscale8);
    };
    // How many pixels differ by more than JPEG's own noise.
    const auto difference = [](const QImage& a, const QImage& b) {
        int count = 0;
        for (int y = 0; y < a.height(); ++y)
            for (int x = 0; x < a.width(); ++x)
                count += std::abs(qRed(a.pixel(x, y)) - qRed(b.pixel(x, y))) > 30;
        return count;
    };
    const QImage taken = picture();

    TdcmPRObj state;
    const PRImage image = TdcmPRObj::CreateRefImgSeqItem(TdcmHdrObj(file));
    state.CreateNewPRObject();
    state.AddImageReference(image, film.seriesUid);
    // Mirrored left to right without a rotation, which is what mirrored(true, false) does to the
    // first picture below.
    state.SetTurn(image, {true, false, 0});
    // A window of width 1 would leave hardly any grey between black and white. If it were applied,
    // the comparison with the mirrored picture could not come out at zero.
    state.SetWindow(image, {.center = 1, .width = 1});
    ASSERT_TRUE(state.SaveToFile(Archive::Instance().Box().studyFolder(film.studyUid) + "PS0.pre"));
    const QImage stored = picture();
    // Shows that the film is not symmetric. Otherwise the next check would also pass without any
    // mirroring.
    EXPECT_GT(difference(stored, taken), 1000);
    EXPECT_EQ(difference(stored, taken.mirrored(true, false)), 0) << "the window is the film's own";

    // U stands for an unpaired part of the body and must add nothing to the picture. R must draw a
    // letter, which changes more than 50 pixels.
    for (const QString side : {"U", "R"}) {
        ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-i", "(0020,0062)=" + side, file}), 0);
        EXPECT_EQ(difference(picture(), stored) > 50, side == "R");
    }
}

TEST_F(DiscProjectTest, TheViewerShowsTheHousesBannerWithoutPages) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    EXPECT_FALSE(QFile::exists(order.root + "IHE_PDI"));
    // The root already holds the project made above, so the second study can go there only as an
    // extension.
    order = Order({archive.Add(Phantom(Phantom::CT))});
    order.isExtended = order.withViewer = true;
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    EXPECT_TRUE(QFile::exists(order.root + "IHE_PDI/BANNER.JPG"));
}

TEST_F(DiscProjectTest, WhoeverGetsTheDiscCanReadAllOfIt) {
    const QString letter = Folders::siteDiscFiles() + "README.TXT";
    QDir().mkpath(Folders::siteDiscFiles());
    // Readable by its owner alone, so a copy that took over the permissions would be of no use to
    // the disc's receiver.
    WriteFile(letter, "Dear colleague", QFile::ReadOwner);
    const DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    const QStringList names = NamesBelow(order.root);
    EXPECT_TRUE(names.contains("README.TXT"));
    for (const QString& name : names)
        EXPECT_TRUE(QFile::permissions(order.root + name) & QFile::ReadOther) << name.toStdString();
}

TEST_F(DiscProjectTest, AFileThatCannotBeReadIsNotLeftOutInSilence) {
    // A folder stands for the file of another user: root, who often runs the tests, reads every file.
    QDir().mkpath(Folders::siteDiscFiles() + "README.TXT");
    // The run must fail as a whole. A disc reported as complete would hide that the letter is not
    // on it.
    EXPECT_EQ(Create(Order({archive.Add(Phantom(Phantom::CT))})).result, DiscOutcome::FolderFailed);
}

TEST(DiscFiles, AColleaguesLinkGoesOnNoDisc) {
    // The lambda runs in an installation that is set up for it alone. Where the system does not
    // allow that, the result is false and the test is skipped.
    const bool isPossible = RunInSharedInstallation([] {
        const QString key = "/var/lib/home/key", data = Folders::data();
        for (const QString& file : {key, data + "custom.ini"}) WriteFile(file, QByteArray("text"));
        // The link has the name of a settings file but leads to a file outside the data folder.
        // The ordinary file beside it shows that the folder is searched at all.
        ASSERT_TRUE(QFile::link(key, data + "window_settings.json"));
        QStringList fromThere;
        for (const DiscFile& file : DiscFiles(true))
            if (file.source.startsWith(data)) fromThere << file.target;
        EXPECT_EQ(fromThere, QStringList("custom.ini"));
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

TEST_F(DiscProjectTest, AColleaguesFindingsGoWithTheImages) {
    const Phantom ct(Phantom::CT);
    archive.Add(ct);
    const QStringList makers{"ANOTHER", "ORV_TESSARO"};
    QList<PlacedFile> files;
    // Makes three states with the UIDs 1.2.3.7.0 to 1.2.3.7.2: one by ANOTHER and two by
    // ORV_TESSARO.
    for (const QString& maker : makers + QStringList("ORV_TESSARO")) {
        // Starts from an image of the same phantom, so patient and study agree with the stored
        // ones.
        TdcmHdrObj state(ct.write(archive.installation.path("state")).first());
        const QByteArray uid = "1.2.3.7." + QByteArray::number(files.size());
        // The UID stands both in the file's meta header and in the data set, and the two must
        // agree.
        state.AddTag({0x0002, 0x0003}, uid);
        state.AddTag({0x0008, 0x0018}, uid);
        state.AddTag({0x0008, 0x0016}, PresentationStateFiles::sopClass);
        state.AddTag({0x0008, 0x0060}, "PR");
        state.AddTag({0x0020, 0x000E}, uid + ".1");
        state.AddTag({0x0071, 0x0010}, maker.toLatin1());
        state.AddTag({0x0071, 0x0030}, "PS" + QByteArray::number(files.size()) + ".pre");
        // The third state declares that it replaces the second, 1.2.3.7.1. So two of the three are
        // to go onto the disc, one from each maker.
        if (files.size() == 2) state.AddTag(PresentationStateFiles::replacedStates, "1.2.3.7.1");
        state.DeleteTag({0x7FE0, 0x0010});
        const QString file = archive.installation.path(uid);
        ASSERT_TRUE(state.SaveAsDicom(file));
        files << *PlaceFile(file, {.imageBoxDir = Archive::Instance().Box().folder()});
    }
    EXPECT_TRUE(Archive::Instance().Enter(files).isEmpty());
    TStudyInfo row = *Archive::Instance().Row(ct.studyUid);
    // Mix means that the ticks of the single series count, so each of them is ticked below.
    row.Checked = TriStateCheck::Mix;
    row.Series = Archive::Instance().SeriesOf(ct.studyUid);
    for (TSeriesInfo& series : row.Series) series.Checked = true;
    const DiscOrder order = Order({row});
    for (const TSeriesInfo& series : order.studies[0].Series)
        EXPECT_FALSE(series.Images.isEmpty()) << "would count as deleted";
    const DiscOutcome outcome = Create(order);
    EXPECT_EQ(outcome.result, DiscOutcome::Complete);
    EXPECT_EQ(outcome.notListed, QStringList());
    QStringList found;
    for (const QString& name : NamesBelow(order.root).filter("/PRE/"))
        found << TdcmHdrObj(order.root + name).ReadTagValue({0x0071, 0x0010});
    // The files on the disc are numbered, and their order says nothing about the makers. Sorted,
    // the list can be compared with makers, which is in alphabetical order.
    found.sort();
    EXPECT_EQ(found, makers);
}

TEST_F(DiscProjectTest, NoPageHasADeadLink) {
    Phantom ct(Phantom::CT), clip(Phantom::UltrasoundClip);
    clip.studyUid = ct.studyUid;
    clip.seriesNumber = 2;
    archive.Add(clip);
    DiscOrder order = Order({archive.Add(ct)});
    order.withPages = true;
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    EXPECT_EQ(progress, DiscProject::StepCount(order));

    // Walks through the pages as a browser would, beginning with the index. pages holds what is
    // still to be opened, reached what has been.
    QStringList reached, pages{"INDEX.HTM"};
    static const QRegularExpression link(R"re((?:href|src)="([^"]+)")re");
    while (!pages.isEmpty()) {
        const QString page = pages.takeFirst();
        reached << page;
        QFile file(order.root + page);
        // A link to a file that does not exist ends the test here, with the name of the target.
        ASSERT_TRUE(file.open(QIODevice::ReadOnly)) << qPrintable(page);
        if (!page.endsWith(".HTM")) continue;
        auto matches = link.globalMatch(DecodeFileText(file.readAll()));
        while (matches.hasNext()) {
            // Links are relative to the folder of their page. From "A/B.HTM" a link "../C/D.JPG"
            // becomes "A/../C/D.JPG" and, cleaned, "C/D.JPG".
            const QString target = QDir::cleanPath(QFileInfo(page).path() + '/' + matches.next().captured(1));
            // Pages link back to each other, and without this check the walk would not end.
            if (!reached.contains(target) && !pages.contains(target)) pages << target;
        }
    }
    // Counts the pictures reached by links, so a picture that no page shows would be missed here.
    // The clip is one file on the disc but has a picture for each of its frames.
    EXPECT_EQ(reached.filter(".JPG").size(), 1 + ct.slices + clip.slices)
        << "the banner, and one for each frame";
}

TEST_F(DiscProjectTest, ADoseIsNoPictureOfThePages) {
    Phantom ct(Phantom::CT), dose(Phantom::EnhancedMR);
    dose.studyUid = ct.studyUid;
    dose.seriesNumber = 2;
    const QString file = dose.write(archive.installation.path("dose")).first();
    // Turns the written file into an RT Dose by its modality and SOP class. This has to happen
    // before PlaceFile(), so that the archive takes it in as a dose.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", "(0008,0060)=RTDOSE", "-m",
                                             "(0008,0016)=1.2.840.10008.5.1.4.1.1.481.2", file}),
              0);
    const auto placed = PlaceFile(file, {.imageBoxDir = Archive::Instance().Box().folder()});
    ASSERT_TRUE(placed && Archive::Instance().Enter({*placed}).isEmpty());
    DiscOrder order = Order({archive.Add(ct)});
    order.withPages = true;
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    // The dose adds no picture, and the announced number of steps must already allow for that.
    EXPECT_EQ(progress, DiscProject::StepCount(order));
    const QStringList names = NamesBelow(order.root);
    // The dose is on the disc as an object, one file beside the CT slices, though the pages have
    // pictures of the CT alone.
    EXPECT_EQ(names.filter("DICOM/S00001/SER").size(), ct.slices + 1);
    EXPECT_EQ(names.filter("IHE_PDI/S00001/SER").filter(".JPG").size(), ct.slices);
}

TEST_F(DiscProjectTest, AReportHasItsPresentText) {
    const TStudyInfo ticked = archive.Add(Phantom(Phantom::CT));
    TdcmSRObj report;
    report.InitializeDataset();
    // Copies the phantom's patient and study data into the report, so that it is entered under the
    // same study.
    report.AssignStudyLevelTags(TdcmHdrObj(FilesOf(Order({ticked}).studies).first()));
    ASSERT_TRUE(report.AddContent("Finding", "209001", "Fracture", VT_Text, RT_Contains));
    const QString file = archive.installation.path("report.dcm");
    ASSERT_TRUE(report.SaveFile(file));
    const auto placed = PlaceFile(file, {.imageBoxDir = Archive::Instance().Box().folder()});
    ASSERT_TRUE(placed && Archive::Instance().Enter({*placed}).isEmpty());
    // An old page beside the report. The disc must show the text made from the report itself, not
    // this one.
    WriteFile(ImageBox::htmlPage(placed->path), "former text");  // of an earlier version of the program
    // The row dates from before the report was entered. Order() reads the objects again and so
    // finds it.
    const DiscOrder order = Order({ticked});
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    const QStringList pages = NamesBelow(order.root).filter("REPORTS/");
    ASSERT_EQ(pages.size(), 1);
    EXPECT_TRUE(contentOf(order.root + pages[0]).contains("Fracture"));
}

TEST_F(DiscProjectTest, PagesNameEachPatientOnce) {
    Phantom first(Phantom::CT), other(Phantom::CT), second(Phantom::MR);
    other.patientId = "PH-0002";
    other.patientName = "Other^Olaf";
    // The same patient ID as the first phantom, but the name in capitals with empty parts at its
    // end and no birth date. The three studies must still count as two patients.
    second.patientName = "PHANTOM^ANNA^^^";
    second.birthDate.clear();
    first.slices = other.slices = second.slices = 1;
    DiscOrder order = Order({archive.Add(first), archive.Add(other), archive.Add(second)});
    order.withPages = true;
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    // Reads the file at each call, since later runs rewrite it.
    const auto index = [&] { return DecodeFileText(contentOf(order.root + "INDEX.HTM")); };
    EXPECT_TRUE(index().contains("data of 2 patient(s) in 3 studie(s)"));

    Phantom later(Phantom::CT);
    later.slices = 1;
    DiscOrder more = Order({archive.Add(later)});
    more.withPages = more.isExtended = true;
    EXPECT_EQ(Create(more).result, DiscOutcome::Complete);
    // The new study belongs to a patient who is in the index already: the studies go from 3 to 4
    // and the patients stay at 2.
    EXPECT_TRUE(index().contains("data of 2 patient(s) in 4 studie(s)"));

    ASSERT_TRUE(QFile::remove(order.root + "INDEX.HTM"));  // as a project that was made without pages
    Phantom last(Phantom::CT);
    last.slices = 1;
    // Only the studies are exchanged, so the order still asks for pages and for an extension.
    more.studies = Order({archive.Add(last)}).studies;
    EXPECT_EQ(Create(more).result, DiscOutcome::Complete);
    // With the old index gone, the new one covers just the study added now, although the disc
    // holds more.
    EXPECT_TRUE(index().contains("data of 1 patient(s) in 1 studie(s)"));
}

TEST_F(DiscProjectTest, ACancelledExtensionLeavesEverythingAsItWas) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    order.withPages = true;
    ASSERT_EQ(Create(order).result, DiscOutcome::Complete);
    const auto before = filesBelow(order.root);
    // Leaves a gap below the highest number, so that a count of the folders would give a different
    // result from the highest number plus one.
    QDir(order.root).rename("DICOM/S00001", "DICOM/S00003");  // as if two studies had been taken out

    DiscOrder second = Order({archive.Add(Phantom(Phantom::MR))});
    second.withPages = second.isExtended = true;
    EXPECT_EQ(Create(second, 4).result, DiscOutcome::Cancelled);
    // The snapshot has paths as its keys, so the folder gets its old name back for the comparison
    // and loses it again afterwards.
    QDir(order.root).rename("DICOM/S00003", "DICOM/S00001");
    EXPECT_EQ(filesBelow(order.root), before);
    QDir(order.root).rename("DICOM/S00001", "DICOM/S00003");

    progress = 0;
    EXPECT_EQ(Create(second).result, DiscOutcome::Complete);
    EXPECT_TRUE(QFile::exists(order.root + "DICOM/S00004/SER00001/I00001")) << "behind the highest number";
    EXPECT_TRUE(QFile::exists(order.root + "DICOM/S00003/SER00001/I00001"));
    TArrStudyInfo studies;
    THeaderClass().DicomDir(order.root + "DICOMDIR", studies);
    EXPECT_EQ(studies.size(), 2);
}

TEST_F(DiscProjectTest, ACancelledNewProjectIsGone) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    // Stopped after two steps, when work has begun but a new project cannot be complete. Not even
    // the empty root may stay.
    EXPECT_EQ(Create(order, 2).result, DiscOutcome::Cancelled);
    EXPECT_FALSE(QFile::exists(order.root));
}

TEST_F(DiscProjectTest, NothingIsPutAmongOtherThings) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    QDir().mkpath(order.root + "DICOM/S00001");
    // Another patient's file, from a project that was never completed.
    QFile other(order.root + "DICOM/S00001/I00001");
    ASSERT_TRUE(other.open(QIODevice::WriteOnly));
    // A DICOM folder without a DICOMDIR is not taken for a project, so nothing is written there
    // and the foreign file stays by itself.
    EXPECT_EQ(ProjectFolder::Look(order.root), ProjectFolder::Place::Other);
    EXPECT_EQ(Create(order).result, DiscOutcome::FolderFailed);
    EXPECT_EQ(NamesBelow(order.root), QStringList("DICOM/S00001/I00001"));
}

TEST_F(DiscProjectTest, WhatAKilledRunHasLeftIsNoPartOfTheNext) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    // The slash at the end is cut off first. With it, path() would return the project's folder
    // itself and not the one above.
    const QString parent = QFileInfo(order.root.chopped(1)).path();
    // The remains of an interrupted run lie beside the project and not in it. The next run must
    // clear them away.
    QDir().mkpath(parent + "/.unfinished-disc-1/DICOM/S00001");
    ASSERT_EQ(Create(order).result, DiscOutcome::Complete);
    // QDir::Hidden is needed because the name begins with a dot. Without it the list would be
    // empty even if the folder were still there.
    EXPECT_EQ(QDir(parent).entryList({".unfinished*"}, QDir::Dirs | QDir::Hidden), QStringList());

    // The program was killed while it moved the second study to its place, before it had moved the DICOMDIR.
    DiscOrder second = Order({archive.Add(Phantom(Phantom::MR))});
    second.isExtended = true;
    ASSERT_EQ(Create(second).result, DiscOutcome::Complete);
    QDir().mkdir(order.root + ".arrived");
    // The directory now lies only among the arrived files. The folder must still be recognised as
    // a project, or it could never be extended again.
    ASSERT_TRUE(QDir(order.root).rename("DICOMDIR", ".arrived/DICOMDIR"));
    EXPECT_EQ(ProjectFolder::Look(order.root), ProjectFolder::Place::Project);
    Phantom third(Phantom::CT);
    third.patientId = "PH-0003";
    DiscOrder last = Order({archive.Add(third)});
    last.isExtended = true;
    ASSERT_EQ(Create(last).result, DiscOutcome::Complete);
    TArrStudyInfo studies;
    THeaderClass().DicomDir(order.root + "DICOMDIR", studies);
    // Two studies from before the interruption and the one added now. The directory in .arrived
    // was therefore put back and not begun anew.
    EXPECT_EQ(studies.size(), 3);
    EXPECT_FALSE(QFile::exists(order.root + ".arrived"));
}

TEST_F(DiscProjectTest, AStudyIsNotAddedTwiceWhateverHasChangedSince) {
    const Phantom ct(Phantom::CT);
    const TStudyInfo row = archive.Add(ct);
    DiscOrder order = Order({row});
    ASSERT_EQ(Create(order).result, DiscOutcome::Complete);
    const auto before = filesBelow(order.root);
    order.isExtended = true;
    // The study is in the project already, so the run succeeds without writing anything and names
    // it in alreadyThere.
    DiscOutcome outcome = Create(order);
    EXPECT_TRUE(outcome.isUnchanged);
    EXPECT_EQ(outcome.alreadyThere.size(), 1);
    EXPECT_EQ(filesBelow(order.root), before);

    // A further series of the same study. The study is known by its UID, so even its new series is
    // not added to the project.
    Phantom more(Phantom::CT);
    more.studyUid = ct.studyUid;
    more.seriesNumber = 2;
    DiscOrder changed = Order({archive.Add(more)});
    changed.isExtended = true;
    outcome = Create(changed);
    EXPECT_TRUE(outcome.isUnchanged);
    EXPECT_EQ(outcome.alreadyThere.size(), 1);
    EXPECT_EQ(filesBelow(order.root), before);
}

TEST_F(DiscProjectTest, ObjectsThatTheSeriesListLeavesOutComeAlong) {
    const Phantom ct(Phantom::CT);
    const TStudyInfo row = archive.Add(ct);
    DiscOrder order = Order({row});
    // An object in the series' folder that was never registered, like the waveforms of older versions.
    const QString folder = QFileInfo(order.studies.first().Series.first().Images.first().ImgFilename).path();
    // Has the study and series UIDs of the stored series and goes straight into its folder, past
    // the archive. The order above was made earlier and does not know of it.
    Phantom extra(Phantom::CT);
    extra.studyUid = ct.studyUid;
    extra.seriesUid = ct.seriesUid;
    extra.slices = 1;
    ASSERT_TRUE(
        QFile::copy(extra.write(archive.installation.path("extra")).first(), folder + "/1.2.3.4.dcm"));
    EXPECT_EQ(Create(order).result, DiscOutcome::Complete);
    // The series lists five images, so the unlisted one is numbered behind them.
    EXPECT_TRUE(QFile::exists(order.root + "DICOM/S00001/SER00001/I00006"));
}

TEST_F(DiscProjectTest, AMissingObjectIsTold) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    const QList<TImageInfo> images = order.studies.first().Series.first().Images;
    const QString missing = images[1].ImgFilename, cutOff = images[3].ImgFilename;
    // One image is gone and another is 500 bytes short. Both must be named, in the order of the
    // series, while the other three are still copied.
    ASSERT_TRUE(QFile::remove(missing) && QFile::resize(cutOff, QFileInfo(cutOff).size() - 500));
    const DiscOutcome outcome = Create(order);
    EXPECT_EQ(outcome.result, DiscOutcome::Faulty);
    EXPECT_EQ(outcome.notCopied, QStringList({missing, cutOff}));
    EXPECT_TRUE(outcome.notListed.isEmpty());
    EXPECT_EQ(QDir(order.root + "DICOM/S00001/SER00001").entryList(QDir::Files).size(), 3);
}

TEST_F(DiscProjectTest, OtherProgramsAcceptTheDirectory) {
    DiscOrder order = Order({archive.Add(Phantom(Phantom::CT))});
    ASSERT_EQ(Create(order).result, DiscOutcome::Complete);
    QProcess check;
    // Puts the error channel into the same output, so a complaint is found on whichever channel it
    // is written.
    check.setProcessChannelMode(QProcess::MergedChannels);
    check.start("dciodvfy", {order.root + "DICOMDIR"});
    // Waits without a time limit. It also fails if the checking program cannot be started, so a
    // missing program does not pass as a good directory.
    ASSERT_TRUE(check.waitForFinished(-1));
    const QByteArray output = check.readAll();
    EXPECT_FALSE(output.contains("Error")) << output.constData();
}
