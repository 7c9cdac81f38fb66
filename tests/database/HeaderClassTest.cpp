// Files and DICOMDIRs as rows of the study list, and the marks of objects that the server would not accept.
#include <gtest/gtest.h>

#include <QFile>

#include "core/Files.h"
#include "database/ReadStudies.h"
#include "dicom/DcmDirObj.h"
#include "platform/Folders.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// The lines that begin with # must count as absent, as the tests rely on RLELossless and
// MRImageStorage being refused. Entries are given both by keyword and by plain UID.
const char* const profile = R"(
[[TransferSyntaxes]]
[AnyTransferSyntax]
TransferSyntax1 = LittleEndianExplicit
TransferSyntax2 = 1.2.840.10008.1.2
#TransferSyntax3 = RLELossless
[[PresentationContexts]]
[Contexts]
PresentationContext1 = 1.2.840.10008.5.1.4.1.1.2\AnyTransferSyntax
PresentationContext2 = UltrasoundImageStorage\AnyTransferSyntax
#PresentationContext3 = MRImageStorage\AnyTransferSyntax
[[Profiles]]
[Default]
PresentationContexts = Contexts
)";

// The constructor has reader read the small profile, so a test that uses reader starts with CT and
// ultrasound in two transfer syntaxes. A test that needs other rules makes its own THeaderClass.
class FileRows : public testing::Test {
protected:
    FileRows() {
        WriteFile(installation.path("setup.cfg"), profile);
        reader.ReadSetupCFG(installation.path("setup.cfg"));
    }
    // Writes one slice and returns the mark that reading its header left in the study. The reading
    // must succeed for refused objects too: they are still listed, and IsReadable tells them
    // apart.
    Readable markOf(Phantom::Kind kind, const QString& syntax = "1.2.840.10008.1.2.1") {
        Phantom phantom(kind);
        phantom.slices = 1;
        phantom.transferSyntax = syntax;
        TStudyInfo study;
        EXPECT_TRUE(reader.ReadImageHeader(phantom.write(installation.path("files"))[0], study, false));
        return study.IsReadable;
    }

    TestInstallation installation;
    THeaderClass reader;
};

}  // namespace

TEST_F(FileRows, MarksWhatTheServerWouldNotAccept) {
    EXPECT_EQ(markOf(Phantom::CT), Readable::Yes);
    EXPECT_EQ(markOf(Phantom::CT, "1.2.840.10008.1.2"), Readable::Yes);
    EXPECT_EQ(markOf(Phantom::Ultrasound), Readable::Yes);
    EXPECT_EQ(markOf(Phantom::MR), Readable::UnknownClass);
    EXPECT_EQ(markOf(Phantom::CT, "1.2.840.10008.1.2.5"), Readable::UnknownSyntax);
    // Class and syntax are both unknown here, and the mark names the syntax, so the syntax takes
    // precedence.
    EXPECT_EQ(markOf(Phantom::MR, "1.2.840.10008.1.2.5"), Readable::UnknownSyntax);
    // This UID ends with a dot too many and must still match 1.2.840.10008.1.2 of the profile.
    EXPECT_TRUE(reader.TSIsSupported("1.2.840.10008.1.2."));
    // Without a profile of the server every class counts as supported.
    EXPECT_TRUE(THeaderClass().SOPClassSupported("1.2.3"));
}

TEST_F(FileRows, TheProfileThatIsShippedTakesFilmsAndCompressedImages) {
    THeaderClass shipped;
    shipped.ReadSetupCFG(Folders::defaults() + "Server/setup.cfg");
    for (const char* syntax :
         {"1.2.840.10008.1.2.1", "1.2.840.10008.1.2.1.99", "1.2.840.10008.1.2.2", "1.2.840.10008.1.2.4.50",
          "1.2.840.10008.1.2.4.51", "1.2.840.10008.1.2.4.57", "1.2.840.10008.1.2.4.70",
          "1.2.840.10008.1.2.4.80", "1.2.840.10008.1.2.4.90", "1.2.840.10008.1.2.4.91",
          "1.2.840.10008.1.2.4.100", "1.2.840.10008.1.2.4.102", "1.2.840.10008.1.2.5"})
        EXPECT_TRUE(shipped.TSIsSupported(syntax)) << syntax;
    EXPECT_TRUE(shipped.SOPClassSupported("1.2.840.10008.5.1.4.1.1.77.1.4.1"));
    EXPECT_FALSE(shipped.SOPClassSupported("1.3.12.2.1107.5.9.1"));
}

TEST_F(FileRows, OnePrivateObjectAmongImagesMarksNoStudy) {
    Phantom phantom(Phantom::MR);
    phantom.slices = 1;
    QStringList files = phantom.write(installation.path("private"));
    EXPECT_EQ(ReadStudies(files, false, {}, reader).value(0).IsReadable, Readable::UnknownClass);
    Phantom images(Phantom::CT);
    // The shared study UID joins both files into one row. One acceptable image is then enough for
    // Yes, although the refused file comes first in the list.
    images.studyUid = phantom.studyUid;
    files << images.write(installation.path("images"));
    const TArrStudyInfo studies = ReadStudies(files, false, {}, reader);
    ASSERT_EQ(studies.size(), 1);
    EXPECT_EQ(studies[0].IsReadable, Readable::Yes);
}

TEST_F(FileRows, StatesAreNoImages) {
    Phantom phantom(Phantom::CT);
    TStudyInfo study = ReadStudies(phantom.write(installation.path("files")), false).value(0);
    // The copied series brings its images along, so the study holds twice phantom.slices entries.
    // Those under PR must not be counted.
    study.Series.append(study.Series.first());
    study.Series.last().SerModality = "PR";
    // Modalities and NumberOfFiles are derived from Series, so they have to be computed again
    // after the change.
    study.SetDerivedValues();
    EXPECT_EQ(study.Modalities, "CT\\PR");
    EXPECT_EQ(study.NumberOfFiles, QString::number(phantom.slices));
}

// On a slow disc it would take minutes to pass over the frames of all films.
TEST_F(FileRows, AFilmIsListedWithoutPassingOverItsFrames) {
    Phantom clip(Phantom::UltrasoundClip);
    clip.transferSyntax = "1.2.840.10008.1.2.5";
    const QString file = clip.write(installation.path("film"))[0];
    QByteArray bytes = contentOf(file);
    // The six bytes are the tag (7FE0,0010) in little endian order and the type OB; the length is
    // given because a zero byte lies among them. Tag 4, type 2, reserved 2 and length 4 bytes make
    // 12, so frames points just behind the element's header.
    const qsizetype frames = bytes.indexOf(QByteArray("\xE0\x7F\x10\0OB", 6)) + 12;
    // The file keeps its length, but the items that hold the compressed frames are now zeros. A
    // reader that walked through them would find no frame, so the count has to come from the
    // header.
    WriteFile(file, bytes.first(frames) + QByteArray(bytes.size() - frames, '\0'));
    const TArrStudyInfo studies = ReadStudies({file}, false);
    ASSERT_EQ(studies.size(), 1);
    EXPECT_EQ(studies[0].Series[0].Images[0].NumberOfFrames, QString::number(clip.slices));
}

TEST_F(FileRows, ReadsAFileIntoARow) {
    Phantom phantom(Phantom::CT);
    phantom.patientName = QString::fromUtf8("Müller^Änne");
    const QString file = phantom.write(installation.path("files"))[1];
    TStudyInfo study;
    ASSERT_TRUE(reader.ReadImageHeader(file, study, true));
    EXPECT_EQ(study.PatientName, QString::fromUtf8("Müller, Änne"));
    EXPECT_EQ(study.StudyInstanceUID, phantom.studyUid);
    ASSERT_EQ(study.Series.size(), 1);
    EXPECT_EQ(study.Series[0].SerInstUID, phantom.seriesUid);
    const TImageInfo& image = study.Series[0].Images.first();
    EXPECT_EQ(image.SopInstUID, phantom.sopInstanceUid(1));
    EXPECT_EQ(image.ImPosPat, "-30\\-40\\53");
    EXPECT_EQ(image.ImgFilename, file);
}

TEST_F(FileRows, LeavesTheRowAloneWhenThereIsNoPicture) {
    TStudyInfo study;
    study.PatientName = "before";
    EXPECT_FALSE(reader.ReadImageHeader(installation.path("missing"), study, false));
    EXPECT_FALSE(reader.ReadImageHeader(installation.path("setup.cfg"), study, false));
    // An object with a readable header but a class that is no picture. It is passed in memory,
    // which uses the other overload of ReadImageHeader.
    TdcmHdrObj raw;
    raw.AddTag(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.66");
    raw.AddTag(0x0010, 0x0010, "after");
    EXPECT_FALSE(reader.ReadImageHeader(raw, study, false));
    // The name would be "after" if the row were filled before the class is checked.
    EXPECT_EQ(study.PatientName, "before");
    EXPECT_TRUE(study.Series.isEmpty());
}

TEST_F(FileRows, ListsTheStudiesOfADisc) {
    TdcmDirObj directory;
    Phantom ct(Phantom::CT), clip(Phantom::UltrasoundClip);
    ct.slices = 2;
    // Writes the phantom below disc/ and enters its files by a path relative to the DICOMDIR, with
    // backslashes between the parts as DICOM file IDs have them. The ASSERT leaves just this
    // lambda, not the test.
    const auto add = [&](const Phantom& phantom, const QString& folder) {
        const QStringList files = phantom.write(installation.path("disc/" + folder));
        for (const QString& file : files) {
            TdcmHdrObj header(file);
            ASSERT_TRUE(directory.AddDatasetToDir(header, folder + '\\' + QFileInfo(file).fileName()));
        }
    };
    add(ct, "CT");
    add(clip, "US");
    ASSERT_TRUE(directory.WriteToFile(installation.path("disc/DICOMDIR")));
    TArrStudyInfo studies;
    reader.DicomDir(installation.path("disc/DICOMDIR"), studies);
    ASSERT_EQ(studies.size(), 2);
    EXPECT_EQ(studies[0].Server, "Filesystem");
    EXPECT_EQ(studies[0].PatientName, "Phantom, Anna");
    ASSERT_EQ(studies[0].Series[0].Images.size(), 2);
    // The relative entry with its backslash has been turned into the path of a real file.
    EXPECT_TRUE(QFile::exists(studies[0].Series[0].Images[1].ImgFilename));
    EXPECT_EQ(studies[1].Series[0].SerModality, "US");
}
