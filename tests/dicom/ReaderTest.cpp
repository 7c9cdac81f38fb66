// Reading files: the forms that devices write, damage, and files that mean harm.
#include <gtest/gtest.h>

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>

#include "DatasetBytes.h"
#include "dicom/DcmHdrObj.h"
#include "support/Phantom.h"

namespace {

// The dump without the parts that depend on the form of the file: meta information, lengths of sequences,
// pixels.
std::string dumpOf(TdcmHdrObj& header) {
    // This removes the pixels from the caller's own header, not from a copy. A test that asks for
    // the pixel element or counts elements has to do so before it calls this function.
    header.DeleteTag(0x7FE0, 0x0010);
    QStringList lines;
    header.FillStringList(lines);
    lines.removeIf([](const QString& line) { return line.startsWith("0002,"); });
    // Sequence lines lose everything from the equals sign on, because the same sequence can be
    // stored with a defined or an undefined length and would then be described differently.
    return lines.replaceInStrings(QRegularExpression("=.*equence with .*"), "").join('\n').toStdString();
}

}  // namespace

TEST(Reader, SeesTheSameInEveryTransferSyntax) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::EnhancedMR);
    phantom.slices = 3;
    phantom.patientName = QString::fromUtf8("Müller^Änne");
    TdcmHdrObj plain(phantom.write(folder.filePath("plain"))[0]);
    ASSERT_TRUE(plain.IsValid());
    EXPECT_EQ(plain.ReadTagValue(0x0010, 0x0010), phantom.patientName);
    // Two empty dumps would also be equal, so the reference has to be of a reasonable size before
    // the comparisons below mean anything.
    EXPECT_GT(dumpOf(plain).size(), 5000u);

    // In this order: implicit little endian, explicit big endian, deflated and RLE. Each file is
    // written from the same phantom into a folder named after its syntax, so only the encoding
    // differs from the plain file.
    for (const char* syntax :
         {"1.2.840.10008.1.2", "1.2.840.10008.1.2.2", "1.2.840.10008.1.2.1.99", "1.2.840.10008.1.2.5"}) {
        phantom.transferSyntax = syntax;
        TdcmHdrObj other(phantom.write(folder.filePath(syntax))[0]);
        // This check has to come before dumpOf, which deletes the pixel element.
        EXPECT_TRUE(other.TagExists({0x7FE0, 0x0010})) << syntax;
        EXPECT_EQ(dumpOf(other), dumpOf(plain)) << syntax;
    }
}

TEST(Reader, NeedsNeitherPreambleNorMetaInformation) {
    const QTemporaryDir folder;
    const QByteArray file = contentOf(Phantom(Phantom::CT).write(folder.path())[0]);
    // The bytes 08 00 05 00 are the tag (0008,0005) in little endian order. Cutting there drops
    // the preamble and the meta information and leaves a bare dataset.
    const QByteArray dataset = file.mid(file.indexOf(QByteArray("\x08\x00\x05\x00", 4)));
    TdcmHdrObj whole, withoutPreamble, bare;
    whole.ReadBuffer(file);
    // The preamble is 128 bytes long, so this buffer begins with the letters DICM.
    withoutPreamble.ReadBuffer(file.mid(128));
    bare.ReadBuffer(dataset);
    EXPECT_GT(whole.TagCount(), 40);
    EXPECT_EQ(dumpOf(withoutPreamble), dumpOf(whole));
    EXPECT_EQ(dumpOf(bare), dumpOf(whole));
    EXPECT_TRUE(whole.HasMetaHeader());
    EXPECT_FALSE(bare.HasMetaHeader());
}

TEST(Reader, TrustsTheElementsMoreThanTheTransferSyntax) {
    const QByteArray implicit = DatasetBytes(DatasetBytes::Implicit).add(0x00080060, "CS", "MR").bytes();
    const QByteArray explicitBytes = DatasetBytes().add(0x00080060, "CS", "MR").bytes();
    const QByteArray big = DatasetBytes(DatasetBytes::BigEndian).add(0x00080060, "CS", "MR").bytes();
    // Three encodings meet three declared syntaxes. Of the nine pairs three agree and six
    // contradict each other, and the value has to be read in all of them.
    for (const QByteArray& dataset : {implicit, explicitBytes, big})
        for (const char* syntax : {"1.2.840.10008.1.2", "1.2.840.10008.1.2.1", "1.2.840.10008.1.2.2"}) {
            TdcmHdrObj header;
            // The meta element is written in explicit form whatever follows it, so the reader has
            // to find out the encoding of the dataset anew behind group 0002.
            header.ReadBuffer(DatasetBytes().add(0x00020010, "UI", syntax).bytes() + dataset);
            EXPECT_EQ(header.ReadTagValue(0x0008, 0x0060), "MR") << syntax;
        }
}

TEST(Reader, TurnsNumbersIntoTexts) {
    TdcmHdrObj header;
    // All values are little endian. 00 02 is 0x0200 = 512, FB FF is 0xFFFB = -5 as a signed
    // number, and 18 00 63 10 is the tag 0018,1063. Several values in one element are joined by a
    // backslash.
    header.ReadBuffer(DatasetBytes()
                          .add(0x00080060, "CS", "MR")
                          .add(0x00280009, "AT", QByteArray("\x18\x00\x63\x10\x18\x00\x65\x10", 8))
                          .add(0x00280010, "US", QByteArray("\x00\x02", 2))
                          .add(0x00280106, "SS", QByteArray("\xFB\xFF\x03\x00", 4))
                          .add(0x00189073, "FD", QByteArray("\x00\x00\x00\x00\x00\x00\xF8\x3F", 8))
                          .add(0x00189074, "FL", QByteArray("\xCD\xCC\xCC\x3D", 4))
                          .add(0x00189075, "FL", "abc")
                          .bytes());
    EXPECT_EQ(header.ReadTagValue(0x0028, 0x0009), "0018,1063\\0018,1065");
    EXPECT_EQ(header.ReadTagValue(0x0028, 0x0010), "512");
    EXPECT_EQ(header.ReadTagValue(0x0028, 0x0106), "-5\\3");
    EXPECT_EQ(header.ReadTagValue(0x0018, 0x9073), "1.5");
    // CD CC CC 3D is the float nearest to 0.1. The text has to be the short form, not the digits
    // that appear when the float is widened to a double.
    EXPECT_EQ(header.ReadTagValue(0x0018, 0x9074), "0.1");
    // Three letters given as a float do not yield a number, and the value reads as an empty text.
    EXPECT_EQ(header.ReadTagValue(0x0018, 0x9075), "");
}

TEST(Reader, FindsSequencesInEveryForm) {
    const QByteArray element = DatasetBytes().add(0x00080100, "SH", "A1").bytes();
    const QByteArray implicitElement =
        DatasetBytes(DatasetBytes::Implicit).add(0x00080100, "SH", "A1").bytes();
    // Puts an item header with the exact length in front of the content, so no end marks are
    // needed.
    const auto defined = [](const QByteArray& content) {
        return DatasetBytes().item(quint32(content.size())).bytes() + content;
    };
    // Here neither the item nor the sequence tells its length, so the reader has to rely on the
    // two end marks.
    const QByteArray undefined =
        DatasetBytes().item().bytes() + element + DatasetBytes().endItem().endSequence().bytes();
    // The same item with the code A1 in four encodings. In the two "UN" cases the reader has to
    // recognise the sequence by itself and also find out whether its content is implicit or
    // explicit.
    const struct {
        const char* what;
        QByteArray bytes;
    } cases[] = {
        {"defined lengths", DatasetBytes().add(0x00081032, "SQ", defined(element)).bytes()},
        {"undefined lengths",
         DatasetBytes().add(0x00081032, "SQ", undefined, DatasetBytes::Undefined).bytes()},
        {"unknown VR, implicit content",
         DatasetBytes().add(0x00081032, "UN", defined(implicitElement)).bytes()},
        {"unknown VR, explicit content", DatasetBytes().add(0x00081032, "UN", defined(element)).bytes()},
    };
    for (const auto& c : cases) {
        TdcmHdrObj header;
        // The element behind the sequence shows that the reader stopped at the right byte. If it
        // read too little or too much, the ID would be lost.
        header.ReadBuffer(c.bytes + DatasetBytes().add(0x00100020, "LO", "ID").bytes());
        // Items are counted from 1.
        const TdcmHdrObj* item = header.GetSubSequenceItem({0x0008, 0x1032}, 1);
        ASSERT_NE(item, nullptr) << c.what;
        EXPECT_EQ(item->ReadTagValue(0x0008, 0x0100), "A1") << c.what;
        EXPECT_EQ(header.ReadTagValue(0x0010, 0x0020), "ID") << c.what;
    }
}

// Sequences that are newer than the dictionary, in implicit files or written as "UN" by an archive.
TEST(Reader, FindsSequencesThatItDoesNotKnow) {
    // The implicit element takes 4 bytes for the tag, 4 for the length and 2 for the value, so the
    // item header announces 10 bytes.
    const QByteArray element = DatasetBytes(DatasetBytes::Implicit).add(0x00080100, "SH", "A1").bytes(),
                     item = DatasetBytes().item(quint32(element.size())).bytes();
    for (const auto form : {DatasetBytes::Explicit, DatasetBytes::Implicit}) {
        TdcmHdrObj header;
        // Both unknown elements begin with an item header, but in the second one 24 letters follow
        // where 10 bytes of elements are announced. An item header alone is thus no proof of a
        // sequence.
        header.ReadBuffer(DatasetBytes(form)
                              .add(0x00080060, "CS", "PT")
                              .add(0x00189737, "UN", item + element)
                              .add(0x00189738, "UN", item + "no element, only letters")
                              .add(0x00209999, "LO", "behind")
                              .bytes());
        const TdcmHdrObj* found = header.GetSubSequenceItem({0x0018, 0x9737}, 1);
        ASSERT_NE(found, nullptr) << form;
        EXPECT_EQ(found->ReadTagValue(0x0008, 0x0100), "A1") << form;
        // The element that only looks like a sequence must still be there, and the one behind it
        // must be read as usual.
        EXPECT_TRUE(header.GetObject(0x0018, 0x9738).tag) << form;
        EXPECT_EQ(header.ReadTagValue(0x0020, 0x9999), "behind") << form;
    }
}

TEST(Reader, AnEmptySequenceDoesNotSwallowTheNextItem) {
    TdcmHdrObj header;
    // The inner sequence has the length zero and therefore no end mark. A reader that went on
    // looking for its items would take the second item of the outer sequence, which would then
    // count one item instead of two.
    header.ReadBuffer(DatasetBytes()
                          .add(0x00081140, "SQ", {}, DatasetBytes::Undefined)
                          .item()
                          .add(0x00081199, "SQ", {})
                          .endItem()
                          .item()
                          .endItem()
                          .endSequence()
                          .add(0x00100020, "LO", "ID")
                          .bytes());
    EXPECT_EQ(header.GetObject(0x0008, 0x1140).sequence->ItemsCount(), 2);
    EXPECT_EQ(header.ReadTagValue(0x0010, 0x0020), "ID");
}

TEST(Reader, RestoresOwnPrivateElementsAfterAWayThroughImplicitVr) {
    TdcmHdrObj own, foreign;
    // The private element is stored as "UN" with the bytes 01 00. Only its creator in (0071,0010)
    // can tell the reader how to understand them.
    const auto read = [](TdcmHdrObj& header, const char* creator) {
        header.ReadBuffer(DatasetBytes()
                              .add(0x00710010, "LO", creator)
                              .add(0x00710090, "UN", QByteArray("\x01\x00", 2))
                              .file("1.2.840.10008.1.2.1"));
    };
    // The blank brings the 11 letters of the creator to an even length. The creator has to be
    // recognised in spite of it, and 01 00 then reads as the number 1.
    read(own, "ORV_TESSARO ");
    EXPECT_EQ(own.ReadTagValue(0x0071, 0x0090), "1");
    read(foreign, "SOMEONE");
    EXPECT_EQ(foreign.GetObject(0x0071, 0x0010).tag->VR(), "LO");
}

TEST(Reader, KeepsTheHeaderOfACutOffFile) {
    const QTemporaryDir folder;
    const QByteArray file = contentOf(Phantom(Phantom::CT).write(folder.path())[0]);
    TdcmHdrObj whole, cut;
    whole.ReadBuffer(file);
    // The missing 100 bytes belong to the pixels at the end of the file, so the remaining elements
    // must be the same.
    cut.ReadBuffer(file.left(file.size() - 100));
    // The count is taken before dumpOf deletes the pixel element from this header, as it is the
    // upper limit for the loop below.
    const int count = whole.TagCount();
    EXPECT_EQ(dumpOf(cut), dumpOf(whole));
    // Wherever a file ends, the elements before its end are read.
    for (qsizetype size = 0; size < 1500; ++size) {
        TdcmHdrObj part;
        part.ReadBuffer(file.left(size));
        EXPECT_LE(part.TagCount(), count);
    }
}

TEST(Reader, StopsAtHostileNesting) {
    DatasetBytes bytes;
    // Opens 20000 sequences within each other and closes none of them. A reader that calls itself
    // for each level without a limit would run out of stack.
    for (int i = 0; i < 20000; ++i) bytes.add(0x00081140, "SQ", {}, DatasetBytes::Undefined).item();
    TdcmHdrObj header;
    QStringList messages;
    // The handler has to be set before ReadBuffer, since the messages arrive while it reads.
    header.OnNotification = [&](const QString& message) { messages << message; };
    header.ReadBuffer(bytes.bytes());
    // The header itself counts as the first level, so 66 stands for at most 65 nested items. One
    // message has to do for the whole file, not one for each level.
    int depth = 0;
    for (const TdcmHdrObj* item = &header; item; item = item->GetSubSequenceItem({0x0008, 0x1140}, 1))
        ++depth;
    EXPECT_LE(depth, 66);
    EXPECT_EQ(messages.size(), 1);
}

// A deflated file of some kilobytes can hold so many elements that they would fill all memory.
TEST(Reader, StopsAtAFloodOfElements) {
    const QByteArray modality = DatasetBytes(DatasetBytes::Implicit).add(0x00080060, "CS", "OT").bytes();
    const QByteArray empty = DatasetBytes(DatasetBytes::Implicit).add(0x00100010, "PN", {}).bytes();
    const QByteArray last = DatasetBytes(DatasetBytes::Implicit).add(0x00100020, "LO", "1234").bytes();
    TdcmHdrObj header;
    QStringList notices;
    header.OnNotification = [&](const QString& notice) { notices << notice; };
    // An empty implicit element takes 8 bytes, so the flood is 32 million bytes long. The element
    // before it must be kept and the one behind it must not be reached, which shows that the
    // reader gave up on the way.
    header.ReadBuffer(modality + empty.repeated(4'000'000) + last);
    EXPECT_EQ(header.ReadTagValue(0x0008, 0x0060), "OT");
    EXPECT_FALSE(header.TagExists({0x0010, 0x0020}));
    EXPECT_EQ(notices.size(), 1);
}

TEST(Reader, ReportsItemsOutsideOfSequences) {
    TdcmHdrObj header;
    QStringList messages;
    header.OnNotification = [&](const QString& message) { messages << message; };
    header.ReadBuffer(DatasetBytes()
                          .add(0x00080060, "CS", "MR")
                          .item()
                          .add(0x00080100, "SH", "A1")
                          .endItem()
                          .add(0x00100020, "LO", "ID")
                          .bytes());
    // The stray item is reported once and skipped together with its content. Reading then goes on
    // behind it, so the patient ID is still found.
    EXPECT_EQ(messages, QStringList("Exception: Sequence item in dataset, but not in a sequence context."));
    EXPECT_FALSE(header.TagExists({0x0008, 0x0100}));
    EXPECT_EQ(header.ReadTagValue(0x0010, 0x0020), "ID");
}

TEST(Reader, RefusesWhatIsNoDicom) {
    // Nothing at all, a single byte, another file type, and 5000 bytes that give impossible tags
    // and lengths. The reader must neither throw nor take any of them for a dataset.
    for (const QByteArray& bytes :
         {QByteArray(), QByteArray("A"), QByteArray("%PDF-1.4 something"), QByteArray(5000, '\xFF')}) {
        TdcmHdrObj header;
        header.ReadBuffer(bytes);
        EXPECT_FALSE(header.IsValid()) << bytes.left(10).toStdString();
    }
}

TEST(Reader, FindsTheFileOfAFrameName) {
    const QTemporaryDir folder;
    const QString file = Phantom(Phantom::UltrasoundClip).write(folder.path())[0];  // IM0001.dcm
    // The frame suffix is cut off, and FileName returns the name of the file that was opened.
    EXPECT_EQ(TdcmHdrObj(file + "#FRM3").FileName(), file);
    const QString plain = folder.filePath("1.2.3");
    // After this the file has no extension any more. A name with ".dcm" still has to lead to it,
    // because no file with that extension exists.
    ASSERT_TRUE(QFile::rename(file, plain));
    EXPECT_EQ(TdcmHdrObj(plain + ".dcm#FRM2").FileName(), plain);
    // The end of a UID is no extension: another image must not open in its place.
    EXPECT_EQ(TdcmHdrObj(plain + ".4").FileName(), "");
    // The header is valid at first. A name that leads to no file has to clear it, or the elements
    // of the former image would appear under the new name.
    TdcmHdrObj header(plain);
    header.SetFileName(folder.filePath("missing"));
    EXPECT_FALSE(header.IsValid());
    EXPECT_EQ(header.FileName(), "");
}

TEST(Reader, ReadsAChangedFileAgain) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    const QString file = phantom.write(folder.path())[0];
    TdcmHdrObj header(file);
    // Changes the element in memory only. It serves as a mark: if the file were read again, the
    // mark would be gone.
    header.AddTag(0x0010, 0x0020, "changed here");
    header.SetFileName(file);
    // The file has not changed, so it is not read again.
    EXPECT_EQ(header.ReadTagValue(0x0010, 0x0020), "changed here");
    // The new ID is meant to leave the size as it was, so neither size nor a time in whole seconds
    // is enough to notice the change.
    phantom.patientId = "PH-0002";  // a new file of the same size, in the same second
    phantom.write(folder.path());
    header.SetFileName(file);
    EXPECT_EQ(header.ReadTagValue(0x0010, 0x0020), "PH-0002");
}
