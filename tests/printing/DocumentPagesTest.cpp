/*
 * Checks that reports and PDF files are split into pages and painted completely. The tests paint a
 * page into an image and count the pixels of one exact colour, so coloured marks show which
 * content landed on which page. Page numbers start at 0.
 */
#include <gtest/gtest.h>

#include <QBuffer>
#include <QImage>
#include <QPainter>
#include <QPdfWriter>

#include "printing/DocumentPages.h"

namespace {

// A4 in points, at 72 to the inch.
constexpr QSizeF a4(595, 842);

// The picture has twice the page's size in each direction. Its grey ground matches none of the
// colours asked for, and blended pixels at the edges of letters do not count.
int inkOn(const DocumentPages& document, int number, QColor colour) {
    QImage picture(1190, 1684, QImage::Format_RGB32);
    picture.fill(Qt::gray);
    QPainter painter(&picture);
    document.Paint(painter, number, a4, picture.rect());
    painter.end();
    int found = 0;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) found += picture.pixelColor(x, y) == colour;
    return found;
}

}  // namespace

TEST(DocumentPages, ALongReportIsPrintedToItsEnd) {
    QString html = "<html><body><h1>Report</h1>";
    for (int line = 0; line < 150; ++line) html += QString("<p>Observation %1</p>").arg(line);
    const DocumentPages report = DocumentPages::OfReport(
        html + "<table><tr><td bgcolor='#ff0000'>Verified by Dr. Lang</td></tr></table>");
    const int count = report.Count(a4);
    ASSERT_GT(count, 2);
    EXPECT_GT(report.Count({595, 421}), count) << "shorter pages, more of them";
    for (int page = 0; page < count; ++page) {
        EXPECT_GT(inkOn(report, page, Qt::black), 0) << page;
        // The red cell closes the report, so it must appear on the last page and on no earlier
        // one.
        EXPECT_EQ(inkOn(report, page, Qt::red) > 0, page == count - 1) << page;
    }
}

TEST(DocumentPages, ALinkIsAsDarkAsTheOtherTexts) {
    // The link is the only text on the page, so black pixels can come from nothing else.
    EXPECT_GT(inkOn(DocumentPages::OfReport("<p><a href='image'>US image</a></p>"), 0, Qt::black), 0);
}

TEST(DocumentPages, APdfDocumentKeepsItsPages) {
    QByteArray file;
    QBuffer buffer(&file);
    buffer.open(QIODevice::WriteOnly);
    QPdfWriter writer(&buffer);
    QPainter painter(&writer);
    for (const QColor colour : {Qt::red, Qt::blue, Qt::green}) {
        // The writer already starts on a first page, so a new one is needed only before blue and
        // green.
        if (colour != Qt::red) writer.newPage();
        painter.fillRect(QRect(1000, 1000, 3000, 3000), colour);
    }
    painter.end();
    const DocumentPages document = DocumentPages::OfPdf(file);
    ASSERT_EQ(document.Count(a4), 3);
    EXPECT_GT(inkOn(document, 1, Qt::blue), 1000);
    EXPECT_EQ(inkOn(document, 1, Qt::red), 0);
    // Data that is no PDF still counts as one page, not as none.
    EXPECT_EQ(DocumentPages::OfPdf("no document").Count(a4), 1);
}
