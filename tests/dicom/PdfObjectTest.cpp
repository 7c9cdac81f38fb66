/*
 * Sends PDF bytes through a DICOM object and back, using real files in a temporary installation. A
 * test fills one object, saves it, reads the file with a second object and compares what comes
 * out. The other tests cover the padding at the end of a stored document and objects that hold no
 * document.
 */
#include <gtest/gtest.h>

#include "core/Error.h"
#include "core/Files.h"
#include "dicom/DcmPDFObj.h"
#include "dicom/Tags.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

namespace {

const TdcmPDFObj::Place place{"1.2.3", "1.2.3.4", "1.2.3.4.5", 7, 1};

QByteArray document(int size) {
    // The byte at position i is the low byte of i * 7, so lost or shifted bytes show up in the
    // comparison.
    QByteArray bytes = "%PDF-1.4\n";
    while (bytes.size() < size) bytes += char(bytes.size() * 7);
    bytes.truncate(size);
    return bytes;
}

}  // namespace

TEST(PdfObject, GivesBackTheVeryDocument) {
    const TestInstallation folder;
    for (const int size : {1000, 1001, 9'000'001}) {
        WriteFile(folder.path("in.pdf"), document(size));
        TdcmPDFObj made;
        made.CreateNewDocument(place, QString::fromUtf8("Kurve für Привет"), true);
        // Without a loaded PDF there is nothing to wrap, so saving fails until LoadPDF has run.
        EXPECT_FALSE(made.SaveAsDICOM(folder.path("empty.dcm")));
        made.LoadPDF(folder.path("in.pdf"));
        ASSERT_TRUE(made.SaveAsDICOM(folder.path("pdf.dcm")));

        const TdcmPDFObj read(folder.path("pdf.dcm"));
        ASSERT_TRUE(read.SaveAsPDF(folder.path("out.pdf")));
        EXPECT_TRUE(contentOf(folder.path("out.pdf")) == document(size)) << size;
        EXPECT_EQ(read.Dataset.ReadTagValue(Tag::DocumentTitle), QString::fromUtf8("Kurve für Привет"));
        EXPECT_EQ(read.Dataset.ReadTagValue(Tag::SeriesNumber), "7");
    }
}

TEST(PdfObject, LosesOnlyThePaddingOfObjectsWithoutALength) {
    // The second value needs its length of 6, because the constructor would otherwise stop at the
    // zero byte.
    for (const QByteArray& stored : {QByteArray("%%EOF\n"), QByteArray("%%EOF\0", 6)}) {
        TdcmHdrObj header;
        header.AddTag(Tag::EncapsulatedDocument, stored, "OB");
        EXPECT_EQ(TdcmPDFObj::DocumentOf(header), stored.endsWith('\n') ? "%%EOF\n" : "%%EOF");
    }
}

TEST(PdfObject, SaysNoWhereThereIsNoDocument) {
    const TestInstallation folder;
    EXPECT_FALSE(TdcmPDFObj().SaveAsPDF(folder.path("none.pdf")));
    EXPECT_FALSE(QFile::exists(folder.path("none.pdf")));
    EXPECT_THROW(TdcmPDFObj().LoadPDF(folder.path("missing.pdf")), Error);
}
