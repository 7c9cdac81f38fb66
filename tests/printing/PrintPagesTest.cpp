/*
 * Checks how images are chosen, distributed over pages and painted. Fill turns a scope into
 * entries, the layout divides these into pages, and Render paints one of them. Documents are first
 * measured, which replaces each by as many places as it needs. Other tests compare the geometry of
 * a page with that of the view on screen and follow the rules by which zoom and window are kept
 * per image or per series.
 */
#include <QFile>
#include <QRandomGenerator>

#include "PrintingInstallation.h"
#include "picture/ViewDisplay.h"
#include "picture/ViewSettings.h"
#include "picture/pixels/ImageReader.h"
#include "picture/states/PrivatePRContainer.h"
#include "printing/PagePainter.h"
#include "printing/PrintPages.h"

namespace {

class PrintPagesTest : public PrintingInstallation {
protected:
    // Two patients: Ole Berg with two MR images, and Ida Holm with two CT series in one study. The
    // order of adding matters, since studies[0] is Berg's and the series added last is the one
    // shown.
    PrintPagesTest() {
        Phantom first(Phantom::CT), second(Phantom::CT), other(Phantom::MR);
        first.patientName = second.patientName = "Holm, Ida";
        second.studyUid = first.studyUid;
        other.patientName = "Berg, Ole";
        other.slices = 2;
        Add(other);
        Add(first);
        Add(second);
        pages.style.layout = {2, 2};
    }
    QStringList Series() const {
        QStringList series;
        for (const PrintEntry& entry : pages.Entries()) series << entry.series;
        return series;
    }

    PrintPages pages;
};

}  // namespace

TEST_F(PrintPagesTest, TheScopeSaysWhichImagesAndTheLayoutHowManyPages) {
    pages.Fill(material, PrintScope::Image);
    EXPECT_EQ(pages.Entries().size(), 1);
    EXPECT_EQ(pages.Count(), 1);
    pages.Fill(material, PrintScope::Series);
    EXPECT_EQ(Series(), QStringList(5, material.shownSeries));
    // Five images on pages of four make two pages, with one image on the second. The ten of the
    // study make three.
    EXPECT_EQ(pages.Count(), 2);
    EXPECT_EQ(pages.On(1).size(), 1);
    pages.Fill(material, PrintScope::Study);
    EXPECT_EQ(pages.Entries().size(), 10) << "both series of the study, none of the other patient";
    EXPECT_EQ(pages.Count(), 3);
}

TEST_F(PrintPagesTest, ImagesOfTwoPatientsAreNeverPrintedWithoutNames) {
    material.selection = {material.shownImage, material.studies[0].series[0].images[1],
                          material.studies[1].series[0].images[0]};
    pages.style.showTexts = false;
    pages.Fill(material, PrintScope::Selection);
    // The names are shown although showTexts is off, because the page holds two patients. Once
    // Berg's series is removed, only Holm is left and the setting counts again.
    EXPECT_EQ(pages.Captions(0), (QStringList{"Holm, Ida: ", "Berg, Ole: "}));
    EXPECT_TRUE(pages.ShowsTexts(0));

    pages.RemoveSeries(material.studies[0].series[0].uid);
    EXPECT_EQ(Series(), (QStringList{material.shownSeries, material.studies[1].series[0].uid}))
        << "one series goes, not the selection";
    EXPECT_FALSE(pages.ShowsTexts(0));
}

// A picture is zoomed, moved, mirrored and turned in a view that changes its size. Another one of the series,
// of another size, is shown alike.
TEST_F(PrintPagesTest, WhatTheViewShowsFillsThePlaceOnThePage) {
    Phantom other(Phantom::CT);
    other.seriesUid = material.shownSeries;
    other.columns = 30;
    const LoadedImagePtr images[] = {
        ImageReader().Read(material.shownImage),
        ImageReader().Read({other.write(installation.path("other")).first(), 1})};
    // A constant seed repeats the same 300 steps in every run, so the step number in a failure
    // message can be reproduced.
    QRandomGenerator random(1);
    const auto anySize = [&] { return QSize(random.bounded(100, 900), random.bounded(100, 900)); };
    TprivatePRContainer states;
    ViewSettings settings;
    settings.PresState = &states;
    ViewDisplay view(settings), tiled(settings);
    tiled.SetClient({1000, 1000});
    // The tiled display has the view as its part. Odd steps load the page tile with the rules of
    // the tiled display, even steps with those of the view itself.
    tiled.SetParts({&view}, {1, 1});
    view.SetClient(anySize());
    view.Show(images[0]);
    const std::function<void()> changes[] = {[&] { view.SetFitInZoom(true); },
                                             [&] { view.AdjustImageToZoomPct(random.bounded(20, 2000)); },
                                             [&] {
                                                 const QPointF wanted(random.bounded(64), random.bounded(48));
                                                 // Moves the picture so that the wanted image point
                                                 // lands in the middle of the window. If the middle
                                                 // is at x = 200 and the point at x = 260, the
                                                 // position changes by -60. The displayed area is
                                                 // stored afterwards, when the new position holds.
                                                 view.MoveTo(view.State().position +
                                                             QRectF(QPointF(), view.State().client).center() -
                                                             view.Geometry().screenFromImage(wanted));
                                                 view.StorePRDisplayedArea();
                                             },
                                             [&] { view.SetClient(anySize()); },
                                             [&] { view.SetImageFlipRight(!view.ImageFlipRight()); },
                                             [&] { view.SetImageFlipDown(!view.ImageFlipDown()); },
                                             [&] { view.SetImageRotationAngle(random.bounded(8) * 45); }};
    for (int i = 0; i < 300; ++i) {
        changes[random.bounded(int(std::size(changes)))]();
        // The second image has 30 columns and is shown in a new display of the same size. It
        // shares the settings, and with them the presentation state the view has changed.
        ViewDisplay another(settings);
        another.SetClient(view.State().client);
        another.Show(images[1]);
        for (const ViewDisplay* shown : {&view, &another}) {
            const auto tile = PageTile::Load({shown->State().image->key, {}, {}, false, {}}, 0,
                                             (i % 2 ? tiled : view).Rules());
            const QSize place = anySize();
            const ViewGeometry page = tile->Geometry(tile->Part({}), place, {}), &screen = shown->Geometry();
            // The part of the picture inside the window. Its corners go from screen to image and
            // from image to page, so both geometries are compared through the same image points.
            const QRectF seen = QRectF(screen.pictureRect()) & QRectF(QPointF(), screen.clientSize());
            const QRectF printed(page.screenFromImage(screen.imageFromScreen(seen.topLeft())),
                                 page.screenFromImage(screen.imageFromScreen(seen.bottomRight())));
            // Two image pixels at the page's zoom plus two page pixels: a zoom of 3 allows a
            // deviation of 8.
            const double pixel = 2 * page.zoom() + 2;
            EXPECT_NEAR(printed.center().x(), place.width() / 2.0, pixel) << i;
            EXPECT_NEAR(printed.center().y(), place.height() / 2.0, pixel) << i;
            // One side must fill the place while the other may leave room, so the smaller
            // remainder is about zero. A part that overshoots the place makes it negative and
            // fails as well.
            EXPECT_NEAR(std::min(place.width() - printed.width(), place.height() - printed.height()), 0,
                        pixel)
                << i;
        }
    }
}

TEST_F(PrintPagesTest, AMillimetreOfThePatientIsOneOnThePage) {
    Phantom mr(Phantom::MR);
    mr.columnSpacing = 2;  // 64 columns, 48 rows
    mr.rowSpacing = 3.5;
    Add(mr);
    pages.Fill(material, PrintScope::Image);
    PageStyle& style = pages.style;
    style.layout = {1, 1};
    style.realSize = style.isBlack = true;
    style.showHeader = style.showTexts = style.showRuler = false;
    pages.changes.SetScope(TPrintScalingHelper::TScope::Series);
    pages.changes.SetWindow({}, mr.seriesUid, {2, -1000});  // white all over
    for (const QSizeF& paper : {QSizeF(210, 297), QSizeF(279.4, 355.6), QSizeF(420, 297)}) {
        style.millimetres = paper;
        // Six pixels to the millimetre, so the tolerance of 0.5 mm is three pixels. Pixels and
        // millimetres must be set together, or the scale would differ between the directions.
        style.pixels = (paper * 6).toSize();
        const QImage page = pages.Render(0);
        int across = 0, down = 0;  // a place beside the letters, which are in the middle
        for (int x = 0; x < page.width(); ++x) across += qRed(page.pixel(x, page.height() * 2 / 5)) > 100;
        for (int y = 0; y < page.height(); ++y) down += qRed(page.pixel(page.width() * 2 / 5, y)) > 100;
        // White pixels counted along one line, turned into millimetres: 64 columns of 2 mm are 128
        // mm, and 48 rows of 3.5 mm are 168 mm.
        EXPECT_NEAR(across * paper.width() / page.width(), 64 * 2, 0.5) << paper.width();
        EXPECT_NEAR(down * paper.height() / page.height(), 48 * 3.5, 0.5) << paper.width();
        // A strip at the left edge, 26 mm wide on a sheet of 210 mm and thus beside the picture.
        // Anything not black in it is the note on the size.
        const QImage beside = page.copy(0, page.height() * 2 / 5, page.width() / 8, page.height() / 10);
        QImage empty = beside;
        empty.fill(Qt::black);
        EXPECT_NE(beside, empty) << "the page says where the size comes from";
    }
}

TEST_F(PrintPagesTest, AReportTakesAsManyPlacesAsItNeeds) {
    material.report = "<p>Line</p>";
    // Doubles the text seven times, which gives 128 lines.
    for (int line = 0; line < 7; ++line) material.report += material.report;
    pages.Fill(material, PrintScope::Selection);
    pages.style.layout = {1, 1};
    // Measuring returns new entries and leaves the pages as they are until these are set. With one
    // place per page, the third page holds the part with number 2, counted from 0.
    pages.SetEntries(PrintPages::MeasureDocuments(pages.Entries(), {560, 800}));
    ASSERT_GT(pages.Count(), 2);
    EXPECT_EQ(pages.On(2)[0].number, 2);
    const QImage last = pages.Render(pages.Count() - 1);
    EXPECT_EQ(last.size(), pages.style.pixels);
    EXPECT_NE(last, pages.Render(0));

    // A document whose file is missing leaves one place, which says so.
    material.report.clear();
    material.studies[0].series[0].isDocument = true;
    material.selection = {material.studies[0].series[0].images[0]};
    QFile::remove(material.selection[0].file);
    pages.Fill(material, PrintScope::Selection);
    ASSERT_TRUE(pages.HasDocuments());
    pages.SetEntries(PrintPages::MeasureDocuments(pages.Entries(), {560, 800}));
    EXPECT_FALSE(pages.HasDocuments());
    EXPECT_EQ(pages.Count(), 1);
}

TEST_F(PrintPagesTest, AReportAmongImagesHasPagesOfItsOwn) {
    const PrintEntry image{{"a.dcm", 1}, "1.2", "1.2.3", false, {}};
    // The last value makes the report take two places. It splits the images, so the pages hold one
    // image, two parts of the report, then the two remaining images. The report's pages have one
    // column whatever the layout says.
    const PrintEntry report{{"b.dcm", 1}, "1.2", "1.2.4", true, {}, 2};
    pages.SetEntries({image, report, image, image});
    pages.style.layout = {2, 2};
    ASSERT_EQ(pages.Count(), 4);
    const int images[] = {1, 1, 1, 2}, columns[] = {2, 1, 1, 2};
    for (int page = 0; page < 4; ++page) {
        EXPECT_EQ(pages.On(page).size(), images[page]) << page;
        EXPECT_EQ(pages.StyleOf(page).layout.columns, columns[page]) << page;
    }
}

TEST_F(PrintPagesTest, ChangesHoldForTheImageOrItsSeries) {
    using TScope = TPrintScalingHelper::TScope;
    TPrintScalingHelper changes;
    const QRectF half(0, 0, 0.5, 0.5);
    // Until a scope is set, changes belong to the single image, so "b" of the same series sees
    // none of them.
    changes.StoreZoomProperties("a", "series", half);
    changes.SetWindow("a", "series", {100, 40});
    EXPECT_EQ(changes.GetZoomProperties("a", "series"), half);
    EXPECT_FALSE(changes.GetZoomProperties("b", "series"));
    EXPECT_FALSE(changes.WindowOf("b", "series"));

    changes.SetScope(TScope::Image);
    EXPECT_TRUE(changes.GetZoomProperties("a", "series")) << "nothing has changed";
    // Another scope drops the stored zoom, while the window of "a" is still found. A window set
    // later for the series through "b" then takes its place.
    changes.SetScope(TScope::Series);
    EXPECT_FALSE(changes.GetZoomProperties("a", "series"));
    changes.StoreZoomProperties("a", "series", half);
    EXPECT_EQ(changes.GetZoomProperties("b", "series"), half);
    EXPECT_EQ(changes.WindowOf("a", "series"), (GreyWindow{100, 40}));
    changes.SetWindow("b", "series", {200, 50});
    EXPECT_EQ(changes.WindowOf("a", "series"), (GreyWindow{200, 50}));
    EXPECT_FALSE(changes.WindowOf("a", "other"));
}
