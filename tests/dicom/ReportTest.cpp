/*
 * Builds structured reports on a phantom study, saves them and checks what comes back. The helper
 * fill prepares the same report for several tests, which then read it with a second object, turn
 * it into a page or hand it to external programs. Other tests change the character set of a report
 * in memory or look up codes. The external checks need dsrdump and dciodvfy on the search path.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>

#include "dicom/DcmSRObj.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// German and Cyrillic letters in one text. Latin-1 cannot hold it, while UTF-8 can.
const QString finding = QString::fromUtf8("Keine Auffälligkeiten – Привет");

QString output(const QString& program, const QStringList& arguments) {
    QProcess process;
    // Errors go to a separate channel by default. Merging both lets a test search for the report's
    // text and for complaints in one string.
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    process.waitForFinished();
    return QString::fromUtf8(process.readAll());
}

// A report on a phantom study with one text and one name.
void fill(TdcmSRObj& report, const QString& folder) {
    Phantom phantom(Phantom::CT);
    phantom.patientName = QString::fromUtf8("Müller^Änne");
    phantom.slices = 1;
    // The character set has to be chosen before the contents are added, because AddContent refuses
    // a text that the current set cannot hold.
    report.SetCharacterSet("ISO_IR 192");
    report.InitializeDataset();
    EXPECT_TRUE(report.AssignStudyLevelTags(TdcmHdrObj(phantom.write(folder)[0])));
    EXPECT_TRUE(report.AddContent({}, "209001", finding, VT_Text, RT_Contains));
    // The name is given as typed, with a comma. It is stored in the DICOM form, so the tests
    // expect House^Gregory.
    EXPECT_TRUE(report.AddContent("Observer", "209069", "House, Gregory", VT_PName, RT_HasObsContext));
}

}  // namespace

TEST(Report, IsReadBackAsWritten) {
    const TestInstallation installation;
    TdcmSRObj report;
    fill(report, installation.path("ct"));
    // These are the flags of a fresh report, before anything has set them.
    EXPECT_EQ(report.CompletionFlag(), CF_Partial);
    EXPECT_EQ(report.VerificationFlag(), VF_Unverified);
    report.SetCompletionFlag(CF_Complete);
    const QString file = installation.path("report.dcm");
    ASSERT_TRUE(report.SaveFile(file));

    const TdcmSRObj read(file);
    EXPECT_EQ(read.GetContent("209001"), finding);
    EXPECT_EQ(read.GetContent("209069"), "House^Gregory");
    // A code that was not added gives an empty text.
    EXPECT_EQ(read.GetContent("209002"), "");
    EXPECT_EQ(read.CompletionFlag(), CF_Complete);
    EXPECT_EQ(read.Header.ReadTagValue(0x0010, 0x0010), QString::fromUtf8("Müller^Änne"));
    EXPECT_FALSE(report.SaveFile(installation.path("no/such/report.dcm")));
}

// A report may have been begun on another workstation.
TEST(Report, KeepsItsTextsInAnotherCharacterSet) {
    TdcmSRObj report;
    report.SetCharacterSet("ISO_IR 100");
    report.InitializeDataset();
    // Stored in Latin-1, where ü is the single byte FC. If only the character set element were
    // changed later, this byte would be invalid UTF-8.
    report.Header.AddTagUnicode({0x0010, 0x0010}, QString::fromUtf8("Müller^Änne"), "ISO_IR 100");
    EXPECT_TRUE(report.AddContent({}, "209001", QString::fromUtf8("Gefäße"), VT_Text, RT_Contains));

    // Has to convert the texts already in the dataset, in the header as well as in the contents.
    ASSERT_TRUE(report.SetCharacterSet("ISO_IR 192"));
    EXPECT_TRUE(report.AddContent({}, "209002", finding, VT_Text, RT_Contains));
    // The refused change must leave the report as it was. The checks below would fail if the
    // element or some of the texts had already been converted.
    EXPECT_FALSE(report.SetCharacterSet("ISO_IR 100"));  // this set lacks the Cyrillic letters
    EXPECT_EQ(report.Header.ReadTagValue(0x0008, 0x0005), "ISO_IR 192");
    EXPECT_EQ(report.Header.ReadTagValue(0x0010, 0x0010), QString::fromUtf8("Müller^Änne"));
    EXPECT_EQ(report.GetContent("209001"), QString::fromUtf8("Gefäße"));
    EXPECT_EQ(report.GetContent("209002"), finding);
}

TEST(Report, IsAcceptedByOthers) {
    const TestInstallation installation;
    TdcmSRObj report;
    fill(report, installation.path("ct"));
    report.SetCompletionFlag(CF_Complete);
    report.SetVerificationFlag(VF_Verified);
    EXPECT_TRUE(report.AddVerifyingObserverSequence({"House^Gregory", "Hospital", "20240131101112"}));
    // The private sequence is added so that the checkers below also see a report that contains it.
    TExtendedSRItem series;
    series.Modality = "CT";
    series.NumberOfImagesInSeries = 5;
    EXPECT_TRUE(report.CreatePrivateSequenceForSR2PDFConverter({series}));
    const QString file = installation.path("report.dcm");
    ASSERT_TRUE(report.SaveFile(file));
    const QString dump = output("dsrdump", {"-q", "+Pl", file});
    EXPECT_TRUE(dump.contains(finding)) << dump.toStdString();
    // DCMTK begins an error line with "E: ". The line break in front keeps the same letters within
    // a text from matching.
    EXPECT_FALSE(dump.contains("\nE: ")) << dump.toStdString();
    const QString verdict = output("dciodvfy", {file});
    // The name of the report type has to appear as well, since an empty output, as from a program
    // that did not start, contains no "Error" either.
    EXPECT_TRUE(verdict.contains("BasicTextSR") && !verdict.contains("Error")) << verdict.toStdString();
}

TEST(Report, TellsWhatItsCharacterSetCannotHold) {
    const TestInstallation installation;
    TdcmSRObj report;
    report.SetCharacterSet("ISO_IR 100");
    // Latin-1 lacks the Cyrillic letters. AddContent has to return false instead of storing
    // question marks.
    EXPECT_FALSE(report.AddContent("Finding", "209001", finding, VT_Text, RT_Contains));
}

TEST(Report, BecomesAPage) {
    const TestInstallation installation;
    TdcmSRObj report;
    fill(report, installation.path("ct"));
    const QString file = installation.path("report.dcm"), page = installation.path("report.html");
    ASSERT_TRUE(report.SaveFile(file));
    const QString work = installation.path("work");
    ConvertSRToHtmlFile(file, page, work);
    QFile html(page);
    ASSERT_TRUE(html.open(QIODevice::ReadOnly));
    const QString text = QString::fromUtf8(html.readAll());
    // The converter may write the umlaut as a character or as an HTML entity, and both are fine.
    EXPECT_TRUE(text.contains(finding) || text.contains("Auff&auml;lligkeiten")) << text.toStdString();
    EXPECT_TRUE(QDir(work).isEmpty());  // no copy that a scan could take for a second report

    // With a missing report the call must neither throw nor leave a page behind.
    ConvertSRToHtmlFile(installation.path("missing.dcm"), installation.path("none.html"), work);
    EXPECT_FALSE(QFile::exists(installation.path("none.html")));
}

TEST(ReportCodes, HaveSchemeAndMeaning) {
    const struct {
        const char *code, *scheme, *meaning;
        bool isKnown;
    } cases[] = {{"209702", "99PMP", "Functional condition", true},
                 {"T-D3000", "SNM3", "Chest", true},
                 {"[arb'U]", "UCUM", "Arbitrary unit", true},
                 {"none", "Unknown", "", false}};
    // For an unknown code the function returns false, but it still sets the scheme to "Unknown"
    // and leaves the meaning empty.
    for (const auto& c : cases) {
        QString scheme, meaning;
        EXPECT_EQ(LookupCode(c.code, scheme, meaning), c.isKnown);
        // Joined by a bar, both texts are compared at once, and a failure shows them together.
        EXPECT_EQ(scheme + '|' + meaning, QString(c.scheme) + '|' + c.meaning);
    }
}
