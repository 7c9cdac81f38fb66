/*
 * Draws small pictures in memory and reads single pixels or sizes back, so what the pens, picture
 * helpers and painted widgets do is checked without stored reference pictures. The pen tests go
 * through canvas(), which lends a painter to a pen and hands back the result. The picture tests
 * change a QImage in place and look at its size, pixels and the returned bool. The widget tests
 * run on the UiInstallation fixture, whose Path and Write supply the files for the deletion test.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QLabel>
#include <QVBoxLayout>

#include "UiInstallation.h"
#include "ui/GraphicsApi.h"
#include "ui/ImageUtils.h"
#include "ui/controls/BitmapPanel.h"
#include "ui/controls/Label3D.h"
#include "ui/controls/TransparentForm.h"

namespace {

// Runs draw on a 60 x 60 picture that is already filled with ground. The painter starts with a
// black pen of width 1, so a pen that draw leaves behind can be noticed afterwards.
QImage canvas(const QColor& ground, const std::function<void(IAbstractPen&)>& draw) {
    QImage image(60, 60, QImage::Format_RGB32);
    image.fill(ground);
    QPainter painter(&image);
    painter.setPen(QPen(Qt::black, 1));
    TGDIPen pen;
    pen.SetCanvas(&painter);
    draw(pen);
    // Drawing must leave the painter's own pen as it was; since all callers pass here, each pen
    // test that uses canvas() checks this too.
    EXPECT_EQ(painter.pen().widthF(), 1);
    return image;
}

// Walks the picture with one running index: in a picture 60 wide, index 61 is column 61 % 60 = 1
// of row 61 / 60 = 1. The colour must match exactly, so blended edge pixels are not counted.
int countOf(const QImage& image, const QColor& color) {
    int count = 0;
    for (int i = 0; i < image.width() * image.height(); ++i)
        count += image.pixelColor(i % image.width(), i / image.width()) == color;
    return count;
}

}  // namespace

TEST(Pens, ABorderedLineShowsOnAnyGround) {
    // Red is the hard case: there the red line itself cannot be told from the ground, and the blue
    // rows above and below it make it visible.
    for (const QColor& ground : {QColor(Qt::black), QColor(Qt::white), QColor(Qt::red)}) {
        const QImage image = canvas(ground, [](IAbstractPen& pen) {
            pen.DrawLineBordered(10, 30, 50, 30, Qt::red, dsSolid, Qt::blue);
        });
        EXPECT_EQ(image.pixelColor(30, 30), QColor(Qt::red));
        EXPECT_EQ(image.pixelColor(30, 29), QColor(Qt::blue));
        EXPECT_EQ(image.pixelColor(30, 31), QColor(Qt::blue));
        EXPECT_EQ(image.pixelColor(30, 33), ground);
    }
}

TEST(Pens, DashesOfLineAndBorderRunTogether) {
    const QImage image = canvas(
        Qt::black, [](IAbstractPen& pen) { pen.DrawLineBordered(0, 30, 59, 30, Qt::red, dsDash, Qt::blue); });
    int dashes = 0;
    // Columns 1 to 57 without the 19 multiples of 3 leave 38 columns to look at. With dashes and
    // gaps of equal length about half of them, 19, belong to a dash.
    for (int x = 1; x < 58; ++x) {
        if (x % 3 == 0) continue;  // at the ends of the dashes a pixel is only half covered
        // On the black ground, red in row 30 can come from the line alone and blue in row 29 from
        // the border alone. A gap in one but not in the other makes the two values differ.
        const bool line = image.pixelColor(x, 30).red() > 100, border = image.pixelColor(x, 29).blue() > 100;
        EXPECT_EQ(line, border) << x;
        dashes += line;
    }
    EXPECT_NEAR(dashes, 19, 2);
}

TEST(Pens, ShapesAreFilledWhereTheySaySo) {
    const auto ellipse = [](double x1, double y1, double x2, double y2) {
        return canvas(Qt::black, [=](IAbstractPen& pen) {
            pen.DrawEllipseBordered(x1, y1, x2, y2, Qt::red, dsCustom, Qt::blue);
        });
    };
    EXPECT_EQ(ellipse(10, 10, 50, 40), ellipse(50, 40, 10, 10)) << "corners in any order";
    // (30, 25) is the centre of the box from (10, 10) to (50, 40); without a fill the ground shows
    // there.
    EXPECT_EQ(ellipse(10, 10, 50, 40).pixelColor(30, 25), QColor(Qt::black));
    const QImage filled = canvas(Qt::black, [](IAbstractPen& pen) {
        pen.DrawEllipseFilledBordered(10, 10, 50, 40, Qt::red, dsSolid, Qt::green, Qt::blue);
    });
    EXPECT_EQ(filled.pixelColor(30, 25), QColor(Qt::green));
    const QImage nothing =
        canvas(Qt::black, [](IAbstractPen& pen) { pen.DrawPolygonFilled({}, Qt::red, dsSolid, Qt::green); });
    // A polygon without points must leave all 60 * 60 = 3600 pixels untouched.
    EXPECT_EQ(countOf(nothing, Qt::black), 3600);
    // This pen never got a canvas. The call has no expectation: it passes when it returns without
    // crashing.
    TGDIPen().DrawLine(0, 0, 5, 5, Qt::red, dsSolid);
}

TEST(Pictures, AreFittedIntoTheMiddle) {
    QImage picture(300, 100, QImage::Format_RGB32);
    picture.fill(Qt::white);
    // 300 x 100 shrinks by 3 to 100 x 33. The 67 rows left over are split into 33 above and 34
    // below, so the picture fills rows 33 to 65.
    FitBitmapToSize(picture, 100, 100, Qt::blue, false);
    EXPECT_EQ(picture.size(), QSize(100, 100));
    EXPECT_EQ(picture.pixelColor(50, 32), QColor(Qt::blue));
    EXPECT_EQ(picture.pixelColor(50, 33), QColor(Qt::white));
    EXPECT_EQ(picture.pixelColor(50, 65), QColor(Qt::white));
    EXPECT_EQ(picture.pixelColor(50, 66), QColor(Qt::blue));

    QImage empty;
    EXPECT_FALSE(ResampleBitmap(empty, 10, 10, 1));
    FitBitmapToSize(empty, 100, 100);
    // An empty picture does not get the size asked for, 100 x 100, but 200 x 200.
    EXPECT_EQ(empty.size(), QSize(200, 200));
    QImage none;
    DrawNoImagePlaceholder(none, 120, 80);
    EXPECT_EQ(none.size(), QSize(120, 80));
    EXPECT_LT(countOf(none, Qt::black), 120 * 80);
}

TEST(Pictures, NearestTakesEveryThirdColumn) {
    QImage picture(10, 1, QImage::Format_RGB32);
    for (int x = 0; x < 10; ++x) picture.setPixelColor(x, 0, QColor(x * 10, 0, 0));
    // 10 columns for 3 give a step of 3, so columns 0, 3 and 6 are taken, with red values 0, 30
    // and 60. Rounding 6.67 up would take column 7 and give 70.
    ASSERT_TRUE(ResampleBitmap(picture, 3, 1, 0));
    EXPECT_EQ(picture.pixelColor(0, 0).red(), 0);
    EXPECT_EQ(picture.pixelColor(1, 0).red(), 30);
    EXPECT_EQ(picture.pixelColor(2, 0).red(), 60);
}

TEST(Pictures, GreyWeighsTheColours) {
    QImage picture(3, 1, QImage::Format_RGB32);
    picture.setPixelColor(0, 0, Qt::white);
    picture.setPixelColor(1, 0, Qt::red);
    picture.setPixelColor(2, 0, Qt::green);
    ASSERT_TRUE(ConvertTo8BitGray(picture));
    EXPECT_EQ(qGray(picture.pixel(0, 0)), 255);
    // The results fit the usual weights: 0.299 * 255 is about 76 for red and 0.587 * 255 about 150
    // for green. An even average would give 85 for both.
    EXPECT_EQ(picture.pixelIndex(1, 0), 76);
    EXPECT_EQ(picture.pixelIndex(2, 0), 150);
    // The picture is grey already, and a second conversion reports false.
    EXPECT_FALSE(ConvertTo8BitGray(picture));
}

struct Surfaces : UiInstallation {};

TEST_F(Surfaces, OldFilesGoAndFoldersStay) {
    qputenv("HOME", Path("").toUtf8());  // on the disc of the files, since each disc has its own trash
    qputenv("XDG_DATA_HOME", Path("trash").toUtf8());
    const QString old = Write("old.log", "x"), fresh = Write("new.log", "x"), other = Write("old.txt", "x");
    for (const QString& name : {old, other}) {
        QFile file(name);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        // Nine days is past the limit of seven used below. The time can be set only while the file
        // is open.
        file.setFileTime(QDateTime::currentDateTime().addDays(-9), QFileDevice::FileModificationTime);
    }
    DeleteFilesOlderThan(Path(""), "*.log", 7);
    EXPECT_FALSE(QFile::exists(old));
    EXPECT_TRUE(QFile::exists(fresh));
    EXPECT_TRUE(QFile::exists(other));
    qunsetenv("XDG_DATA_HOME");
}

TEST_F(Surfaces, ACoverFollowsItsControl) {
    QWidget window;
    window.resize(400, 300);
    QWidget list(&window);
    list.setGeometry(20, 30, 200, 100);
    window.show();
    TTransparentForm cover(&list);
    EXPECT_FALSE(cover.isVisible());
    cover.show();
    // The cover leaves 9 pixels free at the left, right and bottom, and none at the top: 20 + 9 =
    // 29, 200 - 18 = 182, 100 - 9 = 91.
    EXPECT_EQ(cover.geometry(), QRect(29, 30, 182, 91));
    list.move(40, 30);
    EXPECT_EQ(cover.x(), 49);
    // A region given by hand is taken as it is, without the margins.
    cover.SetCoveredRegion({5, 6, 70, 80});
    EXPECT_EQ(cover.geometry(), QRect(5, 6, 70, 80));
}

TEST_F(Surfaces, PanelsShareAPictureUnlessTheyHaveTheirOwn) {
    QPixmap red(4, 4), blue(4, 4);
    red.fill(Qt::red);
    blue.fill(Qt::blue);
    TBitmapHolder holder;
    TPaneles shared, own;
    for (TPaneles* panel : {&shared, &own}) {
        panel->resize(20, 20);
        panel->SetBitmapHolder(&holder);
    }
    own.SetBitmap(blue);
    // The shared picture comes last on purpose: it must reach a panel that is already attached,
    // yet not replace the one that a panel was given itself.
    holder.SetBitmap(red);
    // The picture is 4 x 4 and the panel 20 x 20, so (18, 18) is red only if the picture covers
    // the whole panel and not just its corner.
    EXPECT_EQ(shared.grab().toImage().pixelColor(18, 18), QColor(Qt::red));
    EXPECT_EQ(own.grab().toImage().pixelColor(18, 18), QColor(Qt::blue));
}

TEST_F(Surfaces, ATurnedLabelKeepsItsAngleInOneTurn) {
    TLabel3D label("Left");
    // Whole turns are added or taken off until the angle lies in 0 to 360. Both ends are possible:
    // -720 comes up to 0, while 720 comes down to 360 and stays there.
    for (const auto& [given, kept] :
         {std::pair(-90, 270), std::pair(-720, 0), std::pair(450, 90), std::pair(720, 360)}) {
        label.SetEscapement(given);
        EXPECT_EQ(label.Escapement(), kept) << given;
    }
    label.SetEscapement(0);
    const QSize flat = label.sizeHint();
    label.SetEscapement(90);
    EXPECT_EQ(label.sizeHint(), flat.transposed());
}
