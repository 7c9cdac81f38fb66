// The header of a file as list, tree and XML, and values changed by an administrator.
#include <gtest/gtest.h>

#include <QLineEdit>
#include <QTableView>
#include <QTest>

#include "core/Config.h"
#include "dicom/HeaderExtensions.h"
#include "dicom/Tags.h"
#include "platform/Installation.h"
#include "printing/DcmHeaderDumpForm.h"
#include "printing/HeaderModels.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"

namespace {

// Gives each test a prepared installation with one compressed CT file. Singletons are freed before
// the set-up and again at the end, so no configuration passes from one test to the next. The
// configuration is read only after Installation::prepare() has run.
class HeaderViewer : public testing::Test {
protected:
    HeaderViewer() {
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        TConfig::GetInstance()->GetInfo()->InitializeObject();
        // The name has letters outside ASCII and both DICOM separators, ^ and =, which the XML
        // test looks for again.
        phantom.patientName = QString::fromUtf8("Müller^Jörg=x");
        phantom.slices = 1;
        phantom.transferSyntax = "1.2.840.10008.1.2.4.70";
        file = phantom.write(installation.path("source"))[0];
    }
    // The body runs before the members are destroyed, so the singletons go while the installation
    // still exists.
    ~HeaderViewer() override { FreeAllSingletons(); }

    TestInstallation installation;
    Phantom phantom{Phantom::CT};
    QString file;
};

// Returns the first row whose text contains the attribute. If there is none, it records a failure
// and returns -1, and the test goes on with that.
int rowOf(const QAbstractItemModel& model, const QString& attribute) {
    for (int row = 0; row < model.rowCount(); ++row)
        if (model.index(row, 0).data().toString().contains(attribute)) return row;
    ADD_FAILURE() << "no " << attribute.toStdString();
    return -1;
}

}  // namespace

TEST_F(HeaderViewer, XmlHoldsEveryElementButThePixels) {
    TdcmHdrObj header(file);
    TdcmHdrObj* codes = header.AddSequence({0x0008, 0x1032});
    codes->AddItem()->AddTag(0x0008, 0x0100, "A1");
    codes->AddItem()->AddTag(0x0008, 0x0100, "A2");
    ASSERT_TRUE(SaveHeaderAsXML(header, installation.path("header.xml")));
    // The file is decoded as Latin-1, so the umlauts match below only if each was written as a
    // single byte. Both separators of the name come out as dots.
    const QString xml = QString::fromLatin1(contentOf(installation.path("header.xml")));
    EXPECT_TRUE(xml.contains(QString::fromUtf8(">Müller.Jörg.x<"))) << xml.left(3000).toStdString();
    EXPECT_TRUE(xml.contains("<Element_0010 name=\"PatientName\" VR=\"PN\" VM=\"1\">"));
    EXPECT_EQ(xml.count("<Item_"), 2);
    EXPECT_TRUE(xml.contains("not included in XML output"));
    EXPECT_FALSE(SaveHeaderAsXML(header, installation.path("missing/header.xml")));
}

TEST_F(HeaderViewer, TheTreeHasAllLevels) {
    TdcmHdrObj header(file);
    header.AddSequence({0x0008, 0x1032})->AddItem()->AddTag(0x0008, 0x0100, "A1");
    HeaderTreeModel tree;
    tree.SetHeader(&header);
    const QModelIndex group = tree.index(rowOf(tree, "$0008"), 0);
    EXPECT_EQ(group.data(), "$0008 [Identifying Group]");
    for (int row = 0; row < tree.rowCount(group); ++row) {
        const QModelIndex element = tree.index(row, 0, group);
        // The class UID has 25 characters and DICOM fills values up to an even length, so a zero
        // follows it in the file. The name is found only if that zero is ignored.
        if (element.data().toString().startsWith("$0016")) {
            EXPECT_EQ(tree.index(0, 0, element).data(), "CTImageStorage") << "a closing zero does not count";
        }
        if (!element.data().toString().startsWith("$1032")) continue;
        // The first item is row 1 below the sequence, not row 0.
        const QModelIndex item = tree.index(1, 0, element);
        EXPECT_TRUE(item.data().toString().startsWith("Item_1"));
        const QModelIndex code = tree.index(0, 0, tree.index(0, 0, item));
        EXPECT_EQ(tree.index(0, 0, code).data(), "A1");
        // One level lies between the item and its element, so two steps up must lead back to the
        // same item.
        EXPECT_EQ(code.parent().parent(), item);
        // Leaves the test once the sequence was checked. Reaching the end of the loop means that
        // it was not found.
        return;
    }
    FAIL() << "no sequence";
}

TEST_F(HeaderViewer, AChangedValueKeepsTheCompression) {
    TDcmHeaderDumpForm form;
    // The form gets the name with a frame suffix, while the edits below must reach the plain file.
    form.ShowFile(file + "#FRM1");
    auto* table = form.findChild<QTableView*>();
    auto& list = dynamic_cast<HeaderListModel&>(*table->model());
    const int name = rowOf(list, "[PatientName]");
    ASSERT_TRUE(list.CanEdit(name));
    // These rows identify the object or describe how its text and pixels are stored, so they must
    // stay closed to editing.
    for (const char* fixed : {"[PixelSequence]", "[SOPInstanceUID]", "[StudyInstanceUID]",
                              "[SeriesInstanceUID]", "0008,0005", "0028,0010", "0028,0103"})
        EXPECT_FALSE(list.CanEdit(rowOf(list, fixed))) << fixed;
    table->setCurrentIndex(list.index(name, 0));

    const QByteArray before = contentOf(file);
    // The answers are prepared before the click, because the dialogs open during it. The first
    // step fills in the value and accepts, the second presses the button of the question that
    // follows. The edit counts as finished when the table is enabled again.
    const auto edit = [&](const QString& value, QMessageBox::StandardButton answer) {
        PreparedAnswers answers;
        answers
            .Use([&](QDialog& dialog) {
                dialog.findChild<QLineEdit*>("edText")->setText(value);
                return int(QDialog::Accepted);
            })
            .Press(answer);
        QMetaObject::invokeMethod(&form, "Edit1Click");
        EXPECT_TRUE(QTest::qWaitFor([&] { return table->isEnabled(); }, 60000));
    };
    edit("Berg^Ole Martin", QMessageBox::No);
    EXPECT_TRUE(contentOf(file) == before);
    edit("Berg^Ole Martin", QMessageBox::Yes);
    const TdcmHdrObj changed(file);
    EXPECT_EQ(changed.ReadTagValue(Tag::PatientName), "Berg^Ole Martin");
    // The pixels keep their compression, so the transfer syntax in the file must be the one the
    // phantom was written with.
    EXPECT_EQ(changed.ReadTagValue({0x0002, 0x0010}), phantom.transferSyntax);
    EXPECT_EQ(list.Value(name), "Berg^Ole Martin");

    table->setCurrentIndex(list.index(rowOf(list, "[PatientsBirthDate]"), 0));
    // This day does not exist, so the old date must stay although the answer is Yes. The next edit
    // is a real day and is stored as year, month and day: 19890507.
    edit("31 Feb 1989", QMessageBox::Yes);
    EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientsBirthDate), phantom.birthDate);
    edit("7 May 1989", QMessageBox::Yes);
    EXPECT_EQ(TdcmHdrObj(file).ReadTagValue(Tag::PatientsBirthDate), "19890507");
}
