/*
 * Runs whole print jobs to a film printer program, to a PDF file and to the spooler folder, and
 * examines what arrives. The fixture fills its pages with white rectangles of known size, and Run
 * drives a job through its signals until it reports its end. Finished carries an empty text when
 * there is nothing to tell the user, otherwise the problem. The remaining tests cover refused
 * values, unreachable printers, leftovers of earlier jobs and cancelling.
 */
#include <poppler-qt6.h>

#include <QDir>
#include <QPrinter>

#include "PrintingInstallation.h"
#include "picture/RenderView.h"
#include "platform/Folders.h"
#include "printing/PrintJob.h"
#include "support/FreePort.h"
#include "support/PeerPrograms.h"
#include "ui/language/Language.h"

namespace {

// The white part of a page's middle: the image, when its window makes all of it white. The page's edges are
// left out, since they have letters and, on paper, margins.
QRect whiteIn(const QImage& page) {
    // The eighth of the width is cut off on all four sides, so the result is relative to the
    // cropped copy. Callers may use its width and height but not its position. The union is a
    // bounding box, so dark letters inside the white area do not shrink it.
    const int edge = page.width() / 8;
    const QImage picture = page.copy(page.rect().adjusted(edge, edge, -edge, -edge));
    QRect white;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (qGreen(picture.pixel(x, y)) > 200) white |= QRect(x, y, 1, 1);
    return white;
}

// Keeps the pages of a test and the failures reported while they are sent. The failures add up
// over several calls of Run within one test.
class PrintJobTest : public PrintingInstallation {
protected:
    // Adds white images of 100 x 75 mm, each with another pixel size and on its own page.
    void AddRulers() {
        for (const auto& [columns, rows] : {std::pair(200, 60), std::pair(125, 300), std::pair(1000, 750)}) {
            Phantom ruler(Phantom::CT);
            ruler.slices = 1;
            ruler.columns = columns;
            ruler.rows = rows;
            // The spacing makes up for the pixel count: 200 columns of 0.5 mm and 60 rows of 1.25
            // mm are again 100 x 75 mm. Pixels that are not square show whether both directions
            // are scaled on their own.
            ruler.columnSpacing = 100.0 / columns;
            ruler.rowSpacing = 75.0 / rows;
            Add(ruler);
            material.selection << material.shownImage;
        }
        pages.Fill(material, PrintScope::Selection);
        // The scope must be set before the windows, since it decides whether a window is kept for
        // the image or for its series. With the scope Series the image can stay empty. The window
        // lies far below the pixel values, which makes the whole image white.
        pages.changes.SetScope(TPrintScalingHelper::TScope::Series);
        for (const PrintEntry& entry : pages.Entries()) pages.changes.SetWindow({}, entry.series, {1, -5000});
        pages.style.realSize = true;
        // Everything but the white image has to be black or hidden, or whiteIn would measure it
        // too.
        pages.style.isBlack = pages.style.blackTiles = true;
        pages.style.showHeader = pages.style.showTexts = pages.style.showRuler = false;
    }
    QString Run(const PrintTarget& target) {
        PrintJob job(pages, target);
        // An empty text already means success, so a text that no job reports marks the time before
        // Finished. It is also what comes back if the waiting ends without a result.
        QString result = "still running";
        QObject::connect(&job, &PrintJob::Finished, &job, [&](const QString& problem) { result = problem; });
        QObject::connect(&job, &PrintJob::SendFailed, &job, [&](int page, const QString& reason) {
            failures << QString::number(page) + ": " + reason;
            // The first failure makes the list one long and asks for another try; the second makes
            // it two long and gives up.
            job.Retry(failures.size() < 2);
        });
        job.Start();
        EXPECT_TRUE(Until([&] { return result != "still running"; }));
        return result;
    }
    PrintTarget Film(int port) {
        PrintTarget target;
        target.kind = PrintTarget::Film;
        target.node = std::make_shared<TDCMNetClass>();
        target.node->IP = "127.0.0.1";
        target.node->Port = QString::number(port);
        target.node->SetLocalAET("TEST");
        target.node->SetRemoteAET("FILM");
        target.film.FilmSize = "14INX17IN";
        target.film.MediumType = "BLUE FILM";
        target.film.UseRequestedImageSize = true;
        // The width is taken from the page style at the time of the call, so a test that sets its
        // own millimetres must do so before it calls Film.
        target.film.RequestedImageSize = pages.style.millimetres.width();
        return target;
    }

    PrintPages pages;
    QStringList failures;
};

}  // namespace

TEST_F(PrintJobTest, AHundredMillimetresAreAHundredOnEveryFilm) {
    AddRulers();
    pages.style.millimetres = {345.6, 421.8};
    // About 4.05 pixels to the millimetre in both directions, so the tolerance of 0.5 mm below is
    // about two pixels.
    pages.style.pixels = {1400, 1700};
    const PrinterProgram printer(installation.path("printer"));
    ASSERT_EQ(Run(Film(printer.port())), "");
    const QDir films(installation.path("printer"));
    const QStringList files = films.entryList({"HG_*.dcm"}, QDir::Files, QDir::Time | QDir::Reversed);
    ASSERT_EQ(files.size(), 3);
    for (const QString& file : files) {
        const QImage picture = RenderView(StateOfFile({films.filePath(file), 1}), {}, ViewLayer::Picture);
        const QRect ruler = whiteIn(picture);
        // The scale comes from the width alone and is used for the height as well, so a film with
        // distorted pixels would fail too.
        const double millimetre = picture.width() / pages.style.millimetres.width();
        EXPECT_NEAR(ruler.width() / millimetre, 100, 0.5);
        EXPECT_NEAR(ruler.height() / millimetre, 75, 0.5);
    }
}

TEST_F(PrintJobTest, AHundredMillimetresAreAHundredOnEverySheet) {
    AddRulers();
    PrintTarget target;
    target.kind = PrintTarget::Paper;
    target.file = installation.path("pages.pdf");
    target.layout = QPageLayout(QPageSize(QPageSize::A4), QPageLayout::Portrait, {12, 12, 12, 12},
                                QPageLayout::Millimeter);
    pages.style.millimetres = target.layout.paintRect(QPageLayout::Millimeter).size();
    // A4 without its margins of 12 mm is 186 x 273 mm. 1200 and 1761 pixels are both about 6.45 to
    // the millimetre, which keeps the pixels square.
    pages.style.pixels = {1200, 1761};
    ASSERT_EQ(Run(target), "");
    EXPECT_EQ(Spooled(), QStringList()) << "printed pages do not stay";
    const auto document = Poppler::Document::load(target.file);
    ASSERT_TRUE(document);
    ASSERT_EQ(document->numPages(), 3);
    for (int page = 0; page < 3; ++page) {
        // Poppler gives page sizes in points, 72 to the inch: 595 / 72 * 25.4 is about 210 mm.
        EXPECT_NEAR(document->page(page)->pageSizeF().width() / 72 * 25.4, 210, 0.5);
        // 254 dots per inch are 10 per millimetre, hence the division by 10.0 below.
        const QImage sheet = document->page(page)->renderToImage(254, 254);
        const QRect ruler = whiteIn(sheet);
        EXPECT_NEAR(ruler.width() / 10.0, 100, 0.5) << page;
        EXPECT_NEAR(ruler.height() / 10.0, 75, 0.5) << page;
    }
}

TEST_F(PrintJobTest, AFilmThatDoesNotArriveIsAskedAboutAndTheOthersStay) {
    AddRulers();
    const FreePort nobody;
    // Giving up after SendFailed ends the job with an empty text, because the failure has already
    // been shown.
    EXPECT_EQ(Run(Film(nobody)), "") << "the user knows";
    ASSERT_EQ(failures.size(), 2) << "once more, then no more";
    EXPECT_TRUE(failures[0].startsWith("1: "));
}

TEST_F(PrintJobTest, AValueThatIsRefusedIsNamedAndNothingIsPrinted) {
    AddRulers();
    const PrinterProgram printer(installation.path("printer"));
    PrintTarget target = Film(printer.port());
    target.film.FilmSize = "A4";
    // A refused value ends the job through Finished and not through SendFailed, so no retry is
    // offered and the list of failures stays empty.
    EXPECT_TRUE(Run(target).contains("film size A4"));
    ASSERT_TRUE(ReadLanguageIni(Folders::languages() + "Deutsch.ini"));
    EXPECT_TRUE(Run(target).contains("Der Drucker lehnt einen Wert ab: Filmgröße A4"));
    // The language is shared by the whole program, so it has to be reset before other tests
    // compare English texts.
    ForgetLanguage();
    EXPECT_TRUE(failures.isEmpty()) << "asking again is no use";
    EXPECT_EQ(Spooled(), QStringList()) << "the page names the patient";
    EXPECT_EQ(QDir(installation.path("printer")).entryList({"HG_*.dcm"}).size(), 0);
}

TEST_F(PrintJobTest, PagesOfAnEarlierJobAreNeverPrinted) {
    AddRulers();
    // A target without any settings writes the pages as bitmaps into the spooler folder. The
    // second job has one page, so PrintOut1 and PrintOut2 must have been removed and not merely
    // left unwritten.
    ASSERT_EQ(Run({}), "");
    EXPECT_EQ(Spooled(), (QStringList{"PrintOut0.bmp", "PrintOut1.bmp", "PrintOut2.bmp"}));
    pages.Fill(material, PrintScope::Image);
    ASSERT_EQ(Run({}), "");
    EXPECT_EQ(Spooled(), QStringList("PrintOut0.bmp"));

    // A page that cannot be saved ends the job.
    QDir(Info().SpoolerDir()).removeRecursively();
    // A plain file takes the place of the folder, so the folder cannot be created. The last
    // character, the separator, is cut off to get a file name.
    QFile blocker(Info().SpoolerDir().chopped(1));
    ASSERT_TRUE(blocker.open(QIODevice::WriteOnly));
    EXPECT_TRUE(Run({}).startsWith("This folder cannot be created:"));
}

TEST_F(PrintJobTest, ACancelledJobPrintsNothing) {
    AddRulers();
    PrintTarget target;
    target.kind = PrintTarget::Paper;
    target.file = installation.path("pages.pdf");
    PrintJob job(pages, target);
    QString result;
    QObject::connect(&job, &PrintJob::Finished, &job, [&](const QString& problem) { result = problem; });
    QObject::connect(&job, &PrintJob::Progress, &job, [&](int page) {
        // Cancels from inside the job's own signal, when one page has already been dealt with.
        // Even so no file may be left behind.
        if (page == 2) job.Cancel();
    });
    job.Start();
    // Unlike in Run, an empty result means that the job is still going, which works here because
    // cancelling reports a text.
    ASSERT_TRUE(Until([&] { return !result.isEmpty(); }));
    EXPECT_EQ(result, "Cancelled");
    EXPECT_FALSE(QFile::exists(target.file));

    target.file.clear();
    target.name = "No such printer";
    EXPECT_EQ(Run(target), "There is no printer of this name.");
}
