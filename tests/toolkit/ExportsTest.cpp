/*
 * Tests what the toolkit offers beside datasets: new UIDs, structured reports as HTML, log
 * messages passed to a callback, and raw pixels saved as images. The tests share the object from
 * Toolkit::get(), so those that change its UID root or logging set it again before they end. Files
 * go to temporary folders, and the report is made with DCMTK directly.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmsr/dsrdoc.h>
#include <gtest/gtest.h>

#include <QFile>
#include <QRegularExpression>
#include <QSet>
#include <QTemporaryDir>

#include "Toolkit.h"

namespace {

const Toolkit& toolkit() {
    return Toolkit::get();
}

// `room` counts the closing zero too: 65 holds the 64 characters that a UID may have. A refusal
// becomes an empty string.
QString newUid(const char16_t* suffix, int room = 65) {
    char16_t uid[260] = {};
    return toolkit().GenerateUniqueIdentifier(suffix, uid, room) ? QString::fromUtf16(uid) : QString();
}

// DCMTK takes the texts as bytes in the declared character set, hence the Cyrillic letters in ISO
// 8859-5.
QString writeReport(const QString& folder) {
    DSRDocument document(DSRTypes::DT_BasicTextSR);
    document.setSpecificCharacterSet("ISO_IR 144");
    document.setPatientName("\xB8\xD2\xD0\xDD\xDE\xD2");  // Иванов
    DSRDocumentTree& tree = document.getTree();
    tree.addContentItem(DSRTypes::RT_isRoot, DSRTypes::VT_Container);
    tree.getCurrentContentItem().setConceptName(DSRCodedEntryValue("11528-7", "LN", "Radiology Report"));
    // AM_belowCurrent puts the finding inside the root container.
    tree.addContentItem(DSRTypes::RT_contains, DSRTypes::VT_Text, DSRTypes::AM_belowCurrent);
    tree.getCurrentContentItem().setConceptName(DSRCodedEntryValue("121071", "DCM", "Finding"));
    tree.getCurrentContentItem().setStringValue("\xBD\xDE\xE0\xDC\xD0");  // Норма
    DcmFileFormat file;
    document.write(*file.getDataset());
    const QString path = folder + "/report.dcm";
    file.saveFile(path.toUtf8().constData(), EXS_LittleEndianExplicit);
    return path;
}

}  // namespace

TEST(Exports, UidsAreUniqueAndFit) {
    QSet<QString> seen;
    for (int i = 0; i < 1000; ++i) seen.insert(newUid(u".24"));
    EXPECT_EQ(seen.size(), 1000);
    // No component may begin with a zero unless it is just 0, and the suffix must come last.
    static const QRegularExpression form("^[0-9]+(\\.(0|[1-9][0-9]*))+\\.24$");
    for (const QString& uid : seen) {
        EXPECT_LE(uid.size(), 64);
        EXPECT_TRUE(form.match(uid).hasMatch()) << uid.toStdString();
    }
    EXPECT_TRUE(newUid(u".24", 20).isEmpty()) << "too small a buffer";

    toolkit().SetUidRoot(u"1.2.826.0.1.3680043.10.1234.5678.9");
    EXPECT_TRUE(newUid(u".22").startsWith("1.2.826.0.1.3680043.10.1234.5678.9."));
    EXPECT_LE(newUid(u".22").size(), 64);
    // This root has 45 characters. With a dot and ".22" only 15 of the 64 remain, which must be
    // refused rather than yield a short number.
    toolkit().SetUidRoot(u"1.2.826.0.1.3680043.10.1234.5678.9.1234567890");
    EXPECT_TRUE(newUid(u".22").isEmpty()) << "no room for a random number";
    toolkit().SetUidRoot(u"");
    EXPECT_TRUE(newUid(u"").startsWith("1.2.276.0.7230010.3."));
}

// Without a buffer the first call only reports the length needed; the second fills the page. The
// flags differ between the calls, so the first length is merely an upper bound.
TEST(Exports, ReportsBecomePagesInAnyLetters) {
    QTemporaryDir folder;
    const QString file = writeReport(folder.path());
    int length = 0;
    ASSERT_TRUE(toolkit().ConvertSR2Html(utf16(file), nullptr, &length, u"", 58, 180));
    std::u16string page(std::size_t(length), u'\0');
    int written = length;
    ASSERT_TRUE(toolkit().ConvertSR2Html(utf16(file), page.data(), &written, u"", 58, 164));
    EXPECT_LE(written, length);
    const QString html = QString::fromUtf16(page.c_str());
    // The reported length includes the closing zero.
    EXPECT_EQ(html.size() + 1, written);
    EXPECT_TRUE(html.contains("Иванов") && html.contains("Норма")) << html.toStdString();

    int tooFew = 100;
    EXPECT_FALSE(toolkit().ConvertSR2Html(utf16(file), page.data(), &tooFew, u"", 58, 164));

    const QString target = folder.filePath("report.html");
    // The version for files must write the same page in UTF-8, and create no file if the report
    // cannot be read.
    ASSERT_TRUE(toolkit().ConvertSR2HtmlFile(utf16(file), utf16(target), u"", 58, 164));
    QFile written8(target);
    ASSERT_TRUE(written8.open(QIODevice::ReadOnly));
    EXPECT_EQ(QString::fromUtf8(written8.readAll()), html);
    EXPECT_FALSE(
        toolkit().ConvertSR2HtmlFile(u"/no/such.dcm", utf16(folder.filePath("b.html")), u"", 58, 164));
    EXPECT_FALSE(QFile::exists(folder.filePath("b.html")));
}

TEST(Exports, LogsReachTheCallbackOnly) {
    // Static, so that the lambda can use it without a capture.
    static QStringList lines;
    const auto callback = [](std::uint32_t level, const char16_t* text) {
        lines << QString::number(level) + ' ' + QString::fromUtf16(text);
    };
    toolkit().ConfigureCallbackAppender(toolkit().GetLogNameDicom(), callback, u"");
    toolkit().ConvertSR2HtmlFile(u"/no/such.dcm", u"/no/page.html", u"", 58, 164);
    EXPECT_EQ(lines, QStringList{"40000 Report /no/such.dcm cannot be shown: The file cannot be read"});
    // The message has level 40000, below the new threshold, so the same failure adds no second
    // line.
    toolkit().SetLogLevel(toolkit().GetLogNameDicom(), 60000);
    toolkit().ConvertSR2HtmlFile(u"/no/such.dcm", u"/no/page.html", u"", 58, 164);
    EXPECT_EQ(lines.size(), 1);
    toolkit().SetLogLevel(toolkit().GetLogNameDicom(), 10000);
    toolkit().ConfigureCallbackAppender(toolkit().GetLogNameDicom(), nullptr, u"");
}

TEST(Exports, PicturesBecomeSecondaryCaptures) {
    QTemporaryDir folder;
    const QString file = folder.filePath("film.tmp");
    const std::uint8_t pixels[] = {1, 2, 3, 4, 5, 6};
    const Owned<IDcmRawImageFile> image(toolkit().CreateRawImageFile());
    ASSERT_TRUE(image->Save(utf16(file), 1, u"MONOCHROME2", 2, 3, 8, 8, 0, 0, 6, pixels));
    // 20 by 3 pixels of one byte need 60 bytes, and 6 are given. The file is loaded after this
    // refusal, so it must still hold the first picture.
    EXPECT_FALSE(image->Save(utf16(file), 1, u"MONOCHROME2", 20, 3, 8, 8, 0, 0, 6, pixels))
        << "too few bytes";

    const Owned<IDcmDataset> saved = load(file);
    EXPECT_EQ(textOf(*saved, 0x0008, 0x0016), "1.2.840.10008.5.1.4.1.1.7");
    // The high bit is derived from the 8 bits stored: 8 - 1 = 7.
    EXPECT_EQ(textOf(*saved, 0x0028, 0x0102), "7");
    void* frame = nullptr;
    std::uint32_t size = 0;
    const char16_t* colours = nullptr;
    ASSERT_TRUE(saved->GetUncompressedFrame(0, frame, size, colours, true));
    EXPECT_EQ(std::string(static_cast<char*>(frame), size),
              std::string(reinterpret_cast<const char*>(pixels), 6));
    saved->FreeUncompressedFrame(frame);
}
