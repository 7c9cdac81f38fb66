/*
 * Checks the pixel and file helpers for printed pages: brightness and contrast steps, the grey
 * bytes sent to film, and reading bitmap files. QImage writes the bitmaps in memory and
 * ReadDIBFromStream reads them back, whole or with single header fields overwritten.
 */
#include <gtest/gtest.h>

#include <QBuffer>
#include <QtEndian>

#include "printing/PageBitmaps.h"

namespace {

int after(void (*change)(QImage&, int), int value, int amount) {
    QImage picture(3, 2, QImage::Format_RGB32);
    picture.fill(qRgb(value, value, value));
    change(picture, amount);
    return qGreen(picture.pixel(2, 1));
}

QByteArray bitmapFile(const QImage& picture) {
    QByteArray file;
    QBuffer buffer(&file);
    EXPECT_TRUE(buffer.open(QIODevice::WriteOnly) && picture.save(&buffer, "BMP"));
    return file;
}

// Takes its own copy of the bytes, because QBuffer needs an array it can point to for as long as
// it reads.
std::optional<TDIB> read(QByteArray file) {
    QBuffer buffer(&file);
    buffer.open(QIODevice::ReadOnly);
    return ReadDIBFromStream(buffer);
}

}  // namespace

TEST(PageBitmaps, BrightnessAndContrastMoveEachChannel) {
    // The results fit a truncated share of the room left: 155 * 50 / 255 gives 30, so 130;
    // downwards 100 * 50 / 255 gives 19, so 81.
    EXPECT_EQ(after(BitmapBrightness, 100, 50), 130);
    EXPECT_EQ(after(BitmapBrightness, 100, -50), 81);
    EXPECT_EQ(after(BitmapBrightness, 100, 255), 255);
    EXPECT_EQ(after(BitmapContrast, 200, 100), 228);
    EXPECT_EQ(after(BitmapContrast, 50, 100), 20);
    EXPECT_EQ(after(BitmapContrast, 250, 255), 255);
    EXPECT_EQ(after(BitmapContrast, 200, -100), 172);
}

TEST(PageBitmaps, FilmsGetOneGreyByteForEachPixel) {
    QImage picture(3, 2, QImage::Format_RGB32);  // rows of an image may have gaps behind them
    picture.fill(Qt::white);
    picture.setPixelColor(1, 1, Qt::red);
    // Three bytes per row with no padding, so the red pixel at (1, 1) is byte 1 * 3 + 1 = 4. Its
    // grey is 0.299 * 255, about 76 or 0x4C.
    EXPECT_EQ(ConvertBitmapToMonochrome2(picture), QByteArray("\xFF\xFF\xFF\xFF\x4C\xFF", 6));
}

TEST(PageBitmaps, BitmapFilesAreReadAsTheyWereWritten) {
    QImage picture(13, 7, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    picture.setPixelColor(12, 0, Qt::yellow);
    const auto dib = read(bitmapFile(picture));
    ASSERT_TRUE(dib);
    EXPECT_EQ(QSize(dib->Width, dib->Height), picture.size());
    EXPECT_EQ(dib->ToImage().convertToFormat(QImage::Format_RGB32), picture);
}

TEST(PageBitmaps, DamagedFilesAreRefused) {
    QImage picture(13, 7, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    const QByteArray whole = bitmapFile(picture);
    const auto with = [&](int place, quint32 value) {
        QByteArray file = whole;
        qToLittleEndian(value, file.data() + place);
        return file;
    };
    EXPECT_FALSE(read(whole.chopped(1)));
    // A row has 13 * 3 = 39 bytes, padded to a multiple of four: 40. The size of the pixels must
    // come from width and height, not from the field at byte 34.
    EXPECT_EQ(read(with(34, 0xFFFFFFF0))->Bits.size(), 40 * 7) << "a stated size of 4 GB";
    EXPECT_FALSE(read(with(22, 0x7FFFFFFF))) << "so many rows are not there";
    EXPECT_FALSE(read(with(10, 0xFFFFFF00))) << "pixels begin behind the end";
    EXPECT_FALSE(read(with(14, 41))) << "an unknown header";
    EXPECT_FALSE(read("BM"));
    EXPECT_FALSE(read("GIF89a" + whole));
    EXPECT_FALSE(read(bitmapFile(picture.copy(0, 0, 1, 1))));
}
