/*
 * Sends mouse events to a TdView that shows generated pictures and checks the measurements,
 * display settings and signals that follow. Points are given in image pixels and turned into
 * screen positions by the view's present geometry, so one drag means the same place at another
 * zoom, flip or angle. The view writes its measurements into the store and its display changes
 * into the states, both owned by the fixture. A picture has to be shown before a tool is used on
 * it. Dialogs that a drag opens are answered by a PreparedAnswers object set up beforehand.
 */
#include <gtest/gtest.h>

#include <QLineEdit>
#include <QRegularExpression>
#include <QSignalSpy>
#include <QTest>
#include <cmath>

#include "imageview/Cursors.h"
#include "imageview/ROIData.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "imageview/tools/AnnotationQuery.h"
#include "imageview/tools/CalibrationQuery.h"
#include "picture/RenderView.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/states/PrivatePRContainer.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"

namespace {

// Draws on a view as a person does, in pixels of the image.
class Tools : public testing::Test {
protected:
    // The view gets pointers to the store and the states. Both are declared before it, so they are
    // destroyed after it.
    Tools() {
        view.FMeasureList = &store;
        view.PresState = &states;
        view.resize(660, 500);
        view.show();
    }

    void Open(const Phantom& phantom) {
        files = phantom.write(installation.path(phantom.seriesUid));
        Show(0);
    }
    // The spy is set up before SetFilename, or a paint that comes at once would be missed. Waiting
    // for the end of loading as well makes sure the geometry belongs to the new picture. A failed
    // ASSERT leaves this function and not the test that called it.
    void Show(int slice) {
        QSignalSpy painted(&view, &TdView::Painted);
        view.SetFilename(files[slice]);
        ASSERT_TRUE(QTest::qWaitFor([&] { return !painted.isEmpty() && !view.IsLoading(); }, 60000));
    }

    // Rounds to a whole screen pixel, which is why many tests compare with a tolerance or through
    // LastPixels.
    QPoint Screen(QPointF image) const { return view.Geometry().screenFromImage(image).toPoint(); }
    void Press(QPointF at, Qt::KeyboardModifiers keys = {}) {
        QTest::mousePress(&view, Qt::LeftButton, keys, Screen(at));
    }
    void MoveTo(QPointF at) { MoveToScreen(Screen(at)); }
    // Builds the event itself so that it names the left button as held, which makes it part of a
    // drag. sendEvent returns after the view has handled it, so results can be checked on the next
    // line.
    void MoveToScreen(QPoint at) {
        QMouseEvent move(QEvent::MouseMove, at, view.mapToGlobal(at), Qt::NoButton, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&view, &move);
    }
    void Release(QPointF at) { QTest::mouseRelease(&view, Qt::LeftButton, {}, Screen(at)); }
    // With equal points this is a click that does not move. The stop halfway gives the tool a move
    // before the final one.
    void Drag(QPointF from, QPointF to) {
        Press(from);
        MoveTo((from + to) / 2);
        MoveTo(to);
        Release(to);
    }
    // An empty store gives a default entry, so a missing measurement shows as a failed comparison
    // and not as a null pointer.
    MeasurementEntry Last() const {
        const auto ids = store.All();
        return ids.isEmpty() ? MeasurementEntry() : *store.At(ids.last());
    }
    /// The last measurement's points in whole pixels. The mouse hits a point only to a pixel of the screen, a
    /// tenth of an image pixel here.
    QList<QPoint> LastPixels() const {
        QList<QPoint> pixels;
        for (const QPointF& point : Last().points) pixels += point.toPoint();
        return pixels;
    }

    TestInstallation installation;
    MeasurementStore store;
    TprivatePRContainer states;
    QStringList files;
    TdView view;
};

// Whether a text has the expected words and numbers. The numbers may differ as much as one pixel of the
// screen makes.
testing::AssertionResult reads(const QString& text, const QString& expected) {
    // A dot belongs to the number, a sign does not. "50.0%16.0/8.0" gives the values 50, 16 and 8
    // and leaves "%/", which has to match exactly.
    static const QRegularExpression number("[0-9.]+");
    const auto valuesOf = [](const QString& from) {
        QList<double> values;
        for (auto found = number.globalMatch(from); found.hasNext();)
            values += found.next().captured().toDouble();
        return values;
    };
    // The counts are compared first, so the loop below never reads past the shorter list.
    const QList<double> found = valuesOf(text), wanted = valuesOf(expected);
    bool same =
        found.size() == wanted.size() && QString(text).remove(number) == QString(expected).remove(number);
    // Allows one percent and 0.1 more: 38.4 may be off by 0.484, 8.0 by 0.18.
    for (int i = 0; same && i < wanted.size(); ++i)
        same = std::abs(found[i] - wanted[i]) < 0.01 * wanted[i] + 0.1;
    return same ? testing::AssertionSuccess()
                : testing::AssertionFailure()
                      << text.toStdString() << " in place of " << expected.toStdString();
}

struct Position {
    bool flipRight, flipDown;
    double angle;
};
// Four turns and four mirrored positions are all the ways a rectangle can lie at right angles.
// Both flips together equal a turn by 180 degrees, so that pair needs no entry.
constexpr Position positions[] = {{false, false, 0},   {false, false, 90}, {false, false, 180},
                                  {false, false, 270}, {true, false, 0},   {true, false, 90},
                                  {false, true, 0},    {false, true, 90}};

TEST_F(Tools, LengthsAndRegionsReadTheSameInEveryPosition) {
    Phantom ct(Phantom::CT);  // pixels of 0.8 x 1.25 mm, signed values
    ct.slope = 2;
    ct.intercept = -10;
    Open(ct);
    int count = 0, lowest = 1 << 20, highest = -(1 << 20);
    double sum = 0;
    // Corners lie on the edges between pixels: a region from (10, 12) to (30, 20) holds columns 10
    // to 29 and rows 12 to 19, 160 pixels. The inner loop counts them for the mean.
    for (int y = 12; y < 20; ++y)
        for (int x = 10; x < 30; ++x, ++count) {
            const int value = ct.value(x, y, 0) * 2 - 10;
            sum += value;
            lowest = std::min(lowest, value);
            highest = std::max(highest, value);
        }
    for (const Position& p : positions) {
        view.Display().ResetFlipAndAngle();
        view.Display().SetImageFlipRight(p.flipRight);
        view.Display().SetImageFlipDown(p.flipDown);
        view.Display().SetImageRotationAngle(p.angle);
        view.Set_DCMtool(5);
        Drag({10, 10}, {40, 34});
        // 30 columns of 0.8 mm are 24 mm and 24 rows of 1.25 mm are 30 mm; the root of 576 + 900
        // is 38.4.
        EXPECT_TRUE(reads(Last().text, "38.4mm")) << p.flipRight << p.flipDown << p.angle;
        view.Set_DCMtool(9);
        Drag({10, 12}, {30, 20});
        // nearbyint rounds a half to the even number by default, so a mean of 12.5 would read 12.
        // The expected mean has to be rounded the same way as the one shown.
        EXPECT_EQ(Last().text.toInt(), int(std::nearbyint(sum / count)));
        EXPECT_EQ(Last().minimum, lowest);
        EXPECT_EQ(Last().maximum, highest);
        EXPECT_EQ(Last().points, (QList<QPointF>{{10, 12}, {30, 20}}));
        // Comes after the checks and so acts on the next position, which is measured at another
        // zoom.
        view.Display().AdjustImageToZoomPct(view.Display().ImageZoomPct() == 900 ? 600 : 900);
        view.Display().SetFitInZoom(p.angle != 90);
    }
}

TEST_F(Tools, EachToolLeavesItsEntryOnce) {
    Open(Phantom(Phantom::CT));
    // Worked out with pixels of 0.8 x 1.25 mm. Tool 8 adds the point where the two lines would
    // cross, here (40, 10). Tool 24 ignores where its second drag began and starts that arm at the
    // end of the first line. Tool 21 divides the second length by the first, 8 / 16. Tool 23 keeps
    // its second line at right angles to the first: the drag to (25, 20) stays in column 20, 10
    // rows or 12.5 mm long, and 12.5 / 32 is 39.1%. With pointToLine it gives the distance, 20
    // rows or 25 mm.
    const struct {
        int tool;
        bool pointToLine;
        QList<std::pair<QPointF, QPointF>> drags;
        QList<QPoint> points;
        const char* text;
    } cases[] = {
        {5, false, {{{10, 10}, {20, 10}}}, {{10, 10}, {20, 10}}, "8.0mm"},
        {8,
         false,
         {{{10, 10}, {30, 10}}, {{40, 20}, {40, 40}}},
         {{10, 10}, {30, 10}, {40, 40}, {40, 20}, {40, 10}},
         "90.0°/90.0°"},
        {24,
         false,
         {{{10, 10}, {30, 10}}, {{50, 5}, {30, 30}}},
         {{10, 10}, {30, 10}, {30, 30}, {30, 10}, {30, 10}},
         "90.0°"},
        {21,
         false,
         {{{10, 10}, {30, 10}}, {{10, 20}, {20, 20}}},
         {{10, 10}, {30, 10}, {20, 20}, {10, 20}},
         "50.0%16.0/8.0"},
        {23,
         true,
         {{{10, 30}, {50, 30}}, {{20, 10}, {20, 10}}},
         {{10, 30}, {50, 30}, {20, 30}, {20, 10}, {20, 40}},
         "25.0mm"},
        {23,
         false,
         {{{10, 30}, {50, 30}}, {{20, 10}, {25, 20}}},
         {{10, 30}, {50, 30}, {20, 20}, {20, 10}, {20, 30}},
         "39.1%32.0/12.5"},
    };
    QSignalSpy finished(&view, &TdView::OndViewMouseUp);
    for (const auto& c : cases) {
        store.Clear();
        finished.clear();
        view.FPointToLineMode = c.pointToLine;
        view.Set_DCMtool(c.tool);
        for (const auto& [from, to] : c.drags) {
            // Checked before each drag: the signal may not come after the first of two lines, only
            // once the measurement is whole.
            EXPECT_TRUE(finished.isEmpty()) << "not while more is awaited: " << c.tool;
            Drag(from, to);
        }
        EXPECT_EQ(finished.size(), 1) << c.tool;
        EXPECT_EQ(store.All().size(), 1) << c.tool;
        EXPECT_EQ(LastPixels(), c.points) << c.tool;
        EXPECT_TRUE(reads(Last().text, c.text)) << c.tool;
        EXPECT_EQ(view.Tool(), c.tool);
    }
}

TEST_F(Tools, LinesEndBetweenPixels) {
    // 66 x 50 pixels in a view of 660 x 500 leave room for ten screen pixels to an image pixel, so
    // half a pixel can be hit exactly.
    Phantom coarse(Phantom::CT);
    coarse.columns = 66;
    coarse.rows = 50;
    coarse.columnSpacing = coarse.rowSpacing = 4;
    Open(coarse);
    view.Set_DCMtool(5);
    Drag({10, 10}, {11.5, 10});
    // 1.5 pixels of 4 mm. An end rounded to column 12 would give 8.0mm.
    EXPECT_EQ(Last().text, "6.0mm") << "not 8.0mm";
    view.Set_DCMtool(16);
    Drag({11.5, 10}, {13.5, 10});
    // The moved end leaves 3.5 pixels between 10 and 13.5, again not a whole number.
    EXPECT_EQ(Last().text, "14.0mm");
    view.Marking().SetWidget(view.Marking().GetCurrentWidget().value());
    EXPECT_EQ(store.All().size(), 2);
    EXPECT_EQ(Last().text, "14.0mm") << "a copy is as long";
}

TEST_F(Tools, EveryKindHasAToolAndAPointer) {
    for (const MeasurementKind* kind : MeasurementKinds()) {
        // The number of a kind is also the number of its tool. Kinds without a gesture have no
        // tool and keep the arrow.
        const int tool = int(kind->facts.number);
        const bool isDrawn = kind->facts.gesture != Gesture::None;
        EXPECT_EQ(MakeTool(tool) != nullptr, isDrawn) << tool;
        EXPECT_EQ(Cursors::SlotOfTool(tool), isDrawn ? Cursors::Cross : Cursors::Arrow) << tool;
    }
}

TEST_F(Tools, HalfAMeasurementLeavesNoTrace) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(5);
    // A line without length is not kept.
    Drag({10, 10}, {10, 10});
    view.Set_DCMtool(8);
    Drag({10, 10}, {30, 10});
    // Choosing another tool drops the first line of the angle. The drag after it is a first line
    // again, so the store stays empty.
    view.Set_DCMtool(5);
    view.Set_DCMtool(8);
    Drag({10, 20}, {30, 30});
    EXPECT_TRUE(store.IsEmpty());
    // The line drawn last was the first half of an angle on the other image. The drag on this one
    // must begin a new angle and not complete that one.
    Show(1);
    Drag({10, 10}, {30, 10});
    EXPECT_TRUE(store.IsEmpty()) << "a line of another image does not count";
}

TEST_F(Tools, PolygonClosesAtItsFirstCornerOrByDoubleClick) {
    Phantom ct(Phantom::CT);
    Open(ct);
    view.Set_DCMtool(20);
    QSignalSpy created(&view, &TdView::OnROICreate);
    const auto click = [&](QPointF at) {
        Press(at);
        Release(at);
    };
    // The fourth click falls on the first corner and closes the region without becoming a corner
    // itself.
    for (QPointF corner : {QPointF(10, 10), QPointF(30, 10), QPointF(30, 30), QPointF(10, 10)}) click(corner);
    ASSERT_EQ(created.size(), 1);
    EXPECT_EQ(Last().points, (QList<QPointF>{{10, 10}, {30, 10}, {30, 30}}));

    click({10, 12});
    click({20, 12});
    click({20, 20});
    // The double click falls on the corner just set, which may not be counted twice.
    QTest::mouseDClick(&view, Qt::LeftButton, {}, Screen({20, 20}));
    ASSERT_EQ(created.size(), 2);
    EXPECT_EQ(Last().points.size(), 3);
    click({10, 12});
    click({20, 12});
    QTest::mouseDClick(&view, Qt::LeftButton, {}, Screen({20, 12}));
    EXPECT_EQ(store.All().size(), 2) << "two corners are no region";
}

TEST_F(Tools, ModifyMovesAPointAndUndoBringsItBack) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(5);
    Drag({10, 10}, {20, 10});
    const MeasurementEntry before = Last();
    view.Set_DCMtool(16);
    // The end moves from column 20 to 40, so the line is 30 columns of 0.8 mm long.
    Drag({20, 10}, {40, 10});
    EXPECT_TRUE(reads(Last().text, "24.0mm"));
    // One step back must restore the whole entry, its text as well as its points.
    store.Undo().undo();
    EXPECT_EQ(Last(), before);

    view.Set_DCMtool(9);
    Drag({10, 20}, {20, 30});
    const QString region = store.Texts().last();
    TROIData sample(1, 0, "1.2.3", region);
    // Has to be set before the drag, because the change is written into the sample while the
    // region is modified.
    view.Marking().FLastModifiedROIData = &sample;
    QSignalSpy modified(&view, &TdView::OnROIModify);
    view.Set_DCMtool(16);
    Drag({15, 25}, {25, 35});  // dragging the middle moves it
    EXPECT_EQ(Last().points, (QList<QPointF>{{20, 30}, {30, 40}}));
    // The signal carries the text from before the change, by which a receiver can find the entry
    // it knew. value() gives an empty default when no signal came, so the test fails without
    // reading past the end.
    EXPECT_EQ(modified.value(0).value(0).toString(), region);
    EXPECT_EQ(sample.MeasurementString(), store.Texts().last());
    EXPECT_EQ(sample.Value(), Last().text.toInt());
}

TEST_F(Tools, EraseNeedsTheSameHandleTwice) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(5);
    Drag({10, 10}, {20, 10});
    view.Set_DCMtool(15);
    // Pressed on the handle but released elsewhere, so nothing is erased. The next drag presses
    // and releases on the same handle.
    Drag({20, 10}, {40, 30});
    EXPECT_EQ(store.All().size(), 1);
    Drag({20, 10}, {20, 10});
    EXPECT_TRUE(store.IsEmpty());
}

TEST_F(Tools, ANorbergAngleGoesAsOne) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(22);
    Drag({10, 24}, {18, 24});
    Drag({40, 24}, {48, 24});
    // The two drags leave four entries that belong together; the third holds the angle, with the
    // end of its arm at index 3.
    ASSERT_EQ(store.All().size(), 4);
    view.Set_DCMtool(16);
    const QPointF arm = store.At(store.All()[2])->points[3];
    // The first drag has its middle at (14, 24) and the second at (44, 24). An arm that ends at
    // (14, 10) stands upright on the level line between them, hence 90 degrees.
    Drag(arm, {14, 10});
    EXPECT_TRUE(reads(store.At(store.All()[2])->text, QString::fromUtf8("90.0°")));
    // One call takes all four entries away.
    view.Marking().DeleteLastMeassurement();
    EXPECT_TRUE(store.IsEmpty());
}

TEST_F(Tools, ACalibrationBelongsToItsImage) {
    Open(Phantom(Phantom::CT));
    QSignalSpy ended(&view, &TdView::OnCalibEnd);
    // The value is captured by copy, since the inner function runs after answer has returned. The
    // cast to a reference throws if a different dialog asks.
    const auto answer = [](double value) {
        return [value](QDialog& dialog) {
            dynamic_cast<TCalibrationQueryForm&>(dialog).SetValue(value);
            return int(QDialog::Accepted);
        };
    };
    view.Marking().StartCalibration();
    {
        PreparedAnswers person;
        // Answers are used up in this order: 0 for the first drag, 80 for the second.
        person.Use(answer(0)).Use(answer(80));
        Drag({10, 10}, {20, 10});
        EXPECT_TRUE(store.IsEmpty()) << "0 mm is no length";
        Drag({10, 10}, {20, 10});
    }
    // The refused length ends its attempt as well, so the signal comes twice.
    EXPECT_EQ(ended.size(), 2);
    view.Marking().EndCalibration();
    ASSERT_EQ(store.All().size(), 2);
    Drag({10, 10}, {10, 20});
    // 80 mm over ten columns of 0.8 mm is a factor of ten. It applies to the rows too: ten rows of
    // 1.25 mm become 125 mm.
    EXPECT_TRUE(reads(Last().text, "125.0mm")) << "the pixels keep their proportion";

    Show(1);
    Drag({10, 10}, {20, 10});
    EXPECT_TRUE(reads(Last().text, "8.0mm"));
    Show(0);
    Drag({10, 10}, {30, 10});
    // The calibration is found again when its image returns: 20 columns of 8 mm.
    EXPECT_TRUE(reads(Last().text, "160.0mm"));
    view.Marking().DeleteCalibrationOfImage();
    Drag({10, 10}, {30, 10});
    EXPECT_TRUE(reads(Last().text, "16.0mm"));
    // Two entries came from the calibration and four from the lines drawn after it; deleting the
    // calibration took one away.
    EXPECT_EQ(store.All().size(), 4);
}

TEST_F(Tools, ACalibrationTakesALengthThatIsTypedWithItsUnit) {
    // Without a unit the number counts as millimetres. A comma works as the decimal point, and
    // "2,5 cm" is multiplied by ten.
    for (const char* typed : {"25 mm", "25,0mm", "25.0", "2,5 cm", "2.5CM"}) {
        TCalibrationQueryForm form;
        QTest::keyClicks(form.findChild<QLineEdit*>(), typed);
        EXPECT_EQ(form.Value(), 25) << typed;
    }
}

TEST_F(Tools, TheCalibratedLineStaysWhileItsLengthIsAsked) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(5);
    Drag({10, 30}, {20, 30});
    const QString before = Last().text;
    bool seen = false;
    // The answer runs while the dialog is open, so it can look at the view at that moment. The
    // picture is made black beforehand, so a bright pixel can only be the line. The middle is
    // copied because the parameter is gone by then, while seen is assigned anew each time.
    const auto lookFor = [&](QPointF middle) {
        return [&, middle](QDialog& dialog) {
            seen = view.grab().toImage().pixelColor(Screen(middle)).red() > 200;
            dynamic_cast<TCalibrationQueryForm&>(dialog).SetValue(100);
            return int(QDialog::Accepted);
        };
    };
    PreparedAnswers person;
    view.Display().SetWindow(1, 30000);  // black
    view.Marking().StartCalibration();
    person.Use(lookFor({20, 10}));
    Drag({10, 10}, {30, 10});
    EXPECT_TRUE(seen);
    view.Marking().EndCalibration();
    // 100 mm over 20 columns are 5 mm each, so the line of ten columns that was there before now
    // reads 50.
    EXPECT_TRUE(reads(store.At(store.All().first())->text, "50.0mm"))
        << "measured before, as " << before.toStdString();

    view.Set_DCMtool(16);
    person.Use(lookFor({30, 10}));
    Drag({30, 10}, {50, 10});
    EXPECT_TRUE(seen) << "where it was drawn to";
    EXPECT_TRUE(reads(store.At(store.All().first())->text, "25.0mm"));
    const QStringList all = store.Texts();
    person.Use([](QDialog& dialog) {
        dialog.reject();
        return dialog.result();
    });
    Drag({50, 10}, {20, 10});
    EXPECT_EQ(store.Texts(), all) << "cancelled";
    view.Marking().DeleteCalibrationOfImage();
    // Without the calibration the older line gets back its exact former text, and one undo
    // restores the calibrated length.
    EXPECT_EQ(Last().text, before);
    store.Undo().undo();
    EXPECT_TRUE(reads(store.At(store.All().first())->text, "25.0mm"));
}

TEST_F(Tools, ACalibrationThatIsUndoneLeavesNoLength) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(5);
    Drag({10, 30}, {20, 30});
    // Kept as an Id, so the same entry is looked up whatever the calibration adds to the store.
    const MeasurementStore::Id line = store.All().first();
    const QString before = store.At(line)->text;
    // 500 mm over ten columns, as long as the line already drawn, which therefore has to read 500
    // too.
    ASSERT_TRUE(view.Marking().CalibrateFromLength(500, {10, 10}, {20, 10}));
    view.Marking().Snapshot();
    ASSERT_TRUE(reads(store.At(line)->text, "500.0mm"));
    store.Undo().undo();
    EXPECT_EQ(store.At(line)->text, before) << "also when another image has come into the view";
}

TEST_F(Tools, AnnotationsAskForTheirText) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(13);
    PreparedAnswers person;
    person.Use([](QDialog& dialog) {
        dynamic_cast<TAnnotationQueryForm&>(dialog).SetText("  a \\ b ");
        return int(QDialog::Accepted);
    });
    Drag({10, 10}, {30, 20});
    // Spaces at the ends are dropped, those inside stay. The backslash must survive although DICOM
    // uses it to separate values.
    EXPECT_EQ(Last().text, "a \\ b");
    EXPECT_EQ(LastPixels(), (QList<QPoint>{{10, 10}, {30, 20}}));
    Drag({10, 10}, {30, 20});  // the dialog has no prepared answer, so it is cancelled
    EXPECT_EQ(store.All().size(), 1);

    view.Set_DCMtool(16);
    person.Use([](QDialog& dialog) {
        auto& form = dynamic_cast<TAnnotationQueryForm&>(dialog);
        form.SetText(form.Text() + " c");
        return int(QDialog::Accepted);
    });
    // A click on the handle without moving opens the dialog with the present text; dragging the
    // handle moves the point.
    Drag({30, 20}, {30, 20});
    EXPECT_EQ(Last().text, "a \\ b c");
    Drag({30, 20}, {40, 25});
    EXPECT_EQ(LastPixels(), (QList<QPoint>{{10, 10}, {40, 25}}));
}

TEST_F(Tools, OneShutterForAnImage) {
    Open(Phantom(Phantom::Ultrasound));
    view.Set_DCMtool(12);
    Drag({10, 10}, {30, 20});
    Drag({12, 12}, {40, 30});
    // The second shutter takes the place of the first.
    ASSERT_EQ(store.All().size(), 1);
    EXPECT_EQ(Last().points.first(), QPoint(12, 12));
    view.Set_DCMtool(9);
    Drag({10, 10}, {30, 20});
    EXPECT_EQ(store.All().size(), 1) << "colour has no density";
    QRect told;
    view.FShutterNotify = [&](const QRect& area) { told = area; };
    view.Set_DCMtool(12);
    Drag({10, 10}, {30, 20});
    // The corners (10, 10) and (30, 20) give a rectangle 20 wide and 10 high, in image pixels.
    EXPECT_EQ(told, QRect(10, 10, 20, 10));
    // The start outside the picture is moved to its corner (0, 0).
    Drag({-1, -1}, {30, 20});
    EXPECT_EQ(told, QRect(0, 0, 30, 20)) << "it may begin beside the picture";
    EXPECT_EQ(store.All().size(), 1);
}

TEST_F(Tools, WindowFollowsTheMouseAndIsRecordedAtTheEnd) {
    Phantom ct(Phantom::CT);
    ct.windowWidth = 512;
    Open(ct);
    view.Set_DCMtool(1);
    const QPoint start = Screen({30, 20});
    QTest::mousePress(&view, Qt::LeftButton, {}, start);
    MoveToScreen(start + QPoint(50, 10));
    // Fifty pixels to the right add 100 to the width of 512, two for each pixel. Moving down
    // lowers the centre, which brightens the picture.
    EXPECT_EQ(view.Display().WindowWidth(), 612);
    EXPECT_EQ(view.Display().WindowCenter(), 20) << "down is brighter";
    // The state is marked as changed when the button is released, not while the mouse moves.
    EXPECT_FALSE(view.PR()->Changed);
    QTest::mouseRelease(&view, Qt::LeftButton, {}, start + QPoint(50, 10));
    EXPECT_TRUE(view.PR()->Changed);
    Show(1);
    EXPECT_EQ(view.Display().WindowWidth(), 612);
}

TEST_F(Tools, MagnifierGivesThePictureBack) {
    Open(Phantom(Phantom::CT));
    view.Display().AdjustImageToZoomPct(300);
    // Cleared after the zoom is set up, so that a mark found at the end can only come from the
    // magnifier.
    view.PR()->Changed = {};
    const QPointF position = view.State().position;
    view.Set_DCMtool(3);
    const QPoint at = Screen({30, 20});
    QTest::mousePress(&view, Qt::LeftButton, {}, at);
    // The magnifier doubles the zoom of 300 while the button is held and keeps the pressed point
    // under the mouse.
    EXPECT_EQ(view.Display().ImageZoomPct(), 600);
    EXPECT_NEAR(view.Geometry().imageFromScreen(at).x(), 30, 0.2);
    QTest::mouseRelease(&view, Qt::LeftButton, {}, at);
    EXPECT_EQ(view.Display().ImageZoomPct(), 300);
    EXPECT_EQ(view.State().position, position);
    EXPECT_FALSE(view.PR()->Changed);
}

TEST_F(Tools, ZoomingKeepsThePressedPoint) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(7);
    const QPoint at = Screen({30, 20});
    const int before = view.Display().ImageZoomPct();
    QTest::mousePress(&view, Qt::LeftButton, Qt::ShiftModifier, at);
    // Moves up one pixel at a time, each step multiplying the zoom by 1.01; fifty steps make about
    // 1.64. The tolerance leaves room for the zoom being held as a whole percentage.
    for (int y = 1; y <= 50; ++y) {
        const QPoint next = at - QPoint(0, y);
        QMouseEvent move(QEvent::MouseMove, next, view.mapToGlobal(next), Qt::NoButton, Qt::LeftButton,
                         Qt::ShiftModifier);
        QCoreApplication::sendEvent(&view, &move);
    }
    EXPECT_NEAR(view.Display().ImageZoomPct(), before * std::pow(1.01, 50), before * 0.05);
    EXPECT_NEAR(view.Geometry().imageFromScreen(at).x(), 30, 0.2);
    QTest::mouseRelease(&view, Qt::LeftButton, {}, at);
    EXPECT_TRUE(view.PR()->Changed);
}

TEST_F(Tools, RotationSetsTheLineUpright) {
    Phantom square(Phantom::CT);
    // Square pixels keep angles on the screen equal to those in the image.
    square.rowSpacing = square.columnSpacing;
    Open(square);
    // The line is turned to the vertical by the shorter way, and the turn is added to the present
    // angle. Down to the right needs 45 degrees clockwise, 30 + 45 = 75; up to the right needs 45
    // back, which from 0 is 315. An upright line changes nothing.
    const struct {
        double angle;
        QPoint way;
        double result;
    } cases[] = {{30, {100, 100}, 75}, {0, {100, -100}, 315}, {0, {-100, -100}, 45}, {90, {0, 100}, 90}};
    for (const auto& c : cases) {
        view.Display().SetImageRotationAngle(c.angle);
        view.Set_DCMtool(19);
        const QPoint start(300, 250);
        QTest::mousePress(&view, Qt::LeftButton, {}, start);
        MoveToScreen(start + c.way);
        QTest::mouseRelease(&view, Qt::LeftButton, {}, start + c.way);
        EXPECT_NEAR(view.Display().ImageRotationAngle(), c.result, 1e-6) << c.angle;
    }
}

TEST_F(Tools, CopiesComeUnderTheShownImage) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(9);
    Drag({10, 10}, {20, 20});
    const MeasurementEntry copied = view.Marking().GetCurrentWidget().value();
    view.Marking().SetWidget(copied);
    // On the same image a copy is shifted by ten pixels each way, so that it does not cover its
    // original. On another image it keeps its place.
    EXPECT_EQ(Last().points.first(), QPoint(20, 20));
    Show(1);
    view.Marking().SetWidget(copied);
    EXPECT_EQ(Last().sopUid, view.DicomData().SopInstUID);
    EXPECT_EQ(Last().points.first(), QPoint(10, 10));
    // The values must be worked out again from the pixels of the image now shown, and not be
    // carried over with the copy.
    EXPECT_EQ(WriteEntry(Last()), view.Marking().RecalculateROI(WriteEntry(copied)))
        << "with the values of this image";
}

TEST_F(Tools, TheSamePictureComesBackFromAStoredState) {
    Open(Phantom(Phantom::CT));
    view.Display().SetImageFlipDown(true);
    view.Display().SetImageRotationAngle(90);
    view.Display().SetWindow(700, 100);
    view.Display().SetColorScheme(2);
    view.Set_DCMtool(5);
    Drag({20, 20}, {40, 30});
    view.Set_DCMtool(17);
    Drag({25, 10}, {35, 20});
    const QImage before = RenderView(StateOf(view), view.size());
    const QString file = installation.path("PS0.pre");
    // The measurements live in the store and have to be handed to the state before it is saved.
    view.PR()->SetMeasurements(store.Entries());
    ASSERT_TRUE(view.PR()->SaveToFile(file));

    // Image, states and store are emptied, so whatever appears afterwards must come from the file.
    // The state is loaded before the image is shown again, so the view can find it.
    view.SetFilename({});
    states.Clear();
    store.Clear();
    int scope = 0;
    ASSERT_TRUE(states.AddPSFromFile(file, scope));
    store.AddMissing(states.GetPRObj(0)->Measurements());
    Show(0);
    const QImage after = RenderView(StateOf(view), view.size());
    EXPECT_EQ(after, before);
    // Two null images compare as equal, so the comparison above proves nothing without this.
    EXPECT_FALSE(before.isNull());
}

TEST_F(Tools, InATiledViewTheActiveTileCounts) {
    Open(Phantom(Phantom::UltrasoundClip));
    ASSERT_TRUE(view.SetTiling(2, 1));
    TdView* second = view.Tiles()[1];
    ASSERT_TRUE(QTest::qWaitFor([&] { return second->HasImage(); }, 60000));
    view.Set_DCMtool(5);
    // Uses the geometry of the tile and sends the events to it directly; the press makes it the
    // active one.
    const QPoint from = second->Geometry().screenFromImage({10, 10}).toPoint();
    QTest::mousePress(second, Qt::LeftButton, {}, from);
    QTest::mouseRelease(second, Qt::LeftButton, {}, from + QPoint(50, 0));
    ASSERT_EQ(store.All().size(), 1);
    EXPECT_EQ(Last().frame, 2);
    // Called on the main view, yet the copy has to land on frame 2, that of the active tile.
    view.Marking().SetWidget(view.Marking().GetCurrentWidget().value());
    EXPECT_EQ(Last().frame, 2);
    view.Marking().DeleteLastMeassurement();
    EXPECT_EQ(store.All().size(), 1);
}

TEST_F(Tools, ALineNeverEndsOnAnotherImage) {
    TdcmCacheList cache;
    cache.SetMaxCacheInMB(50);
    view.CacheList = &cache;
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(5);
    QSignalSpy painted(&view, &TdView::Painted);
    view.SetFilename(files[1]);
    // Press, wait and release are separate here because the new image must arrive in the middle of
    // the drag.
    Press({10, 10});  // the first image is still shown
    MoveTo({30, 10});
    ASSERT_TRUE(QTest::qWaitFor([&] { return !painted.isEmpty() && !view.IsLoading(); }, 60000));
    ASSERT_EQ(view.Filename(), files[1]);
    Release({30, 10});
    EXPECT_TRUE(store.IsEmpty());
}

TEST_F(Tools, EscapeTakesBackWhatADragHasChanged) {
    Open(Phantom(Phantom::CT));
    const double width = view.Display().WindowWidth();
    const int zoom = view.Display().ImageZoomPct();
    const QPointF place = view.State().position;
    for (int tool : {1, 7}) {
        view.Set_DCMtool(tool);
        Press({10, 10});
        MoveTo({30, 25});
        // Comes while the button is still down. The move and release that follow belong to no drag
        // any more and may change nothing.
        view.CancelTool();
        MoveTo({40, 40});
        Release({40, 40});
        EXPECT_EQ(view.Display().WindowWidth(), width) << tool;
        EXPECT_EQ(view.Display().ImageZoomPct(), zoom) << tool;
        EXPECT_EQ(view.State().position, place) << tool;
    }
}

TEST_F(Tools, TheWindowIsDraggedOnWhileImagesChange) {
    Open(Phantom(Phantom::CT));
    view.Set_DCMtool(1);
    const QPoint begin(300, 200);
    QTest::mousePress(&view, Qt::LeftButton, {}, begin);
    MoveToScreen(begin + QPoint(40, 0));
    const double first = view.Display().WindowWidth();
    // The button stays down, so the drag carries over to the next image and goes on from the width
    // reached.
    Show(1);
    EXPECT_EQ(view.Display().WindowWidth(), first) << "the next image has the change at once";
    MoveToScreen(begin + QPoint(80, 0));
    EXPECT_GT(view.Display().WindowWidth(), first + 39);
    const double second = view.Display().WindowWidth();
    QTest::mouseRelease(&view, Qt::LeftButton, {}, begin + QPoint(80, 0));
    Show(2);
    EXPECT_EQ(view.Display().WindowWidth(), second);
}

// While the next image is read from a slow disc, the view has no picture.
TEST_F(Tools, ADragGoesOnWhileThereIsNoPicture) {
    Open(Phantom(Phantom::CT));
    const QPoint begin(300, 200), way(40, 0);
    for (int tool : {1, 3, 7, 19, 5}) {
        Show(0);
        view.Set_DCMtool(tool);
        QTest::mousePress(&view, Qt::LeftButton, {}, begin);
        MoveToScreen(begin + way);
        // Takes the picture away during the drag; the next move meets a view without pixels.
        view.UnloadPixelData();
        MoveToScreen(begin + 2 * way);
        Show(1);
        const double width = view.Display().WindowWidth(), angle = view.Display().ImageRotationAngle();
        MoveToScreen(begin + 3 * way);
        const double change = view.Display().WindowWidth() - width;
        EXPECT_EQ(change > 0, tool == 1);
        MoveToScreen(begin + 4 * way);
        // If one step adds s, moving from 3 to 4 times way adds s again and the total is 2s. Had
        // the step made without a picture been caught up, change would be 2s and the total 3s, not
        // the expected 4s.
        EXPECT_NEAR(view.Display().WindowWidth(), width + 2 * change, 1e-6) << "only what came since";
        QTest::mouseRelease(&view, Qt::LeftButton, {}, begin + 3 * way);
        // The rotation tool may not turn a picture on which its line was not begun.
        EXPECT_EQ(view.Display().ImageRotationAngle(), angle) << tool;
    }
}

TEST_F(Tools, SideBarsStayAwayUntilAMeasurementIsComplete) {
    Open(Phantom(Phantom::CT));
    QSignalSpy locks(&view, &TdView::OnLockSidebars);
    view.Set_DCMtool(8);
    Drag({10, 10}, {30, 10});
    ASSERT_EQ(locks.size(), 1) << "the second line is awaited";
    EXPECT_TRUE(locks[0][0].toBool());
    Drag({10, 30}, {30, 20});
    ASSERT_EQ(locks.size(), 2);
    EXPECT_FALSE(locks[1][0].toBool());
    Drag({10, 10}, {30, 10});
    view.SetFilename({});
    // The third drag locked the side bars again as the first line of a new angle. Taking the image
    // away has to release them, or they would stay locked.
    ASSERT_EQ(locks.size(), 4);
    EXPECT_FALSE(locks[3][0].toBool());
}

TEST_F(Tools, ReachTheUpperRightCornerToo) {
    Phantom ct(Phantom::CT);
    ct.columns = 66;
    ct.rows = 50;
    ct.columnSpacing = ct.rowSpacing = 1;
    Open(ct);
    view.Set_DCMtool(5);
    // In a view 660 wide, 66 columns can take ten screen pixels each, which puts column 65 close
    // to the right edge.
    Drag({65, 1}, {40, 20});
    EXPECT_EQ(store.All().size(), 1);
}

TEST_F(Tools, NewTilesTakeOverWhatTheViewIsDoing) {
    Open(Phantom(Phantom::UltrasoundClip));
    // Choosing tool 2 a second time may not make it its own predecessor: OldTool must remain 7.
    for (int tool : {7, 2, 2}) view.Set_DCMtool(tool);
    view.Marking().SetScoutPilotDicomData(view.DicomData());
    view.SetTiling(2, 1);
    EXPECT_EQ(view.Tiles()[1]->Tool(), 2);
    EXPECT_EQ(view.Tiles()[1]->OldTool(), 7) << "the one to go back to";
    view.Marking().StartCalibration();
    view.SetTiling(2, 1);
    // The tiles are asked for again after SetTiling, so the checks look at those that exist now.
    EXPECT_TRUE(view.Tiles()[1]->Marking().Snapshot()->pilot);
    EXPECT_TRUE(view.Tiles()[1]->Marking().IsCalibrating());
}

}  // namespace
