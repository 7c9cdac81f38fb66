/*
 * Drives whole viewer windows through the storing of findings and display settings as DICOM
 * presentation states. A test imports made-up series into the archive, opens them, changes
 * something, triggers a store command and then looks at the files, at what would leave with the
 * study, or at what a new window shows. Triggering only starts the writing, so the tests wait with
 * Store() or Until(), or call MayEndProgram(), after whose consent they expect the files to be
 * complete. PreparedAnswers stands in for the user at message boxes and keeps what was asked.
 */
#include <QDir>
#include <QSet>
#include <QTest>

#include "ViewerInstallation.h"
#include "core/Drafts.h"
#include "database/Archive.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "exchange/StudyFiles.h"
#include "imageview/ReadingData.h"
#include "imageview/ViewMarking.h"
#include "picture/RenderView.h"
#include "picture/measuring/Measurement.h"
#include "support/DcmtkTools.h"
#include "support/DrawnPoints.h"
#include "support/FileContent.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/CreatedObjects.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"

namespace {

class Storing : public ViewerInstallation {
protected:
    // Looked up at each use, because Restart() makes another window; a reference kept from before
    // would not be the store of the new one.
    MeasurementStore& measurements() { return Parts().data.measurements; }
    TdView& view() { return *form->GetActViewer(); }

    // Triggers the command, and waits until it has created this number of files.
    void Store(const char* command, int files = 1) {
        // The files are counted from here, so earlier ones do not matter. With files = 0 the
        // condition holds at once and nothing is waited for: a caller that expects the former file
        // to be rewritten has to wait for its content itself.
        const qsizetype before = Parts().created.Files().size();
        form->Commands()->Find(command)->trigger();
        EXPECT_TRUE(Until([&] { return Parts().created.Files().size() == before + files; }))
            << command << ": " << Parts().created.Files().join(' ').toStdString();
    }
    // Goes by the study and not by the series, so two series of one study share this list.
    QStringList StatesOf(const Phantom& series) {
        return Archive::Instance().Box().presentationStates(series.studyUid);
    }
    // The rows of findings in each object that would be sent or burnt with the study.
    using Leaving = QList<QList<int>>;
    // Each presentation state gives one inner list. {{5, 10}} is thus one object with two
    // findings, while {{5, 10}, {5, 15}} are two objects that both carry the finding of row 5.
    static Leaving RowsLeaving(const Phantom& series) {
        Leaving rows;
        for (const TSeriesInfo& states : WithObjects(*Archive::Instance().Row(series.studyUid)).Series)
            for (const TImageInfo& object : states.Images)
                if (states.SerModality == "PR") rows << RowsOf(TdcmPRObj(object.ImgFilename).Measurements());
        return rows;
    }
    // Ends the program, which discards what is not stored, and starts it again.
    void Restart(const Phantom& series) {
        PreparedAnswers answers;
        // Declines to store when asked about unsaved findings. MayEndProgram() has to come before
        // MakeWindow(): a window that is merely replaced leaves its unsaved findings behind as
        // drafts, which would turn up again.
        answers.Press(QMessageBox::No);
        EXPECT_TRUE(form->MayEndProgram());
        MakeWindow();
        Open({Row(series.studyUid)});
    }
    // The row serves as the name of the finding: RowsOf() reads it back from the y of the first
    // point. Row 5 gives the points (10.25, 5) and (20, 5.75), whose fractions show whether
    // positions between pixels survive.
    static MeasurementEntry Line(const Phantom& series, int row, int slice = 0) {
        MeasurementEntry line;
        line.sopUid = series.sopInstanceUid(slice);
        line.frame = 1;
        line.kind = Measurement::Distance;
        line.points = {{10.25, double(row)}, {20, row + 0.75}};
        return line;
    }
    // The rows of findings that Line() has made.
    static QList<int> RowsOf(const QList<MeasurementEntry>& findings) {
        QList<int> rows;
        for (const MeasurementEntry& line : findings) rows << int(line.points.first().y());
        // Sorted, so that comparisons do not depend on the order in which a store or a file holds
        // the findings.
        std::sort(rows.begin(), rows.end());
        return rows;
    }
    QList<int> RowsStored(const Phantom& series) {
        // Takes the last state of the study, where a state that was added later is expected.
        // Without a state, value(-1) yields an empty path and no failure of the index.
        const QStringList states = StatesOf(series);
        return RowsOf(TdcmPRObj(states.value(states.size() - 1)).Measurements());
    }
    // Draws one measurement of each kind, as a reader would.
    void MeasureEverything() {
        MeasurementEntry empty;
        empty.sopUid = view().State().sopInstanceUid();
        empty.frame = view().State().frameNumber();
        const MeasurementScale scale(view().State());
        for (const MeasurementKind* kind : MeasurementKinds()) {
            // Kinds without a gesture cannot be drawn, so there are no points for them.
            if (kind->facts.gesture == Gesture::None) continue;
            empty.kind = kind->facts.number;
            // The text holds what is delicate in a DICOM file: letters outside ASCII, which need a
            // character set, and a backslash, which otherwise separates values.
            empty.text = kind->facts.gesture == Gesture::Text ? "Größe \\ <<esc>> 12 µ" : "";
            for (const MeasurementEntry& entry : kind->Made(empty, DrawnBy(*kind), scale))
                measurements().Add(entry);
        }
        view().Marking().Snapshot();  // calculates the values of the regions
    }
};

TEST_F(Storing, MeasurementsOfEveryKindComeBackWithTheirValues) {
    for (const Phantom::Kind kind :
         {Phantom::CT, Phantom::EnhancedMR, Phantom::Ultrasound, Phantom::Radiograph}) {
        Phantom series(kind);
        // Latin-1, which has the letters of the text that MeasureEverything() writes.
        series.characterSet = "ISO_IR 100";
        series.columns = 300;
        series.rows = 200;
        Import(series);
        Open({Row(series.studyUid)});
        view().Display().SetImageFlipRight(true);
        view().Display().SetImageRotationAngle(90);
        MeasureEverything();
        // Taken after MeasureEverything() has calculated the regions; before that, their values
        // would be missing from the texts to compare with.
        const QStringList texts = measurements().Texts();
        // Keeps the later comparison from succeeding with two empty lists.
        ASSERT_GT(texts.size(), 12);
        Store("Storemeasurements1");
        EXPECT_EQ(faultsOf(StatesOf(series).value(0)).join('\n').toStdString(), "") << kind;

        Restart(series);
        EXPECT_EQ(measurements().Texts(), texts) << kind;
        EXPECT_TRUE(view().State().flipRight);
        EXPECT_EQ(view().State().angle, 90);
        form->Commands()->Find("Storemeasurements1")->trigger();
        // That no file appears cannot be waited for, so the test gives the command 100 ms. The
        // list belongs to the new window and starts out empty.
        QTest::qWait(100);
        EXPECT_EQ(Parts().created.Files(), QStringList()) << "nothing has changed";
    }
}

TEST_F(Storing, CopiesThatNobodyHasSeenAreMeasured) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    MeasurementEntry region;
    region.sopUid = view().State().sopInstanceUid();
    region.frame = 1;
    region.kind = Measurement::Rectangle;
    region.points = {{18, 10}, {23, 15}};  // holds the marker of one slice
    measurements().Add(region);
    // Lets the commands take notice of the new region first, as a disabled QAction ignores
    // trigger().
    form->Commands()->Refresh();
    form->Commands()->Find("CopyToAllImagesOfSeries1")->trigger();
    ASSERT_TRUE(Until([&] { return measurements().All().size() == series.slices; }));
    Store("Storemeasurements1");

    Restart(series);
    ASSERT_EQ(measurements().All().size(), series.slices);
    for (const MeasurementStore::Id id : measurements().All()) {
        const MeasurementEntry& entry = *measurements().At(id);
        const bool isMarked = entry.sopUid == series.sopInstanceUid(series.markerSlice);
        EXPECT_FALSE(entry.text.isEmpty());
        // Only the region on the marked slice may have the marker as its maximum. If the copies
        // had kept the values of the first image, this would hold for all of them or for none.
        EXPECT_EQ(entry.maximum == series.markerValue(), isMarked) << WriteEntry(entry).toStdString();
    }
}

TEST_F(Storing, OtherProgramsShowThePictureOfTheView) {
    for (const Phantom::Kind kind : {Phantom::CT, Phantom::MR, Phantom::Radiograph}) {
        Phantom series(kind);
        // A window is meant for rescaled values. Width 700 at centre 150 reaches from -200 to 500,
        // which with this slope and intercept are the stored values 150 to 500; a program that
        // left out the rescaling would show another picture.
        series.slope = 2;
        series.intercept = -500;
        Import(series);
        Open({Row(series.studyUid)});
        view().Display().SetImageFlipDown(true);
        view().Display().SetImageRotationAngle(270);
        view().Display().SetWindow(700, 150);
        // The picture layer alone, without measurements, since the other program's output is
        // compared pixel by pixel.
        const QImage shown = RenderView(view().State(), {}, ViewLayer::Picture);
        Store("Storemeasurements1");

        const QString picture = installation.path("out.pgm");
        // dcmp2pgm from DCMTK applies the presentation state to the image file by itself, so this
        // reads the state independently of the viewer.
        output("dcmp2pgm", {"-p", StatesOf(series).value(0), view().Filename(), picture});
        const QImage elsewhere(picture);
        ASSERT_EQ(elsewhere.size(), shown.size()) << kind;
        // One grey level of difference is allowed, as the two programs may round differently.
        for (int y = 0; y < shown.height(); ++y)
            for (int x = 0; x < shown.width(); ++x)
                ASSERT_LE(std::abs(qGray(shown.pixel(x, y)) - qGray(elsewhere.pixel(x, y))), 1)
                    << kind << ": " << x << ", " << y;
        MakeWindow();
    }
}

TEST_F(Storing, OneKindAloneStandsBesideWhatIsStored) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    MeasureEverything();
    const QStringList texts = measurements().Texts();
    view().Display().SetWindow(300, 70);
    Store("Storemeasurements1");
    // Kept byte by byte, to show later that storing one kind does not touch this file.
    const QByteArray whole = contentOf(StatesOf(series).value(0));

    // The flip and the removed finding are changes that StoreWindowOnly1 must leave out. They are
    // still unsaved when Restart() discards them.
    view().Display().SetImageFlipRight(true);
    measurements().Remove({measurements().All().first()});
    for (const int width : {400, 500}) {
        view().Display().SetWindow(width, 90);
        Store("StoreWindowOnly1");
    }
    const QStringList files = StatesOf(series);
    ASSERT_EQ(files.size(), 3);
    EXPECT_EQ(contentOf(files[0]), whole) << "the earlier one stays as it was";
    QSet<QString> objects;
    for (const QString& file : files) objects += TdcmHdrObj(file).ReadTagValue(Tag::SOPInstanceUID);
    // A set drops duplicates, so three entries mean that the three files have different instance
    // UIDs.
    EXPECT_EQ(objects.size(), 3);

    Restart(series);
    EXPECT_EQ(view().State().grey.width, 500);
    EXPECT_FALSE(view().State().flipRight) << "was not to be stored";
    EXPECT_EQ(measurements().Texts(), texts);
}

TEST_F(Storing, OneKindAloneChangesNoOther) {
    // One command, the one setting that may differ after a restart, and the number of new files
    // that the command creates.
    struct Case {
        const char *command, *changed;
        int files = 1;
    };
    for (const Case& one :
         {Case{"StoreMeasurementsOnly1", "measurements", 0}, Case{"StoreFieldOfViewOnly1", "zoom"},
          Case{"StoreWindowOnly1", "window"}, Case{"StoreFlipandRotationOnly1", "turn"}}) {
        Phantom series(Phantom::CT);
        Import(series);
        Open({Row(series.studyUid)});
        view().Display().SetWindow(300, 70);
        Store("Storemeasurements1");

        // Changes all four kinds at once. After the restart just the kind that was stored may show
        // its new value, and the others must be back at what the first file holds or at their
        // defaults.
        view().Display().SetImageFlipRight(true);
        view().Display().SetWindow(500, 90);
        view().Display().AdjustImageToZoomPct(700);
        MeasureEverything();
        Store(one.command, one.files);  // findings are written into the former file

        Restart(series);
        QStringList changed;
        if (!measurements().IsEmpty()) changed += "measurements";
        if (view().State().zoomPct == 700) changed += "zoom";
        if (view().State().grey.width == 500) changed += "window";
        if (view().State().flipRight) changed += "turn";
        EXPECT_EQ(changed, QStringList(one.changed)) << one.command;
        MakeWindow();
    }
}

TEST_F(Storing, EachStudyKeepsItsOwnFindings) {
    const TStudyInfo first = Study("First^Patient", {"A", "B"}), second = Study("Second^Patient", {"C", "D"});
    // Two views side by side, so that both series of a study are visible and each receives a
    // finding.
    Settings().CurrentMonitor1Split = {2, 1};
    Open({first, second});
    for (const TStudyInfo& study : {first, second}) {
        Parts().display.ShowStudy(Parts().studies.IndexOf(study.StudyInstanceUID));
        // The views have to show the new study before their images are asked for; otherwise the
        // findings could go to the study before.
        ASSERT_TRUE(Painted());
        for (TdView* view : Parts().views.VisibleViews()) {
            MeasurementEntry line;
            line.sopUid = view->State().sopInstanceUid();
            line.kind = Measurement::Distance;
            line.frame = 1;
            line.points = {{5, 5}, {20, 5}};
            measurements().Add(line);
        }
    }
    // One command covers both studies, also the one that is no longer displayed: two studies with
    // two series each make four files.
    Store("Storemeasurements1", 4);
    for (const TStudyInfo& study : {first, second}) {
        const QStringList files = Archive::Instance().Box().presentationStates(study.StudyInstanceUID);
        ASSERT_EQ(files.size(), 2) << "one for each series";
        for (const QString& file : files) {
            const TdcmHdrObj state(file);
            EXPECT_EQ(state.ReadTagValue(Tag::PatientID), study.PatientID);
            MeasurementStore stored;
            stored.AddMissing(TdcmPRObj(file).Measurements());
            EXPECT_EQ(stored.All().size(), 1);
        }
    }
}

TEST_F(Storing, WhatFailsIsNamedAndCanBeStoredLater) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add(Line(series, 5));
    Store("Storemeasurements1");
    measurements().Add(Line(series, 10));
    // A plain file now takes the place of the working folder, so nothing can be written into it.
    // cleanPath() removes a slash at the end, with which the path could not be opened as a file.
    const QString work = QDir::cleanPath(TConfig::GetInstance()->GetInfo()->ConverterDir());
    QDir(work).removeRecursively();
    QFile inTheWay(work);
    ASSERT_TRUE(inTheWay.open(QFile::WriteOnly));
    inTheWay.close();
    {
        // Lives just for this attempt. It takes the message about the failure, whose details must
        // name the series.
        const PreparedAnswers answers;
        form->Commands()->Find("Storemeasurements1")->trigger();
        ASSERT_TRUE(Until([&] { return !answers.Asked().isEmpty(); }));
        EXPECT_TRUE(answers.Details().value(0).contains(series.seriesDescription))
            << answers.Details().value(0).toStdString();
    }
    EXPECT_EQ(RowsLeaving(series), Leaving{{5}}) << "the former one stays until the new one is stored";
    inTheWay.remove();
    // The finding of row 10 was not lost with the failed attempt: the same command now stores it,
    // and one object with both rows takes the place of the former.
    form->Commands()->Find("Storemeasurements1")->trigger();
    EXPECT_TRUE(Until([&] { return RowsLeaving(series) == Leaving{{5, 10}}; }));
}

TEST_F(Storing, TheLastWordCountsWhateverClocksSay) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    view().Display().SetWindow(300, 70);
    Store("Storemeasurements1");
    // Puts the creation date of the state far into the future, as a wrong clock would. Both later
    // files then carry an earlier date and must still win, first the window of 500 and then that
    // of 700. -nb keeps dcmodify from leaving a backup file beside the state.
    output("dcmodify", {"-nb", "-m", "(0070,0082)=20991231", StatesOf(series).value(0)});

    Restart(series);
    view().Display().SetWindow(500, 90);
    Store("StoreWindowOnly1");
    Restart(series);
    EXPECT_EQ(view().State().grey.width, 500);
    view().Display().SetWindow(700, 90);
    Store("Storemeasurements1");
    Restart(series);
    EXPECT_EQ(view().State().grey.width, 700);
}

// When a study is divided, the series with its presentation states can go to the other half.
TEST_F(Storing, AStudyThatWasDividedCanStoreAgain) {
    Phantom series(Phantom::CT), other(Phantom::CT);
    Import(series);
    Import(other);
    Open({Row(series.studyUid)});
    view().Display().SetWindow(300, 70);
    Store("Storemeasurements1");
    // Gives the stored state the series UID of the other series, while the viewer still has the
    // study open and knows nothing of it.
    output("dcmodify", {"-nb", "-m", "(0020,000e)=" + other.seriesUid, StatesOf(series).value(0)});
    view().Display().SetWindow(500, 90);
    Store("Storemeasurements1", 0);  // writes into the former file
    // No new file is counted here, so the test waits until the rewritten state no longer carries
    // the series UID of the other series.
    EXPECT_TRUE(Until([&] {
        return TdcmHdrObj(StatesOf(series).value(0)).ReadTagValue(Tag::SeriesInstanceUID) != other.seriesUid;
    }));
    Restart(series);
    EXPECT_EQ(view().State().grey.width, 500);
}

// The reader presses the key and closes the window at once.
TEST_F(Storing, GoesOnWhenTheStudyIsClosed) {
    Phantom series(Phantom::CT);
    Import(series);
    TStudyInfo row = Row(series.studyUid);
    row.Server = "Archive";
    Open({row});
    view().Display().SetWindow(300, 70);
    form->Commands()->Find("Storemeasurements1")->trigger();
    // Closes without waiting for the file, which has to be finished although its study is no
    // longer open.
    form->close();
    EXPECT_TRUE(Until([&] { return StatesOf(series).size() == 1; }));
    // Has to exist before the study opens again, because the question comes up during Open().
    const PreparedAnswers answers;
    Open({row});
    EXPECT_EQ(answers.Asked().size(), 1) << "whether to send it to the archive";
    EXPECT_EQ(view().State().grey.width, 300);
}

TEST_F(Storing, TheReadMarkIsThatOfTheStudyList) {
    const Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    QAction* mark = form->Commands()->Find("btnRead");
    // The first trigger sets the mark and the second takes it back. The archive and the button
    // must agree right after each, without waiting.
    for (const bool read : {true, false}) {
        mark->trigger();
        EXPECT_EQ(Archive::Instance().Row(series.studyUid)->Read, read);
        EXPECT_EQ(mark->isChecked(), read);
    }
}

}  // namespace

TEST_F(Storing, FindingsOnImagesThatNobodyLooksAtStayStored) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    // Adds a text to the image of this slice, whether or not a view shows it.
    const auto write = [&](int slice) {
        MeasurementEntry text;
        text.sopUid = series.sopInstanceUid(slice);
        text.frame = 1;
        text.kind = Measurement::Annotation;
        text.text = "here";
        text.points = {{10, 10}, {20, 20}};
        measurements().Add(text);
    };
    write(4);
    form->Commands()->Find("Storemeasurements1")->trigger();
    // Nothing waited for the file, so this call has to see the writing through; a restart before
    // that could miss the finding.
    ASSERT_TRUE(form->MayEndProgram());
    Restart(series);
    ASSERT_EQ(measurements().All().size(), 1);

    // The new finding is on another image than the stored one. The file that the answer Yes
    // creates must hold both, not just the latest.
    write(0);
    form->close();
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_EQ(answers.Asked().size(), 1);
    Restart(series);
    EXPECT_EQ(measurements().All().size(), 2) << "what had been stored is still there";

    form->close();
    EXPECT_TRUE(form->MayEndProgram());
    // The count runs on over the whole test: one question was asked above, and this second end
    // must not add another.
    EXPECT_EQ(answers.Asked().size(), 1) << "nothing has changed";
}

TEST_F(Storing, TheSystemsEndStoresNothingAndLosesNoFindings) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add({Line(series, 5), Line(series, 10)});
    Store("Storemeasurements1");
    // Three unsaved changes are now pending: row 5 is removed, row 15 is added on another image,
    // and the picture is flipped. Of these the findings must outlast the window, the flip need
    // not.
    measurements().Remove({measurements().All().first()});
    measurements().Add(Line(series, 15, 2));
    view().Display().SetImageFlipRight(true);
    MakeWindow();  // as at the system's end: nobody has asked about unsaved findings

    EXPECT_EQ(RowsStored(series), (QList{5, 10}));
    PreparedAnswers answers;
    answers.Press(QMessageBox::Cancel);
    // The new window has opened no study yet and still has to ask, since the unsaved findings wait
    // in a draft. Cancel keeps both the draft and the program.
    EXPECT_FALSE(form->MayEndProgram()) << "its study need not be open";
    Open({Row(series.studyUid)});
    EXPECT_EQ(RowsOf(measurements().Entries()), (QList{10, 15}));
    EXPECT_EQ(measurements().Entries().last().points, Line(series, 15).points) << "between pixels";
    EXPECT_FALSE(view().State().flipRight);
    // No discards the draft along with its file, so the last restart shows rows 5 and 10 again, as
    // they were stored.
    answers.Press(QMessageBox::No);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_FALSE(QFile::exists(Drafts::fileOf(series.seriesUid, "findings")));
    Restart(series);
    EXPECT_EQ(RowsOf(measurements().Entries()), (QList{5, 10}));
}

TEST_F(Storing, TheQuestionAtTheEndStoresFindingsAlone) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    view().Display().SetWindow(700, 150);
    Store("Storemeasurements1");
    measurements().Add(Line(series, 5));
    view().Display().SetWindow(300, 70);
    view().Display().SetImageFlipRight(true);
    PreparedAnswers answers;
    // Yes refers to the findings alone. Row 5 is therefore stored, while the window returns to the
    // 700 of the first file and the flip is gone.
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    Restart(series);
    EXPECT_EQ(RowsOf(measurements().Entries()), QList{5});
    EXPECT_EQ(view().State().grey.width, 700);
    EXPECT_FALSE(view().State().flipRight);
}

TEST_F(Storing, ACorrectedFindingLeavesWithoutTheFormerOne) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add(Line(series, 5));
    Store("Storemeasurements1");
    int row = 5;
    // Replaces whatever is there by a single line five rows further on, so that row names the one
    // finding that is now right: 10, 15 and then 20.
    const auto correct = [&] {
        measurements().Remove(measurements().All());
        measurements().Add(Line(series, row += 5));
    };
    // Holds when exactly one object would leave with the study and contains just the current row.
    // A former state that still went along would appear as a second inner list.
    const auto leaves = [&] { return RowsLeaving(series) == Leaving{{row}}; };
    for (const char* command : {"Storemeasurements1", "StoreMeasurementsOnly1"}) {
        correct();
        form->Commands()->Find(command)->trigger();
        EXPECT_TRUE(Until(leaves)) << command;
    }
    correct();
    view().Display().SetImageFlipRight(true);
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(leaves());
    EXPECT_EQ(
        QDir(QFileInfo(StatesOf(series).value(0)).path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(),
        2);

    TdcmHdrObj earlier(StatesOf(series).value(0));  // earlier versions did not name what they replaced
    // Without this entry the file no longer says which state it replaced. The study must still
    // leave with one object, also after the next storing.
    earlier.DeleteTag(PresentationStateFiles::replacedStates);
    ASSERT_TRUE(earlier.SaveAsDicom(StatesOf(series).value(0)));
    EXPECT_TRUE(leaves());
    // The flip is still unsaved from above, so this writes it together with the finding, and the
    // restart shows it.
    form->Commands()->Find("Storemeasurements1")->trigger();
    EXPECT_TRUE(form->MayEndProgram());
    Restart(series);
    EXPECT_TRUE(view().State().flipRight) << "was not stored with the findings";
    EXPECT_TRUE(leaves());
}

TEST_F(Storing, AFormerStateStaysWhenNotAllOfItIsInTheNewOne) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add({Line(series, 5), Line(series, 10, 3)});
    Store("Storemeasurements1");
    form->close();
    // Takes away the image of row 10. The next file can therefore hold rows 5 and 15 but not 10,
    // and the former state must go on leaving with the study because it alone has that finding.
    ASSERT_TRUE(Archive::Instance().Delete(series.studyUid, series.seriesUid, series.sopInstanceUid(3)));
    Open({Row(series.studyUid)});
    measurements().Add(Line(series, 15));
    form->Commands()->Find("Storemeasurements1")->trigger();
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_EQ(RowsLeaving(series), (Leaving{{5, 10}, {5, 15}}));
}

// A correction, a merge and a division of studies all move series into another study.
TEST_F(Storing, FindingsFollowTheirSeriesIntoAnotherStudy) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add(Line(series, 5));
    // The finding is unsaved when its study is deleted. The same series and images then arrive
    // under another study UID and patient name, and the question at the end has to find them
    // there.
    form->close();
    ASSERT_TRUE(Archive::Instance().Delete(series.studyUid));
    series.studyUid += ".7";
    series.patientName = "Corrected^Name";
    Import(series);

    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(answers.Details().value(0).contains("Corrected"))
        << answers.Details().join('|').toStdString();
    ASSERT_EQ(StatesOf(series).size(), 1);
    // The state must carry the data of the study as it is now, not those from the time of drawing.
    EXPECT_EQ(TdcmHdrObj(StatesOf(series).first()).ReadTagValue(Tag::PatientName), series.patientName);
    Restart(series);
    EXPECT_EQ(RowsOf(measurements().Entries()), QList{5});
}

TEST_F(Storing, NothingOfADeletedStudyComesBackWithItsImages) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add(Line(series, 5));
    Store("Storemeasurements1");
    form->close();
    // Here the finding had been stored, so there is nothing unsaved to rescue: neither the archive
    // nor a draft may bring it back when the same images are imported again.
    ASSERT_TRUE(Archive::Instance().Delete(series.studyUid));
    Import(series);
    Open({Row(series.studyUid)});
    EXPECT_TRUE(measurements().IsEmpty());
    const PreparedAnswers answers;
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(answers.Asked().isEmpty());
}

TEST_F(Storing, ADeletedSeriesComesBackAsItsDeviceMadeIt) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    view().Display().SetImageFlipRight(true);
    view().Display().SetWindow(300, 70);
    form->close();
    ASSERT_TRUE(Archive::Instance().Delete(series.studyUid));
    // Called after the deletion and before the import. The flip and the window were not stored in
    // a file, and the series must open with the window width of its images.
    form->DiscardFindings({series.seriesUid});
    Import(series);
    Open({Row(series.studyUid)});
    EXPECT_FALSE(view().State().flipRight);
    EXPECT_EQ(view().State().grey.width, series.windowWidth);
}

TEST_F(Storing, FindingsOfOlderProgramsAreNotChangedByALook) {
    Phantom series(Phantom::CT);
    series.columns = 300;
    series.rows = 200;
    Import(series);
    Open({Row(series.studyUid)});
    MeasureEverything();
    Store("Storemeasurements1");
    // Erases every occurrence of this element, also within sequences, so that the findings are
    // read with coarser positions.
    output("dcmodify", {"-nb", "-ea", "(0071,1040)", StatesOf(series).value(0)});  // leaves whole pixels
    Restart(series);
    ASSERT_GT(measurements().All().size(), 12);
    // Calculates the regions anew, which can give other values than the file has. This must not
    // count as a change by the reader, so no question may follow.
    view().Marking().Snapshot();
    const PreparedAnswers answers;
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(answers.Asked().isEmpty());
}

TEST_F(Storing, TwoReadersKeepEachOthersFindings) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    // A second window on the same archive plays the other reader; it has its own store of
    // measurements.
    TViewerForm colleague;
    colleague.ShowStudies({Row(series.studyUid)}, false);
    ASSERT_TRUE(Until([&] { return colleague.GetActViewer()->HasImage(); }));
    MeasurementStore& theirs = colleague.Parts().data.measurements;
    const auto storeTheirs = [&](const QList<int>& rows) {
        colleague.Commands()->Find("Storemeasurements1")->trigger();
        // Waits for the rows in the file and not for a number of files, since the colleague's
        // command may rewrite the file that is there.
        EXPECT_TRUE(Until([&] { return RowsStored(series) == rows; }));
    };

    measurements().Add(Line(series, 5));
    Store("Storemeasurements1");
    theirs.Add(Line(series, 10));
    // The colleague has drawn row 10 and not row 5. The file must keep both, and row 5 also has to
    // appear in the colleague's window.
    storeTheirs({5, 10});
    EXPECT_TRUE(Until([&] { return theirs.All().size() == 2; }));
    // Calls the timer's handler directly, so the test need not wait until the window looks for
    // changes on its own.
    form->UpdateTimerTimer();
    EXPECT_TRUE(Until([&] { return measurements().All().size() == 2; })) << "without opening the study again";

    for (const MeasurementStore::Id id : theirs.All())
        if (RowsOf({*theirs.At(id)}) == QList{5}) theirs.Remove({id});
    storeTheirs({10});
    // The colleague has just deleted row 5, which this window had taken over before. Storing row
    // 15 must not write row 5 back, so the file ends with 10 and 15.
    measurements().Add(Line(series, 15));
    Store("Storemeasurements1", 0);  // writes into the former file
    EXPECT_TRUE(Until([&] { return RowsStored(series) == QList{10, 15}; })) << "what was deleted stays so";

    measurements().Add(Line(series, 20));
    theirs.Add(Line(series, 25));
    // Both commands start before either file can be waited for. If one writer simply replaced the
    // other's file, row 20 or row 25 would be missing.
    for (TViewerForm* reader : {form.get(), &colleague})
        reader->Commands()->Find("Storemeasurements1")->trigger();
    EXPECT_TRUE(Until([&] { return RowsStored(series) == QList{10, 15, 20, 25}; })) << "at the same moment";
    EXPECT_TRUE(Until([&] { return RowsLeaving(series) == Leaving{{10, 15, 20, 25}}; }));
    const PreparedAnswers answers;
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(answers.Asked().isEmpty());
    Restart(series);
    EXPECT_EQ(RowsOf(measurements().Entries()), (QList{10, 15, 20, 25}));
}

// Writing a file takes time, and the reader goes on at once.
TEST_F(Storing, WhatChangesWhileFindingsAreWrittenStaysChanged) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add(Line(series, 5));
    Store("Storemeasurements1");
    const auto store = [this] { form->Commands()->Find("Storemeasurements1")->trigger(); };
    // Relies on Cancel: when something is unsaved, the question comes up and MayEndProgram()
    // returns false; when nothing is, it returns true without asking.
    const auto isStored = [this] {  // true when all findings have been written
        PreparedAnswers answers;
        answers.Press(QMessageBox::Cancel);
        return form->MayEndProgram();
    };
    // Adds a finding, starts the storing and undoes the finding before the file is waited for. The
    // file then receives a row that the reader no longer has.
    const auto drawAndTakeBack = [&](int row) {
        measurements().Add(Line(series, row));
        store();
        measurements().Undo().undo();
    };

    // The file gets rows 5 and 10, the reader has 5 alone. That difference must count as unsaved
    // until the second storing has removed row 10 from the file.
    drawAndTakeBack(10);
    EXPECT_FALSE(isStored()) << "the file has one that the reader has not";
    EXPECT_EQ(RowsOf(measurements().Entries()), QList{5});
    store();
    EXPECT_TRUE(isStored());
    EXPECT_EQ(RowsStored(series), QList{5});

    const MeasurementStore::Id line = measurements().All().first();
    measurements().Add(Line(series, 15));
    store();
    // Row 5 becomes 20 while the file with 5 and 15 is still to be written. The second command
    // follows at once, and the later content, 15 and 20, has to win.
    measurements().Replace(line, Line(series, 20));
    store();
    EXPECT_TRUE(isStored());
    EXPECT_EQ(RowsStored(series), (QList{15, 20}));
    EXPECT_EQ(RowsOf(measurements().Entries()), (QList{15, 20}));

    // The first file includes row 25 and the second one does not, so the result equals what was
    // stored before both. The second must be written nevertheless.
    drawAndTakeBack(25);
    store();
    EXPECT_TRUE(isStored());
    EXPECT_EQ(RowsStored(series), (QList{15, 20})) << "as before the first of two";

    drawAndTakeBack(30);
    // Opens the study again while the file with row 30 is under way. The undone finding must not
    // return from that file, and the difference stays unsaved.
    Open({Row(series.studyUid)});
    EXPECT_FALSE(isStored());
    EXPECT_EQ(RowsOf(measurements().Entries()), (QList{15, 20}));
}

TEST_F(Storing, AColleaguesFindingThatIsDeletedBetweenTwoFilesStaysDeleted) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    TViewerForm colleague;
    colleague.ShowStudies({Row(series.studyUid)}, false);
    ASSERT_TRUE(Until([&] { return colleague.GetActViewer()->HasImage(); }));
    colleague.Parts().data.measurements.Add(Line(series, 10));
    colleague.Commands()->Find("Storemeasurements1")->trigger();
    EXPECT_TRUE(colleague.MayEndProgram());
    ASSERT_EQ(RowsStored(series), QList{10});

    // This window was open before the colleague stored row 10 and has not taken it over, so the
    // finding first arrives with the storing below.
    ASSERT_TRUE(measurements().IsEmpty());
    bool isDeleted = false;
    const auto deleteTheirs = [&] {  // called when the first of two files has added the colleague's finding
        for (const MeasurementStore::Id id : measurements().All())
            if (!isDeleted && RowsOf({*measurements().At(id)}) == QList{10}) {
                isDeleted = true;
                measurements().Remove({id});
            }
    };
    measurements().Add(Line(series, 5));
    // Ends the connection when the test is left; it is destroyed before the variables that the
    // function refers to.
    QObject context;
    // Queued, so the deletion runs from the event loop and not in the middle of the change that
    // added the finding.
    QObject::connect(&measurements(), &MeasurementStore::Changed, &context, deleteTheirs,
                     Qt::QueuedConnection);
    // Both commands are given before row 10 has arrived. The first file brings it in, the reader
    // deletes it, and the second file must not add it again.
    for (int i = 0; i < 2; ++i) form->Commands()->Find("Storemeasurements1")->trigger();
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(isDeleted);
    EXPECT_EQ(RowsOf(measurements().Entries()), QList{5});
    EXPECT_EQ(RowsStored(series), QList{5});
}

// The study opens again at different moments while its file is being written.
TEST_F(Storing, WhatIsBeingWrittenIsShownWhenTheStudyOpensAgain) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    view().Display().SetWindow(700, 150);
    Store("Storemeasurements1");
    int width = 300;
    for (const char* command : {"Storemeasurements1", "StoreWindowOnly1"})
        for (const int moment : {0, 2, 4, 6, 8, 10, 12}) {
            // Each round has a width of its own, from 301 to 314, so an older file or a former
            // round cannot pass for the right result.
            view().Display().SetWindow(++width, 150);
            form->Commands()->Find(command)->trigger();
            // Runs the event loop for 0 to 12 ms, which lets the writing get differently far
            // before the study opens again.
            QTest::qWait(moment);
            Open({Row(series.studyUid)});
            EXPECT_TRUE(form->MayEndProgram());
            EXPECT_EQ(view().State().grey.width, width) << command << ' ' << moment;
        }
}

TEST_F(Storing, FindingsOfADeletedImageAreAskedAboutOnce) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add({Line(series, 5), Line(series, 10, 3)});
    form->close();
    ASSERT_TRUE(Archive::Instance().Delete(series.studyUid, series.seriesUid, series.sopInstanceUid(3)));
    // Yes can store row 5 only, as the image of row 10 is gone. The second call must not ask about
    // that remainder again, or the program could not be ended without the same question.
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_EQ(answers.Asked().size(), 1);
    EXPECT_EQ(RowsStored(series), QList{5});
}

TEST_F(Storing, FindingsOfASeriesInNoViewAreStoredToo) {
    Phantom shown(Phantom::CT), hidden(Phantom::CT);
    hidden.studyUid = shown.studyUid;
    hidden.seriesNumber = 2;
    Import(shown);
    Import(hidden);
    Settings().AutoTileViews = false;
    // One view for two series, without automatic tiling, so the second series stays out of sight
    // while its finding is stored.
    Settings().CurrentMonitor1Split = {1, 1};
    Open({Row(shown.studyUid)});
    measurements().Add(Line(hidden, 5));
    Store("Storemeasurements1");
    Restart(shown);
    EXPECT_EQ(RowsOf(measurements().Entries()), QList{5});
}

TEST_F(Storing, OnlyAFileMakesADeletionLast) {
    Phantom series(Phantom::CT);
    Import(series);
    Open({Row(series.studyUid)});
    measurements().Add({Line(series, 5), Line(series, 10, 3)});
    Store("Storemeasurements1");
    Restart(series);
    // Empties the store for the images on both slices, but the file still has the findings. The
    // deletion is therefore an unsaved change, and the program asks although no finding is left to
    // show.
    form->Commands()->Find("Rcksetzen1")->trigger();
    EXPECT_TRUE(measurements().IsEmpty()) << "also on images out of sight";
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_EQ(answers.Asked().size(), 1);
    Restart(series);
    EXPECT_TRUE(measurements().IsEmpty());
}

TEST_F(Storing, FindingsAreAskedAboutOnceWhenTheProgramEnds) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Import(first);
    Import(second);
    const auto measure = [&] {
        MeasurementEntry text;
        text.sopUid = view().State().sopInstanceUid();
        text.frame = 1;
        text.kind = Measurement::Annotation;
        text.text = "here";
        text.points = {{10, 10}, {20, 20}};
        measurements().Add(text);
    };
    PreparedAnswers answers;
    Open({Row(first.studyUid)});
    view().Display().SetWindow(700, 150);
    EXPECT_TRUE(form->MayEndProgram()) << "a window alone is no finding";
    EXPECT_EQ(answers.Asked().size(), 0);
    measure();
    Open({Row(second.studyUid)});
    measure();
    answers.Press(QMessageBox::Cancel);
    EXPECT_FALSE(form->MayEndProgram());
    ASSERT_EQ(answers.Details().size(), 1);
    // One question covers both studies, with one line of details for each.
    EXPECT_EQ(answers.Details().first().split('\n').size(), 2) << answers.Details().first().toStdString();
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayEndProgram());
    EXPECT_TRUE(form->MayEndProgram());
    // Two in all: the one that was cancelled and the one answered with Yes. The call after that
    // finds nothing unsaved.
    EXPECT_EQ(answers.Asked().size(), 2) << answers.Asked().join('|').toStdString();
    for (const Phantom* series : {&first, &second}) {
        Restart(*series);
        EXPECT_EQ(measurements().All().size(), 1);
    }
}

TEST_F(Storing, WhatAProtocolHasSetIsNotTheReaders) {
    QFile file(TConfig::GetInstance()->GetInfo()->HangingsDir() + "CT.ini");
    // Writes a protocol for series with the description A, with a window of 1400 at -400 and the
    // given rotation. Opening the file for writing empties it, so a second call replaces the first
    // protocol.
    const auto write = [&file](int rotation) {
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(
            "[A]\nNumberOfHPs=1\nMonitor1Cols=1\nMonitor1Rows=1\nNumberOfSeries=0\n"
            "SeriesDescription[0]=A\nViewNumber[0]=1\nTiling[0]=1X1\nWindowType[0]=2\n"
            "WinWidth[0]=1400\nWinCenter[0]=-400\nRotation[0]=" +
            QByteArray::number(rotation));
        file.close();
    };
    write(90);
    Phantom series(Phantom::CT);
    series.seriesDescription = "A";
    Import(series);
    Open({Row(series.studyUid)});
    ASSERT_EQ(view().Display().ImageRotationAngle(), 90);
    form->Commands()->Find("Storemeasurements1")->trigger();
    QTest::qWait(100);
    EXPECT_EQ(Parts().created.Files(), QStringList()) << "the reader has touched nothing";
    // From here the window is the reader's and the rotation still the protocol's. The file must
    // keep these apart: after the restart the width is 700 and not 1400, while the rotation
    // follows the changed protocol to 180.
    view().Display().SetWindow(700, 150);
    Store("Storemeasurements1");

    write(180);
    Restart(series);
    EXPECT_EQ(view().Display().ImageRotationAngle(), 180) << "the protocol's, as it is now";
    EXPECT_EQ(view().Display().WindowWidth(), 700) << "the reader's";
}

TEST_F(Storing, AProtocolLeavesWhatIsStoredForSingleImagesAndTheirScope) {
    QFile file(TConfig::GetInstance()->GetInfo()->HangingsDir() + "CT.ini");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(
        "[A]\nNumberOfHPs=1\nMonitor1Cols=1\nMonitor1Rows=1\nNumberOfSeries=0\nScope=0\n"
        "SeriesDescription[0]=A\nViewNumber[0]=1\nTiling[0]=1X1\nRotation[0]=90\n");
    file.close();
    Phantom series(Phantom::CT);
    series.seriesDescription = "A";
    Import(series);
    // Brings the image into the view first and leaves it there, so a call also chooses the image
    // that the next change applies to. On the way it checks that the protocol's rotation holds for
    // this image.
    const auto isFlipped = [&](int image) {
        Parts().placement.ShowSeriesImage(&view(), image);
        EXPECT_TRUE(Painted());
        EXPECT_EQ(view().Display().ImageRotationAngle(), 90) << image;
        return view().Display().ImageFlipRight();
    };
    Open({Row(series.studyUid)});
    form->Commands()->Find("Image4")->trigger();
    // Besides the check, this puts image 2 into the view, which the flip below is meant for.
    ASSERT_FALSE(isFlipped(2));
    view().Display().SetImageFlipRight(true);
    Store("Storemeasurements1");
    // The second round reads a file that was itself written after a restart, so the flip of the
    // single image must survive being read and stored again. The new line, row 5 and then 6, gives
    // each round something to store.
    for (int start = 0; start < 2; ++start) {
        Restart(series);
        EXPECT_EQ(view().Display().Scope(), 1);
        EXPECT_FALSE(isFlipped(0));
        EXPECT_TRUE(isFlipped(2));
        measurements().Add(Line(series, 5 + start));
        form->Commands()->Find("Storemeasurements1")->trigger();
        EXPECT_TRUE(form->MayEndProgram());
    }
}

TEST_F(Storing, AnotherProtocolTakesNothingFromTheFiles) {
    QFile file(TConfig::GetInstance()->GetInfo()->HangingsDir() + "CT.ini");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // The keys that end in 1 describe the second protocol, which differs by its rotation of 90.
    file.write(
        "[A]\nNumberOfHPs=1\nNumberOfSeries=0\nSeriesDescription[0]=A\nViewNumber[0]=1\n"
        "NumberOfSeries1=0\nSeriesDescription[0]1=A\nViewNumber[0]1=1\nRotation[0]1=90\n");
    file.close();
    Phantom series(Phantom::CT);
    series.seriesDescription = "A";
    Import(series);
    Open({Row(series.studyUid)});
    view().Display().SetWindow(700, 150);
    view().Display().SetImageFlipRight(true);
    Store("Storemeasurements1");

    Restart(series);
    // Goes to the other protocol and back. The next file is written after that and must still
    // contain the window and the flip, which the reader has not set again since the restart.
    for (const char* step : {"NextHangingProtokol1", "PreviousHangingProtokol1"}) {
        form->Commands()->Find(step)->trigger();
        ASSERT_TRUE(Painted());
    }
    measurements().Add(Line(series, 5));
    Store("Storemeasurements1");
    Restart(series);
    EXPECT_EQ(RowsOf(measurements().Entries()), QList{5});
    EXPECT_EQ(view().Display().WindowWidth(), 700);
    EXPECT_TRUE(view().State().flipRight);
}
