/*
 * Checks what the writer puts into buffers and files. Small headers are compared byte by byte with
 * datasets built by DatasetBytes, while whole files are read again or given to dcmdump from DCMTK.
 * The last test makes saving fail and looks at what is left on disk.
 */
#include <gtest/gtest.h>

#include <QProcess>
#include <QRegularExpression>

#include "DatasetBytes.h"
#include "dicom/DcmHdrObj.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

QByteArray saved(const TdcmHdrObj& header) {
    return header.SaveToBuffer();
}

// The complaints of DCMTK about the file. Empty for a sound one.
QByteArray complaints(const QString& file) {
    QProcess program;
    program.start("dcmdump", {file});
    program.waitForFinished();
    return program.readAllStandardError();
}

// The dump without the parts that describe the file's form: the lengths of sequences and of the meta
// information.
QStringList elementsOf(const TdcmHdrObj& header) {
    QStringList lines;
    header.FillStringList(lines);
    lines.removeIf([](const QString& line) { return line.startsWith("0002,"); });
    return lines.replaceInStrings(QRegularExpression("=Sequence with .*"), "");
}

}  // namespace

TEST(Writer, EncodesEachKindOfValue) {
    // Each case gives the text of a value and the bytes expected for it. For "SS" the text -5\3
    // becomes FB FF 03 00, two bytes for each number. An empty "US" is written as a zero, and of
    // 1.5\x only the 1.5 remains. Values of odd length are filled up to an even one: "CS" with a
    // blank, "UI" and "OB" with a zero byte.
    const struct {
        TTagArray tag;
        const char* vr;
        QByteArray value, bytes;
    } cases[] = {
        {{0x0028, 0x0010},
         "US",
         "1\\2\\3",
         DatasetBytes().add(0x00280010, "US", QByteArray("\1\0\2\0\3\0", 6)).bytes()},
        {{0x0028, 0x0106},
         "SS",
         "-5\\3",
         DatasetBytes().add(0x00280106, "SS", QByteArray("\xFB\xFF\3\0", 4)).bytes()},
        {{0x0028, 0x0010}, "US", "", DatasetBytes().add(0x00280010, "US", QByteArray("\0\0", 2)).bytes()},
        {{0x0018, 0x9073},
         "FD",
         "1.5\\x",
         DatasetBytes().add(0x00189073, "FD", QByteArray("\0\0\0\0\0\0\xF8\x3F", 8)).bytes()},
        {{0x0008, 0x0018}, "UI", "1.2", DatasetBytes().add(0x00080018, "UI", QByteArray("1.2\0", 4)).bytes()},
        {{0x0008, 0x0060}, "CS", "DOC", DatasetBytes().add(0x00080060, "CS", "DOC ").bytes()},
        {{0x0009, 0x1001},
         "OB",
         QByteArray("\1\2\3"),
         DatasetBytes().add(0x00091001, "OB", QByteArray("\1\2\3\0", 4)).bytes()},
        {{0x0028, 0x0009},
         "AT",
         "0018,1063",
         DatasetBytes().add(0x00280009, "AT", QByteArray("\x18\0\x63\x10", 4)).bytes()},
        // A value that is too long for the short form is written as "UN", with a long length.
        {{0x0010, 0x4000},
         "LT",
         QByteArray(70000, 'x'),
         DatasetBytes().add(0x00104000, "UN", QByteArray(70000, 'x')).bytes()},
    };
    for (const auto& c : cases) {
        TdcmHdrObj header;
        header.AddTag(c.tag, c.value, c.vr);
        EXPECT_EQ(saved(header), c.bytes) << c.vr;
        // The length is asked for separately and has to agree with the bytes written, including
        // padding and the longer header of "UN".
        EXPECT_EQ(header.GetDatasetLength(), c.bytes.size()) << c.vr;
    }
}

TEST(Writer, LeavesOutEmptyItemsAndGroupLengths) {
    TdcmHdrObj header;
    // A group length would be wrong as soon as an element of its group changes, so it is not
    // written.
    header.AddTag(0x0008, 0x0000, "100");
    TdcmHdrObj* sequence = header.AddSequence({0x0008, 0x1140});
    // The first item stays empty and must not appear in the output. Only the second one, with the
    // modality, is expected below.
    sequence->AddItem();
    sequence->AddItem()->AddTag(0x0008, 0x0060, "CT");
    EXPECT_EQ(saved(header), DatasetBytes()
                                 .add(0x00081140, "SQ", {}, DatasetBytes::Undefined)
                                 .item()
                                 .add(0x00080060, "CS", "CT")
                                 .endItem()
                                 .endSequence()
                                 .bytes());
}

TEST(Writer, WritesFilesThatOthersRead) {
    const TestInstallation installation;
    TdcmHdrObj header;
    header.SetWriteWithPreamble(true);
    header.AddTag(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.11.1");
    header.AddTag(0x0008, 0x0018, "1.2.3.4");
    // The syntax of the file that the elements came from.
    header.AddTag(0x0002, 0x0010, "1.2.840.10008.1.2.4.70");
    header.AddTag(0x0008, 0x0005, "ISO_IR 192");
    header.AddTagUnicode({0x0010, 0x0010}, QString::fromUtf8("Müller^Änne"), "ISO_IR 192");
    // The short form has 16 bits for the length, so 65535 bytes at most. The 70000 letters go out
    // as "UN" and must come back in full.
    header.AddTag({0x0010, 0x4000}, QByteArray(70000, 'x'));
    // The creator comes along with the private element, because the reader needs it to turn the
    // value back into the number 1.
    header.AddTag({0x0071, 0x0010}, "ORV_TESSARO");
    header.AddTag({0x0071, 0x0090}, "1");
    const QString file = installation.path("state.dcm");
    ASSERT_TRUE(header.SaveAsDicom(file));
    EXPECT_EQ(complaints(file), "");

    const TdcmHdrObj read(file);
    // Nobody set this meta element. The writer takes it from the SOP instance UID in (0008,0018).
    EXPECT_EQ(read.ReadTagValue(0x0002, 0x0003), "1.2.3.4");
    EXPECT_EQ(read.ReadTagValue(0x0002, 0x0010), "1.2.840.10008.1.2.1");
    EXPECT_EQ(read.ReadTagValue(0x0010, 0x0010), QString::fromUtf8("Müller^Änne"));
    EXPECT_EQ(read.ReadTagValue(0x0010, 0x4000).size(), 70000);
    EXPECT_EQ(read.ReadTagValue(0x0071, 0x0090), "1");
}

TEST(Writer, KeepsEveryElementOfAnImage) {
    const TestInstallation installation;
    Phantom phantom(Phantom::EnhancedMR);
    TdcmHdrObj image;
    // Has to be set before SetFileName, which reads the file at once.
    image.SetReadPixelData(true);
    image.SetFileName(phantom.write(installation.path("series"))[0]);
    image.SetWriteWithPreamble(true);
    const QString copy = installation.path("copy.dcm");
    ASSERT_TRUE(image.WriteDCMHeader(copy, true));
    TdcmHdrObj again;
    again.SetReadPixelData(true);
    again.SetFileName(copy);
    EXPECT_EQ(elementsOf(again), elementsOf(image));
    // Compared on its own as raw bytes, since the list of lines is made for reading and is no
    // proof that all pixels are equal.
    EXPECT_EQ(again.ReadTagValueAsANSIString({0x7FE0, 0x0010}),
              image.ReadTagValueAsANSIString({0x7FE0, 0x0010}));
}

TEST(Writer, RefusesWhatItCannotWriteAndKeepsTheFormerFile) {
    const TestInstallation installation;
    const QString file = installation.path("kept.dcm");
    TdcmHdrObj header;
    header.AddTag(0x0008, 0x0060, "CT");
    ASSERT_TRUE(header.SaveAsDicom(file));

    // Adding the value succeeds, and only saving finds that it cannot be encoded as "US". By then
    // the former file must not have been touched, so its modality is read again below.
    header.AddTag({0x0028, 0x0010}, "many");  // no number
    EXPECT_FALSE(header.SaveAsDicom(file));
    EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(0x0008, 0x0060), "CT");
    EXPECT_FALSE(header.SaveAsDicom(installation.path("no/such/folder.dcm")));

    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    // RLE, a compressed syntax. WriteDCMHeader refuses to write such an image here, while
    // SaveAsDicom succeeds with the same object.
    phantom.transferSyntax = "1.2.840.10008.1.2.5";
    const TdcmHdrObj compressed(phantom.write(installation.path("rle"))[0]);
    EXPECT_FALSE(compressed.WriteDCMHeader(installation.path("picture.dcm"), true));
    EXPECT_TRUE(compressed.SaveAsDicom(installation.path("header.dcm")));
}
