/*
 * Checks how display settings and measurements are recorded in a presentation state, saved as a
 * DICOM file and read back, and whether other software shows the same picture from that file. The
 * usual path is Open(), which writes an artificial series and references its images in `state`,
 * then setters, Save(), and a second object that reads the file. DCMTK's command line tools serve
 * as the independent judge: they check files, alter them, and render pictures to compare with
 * RenderView(). The later tests store several states one after another and examine which of them
 * wins, and how the reader's changes, stored files and a protocol's settings rank.
 */
#include <gtest/gtest.h>

#include <QImage>
#include <QThread>
#include <cmath>

#include "dicom/DcmHdrObj.h"
#include "picture/DisplayedArea.h"
#include "picture/RenderView.h"
#include "picture/ViewState.h"
#include "picture/measuring/ExactPoints.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/states/PresentationElements.h"
#include "picture/states/PrivatePRContainer.h"
#include "support/DcmtkTools.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// A series whose images are referenced by a new state.
struct PresentationState : testing::Test {
    TestInstallation installation;
    Phantom phantom{Phantom::CT};
    QStringList files;
    TdcmPRObj state;

    // Has to come before Image(), which looks up names in `files`. Each call starts with a new,
    // blank state, so a test can go through several series in a loop.
    void Open(const Phantom& series) {
        phantom = series;
        files = phantom.write(installation.path(phantom.seriesUid));
        state.CreateNewPRObject();
        Reference(state);
    }
    void Reference(TdcmPRObj& target) const {
        for (int slice = 0; slice < phantom.slices; ++slice)
            target.AddImageReference(Image(slice), phantom.seriesUid);
    }
    // A multi-frame series is a single file: slice 2 is frame 3 of files[0], and the slices share
    // one instance UID. Otherwise slice 2 is frame 1 of files[2] with a UID of its own.
    PRImage Image(int slice) const {
        const bool frames = phantom.isMultiFrame();
        const FrameKey key{files[frames ? 0 : slice], frames ? slice + 1 : 1};
        return TdcmPRObj::CreateRefImgSeqItem(phantom.sopClassUid(),
                                              phantom.sopInstanceUid(frames ? 0 : slice), key.frame,
                                              key.text(frames ? phantom.slices : 1));
    }
    // Saving again under the default name replaces the file, so a path returned earlier then leads
    // to the newer state. EXPECT is used because ASSERT cannot leave a function that returns a
    // value.
    QString Save(TdcmPRObj& saved, const QString& name = "PS0.pre") const {
        const QString file = installation.path(name);
        EXPECT_TRUE(saved.SaveToFile(file));
        return file;
    }
    // Text, points and length agree: from (5, 5) to (15, 5) is 10. The UID and frame tie the entry
    // to its image.
    MeasurementEntry Distance(int slice) const {
        MeasurementEntry entry;
        entry.sopUid = Image(slice).sopInstanceUid;
        entry.frame = Image(slice).frame;
        entry.kind = Measurement::Distance;
        entry.text = "10.0mm";
        entry.points = {{5, 5}, {15, 5}};
        entry.length = 10;
        return entry;
    }
};

TEST_F(PresentationState, ScopeDecidesForWhichImagesAValueIsRecorded) {
    Open(phantom);
    // With scope 0 a value given for one image holds for the whole series, which is why image 2
    // answers 400 below.
    state.SetWindow(Image(0), {40, 400});
    // From here on a value belongs to the named image alone.
    state.SetScope(1);
    state.SetWindow(Image(3), {500, 2000});
    EXPECT_EQ(state.GetWindow(Image(2))->width, 400);
    EXPECT_EQ(state.GetWindow(Image(3))->width, 2000);
    // Hides the series' window for image 2 only; image 1 keeps its 400.
    state.ResetWindow(Image(2));
    EXPECT_FALSE(state.GetWindow(Image(2)));
    EXPECT_EQ(state.GetWindow(Image(1))->width, 400);
    state.SetScope(0);
    EXPECT_EQ(state.GetWindow(Image(3))->width, 2000) << "the scope alone changes nothing";
    // Recording for the series also replaces what single images had: the 2000 of image 3 and the
    // removed window of image 2 both become 80.
    state.SetWindow(Image(0), {50, 80});
    for (int slice = 0; slice < phantom.slices; ++slice) EXPECT_EQ(state.GetWindow(Image(slice))->width, 80);
}

TEST_F(PresentationState, OnlyChangesAreMarkedForStoring) {
    Open(phantom);
    // Referencing the images in Open() must not count as a change, or an untouched state would ask
    // to be stored.
    EXPECT_FALSE(state.Changed);
    state.SetColorScheme(Image(0), 3);
    EXPECT_TRUE(state.Changed);
    state.Changed = {};
    state.SetColorScheme(Image(0), 3);
    // A filter that was not set reads as 0, so setting it to 0 changes nothing.
    state.SetFilter(Image(0), 2, 0);
    EXPECT_FALSE(state.Changed);
    state.SetFilter(Image(0), 2, 1);
    EXPECT_TRUE(state.Changed);
}

TEST_F(PresentationState, FiltersOfASeriesReachEveryImageOfIt) {
    Open(phantom);
    state.SetFilter(Image(0), 0, 2);
    state.SetScope(1);
    state.SetFilter(Image(1), 0, 3);
    EXPECT_EQ(state.GetFilterInt(Image(2), 0), 2);
    EXPECT_EQ(state.GetFilterInt(Image(1), 0), 3);
    // An image that joins after the filters were set, known by its new UID. It gets the series'
    // value 2, not the 3 that belongs to image 1 alone.
    PRImage late = Image(0);
    late.sopInstanceUid += ".9";
    state.AddImageReference(late, phantom.seriesUid);
    EXPECT_EQ(state.GetFilterInt(late, 0), 2);
}

TEST_F(PresentationState, ComesBackFromItsFile) {
    // Both ways of telling images apart are needed: by instance UID in the CT series, by frame
    // number within one file in the enhanced MR.
    for (Phantom::Kind kind : {Phantom::CT, Phantom::EnhancedMR}) {
        Open(Phantom(kind));
        state.SetWindow(Image(0), {40.5, 400});
        state.SetColorScheme(Image(0), -2);
        state.SetScope(1);
        state.SetFilter(Image(2), 0, 3);
        state.SetWindow(Image(3), {500, 2000});
        state.SetColorScheme(Image(3), 5);
        state.SetFieldOfView(Image(1), {{10, 10}, {50, 40}, PRArea::Magnify, 2.5});
        state.SetTurn(Image(4), {false, true, 90});
        MeasurementStore store;
        MeasurementEntry text = Distance(1);
        text.kind = Measurement::Annotation;
        // No single 8-bit character set holds both umlauts and Cyrillic, and the backslash is
        // DICOM's own separator between values, so a careless writer would lose letters or split
        // the text.
        text.text = QString::fromUtf8("Größe \\ Опухоль");
        store.Add(text);
        store.Add(Distance(2));
        // Its UID belongs to no referenced image, so it must be missing after reading: only the
        // first two texts are expected back.
        MeasurementEntry foreign = Distance(2);
        foreign.sopUid += "0";
        store.Add(foreign);
        state.SetMeasurements(store.Entries());

        TdcmPRObj read(Save(state));
        ASSERT_TRUE(read.FLoadedFromFile && read.IsOwn());
        EXPECT_EQ(read.Number, 0);
        EXPECT_EQ(read.Scope(), 1);
        EXPECT_EQ(read.GetWindow(Image(0)), (PRWindow{40.5, 400}));
        EXPECT_EQ(read.GetWindow(Image(3)), (PRWindow{500, 2000}));
        EXPECT_EQ(read.GetColorScheme(Image(0)), -2);
        EXPECT_EQ(read.GetColorScheme(Image(3)), 5);
        EXPECT_EQ(read.GetFilterInt(Image(2), 0), 3);
        EXPECT_EQ(read.GetFilterInt(Image(1), 0), 0);
        EXPECT_EQ(read.GetFieldOfView(Image(1)), (PRArea{{10, 10}, {50, 40}, PRArea::Magnify, 2.5}));
        EXPECT_FALSE(read.GetFieldOfView(Image(0)));
        // A vertical flip equals a horizontal one plus a half turn, so 90 comes back as 90 + 180 =
        // 270 with the other flip.
        EXPECT_EQ(read.GetTurn(Image(4)), (PRTurn{true, false, 270})) << "the same picture";
        EXPECT_FALSE(read.GetTurn(Image(0)));
        MeasurementStore again;
        again.AddMissing(read.Measurements());
        EXPECT_EQ(again.Texts(), store.Texts().mid(0, 2)) << "no other patient's findings";
    }
}

TEST_F(PresentationState, PointsBetweenPixelsStandBesideTheStoredText) {
    Open(phantom);
    MeasurementStore store;
    MeasurementEntry line = Distance(0), other = line, polygon = Distance(1);
    line.points = {{5.25, 5.5}, {15, 7}};
    other.points = {{4.75, 6.25}, {15.25, 7}};  // rounded, these are the points of `line`
    // Both lines are written as 5\6\15\7 with the same text, so the length is what still tells
    // their stored entries apart.
    other.length = 11;
    polygon.kind = Measurement::Polygon;
    polygon.points = {{2, 2}, {12, 4}, {8, 20}};
    for (const MeasurementEntry& entry : {line, other, polygon}) store.Add(entry);
    state.SetMeasurements(store.Entries());
    const QString file = Save(state);
    // Joined into one string, so that a failure prints the faults themselves and not just their
    // number.
    EXPECT_EQ(faultsOf(file).join('\n').toStdString(), "");

    const TdcmHdrObj written(file);
    // The stored text has whole pixels, 5.25 as 5 and 5.5 as 6, followed by the length. The exact
    // values travel separately and are expected back below.
    EXPECT_TRUE(written.ReadTagValue(PRTag::MeasurementData).contains("\\10.0mm\\5\\6\\15\\7\\10"));
    const TdcmHdrObj* last = written.GetSubSequenceItem(PRTag::GraphicAnnotationSequence, 3);
    ASSERT_TRUE(last) << "other programs see the polygon";
    // The first corner is repeated at the end, because a DICOM polyline is closed only if it
    // returns to its start.
    EXPECT_EQ(last->GetSubSequenceItem(PRTag::GraphicObjectSequence, 1)->ReadTagValue(PRTag::GraphicData),
              "2\\2\\12\\4\\8\\20\\2\\2");

    MeasurementStore again;
    again.AddMissing(TdcmPRObj(file).Measurements());
    ASSERT_EQ(again.All().size(), 3);
    EXPECT_EQ(again.At(again.All()[0])->points, line.points);
    EXPECT_EQ(again.At(again.All()[1])->points, other.points);

    QList<MeasurementEntry> moved{line};
    // Moved by an older program, which leaves our private element as it is.
    moved[0].points = {{6, 6}, {15, 7}};
    // The exact points kept for `line` round to (5, 6). The entry now says (6, 6), so they no
    // longer describe it and must not undo the move.
    ExactPoints::Restore(ExactPoints::Write({line, other}), moved);
    EXPECT_EQ(moved[0].points.first(), QPointF(6, 6));
}

// Other programs write numbers that are not finite. The study must open all the same.
TEST_F(PresentationState, WhatIsNoFiniteNumberIsLeftOut) {
    Open(phantom);
    state.SetWindow(Image(0), {40, 400});
    state.SetTurn(Image(0), {false, false, 30});
    state.SetFieldOfView(Image(0), {{10, 10}, {50, 40}, PRArea::Magnify, 2.5});
    MeasurementStore store;
    MeasurementEntry polygon = Distance(0);
    polygon.kind = Measurement::Polygon;  // with only two corners
    // A polygon needs three corners, so this one is dropped on the way and only the distance on
    // image 1 is expected back.
    store.Add({polygon, Distance(1)});
    state.SetMeasurements(store.Entries());
    TdcmHdrObj file(Save(state));
    // Number parsers such as strtod accept these words, so a successful conversion does not yet
    // prove a usable value. Each pass overwrites the same three elements.
    for (const char* value : {"nan", "inf", "-inf"}) {
        file.AddTag(PRTag::FreeRotation, value);
        file.GetSubSequenceItem(PRTag::DisplayedAreaSequence, 1)->AddTag(PRTag::Magnification, value);
        file.GetSubSequenceItem(PRTag::SoftcopyVoiLutSequence, 1)->AddTag(PRTag::WindowCenter, value);
        ASSERT_TRUE(file.SaveAsDicom(installation.path("bad.pre")));
        const TdcmPRObj read(installation.path("bad.pre"));
        ASSERT_TRUE(read.FLoadedFromFile);
        // A missing turn and one of angle 0 are both accepted here; what matters is that the bad
        // number does not get through.
        EXPECT_EQ(read.GetTurn(Image(0)).value_or(PRTurn()).angle, 0) << value;
        EXPECT_FALSE(read.GetFieldOfView(Image(0))) << value;
        EXPECT_FALSE(read.GetWindow(Image(0))) << value;
        MeasurementStore measured;
        measured.AddMissing(read.Measurements());
        EXPECT_EQ(measured.Texts(), QStringList(WriteEntry(Distance(1))));
    }
}

TEST_F(PresentationState, OlderProgramsWroteTheTurnsOfTheView) {
    Open(phantom);
    TdcmHdrObj file(Save(state));
    // Without this element flip and rotation are taken as the turn of the view itself, so Y and 90
    // are read as {true, false, 90}.
    file.DeleteTag(PRTag::Conventions);
    file.AddTag(PRTag::ImageHorizontalFlip, "Y");
    file.AddTag(PRTag::ImageRotation, "90");
    ASSERT_TRUE(file.SaveAsDicom(installation.path("old.pre")));
    EXPECT_EQ(TdcmPRObj(installation.path("old.pre")).GetTurn(Image(0)), (PRTurn{true, false, 90}));
}

TEST_F(PresentationState, AnImageCanStandUprightInATurnedSeries) {
    // With one slice the image and the series are the same set, so the upright turn must win there
    // too.
    for (int slices : {3, 1}) {
        Phantom series(Phantom::CT);
        series.slices = slices;
        Open(series);
        state.SetTurn(Image(0), {true, false, 90});
        state.SetScope(1);
        // An upright turn recorded for one image is a value, not the absence of one. If it were
        // left out of the file, image 0 would fall back to the series' 90 degrees.
        state.SetTurn(Image(0), {});
        const TdcmPRObj read(Save(state));
        // The file may either state the upright position or leave it out; both mean the same to
        // the viewer.
        EXPECT_EQ(read.GetTurn(Image(0)).value_or(PRTurn()), PRTurn()) << slices;
        if (slices > 1) {
            EXPECT_EQ(read.GetTurn(Image(1)), (PRTurn{true, false, 90}));
        }
    }
}

TEST_F(PresentationState, NamesCanChangeTheirCharacterSet) {
    Phantom ct(Phantom::CT);
    ct.patientName = QString::fromUtf8("Müller^Jörg");
    Open(ct);
    state.AssignStudyLevelTags(TdcmHdrObj(files[0]));
    // A set that cannot hold the name must be refused, since letters would be lost otherwise. The
    // next call shows that the refusal does no lasting harm.
    EXPECT_FALSE(state.SetCharacterSet("ISO_IR 144")) << "Cyrillic has no umlauts";
    ASSERT_TRUE(state.SetCharacterSet("ISO_IR 100"));
    const TdcmHdrObj stored(Save(state));
    // The bytes FC and F6 are the umlauts in Latin-1. The name has 11 bytes there and DICOM pads
    // values to an even length, hence trimmed().
    EXPECT_EQ(stored.ReadTagValueAsANSIString({0x0010, 0x0010}).trimmed(), QByteArray("M\xFCller^J\xF6rg"));
    EXPECT_EQ(stored.ReadTagValue(0x0010, 0x0010), ct.patientName);
}

TEST_F(PresentationState, OtherProgramsFindNoFault) {
    for (Phantom::Kind kind : {Phantom::CT, Phantom::MR, Phantom::EnhancedMR, Phantom::Radiograph}) {
        Open(Phantom(kind));
        state.SetScope(1);
        state.SetTurn(Image(0), {true, false, 90});
        MeasurementStore store;
        store.Add(Distance(0));
        state.SetMeasurements(store.Entries());
        const QString file = Save(state);
        EXPECT_EQ(faultsOf(file).join('\n').toStdString(), "") << kind;
    }
}

// The largest difference in grey between two pictures; 999 when their sizes differ.
int differenceOf(const QImage& a, const QImage& b) {
    // 999 is above the largest possible difference of 255. Two null images have equal sizes, so
    // they are tested for separately: a picture that was not produced must not pass as equal.
    if (a.size() != b.size() || a.isNull()) return 999;
    int largest = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x)
            largest = std::max(largest, std::abs(qGray(a.pixel(x, y)) - qGray(b.pixel(x, y))));
    return largest;
}

TEST_F(PresentationState, ShowsTheSamePictureInOtherPrograms) {
    Phantom ct(Phantom::CT), mr(Phantom::MR), radiograph(Phantom::Radiograph);
    // A slope other than 1 shows whether the window is applied to rescaled values or to the stored
    // ones.
    ct.slope = 2;
    ct.intercept = -1024;
    radiograph.columns = 90;
    radiograph.rows = 70;
    for (const Phantom& series : {ct, mr, radiograph}) {
        Open(series);
        // In MONOCHROME1 low values are bright, so the radiograph also tests the inversion. It is
        // set after Open(), which has just written the file.
        if (series.kind == Phantom::Radiograph)
            output("dcmodify", {"-nb", "-m", "(0028,0004)=MONOCHROME1", files[0]});
        for (int position = 0; position < 8; ++position) {
            // The eight combinations reach the eight ways an image can lie: two flips together
            // equal a half turn, so position 5 is a plain rotation by 90 + 180 = 270, while
            // position 6 is one flip with a half turn.
            const PRTurn turn{position >= 4, position % 2 == 1, 90.0 * (position % 4)};
            state.SetTurn(Image(0), turn);
            // Positions 0 to 4 use the image's own window. The state lives on through the loop, so
            // positions 5 to 7 use this one.
            if (position == 5) state.SetWindow(Image(0), {100, 300});
            const QString file = Save(state), picture = installation.path("out.pgm");
            // Renders the image through the state with DCMTK, independently of RenderView().
            output("dcmp2pgm", {"-p", file, files[0], picture});
            const TdcmPRObj stored(file);
            const QImage ours = RenderView(StateOfFile({files[0], 1}, &stored), {}, ViewLayer::Picture);
            // One grey level is allowed for different rounding.
            EXPECT_LE(differenceOf(ours, QImage(picture)), 1) << series.kind << " in position " << position;
        }
    }
}

// Each slice of a PET series has its own slope, and so its own window.
TEST_F(PresentationState, SlicesOfDifferentScaleLookAlikeInOtherPrograms) {
    Open(Phantom(Phantom::MR));
    for (int slice = 0; slice < phantom.slices; ++slice) {
        // The file's window grows with the slope, so the slices look alike on their own: slope
        // 0.35 gets centre 315 and width 525, slope 0.7 gets 630 and 1050.
        const double slope = 0.35 * (slice + 1);
        const auto put = [&](const char* tag, double value) { return tag + QString::number(value); };
        output("dcmodify",
               {"-nb", "-i", put("(0028,1053)=", slope), "-i", put("(0028,1052)=", 3 * slice), "-m",
                put("(0028,1050)=", 900 * slope), "-m", put("(0028,1051)=", 1500 * slope), files[slice]});
    }
    PRWindow changed{500, 800};
    changed.change = {-20, 150};
    // The empty case has to come first: it tests the slices' own windows, and the state keeps a
    // window once it is set.
    for (const auto& window : {std::optional<PRWindow>(), std::optional(PRWindow{300, 900}),
                               std::optional(PRWindow{300, 900, "SIGMOID"}), std::optional(changed)}) {
        if (window) state.SetWindow(Image(0), *window);
        const QString file = Save(state), picture = installation.path("out.pgm");
        EXPECT_EQ(faultsOf(file).join('\n').toStdString(), "");
        const TdcmPRObj stored(file);
        // Compares optionals, so in the first pass it also makes sure that no window was invented
        // for the file.
        EXPECT_EQ(stored.GetWindow(Image(3)), window);
        for (int slice = 0; slice < phantom.slices; ++slice) {
            output("dcmp2pgm", {"-p", file, files[slice], picture});
            const QImage ours = RenderView(StateOfFile({files[slice], 1}, &stored), {}, ViewLayer::Picture);
            if (window && !window->function.isEmpty()) continue;  // the view has the image's own function
            EXPECT_LE(differenceOf(ours, QImage(picture)), 1) << slice << ' ' << (window ? window->width : 0);
        }
    }
}

// Adds an S-shaped table over all values of the image, as mammograms have it.
void addVoiTable(const QString& file, int first, int count) {
    TdcmHdrObj image;
    // The file is written back in place below, so the pixel data must be read as well or the image
    // would be lost.
    image.SetReadPixelData(true);
    image.SetFileName(file);
    QByteArray entries;
    for (int i = 0; i < count; ++i) {
        // A curve with 12-bit output: entry 0 is 160, and 40 percent of the way along it reaches
        // half of 4095. The bytes follow with the low one first.
        const auto value = quint16(4095 / (1 + std::exp(-8.0 * (double(i) / count - 0.4))));
        entries.append(char(value & 0xFF)).append(char(value >> 8));
    }
    TdcmHdrObj* table = image.AddSequence(PRTag::VoiLutSequence)->AddItem();
    // Number of entries, first input value and bits per entry. The first value is negative for CT
    // (-1000), which an unsigned US element cannot hold, so the type becomes SS.
    table->AddTag(PRTag::LutDescriptor, QByteArray::number(count) + '\\' + QByteArray::number(first) + "\\12",
                  first < 0 ? "SS" : "US");
    table->AddTag(PRTag::LutData, entries, "OW");
    image.SetWriteWithPreamble(true);
    ASSERT_TRUE(image.WriteDCMHeader(file, true));
}

TEST_F(PresentationState, AWindowBehindTheImagesTableIsSeenElsewhereToo) {
    for (const auto& [kind, first, count] : {std::tuple(Phantom::MR, 0, 4096), {Phantom::CT, -1000, 3000}}) {
        Open(Phantom(kind));
        for (const QString& file : std::as_const(files)) addVoiTable(file, first, count);
        // Rendered without a state, with the table alone, as a reference for the last check of the
        // loop.
        const QImage plain = RenderView(StateOfFile({files[0], 1}), {}, ViewLayer::Picture);
        // The first window applies to what the table puts out and covers 500 to 2500 of its 0 to
        // 4095; the second leaves that choice at its default.
        for (const PRWindow& window : {PRWindow{1500, 2000, {}, PRWindow::TableOutput}, PRWindow{300, 900}}) {
            state.SetWindow(Image(0), window);
            const QString file = Save(state), picture = installation.path("out.pgm");
            EXPECT_EQ(faultsOf(file).join('\n').toStdString(), "");
            output("dcmp2pgm", {"-p", file, files[0], picture});
            const TdcmPRObj stored(file);
            EXPECT_EQ(stored.GetWindow(Image(0)), window);
            const QImage ours = RenderView(StateOfFile({files[0], 1}, &stored), {}, ViewLayer::Picture);
            EXPECT_LE(differenceOf(ours, QImage(picture)), 1) << kind << " " << window.of;
            // Without this the test would also pass if both programs ignored the window.
            EXPECT_GT(differenceOf(ours, plain), 1);
        }
    }
}

TEST_F(PresentationState, AFittedSeriesShowsAllOfEachImage) {
    Phantom wide = phantom, tall = phantom;
    wide.slices = tall.slices = 1;
    tall.rows = 2 * phantom.rows;
    // Both series have the same UID, so they go into separate folders. With one slice each,
    // files[0] is the wide image and files[1] the tall one.
    files = wide.write(installation.path("wide")) + tall.write(installation.path("tall"));
    state.CreateNewPRObject();
    const PRImage first = TdcmPRObj::CreateRefImgSeqItem(wide.sopClassUid(), "1.2.1", 1, files[0]),
                  second = TdcmPRObj::CreateRefImgSeqItem(tall.sopClassUid(), "1.2.2", 1, files[1]);
    for (const PRImage& image : {first, second}) state.AddImageReference(image, wide.seriesUid);
    ViewGeometry geometry;
    geometry.setImage({wide.columns, wide.rows}, {}, {});
    // Recorded with scope 0, so it reaches the second image too, although that is twice as high.
    state.SetFieldOfView(first, AreaOf(geometry, true));
    ASSERT_TRUE(state.GetFieldOfView(second)) << "somebody has chosen that";

    geometry.setImage({tall.columns, tall.rows}, {}, {});
    geometry.setClient({tall.columns, tall.rows});
    const Placement placed = PlaceArea(state.GetFieldOfView(second), {}, geometry, false);
    // The fit is what carries over, not the first image's corner at row 48, which would cut the
    // tall one in half.
    EXPECT_TRUE(placed.fit);
    const TdcmPRObj stored(Save(state));
    QStringList corners;
    // Each size needs an item of its own, ending at 64\48 and 64\96. A missing item shortens the
    // list, which then fails the comparison.
    for (int i : {1, 2})
        if (const auto* item = stored.Dataset->GetSubSequenceItem(PRTag::DisplayedAreaSequence, i))
            corners += item->ReadTagValue(PRTag::AreaBottomRight);
    EXPECT_EQ(corners, (QStringList{"64\\48", "64\\96"}));
}

TEST_F(PresentationState, AnEmptyAreaOfAnOlderProgramIsAllOfATurnedImage) {
    Open(phantom);
    state.SetTurn(Image(0), {false, false, 90});
    // Both corners are left at zero and the last flag is set. After reading, the area is given in
    // the image's own columns and rows, not swapped for the quarter turn.
    state.SetFieldOfView(Image(0), {{}, {}, PRArea::Magnify, 2, true});
    const TdcmPRObj stored(Save(state));
    EXPECT_EQ(stored.GetFieldOfView(Image(0)),
              (PRArea{{0, 0}, {phantom.columns, phantom.rows}, PRArea::Magnify, 2}));
}

// Other viewers find the displayed area by the pixels in two corners of the view.
TEST_F(PresentationState, TheDisplayedAreaIsThatOfTheImageInEveryPosition) {
    Open(phantom);
    // The view is smaller than the image and scrolled below, so the area is a part of it and
    // confused corners would show.
    const QSize size(phantom.columns, phantom.rows), view(40, 30);
    for (bool flip : {false, true})
        for (double degrees : {0, 90, 180, 270, 30}) {
            ViewGeometry geometry;
            geometry.setImage(size, {}, {});
            geometry.setTurn(flip, false, degrees);
            geometry.setClient(view);
            geometry.setZoom(200, {-30, -20});
            state.SetTurn(Image(0), {flip, false, degrees});
            state.SetFieldOfView(Image(0), AreaOf(geometry, false));
            const QString file = Save(state);
            EXPECT_EQ(faultsOf(file).join('\n').toStdString(), "") << flip << degrees;
            const TdcmPRObj stored(file);
            EXPECT_EQ(stored.GetTurn(Image(0)).value_or(PRTurn()), (PRTurn{flip, false, degrees}));
            EXPECT_EQ(stored.GetFieldOfView(Image(0)), state.GetFieldOfView(Image(0))) << flip << degrees;
            // At 30 degrees the corners of the view do not span an upright rectangle of pixels, so
            // there is no pair to compare with.
            if (degrees == 30) continue;
            const TdcmHdrObj& area = *stored.Dataset->GetSubSequenceItem(PRTag::DisplayedAreaSequence, 1);
            const auto text = [](QPoint pixel) {
                // DICOM counts pixels from 1 and pixelAt() from 0, so (15, 10) is written as
                // 16\11.
                return QString("%1\\%2").arg(pixel.x() + 1).arg(pixel.y() + 1);
            };
            // Top left as seen on the screen: in a flipped or turned view this pixel can have a
            // higher column or row than the bottom right one.
            EXPECT_EQ(area.ReadTagValue(PRTag::AreaTopLeft), text(*geometry.pixelAt({0, 0})));
            EXPECT_EQ(area.ReadTagValue(PRTag::AreaBottomRight),
                      text(*geometry.pixelAt({view.width() - 1, view.height() - 1})));
        }
}

TEST_F(PresentationState, OfOtherMakersShowsTheirTablesAndShutters) {
    Open(phantom);
    state.SetWindow(Image(0), {300, 1500});
    TdcmHdrObj other(Save(state));
    // Without its private creator the state no longer counts as our own, which IsOwn() confirms
    // below.
    other.DeleteTag(PRTag::PrivateCreator71);
    // A state has either a shape or a table for this last step, so the shape makes room for the
    // table.
    other.DeleteTag(PRTag::PresentationLutShape);
    QByteArray negative;
    // Entry i holds 1023 - i, which turns the picture into its negative. Entry 0 is 1023, written
    // as FF 03 with the low byte first.
    for (int i = 0; i < 1024; ++i) negative.append(char((1023 - i) & 0xFF)).append(char((1023 - i) >> 8));
    TdcmHdrObj* table = other.AddSequence(PRTag::PresentationLutSequence)->AddItem();
    table->AddTag(PRTag::LutDescriptor, "1024\\0\\10", "US");
    table->AddTag(PRTag::LutData, negative, "OW");
    // Saves `other` as it stands at the moment of the call, so edits between two calls give two
    // different files.
    const auto written = [&](const QString& name) {
        other.SetWriteWithPreamble(true);
        EXPECT_TRUE(other.SaveAsDicom(installation.path(name)));
        return installation.path(name);
    };
    other.AddTag(PRTag::ShutterShape, "RECTANGULAR");
    other.AddTag(PRTag::ShutterLeft, "11");
    other.AddTag(PRTag::ShutterRight, "20");
    other.AddTag(PRTag::ShutterUpper, "21");
    other.AddTag(PRTag::ShutterLower, "25");
    other.AddTag(PRTag::ShutterValue, "32768");
    const QString file = written("other.pre"), picture = installation.path("out.pgm");
    const TdcmPRObj stored(file);
    ASSERT_FALSE(stored.IsOwn());
    const ViewState shown = StateOfFile({files[0], 1}, &stored);
    output("dcmp2pgm", {"-p", file, files[0], picture});
    EXPECT_LE(differenceOf(RenderView(shown, {}, ViewLayer::Picture), QImage(picture)), 1);

    // The second number is the input value of the first entry. Starting at 700 instead of 0 must
    // not shift the picture, so a difference of exactly 0 is expected.
    table->AddTag(PRTag::LutDescriptor, "1024\\700\\10", "US");
    const TdcmPRObj countedFromElsewhere(written("from700.pre"));
    EXPECT_EQ(
        differenceOf(RenderView(StateOfFile({files[0], 1}, &countedFromElsewhere), {}, ViewLayer::Picture),
                     RenderView(shown, {}, ViewLayer::Picture)),
        0);

    const QImage covered = RenderView(shown, {}, ViewLayer::Picture | ViewLayer::Shutters);
    const QImage plain = RenderView(shown, {}, ViewLayer::Picture);
    for (int y = 0; y < covered.height(); ++y)
        for (int x = 0; x < covered.width(); ++x) {
            // The edges count from 1 and belong to the visible part: columns 11 to 20 are x = 10
            // to 19, rows 21 to 25 are y = 20 to 24. Outside, 32768 of 65535 is grey 128.
            const bool visible = x >= 10 && x < 20 && y >= 20 && y < 25;
            ASSERT_EQ(qGray(covered.pixel(x, y)), visible ? qGray(plain.pixel(x, y)) : 128) << x << " " << y;
        }
}

TEST_F(PresentationState, NamesACharacterSetOnlyWhenTheImageDoes) {
    for (const char* characterSet : {"", "ISO_IR 192"}) {
        Phantom series(Phantom::CT);
        series.characterSet = characterSet;
        Open(series);
        state.AssignStudyLevelTags(TdcmHdrObj(files[0]));
        const TdcmHdrObj stored(Save(state));
        // The element must be absent when the image names no set; an empty one would not do.
        EXPECT_EQ(stored.TagExists(PRTag::SpecificCharacterSet), *characterSet != 0);
        EXPECT_EQ(stored.ReadTagValue(PRTag::SpecificCharacterSet), characterSet);
    }
}

// Stores states of one series one after another, and loads them into one working state.
struct StoredStates : PresentationState {
    StoredStates() { Open(phantom); }

    // Stores only these groups of the state, with a later time at each call.
    void Store(PRGroups groups) {
        // The copy takes over only the chosen groups, while `state` keeps its values for the next
        // call.
        TdcmPRObj copy;
        copy.TakeFrom(state, groups);
        paths += Save(copy, QStringLiteral("PS%1.pre").arg(paths.size()));
        // Later states override earlier ones by their time, so two stored at the same instant
        // could not be put in order.
        QThread::msleep(2);
    }
    // Starts from the files alone, without what an earlier call had loaded. The order of `paths`
    // is reversed in place, so paths[0] need not be the first one stored afterwards.
    TdcmPRObj* Load() {
        container.Clear();
        int scope = 0;
        std::reverse(paths.begin(), paths.end());  // their order in the folder does not matter
        container.AddPSFromFiles(paths, scope);
        EXPECT_EQ(scope, 0);
        return container.GetPRObj(phantom.seriesUid);
    }
    QStringList paths;
    TprivatePRContainer container;
};

TEST_F(StoredStates, AReducedOneOverridesItsOwnGroupAndAFullOneAll) {
    MeasurementStore store;
    store.Add(Distance(0));
    state.SetMeasurements(store.Entries());
    state.SetWindow(Image(0), {40, 400});
    state.SetColorScheme(Image(0), 4);
    Store(PRGroup::All);
    state.SetWindow(Image(0), {50, 80});
    // Set in `state` but outside the group stored next, so it must not turn up after loading.
    state.SetFilter(Image(0), 1, 1);
    Store(PRGroup::Window);

    const TdcmPRObj* working = Load();
    ASSERT_TRUE(working);
    // Reading stored values is no change; otherwise opening a study would already ask for storing.
    EXPECT_FALSE(working->Changed);
    EXPECT_EQ(working->Number, 0) << "that of the full state";
    EXPECT_EQ(working->GetWindow(Image(1)), (PRWindow{50, 80}));
    EXPECT_EQ(working->GetFilterInt(Image(0), 1), 0) << "not in the group";
    MeasurementStore loaded;
    loaded.AddMissing(working->Measurements());
    EXPECT_EQ(loaded.Texts(), store.Texts());

    // A full state that holds nothing but a turn. It also stands for what is absent, so it must
    // remove the window, colours and measurements of both earlier files.
    state.Clear(PRGroup::All);
    state.SetTurn(Image(0), {true, false, 0});
    Store(PRGroup::All);
    // Load() has cleared the container, so the object is fetched anew.
    working = Load();
    MeasurementStore later;
    later.AddMissing(working->Measurements());
    EXPECT_TRUE(later.IsEmpty()) << "deleted before the last state was stored";
    EXPECT_FALSE(working->GetWindow(Image(1))) << "the file's own window is back";
    EXPECT_EQ(working->GetColorScheme(Image(1)), TdcmPRObj::NoColorScheme);
    EXPECT_TRUE(working->GetTurn(Image(1))->flipRight);
}

TEST_F(StoredStates, StatesOfOtherMakersAreLeftAlone) {
    Store(PRGroup::All);
    output("dcmodify", {"-nb", "-e", "(0071,0010)", paths[0]});
    int scope = 0;
    EXPECT_FALSE(container.AddPSFromFile(paths[0], scope));
    EXPECT_FALSE(container.AddPSFromFile(files[0], scope)) << "an image is no state";
    // Refused files must leave no empty entry behind.
    EXPECT_EQ(container.ItemCount(), 0);
}

TEST_F(StoredStates, WhatTheReaderHasChangedStaysOnTop) {
    state.SetWindow(Image(0), {40, 400});
    state.SetTurn(Image(0), {true, false, 0});
    state.SetFilter(Image(0), 0, 2);
    Store(PRGroup::All);
    const TdcmPRObj* stored = Load();

    // Begins blank, as when the reader acts before the stored state is known. Follow() then has to
    // merge three sources: the reader's change wins over the file, and the file over the protocol.
    TdcmPRObj working;
    working.SetWindow(Image(1), {50, 80});
    working.RecordForProtocol([&] {
        working.SetTurn(Image(0), {false, false, 90});
        working.SetFieldOfView(Image(0), {{10, 10}, {50, 40}, PRArea::Magnify, 2.5});
    });
    working.Follow(*stored);
    // Only the reader's window is marked; what was recorded for the protocol is not to be stored
    // as a change.
    EXPECT_EQ(working.Changed, PRGroup::Window);
    EXPECT_EQ(working.GetWindow(Image(0)), (PRWindow{50, 80}));
    EXPECT_EQ(working.GetTurn(Image(0)), (PRTurn{true, false, 0})) << "goes before a protocol's";
    EXPECT_EQ(working.GetFilterInt(Image(0), 0), 2);
    EXPECT_TRUE(working.GetFieldOfView(Image(0))) << "a protocol's, of which no file says anything";
    // Clearing counts as a change even though the turn came from the file. Unmarked, the turn
    // would return at the next loading.
    working.Clear(PRGroup::Turn);
    EXPECT_TRUE(working.Changed & PRGroup::Turn) << "it is to go from the file, too";
}

TEST_F(StoredStates, AProtocolLeavesSingleImagesAlone) {
    TdcmPRObj working;
    working.SetScope(1);
    working.SetTurn(Image(2), {true, false, 0});
    working.SetScope(0);
    // The reader's turn has set the mark, so it is taken back to let the last check speak for the
    // protocol alone.
    working.Changed = PRGroup::None;
    // Unlike an ordinary change with scope 0, which replaces the values of single images, this one
    // leaves image 2 as it was.
    working.RecordForProtocol([&] { working.SetTurn(Image(0), {false, false, 90}); });
    EXPECT_EQ(working.GetTurn(Image(0))->angle, 90);
    EXPECT_TRUE(working.GetTurn(Image(2))->flipRight);
    EXPECT_FALSE(working.Changed);
    // Takes away the series' turn that the protocol gave, while image 2 keeps the reader's.
    working.ForgetProtocol();
    EXPECT_FALSE(working.GetTurn(Image(0)));
    EXPECT_TRUE(working.GetTurn(Image(2))->flipRight);
}

// An archive that keeps implicit VR gives private elements back without their type.
TEST_F(StoredStates, SurvivesImplicitVR) {
    state.SetColorScheme(Image(0), -1);
    state.SetFilter(Image(1), 4, 7);
    // Colours and filter are recorded for the series before this, the window for image 0 only, so
    // both kinds of record have to survive.
    state.SetScope(1);
    state.SetWindow(Image(0), {1, 2});
    Save(state, "a.pre");
    // Implicit VR drops the types of elements. The way back to explicit VR cannot restore them for
    // private ones and marks them as unknown (UN), so b.pre and c.pre test two different losses.
    output("dcmconv", {"+ti", installation.path("a.pre"), installation.path("b.pre")});
    output("dcmconv", {"+te", installation.path("b.pre"), installation.path("c.pre")});
    for (const char* name : {"b.pre", "c.pre"}) {
        const TdcmPRObj read(installation.path(name));
        ASSERT_TRUE(read.FLoadedFromFile);
        EXPECT_EQ(read.GetColorScheme(Image(3)), -1) << name;
        EXPECT_EQ(read.GetFilterInt(Image(1), 4), 7) << name;
        EXPECT_EQ(read.Scope(), 1) << name;
    }
}

}  // namespace
