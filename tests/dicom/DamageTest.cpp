// Files that are damaged at random, and files beyond all usual sizes: no crash, no hang, no runaway memory.
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>
#include <random>

#include "DatasetBytes.h"
#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "dicom/DcmDirObj.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// Reads a file in all the ways in which the viewer does.
void use(const QByteArray& image) {
    // The results of reading are ignored, since damaged bytes may well be refused. What counts is
    // that each call returns.
    TdcmHdrObj header;
    header.SetReadPixelData(true);
    header.ReadBuffer(image);
    QStringList lines;
    header.FillStringList(lines);
    header.Frames();
    // Frame 2 may be missing or cut off in a damaged file, and reading it must still come back.
    if (!header.NeedsToolkitForPixels()) header.ReadFrame(2);
    try {
        // The length that is worked out beforehand must match the bytes that are really written,
        // even for a dataset that was read from damage.
        EXPECT_EQ(header.SaveToBuffer().size(), header.GetDatasetLength());
    } catch (const Error&) {  // a value that its VR cannot hold
    }
}

// Damages some bytes at random, in the same way in every run.
QByteArray damaged(QByteArray bytes, std::mt19937& random) {
    // Gives a number from 0 to limit - 1. The limit must not be 0, so the bytes to damage must not
    // be empty.
    const auto number = [&](qsizetype limit) { return qsizetype(random() % quint64(limit)); };
    for (qsizetype changes = 1 + number(6); changes > 0; --changes) {
        // Changes fall within the first 4000 bytes, where tags and lengths are dense. Spread over
        // the whole file, most would hit pixels and test little.
        const qsizetype header = std::min<qsizetype>(bytes.size(), 4000);
        // One change in three writes 0xFF, which makes lengths huge or, four in a row, undefined.
        // The others write a random byte.
        bytes[number(header)] = number(3) ? char(random()) : char(0xFF);
    }
    // One file in four is also cut off at a random place, possibly down to nothing.
    return number(4) ? bytes : bytes.left(number(bytes.size()));
}

// Keeps the log silent for the length of a scope, as damaged files would flood it. The end of the
// scope sets the debugger as destination, whatever was set before.
class QuietLog {
public:
    QuietLog() { TLogger::getInstance()->SetLogDestination(0); }
    ~QuietLog() { TLogger::getInstance()->SetLogDestination(TLogger::ToDebugger); }
};

}  // namespace

// Apart from the length check in use(), the test passes by reaching its end. Five transfer
// syntaxes, two kinds of image and 200 rounds make 2000 damaged files.
TEST(Damage, EndsNothing) {
    const QTemporaryDir folder;
    const QuietLog quiet;
    // The fixed seed makes a failure repeatable. The generator is handed on by reference, so every
    // round damages the file in a new way.
    std::mt19937 random(20240131);
    for (const char* syntax : {"1.2.840.10008.1.2.1", "1.2.840.10008.1.2", "1.2.840.10008.1.2.2",
                               "1.2.840.10008.1.2.1.99", "1.2.840.10008.1.2.5"})
        for (const Phantom::Kind kind : {Phantom::Ultrasound, Phantom::EnhancedMR}) {
            Phantom phantom(kind);
            // Small images keep the rounds quick and give the header a larger share of the file.
            // The marker moves along to stay inside the 16 by 16 pixels.
            phantom.columns = phantom.rows = 16;
            phantom.markerRow = phantom.markerColumn = 8;
            phantom.transferSyntax = syntax;
            const QByteArray sound = contentOf(phantom.write(folder.path())[0]);
            for (int i = 0; i < 200; ++i) use(damaged(sound, random));
        }
}

// Damages a sound DICOMDIR 300 times, then walks through whatever could be read and writes it
// again.
TEST(Damage, OfADirectoryEndsNothing) {
    const TestInstallation installation;
    const QuietLog quiet;
    TdcmDirObj directory;
    for (const QString& file : Phantom(Phantom::CT).write(installation.path("ct"))) {
        TdcmHdrObj header(file);
        directory.AddDatasetToDir(header, QFileInfo(file).completeBaseName());
    }
    const QString name = installation.path("DICOMDIR");
    ASSERT_TRUE(directory.WriteToFile(name));
    const QByteArray sound = contentOf(name);
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        WriteFile(name, damaged(sound, random));
        TdcmDirObj read;
        // The result is ignored on purpose: after a failed load, too, the object must bear being
        // walked through and written.
        read.LoadFromFile(name);
        for (const QString& patient : read.GetListOfPatIDs())
            for (const QString& study : read.GetListOfStudyUIDs(patient))
                read.GetStudyLevelTags(patient, study, true);
        read.WriteToFile(installation.path("again"));
    }
}

// The pixels lie behind 3 GB of emptiness that takes no room on the disc.
TEST(LargeFiles, AreReadBeyondTwoGigabytes) {
    const QTemporaryDir folder;
    constexpr qint64 frames = 3000, rows = 1000, columns = 1000;
    // Takes the two low bytes of the int, which come first in memory on a little-endian machine,
    // as the explicit little-endian dataset needs them.
    const auto number = [](int value) { return QByteArray(reinterpret_cast<const char*>(&value), 2); };
    // The pixel element claims 3000 * 1000 * 1000 = 3,000,000,000 bytes but brings none. This is
    // above the limit of a signed 32-bit number and still fits the unsigned length field. It must
    // come last, as the pixels follow directly behind these bytes.
    const QByteArray start = DatasetBytes()
                                 .add(0x00080060, "CS", "OT")
                                 .add(0x00280002, "US", number(1))
                                 .add(0x00280004, "CS", "MONOCHROME2 ")
                                 .add(0x00280008, "IS", QByteArray::number(frames))
                                 .add(0x00280010, "US", number(rows))
                                 .add(0x00280011, "US", number(columns))
                                 .add(0x00280100, "US", number(8))
                                 .add(0x00280101, "US", number(8))
                                 .add(0x00280102, "US", number(7))
                                 .add(0x00280103, "US", number(0))
                                 .add(0x7FE00010, "OB", {}, frames * rows * columns)
                                 .bytes();
    QFile file(folder.filePath("large"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(start);
    // Enlarging the file writes no data, so a file system with sparse files stores next to
    // nothing, and the gap reads as zeros.
    ASSERT_TRUE(file.resize(start.size() + frames * rows * columns));
    // The last byte of the file is the last pixel of the last frame. It is set to 0x2A, which is
    // 42.
    file.seek(file.size() - 1);
    file.write("\x2A");
    file.close();

    TdcmHdrObj header;
    header.SetReadPixelData(true);  // has no effect on so many pixels
    header.SetFileName(file.fileName());
    EXPECT_EQ(header.ImageSize(), frames * rows * columns);
    // Frames count from 1, so the number of frames names the last one. It starts 2,999,000,000
    // bytes behind the start of the pixels, where a 32-bit offset would have overflowed.
    const PixelFramePtr last = header.ReadFrame(int(frames));
    ASSERT_NE(last, nullptr);
    EXPECT_EQ(last->value(columns - 1, rows - 1), 42);
    // The first pixel lies in the gap, so a frame read from the right place has zero here and 42
    // only at its end.
    EXPECT_EQ(last->value(0, 0), 0);
}
