/*
 * Saves pictures in a temporary folder and checks the format chosen from the file name, and that a
 * failed save throws and leaves no new file behind.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QImageReader>
#include <QTemporaryDir>

#include "core/Error.h"
#include "core/Files.h"
#include "picture/PictureFile.h"

TEST(PictureFile, TakesTheFormFromTheName) {
    const QTemporaryDir folder;
    QImage picture(40, 30, QImage::Format_RGB32);
    picture.fill(QColor(200, 100, 50));
    // Capitals in the extension do not matter, and just the part after the last dot counts.
    const std::pair<const char*, const char*> cases[] = {
        {"a.jpg", "jpeg"}, {"b.JPEG", "jpeg"}, {"c.Bmp", "bmp"}, {"d.tif", "tiff"}, {"1.2.3.TIFF", "tiff"}};
    for (const auto& [name, format] : cases) {
        const QString file = folder.filePath(name);
        SavePicture(picture, file);
        EXPECT_EQ(QImageReader(file).format(), format) << name;
        // JPEG loses some precision, so the colour may be off by 2.
        EXPECT_NEAR(QImage(file).pixelColor(20, 15).red(), 200, 2) << name;
    }
    for (const char* extension : {".png", "", "jpg", ".jpgx"})
        EXPECT_FALSE(IsSupportedExportExtension(extension)) << extension;
}

TEST(PictureFile, AFailureLeavesTheFormerFileAndNothingElse) {
    const QTemporaryDir folder;
    WriteFile(folder.filePath("kept.bmp"), "former");
    // An empty picture must be refused before the existing file of that name is lost.
    EXPECT_THROW(SavePicture({}, folder.filePath("kept.bmp")), Error);
    EXPECT_THROW(SavePicture(QImage(2, 2, QImage::Format_RGB32), folder.filePath("a.png")), Error);
    EXPECT_THROW(SavePicture(QImage(2, 2, QImage::Format_RGB32), folder.filePath("no/folder/a.bmp")), Error);
    // A partly written or temporary file would show up in this list.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList{"kept.bmp"});
}
