// Views with several images, each of which works like a view with one image.
#include <QApplication>
#include <QLineF>
#include <QMenu>
#include <QTest>

#include "ViewerInstallation.h"
#include "imageview/ReadingData.h"
#include "imageview/ViewMarking.h"
#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

namespace {

// Fixture that spreads one CT series over several tiles of the active view and works it through
// the command table, as menus and buttons would. Tiles are fetched anew on each call, so a test
// sees those the view has at that moment.
class Tiles : public ViewerInstallation {
protected:
    void OpenInTiles() {
        Import(ct);
        Settings().ShowRuler = false;
        Open({Row(ct.studyUid)});
        // This command leaves the active view with four tiles, the number the expected lists below
        // rely on.
        run("N2X21");
        ASSERT_TRUE(AllPainted());
    }
    // Demands an image in each tile, so it can't come true when a series has fewer images than the
    // view has tiles; such a test waits on the length of `widths()` instead.
    bool AllPainted() {
        return Until([this] {
            const QList<TdView*> all = tiles();
            return std::all_of(all.begin(), all.end(),
                               [](const TdView* tile) { return tile->HasImage() && !tile->IsLoading(); });
        });
    }
    QList<TdView*> tiles() { return form->GetActViewer()->Tiles(); }
    // Refreshes first so that the enabled state fits the present selection. Triggering a disabled
    // QAction does nothing, and without the assertion a test would carry on as if the command had
    // run. A failed ASSERT leaves only this helper, not the test that called it.
    void run(const char* command) {
        QAction* action = Parts().commands.Find(command);
        ASSERT_TRUE(action) << command;
        Parts().commands.Refresh();
        ASSERT_TRUE(action->isEnabled()) << command;
        action->trigger();
    }
    // If no preset's text starts with "Lung", nothing happens here; the callers notice it because
    // they expect a width of 1400 afterwards.
    void chooseLungWindow() {
        for (QAction* preset : Parts().commands.Menu("WindowLevelPopup")->actions())
            if (preset->text().startsWith("Lung")) preset->trigger();
    }
    // Empty tiles are left out, so the length is the number of images shown, and an index is that
    // of the tile only while no earlier tile is empty.
    QList<double> widths() {
        QList<double> widths;
        for (const TdView* tile : tiles())
            if (tile->HasImage()) widths << tile->Display().WindowWidth();
        return widths;
    }

    Phantom ct{Phantom::CT};
};

}  // namespace

TEST_F(Tiles, ShowWhichImagesAreMarkedAndTakeTheClicks) {
    OpenInTiles();
    // The box sits in the top right corner, so the place is counted from the right edge and holds
    // for any tile width.
    const auto clickBox = [&](int tile, Qt::KeyboardModifiers modifiers = {}) {
        QTest::mouseClick(tiles()[tile], Qt::LeftButton, modifiers, {tiles()[tile]->width() - 12, 12});
    };
    const auto marked = [&] {
        QList<bool> red;
        // `grab()` paints the tile anew, so no waiting is needed. The pixel lies 5 left of and 4
        // below the click point and must be exactly red.
        for (TdView* tile : tiles())
            red << (tile->grab().toImage().pixelColor(tile->width() - 17, 16) == QColor(Qt::red));
        return red;
    };
    EXPECT_EQ(marked(), QList({false, false, false, false}));
    clickBox(1);
    EXPECT_EQ(marked(), QList({false, true, false, false}));
    // Shift extends from the last click: tile 1, then tile 3, marks 1, 2 and 3, hence three keys
    // in the shared selection.
    clickBox(3, Qt::ShiftModifier);
    EXPECT_EQ(marked(), QList({false, true, true, true}));
    EXPECT_EQ(Parts().data.selected.Keys().size(), 3);
}

TEST_F(Tiles, FollowWhatIsChosenForTheView) {
    OpenInTiles();
    TdView* last = tiles().last();
    EXPECT_FALSE(last->State().showRuler);
    run("actMagnifierMenuMagn6x");
    const int before = last->Display().ImageZoomPct();
    QTest::mousePress(last, Qt::LeftButton, {}, {50, 50});
    // The magnifier works while the button is down and stops at 2000 percent: from 100 it goes to
    // 600, from 400 to 2000 instead of 2400.
    EXPECT_EQ(last->Display().ImageZoomPct(), std::min(6 * before, 2000));
    QTest::mouseRelease(last, Qt::LeftButton, {}, {50, 50});
    run("btnScrollZoom");
    const QPoint corner(30, 30);
    QTest::mouseMove(last, corner);
    // The move arrives through the event loop, so the wheel is turned only once Qt knows the
    // pointer is over this tile.
    ASSERT_TRUE(Until([&] { return last->underMouse(); }));
    // Taken before the zoom: the image point under the pointer must stay within one image pixel of
    // it.
    const QPointF pointed = last->Geometry().imageFromScreen(corner);
    // Angle deltas count eighths of a degree and a usual notch is 120, so this is ten notches at
    // once.
    QWheelEvent turn(corner, last->mapToGlobal(corner), {}, {0, 1200}, {}, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(last, &turn);
    EXPECT_GT(last->Display().ImageZoomPct(), before);
    EXPECT_LT(QLineF(last->Geometry().imageFromScreen(corner), pointed).length(), 1) << "it stays there";
    run("ModePlane2");
    run("LineThickness4");
    EXPECT_EQ(last->Marking().Snapshot()->scoutMode, slPlaneIntersection);
    EXPECT_EQ(last->Marking().Snapshot()->scoutThickness, 4);
}

TEST_F(Tiles, AWindowForOneImageLeavesTheOthersAlone) {
    OpenInTiles();
    const double own = ct.windowWidth;
    chooseLungWindow();
    EXPECT_EQ(widths(), QList<double>(4, 1400));
    // From here a window applies to the clicked tile alone: Item3 brings tile 1 back to the width
    // of the series while the others keep 1400.
    run("Image4");
    QTest::mouseClick(tiles()[1], Qt::LeftButton, {}, {50, 50});
    run("Item3");
    EXPECT_EQ(widths(), QList<double>({1400, own, 1400, 1400}));
    run("Item1");
    EXPECT_NE(widths()[1], own) << "auto contrast";
    EXPECT_EQ(widths().count(1400), 3);

    run("ClearPresentationState1");
    EXPECT_TRUE(Until([&] { return widths() == QList<double>(4, own); })) << "at once";
}

TEST_F(Tiles, TheFrameCanStandOnAnEmptyOne) {
    // Three images for four tiles leave the last one empty. The number has to be set before the
    // import writes the files.
    ct.slices = 3;
    Import(ct);
    Open({Row(ct.studyUid)});
    run("N2X21");
    ASSERT_TRUE(Until([this] { return widths().size() == 3; }));
    chooseLungWindow();
    EXPECT_EQ(widths(), QList<double>(3, 1400));
    // The frame now stands on the empty tile, yet clearing must still reach the three images of
    // the series.
    QTest::mouseClick(tiles().last(), Qt::LeftButton, {}, {50, 50});
    run("ClearPresentationState1");
    EXPECT_TRUE(Until([&] { return widths() == QList<double>(3, ct.windowWidth); }));
    EXPECT_FALSE(Parts().commands.Find("Selectactiveimage1")->isEnabled()) << "there is none";
}

TEST_F(Tiles, WhatIsClearedForASeriesIsClearedInAllViews) {
    OpenInTiles();
    Parts().views.SetGrid(1, {2, 1});
    TdView* other = Parts().views.View(2);
    // Both views now hold the same series, the active one in tiles.
    Parts().placement.LoadSeriesIntoView(other, Parts().placement.PlaceOf(form->GetActViewer()));
    ASSERT_TRUE(Painted());
    run("Vertikalspiegel1");
    EXPECT_TRUE(Until([&] { return other->Display().ImageFlipRight(); }));
    QTest::mouseClick(other, Qt::LeftButton, {}, {50, 50});
    chooseLungWindow();
    // Fatal, because the reset checked below would prove nothing if the width had never changed.
    ASSERT_EQ(other->Display().WindowWidth(), 1400);
    QTest::mouseClick(Parts().views.View(1), Qt::LeftButton, {}, {50, 50});
    run("ClearPresentationState1");
    EXPECT_TRUE(Until([&] { return !other->Display().ImageFlipRight(); }));
    EXPECT_EQ(other->Display().WindowWidth(), ct.windowWidth);
    EXPECT_EQ(widths(), QList<double>(widths().size(), ct.windowWidth));
}
