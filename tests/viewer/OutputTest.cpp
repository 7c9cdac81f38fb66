// Pictures, captures and movies of what the reader sees.
#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTableView>
#include <QTest>

#include "ViewerInstallation.h"
#include "core/Files.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "imageview/ReadingData.h"
#include "support/DcmtkTools.h"
#include "support/FileContent.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/dialogs/ExportDialog.h"
#include "viewer/ActiveView.h"
#include "viewer/CreatedObjects.h"
#include "viewer/StudyDisplay.h"
#include "viewer/StudyModel.h"

namespace {

// Fixture for the output commands. A test imports phantoms, opens their studies, queues answers
// for the dialogs to come and triggers a command by its name. The result arrives after the command
// has returned, so each test waits with Until for files or questions before it compares anything.
class Output : public ViewerInstallation {
protected:
    // The folder has to exist before a test body runs: tests put files of their own there and type
    // names in it.
    Output() { QDir().mkpath(folder); }

    // Name and ID of the patient are the same text. Each call builds a new phantom, so two calls
    // with one patient give two studies of that patient.
    TStudyInfo Series(const QString& patient, int slices) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = patient;
        phantom.patientId = patient;
        phantom.slices = slices;
        Import(phantom);
        return Row(phantom.studyUid);
    }
    // A failed ASSERT leaves only this function, not the test that called it. The test then goes
    // on to its own checks.
    void Run(const char* command) {
        QAction* action = Parts().commands.Find(command);
        ASSERT_TRUE(action) << command;
        // Refresh brings the enabled state up to date with what is open now. The check after it
        // matters because triggering a disabled action does nothing, and the test would then only
        // run into a timeout without saying why.
        Parts().commands.Refresh();
        ASSERT_TRUE(action->isEnabled()) << command;
        action->trigger();
    }
    // Sorted by name, so that tests can compare whole lists and rely on first(). Files a test has
    // put there itself are counted too.
    QStringList Written() const { return QDir(folder).entryList(QDir::Files, QDir::Name); }

    // Ends with a slash because the tests append file names directly.
    const QString folder = installation.path("pictures/");
};

}  // namespace

// Ten slices in 2 x 2 tiles make the pages 1-4, 5-8 and 9-10. Each page is one file and carries
// the number of its first image, hence I1, I5 and I9.
TEST_F(Output, ASeriesInTilesIsExportedPageByPage) {
    Open({Series("Holm^Ida", 10)});
    Parts().active.View()->SetTiling(2, 2);
    ASSERT_TRUE(Painted());
    PreparedAnswers answers;
    // The suffix that is typed chooses the format, and the rest becomes the start of every file
    // name. Without a suffix, as in the next test, the files are JPEG.
    answers.Choose({folder + "Holm.bmp"});
    Run("aktuelleSerie1");
    ASSERT_TRUE(Until([&] { return Written().size() == 3; })) << Written().join(' ').toStdString();
    EXPECT_EQ(Written(), QStringList({"Holm S1 I1.bmp", "Holm S1 I5.bmp", "Holm S1 I9.bmp"}));
    const QImage page(folder + "Holm S1 I1.bmp");
    EXPECT_EQ(page.width() % 8, 0);
}

// Images 1 and 2 are written, image 3 meets a file that exists, and No stops the export there.
// Image 4 must therefore be absent, and the file in the way must keep its content.
TEST_F(Output, NoToOverwritingEndsTheExport) {
    Open({Series("Holm^Ida", 4)});
    WriteFile(folder + "Holm S1 I3.jpg", "mine");
    PreparedAnswers answers;
    answers.Choose({folder + "Holm"}).Press(QMessageBox::No);
    Run("ganzeStudie1");
    // Asked counts the file dialog as well: the first entry is the choice of the name, the second
    // the question about overwriting.
    ASSERT_TRUE(Until([&] { return answers.Asked().size() == 2; }));
    EXPECT_EQ(Written(), QStringList({"Holm S1 I1.jpg", "Holm S1 I2.jpg", "Holm S1 I3.jpg"}));
    EXPECT_EQ(contentOf(folder + "Holm S1 I3.jpg"), "mine");
}

TEST_F(Output, ObjectsWithoutPicturesAreLeftOut) {
    Phantom ct(Phantom::CT);
    ct.slices = 2;
    ct.seriesNumber = 2;
    Import(ct);
    // The numbers complete the common beginning of the storage class UIDs, which is put in front
    // of them below.
    const std::pair<const char*, const char*> kinds[] = {{"481.3", "RTSTRUCT"}, {"481.2", "RTDOSE"}};
    for (const auto& [sopClass, modality] : kinds) {
        Phantom other(Phantom::CT);
        // The shared study UID puts the object into the study of the CT, so that exporting the
        // whole study comes across it.
        other.studyUid = ct.studyUid;
        other.slices = 1;
        // An ordinary phantom file serves as template; only its class and modality are replaced
        // before it is saved and imported.
        TdcmHdrObj header(other.write(installation.path(modality)).first());
        header.AddTag(Tag::SOPClassUID, QByteArray("1.2.840.10008.5.1.4.1.1.") + sopClass);
        header.AddTag(Tag::Modality, modality);
        header.SetWriteWithPreamble(true);
        const QString file = installation.path("other.dcm");
        ASSERT_TRUE(header.SaveAsDicom(file));
        ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    }
    Open({Row(ct.studyUid)});
    PreparedAnswers answers;
    answers.Choose({folder + "Holm"});
    Run("ganzeStudie1");
    ASSERT_TRUE(Until([&] { return Written().size() == 2; }));
    // The one entry is the file dialog. A second would mean that the export had complained about
    // the objects it left out.
    EXPECT_EQ(answers.Asked().size(), 1) << answers.Details().join('|').toStdString();
}

// Three exports into one folder: a name that is taken, a name with dots that are not a suffix, and
// two studies whose files would collide.
TEST_F(Output, PicturesGetTheNameThatWasTyped) {
    const TStudyInfo morning = Series("Holm^Ida", 1), evening = Series("Holm^Ida", 1);
    Open({morning, evening});
    WriteFile(folder + "Thumb.jpg", "mine");
    PreparedAnswers answers;
    // For a single image a name with a picture suffix is used exactly as typed, without series and
    // image numbers. It therefore hits the existing file and leads to the question.
    answers.Choose({folder + "Thumb.jpg"}).Press(QMessageBox::No);
    Run("aktuellesBild1");
    ASSERT_TRUE(Until([&] { return answers.Asked().size() == 2; }));
    EXPECT_EQ(contentOf(folder + "Thumb.jpg"), "mine");
    // The part after the last dot is no picture format, so it has to stay in the name and .jpg is
    // added behind it. Cutting it off as a suffix would give 12.03.jpg.
    answers.Choose({folder + "12.03.2026"});
    Run("aktuellesBild1");
    ASSERT_TRUE(Until([&] { return Written().size() == 2; }));
    // Digits sort before letters, so this file comes ahead of Thumb.jpg.
    EXPECT_EQ(Written().first(), "12.03.2026.jpg");
    // The files of both studies would get the same name: day, description and numbers are equal.
    answers.Choose({folder + "All.bmp"});
    Run("allegeladenenStudien1");
    // Thumb.jpg, the file named by the date and one picture from each of the two studies.
    ASSERT_TRUE(Until([&] { return Written().size() == 4; }));
    // The file with the added number comes first in the list because a space sorts before the dot
    // of the plain name.
    EXPECT_TRUE(Written().filter("All").first().endsWith("S1 I1 (2).bmp"))
        << Written().join('|').toStdString();
}

// When pictures are exported without texts, the patient's name must not come back through the file
// name. The studies are then told apart by a running number.
TEST_F(Output, ATypedNameWithoutTextsNamesNoPatient) {
    Open({Series("Holm^Ida", 1), Series("Berg^Ole", 1)});
    PreparedAnswers answers;
    // Exports both studies under the given name and returns the files whose names contain it.
    // Every call needs a name that is not part of an earlier one, or old files would be returned
    // as well.
    const auto written = [&](const QString& name, bool texts) {
        // The dialog is one shared instance, so the switch outlives this export. It is set back to
        // true below, or later exports would start without texts.
        TExportDialog::GetInstance().SetShowOverlay(texts);
        const qsizetype before = Written().size();
        answers.Choose({folder + name});
        Run("allegeladenenStudien1");
        // Each study has a single image, so one export adds two files.
        EXPECT_TRUE(Until([&] { return Written().size() == before + 2; }));
        TExportDialog::GetInstance().SetShowOverlay(true);
        return Written().filter(name);
    };
    EXPECT_EQ(written("Subject-017", false),
              QStringList({"Subject-017 1 S1 I1.jpg", "Subject-017 2 S1 I1.jpg"}));
    // With texts, the patient is named in the files; one of the two belongs to Holm.
    EXPECT_EQ(written("Shown", true).filter("Holm").size(), 1);
    // This name is treated differently from one like Subject-017: the patient's name is added
    // although the texts are off.
    EXPECT_EQ(written("AllStudies", false).filter("Holm").size(), 1)
        << "the next export would get the same names";
    // From here on the viewer itself hides the texts. That alone is enough to keep the patient out
    // of the names, even with the switch of the dialog on.
    Run("Overlay1");
    EXPECT_EQ(written("Subject-018", true).filter("Holm"), QStringList()) << "\"Texts\" is off in the viewer";
}

TEST_F(Output, APictureThatCannotBeWrittenEndsTheExportWithItsName) {
    Open({Series("Holm^Ida", 4)});
    PreparedAnswers answers;
    // Nothing creates the subfolder, so the first picture already fails. The second entry in Asked
    // is then the error message, and its details have to name the picture.
    answers.Choose({folder + "missing/Holm.jpg"});
    Run("ganzeStudie1");
    ASSERT_TRUE(Until([&] { return answers.Asked().size() == 2; }));
    EXPECT_TRUE(answers.Details().last().contains("Holm S1 I")) << answers.Details().last().toStdString();
}

// Takes three captures while switching between two patients. Each must carry the data of the study
// it was taken from, and the second one of Ida must join the series her first one opened.
TEST_F(Output, CapturesJoinTheirOwnStudy) {
    const TStudyInfo ida = Series("Holm^Ida", 2), ole = Series("Berg^Ole", 2);
    // Lossy Image Compression. It is set only in Ida's images, so a capture shows by it which
    // source image it took its attributes from.
    constexpr TTagArray lossy{0x0028, 0x2110};
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(ida.StudyInstanceUID))
        for (const TImageInfo& image : Archive::Instance().ImagesOf(ida.StudyInstanceUID, series.SerInstUID))
            output("dcmodify", {"-nb", "-i", "(0028,2110)=01", image.ImgFilename});
    Open({ida, ole});
    // Mirrors Ida's images only. Her third capture is taken after a visit to the other study, so
    // the mirroring has to survive the switch there and back.
    Parts().active.View()->Display().SetImageFlipRight(true);
    // Shows the study, captures it and waits for exactly one new object, so that the next call
    // never starts while a capture is still under way.
    const auto capture = [&](const TStudyInfo& study, const char* command) {
        const qsizetype before = Parts().created.Files().size();
        Parts().display.ShowStudy(Parts().studies.IndexOf(study.StudyInstanceUID));
        // The view may still hold the previous patient after ShowStudy. Without this wait, the
        // capture could be taken from the wrong study.
        EXPECT_TRUE(Until([&] {
            return Parts().active.View()->HasImage() &&
                   Parts().active.View()->DicomData().PatientID == study.PatientID;
        }));
        EXPECT_TRUE(Painted());
        Run(command);
        EXPECT_TRUE(Until([&] { return Parts().created.Files().size() == before + 1; }));
    };
    capture(ida, "CreatenewSecCapseries1");
    capture(ole, "SecCapBtn");
    capture(ida, "SecCapBtn");
    // A set, so captures that share a series count once: three captures, two series.
    QSet<QString> series;
    for (const QString& file : Parts().created.Files()) {
        TdcmHdrObj object(file);
        const bool isIda = object.ReadTagValue(Tag::StudyInstanceUID) == ida.StudyInstanceUID;
        EXPECT_EQ(object.ReadTagValue(Tag::PatientName), isIda ? "Holm^Ida" : "Berg^Ole");
        EXPECT_EQ(object.ReadTagValue(Tag::BitsStored), "8");
        EXPECT_EQ(object.ReadTagValue(Tag::SamplesPerPixel), "1");
        // An absent element reads as empty text, which is what Ole's capture must give.
        EXPECT_EQ(object.ReadTagValue(lossy), isIda ? "01" : "");
        // Patient Orientation. The rows run towards the left side of the patient (L), or towards
        // the right (R) once the image is mirrored; the columns keep P.
        EXPECT_EQ(object.ReadTagValue({0x0020, 0x0020}), isIda ? "R\\P" : "L\\P");
        series << object.ReadTagValue(Tag::SeriesInstanceUID);
    }
    EXPECT_EQ(series.size(), 2);
    // Her CT series and one series of captures. A third would mean that the last capture had
    // opened a series of its own.
    EXPECT_EQ(Archive::Instance().SeriesOf(ida.StudyInstanceUID).size(), 2);
}

// The first letter says where the rows point, the second where the columns point. With L\F, L is
// at the right edge and F at the bottom. A clockwise quarter turn brings the top (H) to the right
// and the right edge (L) to the bottom: H\L. At 45 degrees no letter fits an edge, so the value
// stays empty.
TEST_F(Output, CapturesOfTurnedRadiographsHaveTheLettersOfTheView) {
    const struct {
        const char* orientation;
        int degrees;
        const char* expected;
    } cases[] = {{"L\\F", 90, "H\\L"},    {"A\\F", 270, "F\\P"}, {"L\\F", 45, ""}, {"", 90, ""},
                 {"L\\DI", 270, "DI\\M"}, {"L\\DI", 90, ""}};  // "PR\L" would be read as a person's
    for (const auto& [orientation, degrees, expected] : cases) {
        // A new phantom in each round has its own study and series, so no rotation or orientation
        // is carried over from the case before.
        const Phantom radiograph(Phantom::Radiograph);
        const QString file = radiograph.write(installation.path(radiograph.seriesUid)).first();
        // The orientation must be in the file before the import and the opening, since the capture
        // derives its own value from it.
        output("dcmodify", {"-nb", "-i", QStringLiteral("(0020,0020)=") + orientation, file});
        ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
        Open({Row(radiograph.studyUid)});
        Parts().active.View()->Display().SetImageRotationAngle(degrees);
        // The list of created objects keeps growing over the cases. The copy taken here lets the
        // loop below check only what this case has added.
        const QStringList before = Parts().created.Files();
        Run("SecCapBtn");
        ASSERT_TRUE(Until([&] { return Parts().created.Files().size() > before.size(); }));
        for (const QString& capture : Parts().created.Files()) {
            if (before.contains(capture)) continue;
            EXPECT_EQ(TdcmHdrObj(capture).ReadTagValue({0x0020, 0x0020}), expected) << orientation << degrees;
        }
    }
}

TEST_F(Output, ANewCaptureSeriesTakesNoNumberThatIsInUse) {
    const TStudyInfo study = Series("Holm^Ida", 2);
    Open({study});
    // The count is the total of objects created so far, not the number of new ones.
    const auto capture = [&](int count) {
        Run("CreatenewSecCapseries1");
        ASSERT_TRUE(Until([&] { return Parts().created.Files().size() == count; }));
    };
    capture(1);
    Phantom other(Phantom::CT);
    other.patientName = other.patientId = study.PatientID;
    other.studyUid = study.StudyInstanceUID;
    // Takes the very number the archive would hand out next, as a series arriving between two
    // captures could. The second capture then has to move on to another number.
    other.seriesNumber = Archive::Instance().NextSeriesNumber(study.StudyInstanceUID);
    Import(other);
    capture(2);
    QStringList numbers;
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID))
        numbers << series.SeriesNumber;
    // The CT, the first capture, the series that came in between and the second capture.
    EXPECT_EQ(numbers.size(), 4);
    // removeDuplicates returns how many entries it dropped, so 0 means that all four numbers
    // differ.
    EXPECT_EQ(numbers.removeDuplicates(), 0) << numbers.join(' ').toStdString();
}

TEST_F(Output, ACaptureIsOfferedForTheArchiveAlsoWhenTheWindowIsClosedAtOnce) {
    TStudyInfo study = Series("Holm^Ida", 2);
    // The study now counts as one that came from a server, which is what makes the viewer offer
    // its captures for sending.
    study.Server = "Archive";
    Open({study});
    Run("CreatenewSecCapseries1");
    // Closes the window directly after the command, without waiting for the capture. The object
    // must still be created, and the offer has to be made later.
    form->close();
    ASSERT_TRUE(Until([&] { return !Parts().created.Files().isEmpty(); }));
    // Created only now, so it counts nothing but what the reopening of the study asks.
    const PreparedAnswers answers;
    Open({study});
    EXPECT_EQ(answers.Asked().size(), 1);
}

TEST_F(Output, ASeriesBecomesAMovie) {
    Open({Series("Holm^Ida", 3)});
    PreparedAnswers answers;
    // The handler runs while the movie dialog is open. The file name is queued inside it because
    // the button it clicks opens the file dialog from within this one.
    answers.Use([&](QDialog& form) {
        EXPECT_EQ(form.findChild<QSpinBox*>("SpinEdit3")->value(), 40) << "as the player shows them";
        EXPECT_FALSE(form.findChild<QLabel*>("lbTexts")->isHidden());
        answers.Choose({folder + "film.avi"});
        form.findChild<QPushButton*>("TntBitBtn1")->click();
        // The dialog may close only when the movie is there, so the handler waits before it
        // returns the result.
        EXPECT_TRUE(Until([&] { return QFile::exists(folder + "film.avi"); }));
        return int(QDialog::Accepted);
    });
    Run("ExportasAVI1");
    // AVI is a RIFF container, and these four characters open every such file.
    EXPECT_EQ(contentOf(folder + "film.avi").left(4), "RIFF");

    // Selected images are frames of their own, also when they were selected in a view with tiles.
    Parts().active.View()->Display().SetWindow(4000, 0);
    Parts().active.View()->SetTiling(2, 2);
    ASSERT_TRUE(Painted());
    // Selects the image shown in the active tile. Only this one goes into the second movie,
    // although the view has four tiles.
    Parts().data.selected.Add(Parts().active.View()->GetActiveView()->Key());
    // Switches the texts off, so the hint about them in the dialog has to be hidden this time.
    Run("Overlay1");
    answers.Use([&](QDialog& form) {
        EXPECT_TRUE(form.findChild<QLabel*>("lbTexts")->isHidden()) << "no frame has the name";
        form.findChild<QAbstractButton*>("cbSelection")->setChecked(true);
        form.findChild<QComboBox*>()->setCurrentIndex(0);
        answers.Choose({folder + "selected.avi"});
        form.findChild<QPushButton*>("TntBitBtn1")->click();
        EXPECT_TRUE(Until([&] { return QFile::exists(folder + "selected.avi"); }));
        return int(QDialog::Accepted);
    });
    Run("ExportasAVI1");
    const QByteArray selected = contentOf(folder + "selected.avi");
    EXPECT_LT(selected.count(char(0)), selected.size() / 2) << "black";
}

// A value about the patient changes in all files of the study, any other value in its image alone.
TEST_F(Output, AChangedHeaderValueReachesWhoeverKnowsIt) {
    // The three images make the difference visible: a new name must appear three times, a new
    // slice thickness once.
    const TStudyInfo study = Series("Holm^Ida", 3);
    Open({study});
    // Opens the header list, changes one element and returns the text of the last question, which
    // is the confirmation. The callers read from it whether the change was announced for all
    // images.
    const auto change = [&](const QString& element, const QString& value) {
        PreparedAnswers answers;
        answers.Use([&](QDialog& header) {
            auto* list = header.findChild<QTableView*>();
            // The search stops at the first hit, so a size of 1 means that the element was found,
            // not that it occurs once.
            const QModelIndexList rows = list->model()->match(list->model()->index(0, 0), Qt::DisplayRole,
                                                              element, 1, Qt::MatchContains);
            EXPECT_EQ(rows.size(), 1) << element.toStdString();
            // value(0) gives an invalid index if nothing was found, so the test reports the failed
            // check above and does not crash.
            list->setCurrentIndex(rows.value(0));
            // Queued in the order in which editing asks: first the input of the new value, then
            // the confirmation.
            answers
                .Use([&](QDialog& query) {
                    query.findChild<QLineEdit*>("edText")->setText(value);
                    return int(QDialog::Accepted);
                })
                .Press(QMessageBox::Yes);
            QMetaObject::invokeMethod(&header, "Edit1Click");
            // The list being enabled is taken as the sign that the change is finished. The callers
            // read the files right after this.
            EXPECT_TRUE(Until([&] { return list->isEnabled(); }));
            return 0;
        });
        Run("DICOMHeaderDump1");
        return answers.Asked().last();
    };
    // Reads the files themselves, one value per image in the order of the archive. The last check
    // of the test depends on that order.
    const auto valuesOf = [&](TTagArray tag) {
        QStringList values;
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID))
            for (const TImageInfo& image :
                 Archive::Instance().ImagesOf(study.StudyInstanceUID, series.SerInstUID))
                values << TdcmHdrObj(image.ImgFilename).ReadTagValue(tag);
        return values;
    };
    EXPECT_TRUE(change("[PatientName]", "Holm^Ada").contains("all images"));
    EXPECT_EQ(valuesOf(Tag::PatientName), QStringList(3, "Holm^Ada"));
    EXPECT_EQ(Row(study.StudyInstanceUID).PatientName, "Holm^Ada");
    // The open view learns of the change on its own, possibly after the files have been written,
    // hence the wait.
    EXPECT_TRUE(Until([&] { return Parts().active.View()->DicomData().PatientName == "Holm^Ada"; }));

    // With several images in a view, the one with the frame is changed.
    Parts().active.View()->SetTiling(2, 1);
    TdView* second = Parts().active.View()->Tiles()[1];
    ASSERT_TRUE(Until([&] { return second->HasImage(); }));
    // The click moves the frame to the second tile. Without it the first image would be the one
    // that is changed.
    QTest::mouseClick(second, Qt::LeftButton, {}, {50, 50});
    constexpr TTagArray thickness{0x0018, 0x0050};
    EXPECT_FALSE(change("[SliceThickness]", "7").contains("all images"));
    const QStringList values = valuesOf(thickness);
    EXPECT_EQ(values.count("7"), 1);
    // Index 1 is the second image, the one in the tile that was clicked.
    EXPECT_EQ(values.value(1), "7");
}
