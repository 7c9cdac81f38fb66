/*
 * Runs a real viewer window through whole reading sessions and checks what a reader would see.
 * Phantom studies are written as files, usually imported into a test database, and opened; then
 * the tests click, replace stored images, let more images arrive or close the window. Results are
 * read from the widgets and from Parts(), whose studies, placement, views and measurements belong
 * to the window as a whole. Images and thumbnails appear with a delay, so many checks wait with
 * Until() or Painted(). UpdateTimerTimer() is called directly, which makes the window look for
 * arrivals at a known moment.
 */
#include <QDir>
#include <QLabel>
#include <QListView>
#include <QMenu>
#include <QMutex>
#include <QProcess>
#include <QScrollBar>
#include <QTest>
#include <QToolButton>
#include <algorithm>

#include "ViewerInstallation.h"
#include "core/DicomSettings.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "database/ImportFileToDatabase.h"
#include "database/ReadStudies.h"
#include "database/Registration.h"
#include "database/ReportedStudy.h"
#include "dicom/Uids.h"
#include "imageview/ReadingData.h"
#include "picture/PatientMix.h"
#include "picture/measuring/Measurement.h"
#include "platform/Folders.h"
#include "support/TriggerCommands.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/ThumbBar.h"
#include "ui/language/Language.h"
#include "viewer/CreatedObjects.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyTabs.h"
#include "viewer/ThumbnailPanel.h"
#include "viewer/ViewPool.h"
#include "viewer/hosts.h"

namespace {

// The widgets are looked up again on each call. A pointer to one must not be kept across
// MakeWindow(), which puts a new window in the place of the old one.
class Viewer : public ViewerInstallation {
protected:
    StudyTabs* tabs() { return form->findChild<StudyTabs*>(); }
    // The default name is the list of the active study; "SeriesScrollBox2" is the one that sbAdd
    // opens for a second study.
    TThumbBar* thumbs(const char* name = "SeriesScrollBox") { return form->findChild<TThumbBar*>(name); }
    QWidget* button(const char* name) { return form->findChild<QWidget*>(name); }
    // Sends a real mouse click to the middle of the tab. Setting the index in code would pass by
    // the click handling, which is what changes the study.
    void clickTab(int index) {
        QTest::mouseClick(tabs(), Qt::LeftButton, {}, tabs()->tabRect(index).center());
    }
    // Puts a horizontal distance from (5,5) to (20,5) straight into the measurement store. No view
    // is involved, so the image need not be on the screen.
    void addLine(const QString& sopUid) {
        MeasurementEntry line;
        line.sopUid = sopUid;
        line.frame = 1;
        line.kind = Measurement::Distance;
        line.points = {{5, 5}, {20, 5}};
        Parts().data.measurements.Add(line);
    }
    // Stores a presentation state with a window width of 300 and a distance on the first image. Afterwards
    // the viewer's window is a new one.
    QString storeState(const Phantom& series, const QString& name) {
        // Opened alone, so that the active view is sure to show this study.
        Open({Row(series.studyUid)});
        TdView* view = form->GetActViewer();
        addLine(series.sopInstanceUid(0));
        view->Display().SetWindow(300, 70);
        // The entries name the files of the series in this view. Their keys serve as file paths
        // below.
        const auto files = Parts().studies.Files(Parts().placement.PlaceOf(view));
        for (const SeriesEntry& entry : files->entries)
            view->PR()->AddImageReference({entry.sopClassUid, entry.sopInstanceUid, 1, entry.key},
                                          series.seriesUid);
        // Takes over all that the store holds, so a measurement left from earlier work would be
        // saved in this state as well.
        view->PR()->SetMeasurements(Parts().data.measurements.Entries());
        // The state goes one folder above the images: with a key like "study/series/1.dcm" the
        // path is "study/series/../PS0.pre", which cleanPath() shortens to "study/PS0.pre".
        const QString file = QFileInfo(files->entries[0].key).dir().filePath("../" + name);
        EXPECT_TRUE(view->PR()->SaveToFile(file));
        form->DiscardFindings({series.seriesUid});  // as if another reader had made them
        MakeWindow();
        return QDir::cleanPath(file);
    }
};

// Keeps the messages that the window sends to an information system.
class Listener : public IRisNotifier {
public:
    void CallWindowControl(int code) override { heard << "window " + QString::number(code); }
    void CallStudyOpen(const TStudyInfo& study) override { heard << "study " + study.PatientName; }
    // Kept in the order of the calls, so that a test can compare the whole sequence.
    QStringList heard;
};

// Replaces a stored image, as the corrected images of a device do.
bool replaceStored(const QString& file, const Phantom& study) {
    // The study is named in mayChangePatient because the replacing files carry another name or
    // birth date than the stored ones.
    const std::optional<PlacedFile> placed = PlaceFile(
        file, {.imageBoxDir = Archive::Instance().Box().folder(), .mayChangePatient = {study.studyUid}});
    // True needs both steps: the file got its place, and entering it in the archive gave back an
    // empty result.
    return placed && Archive::Instance().Enter({*placed}).isEmpty();
}

}  // namespace

TEST_F(Viewer, OpensAStudyWithTabLayoutAndThumbnails) {
    Settings().AutoTileViews = true;
    Open({Study("Holm^Ida", {"Scout", "Axial", "Coronal"})});
    ASSERT_EQ(tabs()->count(), 1);
    EXPECT_TRUE(tabs()->tabToolTip(0).startsWith("Holm, Ida")) << tabs()->tabToolTip(0).toStdString();
    // Three series do not fit into one row of two, so the grid becomes 2 by 2 and the fourth view
    // stays empty, which is the "" below.
    EXPECT_EQ(Parts().views.Grid(1), QPoint(2, 2));
    EXPECT_EQ(Shown(), (QStringList{"Scout", "Axial", "Coronal", ""}));
    EXPECT_TRUE(button("sbAdd")->isHidden());
    EXPECT_TRUE(thumbs("SeriesScrollBox2")->isHidden());

    EXPECT_EQ(thumbs()->GetAllSeriesDescriptions(), (QStringList{"1: Scout", "2: Axial", "3: Coronal"}));
    EXPECT_EQ(thumbs()->FullFocusedThumbID(), "1/0");
    // Thumbnails are drawn after the list is filled; the third one is waited for.
    EXPECT_TRUE(Until([&] { return !thumbs()->GetThumb("3/0").isNull(); }));
}

TEST_F(Viewer, StudiesOfOneDayHaveTheirTime) {
    TArrStudyInfo studies;
    // The leading zeros matter: 004500 is a quarter to one at night and must read 00:45, not 45:00
    // or 4:50.
    for (const char* time : {"004500", "053000"}) {
        Phantom chest(Phantom::Radiograph);
        chest.studyTime = time;
        Import(chest);
        studies << Row(chest.studyUid);
    }
    Open(studies);
    EXPECT_TRUE(tabs()->tabText(0).endsWith(" 00:45")) << tabs()->tabText(0).toStdString();
    EXPECT_TRUE(tabs()->tabText(1).endsWith(" 05:30")) << tabs()->tabText(1).toStdString();
    const auto labels = form->findChildren<QLabel*>();
    // One label is enough. The line break after the time shows that it stands in a text of several
    // lines.
    EXPECT_TRUE(std::any_of(labels.begin(), labels.end(), [](const QLabel* label) {
        return label->text().contains(" 00:45\n");
    })) << "beside the thumbnails";
}

TEST_F(Viewer, AnotherPatientsImagesNeverStandUnderThisName) {
    const TStudyInfo first = Study("First^Patient", {"A", "B"}), second = Study("Second^Patient", {"C", "D"});
    // One view for each of the two series, so both can be compared after a click.
    Settings().CurrentMonitor1Split = {2, 1};
    Open({first, second});
    // The clicks alternate between tab 1 and tab 0. Click 20 is even and ends on tab 0, which is
    // why A and B are expected after the loop.
    for (int click = 1; click <= 20; ++click) {
        clickTab(click % 2);
        // Pauses of 0 to 6 ms let the next click fall into different moments of the loading.
        QTest::qWait(click % 7);
        // The rule at any moment: a view is either empty or shows an image of the active study. An
        // empty view is allowed while images are still being read.
        for (const TdView* view : Parts().views.Views())
            ASSERT_TRUE(!view->HasImage() || view->DicomData().SUID == Parts().studies.ActiveStudyUid())
                << "after click " << click;
    }
    ASSERT_TRUE(Until([&] { return Shown() == QStringList{"A", "B"}; }));
    // A replaced patient is not shown again either, even when his images are read late.
    form->ShowStudies({first}, false);
    form->ShowStudies({second}, false);
    ASSERT_TRUE(Until([&] { return Shown() == QStringList{"C", "D"}; }));
    // Time for a late image of the first patient to turn up. Without it the checks below could
    // pass too early.
    QTest::qWait(200);
    EXPECT_EQ(Shown(), (QStringList{"C", "D"}));
    EXPECT_EQ(thumbs()->GetAllSeriesDescriptions(), (QStringList{"1: C", "2: D"}));
}

TEST_F(Viewer, AStudyThatGrowsLeavesTheReaderInPeace) {
    Phantom ct(Phantom::CT);
    ct.slices = 5;
    Import(ct);
    Open({Row(ct.studyUid)});
    TdView* view = form->GetActViewer();
    // Image numbers count from 0, so this is the fourth of five images.
    ASSERT_TRUE(Parts().placement.ShowSeriesImage(view, 3));
    ASSERT_TRUE(Painted());
    const QString shown = view->DicomData().SopInstUID;
    addLine(shown);

    // Writes the study again with 35 more images. The scroll bar then runs from 0 to 39, while the
    // image and its measurement have to stay.
    ct.slices = 40;
    Import(ct);
    Phantom late(Phantom::CT);
    late.studyUid = ct.studyUid;
    late.seriesNumber = 0;  // comes before the one on the screen
    late.seriesDescription = "Late";
    Import(late);
    form->UpdateTimerTimer();
    EXPECT_EQ(view->ScrollBar->maximum(), 39);
    EXPECT_EQ(view->LoadedImageNumber(), 3);
    EXPECT_EQ(view->DicomData().SopInstUID, shown);
    EXPECT_EQ(Parts().data.measurements.All().size(), 1);
    EXPECT_EQ(thumbs()->GetAllSeriesDescriptions(), (QStringList{"0: Late", "1: Phantom series"}));
    // The first number is the place in the list, counted from 1, and not the series number: "0:
    // Late" has moved in at place 1, so the shown series 1 is now at place 2.
    EXPECT_EQ(thumbs()->FullFocusedThumbID(), "2/0");
}

TEST_F(Viewer, AStudyThatArrivesOpensAtItsFirstImageUnlessSomebodyIsAtWork) {
    for (const bool isAtWork : {false, true}) {
        const Phantom ct(Phantom::CT);
        // Each round writes into a folder of its own, so the files of the first round are not
        // overwritten.
        const QStringList files = ct.write(installation.path(isAtWork ? "second" : "first"));
        // The fourth slice comes alone, and the view has nothing else to open with.
        ASSERT_FALSE(ImportFileToDatabase(files[3], false).isEmpty());
        Open({Row(ct.studyUid)});
        TdView* view = form->GetActViewer();
        ASSERT_EQ(view->DicomData().SopInstUID, ct.sopInstanceUid(3));
        // A single click into the view is what counts as being at work.
        if (isAtWork) QTest::mouseClick(view, Qt::LeftButton, {}, {50, 50});
        // Slice 0 comes second, so the view has to move to it after it has already shown another
        // image. The last arrival, slice 4, must not move it again.
        for (const int slice : {1, 0, 4}) {
            ASSERT_FALSE(ImportFileToDatabase(files[slice], false).isEmpty());
            form->UpdateTimerTimer();
        }
        ASSERT_TRUE(Painted());
        EXPECT_EQ(view->DicomData().SopInstUID, ct.sopInstanceUid(isAtWork ? 3 : 0));
        // Slices 0, 1, 3 and 4 are there; four images give a maximum of 3.
        EXPECT_EQ(view->ScrollBar->maximum(), 3);
    }
}

TEST_F(Viewer, ACorrectedNameReplacesTheWrongOneOnTheScreen) {
    Phantom ct(Phantom::CT);
    ct.patientName = "Wrong^Name";
    Import(ct);
    Open({Row(ct.studyUid)});
    TdView* view = form->GetActViewer();
    const auto show = [&](int image) { return Parts().placement.ShowSeriesImage(view, image) && Painted(); };
    // Shows each image once under the wrong name, so that a copy kept from this pass would be
    // found out below. Going backwards leaves the view at image 0.
    for (int image = ct.slices - 1; image >= 0; --image) ASSERT_TRUE(show(image));
    ct.patientName = "Right^Name";
    // Replaces all images of the series and lets the window notice it. It uses the name that ct
    // has at the time of the call, so the name must be changed first.
    const auto correct = [&] {
        for (const QString& file : ct.write(installation.path("corrected")))
            ASSERT_TRUE(replaceStored(file, ct));
        form->UpdateTimerTimer();
    };
    correct();
    EXPECT_TRUE(tabs()->tabToolTip(0).startsWith("Right, Name")) << tabs()->tabToolTip(0).toStdString();
    // The image on the screen changes without any action of the reader.
    EXPECT_TRUE(Until([&] { return view->DicomData().PatientName == ct.patientName; }));
    for (int image = 0; image < ct.slices; ++image) {
        ASSERT_TRUE(show(image));
        EXPECT_EQ(view->DicomData().PatientName.toStdString(), "Right^Name") << "image " << image;
        // The patient that the view compares with must have been corrected too; otherwise the
        // right name would now raise the warning.
        EXPECT_FALSE(ComparedWith(view->PatientMixInfo, view->DicomData()).PatientDiffers);
    }
    ASSERT_TRUE(show(0));
    // With two tiles the view shows two images at once. Both have to be read again, not just the
    // one in the first tile.
    view->SetTiling(2, 1);
    ASSERT_TRUE(Until([&] { return view->Tiles().last()->HasImage(); }));
    ct.patientName = "Married^Name";
    correct();
    for (const TdView* tile : view->Tiles())
        EXPECT_TRUE(Until([&] { return tile->DicomData().PatientName == ct.patientName; }));
}

TEST_F(Viewer, ViewsThatAnEnlargedOneHidesStayUpToDate) {
    Phantom ct(Phantom::CT);
    Import(ct);
    Open({Row(ct.studyUid)});
    Parts().placement.SetSplitView(2, 1, 1);
    // Views are counted from 1, so this is the second one.
    TdView* hidden = Parts().views.View(2);
    Parts().placement.LoadSeriesIntoView(hidden, {ct.studyUid, ct.seriesUid, 0});
    ASSERT_TRUE(Painted());
    Parts().views.SetActiveView(Parts().views.View(1));
    // Enlarging the first view hides the second, which keeps its image. The rest of the test works
    // on that hidden view.
    Parts().placement.ToggleSplitView(Parts().views.View(1));
    ASSERT_TRUE(hidden->isHidden() && hidden->HasImage());
    form->Commands()->Refresh();
    // Triggered while the first view is active. The hidden view shows the same series and has to
    // turn with it.
    form->Commands()->Find("N45Drehung1")->trigger();
    EXPECT_TRUE(Until([&] { return hidden->State().angle == 90; }));
    ct.patientName = "Right^Name";
    for (const QString& file : ct.write(installation.path("corrected"))) ASSERT_TRUE(replaceStored(file, ct));
    form->UpdateTimerTimer();
    EXPECT_TRUE(Until([&] { return hidden->DicomData().PatientName == ct.patientName; }));
}

TEST_F(Viewer, TheStudyBesideWarnsAsSoonAsThePatientIsAnother) {
    // Both phantoms have the same patient data at first, so the study beside starts without a
    // warning.
    Phantom ct(Phantom::CT), prior(Phantom::CT);
    Import(ct);
    Import(prior);
    Settings().CurrentMonitor1Split = {2, 1};
    Open({Row(ct.studyUid), Row(prior.studyUid)});
    // The first study is the active one; the last view is used for the prior, so that the two
    // stand side by side.
    TdView* beside = Parts().views.VisibleViews().last();
    Parts().placement.LoadSeriesIntoView(beside, {prior.studyUid, prior.seriesUid, 0});
    ASSERT_TRUE(Painted());
    ASSERT_EQ(beside->DicomData().SUID, prior.studyUid);
    // Corrects the first study only. The warning is expected in the other view, whose own images
    // do not change.
    const auto correct = [&](bool isOther) {
        for (const QString& file : ct.write(installation.path("corrected")))
            ASSERT_TRUE(replaceStored(file, ct));
        form->UpdateTimerTimer();
        EXPECT_TRUE(Until([&] { return beside->State().patientMix.PatientDiffers == isOther; }));
    };
    EXPECT_FALSE(beside->State().patientMix.PatientDiffers);
    ct.patientName = "Other^Name";
    correct(true);
    ct.patientName = prior.patientName;
    correct(false);
    // The names agree again at this point, so the birth date alone has to raise the warning.
    ct.birthDate = "19770101";
    correct(true);
}

TEST_F(Viewer, AHalfCorrectedStudyWarnsOnTheImagesWithAnotherName) {
    Phantom ct(Phantom::CT);
    ct.patientName = "Wrong^Name";
    Import(ct);
    ct.patientName = "Right^Name";
    // takeLast() below removes the last file from the list. That image gets the right name now,
    // and the remaining files are kept for the end of the test.
    QStringList files = ct.write(installation.path("corrected"));
    ASSERT_TRUE(replaceStored(files.takeLast(), ct));
    Open({Row(ct.studyUid)});
    const TdView* view = form->GetActViewer();
    EXPECT_EQ(view->DicomData().PatientName.toStdString(), "Wrong^Name");
    // The first image agrees with the patient that the view compares with, so it is not marked as
    // another's. ShowWarning is set all the same, because the series holds two names.
    EXPECT_FALSE(ComparedWith(view->PatientMixInfo, view->DicomData()).PatientDiffers);
    EXPECT_TRUE(view->PatientMixInfo.ShowWarning);
    ASSERT_TRUE(Parts().placement.ShowSeriesImage(form->GetActViewer(), ct.slices - 1) && Painted());
    EXPECT_EQ(view->DicomData().PatientName.toStdString(), "Right^Name");
    EXPECT_TRUE(ComparedWith(view->PatientMixInfo, view->DicomData()).PatientDiffers);

    // Once the other images are replaced as well, the whole series has one name, and the warning
    // on the last image has to go.
    for (const QString& file : files) ASSERT_TRUE(replaceStored(file, ct));
    form->UpdateTimerTimer();
    EXPECT_TRUE(Until([&] { return !ComparedWith(view->PatientMixInfo, view->DicomData()).PatientDiffers; }));
}

TEST_F(Viewer, AnotherDiscInTheDriveWarns) {
    Phantom disc(Phantom::CT), next(Phantom::CT);
    next.patientName = "Berg^Ole";
    next.patientId = "8";
    // Read once, while the first disc is in the drive. Later openings use this same list, though
    // the files behind it may have changed.
    TArrStudyInfo list = ReadStudies(disc.write(installation.path("drive")), true);
    const auto warns = [&] {
        Open(list);
        return form->GetActViewer()->State().patientMix.PatientDiffers;
    };
    EXPECT_FALSE(warns());
    next.write(installation.path("drive"));  // files of the same names
    // The list still describes the first patient, but the file that is read now belongs to Berg.
    EXPECT_TRUE(warns());
    disc.write(installation.path("drive"));
    list[0].PatientID = "invented";  // by the program that made the disc, for its list alone
    // A difference in the list's patient ID alone is no sign of another disc, since the files
    // themselves are the first ones again.
    EXPECT_FALSE(warns());
}

TEST_F(Viewer, OnlyAClickChangesTheStudy) {
    Open({Study("First^Patient", {"A"}), Study("Second^Patient", {"B"})});
    // One notch of the wheel. A plain tab bar can change its tab on the wheel or an arrow key,
    // which would change the patient by accident.
    QWheelEvent wheel(QPointF(5, 5), tabs()->mapToGlobal(QPointF(5, 5)), {}, {0, -120}, {}, {},
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(tabs(), &wheel);
    QTest::keyClick(tabs(), Qt::Key_Right);
    EXPECT_EQ(Parts().studies.ActiveIndex(), 0);
    EXPECT_EQ(tabs()->currentIndex(), 0);
    // At the first study there is a way forward but none back; at the last one it is the other way
    // round.
    EXPECT_FALSE(button("sbNextStudy")->isHidden());
    EXPECT_TRUE(button("sbPrevStudy")->isHidden());

    clickTab(1);
    EXPECT_EQ(Parts().studies.ActiveIndex(), 1);
    ASSERT_TRUE(Until([&] { return Shown().value(0) == "B"; }));
    EXPECT_TRUE(button("sbNextStudy")->isHidden());
}

TEST_F(Viewer, ClicksAtOnePlaceGoFromStudyToStudy) {
    Open({Study("First^Patient", {"A"}), Study("Second^Patient", {"B"}), Study("Third^Patient", {"C"})});
    QWidget* panel = button("fpSeriesThumb");
    // Measured once, before the first click. If the button moved when the study changes, the
    // second click would hit whatever childAt() finds at the old place.
    const QPoint place = button("sbNextStudy")->mapTo(panel, QPoint(9, 9));
    for (int study = 1; study <= 2; ++study) {
        QTest::mouseClick(panel->childAt(place), Qt::LeftButton);
        EXPECT_EQ(Parts().studies.ActiveIndex(), study);
        // Lets the window arrange its buttons before the next click.
        QTest::qWait(20);
    }
}

TEST_F(Viewer, AddedStudiesComeBesideTheShownOne) {
    const TStudyInfo first = Study("Patient", {"A"}), prior = Study("Patient", {"Old"});
    Open({first});
    // With true the study is added to the open ones; with false it would replace them. The shown
    // study stays active.
    form->ShowStudies({prior}, true);
    EXPECT_EQ(tabs()->count(), 2);
    EXPECT_EQ(Parts().studies.ActiveIndex(), 0);
    EXPECT_EQ(Shown(), QStringList{"A"});

    QTest::mouseClick(button("sbAdd"), Qt::LeftButton);  // shows the series of the other study
    EXPECT_FALSE(thumbs("SeriesScrollBox2")->isHidden());
    EXPECT_EQ(thumbs("SeriesScrollBox2")->GetAllSeriesDescriptions(), QStringList{"1: Old"});
    QTest::mouseClick(button("sbClose"), Qt::LeftButton);
    EXPECT_TRUE(thumbs("SeriesScrollBox2")->isHidden());

    // The button closes the second study's list, also when the reader has worked in that study.
    QTest::mouseClick(button("sbAdd"), Qt::LeftButton);
    // Loading a series of the second study into the active view makes that study the active one.
    Parts().placement.LoadSeriesIntoView(form->GetActViewer(), Parts().studies.PlaceOf(1, "1/0"));
    ASSERT_EQ(Parts().studies.ActiveIndex(), 1);
    QTest::mouseClick(button("sbAdd"), Qt::LeftButton);
    // The second list still belongs to the prior study, although that is now the active study too.
    EXPECT_EQ(Parts().placement.SecondStudy(), prior.StudyInstanceUID);
    // Keyboard focus can be checked only in an active window.
    form->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(form.get()));
    // The list with the focus is about to be hidden, and Qt then passes the focus on to another
    // widget.
    thumbs("SeriesScrollBox2")->findChild<QListView*>()->setFocus();
    QTest::mouseClick(button("sbClose"), Qt::LeftButton);
    EXPECT_EQ(qobject_cast<QToolButton*>(QApplication::focusWidget()), nullptr) << "Space would press it";
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), QStringList{"Old"}) << "what stands in the views stays";

    form->ShowStudies({prior}, true);  // the study is open already, so its tab is chosen
    EXPECT_EQ(tabs()->count(), 2);
    EXPECT_EQ(Parts().studies.ActiveIndex(), 1);
}

TEST_F(Viewer, StoredStatesComeBackOnceAndLeaveOtherWorkAlone) {
    Phantom ct(Phantom::CT);
    Import(ct);
    storeState(ct, "PS0.pre");
    const TStudyInfo other = Study("Other^Patient", {"B"});
    Open({other});
    addLine(form->GetActViewer()->DicomData().SopInstUID);
    // Added while the other study is active. The stored distance joins the one just drawn there,
    // which makes two.
    form->ShowStudies({Row(ct.studyUid)}, true);
    ASSERT_TRUE(Until([&] { return Parts().data.measurements.All().size() == 2; }));
    clickTab(1);
    ASSERT_TRUE(Until([&] { return form->GetActViewer()->HasImage(); }));
    EXPECT_EQ(form->GetActViewer()->Display().WindowWidth(), 300);
    // Changing to the tab must not read the state a second time, or there would be three.
    EXPECT_EQ(Parts().data.measurements.All().size(), 2);
}

TEST_F(Viewer, WorkStaysWithItsStudyUntilTheProgramEnds) {
    Phantom ct(Phantom::CT), stored(Phantom::CT);
    Import(ct);
    Import(stored);
    storeState(stored, "PS0.pre");
    const TStudyInfo other = Study("Other^Patient", {"B"});
    MeasurementStore& measurements = Parts().data.measurements;
    Open({Row(ct.studyUid), Row(stored.studyUid)});
    // Comes from the stored state, although the study opened beside another one.
    ASSERT_TRUE(Until([&] { return measurements.All().size() == 1; }));
    measurements.Remove(measurements.All());  // the stored findings are wrong
    addLine(ct.sopInstanceUid(0));
    addLine(ct.sopInstanceUid(3));  // an image that was never on the screen
    form->GetActViewer()->Display().SetWindow(500, 9);
    form->close();
    // Closing empties the store for the next patient, but the work is kept aside and returns
    // below.
    EXPECT_TRUE(measurements.IsEmpty());

    Open({other});
    EXPECT_TRUE(measurements.IsEmpty());
    // This line belongs to the other study and must not be among the two that come back with ct.
    addLine(form->GetActViewer()->DicomData().SopInstUID);
    Open({Row(ct.studyUid)});
    EXPECT_EQ(measurements.All().size(), 2);
    EXPECT_EQ(form->GetActViewer()->Display().WindowWidth(), 500);
    Open({Row(ct.studyUid)});  // a second double click on the study
    EXPECT_EQ(measurements.All().size(), 2);
    EXPECT_EQ(form->GetActViewer()->Display().WindowWidth(), 500);
    // The file still contains the distance, but the reader has removed it, so it does not return.
    // The stored window width of 300 was not touched and still applies.
    Open({Row(stored.studyUid)});
    EXPECT_TRUE(measurements.IsEmpty());
    EXPECT_EQ(form->GetActViewer()->Display().WindowWidth(), 300);
}

TEST_F(Viewer, StatesThatArriveAfterTheImagesJoinThem) {
    for (const bool readerHasChangedTheWindow : {false, true}) {
        Phantom ct(Phantom::CT);
        Import(ct);
        // Under this name the file is not taken for a state, so the first opening shows the
        // phantom's own window width.
        const QString state = storeState(ct, "on its way");
        Open({Row(ct.studyUid)});
        ASSERT_EQ(form->GetActViewer()->Display().WindowWidth(), ct.windowWidth);
        if (readerHasChangedTheWindow) form->GetActViewer()->Display().SetWindow(500, 9);

        // The new name makes it a state in the same folder, as if it had just arrived.
        ASSERT_TRUE(QFile::rename(state, QFileInfo(state).path() + "/PS0.pre"));
        ct.slices = 6;
        Import(ct);
        form->UpdateTimerTimer();
        ASSERT_TRUE(Until([&] { return Parts().data.measurements.All().size() == 1; }));
        ASSERT_TRUE(Painted());
        // A window that the reader has set wins over the stored 300. The distance is added in both
        // rounds.
        EXPECT_EQ(form->GetActViewer()->Display().WindowWidth(), readerHasChangedTheWindow ? 500 : 300);
    }
}

TEST_F(Viewer, ThePatientOfAnEarlierOpeningIsForgotten) {
    const TStudyInfo first = Study("First^Patient", {"A"}), second = Study("Second^Patient", {"B"});
    // Loads the first series of the second study and tells whether it is marked as another
    // patient's.
    const auto differs = [&] {
        Parts().placement.LoadSeriesIntoView(form->GetActViewer(), Parts().studies.Places(1)[0]);
        EXPECT_TRUE(Until([&] { return Shown().value(0) == "B"; }));
        return form->GetActViewer()->State().patientMix.PatientDiffers;
    };
    Open({first, second});
    EXPECT_TRUE(differs());
    TStudyInfo remote;  // no image of this study has come yet
    remote.StudyInstanceUID = "1.2.3";
    remote.Server = "Night archive";
    // The study in front has no patient name and no image. Nothing is known to compare with, and
    // the first patient of the earlier opening must not be used instead.
    form->ShowStudies({remote, second}, false);
    EXPECT_FALSE(differs());
}

TEST_F(Viewer, AutoContrastHoldsForAllViewsOfTheNextStudy) {
    Settings().AutoTileViews = true;
    Open({Study("First^Patient", {"A"})});
    form->Commands()->Find("Autokontrast1")->trigger();
    Open({Study("Second^Patient", {"B", "C"})});
    // Includes the view for C, which a study with one series did not need.
    for (const TdView* view : Parts().views.VisibleViews()) EXPECT_TRUE(view->FAutoContrast);
}

TEST_F(Viewer, OpensFilesWithoutDatabase) {
    Phantom ct(Phantom::CT);
    ct.write(installation.path("disc"));
    // The list is built by hand, as there is no database entry to make it from.
    TStudyInfo study;
    study.StudyInstanceUID = ct.studyUid;
    study.Server = "Filesystem";
    TSeriesInfo series;
    series.SerInstUID = ct.seriesUid;
    series.SerDesc = "From disc";
    for (int slice = 0; slice < ct.slices; ++slice) {
        TImageInfo image;
        image.SopInstUID = ct.sopInstanceUid(slice);
        image.SopClassUID = ct.sopClassUid();
        image.ImageNumber = QString::number(slice + 1);
        // The number is filled up to four digits: slice 0 gives IM0001.dcm, the name under which
        // the phantom writes it.
        image.ImgFilename =
            installation.path("disc") + QString("/IM%1.dcm").arg(slice + 1, 4, 10, QChar('0'));
        series.Images.append(image);
    }
    study.Series.append(series);
    Open({study});
    EXPECT_EQ(form->GetActViewer()->DicomData().SopInstUID, ct.sopInstanceUid(0));
    // Files opened from a folder are for viewing; nothing may be stored with them.
    EXPECT_FALSE(Parts().studies.Source(0)->CanStore());

    // One image is left, and it is declared as something without a picture. The views then have to
    // say so instead of staying blank.
    study.Series[0].Images.resize(1);
    study.Series[0].Images[0].SopClassUID = "1.2.840.10008.5.1.4.1.1.9.1.1";  // an ECG
    form->ShowStudies({study}, false);
    EXPECT_TRUE(Until([&] {
        const QList<QLabel*> texts = Parts().views.findChildren<QLabel*>();
        return std::any_of(texts.begin(), texts.end(), [](const QLabel* text) {
            return text->isVisible() && text->text().contains("nothing that can be shown");
        });
    }));
}

TEST_F(Viewer, NamesStatesOfOtherMakersThatAreNotShown) {
    Phantom ct(Phantom::CT);
    ct.seriesDescription = "Axial";
    const QString image = ct.write(installation.path("disc")).first(), state = installation.path("state.dcm");
    // dcmpsmk and dcmodify are tools of DCMTK and must be found in the path. The first makes a
    // presentation state for the image, the second enters another maker without leaving a backup
    // file.
    ASSERT_EQ(QProcess::execute("dcmpsmk", {image, state}), 0);
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-i", "Manufacturer=Somebody", state}), 0);
    // Log messages can come from other threads, so the list is locked for writing and for the
    // checks.
    QMutex mutex;
    QStringList warnings;
    TLogger::getInstance()->SetLogDestination(TLogger::ToCallback);
    TLogger::getInstance()->SetLogLimit(LOG_WARNING);
    TLogger::getInstance()->SetOnLogNotify([&](const TLogRecord& record) {
        const QMutexLocker lock(&mutex);
        if (record.Level == LOG_WARNING) warnings << record.LogMessage;
    });
    Open(ReadStudies({image, state}, true));
    // The callback refers to local variables of this test and has to be removed before they are
    // gone.
    TLogger::getInstance()->SetOnLogNotify({});
    const QMutexLocker lock(&mutex);
    // Exactly one: the state is named once, with its maker and the series it belongs to.
    ASSERT_EQ(warnings.size(), 1);
    EXPECT_TRUE(warnings[0].contains("Somebody") && warnings[0].contains("1: Axial"))
        << warnings[0].toStdString();
}

TEST_F(Viewer, ClosesAndOpensAgain) {
    Listener ris;
    form->SetHosts(nullptr, &ris);
    const TStudyInfo study = Study("Holm^Ida", {"A"});
    Open({study});
    form->close();
    EXPECT_FALSE(form->isVisible());
    EXPECT_FALSE(form->ShowsStudy(study.StudyInstanceUID));
    EXPECT_FALSE(form->GetActViewer()->HasImage());
    // Compared as a whole, so a call that is missing, doubled or out of order fails the test.
    EXPECT_EQ(ris.heard, (QStringList{"window 6", "study Holm, Ida", "window 4"}));
    Open({study});
    EXPECT_EQ(Shown(), QStringList{"A"});
}

TEST_F(Viewer, RestsWhenItIsClosedDuringAFilm) {
    // Counts the timer events of the whole program. Returning false lets each event go on to its
    // receiver.
    struct Counter : QObject {
        int timers = 0;
        bool eventFilter(QObject*, QEvent* event) override {
            timers += event->type() == QEvent::Timer;
            return false;
        }
    } counter;
    Open({Study("Patient", {"A"})});
    form->Commands()->Find("Startautoplay1")->trigger();
    form->close();
    // Installed after closing, so timers that ran during the film are not counted.
    qApp->installEventFilter(&counter);
    QTest::qWait(200);
    // A few timers may go on. The limit is one event every 2 ms on average, which a film that
    // still runs at full speed would pass.
    EXPECT_LT(counter.timers, 100);
}

TEST_F(Viewer, EachStudyIsToldFromTheOthers) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    // The names are equal on purpose, so that only the patient ID can tell the two studies apart.
    first.patientName = second.patientName = "UNKNOWN^MALE";
    first.patientId = "E-1";
    second.patientId = "E-2";
    Import(first);
    Import(second);
    Open({Row(first.studyUid)});
    const auto* tabs = form->findChild<StudyTabs*>();
    // Collects the visible texts beside the thumbnails that carry the name.
    const auto labels = [&] {
        QStringList texts;
        for (const QLabel* label : form->findChild<ThumbnailPanel*>()->findChildren<QLabel*>())
            if (label->isVisible() && label->text().contains("UNKNOWN")) texts << label->text();
        return texts;
    };
    EXPECT_FALSE(tabs->tabText(0).contains("E-1"));
    EXPECT_TRUE(labels().isEmpty()) << "a single study needs no name there";
    Open({Row(second.studyUid)}, true);
    // The first tab changes too: it had no ID while it was alone and gets one when the second
    // study comes.
    EXPECT_TRUE(tabs->tabText(0).endsWith("E-1") && tabs->tabText(1).endsWith("E-2"));
    ASSERT_FALSE(labels().isEmpty());
    EXPECT_TRUE(labels().first().endsWith("E-1")) << labels().first().toStdString();
}

TEST_F(Viewer, AsksBeforeCreatedObjectsAreLost) {
    TStudyInfo study = Study("Holm^Ida", {"A"});
    study.Server = "Night archive";
    TStudyInfo local = Study("Berg^Ole", {"B"});
    Open({study, local});
    // Answers the message boxes and records them. Without it a question would stop the test and
    // wait for somebody.
    PreparedAnswers answers;
    form->AddCreatedObject("/tmp/b.dcm", local.StudyInstanceUID);
    form->CheckAddedFiles();
    EXPECT_TRUE(answers.Asked().isEmpty()) << "a study without a node has nowhere to send to";
    form->AddCreatedObject("/tmp/a.dcm", study.StudyInstanceUID);
    answers.Press(QMessageBox::Yes);  // the node is not among the settings
    // Replacing the studies is what raises the question, since the first one would leave the
    // window with an object that was not sent.
    Open({local});
    EXPECT_EQ(answers.Asked().size(), 2) << "the question, and what could not be sent";
    EXPECT_TRUE(Parts().created.Files().isEmpty());

    // A study that was fetched earlier comes from the database, and its archive is known.
    auto node = std::make_unique<TDNode>();
    // The name has to match the one given to SetArchive() below, which links the study to this
    // node.
    node->Name = node->AETitle = "PACS";
    node->IP = "127.0.0.1";
    node->Port = "1";
    node->SetNodeType("Server");
    TConfig::GetInstance()->GetInfo()->GetDicomSettings()->DicomNodes.push_back(std::move(node));
    ReportedStudy::SetArchive(local.StudyInstanceUID, "PACS");
    form->CheckAddedFiles();
    EXPECT_EQ(answers.Asked().size(), 2) << "nothing was made";
    form->AddCreatedObject("/tmp/b.dcm", local.StudyInstanceUID);
    form->CheckAddedFiles();
    EXPECT_EQ(answers.Asked().size(), 3);
    form->ClearViewer();
    form->AddCreatedObject("/tmp/c.dcm", local.StudyInstanceUID);
    // The study is no longer open, yet its object still counts when the program is about to end.
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_EQ(answers.Asked().size(), 4) << "a picture was added to a study that is not open";

    // The device has corrected the patient after a capture was made.
    Phantom capture(Phantom::CT);
    capture.slices = 1;
    const QString series = Archive::Instance().Box().studyFolder(local.StudyInstanceUID) + GenerateUID(3);
    capture.patientName = "Berg^Ole";
    // Renamed at once, because the second phantom is written into the same folder and would take
    // the same file name.
    ASSERT_TRUE(QFile::rename(capture.write(series)[0], series + "/1.dcm"));
    capture.patientName = "Holm^Ida";
    ASSERT_TRUE(QFile::rename(capture.write(series)[0], series + "/2.dcm"));
    // The study belongs to Berg, but this object names Holm. It must be reported instead of being
    // sent under the wrong name.
    form->AddCreatedObject(series + "/2.dcm", local.StudyInstanceUID);
    form->CheckAddedFiles();
    EXPECT_EQ(answers.Asked().size(), 5);
    EXPECT_TRUE(answers.Asked().last().contains("name another patient"));
    EXPECT_TRUE(Parts().created.Files().isEmpty());

    // With the alert switched off nothing is asked, but the list still has to be emptied.
    Settings().NoUserCreatedObjectsAlert = true;
    form->AddCreatedObject("/tmp/b.dcm", local.StudyInstanceUID);
    form->CheckAddedFiles();
    EXPECT_EQ(answers.Asked().size(), 5);
    EXPECT_TRUE(Parts().created.Files().isEmpty()) << "the next patient's objects would take it along";
}

TEST_F(Viewer, EveryCommandRuns) {
    Open({Study("Holm^Ida", {"A", "B"}), Study("Berg^Ole", {"C"})});
    // The command that closes the viewer is left out, because the window is still needed for the
    // check at the end.
    const QStringList ran = TriggerEveryCommand(*form->Commands(), {"CloseViewer1"});
    // Guards against a table that is empty or nearly so, with which the test would prove nothing.
    EXPECT_GT(ran.size(), 100);
    // Some commands open a menu, which is a window of its own and would stay open over the viewer.
    for (QWidget* popup : QApplication::topLevelWidgets())
        if (qobject_cast<QMenu*>(popup)) popup->close();
    EXPECT_TRUE(Painted());
}

// The captions and hints of the window.
QStringList textsOf(TViewerForm& form) {
    QStringList texts;
    // Each text carries the name of its object, so a difference shows where it is. The order is
    // that of the window, which lets two windows be compared line by line.
    for (const QAction* action : form.Commands()->All())
        texts << action->objectName() + ": " + action->text() + " | " + action->toolTip() + " | " +
                     action->iconText();
    for (const QMenu* menu : form.Commands()->Menus())
        for (const QAction* action : menu->actions()) texts << menu->title() + ": " + action->text();
    // Widgets without a hint are left out, so a hint that is present in one window only changes
    // the number of lines.
    for (const QWidget* widget : form.findChildren<QWidget*>())
        if (!widget->toolTip().isEmpty()) texts << widget->objectName() + ": " + widget->toolTip();
    for (const QLabel* label : form.findChildren<QLabel*>())
        texts << label->objectName() + ": " + label->text();
    return texts;
}

TEST_F(Viewer, AnotherLanguageHoldsAtOnceAndEverywhere) {
    const QStringList english = textsOf(*form);
    ASSERT_TRUE(ReadLanguageIni(Folders::languages() + "Deutsch.ini"));
    // Taken from the window that was built in English. It has to match a window built after the
    // change.
    const QStringList changed = textsOf(*form);
    MakeWindow();
    const QStringList german = textsOf(*form);
    // Done before the checks, since a failed ASSERT leaves the test at once and the next one would
    // then start in German.
    ForgetLanguage();
    EXPECT_NE(german, english);
    ASSERT_EQ(changed.size(), german.size());
    for (qsizetype i = 0; i < german.size(); ++i)
        EXPECT_EQ(changed[i].toStdString(), german[i].toStdString());
}

TEST_F(Viewer, EverySecondImageOfASeriesIsSelected) {
    Open({Study("Holm^Ida", {"A", "B"})});
    form->Commands()->Find("SeriesSelectSecond")->trigger();
    const auto files = Parts().studies.Files(Parts().placement.PlaceOf(form->GetActViewer()));
    ASSERT_EQ(files->entries.size(), 5);
    QList<FrameKey> expected;
    // Every second of five images, starting with the first.
    for (int i : {0, 2, 4}) expected << FrameKey::parse(files->entries[i].key);
    EXPECT_EQ(Parts().data.selected.Keys(), expected);
    form->Commands()->Find("SelectStudy")->trigger();
    // Two series of five images each.
    EXPECT_EQ(Parts().data.selected.Count(), 10);
    form->Commands()->Find("SeriesSelectFourth")->trigger();
    // Every fourth of five gives images 0 and 4. The series in the active view goes down to two,
    // while the other keeps its five.
    EXPECT_EQ(Parts().data.selected.Count(), 5 + 2) << "the other series stays";
    form->Commands()->Find("StudySelectFourth")->trigger();
    EXPECT_EQ(Parts().data.selected.Count(), 2 + 2);
    form->Commands()->Find("GanzeStudieabwhlen1")->trigger();
    EXPECT_TRUE(Parts().data.selected.IsEmpty());
}

TEST_F(Viewer, TheSeriesListOpensSeries) {
    Open({Study("Holm^Ida", {"A", "B"}), Study("Berg^Ole", {"C"})});
    QMenu* list = form->Commands()->Menu("SeriesList");
    list->popup({});
    QStringList texts;
    for (const QAction* entry : list->actions()) texts << entry->text();
    ASSERT_EQ(texts.size(), 6);
    // The series of the active study start at entry 2, so B is entry 3. The last entry stands for
    // the other study.
    EXPECT_EQ(texts[2], "1: A");
    EXPECT_TRUE(texts[5].startsWith("Berg, Ole"));
    list->actions()[3]->trigger();
    // trigger() does not close the menu as a real click would, so it is closed by hand.
    list->close();
    ASSERT_TRUE(Until([&] { return Shown().value(0) == "B"; }));

    // A click on another study lists its series.
    list->popup({});
    list->actions()[5]->trigger();
    list->close();
    // The list comes up again by itself, now filled for the other study. Its entries are fetched
    // anew, as the old ones may be gone.
    ASSERT_TRUE(Until([&] { return list->isVisible(); }));
    EXPECT_EQ(list->actions()[2]->text(), "1: C");
    // Only the list has changed; the view keeps its series until one is chosen.
    EXPECT_EQ(Shown().value(0), "B");
    list->close();
}

TEST_F(Viewer, ANetworkStudyAppearsWhenItsImagesArrive) {
    Phantom ct(Phantom::CT);
    ct.seriesDescription = "Fetched";
    TStudyInfo remote;
    remote.StudyInstanceUID = ct.studyUid;
    remote.PatientName = "Phantom, Anna";
    remote.Server = "Night archive";
    // An empty series, as there is nothing known about its images yet.
    remote.Series.append(TSeriesInfo());
    form->ShowStudies({remote}, false);
    QTest::qWait(50);
    EXPECT_TRUE(tabs()->tabToolTip(0).startsWith("Phantom, Anna"));
    EXPECT_TRUE(form->GetActViewer()->Filename().isEmpty());

    Import(ct);
    // From here on the study is read from the database, and the next timer call finds the images.
    form->MarkStudyLocal(ct.studyUid);
    form->UpdateTimerTimer();
    ASSERT_TRUE(Until([&] { return Shown().value(0) == "Fetched"; }));
    // This text comes from the imported images; the remote entry did not have it.
    EXPECT_TRUE(tabs()->tabToolTip(0).contains("Phantom study"));
    // A late answer for a study that is no longer on the screen changes nothing.
    const TStudyInfo other = Study("Other^Patient", {"B"});
    Open({other});
    form->MarkStudyLocal(ct.studyUid);
    form->UpdateTimerTimer();
    EXPECT_EQ(tabs()->count(), 1);
    EXPECT_EQ(Shown().value(0), "B");
}
