/*
 * Checks how header elements, window and zoom become the texts around a picture.
 * CornerTextTemplate fills one template. MakeCornerTexts puts together the built-in captions and
 * replaces those for which the records in ViewState::texts have a template, MakeCineTexts gives
 * the short lines for cine, and LoadOverlayMapping reads the records from a script. One fixture
 * keeps a single header for many templates, while the other builds a ViewState for each case. The
 * length of the ruler is checked at the end.
 */
#include <gtest/gtest.h>

#include "core/Files.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "picture/HeaderData.h"
#include "picture/OverlayMapping.h"
#include "picture/layers/CornerTextTemplate.h"
#include "picture/layers/CornerTexts.h"
#include "picture/layers/Ruler.h"
#include "support/TestInstallation.h"

namespace {

struct CornerTextTemplates : testing::Test {
    CornerTextTemplates() {
        const auto add = [this](int group, int element, const char* value) {
            header.AddTag(group, element, value);
        };
        add(0x0008, 0x0050, "2024.10");
        add(0x0008, 0x0060, "CT");
        // The value looks like template syntax itself. It must come out unchanged, so inserted
        // values are not read as templates again.
        add(0x0008, 0x103E, "T2 [FS] $BOLD");
        add(0x0010, 0x0010, "Doe^John");
        add(0x0018, 0x0050, "2.5467");
        add(0x0018, 0x0060, "120");
        // Numbers with exponents, as DICOM allows them in decimal strings; the captions must show
        // them written out.
        add(0x0018, 0x9310, "-1.5E-05");
        add(0x0018, 0x9311, "2.500000E+01");
        add(0x0020, 0x0013, "7");
        add(0x0020, 0x1041, "-123.45678");
        TdcmHdrObj* view = header.AddSequence({0x0054, 0x0220})->AddItem();
        view->AddTag(0x0008, 0x0104, "medio-lateral");
        // This sequence lies inside the item of the first one. The templates reach it with a
        // $SEQ_BEG of its own, after the outer sequence was closed.
        view->AddSequence({0x0054, 0x0222})->AddItem()->AddTag(0x0008, 0x0104, "cleavage");
        TdcmHdrObj* frames = header.AddSequence({0x5200, 0x9230});
        // One item for each of three frames, in the per-frame sequence of a multi-frame image.
        for (const char* type : {"first", "second", "third"}) frames->AddItem()->AddTag(0x0008, 0x9007, type);
    }
    QString Fill(const char* text, int frame = 1) const {
        // The numbers 400, 40.5 and 1.25 are window width, window centre and zoom, as the case
        // with W, C and x shows.
        return CornerTextTemplate(text).Fill({&header, frame, 400, 40.5, 1.25}).text;
    }
    TdcmHdrObj header;
};

// $DECIMAL(n) cuts and does not round: 2.5467 becomes 2.5 with one decimal and 2 with none, and
// -123.45678 becomes -123.4. Zeros at the end go, and -0.000015 becomes 0 without a sign. It has
// to follow its element directly and have a number in the brackets, or it stays in the caption as
// text.
TEST_F(CornerTextTemplates, Templates) {
    // Semicolons separate sections, and a later section replaces an earlier one: "A;B;" gives B. A
    // section whose $IF fails leaves the earlier one standing, so "old" survives. Two conditions
    // in a row must both hold, and TAGCONTAINS ignores case. An absent element or sequence item
    // gives nothing, but the text around it stays.
    const struct {
        // Replacement has limits that the cases pin down: a second {WINCEN} stays as it is, and of
        // seven equal elements the first six are filled.
        const char *text, *caption;
    } cases[] = {
        {"Thk: [0018,0050]$DECIMAL(1) mm", "Thk: 2.5 mm"},
        {"Thk: [0018,0050]$DECIMAL(0) mm", "Thk: 2 mm"},
        {"Thk: [0018,0050] mm$DECIMAL(1)", "Thk: 2.5467 mm$DECIMAL(1)"},
        {"[0018,0050]$DECIMAL(x)", "2.5467$DECIMAL(x)"},
        {"[0018,0060]$DECIMAL(1) kV", "120 kV"},
        {"SP [0020,1041]$DECIMAL(1)", "SP -123.4"},
        {"[0018,9310]$DECIMAL(1) / [0018,9310]", "0 / -0.000015"},
        {"[0018,9311]$DECIMAL(1)", "25"},
        {"Acc [0008,0050]", "Acc 2024.10"},
        {"Acc [0008,0050]$DECIMAL(1)", "Acc 2024.1"},
        {"[0008,103E]", "T2 [FS] $BOLD"},
        {"[0010,0010]", "Doe, John"},
        {"[0011,0010]-[EMPTY]-", "--"},
        {"A;B;", "B"},
        {"$IF(TAGEXISTS[0018,0050])yes", "yes"},
        {"$IF(TAGEXISTS[0018,0051])yes", ""},
        {"old;$IF(TAGEXISTS[0018,0051])new;", "old"},
        {"$IF(TAGEXISTS[0018,0050])$IF(TAGEXISTS[0008,0060])both", "both"},
        {"one;$IF(TAGEXISTS[0018,0050])$IF(TAGEXISTS[0018,0051])both;", "one"},
        {"[EMPTY]$IF(TAGCONTAINS[0008,0060]ct)it is CT;", "it is CT"},
        {"$IF(TAGCONTAINS[0008,0060]mr)it is MR", ""},
        {"W {WINWIDTH} C {WINCEN} x{ZOOMFACTOR} {WINCEN}", "W 400 C 40.5 x1.25 {WINCEN}"},
        {"$BOLDa$BOLD b", "a b"},
        {"$SEQ_BEG([0054,0220],0)[0008,0104]$SEQ_END!", "medio-lateral!"},
        {"$SEQ_BEG([0054,0220],0)[0008,0104]$SEQ_END, $SEQ_BEG([0054,0222],0)[0008,0104]$SEQ_END",
         "medio-lateral, cleavage"},
        {"$SEQ_BEG([0054,0220],1)[0008,0104]$SEQ_END|", "|"},
        {"$SEQ_BEG([0054,0220],0)[0008,0104] W {WINWIDTH}$SEQ_END C {WINCEN}", "medio-lateral W 400 C 40.5"},
        {"[0008,0060][0008,0060][0008,0060][0008,0060][0008,0060][0008,0060][0008,0060]",
         "CTCTCTCTCTCT[0008,0060]"},
    };
    for (const auto& c : cases) EXPECT_EQ(Fill(c.text).toStdString(), c.caption) << c.text;
    // The template names item 0, but in the per-frame sequence the frame shown decides: frame 3
    // gets the third item.
    EXPECT_EQ(Fill("$SEQ_BEG([5200,9230],0)[0008,9007]$SEQ_END", 3), "third");
    // From the second frame on, the frame number takes the place of the instance number 7, which
    // would be the same for the whole file.
    EXPECT_EQ(Fill("[0020,0013]", 3), "3");
    EXPECT_EQ(Fill("[0020,0013]"), "7");
    // This is the mark for "leave the built-in caption alone", on which
    // GiveWayToTheTemplatesOfTheirClass relies.
    EXPECT_TRUE(CornerTextTemplate("[EMPTY]").KeepsCaption());
    EXPECT_FALSE(CornerTextTemplate("").KeepsCaption());
}

/// The built-in corner texts of an image with a given class and elements.
struct BuiltInTexts : testing::Test {
    using Elements = std::vector<std::tuple<int, int, const char*>>;

    // Follows the way of a real image: header first, then the data read from it, then the view
    // state. LoadHeaderData must run before state.data is set, as the state takes the data as they
    // are at that moment.
    ViewState StateOf(const char* sopClass, const Elements& elements, int frame = 1) const {
        auto header = std::make_shared<TdcmHdrObj>();
        header->AddTag(0x0008, 0x0016, sopClass);
        for (const auto& [group, element, value] : elements) header->AddTag(group, element, value);
        auto image = std::make_shared<LoadedImage>();
        image->key.frame = frame;
        LoadHeaderData(*header, frame, image->data);
        image->header = header;
        ViewState state;
        state.image = image;
        state.data = image->data;
        // The fraction is there to be dropped: the caption for a window this wide reads W400.
        state.grey.width = 400.4;
        state.grey.center = 40;
        return state;
    }
    static constexpr char CT[] = "1.2.840.10008.5.1.4.1.1.2", MR[] = "1.2.840.10008.5.1.4.1.1.4",
                          CR[] = "1.2.840.10008.5.1.4.1.1.1";
};

TEST_F(BuiltInTexts, SayWhoseImageItIsAndHowItWasMade) {
    const Elements patient{{0x0010, 0x0010, "Doe^John"},
                           {0x0010, 0x0020, "P-7"},
                           {0x0010, 0x0030, "19600229"},
                           {0x0010, 0x0040, "M"},
                           {0x0008, 0x0050, "A-1"}};
    // The expected dates come from the same formatter, so the test does not depend on how dates
    // are written here.
    const QString born = FormatDicomDate("19600229"), day = FormatDicomDate("20240131");
    // The place alone does not decide what is shown: LeftBottom2 is the tube current for CT but
    // the repetition time for MR. The series date has precedence over the study date, which
    // appears under its own label only where the two differ. An S-Value of 0 is left out.
    const struct {
        CornerTexts::Label label;
        const char* sopClass;
        Elements elements;
        // Slice positions are cut to three decimals: -123.45678 gives -123.456, where rounding
        // would give -123.457. A tiny negative position becomes 0 without a sign.
        QString text;
        // One case sets this to 3: its instance number is 1, yet the caption is "4 IMA 3", series
        // 4 and the third frame.
        int frame = 1;
    } cases[] = {
        {CornerTexts::LeftTop1, CT, patient, "Doe, John"},
        {CornerTexts::LeftTop2, CT, patient, "M " + born},
        {CornerTexts::LeftTop3, CT, patient, "ID: P-7"},
        {CornerTexts::LeftTop4, CT, patient, "Acc: A-1"},
        {CornerTexts::RightTop3, CT, {}, ""},
        {CornerTexts::RightTop3, CT, {{0x0008, 0x0020, "20240131"}}, "Study date: " + day},
        {CornerTexts::RightTop3,
         CT,
         {{0x0008, 0x0020, "20200101"}, {0x0008, 0x0021, "20240131"}},
         "Series date: " + day},
        {CornerTexts::StudyDate,
         CT,
         {{0x0008, 0x0020, "20200101"}, {0x0008, 0x0021, "20240131"}},
         "Study date: " + FormatDicomDate("20200101")},
        {CornerTexts::StudyDate, CT, {{0x0008, 0x0020, "20240131"}, {0x0008, 0x0021, "20240131"}}, ""},
        {CornerTexts::RightTop4, CT, {{0x0008, 0x0033, "101112.5"}}, "Content time: 10:11:12"},
        {CornerTexts::LeftBottom1,
         CT,
         {{0x0018, 0x0050, "5.00000"}, {0x0020, 0x1041, "-123.45678"}},
         "SP: -123.456 ST: 5 mm"},
        {CornerTexts::LeftBottom1,
         CT,
         {{0x0018, 0x0050, "2.500000E+01"}, {0x0020, 0x1041, "-0.000015"}},
         "SP: 0 ST: 25 mm"},
        {CornerTexts::LeftBottom1, CR, {{0x0018, 0x6000, "200"}}, "S-Value: 200"},
        {CornerTexts::LeftBottom1, CR, {{0x0018, 0x6000, "0"}}, ""},
        {CornerTexts::LeftBottom2, CT, {{0x0018, 0x1151, "300"}}, "mA: 300"},
        {CornerTexts::LeftBottom2, MR, {{0x0018, 0x0080, "500"}, {0x0018, 0x0081, "15"}}, "TR: 500"},
        {CornerTexts::LeftBottom3, MR, {{0x0018, 0x0080, "500"}, {0x0018, 0x0081, "15"}}, "TE: 15"},
        {CornerTexts::LeftBottom4, CT, {}, "W400 / C40"},
        {CornerTexts::RightBottom1, CT, {}, "Zoom factor: 1.5"},
        {CornerTexts::RightBottom2, CT, {{0x0020, 0x0011, "4"}, {0x0020, 0x0013, "1"}}, "4 IMA 3", 3},
        {CornerTexts::RightBottom4, CR, {{0x0018, 0x0015, "HAND"}, {0x0020, 0x0060, "R"}}, "HAND R"},
        {CornerTexts::MiddleTop, CT, {{0x0018, 0x1030, "Thorax"}}, "Thorax"},
        {CornerTexts::MiddleTop, CT, {{0x0018, 0x1030, "Thorax"}, {0x0008, 0x103E, "Lung"}}, "Lung"},
    };
    // Compared as standard strings so that gtest prints readable text when a case fails.
    for (const auto& c : cases)
        EXPECT_EQ(MakeCornerTexts(StateOf(c.sopClass, c.elements, c.frame), 1.5).Text(c.label).toStdString(),
                  c.text.toStdString());
}

TEST_F(BuiltInTexts, KeepTheDecimalsOfNarrowWindows) {
    ViewState dose = StateOf(CT, {});
    // Rounded to whole numbers this window would read W3 / C1, too coarse for its size. Up to two
    // decimals are kept and rounded, 2.756 to 2.76.
    dose.grey.width = 2.756;
    dose.grey.center = 1.4;
    EXPECT_EQ(MakeCornerTexts(dose, 1).Text(CornerTexts::LeftBottom4), "W2.76 / C1.4");
}

TEST_F(CornerTextTemplates, ASliceHasALocationWhereItLiesInThePatient) {
    const char* const text = "ST;$IF(TAGEXISTS[0020,1041])SP [0020,1041]$DECIMAL(1)";
    TdcmHdrObj placed, photograph;
    // No slice location is given, so it is worked out. Rows run along (0, 1, 0) and columns along
    // (0, 0, -1); their cross product is (-1, 0, 0). Its product with the position (-12.55, 30, 7)
    // is 12.55, which $DECIMAL(1) cuts to 12.5.
    placed.AddTag(0x0020, 0x0037, "0\\1\\0\\0\\0\\-1");
    placed.AddTag(0x0020, 0x0032, "-12.55\\30\\7");
    EXPECT_EQ(CornerTextTemplate(text).Fill({&placed, 1, 400, 40, 1}).text, "SP 12.5");
    // Without a position the condition fails and the earlier section stays.
    EXPECT_EQ(CornerTextTemplate(text).Fill({&photograph, 1, 400, 40, 1}).text, "ST");
}

TEST(Side, IsTheImagesOwnOrElseTheFramesOrThatOfTheSeries) {
    TdcmHdrObj image;
    // Holds the image by reference, so calls further down see the elements added in between.
    const auto shown = [&image](int frame = 1) {
        // The last template names the body part but no side. The side is added there behind the
        // body part, while templates that ask for it themselves show it just once.
        const char* const texts =
            "[0020,0062]|[0020,0060]|[0018,0015]|[0018,0015] [0020,0062]|[0018,0015]  1.5 T";
        return CornerTextTemplate(texts).Fill({&image, frame, 400, 40, 1}).text.toStdString();
    };
    image.AddTag({0x0018, 0x0015}, "KNEE");
    // No side is known yet. The blank between body part and side goes too, so the fourth text is
    // plain KNEE.
    EXPECT_EQ(shown(), "||KNEE|KNEE|KNEE  1.5 T");
    image.AddTag({0x0020, 0x0060}, "L");
    // U stands for unpaired and names no side, so the L of the series is shown instead.
    image.AddTag({0x0020, 0x0062}, "U");
    EXPECT_EQ(shown(), "L|L|KNEE L|KNEE L|KNEE L  1.5 T");
    TdcmHdrObj* frames = image.AddSequence({0x5200, 0x9230});
    // Gives the first frame L and the second R. Frame 2 must then show R although the series still
    // says L.
    for (const char* side : {"L", "R"})
        frames->AddItem()->AddSequence({0x0020, 0x9071})->AddItem()->AddTag({0x0020, 0x9072}, side);
    EXPECT_EQ(shown(2), "R|R|KNEE R|KNEE R|KNEE R  1.5 T");
    // Replaces the U. A real value of the image itself comes before that of the frame, and that
    // before the series.
    image.AddTag({0x0020, 0x0062}, "B");
    EXPECT_EQ(shown(2), "B|B|KNEE B|KNEE B|KNEE B  1.5 T");
}

TEST_F(BuiltInTexts, WriteNumbersAsThePlaceDoes) {
    // With this locale numbers have a decimal comma, in built-in captions as well as in templates.
    // The study ID 7.1 is text that merely looks like a number and keeps its point.
    QLocale::setDefault(QLocale("de_DE"));
    ViewState state =
        StateOf(CT, {{0x0018, 0x0050, "0.75"}, {0x0020, 0x1041, "-12.5"}, {0x0020, 0x0010, "7.1"}});
    const QString own = MakeCornerTexts(state, 1.5).Text(CornerTexts::LeftBottom1);
    const QString zoom = MakeCornerTexts(state, 1.5).Text(CornerTexts::RightBottom1);
    TdcmOverlay overlay;
    // {ALL} makes the record apply to images of whatever class.
    overlay.SOPClassUID = "{ALL}";
    overlay.LTLabel[0] = "{ZOOMFACTOR}x [0018,0050] mm [0020,0010];";
    state.texts = std::make_shared<const TdcmOverlayArray>(TdcmOverlayArray{overlay});
    const QString made = MakeCornerTexts(state, 1.5).Text(CornerTexts::LeftTop1);
    // Set back before the comparisons, since the default locale is shared by the whole process.
    QLocale::setDefault(QLocale::c());
    EXPECT_EQ(own, "SP: -12,5 ST: 0,75 mm");
    EXPECT_EQ(zoom, "Zoom factor: 1,5");
    EXPECT_EQ(made, "1,5x 0,75 mm 7.1") << "a study ID is no number";
}

TEST_F(BuiltInTexts, GiveWayToTheTemplatesOfTheirClass) {
    TdcmOverlay all, other;
    for (TdcmOverlay* overlay : {&all, &other})
        for (auto* corner : {&overlay->LTLabel, &overlay->RTLabel, &overlay->LBLabel, &overlay->RBLabel})
            corner->fill("[EMPTY]");
    all.SOPClassUID = "{ALL}";
    all.RTLabel[0] = "[0010,0020];";
    other.SOPClassUID = MR;
    // Index 2 is the third line, LeftTop3. The record is for MR and the image is CT, so the
    // built-in ID has to stay there.
    other.LTLabel[2] = "never;";
    ViewState state = StateOf(CT, {{0x0010, 0x0020, "P-7"}});
    state.texts = std::make_shared<const TdcmOverlayArray>(TdcmOverlayArray{all, other});
    const CornerTexts texts = MakeCornerTexts(state, 1);
    EXPECT_EQ(texts.Text(CornerTexts::RightTop1), "P-7");
    EXPECT_EQ(texts.Text(CornerTexts::LeftTop3), "ID: P-7");
}

TEST_F(BuiltInTexts, AreShortWhileCineRuns) {
    // Element (0018,1063) is the time per frame in milliseconds: 1000 / 40 gives the 25 frames per
    // second of the last line. Without it that line is left out and three remain.
    const Elements clip{{0x0010, 0x0010, "Doe^John"}, {0x0010, 0x0020, "P-7"}, {0x0018, 0x1063, "40"}};
    const QStringList lines = MakeCineTexts(StateOf(CT, clip));
    ASSERT_EQ(lines.size(), 4);
    EXPECT_EQ(lines[0], "Doe, John, ID: P-7");
    EXPECT_EQ(lines[3], "Recomm. Frame Rate: 25");
    EXPECT_EQ(MakeCineTexts(StateOf(CT, {})).size(), 3);

    // The key says frame 7, but the image is not known to have several frames, so the instance
    // number is shown.
    ViewState film = StateOf(CT, {{0x0020, 0x0013, "16117"}}, 7);
    EXPECT_EQ(MakeCineTexts(film)[2], "Img: 16117");
    // Changes a copy and puts it into the state, which leaves the first image untouched.
    auto image = std::make_shared<LoadedImage>(*film.image);
    image->frameCount = 40;
    film.image = image;
    EXPECT_EQ(MakeCineTexts(film)[2], "Img: 7") << "the frame of a film";
}

TEST_F(BuiltInTexts, SayThatAMaskIsNotSubtracted) {
    const char angiogram[] = "1.2.840.10008.5.1.4.1.1.12.1";
    TdcmOverlay own;
    own.SOPClassUID = angiogram;
    // A template that shows nothing. The notice must appear in this place all the same, because
    // the viewer would otherwise not learn that the picture lacks the subtraction it asks for.
    own.LBLabel[0] = ";";
    ViewState state = StateOf(angiogram, {{0x0028, 0x1090, "SUB"}});
    state.texts = std::make_shared<const TdcmOverlayArray>(TdcmOverlayArray{own});
    EXPECT_EQ(MakeCornerTexts(state, 1).Text(CornerTexts::LeftBottom1), "Not subtracted");
    EXPECT_EQ(MakeCineTexts(state).last(), "Not subtracted");
    // NAT asks for the native picture, so there is nothing to warn about.
    EXPECT_EQ(
        MakeCornerTexts(StateOf(angiogram, {{0x0028, 0x1090, "NAT"}}), 1).Text(CornerTexts::LeftBottom1), "");
}

TEST(OverlayMapping, ReadsRecordsAndPassesOverFaults) {
    TestInstallation installation;
    const QString file = installation.path("OverlayMapping.script");
    // The text mixes good lines with faulty ones: a label before the first BEGIN, a label without
    // its closing semicolon, a colour that is no number, and a BEGIN with nothing under it. They
    // are passed over without losing the good lines around them.
    WriteFile(
        file,
        "LeftTopLabel1=lost;\r\nBEGIN\r\nSOPClassUID=1.2.840.10008.5.1.4.1.1.2; // CT\r\n"
        "RightTopLabel2=A;\r\nRightTopLabel2=B; // more\r\nLeftTopLabel3=ABC\r\nColor=red;\r\n\r\nBEGIN \r\n"
        "BEGIN\r\nColor=$FF;\r\nMiddleBottomLabel2=[0008,0060];\r\n");
    const TdcmOverlayArray records = LoadOverlayMapping(file);
    // Three lines say BEGIN, but the one with no entries under it adds no record.
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(records[0].SOPClassUID, "1.2.840.10008.5.1.4.1.1.2");
    // Lines for the same label are joined in the order of the file, behind the [EMPTY] that a
    // label starts with, and what follows // is cut off.
    EXPECT_EQ(records[0].RTLabel[1], "[EMPTY]A;B;");
    // ABC lacks the semicolon, so the label keeps its initial value.
    EXPECT_EQ(records[0].LTLabel[2], "[EMPTY]");
    // $ introduces a hexadecimal number: $FF is 255.
    EXPECT_EQ(records[1].Color, 255);
    EXPECT_EQ(records[1].MBLabel2, "[EMPTY][0008,0060];");
    EXPECT_TRUE(LoadOverlayMapping(installation.path("missing")).isEmpty());
}

TEST(Ruler, HasARoundLengthOfHalfTheViewAtMost) {
    const struct {
        // Screen pixels per millimetre. At 2 pixels, 100 mm take 200 pixels, exactly half of a
        // height of 400. At a height of 399 half is 199.5, so the next shorter length of 50 mm is
        // taken.
        double pixels;
        int height, millimetres;
        const char* caption;
    } cases[] = {{2, 400, 100, "10 cm"}, {2, 399, 50, "5 cm"}, {40, 400, 5, "5 mm"}, {200, 400, 1, "1 mm"}};
    for (const auto& c : cases) {
        const auto ruler = TRuler::For(c.pixels, c.height);
        ASSERT_TRUE(ruler);
        EXPECT_EQ(ruler->millimetres, c.millimetres);
        EXPECT_EQ(ruler->Caption(), c.caption);
    }
    // Even 1 mm would need 201 pixels where 200 are allowed, so there is no ruler.
    EXPECT_FALSE(TRuler::For(201, 400));
    // Without a scale there is nothing to measure by.
    EXPECT_FALSE(TRuler::For(0, 400));
}

}  // namespace
