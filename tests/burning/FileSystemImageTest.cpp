/*
 * Builds disc images from temporary folders and checks them from outside: 7zip, diff and udfinfo
 * read what was written, while the last two tests watch how errors are told. Data goes from a
 * SourceFolder through imageOf, which gives an ImageStream, then through save into a file that
 * outputOf or SourceFolder::expectOn hands to a program. The stream still needs the source files
 * when it is read, so the SourceFolder has to outlive it.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "SourceFolder.h"
#include "burning/image/FileSystemImage.h"

using Burning::FileSystemImage;
using Burning::ImageStream;

namespace {

constexpr std::uint32_t allSystems =
    FileSystemImage::Udf | FileSystemImage::Iso9660 | FileSystemImage::Joliet;

// Lists the top level alone, since addTree takes a folder with what is below it. The result stays
// usable after the local FileSystemImage is gone.
std::unique_ptr<ImageStream> imageOf(const SourceFolder& source, std::uint32_t fileSystems = allSystems) {
    FileSystemImage image(fileSystems, u"Größe 1", "Tessaro");
    const QDir folder(source.path());
    for (const QFileInfo& entry : folder.entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot))
        entry.isDir() ? image.addTree(entry.filePath().toStdString())
                      : image.addFile(entry.filePath().toStdString());
    return image.createResult();
}

/// Writes the image's first blocks into a file of the image's full length.
void save(ImageStream& image, std::uint32_t blocks, const QString& name) {
    constexpr std::uint32_t atOnce = 100;
    std::vector<std::byte> data(atOnce * disc::blockSize);
    std::ofstream file(name.toStdString(), std::ios::binary);
    for (std::uint32_t block = 0; block < blocks; block += atOnce) {
        const std::uint32_t count = std::min(atOnce, blocks - block);
        ASSERT_EQ(image.read(data.data(), count), disc::succeeded);
        file.write(reinterpret_cast<const char*>(data.data()), std::streamsize(count) * disc::blockSize);
    }
    file.close();
    // When just the first blocks were written, this lengthens the file with zeros that need not
    // take space on the disk. A failed assertion leaves this function alone; the calling test goes
    // on.
    ASSERT_TRUE(QFile::resize(name, qint64(image.blocks()) * disc::blockSize));
}

QString outputOf(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LC_ALL", "C.UTF-8");  // otherwise the programs know ASCII names only
    process.setProcessEnvironment(environment);
    process.start(program, arguments);
    process.waitForFinished(-1);
    return QString::fromUtf8(process.readAll());
}

}  // namespace

TEST(FileSystemImageTest, otherProgramsReadEveryFile) {
    const SourceFolder source;
    source.add("DICOMDIR", "directory");
    source.add("empty", "");
    source.add("Ärzte und Ämter.txt", "eight bits");
    source.add("日本語/患者.txt", "sixteen bits");
    // These two names differ behind the eighth character, where a short ISO 9660 name would
    // already be cut.
    source.add("long name 1.html", "1");
    source.add("long name 2.html", "2");
    source.add("one block", QByteArray(2048, 'x'));
    source.add("a byte more", QByteArray(2049, 'x'));
    QDir(source.path()).mkpath("a folder/without files");
    for (int file = 0; file < 300; ++file)  // so many that a folder's list fills several blocks
        source.add(QString("DICOM/P00001/S00001/I%1").arg(file, 7, 10, QChar('0')), QByteArray::number(file));

    const QTemporaryDir folder;
    const QString file = folder.filePath("image");
    const auto image = imageOf(source);
    save(*image, image->blocks(), file);
    source.expectOn(file, "udf");
    source.expectOn(file, "iso");

    // The 308 files are the eight added singly and the 300 of the loop. The seven folders are the
    // root, 日本語, "a folder", "without files", DICOM, P00001 and S00001.
    const QString facts = outputOf("udfinfo", {file});
    EXPECT_FALSE(facts.contains("warning", Qt::CaseInsensitive)) << qPrintable(facts);
    for (const char* fact :
         {"label=Größe 1\n", "numfiles=308\n", "numdirs=7\n", "udfrev=1.02\n", "integrity=closed\n"})
        EXPECT_TRUE(facts.contains(QString::fromUtf8(fact))) << fact << qPrintable(facts);
}

TEST(FileSystemImageTest, importStationsFindTheShortNamesOfDicom) {
    const SourceFolder source;
    source.add("DICOMDIR", "directory");
    source.add("DICOM/I0000001", "image");
    source.add("report 1.htm", "1");
    source.add("report 2.htm", "2");
    const QTemporaryDir folder;
    // With Joliet in the image, 7zip would show its long names instead.
    const auto image = imageOf(source, FileSystemImage::Udf | FileSystemImage::Iso9660);
    save(*image, image->blocks(), folder.filePath("image"));
    const QString names = outputOf(sevenZip(), {"l", "-tiso", folder.filePath("image")});
    for (const char* name : {" DICOMDIR\n", " DICOM/I0000001\n", " REPORT_1.HTM\n", " REPORT_2.HTM\n"})
        EXPECT_TRUE(names.contains(name)) << name << qPrintable(names);
}

TEST(FileSystemImageTest, filesAboveFourGibibytesKeepTheirSize) {
    const SourceFolder source;
    // More than twice 4 GiB: cut to 32 bits, this size would read 410065409.
    const qint64 size = 9'000'000'001;
    source.addZeros("large", size);
    source.add("small", "behind it");
    const QTemporaryDir folder;
    const auto image = imageOf(source);
    save(*image, image->leadingBlocks(), folder.filePath("image"));
    for (const char* fileSystem : {"-tudf", "-tiso"}) {
        // The check includes the line break before "Size", as "Packed Size" would match otherwise.
        const QString facts = outputOf(sevenZip(), {"l", "-slt", fileSystem, folder.filePath("image")});
        EXPECT_TRUE(facts.contains(QString("\nSize = %1\n").arg(size))) << fileSystem << qPrintable(facts);
    }
}

TEST(FileSystemImageTest, aFileThatChangesMeanwhileEndsTheImageWithItsName) {
    // Both new lengths still take three blocks of 2048 bytes, just like the 5000 before, so the
    // number of blocks cannot give the change away.
    const auto change = [](const QString& file, int kind) {
        if (kind == 0) return QFile::remove(file);
        return QFile::resize(file, kind == 1 ? 4999 : 5001);
    };
    for (int kind = 0; kind < 3; ++kind) {
        const SourceFolder source;
        source.add("folder/file", QByteArray(5000, 'x'));
        const auto image = imageOf(source);
        ASSERT_TRUE(change(source.path("folder/file"), kind));
        std::vector<std::byte> data(std::size_t(image->blocks()) * disc::blockSize);
        EXPECT_EQ(image->read(data.data(), image->blocks()), disc::sourceUnreadable) << kind;
        EXPECT_EQ(image->unreadableFile(), source.path("folder/file").toStdString());
    }
}

TEST(FileSystemImageTest, tellsTheNameThatHasNoRoom) {
    const SourceFolder source;
    // The name has 250 bytes in UTF-8, which Linux accepts as a file name. With 16 bits per
    // character it needs 300, but UDF keeps the length of a name in one byte.
    const QString name = QString(100, 'x') + QString(50, QChar(0x65E5));
    source.add(name, "");
    try {
        imageOf(source);
        FAIL();
    } catch (const std::length_error& error) {
        EXPECT_TRUE(QString(error.what()).contains(name));
    }
}
