/*
 * Checks how layout names and film names are turned into numbers, and how the list of layouts is
 * kept in a text file. Saving sorts out the order, loading skips lines that are no layout, and an
 * absent file gives the usual list.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "printing/PrintLayouts.h"

TEST(PrintLayouts, OnlyThoseOfOneToSevenCount) {
    EXPECT_EQ(PrintLayout::Of("2x3").columns, 2);
    EXPECT_EQ(PrintLayout::Of("2x3").rows, 3);
    EXPECT_EQ(PrintLayout::Of("7x7").ImagesPerPage(), 49);
    for (const char* text : {"8x1", "0x1", "2X3", "10x1", "2x", "", "axb"})
        EXPECT_FALSE(IsValidPrintLayout(text)) << text;
    // A text that is no valid layout falls back to one image per page.
    EXPECT_EQ(PrintLayout::Of("8x1").ImagesPerPage(), 1);
}

TEST(PrintLayouts, AreKeptInAFileThatPeopleMayEdit) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("PrintLayout.cfg");
    const QStringList usual = LoadPrintLayouts(file);
    EXPECT_EQ(usual.size(), 16);
    SavePrintLayouts(file, {"7x7", "1x1"});
    EXPECT_EQ(LoadPrintLayouts(file), (QStringList{"1x1", "7x7"}));

    QFile edited(file);
    ASSERT_TRUE(edited.open(QIODevice::WriteOnly));
    edited.write("3x2\r\njunk\r\n1x1");
    // Closing writes the buffered text to disk before it is loaded.
    edited.close();
    EXPECT_EQ(LoadPrintLayouts(file), (QStringList{"1x1", "3x2"}));

    // Saving an empty list removes the file, so the next load returns the usual layouts again.
    SavePrintLayouts(file, {});
    EXPECT_FALSE(QFile::exists(file));
    EXPECT_EQ(LoadPrintLayouts(file), usual);
}

TEST(PrintLayouts, FilmsHaveTheSizeOfTheirName) {
    EXPECT_EQ(FilmSizes().size(), 20);
    EXPECT_EQ(FilmInches("14INX17IN"), QSizeF(14, 17));
    // The underscore stands for the decimal point. Centimetres are divided by 2.54, so 30 cm
    // become about 11.81 inches.
    EXPECT_EQ(FilmInches("8_5INX11IN"), QSizeF(8.5, 11));
    EXPECT_NEAR(FilmInches("24CMX30CM").height() * 2.54, 30, 0.001);
    EXPECT_NEAR(FilmInches("A4").width() * 25.4, 210, 0.01);
    for (const QString& film : FilmSizes()) EXPECT_GE(FilmInches(film).width(), 8) << film.toStdString();
}
