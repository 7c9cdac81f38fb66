/*
 * Films generated pictures with AviWriter and lets ffprobe and ffmpeg read the result, so a film
 * passes when an independent decoder agrees on its size, rate, frame count and colours. The same
 * generated pictures serve as input and as reference. A second test leaves a film unfinished and
 * looks at what remains on disk.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QProcess>

#include "core/Error.h"
#include "core/Files.h"
#include "movie/AviWriter.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

namespace {

// A picture that is red above and blue below, and brighter with each frame.
QImage picture(int frame) {
    QImage image(64, 48, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, y < 24 ? qRgb(120 + 40 * frame, 0, 0) : qRgb(0, 0, 120 + 40 * frame));
    return image;
}

// A program that cannot be started yields empty output, so a missing ffprobe shows up as a failed
// comparison.
QByteArray run(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.start(program, arguments);
    process.waitForFinished();
    return process.readAllStandardOutput();
}

// A decoded frame of the file, as a player would show it.
QImage frameOf(const QString& file, int frame, const QString& target) {
    // The backslash keeps ffmpeg from reading the comma as the start of another filter. Frames
    // count from 0.
    run("ffmpeg", {"-y", "-loglevel", "error", "-i", file, "-vf", QString("select=eq(n\\,%1)").arg(frame),
                   "-frames:v", "1", target});
    return QImage(target);
}

}  // namespace

TEST(AviWriter, FilmsOfAllCompressorsPlay) {
    const TestInstallation folder;
    for (const auto compressor : {AviWriter::Uncompressed, AviWriter::Cinepak, AviWriter::Video1})
        for (const bool grey : {false, true}) {
            ASSERT_TRUE(AviWriter::IsAvailable(compressor));
            const QString file = folder.path("film.avi");
            // 40 is the duration of a frame in milliseconds: 1000 / 40 gives the 25/1 that ffprobe
            // reports.
            AviWriter writer(file, {{64, 48}, 40, compressor, grey});
            for (int frame = 0; frame < 3; ++frame) writer.Add(picture(frame));
            writer.Finish();

            const QByteArray facts =
                run("ffprobe", {"-v", "error", "-count_frames", "-show_entries",
                                "stream=width,height,r_frame_rate,nb_read_frames", "-of", "csv=p=0", file});
            EXPECT_EQ(facts.trimmed(), "64,48,25/1,3") << compressor;
            const QImage shown = frameOf(file, 2, folder.path("frame.png"));
            ASSERT_FALSE(shown.isNull());
            const QImage expected = grey ? picture(2).convertToFormat(QImage::Format_Grayscale8) : picture(2);
            // One row from each half, so a film that is stored upside down fails. The tolerance of
            // 12 leaves room for lossy compressors.
            for (const int y : {10, 40}) {
                EXPECT_NEAR(qRed(shown.pixel(30, y)), qRed(expected.pixel(30, y)), 12) << compressor << grey;
                EXPECT_NEAR(qBlue(shown.pixel(30, y)), qBlue(expected.pixel(30, y)), 12)
                    << compressor << grey;
            }
        }
}

TEST(AviWriter, AFilmThatIsNotFinishedLeavesTheFormerOne) {
    const TestInstallation folder;
    WriteFile(folder.path("film.avi"), "an older film");
    {
        // The block ends without Finish(), so the destructor has to discard the new film.
        AviWriter writer(folder.path("film.avi"), {{64, 48}, 2500, AviWriter::Uncompressed, false});
        writer.Add(picture(0));
    }
    EXPECT_EQ(contentOf(folder.path("film.avi")), "an older film");
    EXPECT_FALSE(QFile::exists(folder.path("film.avi.part")));
    EXPECT_THROW(AviWriter(folder.path("missing/film.avi"), {{64, 48}, 40, AviWriter::Uncompressed, false}),
                 Error);
}
