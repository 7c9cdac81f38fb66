// Compares pictures with those of DCMTK's own programs. The greys may differ by one level.

#include <gtest/gtest.h>

#include <QImage>
#include <QProcess>

#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// Runs a program of DCMTK that leaves a picture; null when it failed.
QImage pictureOf(const QString& program, const QStringList& arguments, const QString& output) {
    // A program that does not start also ends here, as waitForFinished then returns false. The
    // exit code matters because callers use one output path again and again: after a failure the
    // picture of the case before could still lie there.
    QProcess process;
    process.start(program, arguments);
    if (!process.waitForFinished(60000) || process.exitCode() != 0) return {};
    return QImage(output);
}

// Returns 256, more than two 8-bit values can differ, when the sizes differ or there is no
// picture. A program that failed therefore fails the comparison too.
int largestDifference(const QImage& a, const QImage& b) {
    if (a.size() != b.size() || a.isNull()) return 256;
    int largest = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x)
            for (int shift : {0, 8, 16}) {
                // The shifts pick blue, green and red and leave alpha out. Storing the values as
                // int keeps the difference signed, since QRgb is unsigned.
                const int ours = a.pixel(x, y) >> shift & 0xFF, theirs = b.pixel(x, y) >> shift & 0xFF;
                largest = std::max(largest, std::abs(ours - theirs));
            }
    return largest;
}

}  // namespace

TEST(Reference, PlainPicturesLookLikeThoseOfDcm2pnm) {
    // A width of one is the limit of DICOM's linear window, where the ramp becomes a step: with
    // centre 100, 99 is black and 100 is white.
    struct {
        const char* name;
        Phantom::Kind kind;
        double slope, intercept, center, width;
    } const cases[] = {{"signed CT", Phantom::CT, 1, 0, 40, 400},
                       {"narrow window", Phantom::CT, 1, 0, 40, 20},
                       {"window of one", Phantom::CT, 1, 0, 100, 1},
                       {"rescaled", Phantom::CT, 0.5, -1024, -700, 900.5},
                       {"negative slope", Phantom::CT, -2, 100, 0, 3000},
                       {"MR", Phantom::MR, 1, 0, 2000, 4000},
                       {"radiograph", Phantom::Radiograph, 1, 0, 8000, 16000},
                       {"ultrasound", Phantom::Ultrasound, 1, 0, 128, 256}};
    const TestInstallation installation;
    for (const auto& c : cases) {
        Phantom phantom(c.kind);
        phantom.slices = 1;
        phantom.slope = c.slope;
        phantom.intercept = c.intercept;
        phantom.windowCenter = c.center;
        phantom.windowWidth = c.width;
        const QString file = phantom.write(installation.path(c.name))[0],
                      out = installation.path("reference.bmp");
        // "+Wi 1" makes dcm2pnm use the first window stored in the file. Colour pictures have none
        // to apply.
        const QStringList window = phantom.isColour() ? QStringList() : QStringList{"+Wi", "1"};
        const QImage expected = pictureOf("dcm2pnm", window + QStringList{"+ob", file, out}, out);
        EXPECT_LE(largestDifference(RenderView(StateOfFile({file, 1}), {}, ViewLayer::Picture), expected), 1)
            << c.name;
    }
}

TEST(Reference, WithoutAWindowBothUseTheWholeRange) {
    const TestInstallation installation;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.windowWidth = 0;
    const QString file = phantom.write(installation.path("ct"))[0], out = installation.path("reference.bmp");
    // "+Wm" spreads the lowest to the highest pixel value over the greys. RenderView is told no
    // window and must arrive at the same range by itself.
    const QImage expected = pictureOf("dcm2pnm", {"+Wm", "+ob", file, out}, out);
    EXPECT_LE(largestDifference(RenderView(StateOfFile({file, 1}), {}, ViewLayer::Picture), expected), 1);
}

TEST(Reference, OtherProgramsShowAStoredStateAsTheViewDoes) {
    const TestInstallation installation;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.intercept = -24;
    const QString file = phantom.write(installation.path("ct"))[0], stored = installation.path("PS0.pre"),
                  out = installation.path("reference.pgm");
    const ViewState plain = StateOfFile({file, 1});
    const PRImage image = RecordedImage(*plain.image);
    // Two flips by two flips by four angles give 16 states, each written over the one before at
    // the same path.
    for (bool right : {false, true})
        for (bool down : {false, true})
            for (double angle : {0, 90, 180, 270}) {
                TdcmPRObj state;
                state.CreateNewPRObject();
                state.AssignStudyLevelTags(*plain.image->header);
                state.AddImageReference(image, phantom.seriesUid);
                state.SetWindow(image, {300, 1500});
                state.SetTurn(image, {right, down, angle});
                // Has to stop the test: otherwise both sides would go on with the state left by
                // the previous round and might agree on it.
                ASSERT_TRUE(state.SaveToFile(stored));
                const QImage expected = pictureOf("dcmp2pgm", {"-p", stored, file, out}, out);
                // The view's side reads the stored file as well, so both pictures come from what
                // was written and not from the object in memory.
                TdcmPRObj read;
                ASSERT_TRUE(read.LoadFromFile(stored));
                const QImage shown = RenderView(StateOfFile({file, 1}, &read), {}, ViewLayer::Picture);
                // A failure prints the three values without gaps: "1090" is flipped right, not
                // down, at 90 degrees.
                EXPECT_LE(largestDifference(shown, expected), 1) << right << down << angle;
            }
}
