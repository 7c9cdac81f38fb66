/*
 * Writes small captures with CreateDcmImage or TdcmSCObj and reads them back, so that the stored
 * object is what is checked. Most tests share the same path: three known pixels and a study go
 * into a file in a temporary folder, and TdcmHdrObj gives back the tags and pixel values. Raw data
 * and a missing picture are covered as well, with the files that must not be accepted or left
 * behind.
 */
#include <gtest/gtest.h>

#include <QDate>

#include "core/Files.h"
#include "dicom/Tags.h"
#include "import/DcmSCObj.h"
#include "support/DcmtkTools.h"
#include "support/TestInstallation.h"

namespace {

// White, black and red: an odd number of bytes in colour.
QImage threePixels() {
    QImage picture(3, 1, QImage::Format_RGB32);
    picture.setPixel(0, 0, qRgb(255, 255, 255));
    picture.setPixel(1, 0, qRgb(0, 0, 0));
    picture.setPixel(2, 0, qRgb(255, 0, 0));
    return picture;
}

TStudyInfo study() {
    TStudyInfo study;
    study.PatientName = QString::fromUtf8("Сорокина^Анна");
    study.PatientID = "12";
    study.PatientBD = "31.01.1960";
    study.StudyDate = "2024-02-29";
    study.StudyTime = "10:11:12";
    study.StudyInstanceUID = "1.2.3";
    return study;
}

}  // namespace

TEST(CaptureObject, KeepsTheBrightnessOfThePictureInEveryLayout) {
    const TestInstallation folder;
    struct Case {
        TSCType type;
        int white, black, tolerance;
    };
    // In MONOCHROME1 the lowest value is shown as white, so white expects the small number and
    // black the large one: 0 and 255 in 8 bits. Only the 12 bit case has a tolerance, of 8 steps.
    for (const Case& c :
         {Case{SC_8bit, 0, 255, 0}, Case{SC_12bit, 23, 4095, 8}, Case{SC_16bit, 255, 65535, 0}}) {
        const QString file = folder.path("grey.dcm");
        ASSERT_TRUE(CreateDcmImage(threePixels(), c.type, study(), {"1.2.3.4", "1.2.3.4.5"}, file));
        TdcmHdrObj read(file);
        EXPECT_EQ(read.ReadTagValue(Tag::PhotometricInterpretation), "MONOCHROME1");
        const PixelFramePtr frame = read.ReadFrame(1);
        ASSERT_TRUE(frame);
        EXPECT_NEAR(frame->value(0, 0), c.white, c.tolerance) << c.type;
        EXPECT_NEAR(frame->value(1, 0), c.black, c.tolerance) << c.type;
    }
}

TEST(CaptureObject, IsAColourImageOfItsStudy) {
    const TestInstallation folder;
    const QString file = folder.path("colour.dcm");
    // The place holds series UID, image UID, series number 9 and instance number 2; the table
    // below expects them in their elements. Dates and times lose their separators: 31.01.1960
    // becomes 19600131.
    ASSERT_TRUE(CreateDcmImage(threePixels(), SC_24bit, study(),
                               {"1.2.3.4", "1.2.3.4.5", 9, 2, QString::fromUtf8("Aufnahme für Übersicht")},
                               file));
    TdcmHdrObj read(file);
    const PixelFramePtr frame = read.ReadFrame(1);
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->value(2, 0, 0), 255);
    EXPECT_EQ(frame->value(2, 0, 1), 0);
    const std::pair<TTagArray, QString> expected[] = {
        {Tag::PatientName, QString::fromUtf8("Сорокина^Анна")},
        {Tag::PatientsBirthDate, "19600131"},
        {Tag::StudyDate, "20240229"},
        {Tag::StudyTime, "101112"},
        {Tag::StudyInstanceUID, "1.2.3"},
        {Tag::SeriesInstanceUID, "1.2.3.4"},
        {Tag::SeriesNumber, "9"},
        {Tag::InstanceNumber, "2"},
        {Tag::SeriesDescription, QString::fromUtf8("Aufnahme für Übersicht")}};
    for (const auto& [tag, value] : expected) EXPECT_EQ(read.ReadTagValue(tag), value) << value.toStdString();

    EXPECT_EQ(errorsOf(file).join('\n').toStdString(), "");
}

TEST(CaptureObject, IsOfTodayWhateverDayItsStudyHas) {
    const TestInstallation folder;
    // Taken before the object is made. Midnight may pass in between, so the test asks for this day
    // or a later one; as yyyyMMdd, texts sort like dates.
    const QString file = folder.path("capture.dcm"), today = QDate::currentDate().toString("yyyyMMdd");
    NewImagePlace place{"1.2.3.4", "1.2.3.4.5"};
    place.isCapture = true;
    ASSERT_TRUE(CreateDcmImage(threePixels(), SC_8bit, study(), place, file));
    const TdcmHdrObj read(file);
    EXPECT_EQ(read.ReadTagValue(Tag::StudyDate), "20240229");
    EXPECT_GE(read.ReadTagValue(Tag::ContentDate), today);
    EXPECT_EQ(read.ReadTagValue(Tag::ImageType), "DERIVED\\SECONDARY");
}

TEST(CaptureObject, TakesRawPixelsOnlyWhenAllAreThere) {
    const TestInstallation folder;
    // 4 * 3 * 2 gives 24 bytes. The whole file has four bytes too many, which must not get into
    // the pixel data, and the short one lacks a single byte.
    const QByteArray pixels = "abcdefghijklmnopqrstuvwx";  // 4 columns, 3 rows, 2 bytes
    WriteFile(folder.path("whole.raw"), pixels + "more");
    WriteFile(folder.path("short.raw"), pixels.left(23));
    TdcmSCObj capture;
    EXPECT_FALSE(capture.LoadImage(folder.path("short.raw"), SC_16bit, 3, 4));
    // 60000 * 60000 * 2 is 7.2 billion bytes, more than 32 bits can count. A size that wrapped
    // round could seem to fit the file.
    EXPECT_FALSE(capture.LoadImage(folder.path("whole.raw"), SC_16bit, 60000, 60000));
    EXPECT_FALSE(capture.LoadImage(folder.path("whole.raw"), SC_16bit));
    // The failed loads must leave nothing that could be saved.
    EXPECT_FALSE(capture.SaveSCObject(folder.path("nothing.dcm")));
    // Rows come before columns, which the tag Columns with its 4 confirms.
    ASSERT_TRUE(capture.LoadImage(folder.path("whole.raw"), SC_16bit, 3, 4));
    EXPECT_EQ(capture.Dataset.ReadTagValueAsANSIString(Tag::PixelData), pixels);
    EXPECT_EQ(capture.Dataset.ReadTagValue(Tag::Columns), "4");
}

TEST(CaptureObject, LeavesNoFileWithoutPicture) {
    const TestInstallation folder;
    // A file of the same name lies there already, so the failed call has to remove it, not merely
    // write nothing.
    WriteFile(folder.path("old.dcm"), "an older capture");
    EXPECT_FALSE(CreateDcmImage({}, SC_24bit, study(), {"1.2.3.4", "1.2.3.4.5"}, folder.path("old.dcm")));
    EXPECT_FALSE(QFile::exists(folder.path("old.dcm")));
}
