// Reports as objects, and the tree of text modules.
#include <gtest/gtest.h>

#include <QDir>
#include <QProcess>

#include "core/Files.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "printing/report/MacroTree.h"
#include "printing/report/ReportFile.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// Has a line break, an umlaut, Cyrillic letters and an empty text, so a round trip shows the loss
// of any of these.
const ReportText example{"Sagittal T1.\nNo contrast agent.",
                         QString::fromUtf8("Keine Auffälligkeiten – Привет"),
                         "",
                         "Ferrante, Lucia",
                         "Berg, Thomas",
                         "Northgate",
                         true,
                         true};

}  // namespace

TEST(ReportFile, IsReadAndWrittenOnAgain) {
    const TestInstallation folder;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.patientName = QString::fromUtf8("Müller^Jörg");
    const QString image = phantom.write(folder.path("ct"))[0], file = folder.path("report.dcm");
    // ISO_IR 100 is Latin-1, which has no Cyrillic letters, yet the text read back must equal the
    // example. The patient's name comes from the image, and 7 becomes the series number.
    ReportFile::Write({example, image, 7, "ISO_IR 100", {"Technique", "Observation", "Summary"}}, file);
    EXPECT_TRUE(ReportFile::IsReport(file));
    EXPECT_FALSE(ReportFile::IsReport(image));
    EXPECT_EQ(ReportFile::Read(file), example);
    ReportText older = example;
    // Line ends of CR LF must come back as plain LF, so this report has to read the same as the
    // first.
    older.technique.replace("\n", "\r\n");
    ReportFile::Write({older, image, 7, "ISO_IR 100", {"Technique", "Observation", "Summary"}},
                      folder.path("older.dcm"));
    EXPECT_EQ(ReportFile::Read(folder.path("older.dcm")), example);
    const TdcmHdrObj first(file);
    EXPECT_EQ(first.ReadTagValue(Tag::PatientName), phantom.patientName);
    EXPECT_EQ(first.ReadTagValue(Tag::SeriesNumber), "7");

    TdcmHdrObj old(file);
    // With this date in the file, the present time alone would not make the next version the newer
    // one.
    old.AddTag(Tag::ContentDate, "29990101");  // by a station whose clock is ahead
    ASSERT_TRUE(old.SaveAsDicom(file));
    ReportText changed = example;
    changed.summary = "Unchanged.";
    changed.isVerified = false;
    changed.verifier.clear();
    changed.institution.clear();
    phantom.patientName = "Berg^Ole";
    phantom.birthDate.clear();
    // The order names the file of the former report and ends with `began`, the text from which the
    // change started. That file still holds this text, so the new version keeps the SOP instance
    // UID. The patient is taken from the corrected image, including the birth date that is now
    // empty.
    ReportFile::Order order{changed,
                            phantom.write(folder.path("corrected"))[0],
                            9,
                            "ISO_IR 100",
                            {"Technique", "Observation", "Summary"},
                            file,
                            {},
                            example};
    ReportFile::Write(order, folder.path("again.dcm"));
    EXPECT_EQ(ReportFile::Read(folder.path("again.dcm")), changed);
    const TdcmHdrObj second(folder.path("again.dcm"));
    EXPECT_EQ(second.ReadTagValue(Tag::SOPInstanceUID), first.ReadTagValue(Tag::SOPInstanceUID));
    EXPECT_EQ(second.ReadTagValue(Tag::PatientName), "Berg^Ole") << "the device has corrected the patient";
    EXPECT_EQ(second.ReadTagValue(Tag::PatientsBirthDate), "");
    // Date and time are joined and compared as text, which works because the digits run from year
    // to second. The clock lies far before 2999, so the new stamp has to be derived from the
    // former one.
    EXPECT_GT(second.ReadTagValue(Tag::ContentDate) + second.ReadTagValue(Tag::ContentTime),
              "29990101" + first.ReadTagValue(Tag::ContentTime))
        << "copies of the former text are told by it";

    // `began` now differs from what the file holds. The change must not replace a text its writer
    // has not seen, so it becomes an object of its own with a new UID, in series 9.
    order.began.isVerified = false;  // somebody has approved it since
    ReportFile::Write(order, folder.path("beside.dcm"));
    EXPECT_EQ(ReportFile::Read(folder.path("beside.dcm")), changed);
    const TdcmHdrObj beside(folder.path("beside.dcm"));
    EXPECT_NE(beside.ReadTagValue(Tag::SOPInstanceUID), first.ReadTagValue(Tag::SOPInstanceUID));
    EXPECT_EQ(beside.ReadTagValue(Tag::SeriesNumber), "9");

    EXPECT_FALSE(ReportFile::IsForeignReport(file));
    EXPECT_FALSE(ReportFile::IsForeignReport(image));
    TdcmHdrObj foreign(file);
    // Groups with an odd number are private in DICOM, and element 0010 reserves a block for its
    // creator. Without this mark the same report counts as foreign, while the untouched file and a
    // plain image do not.
    foreign.DeleteTag({0x0071, 0x0010});
    foreign.SetWriteWithPreamble(true);
    ASSERT_TRUE(foreign.SaveAsDicom(folder.path("foreign.dcm")));
    EXPECT_TRUE(ReportFile::IsForeignReport(folder.path("foreign.dcm")));

    QProcess dump;
    // dsrdump from DCMTK reads the report independently of ReportFile. It must be in the search
    // path; if it cannot start, waitForFinished returns false and the test ends here.
    dump.start("dsrdump", {file});
    ASSERT_TRUE(dump.waitForFinished());
    EXPECT_EQ(dump.exitCode(), 0);
    EXPECT_TRUE(dump.readAllStandardOutput().contains("Technique"));
}

TEST(MacroTree, KeepsNamesTextsAndOrder) {
    const TestInstallation folder;
    MacroTree tree;
    QStandardItem* spine = MacroTree::MakeNode("Spine", "Spine");
    tree.appendRow(spine);
    // Quotes and angle brackets need escaping in XML, and a parser turns a bare line break in an
    // attribute into a space. The comparison below fails if one of them is not written with care.
    spine->appendRow(MacroTree::MakeNode("Normal", QString::fromUtf8("Первая\nzweite \"Zeile\" <b>")));
    // A node that has a text of its own can also have children.
    spine->child(0)->appendRow(MacroTree::MakeNode("L4", "L4/L5"));
    ASSERT_TRUE(tree.Save(folder.path("presets.xml")));
    MacroTree read;
    read.Load(folder.path("presets.xml"), {});
    ASSERT_EQ(read.rowCount(), 1);
    const QStandardItem* normal = read.item(0)->child(0);
    EXPECT_EQ(normal->data(MacroTree::TextRole), spine->child(0)->data(MacroTree::TextRole));
    EXPECT_EQ(normal->child(0)->text(), "L4");
}

TEST(MacroTree, TwoWhoChangeTheModulesLoseNothing) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("ReportPresets.xml");
    // Lists each top node followed by its children, two levels deep, so one comparison covers both
    // names and order.
    const auto names = [](const MacroTree& tree) {
        QStringList names;
        for (int row = 0; row < tree.rowCount(); ++row) {
            names << tree.item(row)->text();
            for (int child = 0; child < tree.item(row)->rowCount(); ++child)
                names << tree.item(row)->child(child)->text();
        }
        return names;
    };
    MacroTree first, second;
    first.appendRow(MacroTree::MakeNode("CT", "CT"));
    first.appendRow(MacroTree::MakeNode("MR", "MR"));
    ASSERT_TRUE(first.Save(file));
    // Both trees now start from CT and MR; what each of them changes later is measured against
    // this state.
    second.Load(file, {});
    first.item(0)->appendRow(MacroTree::MakeNode("Leber", "Leber regelrecht."));
    first.removeRow(1);
    ASSERT_TRUE(first.Save(file));
    second.item(0)->appendRow(MacroTree::MakeNode("Milz", "Milz regelrecht."));
    second.appendRow(MacroTree::MakeNode("US", "US"));
    // `second` still has MR and knows nothing of Leber. Saving has to merge: Leber comes in from
    // the file, MR goes because the other side removed it, and Milz and US are added, which gives
    // CT, Leber, Milz, US in memory as well as in the file.
    ASSERT_TRUE(second.Save(file));
    EXPECT_EQ(names(second), QStringList({"CT", "Leber", "Milz", "US"}));
    first.Load(file, {});
    EXPECT_EQ(names(first), names(second));
}

TEST(MacroTree, AnUnreadableFileIsKept) {
    const TestInstallation folder;
    // The text breaks off within the second item, after a first one that could be read.
    WriteFile(folder.path("presets.xml"), "<tree2xml><item text=\"a\" value=\"b\"/><item");
    MacroTree tree;
    tree.Load(folder.path("presets.xml"), {});
    // The file is moved aside under a name that begins with its own, so a later Save to the same
    // path cannot overwrite what is left of it.
    EXPECT_FALSE(QFile::exists(folder.path("presets.xml")));
    EXPECT_EQ(QDir(folder.path()).entryList({"presets.xml.damaged*"}).size(), 1);
}

TEST(MacroTree, OlderModulesAreRead) {
    const TestInstallation folder;
    // One byte of length precedes the text, so it can have 255 bytes at most.
    const auto name = [](const QByteArray& text) { return QByteArray(1, char(text.size())) + text; };
    const auto number = [](qint32 value) { return QByteArray(reinterpret_cast<const char*>(&value), 4); };
    // The leading number counts the bytes after itself: 20 zeros, 4 for the number of children, 1
    // for the length and then the text. "Spine" gives 25 + 5 = 30.
    const auto node = [&](const QByteArray& text, int children) {
        return number(25 + int(text.size())) + QByteArray(20, '\0') + number(children) + name(text);
    };
    // One top node, then each node directly before its children. The block has 4 + 34 + 35 = 73
    // bytes, and this size is written in front of it below.
    const QByteArray nodes = number(1) + node("Spine", 1) + node("Normal", 0);
    // Texts are stored apart from the nodes and found by the number in the id: ID0 belongs to
    // Spine and ID1 to Normal, the order in which the nodes were written.
    const auto text = [&](const char* id, const QByteArray& value) {
        return name("TMacroText") + name(id) + name("FText") + '\x06' + name(value) + QByteArray(2, '\0');
    };
    WriteFile(folder.path("presets.cfg"), "TPF0" + name("TTree") + name("Tree") + name("Items.Data") +
                                              '\x0A' + number(int(nodes.size())) + nodes + '\0' +
                                              text("ID0", "Spine") + text("ID1", "All is well") + '\0');
    MacroTree tree;
    // presets.xml does not exist here, so the modules have to come from the older file.
    tree.Load(folder.path("presets.xml"), folder.path("presets.cfg"));
    ASSERT_EQ(tree.rowCount(), 1);
    EXPECT_EQ(tree.item(0)->text(), "Spine");
    ASSERT_EQ(tree.item(0)->rowCount(), 1);
    EXPECT_EQ(tree.item(0)->child(0)->data(MacroTree::TextRole), "All is well");
}
