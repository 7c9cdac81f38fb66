/*
 * Runs a live view on image files that a phantom generator writes, and compares what the view
 * reports and draws with values worked out from the phantom. The fixture joins one view to a
 * measurement store, a container of presentation states and a frame cache, so a setting made on
 * one image can carry over to the next within a test. A test usually calls open() to write a
 * series and hand over its file list, then show() to name a picture and wait for its paint, and
 * then reads pixels, window or geometry. Loading and filtering go on behind the event loop, so
 * results are awaited for up to 60000 ms. The document viewer, the thumbnails and the placing of
 * pages on paper are tested directly, without showing anything in the view.
 */
#include <gtest/gtest.h>

#include <QClipboard>
#include <QComboBox>
#include <QFile>
#include <QLabel>
#include <QListWidget>
#include <QPageSize>
#include <QPainter>
#include <QPdfWriter>
#include <QScrollArea>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTest>
#include <QTextBrowser>
#include <QToolButton>

#include "core/Workers.h"
#include "database/ReadStudies.h"
#include "database/SeriesSource.h"
#include "dicom/DcmHdrObj.h"
#include "imageview/DocumentPanel.h"
#include "imageview/PDFiumViewer.h"
#include "imageview/SelectedImages.h"
#include "imageview/View.h"
#include "picture/MouseTool.h"
#include "picture/RenderView.h"
#include "picture/Thumbnail.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/pixels/FrameLoader.h"
#include "picture/states/PrivatePRContainer.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// A view as a viewer has it, with a series of a phantom to show.
class ViewTest : public testing::Test {
protected:
    // The view gets plain pointers to its neighbours in the fixture, before its first picture is
    // asked for. The size of 600 by 500 matters: several tests take (300, 250) as the middle of
    // the view.
    ViewTest() {
        cache.SetMaxCacheInMB(100);
        view.FMeasureList = &measurements;
        view.PresState = &presentations;
        view.CacheList = &cache;
        view.resize(600, 500);
        view.show();
    }

    // Each call writes into a folder of its own (study1, study2 and so on), so a second series in
    // one test leaves the files of the first in place. It replaces `names`, however, so a test
    // that still needs a former name has to keep a copy. The tests count on names[i] being slice i
    // in the order of instance numbers.
    void open(const Phantom& phantom) {
        names = phantom.write(installation.path("study" + QString::number(++studies)));
        source = FromRecord(ReadStudies(names, true).value(0));
        view.SetFiles(source->Files(phantom.seriesUid, -1, stInstanceNo));
    }

    // Loads a picture and waits until it is on the screen.
    bool show(const QString& name) {
        // True means painted, not loaded: a missing file or one that is no DICOM is painted too,
        // with its problem. Callers that need pixels also check HasImage().
        view.SetFilename(name);
        return painted();
    }
    // Waits for a paint of the key that the view has at the time of the call; paints of other
    // pictures are passed over. The spy starts here, so call this straight after the change,
    // before the event loop runs, or the awaited signal may already be gone.
    bool painted() {
        QSignalSpy spy(&view, &TdView::Painted);
        const FrameKey wanted = view.Key();
        // Argument 0 of the signal is the view, argument 1 the key of the painted picture.
        return QTest::qWaitFor([&] { return !spy.isEmpty() && spy.last()[1].value<FrameKey>() == wanted; },
                               60000);
    }

    // Gives the slices of this modality windows of their own, with their centres at 100, 200 and so on.
    void centreWindows(const char* modality) {
        // Changes the files on disc, so it belongs after open() and before the first show(); a
        // picture already in the cache would keep its former window.
        for (qsizetype i = 0; i < names.size(); ++i) {
            TdcmHdrObj image;
            // The file is written over its own source, so the pixel data is read along with the
            // header.
            image.SetReadPixelData(true);
            image.SetFileName(names[i]);
            // (0008,0060) is the modality and (0028,1050) the window centre. Slice 0 gets 100,
            // slice 4 gets 500.
            image.AddTag({0x0008, 0x0060}, modality);
            image.AddTag({0x0028, 0x1050}, QByteArray::number(100 * (i + 1)));
            image.SetWriteWithPreamble(true);
            // A failing ASSERT leaves this helper, not the test that called it.
            ASSERT_TRUE(image.WriteDCMHeader(names[i], true));
        }
    }
    // The centre of the window in which each slice appears.
    QList<double> centers() {
        // Pages through the whole series and so leaves the last slice in the view: a SetWindow()
        // that follows starts from that slice. EXPECT stands here because ASSERT needs a function
        // that returns void.
        QList<double> centers;
        for (const QString& name : std::as_const(names)) {
            EXPECT_TRUE(show(name));
            centers << view.Display().WindowCenter();
        }
        return centers;
    }
    // Stores the state of the series and opens it again, as after a restart.
    void restart() {
        // The state is saved while the view still has it. Then the view is emptied before the
        // container is cleared, so no picture is shown while its state goes. Afterwards nothing is
        // on the screen, and the caller has to show an image again.
        const QString file = installation.path("PS0.pre");
        ASSERT_TRUE(view.PR()->SaveToFile(file));
        view.SetFilename({});
        presentations.Clear();
        int scope = 0;
        ASSERT_TRUE(presentations.AddPSFromFile(file, scope));
    }

    // First member, so it is there before and goes after everything that works with files below
    // its path.
    TestInstallation installation;
    MeasurementStore measurements;
    TprivatePRContainer presentations;
    TdcmCacheList cache;
    std::unique_ptr<SeriesSource> source;
    QStringList names;
    // Number of the last folder that open() has written.
    int studies = 0;
    // Last member, so it is destroyed first, while the store, the states and the cache it points
    // to still exist.
    TdView view;
};

// The middle of the brightest block of a picture.
QPointF brightest(const QImage& picture) {
    // Starts below black, so even a black picture has a highest level. The picture needs at least
    // one pixel, as the sum is divided by the count.
    int highest = -1, count = 0;
    QPointF sum;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) {
            // One channel is enough, since the pictures compared here are grey.
            const int level = qRed(picture.pixel(x, y));
            // A brighter pixel starts the sum anew; pixels of the same level are added to it.
            if (level > highest) {
                highest = level;
                sum = {};
                count = 0;
            }
            if (level == highest) {
                // The half leads to the middle of the pixel. A block of the pixels 10 and 11
                // across gives (10.5 + 11.5) / 2 = 11, its true centre.
                sum += QPointF(x + 0.5, y + 0.5);
                ++count;
            }
        }
    return sum / count;
}

/// The letter of the patient's direction in which a point moves furthest along `way` on the screen.
QString letterTowards(const ViewGeometry& geometry, const Phantom::Point& from, QPointF way) {
    // DICOM patient coordinates: x grows to the patient's left, y to the back, z to the head.
    const std::pair<const char*, Vec3> directions[] = {{"L", {1, 0, 0}}, {"R", {-1, 0, 0}},
                                                       {"P", {0, 1, 0}}, {"A", {0, -1, 0}},
                                                       {"H", {0, 0, 1}}, {"F", {0, 0, -1}}};
    // Works without the code under test for the letters: the point is moved by 1 mm along each of
    // the six directions, and the screen positions before and after are compared. In an unturned
    // axial slice, `way` (-1, 0) gives R, because x falls towards the left edge.
    const Vec3 begin{from[0], from[1], from[2]};
    const auto screen = [&](const Vec3& point) {
        // The point must have a place in the image, as the result is dereferenced unchecked. Its
        // distance from the plane is left out.
        return geometry.screenFromImage(geometry.imageFromPatient(point)->image);
    };
    QString letter;
    // Starting at 0 leaves out directions that move against `way` or not at all. In the oblique
    // plane 0.8 along x beats 0.6 along y, so the stronger letter wins.
    double furthest = 0;
    for (const auto& [name, direction] : directions)
        if (const double moved = QPointF::dotProduct(screen(begin + direction) - screen(begin), way);
            moved > furthest) {
            furthest = moved;
            letter = name;
        }
    return letter;
}

// The painter is declared after the writer and ends before it, so the file is complete when the
// function returns.
void writeLetter(const QString& name, int pages) {
    QPdfWriter writer(name);
    QPainter painter(&writer);
    for (int page = 1; page <= pages; ++page) {
        // The writer begins with a page of its own; a new one is needed from the second on.
        if (page > 1) writer.newPage();
        // At the writer's usual 1200 dots per inch this is less than an inch from the margins, so
        // the word stands in the upper left quarter of the page.
        painter.drawText(1000, 1000, "Letter");
    }
}

}  // namespace

TEST(ReportPages, WriteTheirOwnDatesAsThePlaceDoesAndLeaveTheTextAlone) {
    // Three cases in one page: a birth date after an asterisk and a date with a time are
    // rewritten, while the digits inside the identifier that begins with # and the date after the
    // rule stay as they are.
    const QByteArray page =
        "<td>Doe (*1981-07-11, #1-2024-01-31-7)</td><td>2027-01-01 04:52:07</td><hr>CT 2024-05-01";
    // The default locale counts for the whole process. It is set back before the check, so that a
    // failure cannot change the tests that follow.
    QLocale::setDefault(QLocale("de_DE"));
    const QString shown = ReportHtml(page);
    QLocale::setDefault(QLocale::c());
    EXPECT_EQ(shown,
              "<td>Doe (*11.07.1981, #1-2024-01-31-7)</td><td>01.01.2027 04:52:07</td><hr>CT 2024-05-01");
}

TEST_F(ViewTest, ShowsAPictureWithAllThatBelongsToIt) {
    Phantom ct(Phantom::CT);
    open(ct);
    // SetFilename() instead of show(), to look at the view between the request and the loaded
    // picture.
    view.SetFilename(names[3]);
    EXPECT_EQ(view.Filename(), names[3]);  // at once, though nothing has been read
    EXPECT_FALSE(view.HasImage());
    ASSERT_TRUE(painted());
    EXPECT_EQ(view.DicomData().SopInstUID, ct.sopInstanceUid(3));
    EXPECT_EQ(view.DicomData().WindowWidth, ct.windowWidth);
    EXPECT_EQ(view.GetPixelValue(7, 9), ct.value(7, 9, 3));
    // A place outside the picture has the value 0.
    EXPECT_EQ(view.GetPixelValue(-1, 9), 0);
    // The scroll bar counts slices from 0.
    EXPECT_EQ(view.ScrollBar->maximum(), ct.slices - 1);
}

TEST_F(ViewTest, PagingPaintsEverySlice) {
    Phantom ct(Phantom::CT);
    ct.slices = 30;
    open(ct);
    QStringList shown;
    // Each paint asks for the next slice from inside the signal, so no slice may be skipped for
    // the sake of a later request.
    QObject::connect(&view, &TdView::Painted, &view, [&](TdView*, const FrameKey& key) {
        // The same picture may be painted more than once; a repeat must not page on.
        if (!shown.isEmpty() && shown.last() == key.file) return;
        shown << key.file;
        // The name has just been added, so the size is the index of the next slice: after names[0]
        // it is 1.
        if (shown.size() < names.size()) view.SetFilename(names[shown.size()]);
    });
    view.SetFilename(names[0]);
    EXPECT_TRUE(QTest::qWaitFor([&] { return shown.size() == names.size(); }, 60000));
    EXPECT_EQ(shown, names);
}

TEST_F(ViewTest, AJumpDropsWhatWasAskedForBefore) {
    Phantom ct(Phantom::CT);
    open(ct);
    // The three requests follow each other without the event loop, so the first paint must already
    // be that of the last one. That is why the first signal is checked and not the last.
    QSignalSpy spy(&view, &TdView::Painted);
    view.SetFilename(names[0]);
    view.SetFilename(names[1]);
    view.SetFilename(names[4]);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !spy.isEmpty(); }, 60000));
    EXPECT_EQ(spy.first()[1].value<FrameKey>().file, names[4]);
}

TEST_F(ViewTest, AnEmptyNameLeavesNothingBehind) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    // Tiling and synchronization are switched on to show that the empty name takes them back as
    // well.
    view.SetTiling(2, 2);
    view.SetSynchronize(true);
    view.SetFilename("");
    EXPECT_FALSE(view.HasImage());
    EXPECT_EQ(view.getFilenameWithFRMSuffix(), "");
    EXPECT_EQ(view.DicomData().PatientName, "NO NAME");
    EXPECT_EQ(view.GetTilingAsString(), "1X1");
    EXPECT_FALSE(view.Synchronize());
    EXPECT_EQ(view.grab().toImage().pixelColor(300, 250), QColor(Qt::black));
}

TEST_F(ViewTest, TheMarkerStandsWhereThePatientHasItInAllEightPositions) {
    // Directions of a row and of a column in patient coordinates, each of length 1; for the
    // oblique plane 0.64 + 0.36 = 1.
    struct Plane {
        const char* name;
        Phantom::Point row, column;
    } const planes[] = {{"axial", {1, 0, 0}, {0, 1, 0}},
                        {"sagittal", {0, 1, 0}, {0, 0, -1}},
                        {"coronal", {1, 0, 0}, {0, 0, -1}},
                        {"oblique", {0.8, 0.6, 0}, {0, 0, -1}}};
    for (const Plane& plane : planes) {
        Phantom ct(Phantom::CT);
        ct.rowDirection = plane.row;
        ct.columnDirection = plane.column;
        open(ct);
        ASSERT_TRUE(show(names[ct.markerSlice]));
        // A window 20000 wide about 0 keeps values between about -10000 and 10000 apart. In a
        // narrow one other parts would be as white as the marker, and brightest() would find a
        // middle between them.
        view.Display().SetWindow(20000, 0);
        const Phantom::Point marker = ct.markerPosition();
        const auto place = view.Geometry().imageFromPatient({marker[0], marker[1], marker[2]});
        ASSERT_TRUE(place);
        // The marker has to lie in the plane of its own slice.
        EXPECT_NEAR(place->distance, 0, 1e-4);
        // Two flips times four quarter turns are the eight positions.
        for (bool flip : {false, true})
            for (double degrees : {0, 90, 180, 270}) {
                view.Display().SetImageFlipRight(flip);
                view.Display().SetImageRotationAngle(degrees);
                // The picture layer alone, as white texts or drawings would outshine the marker.
                const QImage picture = RenderView(StateOf(view), view.State().client, ViewLayer::Picture);
                // The drawn place and the calculated one come by separate ways, from the rendered
                // pixels and from the geometry. Agreement within two pixels shows that both turn
                // and flip alike.
                const QPointF found = brightest(picture),
                              expected = view.Geometry().screenFromImage(place->image);
                EXPECT_NEAR(found.x(), expected.x(), 2) << plane.name << flip << degrees;
                EXPECT_NEAR(found.y(), expected.y(), 2) << plane.name << flip << degrees;
                // Values are asked for by column and row of the stored image, so turning must not
                // change them.
                EXPECT_EQ(view.GetPixelValue(ct.markerColumn, ct.markerRow), ct.markerValue());
                // The pair holds the letters of the left and the top edge. The first character is
                // compared, being that of the strongest direction; (0, -1) points up, since y
                // grows downwards on the screen.
                const auto letters = view.Geometry().edgeLetters("");
                EXPECT_EQ(letters.first.left(1), letterTowards(view.Geometry(), marker, {-1, 0}))
                    << plane.name << flip << degrees;
                EXPECT_EQ(letters.second.left(1), letterTowards(view.Geometry(), marker, {0, -1}))
                    << plane.name << flip << degrees;
            }
        // The loop ends flipped and at 270 degrees, and the same view shows the next plane.
        view.Display().ResetFlipAndAngle();
    }
}

TEST_F(ViewTest, FourQuarterTurnsAreNone) {
    open(Phantom(Phantom::MR));
    ASSERT_TRUE(show(names[0]));
    const QImage before = RenderView(StateOf(view), {}, ViewLayer::Picture);
    for (int i = 1; i <= 4; ++i) {
        view.Display().SetImageRotationAngle(view.Display().ImageRotationAngle() + 90);
        // The first three turns must change the picture and the fourth must bring it back exactly,
        // so the angle has to wrap from 360 to 0.
        EXPECT_EQ(RenderView(StateOf(view), {}, ViewLayer::Picture) == before, i == 4);
    }
    EXPECT_EQ(view.Display().ImageRotationAngle(), 0);
}

TEST_F(ViewTest, ChangesHoldForTheSeriesOrForOneImage) {
    open(Phantom(Phantom::MR));
    ASSERT_TRUE(show(names[0]));
    view.DynWindow = false;
    // Without a scope set, changes go to the whole series: the window, the colours and the flip
    // made on names[0] appear on names[1].
    view.Display().SetWindow(333, 111);
    view.Display().SetColorScheme(2);
    view.Display().SetImageFlipDown(true);
    ASSERT_TRUE(show(names[1]));
    EXPECT_EQ(view.Display().WindowWidth(), 333);
    EXPECT_EQ(view.Display().ColorScheme(), 2);
    // The view works on the very object that the container holds for this series, not on a copy.
    EXPECT_EQ(presentations.GetPRObj(view.DicomData().SerInstUID), view.PR());

    // From here on changes belong to the shown image. names[1] gets 77 and keeps it, while
    // names[2] still follows the series with 333.
    view.Display().SetScope(1);
    view.Display().SetWindow(77, 7);
    ASSERT_TRUE(show(names[2]));
    EXPECT_EQ(view.Display().WindowWidth(), 333);
    ASSERT_TRUE(show(names[1]));
    EXPECT_EQ(view.Display().WindowWidth(), 77);
}

TEST_F(ViewTest, AStoredChangeOfTheWindowIsThatOfTheSeriesAgain) {
    open(Phantom(Phantom::MR));
    centreWindows("MR");
    ASSERT_TRUE(show(names[0]));
    // Each slice has its own centre, so the change counts as a shift: 130 instead of 100 is 30
    // more, and slice 4 goes from 500 to 530.
    view.Display().SetWindow(500, 130);
    const QList<double> moved{130, 230, 330, 430, 530};
    EXPECT_EQ(centers(), moved);

    restart();
    EXPECT_EQ(centers(), moved) << "after a restart";
    // centers() has left the last slice in the view, so 530 becomes 535. The shift grows from 30
    // to 35 for the whole series.
    view.Display().SetWindow(500, view.Display().WindowCenter() + 5);
    EXPECT_EQ(centers(), QList<double>({135, 235, 335, 435, 535})) << "the next drag moves all slices";
}

TEST_F(ViewTest, AWindowSetInPetHoldsForAllSlices) {
    open(Phantom(Phantom::MR));
    centreWindows("PT");
    EXPECT_EQ(centers(), QList<double>({100, 200, 300, 400, 500})) << "each its own until then";
    // In PET the value itself is taken over and not the shift. The last slice is shown here with
    // its own centre 500; as a shift, 130 would have put slice 0 at -270.
    view.Display().SetWindow(50, 130);
    const QList<double> alike(names.size(), 130);
    EXPECT_EQ(centers(), alike);
    restart();
    EXPECT_EQ(centers(), alike) << "after a restart";
    EXPECT_EQ(view.Display().WindowWidth(), 50);

    // A record with both a centre and a change. The centre of 150 must hold for the slices as it
    // stands, without the 20 being added to each one's own value.
    const PRWindow former{.center = 150, .width = 50, .change = PRWindow::Change{20, 0}};
    // Written into the state directly, past the Display() of this view, as it would come from
    // elsewhere.
    view.PR()->SetWindow(RecordedImage(*view.State().image), former);
    EXPECT_EQ(centers(), QList<double>(names.size(), 150)) << "stored by an older program";

    view.Display().SetWindow(50, 140);
    // This record has no change, and it leaves the 140 that was set in this view.
    view.PR()->SetWindow(RecordedImage(*view.State().image), {.center = 700, .width = 50});
    EXPECT_EQ(centers(), QList<double>(names.size(), 140)) << "another view of the series has another window";
}

TEST_F(ViewTest, ResettingTheWindowGivesEachImageItsOwnAgain) {
    Phantom mr(Phantom::MR);
    open(mr);
    ASSERT_TRUE(show(names[0]));
    view.Display().SetWindow(mr.windowWidth + 100, 5);
    ASSERT_TRUE(show(names[1]));
    EXPECT_EQ(view.Display().WindowWidth(), mr.windowWidth + 100);
    // Reset while names[1] is shown, yet it must also reach names[0], on which the change was
    // made.
    view.Display().ResetWindowValues();
    EXPECT_EQ(view.Display().WindowWidth(), mr.windowWidth);
    ASSERT_TRUE(show(names[0]));
    EXPECT_EQ(view.Display().WindowWidth(), mr.windowWidth);
}

TEST_F(ViewTest, ZoomingBackAboutOnePointReturnsToTheSamePlace) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    view.Display().AdjustImageToZoomPct(300);
    // The fixed point is away from the middle, so that an error in the shift cannot cancel out.
    const QPointF before = view.State().position, about(217, 143);
    // The place in the image below the fixed point; it has to stay there at the higher zoom too.
    const QPointF under = view.Geometry().imageFromScreen(about);
    view.Display().ZoomTo(1200, about);
    EXPECT_NEAR(view.Geometry().imageFromScreen(about).x(), under.x(), 0.1);
    view.Display().ZoomTo(300, about);
    // So narrow a tolerance holds only if the position is not rounded to whole pixels on the way.
    EXPECT_NEAR(view.State().position.x(), before.x(), 1e-6);
    EXPECT_NEAR(view.State().position.y(), before.y(), 1e-6);
    // Larger values are cut to the upper limit of 2000 percent.
    view.Display().ZoomTo(9999, about);
    EXPECT_EQ(view.Display().ImageZoomPct(), 2000);
}

TEST_F(ViewTest, ZoomAndPlaceComeBackWithTheImage) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    view.Display().AdjustImageToZoomPct(640);
    view.Display().MoveTo({-100, -50});
    // Puts zoom and place into the presentation state, from which the other images of the series
    // take them.
    view.Display().StorePRDisplayedArea();
    const QPointF middle = view.Geometry().imageFromScreen({300, 250});
    ASSERT_TRUE(show(names[2]));
    EXPECT_EQ(view.Display().ImageZoomPct(), 640);
    EXPECT_NEAR(view.Geometry().imageFromScreen({300, 250}).x(), middle.x(), 0.5);
    // Fitting, set on names[2], replaces the stored zoom for names[0] too.
    view.Display().SetFitInZoom(true);
    ASSERT_TRUE(show(names[0]));
    EXPECT_TRUE(view.Display().FitInZoom());
}

TEST_F(ViewTest, AZoomedImageComesBackInItsPlaceAfterOneOfAnotherSize) {
    // A copy with twice the columns, so that the middle of the picture lies elsewhere. It is shown
    // by its path though it is not in the view's file list.
    Phantom small(Phantom::CT), large = small;
    large.columns *= 2;
    open(small);
    ASSERT_TRUE(show(names[1]));
    // The zoom is to be that of names[1] alone, so that coming back to it really restores
    // something.
    view.Display().SetScope(1);
    view.Display().AdjustImageToZoomPct(300);
    const double before = view.State().position.x();
    ASSERT_TRUE(show(large.write(installation.path("large")).first()));
    ASSERT_TRUE(show(names[1]));
    EXPECT_NEAR(view.State().position.x(), before, 3);
}

TEST_F(ViewTest, AStoredStateRendersAsTheViewDid) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[2]));
    view.Display().SetWindow(900, -300);
    view.Display().SetImageFlipRight(true);
    view.Display().SetImageRotationAngle(270);
    view.Display().SetColorScheme(2);
    MeasurementEntry line;
    line.sopUid = view.DicomData().SopInstUID;
    // Frames count from 1, also in a file with a single picture.
    line.frame = 1;
    line.kind = Measurement::Distance;
    line.text = "10.0mm";
    line.points = {{10, 10}, {30, 10}};
    measurements.Add(line);
    // The store and the presentation state are separate; without this step the saved file would
    // have no line.
    view.PR()->SetMeasurements(measurements.Entries());
    const QString stored = installation.path("PS0.pre");
    ASSERT_TRUE(view.PR()->SaveToFile(stored));

    const TdcmPRObj read(stored);
    const ViewLayers layers = ViewLayer::Picture | ViewLayer::Drawings;
    const QImage shown = RenderView(StateOf(view), view.State().client, layers);
    const QImage again = RenderView(StateOfFile(view.Key(), &read), view.State().client, layers);
    EXPECT_EQ(shown.size(), again.size());
    // Without the drawings the picture differs, which proves that the line came back from the file
    // and was drawn.
    EXPECT_NE(RenderView(StateOfFile(view.Key(), &read), view.State().client, ViewLayer::Picture), again);
    int different = 0;  // the view's zoom is rounded to whole percents, that of the file's picture is not
    // Every seventh pixel in both directions is one in 49. For 600 by 500 pixels the limit is
    // 300000 / 49 / 20 = 306 samples, about a twentieth, that may differ by more than 60 levels.
    for (int y = 0; y < shown.height(); y += 7)
        for (int x = 0; x < shown.width(); x += 7)
            different += std::abs(qRed(shown.pixel(x, y)) - qRed(again.pixel(x, y))) > 60;
    EXPECT_LT(different, shown.width() * shown.height() / 49 / 20);
}

TEST_F(ViewTest, ImagesThatStandInNoViewAreRenderedAsItWouldShowThem) {
    Phantom ct(Phantom::CT);
    ct.slices = 8;
    open(ct);
    ASSERT_TRUE(show(names[0]));
    view.Display().SetShowOverlay(true);
    view.Display().SetWindow(900, -300);
    view.Display().SetColorScheme(2);
    view.Display().SetImageRotationAngle(90);
    view.Display().AdjustImageToZoomPct(700);
    view.Display().SetScope(1);
    view.Display().SetWindow(50, 10);  // the window of the first image only
    MeasurementEntry line;
    // The line belongs to slice 2, which the view has not shown yet.
    line.sopUid = ct.sopInstanceUid(2);
    line.frame = 1;
    line.kind = Measurement::Distance;
    line.text = "10.0mm";
    line.points = {{30, 20}, {40, 20}};
    measurements.Add(line);
    // Taken while names[0] is in the view. The rules have to carry what holds for the series and
    // leave out the window that names[0] has for itself.
    DisplayRules rules = view.Display().Rules();
    const QImage rendered = RenderView(StateOfFile({names[2], 1}, rules), rules.like.client);
    ASSERT_TRUE(show(names[2]));
    // Rendered before the view came to this slice, and still equal to the pixel.
    EXPECT_EQ(rendered, RenderView(StateOf(view), rules.like.client));
    // names[0] has its own window and no line, so it must look different.
    EXPECT_NE(rendered, RenderView(StateOfFile({names[0], 1}, rules), rules.like.client));

    ASSERT_TRUE(show(names[0]));
    ASSERT_TRUE(view.SetTiling(2, 2));
    // Tiles load one by one; the last one is waited for before the rules are read again, now with
    // the tiling.
    ASSERT_TRUE(QTest::qWaitFor([&] { return view.Tiles()[3]->HasImage(); }, 60000));
    rules = view.Display().Rules();
    QList<FrameKey> images;
    for (const QString& name : std::as_const(names)) images += {name, 1};
    // The page begins at index 4 and shows the images 4 to 7. Their image numbers count from 1,
    // hence i + 5 for the tiles below.
    const QImage page = RenderView(StateOfPage(images, 4, rules), rules.like.client);
    view.SetFilename(names[4]);
    for (int i = 0; i < 4; ++i)
        ASSERT_TRUE(QTest::qWaitFor([&] { return view.Tiles()[i]->DicomData().ImageNum == i + 5; }, 60000));
    EXPECT_EQ(page, RenderView(StateOf(view), rules.like.client));
    // From index 6 the first two tiles take the images 6 and 7. The third would need index 8, but
    // there are eight images, 0 to 7.
    EXPECT_FALSE(StateOfPage(images, 6, rules).tiles[2].image) << "beyond the last image";
}

TEST_F(ViewTest, TilesShowTheSeriesInReadingOrder) {
    Phantom ct(Phantom::CT);
    ct.slices = 8;
    open(ct);
    ASSERT_TRUE(show(names[1]));
    // An odd height for two rows: 150 pixels go to the upper row and the one left over to the
    // lower.
    view.resize(700, 301);
    ASSERT_TRUE(view.SetTiling(3, 2));
    EXPECT_EQ(view.GetTilingAsString(), "3X2");
    const QList<TdView*> tiles = view.Tiles();
    ASSERT_EQ(tiles.size(), 6);
    EXPECT_TRUE(QTest::qWaitFor([&] { return tiles[5]->HasImage() && tiles[0]->HasImage(); }, 60000));
    // The page starts with the image that was shown before tiling, so tile 0 has names[1] and tile
    // 5 has names[6].
    for (int i = 0; i < 6; ++i) EXPECT_EQ(tiles[i]->Filename(), names[i + 1]);
    EXPECT_EQ(tiles[0]->height(), 150);
    EXPECT_EQ(tiles[5]->height(), 151);
    EXPECT_EQ(view.GetActiveView(), tiles[0]);
    // No columns is refused, and the tiling that was there is given up too.
    EXPECT_FALSE(view.SetTiling(0, 3));
    EXPECT_EQ(view.GetTiling(), QPoint(0, 0));
}

TEST_F(ViewTest, FiltersWorkOnTheActiveTileAndNeverOnValues) {
    Phantom ct(Phantom::CT);
    open(ct);
    ASSERT_TRUE(show(names[0]));
    view.SetTiling(2, 2);
    const QList<TdView*> tiles = view.Tiles();
    ASSERT_TRUE(QTest::qWaitFor([&] { return tiles[2]->HasImage() && tiles[3]->HasImage(); }, 60000));
    // The former tile is switched off by hand, so that one tile alone is active.
    tiles[0]->SetActive(false);
    tiles[2]->SetActive(true);
    // Kept to compare the pointer: after the reset the very same frame must be back, not one
    // filtered back to it.
    const PixelFramePtr plain = tiles[2]->State().picture;
    // The same call twice adds up to the strengths 1 and 2. Each result is a new frame, so a
    // changed pointer tells that the filter is done.
    for (int strength = 1; strength <= 2; ++strength) {
        const PixelFramePtr before = tiles[2]->State().picture;
        view.Display().DCMSharpenImage(1);
        ASSERT_TRUE(QTest::qWaitFor([&] { return tiles[2]->State().picture != before; }, 60000));
        EXPECT_EQ(tiles[2]->State().filters.sharpen, strength);
    }
    // Values come from the stored pixels, not from the filtered picture.
    EXPECT_EQ(tiles[2]->GetPixelValue(5, 5), ct.value(5, 5, 2));
    EXPECT_FALSE(tiles[3]->State().filters.any());
    view.Display().DCMResetAllFilter();
    EXPECT_TRUE(QTest::qWaitFor([&] { return tiles[2]->State().picture == plain; }, 60000));
}

TEST_F(ViewTest, FramesOfOneFileAreImagesOfTheirOwn) {
    Phantom mr(Phantom::EnhancedMR);
    open(mr);
    // The number after #FRM counts from 1, the slices of the phantom from 0: frame 4 is slice 3.
    ASSERT_TRUE(show(names[0] + "#FRM4"));
    EXPECT_EQ(view.ImageSlice(), 4);
    EXPECT_EQ(view.ImageMultiFrameCount(), mr.slices);
    EXPECT_EQ(view.getFilenameWithFRMSuffix(), names[0] + "#FRM4");
    EXPECT_EQ(view.GetPixelValue(7, 9), mr.value(7, 9, 3));
    // (0.5, 0.5) is the middle of the first pixel, to which the position of a phantom's pixel
    // refers.
    const auto corner = view.Geometry().patientFromImage({0.5, 0.5});
    ASSERT_TRUE(corner);
    EXPECT_NEAR(corner->z, mr.position(0, 0, 3)[2], 1e-4);
}

TEST_F(ViewTest, ReportsAndDocumentsTakeThePlaceOfThePicture) {
    open(Phantom(Phantom::CT));
    QFile report(installation.path("report.HTM"));
    ASSERT_TRUE(report.open(QIODevice::WriteOnly));
    report.write("<html><body><h1>Findings</h1></body></html>");
    report.close();
    ASSERT_TRUE(show(report.fileName()));
    EXPECT_TRUE(view.IsReportActive());
    // A report cannot be tiled, and the call says so.
    EXPECT_FALSE(view.SetTiling(2, 2));

    const QString document = installation.path("letter.pdf");
    writeLetter(document, 1);
    ASSERT_TRUE(show(document));
    EXPECT_TRUE(view.IsPDFViewerActive());
    EXPECT_FALSE(view.IsReportActive());

    ASSERT_TRUE(show(names[0]));
    EXPECT_FALSE(view.IsPDFViewerActive());
    EXPECT_TRUE(view.HasImage());
}

TEST_F(ViewTest, ShowsPhotographsOfLargeCameras) {
    const QString photo = installation.path("photo.JPG");
    // About 36.6 million pixels, 146 million bytes at four bytes each and so more than the 100 MB
    // of the fixture's cache. The picture must appear nonetheless.
    QImage picture(8064, 4536, QImage::Format_RGB32);
    picture.fill(QColor(200, 120, 40));
    ASSERT_TRUE(picture.save(photo, "JPEG", 50));
    ASSERT_TRUE(show(photo));
    EXPECT_TRUE(view.HasImage());
    // JPEG changes the levels a little, hence the tolerance.
    EXPECT_NEAR(view.grab().toImage().pixelColor(300, 250).red(), 200, 4);
}

TEST_F(ViewTest, SaysWhyNothingIsShown) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    // The paint comes although there is no picture, since the view shows the reason in its place.
    ASSERT_TRUE(show(installation.path("gone.dcm")));
    EXPECT_FALSE(view.HasImage());
    EXPECT_EQ(view.State().image->problem, LoadedImage::Problem::Missing);
    QFile text(installation.path("letter.txt"));
    ASSERT_TRUE(text.open(QIODevice::WriteOnly));
    text.write("Dear colleague");
    text.close();
    ASSERT_TRUE(show(text.fileName()));
    EXPECT_EQ(view.State().image->problem, LoadedImage::Problem::NoDicom);
}

TEST_F(ViewTest, ThumbnailsStayBesideTheirImages) {
    Phantom ct(Phantom::CT);
    // The longer side is brought to 200: 400 by 300 becomes 200 by 150. Equal spacings keep the
    // pixels square.
    ct.columns = 400;
    ct.rows = 300;
    ct.columnSpacing = ct.rowSpacing = 1;
    open(ct);
    EXPECT_EQ(Thumbnail({names[0], 1}).size(), QSize(200, 150));
    // The thumbnail lies beside the image with the four characters of its ending replaced.
    const QString kept = names[0].left(names[0].size() - 4) + ".bmp";
    ASSERT_TRUE(QFile::exists(kept));
    QImage other(150, 100, QImage::Format_RGB32);  // thumbnails of the server are kept in any size
    other.fill(Qt::red);
    ASSERT_TRUE(other.save(kept));
    // The size shows that the stored file was taken as it is and not made anew from the image.
    EXPECT_EQ(Thumbnail({names[0], 1}).size(), QSize(150, 100));

    QFile damaged(names[1]);
    // Half a file has a header but too few pixels. There is no thumbnail then, and none is stored
    // that would hide the image's state later.
    ASSERT_TRUE(damaged.resize(damaged.size() / 2));
    EXPECT_TRUE(Thumbnail({names[1], 1}).isNull());
    EXPECT_FALSE(QFile::exists(names[1].left(names[1].size() - 4) + ".bmp"));
}

TEST_F(ViewTest, SavesWhatItShows) {
    Phantom ct(Phantom::CT);
    open(ct);
    const QString picture = installation.path("shown.JPEG"), raw = installation.path("pixels.raw");
    view.SaveToFile(picture);
    EXPECT_FALSE(QFile::exists(picture));  // an empty view writes nothing
    ASSERT_TRUE(show(names[0]));
    view.SaveToFile(picture);
    EXPECT_EQ(QImage(picture).size(), view.State().client);
    view.SaveToFile(raw);
    QFile file(raw);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray bytes = file.readAll();
    // Raw pixels have two bytes each, without any header.
    ASSERT_EQ(bytes.size(), 2 * ct.columns * ct.rows);
    // The offset skips one row, so this is column 0 of row 1. The low byte comes first: 300 is 44
    // and then 1. Negative values are written as 0.
    EXPECT_EQ(quint8(bytes[2 * ct.columns]) | quint8(bytes[2 * ct.columns + 1]) << 8,
              std::max(0, ct.value(0, 1, 0)));
    EXPECT_THROW(view.SaveToFile(installation.path("no/such/folder/a.bmp")), std::exception);
}

TEST_F(ViewTest, WarnsOfAnotherPatientsImage) {
    Phantom anna(Phantom::CT), other(Phantom::CT);
    other.patientName = "Phantom^Berta";
    open(anna);
    // The second open() replaces the list of names.
    const QString own = names[0];
    open(other);
    view.PatientMixInfo.StudyInstanceUID = anna.studyUid;
    // Written with another case and separator than in the images, and still to be taken for the
    // same patient.
    view.PatientMixInfo.PatientName = "PHANTOM, anna";
    view.PatientMixInfo.PatientSex = anna.sex;
    view.PatientMixInfo.PatientDOB = anna.birthDate;
    ASSERT_TRUE(show(names[0]));
    EXPECT_TRUE(view.State().patientMix.PatientDiffers);
    // The flag is turned off in a copy of the state. Equal pictures show that the warning is for
    // the screen and is not rendered into what is passed on.
    ViewState alone = StateOf(view);
    const QImage picture = RenderView(alone, {600, 600});
    alone.patientMix.PatientDiffers = false;
    EXPECT_EQ(picture, RenderView(alone, {600, 600})) << "it leaves without the warning";
    ASSERT_TRUE(show(own));
    EXPECT_FALSE(view.State().patientMix.PatientDiffers);
    // With the same study UID the different name still has to bring the warning.
    other.studyUid = anna.studyUid;  // as devices send it when they reuse a UID
    open(other);
    ASSERT_TRUE(show(names[0]));
    EXPECT_TRUE(view.State().patientMix.PatientDiffers);
    // Here it is the other way round: another study, but the patient agrees, so no warning.
    Phantom prior(Phantom::MR);  // another study of the same patient
    open(prior);
    ASSERT_TRUE(show(names[0]));
    EXPECT_FALSE(view.State().patientMix.PatientDiffers);
}

TEST_F(ViewTest, ABurnedInTextChangesThisViewsPictureOnly) {
    open(Phantom(Phantom::MR));
    ASSERT_TRUE(show(names[0]));
    const PixelFramePtr before = view.State().picture;
    // A copy of the bytes themselves. A shared one would change along with the frame if the text
    // were written in place, and the comparison would show nothing.
    const QByteArray bytes(before->bytes.constData(), before->bytes.size());
    view.Display().BurnAnnotationIntoBuffer("L", 10, 10, 24);
    EXPECT_NE(view.State().picture->bytes, bytes);
    EXPECT_EQ(before->bytes, bytes);
    ASSERT_TRUE(show(names[0]));
    // Shown again, the image has its former frame, so the burned text was confined to a frame of
    // the view's own.
    EXPECT_EQ(view.State().picture, before);
}

TEST_F(ViewTest, TheSelectBoxTellsWhatTheUserWants) {
    SelectedImages selection;
    view.FSelectedImages = &selection;
    view.SetShowSelectBox(true);
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    QSignalSpy selected(&view, &TdView::OnSelectImage), deselected(&view, &TdView::OnDeselectImage);
    // The box is in the upper right corner. The client area is used because it can be narrower
    // than the widget.
    const QPoint box(view.State().client.width() - 10, 10);
    view.Set_DCMtool(MouseTool::Stack);
    const QCursor pointer = view.cursor();
    // First into the box, then out of it: the arrow must give way to the tool's pointer again.
    for (const bool isInBox : {true, false}) {
        QTest::mouseMove(&view, isInBox ? box : QPoint(50, 50));
        EXPECT_EQ(view.cursor().shape(), isInBox ? Qt::ArrowCursor : Qt::BitmapCursor);
    }
    EXPECT_EQ(view.cursor(), pointer);
    QTest::mouseClick(&view, Qt::LeftButton, Qt::ShiftModifier, box);
    ASSERT_EQ(selected.size(), 1);
    EXPECT_TRUE(selected[0][1].toBool());  // with Shift a range is selected
    // The view reports the wish and does not enter the image itself, so the test does. Now that
    // the image is in the selection, the next click asks to take it out.
    selection.Add(view.Key());
    QTest::mouseClick(&view, Qt::LeftButton, {}, box);
    EXPECT_EQ(deselected.size(), 1);
    EXPECT_EQ(selected.size(), 1);
}

TEST_F(ViewTest, TheMiddleButtonWindowsWhateverTheToolIs) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    // With this tool the left button would begin a line. The middle one must widen the window
    // instead and leave no measurement.
    view.Set_DCMtool(int(Measurement::Distance));
    const double before = view.Display().WindowWidth();
    QTest::mousePress(&view, Qt::MiddleButton, {}, {200, 200});
    QTest::mouseMove(&view, {260, 200});
    QTest::mouseRelease(&view, Qt::MiddleButton, {}, {260, 200});
    EXPECT_GT(view.Display().WindowWidth(), before);
    EXPECT_TRUE(measurements.IsEmpty());
}

TEST_F(ViewTest, ReadsThePixelUnderThePointerInEveryPosition) {
    Phantom ct(Phantom::CT);
    open(ct);
    ASSERT_TRUE(show(names[1]));
    for (double degrees : {0, 90, 180, 270}) {
        view.Display().SetImageRotationAngle(degrees);
        // The middle of the pixel (30, 17), so that rounding to a whole screen pixel still hits it
        // at each angle.
        const QPoint place = view.Geometry().screenFromImage({30.5, 17.5}).toPoint();
        QTest::mouseMove(&view, place);
        EXPECT_EQ(view.DicomData().ScrPosX, 30) << degrees;
        EXPECT_EQ(view.DicomData().ScrPosY, 17) << degrees;
    }
    view.Display().ResetFlipAndAngle();
    // Subtracting (2, -5) leads two pixels to the left of the picture and five down. Beside the
    // picture the position is -1.
    QTest::mouseMove(&view, view.Geometry().pictureRect().topLeft() - QPoint(2, -5));
    EXPECT_EQ(view.DicomData().ScrPosX, -1);
}

TEST_F(ViewTest, PaintedNamesThePictureOnTheScreenNotTheOneAskedForMeanwhile) {
    Phantom ct(Phantom::CT);
    ct.slices = 40;
    open(ct);
    ASSERT_TRUE(show(names[0]));
    QSignalSpy spy(&view, &TdView::Painted);
    view.SetFilename(names[0]);  // from the cache: shown with the next paint
    view.SetFilename(names[39]);
    // Paints at once, while names[39] is already asked for. The screen gets names[0], and the
    // signal must name that one and not the newer request.
    view.repaint();
    ASSERT_TRUE(QTest::qWaitFor([&] { return spy.size() == 2; }, 60000));
    EXPECT_EQ(spy[0][1].value<FrameKey>().file, names[0]);
    EXPECT_EQ(spy[1][1].value<FrameKey>().file, names[39]);
}

TEST_F(ViewTest, ScaledPixelsInTheCacheBelongToThePictureTheyWereMadeFrom) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[2]));  // this image has the marker, whose edges filters change
    const QImage plain = view.grab().toImage();
    const auto changed = [&](const PixelFramePtr& before) {
        return QTest::qWaitFor([&] { return view.State().picture != before; }, 60000);
    };
    PixelFramePtr before = view.State().picture;
    view.Display().DCMHighPassFilter(1);
    // This paint still scales the plain picture. The pixels kept from it must not be taken for
    // those of the filtered one when that arrives.
    view.repaint();  // the filter is still at work
    ASSERT_TRUE(changed(before));
    EXPECT_NE(view.grab().toImage(), plain);
    view.Display().DCMResetAllFilter();
    ASSERT_TRUE(painted());
    EXPECT_EQ(view.grab().toImage(), plain);

    before = view.State().picture;
    view.Display().DCMSlightlySoftenImage(1);
    ASSERT_TRUE(changed(before));
    EXPECT_NE(view.grab().toImage(), plain);
    // Loads the picture anew and drops the filter with it.
    view.UpdateView();
    ASSERT_TRUE(painted());
    EXPECT_EQ(view.grab().toImage(), plain);

    // Needs no waiting, as the text is in the picture when the call returns.
    view.Display().BurnAnnotationIntoBuffer("L", 5, 5, 30);
    EXPECT_NE(view.grab().toImage(), plain);
}

TEST_F(ViewTest, WhatIsDoneWhileAFilterIsAtWorkCounts) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    view.SetTiling(2, 1);
    view.SetTiling(1, 1);
    view.Display().DCMSharpenImage(1);
    view.UpdateView();  // as after every change, before the filtered picture is there
    // Makes sure that the calls below really fall into the time of loading. The result that
    // arrives later must not overwrite them with what held when it was started.
    ASSERT_TRUE(view.IsLoading());
    view.SetTiling(2, 1);
    view.Display().SetShowOverlay(true);
    view.Display().SetWindow(333, 22);
    view.Display().SetShowRuler(false);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !view.IsLoading(); }, 60000));
    EXPECT_EQ(view.GetTiling(), QPoint(2, 1));
    EXPECT_TRUE(view.Display().ShowOverlay());
    EXPECT_FALSE(view.State().showRuler);
    EXPECT_EQ(view.Display().WindowWidth(), 333);

    // A filter on the former picture, which is still shown, must not keep the next one away.
    view.SetTiling(1, 1);
    ASSERT_TRUE(show(names[1]));
    view.Display().DCMSharpenImage(2);
    ASSERT_TRUE(show(names[2]));
    // Without the clearing names[1] would come from the cache, and there would be no time of
    // loading for the filter to fall into.
    cache.Clear();
    view.SetFilename(names[1]);
    ASSERT_TRUE(QTest::qWaitFor([&] { return view.IsLoading(); }, 60000));
    // Works on names[2], which is still on the screen. names[1] has image number 2, so the wait
    // ends when it has replaced that picture.
    view.Display().DCMBlurImage(1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.DicomData().ImageNum == 2 && !view.IsLoading(); }, 60000));
}

TEST_F(ViewTest, ATurnedPictureKeepsItsPlaceWhilePaging) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    view.Display().AdjustImageToZoomPct(1500);
    view.Display().MoveTo({-50, -30});
    view.Display().StorePRDisplayedArea();
    // Taken from the client area, since that is what the picture is laid out in.
    const QPointF middle(view.State().client.width() / 2.0, view.State().client.height() / 2.0);
    // Noted before turning and flipping: both have to happen about this point, and the next image
    // has to be shown there too.
    const QPointF looked = view.Geometry().imageFromScreen(middle);
    view.Display().SetImageRotationAngle(90);
    view.Display().SetImageFlipRight(true);
    ASSERT_TRUE(show(names[1]));
    EXPECT_NEAR(view.Geometry().imageFromScreen(middle).x(), looked.x(), 0.5);
    EXPECT_NEAR(view.Geometry().imageFromScreen(middle).y(), looked.y(), 0.5);
}

TEST_F(ViewTest, AReportStandsAloneInATiledView) {
    open(Phantom(Phantom::CT));
    ASSERT_TRUE(show(names[0]));
    QFile report(installation.path("report.HTM"));
    ASSERT_TRUE(report.open(QIODevice::WriteOnly));
    report.write("<html><body><h1>Findings</h1></body></html>");
    report.close();
    view.SetTiling(2, 2);
    ASSERT_TRUE(QTest::qWaitFor([&] { return view.Tiles()[3]->HasImage(); }, 60000));
    ASSERT_TRUE(show(report.fileName()));
    // The report ends the tiling, and the view itself is the active one again.
    EXPECT_TRUE(view.Tiles().isEmpty());
    EXPECT_EQ(view.GetActiveView(), &view);
}

TEST_F(ViewTest, DamagedFilesAheadAreReadOnce) {
    Phantom ct(Phantom::CT);
    ct.slices = 6;
    open(ct);
    QFile damaged(names[5]);
    ASSERT_TRUE(damaged.resize(damaged.size() / 2));
    int reads = 0;
    // The loader is shared, so its signal also tells of files that are read ahead without being
    // shown.
    const auto loader = FrameLoader::Shared();
    QObject::connect(loader.get(), &FrameLoader::Loaded, &view,
                     [&](const FrameKey& key) { reads += key.file == names[5]; });
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(show(names[i]));
        // From the first pass on the damaged file must have been read; the later passes give the
        // view three more occasions to try it again.
        ASSERT_TRUE(QTest::qWaitFor([&] { return reads > 0; }, 60000));
    }
    // Gives a second read, if there were one, time to report.
    QTest::qWait(50);
    EXPECT_EQ(reads, 1);
    // Asked for directly, the file must still show its own problem.
    ASSERT_TRUE(show(names[5]));
    EXPECT_EQ(view.State().image->problem, LoadedImage::Problem::Undecodable);
}

TEST_F(ViewTest, LeafsThroughADocumentAndNeverShowsThePageOfAnother) {
    const QString letter = installation.path("letter.pdf");
    writeLetter(letter, 2);
    QFile file(letter);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray content = file.readAll();
    TPDFiumViewer viewer;
    viewer.resize(500, 600);
    viewer.show();
    // The label that is the content of the scroll area holds the message when there is no
    // document; the page is drawn in a label of its own.
    const auto* sheet = qobject_cast<QLabel*>(viewer.findChild<QScrollArea*>()->widget());
    const auto* picture = viewer.findChild<QLabel*>("PagePicture");
    const auto click = [&](const char* button) { viewer.findChild<QToolButton*>(button)->click(); };

    ASSERT_TRUE(viewer.LoadDocument(content, "letter.pdf"));
    // Loading answers at once, drawing follows in a worker.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !picture->pixmap().isNull(); }, 60000));
    EXPECT_TRUE(viewer.findChild<QListWidget*>("ListViewAttachments")->isHidden());
    // Next on the last page stays there, so both clicks lead to page 2.
    for (const char* button : {"SpeedButtonLastPage", "SpeedButtonNextPage"}) {
        click(button);
        EXPECT_EQ(viewer.findChild<QLabel*>("SpeedButtonPageNumber")->text(), "2 / 2");
    }
    viewer.SetZoomPercentage(100);
    click("SpeedButtonZoomIn");
    auto* zoom = viewer.findChild<QComboBox*>("ComboBoxZoom");
    EXPECT_EQ(zoom->currentText(), "101%");
    // The old text is selected, so that the typed digits replace it.
    zoom->lineEdit()->selectAll();
    QTest::keyClicks(zoom, "55");
    QTest::keyClick(zoom, Qt::Key_Return);
    EXPECT_EQ(zoom->currentText(), "55%");

    EXPECT_FALSE(viewer.LoadDocument("no document", "other.pdf"));  // the page above is still being drawn
    // First the workers finish, then the event loop runs to deliver their results. The late page
    // thus had its chance to appear, and the check means something.
    Workers().waitForDone();
    QTest::qWait(20);
    EXPECT_TRUE(picture->pixmap().isNull());
    EXPECT_FALSE(sheet->text().isEmpty());
}

TEST_F(ViewTest, ATypedZoomCountsAndOnlyWhatIsSeenOfALargePageIsDrawn) {
    const QString poster = installation.path("poster.pdf");
    {
        // The block ends painter and writer, so the file is complete before it is opened for
        // reading.
        QPdfWriter writer(poster);
        writer.setPageSize(QPageSize(QPageSize::A0));
        writer.setPageMargins({});
        QPainter painter(&writer);
        painter.fillRect(QRect(0, 0, writer.width(), writer.height()), Qt::black);
    }
    QFile file(poster);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    TPDFiumViewer viewer;
    viewer.resize(500, 600);
    viewer.show();
    ASSERT_TRUE(viewer.LoadDocument(file.readAll(), "poster.pdf"));
    auto* zoom = viewer.findChild<QComboBox*>("ComboBoxZoom");
    // An editable box usually adds what is entered to its list; the count must stay the same.
    const int entries = zoom->count();
    // The cases run one after the other. Blanks and the percent sign are ignored, 2 is raised to
    // the lower limit of 5, and a word leaves the former value, here the 5 of the case before.
    const struct {
        const char *typed, *taken;
    } cases[] = {{"37", "37%"}, {" 120 %", "120%"}, {"2", "5%"}, {"wide", "5%"}, {"800", "800%"}};
    for (const auto& c : cases) {
        zoom->setEditText(c.typed);
        QTest::keyClick(zoom->lineEdit(), Qt::Key_Return);
        EXPECT_EQ(zoom->currentText(), c.taken) << c.typed;
    }
    EXPECT_EQ(zoom->count(), entries);

    auto* area = viewer.findChild<QScrollArea*>();
    const auto* picture = viewer.findChild<QLabel*>("PagePicture");
    // A0 is 1189 mm or 46.8 inches high. At 96 dots per inch and 800 percent this makes about
    // 35950 pixels.
    EXPECT_GT(area->widget()->height(), 30000);
    for (const int place :
         {0, area->verticalScrollBar()->maximum() / 2, area->verticalScrollBar()->maximum()}) {
        area->verticalScrollBar()->setValue(place);
        const auto isDrawn = [&] {
            const QPixmap part = picture->pixmap();
            // The drawn part fills its label, covers a point that is visible at this scroll
            // position, and is black, so it is more than an empty pixmap.
            return part.size() == picture->size() && picture->geometry().contains(QPoint(5, place + 100)) &&
                   part.toImage().pixelColor(part.rect().center()) == QColor(Qt::black);
        };
        EXPECT_TRUE(QTest::qWaitFor(isDrawn, 60000)) << place;
        // The whole page would have more than 900 million pixels at this zoom.
        EXPECT_LT(picture->width() * picture->height(), 4'000'000);
    }
}

TEST_F(ViewTest, TextIsCopiedFromATurnedPage) {
    const QString letter = installation.path("letter.pdf");
    writeLetter(letter, 1);  // with text in the upper left corner
    QFile file(letter);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    TPDFiumViewer viewer;
    viewer.resize(500, 600);
    viewer.show();
    ASSERT_TRUE(viewer.LoadDocument(file.readAll(), "letter.pdf"));
    auto* sheet = qobject_cast<QLabel*>(viewer.findChild<QScrollArea*>()->widget());
    const auto* picture = viewer.findChild<QLabel*>("PagePicture");
    // Clockwise from the upper left, so corners[turn] is where the text stands after that many
    // turns to the right.
    const QPointF corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};  // the text's corner after each turn
    for (int turn = 0; turn < 4; ++turn) {
        const bool lies = turn % 2;
        // The drawing follows the turn later. The shape of the sheet, lying after odd turns, tells
        // that the new position has arrived.
        ASSERT_TRUE(QTest::qWaitFor(
            [&] { return !picture->pixmap().isNull() && (sheet->width() > sheet->height()) == lies; },
            60000));
        for (const QPointF& corner : corners) {
            // One pixel inside the edges: for a width of 400 the places are 1 and 398.
            const QPoint begin(1 + int(corner.x() * (sheet->width() - 3)),
                               1 + int(corner.y() * (sheet->height() - 3)));
            QTest::mousePress(sheet, Qt::LeftButton, {}, begin);
            // Made by hand so that the event carries the pressed left button. The drag from the
            // corner to the middle selects one quarter of the page.
            QMouseEvent move(QEvent::MouseMove, sheet->rect().center(),
                             sheet->mapToGlobal(sheet->rect().center()), Qt::NoButton, Qt::LeftButton, {});
            QApplication::sendEvent(sheet, &move);
            viewer.CopyToClipboard();
            // A quarter without text must put an empty text on the clipboard, or the word copied
            // from the corner before would still be there.
            EXPECT_EQ(QGuiApplication::clipboard()->text().trimmed(), corner == corners[turn] ? "Letter" : "")
                << turn << " turns, corner " << corner.x() << corner.y();
        }
        viewer.findChild<QToolButton*>("SpeedButtonRotateRight")->click();
    }
}

TEST_F(ViewTest, LinksOfAReportWorkOrAreNone) {
    QFile report(installation.path("report.htm"));
    ASSERT_TRUE(report.open(QIODevice::WriteOnly));
    // One link within the page and one to an address outside. The 200 paragraphs make the page
    // longer than the view, so that there is something to scroll.
    report.write("<body><a href='#end'>Summary</a> <a href='http://localhost/image'>Image</a>" +
                 QByteArray("<p>Text</p>").repeated(200) + "<h2><a name='end'>End</a></h2></body>");
    report.close();
    view.show();
    ASSERT_TRUE(show(report.fileName()));
    QTextBrowser* page = view.Document()->HTMLview();
    const auto linkAt = [&](const char* text) {
        return page->document()->find(text).charFormat().anchorHref();
    };
    EXPECT_EQ(linkAt("Summary"), "#end");
    // The word stays, but the link that leads out of the report is taken away.
    EXPECT_EQ(linkAt("Image"), "");
    ASSERT_TRUE(QTest::qWaitFor([&] { return page->verticalScrollBar()->maximum() > 0; }, 60000));
    emit page->anchorClicked(QUrl("#end"));
    EXPECT_GT(page->verticalScrollBar()->value(), 0);
    page->verticalScrollBar()->setValue(0);
    // One notch downwards (-120), sent to the panel at its left edge. The panel has to pass it on
    // to the page.
    QWheelEvent turn({1, 99}, view.Document()->mapToGlobal(QPointF(1, 99)), {}, {0, -120}, {}, {},
                     Qt::NoScrollPhase, false);
    QApplication::sendEvent(view.Document(), &turn);
    const int place = page->verticalScrollBar()->value();
    EXPECT_GT(place, 0) << "with the pointer beside the page";
    view.UpdateView();  // as when other images of the study are replaced
    ASSERT_TRUE(QTest::qWaitFor([&] { return !view.IsLoading(); }, 60000));
    EXPECT_EQ(page->verticalScrollBar()->value(), place);
    view.SetFilename({});
    view.SetFilename(report.fileName());
    ASSERT_TRUE(QTest::qWaitFor([&] { return view.IsReportActive(); }, 60000));
    EXPECT_EQ(page->verticalScrollBar()->value(), 0) << "opened again, a report begins at its top";

    const double before = page->document()->defaultFont().pointSizeF();
    view.Display().SetTextStyle({.divider = 20});
    EXPECT_GT(page->document()->defaultFont().pointSizeF(), before) << "as large as the other texts";
}

TEST_F(ViewTest, ThumbnailsBelongToTheImageNotToItsPlace) {
    Phantom bright(Phantom::CT), dark(Phantom::CT);
    bright.slices = dark.slices = 1;
    // With the window so high the whole picture is dark, so the two thumbnails can be told apart.
    dark.windowCenter = 5000;  // above all pixel values
    const QString a = bright.write(installation.path("a"))[0], b = dark.write(installation.path("b"))[0];
    // Files on discs are often named by UIDs without an ending. The next disc can have the same names at the
    // same place.
    const QString first = installation.path("1.2.3"), second = installation.path("1.2.4");
    ASSERT_TRUE(QFile::copy(a, first) && QFile::copy(b, second));
    const QImage picture = Thumbnail({first, 1});
    EXPECT_FALSE(picture.isNull());
    EXPECT_NE(Thumbnail({second, 1}), picture);
    EXPECT_EQ(Thumbnail({first, 1}), picture);
    // Another image takes over the name of the first, as on a changed disc.
    ASSERT_TRUE(QFile::remove(first) && QFile::rename(second, first));
    QFile file(first);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    // The file is now a year older than the one before it. An image therefore has to count as
    // changed if its time differs, not merely if it is newer.
    ASSERT_TRUE(file.setFileTime(QDateTime::currentDateTime().addYears(-1), QFile::FileModificationTime));
    EXPECT_NE(Thumbnail({first, 1}), picture);
}

TEST_F(ViewTest, TheNextDiscAtTheSamePlaceShowsItsOwnPatient) {
    Phantom anna(Phantom::CT), berta(Phantom::CT);
    berta.patientName = "Phantom^Berta";
    open(anna);
    ASSERT_TRUE(show(names[0]));
    // Writes the files of another patient over those in the folder, reads the study again and
    // hands the view its list. The names stay the same, so they cannot tell the pictures apart.
    const auto change = [&](const Phantom& disc) {
        disc.write(QFileInfo(names[0]).path());
        source = FromRecord(ReadStudies(names, true).value(0));
        view.SetFiles(source->Files(disc.seriesUid, -1, stInstanceNo));
    };
    change(berta);
    ASSERT_TRUE(show(names[0]));
    EXPECT_EQ(view.DicomData().PatientName, berta.patientName);
    ASSERT_TRUE(show(names[1]));
    EXPECT_EQ(view.DicomData().PatientName, berta.patientName) << "read ahead from the disc before";

    view.SetTiling(2, 1);
    // The tile beside names[1] shows names[2] and stays the same object through the change.
    const TdView* second = view.Tiles()[1];
    ASSERT_TRUE(QTest::qWaitFor([&] { return second->HasImage(); }, 60000));
    change(anna);
    // The same name as before: the request must still renew both tiles from the changed files.
    view.SetFilename(names[1]);  // the tiles keep the names of their files
    EXPECT_TRUE(QTest::qWaitFor([&] { return second->DicomData().PatientName == anna.patientName; }, 60000));
    EXPECT_EQ(second->Filename(), names[2]);
}

TEST(PdfPages, ArePrintedInTheirSizeUnlessThePrinterCannotReachWhatIsDrawn) {
    // A4 with margins of 10 mm, of which the printer needs 5 mm. Full page mode makes positions
    // count from the edge of the sheet.
    const QPageLayout layout(QPageSize(QPageSize::A4), QPageLayout::Portrait, {10, 10, 10, 10},
                             QPageLayout::Millimeter, {5, 5, 5, 5});
    QPageLayout wholeSheet = layout;
    wholeSheet.setMode(QPageLayout::FullPageMode);
    const QSizeF inches(210 / 25.4, 297 / 25.4);
    // One pixel for each millimetre, so a column of the image is its distance from the left edge.
    QImage page(210, 297, QImage::Format_RGB32);
    page.fill(Qt::white);
    // At 9 mm the dot lies in the set margin but within the printer's reach, so the page keeps its
    // size: 210 / 25.4 * 300 = 2480 dots.
    page.setPixelColor(9, 100, Qt::black);
    EXPECT_NEAR(PlaceOnSheet(page, inches, wholeSheet, 300).width(), 2480, 2);
    const QSizeF letter(8.5, 11);
    EXPECT_NEAR(PlaceOnSheet(page, letter, wholeSheet, 300).width(), 8.5 * 300, 2)
        << "wider, but empty there";
    // At 2 mm the printer cannot print. The page is moved until this dot begins at 5 mm, about 59
    // dots, and keeps its width.
    page.setPixelColor(2, 100, Qt::black);
    const QRectF moved = PlaceOnSheet(page, inches, wholeSheet, 300);
    EXPECT_NEAR(moved.width(), 2480, 2);
    EXPECT_NEAR(moved.left() + moved.width() * 2 / 210, 5 / 25.4 * 300, 2);
    // Now the drawing reaches from 2 to 208 mm. These 206 mm do not fit into the 200 that can be
    // printed, so moving is not enough and the page shrinks to 200 mm, 2362 dots.
    page.setPixelColor(207, 100, Qt::black);
    EXPECT_NEAR(PlaceOnSheet(page, inches, wholeSheet, 300).width(), 200 / 25.4 * 300, 2);
    // 94 percent of 210 is 197.4 mm. With 10 mm lost on the right, 200 remain, so the page fits
    // there in its own size even though it is drawn up to its right edge.
    const QSizeF small = inches * 0.94;
    wholeSheet.setMinimumMargins({0, 0, 10, 0});
    page.setPixelColor(209, 100, Qt::black);
    EXPECT_NEAR(PlaceOnSheet(page, small, wholeSheet, 300).width(), small.width() * 300, 2)
        << "moved, not enlarged";
}
