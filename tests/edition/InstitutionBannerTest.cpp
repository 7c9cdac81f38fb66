/*
 * Renders the institution banner in a window 2000 pixels wide and compares pixels and sizes of the
 * result. The helper loads a picture file into a layout and grabs the banner widget; the tests
 * feed it a drawn picture, a damaged file and a missing one.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QImage>
#include <QTemporaryDir>
#include <QVBoxLayout>
#include <QWidget>

#include "edition/InstitutionBanner.h"
#include "platform/Folders.h"
#include "ui/language/Language.h"

namespace {

// The banner of this file, as a window of 2000 pixels shows it.
QImage shownWith(const QString& file, int windowHeight = 1000) {
    QWidget window;
    auto* layout = new QVBoxLayout(&window);
    layout->setContentsMargins(0, 0, 0, 0);
    QWidget* banner = LoadInstitutionBanner(*layout, file);
    // A null image tells the caller that no banner was made.
    if (!banner) return {};
    window.resize(2000, windowHeight);
    window.show();
    return banner->grab().toImage();
}

TEST(InstitutionBanner, GoesOnToTheWindowsEdgeInTheColourOfItsOwn) {
    const QTemporaryDir disc;
    const QString file = disc.filePath("BANNER.JPG");
    QImage banner(400, 60, QImage::Format_RGB32);
    banner.fill(Qt::blue);
    // The last 32 of 400 columns are green. Column 368 is 23 times 16, so the border between the
    // colours falls between JPEG blocks and does not blur.
    for (int x = 368; x < 400; ++x)
        for (int y = 0; y < 60; ++y) banner.setPixelColor(x, y, QColor(0, 160, 0));
    ASSERT_TRUE(banner.save(file, "JPG", 100));

    const QImage shown = shownWith(file);
    ASSERT_EQ(shown.height(), 60);
    // JPEG changes colours slightly, hence limits instead of exact values. Column 10 lies in the
    // blue picture; column 1900 is far beyond its 400 columns and must continue the green of its
    // right edge.
    EXPECT_GT(shown.pixelColor(10, 30).blue(), 200);
    EXPECT_GT(shown.pixelColor(1900, 30).green(), 140);
    EXPECT_LT(shown.pixelColor(1900, 30).blue(), 40);
    // The same picture gets 60 pixels in a window 1000 high but only 40 in one 200 high.
    EXPECT_EQ(shownWith(file, 200).height(), 40) << "a low window has room for studies, too";
}

TEST(InstitutionBanner, IsTheSuitesOwnWithoutAReadablePicture) {
    const QTemporaryDir disc;
    const QString damaged = disc.filePath("BANNER.JPG");
    QFile file(damaged);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("no picture");
    file.close();
    const QImage without = shownWith(disc.filePath("missing.jpg"));
    ASSERT_FALSE(without.isNull());
    // A file that is no picture must look exactly like a file that does not exist.
    EXPECT_EQ(shownWith(damaged), without);
    ASSERT_TRUE(ReadLanguageIni(Folders::languages() + "Deutsch.ini"));
    EXPECT_NE(shownWith(damaged), without) << "it has words";
    // The language is shared by the whole program, so it is reset for the tests that follow.
    ForgetLanguage();
}

}  // namespace
