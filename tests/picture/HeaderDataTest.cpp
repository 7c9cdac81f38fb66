/*
 * Builds small DICOM headers in memory from lists of group, element and text, and checks what
 * LoadHeaderData derives from them. Every test goes through dataOf, which starts from a fresh
 * header, so a tag that a test leaves out is absent and the order of table rows does not matter.
 * No file is read or written.
 */
#include <gtest/gtest.h>

#include "dicom/DcmHdrObj.h"
#include "picture/HeaderData.h"

namespace {

using Elements = std::vector<std::tuple<int, int, const char*>>;

DICOMdata dataOf(const Elements& elements, const Elements& ultrasoundRegion = {}) {
    TdcmHdrObj header;
    for (const auto& [group, element, value] : elements) header.AddTag(group, element, value);
    // Without region elements the header has no sequence at all, not an empty one.
    if (!ultrasoundRegion.empty()) {
        TdcmHdrObj* item = header.AddSequence({0x0018, 0x6011})->AddItem();
        for (const auto& [group, element, value] : ultrasoundRegion) item->AddTag(group, element, value);
    }
    DICOMdata data;
    LoadHeaderData(header, 1, data);
    return data;
}

}  // namespace

// When both tags are present and differ, PixelSpacing is chosen; when they agree, the source is
// ImagerPixelSpacing. Zeros and words give no source, a spacing of 1 by 1 and a false
// PixelSpacingPresent.
TEST(HeaderData, ChoosesTheSpacingThatLengthsAreMeasuredWith) {
    const struct {
        const char *pixel, *imager, *source;
        double x, y;
    } cases[] = {
        {"0.5\\0.25", nullptr, "PixelSpacing", 0.25, 0.5},  // the first value lies between rows
        {nullptr, "0.2\\0.1", "ImagerPixelSpacing", 0.1, 0.2},
        {"0.5\\0.5", "0.2\\0.2", "PixelSpacing", 0.5, 0.5},
        {"0.2\\0.2", "0.2\\0.2", "ImagerPixelSpacing", 0.2, 0.2},  // the image was not calibrated
        {"0\\0", nullptr, "", 1, 1},
        {"near\\far", nullptr, "", 1, 1},
    };
    for (const auto& c : cases) {
        Elements elements;
        if (c.pixel) elements.emplace_back(0x0028, 0x0030, c.pixel);
        if (c.imager) elements.emplace_back(0x0018, 0x1164, c.imager);
        const DICOMdata data = dataOf(elements);
        SCOPED_TRACE(testing::Message() << (c.pixel ? c.pixel : "-") << " " << (c.imager ? c.imager : "-"));
        EXPECT_EQ(data.PixelSpacing.Identifier, c.source);
        EXPECT_EQ(data.PixelSpacing.X, c.x);
        EXPECT_EQ(data.PixelSpacing.Y, c.y);
        EXPECT_EQ(data.PixelSpacingPresent, *c.source != 0);
    }
}

TEST(HeaderData, XRaysAreCalibratedOnlyWhenTheySaySo) {
    const struct {
        const char* modality;
        Elements more;
        const char* source;
    } cases[] = {
        {"CR", {}, "ImagerPixelSpacing"},
        {"DX", {}, "ImagerPixelSpacing"},
        {"CR", {{0x0028, 0x0A02, "FIDUCIAL"}}, "PixelSpacing"},
        {"CR", {{0x0018, 0x1164, "0.2\\0.2"}}, "PixelSpacing"},
        {"MG", {{0x0020, 0x0037, "1\\0\\0\\0\\1\\0"}}, "PixelSpacing"},  // a slice of a tomosynthesis
        {"CT", {}, "PixelSpacing"},
    };
    for (const auto& c : cases) {
        // Every row has the same 0.15\0.1 in the PixelSpacing tag. A CR image keeps that name as
        // its source only with a further sign of calibration, here 0028,0A02 or an imager spacing
        // that differs.
        Elements elements{{0x0008, 0x0060, c.modality}, {0x0028, 0x0030, "0.15\\0.1"}};
        elements.insert(elements.end(), c.more.begin(), c.more.end());
        const TPixelSpacing spacing = dataOf(elements).PixelSpacing;
        EXPECT_EQ(spacing.Identifier, c.source) << c.modality << c.more.size();
        EXPECT_EQ(spacing.X, 0.1) << "lengths stay";
    }
}

TEST(HeaderData, KnowsWindowsThatMeanSomething) {
    const auto width = [](const char* text) {
        return dataOf({{0x0028, 0x1051, text}, {0x0028, 0x1050, "50.5"}}).WindowWidth;
    };
    EXPECT_EQ(width("1"), 1);
    EXPECT_EQ(width("0.5"), 0.5);
    EXPECT_EQ(width("0"), NoWindow);
    // With three samples per pixel the stored window and the slope of 2 are passed over: 255 and 1
    // come out, not 40 and 2.
    const DICOMdata colours =
        dataOf({{0x0028, 0x0002, "3"}, {0x0028, 0x1053, "2"}, {0x0028, 0x1051, "40"}, {0x0028, 0x1050, "9"}});
    EXPECT_EQ(colours.WindowWidth, 255);
    EXPECT_EQ(colours.IntenScale, 1);
}

TEST(HeaderData, ReadsUltrasoundRegionsInMillimetres) {
    const Elements region{{0x0018, 0x6024, "3"},    {0x0018, 0x6026, "3"},    {0x0018, 0x6018, "10"},
                          {0x0018, 0x601A, "20"},   {0x0018, 0x601C, "99"},   {0x0018, 0x601E, "199"},
                          {0x0018, 0x602C, "0.05"}, {0x0018, 0x602E, "-0.04"}};
    // Unit code 3 means centimetres, so 0.05 per pixel gives 0.5 mm.
    const DICOMdata data = dataOf({}, region);
    ASSERT_TRUE(data.HasUSRegion);
    EXPECT_EQ(data.USRegion[0].RegionRect, QRect(QPoint(10, 20), QPoint(99, 199)));
    EXPECT_DOUBLE_EQ(data.USRegion[0].SpacingX, 0.5);
    EXPECT_DOUBLE_EQ(data.USRegion[0].SpacingY, 0.4) << "the sign tells the direction only";
    Elements seconds = region;
    // Code 4 means seconds. With time along one axis the region is dropped as a whole.
    std::get<2>(seconds[0]) = "4";
    EXPECT_FALSE(dataOf({}, seconds).HasUSRegion);
}

// FrameRate holds milliseconds per frame. In 0\300\310\350 the first value does not count: 960 / 3
// = 320. A rate is turned round, so 15 per second gives 1000 / 15, rounded to 67. A single frame
// time goes before the list, and the list before the rate.
TEST(HeaderData, AFilmHasTheTimeOfItsFramesOrTheirMean) {
    const struct {
        Elements elements;
        int milliseconds;
    } cases[] = {{{}, 0},
                 {{{0x0018, 0x1063, "33.3"}}, 33},
                 {{{0x0018, 0x1065, "0\\300\\310\\350"}}, 320},
                 {{{0x0018, 0x1063, "20"}, {0x0018, 0x1065, "0\\300"}}, 20},
                 {{{0x0018, 0x1065, "0"}}, 0},
                 {{{0x0018, 0x0040, "15"}}, 67},
                 {{{0x0008, 0x2144, "7.5"}}, 133},
                 {{{0x0018, 0x0040, "15"}, {0x0018, 0x1065, "0\\300"}}, 300}};
    for (const auto& c : cases) EXPECT_EQ(dataOf(c.elements).FrameRate, c.milliseconds);
}

// QUADRUPED becomes a third part behind axes such as PR\L. Without axes the text stays empty, and
// axes in the letters used for people stay unchanged.
TEST(HeaderData, AnAnimalSaysSoBehindItsAxes) {
    EXPECT_EQ(dataOf({{0x0010, 0x2210, "QUADRUPED"}, {0x0020, 0x0020, "PR\\L"}}).PatientOrient,
              "PR\\L\\QUADRUPED");
    EXPECT_EQ(dataOf({{0x0010, 0x2210, "QUADRUPED"}}).PatientOrient, "");
    for (const char* ofPeople : {"L\\F", "A\\F", "L\\P", "R\\P", "P\\L", "AL\\L"})
        EXPECT_EQ(dataOf({{0x0010, 0x2210, "QUADRUPED"}, {0x0020, 0x0020, ofPeople}}).PatientOrient,
                  ofPeople);
    EXPECT_EQ(dataOf({{0x0010, 0x2210, "BIPED"}, {0x0020, 0x0020, "PR\\L"}}).PatientOrient, "PR\\L");
}
