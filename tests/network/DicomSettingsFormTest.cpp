/*
 * Drives the DICOM settings window with simulated keys, clicks and pastes, then compares the node
 * list in memory and the one in the settings file with what was entered. Nodes that a test needs
 * beforehand are put into the shared settings before the window is built. Clicking column 1 of the
 * grid loads a row into the edit fields, while column 0 starts or stops a connection test, whose
 * outcome arrives later as a message in `answers`.
 */
#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableView>
#include <QTcpServer>

#include "FormsTest.h"
#include "network/BackgroundRequest.h"
#include "network/forms/DicomSettingsForm.h"
#include "network/forms/NodeModel.h"
#include "support/AnsweringPeer.h"

class DicomSettingsFormTest : public FormsTest {
protected:
    // Changes the settings in memory and writes no file. Port 0 becomes an empty text, and a node
    // without a name loses its address too, so AddNode("", "", 0) makes a blank entry.
    static void AddNode(const QString& name, const QString& title, int port, const QString& type = {}) {
        auto node = std::make_unique<TDNode>();
        node->Name = name;
        node->AETitle = title;
        node->IP = "127.0.0.1";
        node->Port = port ? QString::number(port) : QString();
        node->CharacterSet = "ISO 2022 IR 87";
        if (name.isEmpty()) node->IP.clear();
        node->SetNodeType(type);
        Info()->GetDicomSettings()->DicomNodes.push_back(std::move(node));
    }

    // visualRect() counts from the corner of the viewport, so the click has to go to the viewport
    // and not to the grid, whose headers would shift it.
    static void ClickCell(const QWidget& page, int row, int column) {
        auto* grid = Find<QTableView>(page, "DicomNodeGrid");
        const QPoint cell = grid->visualRect(grid->model()->index(row, column)).center();
        QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, cell);
    }

    // The names of the saved nodes, as the next start reads them.
    static QStringList SavedNames() {
        // Reads the file into a separate object. Info() would return the settings in memory, which
        // say nothing about what was written.
        const TDicomSettings stored(Info()->CommonAppDataDir() + "dicom_settings.json");
        QStringList names;
        for (const auto& node : stored.DicomNodes) names << node->Name;
        return names;
    }
};

TEST_F(DicomSettingsFormTest, TheFirstNodeCanBeReadWhole) {
    TDicomSettingsForm form;
    form.show();
    const QWidget& page = *Find<QWidget>(form, "tsQueryRetrieve");
    const QString name = "Archive of the central hospital";
    Type(page, "edDicomName", name);
    Type(page, "edDicomAET", "MAIN");
    Type(page, "edDicomIP", "10.0.0.1");
    Type(page, "edDicomPort", "104");
    Click(page, "btnAdd");
    const auto* grid = Find<QTableView>(page, "DicomNodeGrid");
    EXPECT_GE(grid->columnWidth(1), grid->fontMetrics().horizontalAdvance(name));
}

TEST_F(DicomSettingsFormTest, NodesAreAddedChangedAndDeleted) {
    AddNode("Archive", "ARCHIVE", 104);
    // The blank node gets no row: the node that is added below is found in row 1, and the saved
    // names contain no empty one.
    AddNode("", "", 0);
    TDicomSettingsForm form;
    form.show();
    const QWidget& page = *Find<QWidget>(form, "tsQueryRetrieve");
    auto* add = Find<QPushButton>(page, "btnAdd");
    auto* change = Find<QPushButton>(page, "btnChange");
    auto* save = Find<QPushButton>(form, "btnSave");
    EXPECT_FALSE(add->isEnabled() || change->isEnabled() || save->isEnabled());

    Type(page, "edDicomName", "Archive");
    // The fields filter while typing. The backslash is dropped from the title. In the port, the
    // last digit of 70104 would exceed 65535, so 7010 stays, and the letters of a1b1112 vanish.
    Type(page, "edDicomAET", "MA\\IN");
    Type(page, "edDicomIP", "10.0.0.1");
    Type(page, "edDicomPort", "70104");
    EXPECT_EQ(Find<QLineEdit>(page, "edDicomPort")->text(), "7010");
    Type(page, "edDicomPort", "a1b1112");
    EXPECT_EQ(Find<QLineEdit>(page, "edDicomAET")->text(), "MAIN");
    EXPECT_EQ(Find<QLineEdit>(page, "edDicomPort")->text(), "11112");
    EXPECT_FALSE(add->isEnabled()) << "the name is taken";
    // Names are compared with regard to case, so "archive" may stand beside "Archive".
    Type(page, "edDicomName", "archive");
    EXPECT_TRUE(add->isEnabled());
    Click(page, "btnAdd");
    EXPECT_TRUE(save->isEnabled());
    EXPECT_EQ(Find<QLineEdit>(page, "edDicomName")->text(), "");

    ClickCell(page, 1, 1);
    Type(page, "edDicomName", "Archive");
    EXPECT_FALSE(change->isEnabled()) << "two nodes of one name cannot be told apart";
    Type(page, "edDicomName", "Second");
    Click(page, "btnChange");

    ClickCell(page, 0, 1);
    EXPECT_EQ(Find<QComboBox>(page, "cbCharacterSet")->currentText(), "ISO 2022 IR 87");
    Type(page, "edDicomPort", "105");
    Click(page, "btnChange");
    // Row 0 is Archive and row 1 is Second at this point. The move swaps them, and the saved order
    // must show it.
    page.findChild<NodeModel*>()->Move(0, 1);

    Click(page, "btnClear");
    // This entry is complete but btnAdd is not clicked. Saving has to add it as the third node.
    Type(page, "edDicomName", "Third");
    Type(page, "edDicomAET", "THIRD");
    Type(page, "edDicomIP", "10.0.0.3");
    Type(page, "edDicomPort", "104");
    bool isTold = false;
    Info()->Observers()->AddDicomSettingsObserver(&form, [&] { isTold = true; });
    Click(form, "btnSave");
    EXPECT_EQ(form.result(), QDialog::Accepted);
    EXPECT_TRUE(isTold);
    EXPECT_EQ(SavedNames(), (QStringList{"Second", "Archive", "Third"})) << "what was typed is not lost";
    const TDNode* archive = Info()->GetDicomSettings()->GetDicomNode("Archive");
    EXPECT_EQ(archive->Port, "105");
    EXPECT_EQ(archive->CharacterSet, "ISO 2022 IR 87");
    // AddNode gave this node an empty type, which reads as "Server" after saving.
    EXPECT_EQ(archive->NodeType(), "Server");

    TDicomSettingsForm again;
    again.show();
    ClickCell(again, 1, 1);
    Click(*Find<QWidget>(again, "tsQueryRetrieve"), "btnDelete");
    // The deletion happened in the window alone, so closing it without saving must leave three
    // nodes in the settings.
    again.reject();
    EXPECT_EQ(Info()->GetDicomSettings()->DicomNodes.size(), 3u) << "Cancel keeps the settings";
}

TEST_F(DicomSettingsFormTest, ALossyTransferSyntaxSaysSoAndIsStoredByItsNumber) {
    AddNode("Archive", "ARCHIVE", 104);
    // The first syntax is lossless and the second one lossy. The mark " (lossy)" belongs to the
    // text of the list and must not get into the stored number, because other nodes know the plain
    // UID alone.
    for (const QString uid : {"1.2.840.10008.1.2.4.70", "1.2.840.10008.1.2.4.50"}) {
        TDicomSettingsForm form;
        form.show();
        ClickCell(form, 0, 1);
        const bool isLossy = uid.endsWith("50");
        Find<QComboBox>(form, "cbTransferSyntax")->setCurrentText(isLossy ? uid + " (lossy)" : uid);
        Click(form, "btnSave");
        EXPECT_EQ(Info()->GetDicomSettings()->GetDicomNode("Archive")->TransferSyntax, uid);

        // Loads the saved node again: the plain number has to find its way back to the marked
        // entry of the list.
        form.show();
        ClickCell(form, 0, 1);
        EXPECT_EQ(Find<QComboBox>(form, "cbTransferSyntax")->currentText().endsWith(" (lossy)"), isLossy);
    }
}

TEST_F(DicomSettingsFormTest, WhatIsTypedIsSavedOrSaysWhyNot) {
    TDicomSettingsForm form;
    form.show();
    const QWidget& page = *Find<QWidget>(form, "tsQueryRetrieve");
    auto* save = Find<QPushButton>(form, "btnSave");
    // Looks for a label with exactly this text, so a message with one more missing field in it
    // does not match.
    const auto says = [&](const QString& text) {
        for (const QLabel* label : page.findChildren<QLabel*>())
            if (label->text() == text) return true;
        return false;
    };
    Type(page, "edDicomName", "First");
    Type(page, "edDicomAET", "FIRST");
    EXPECT_FALSE(save->isEnabled());
    EXPECT_TRUE(says("Still needed: IP address, Port number"));
    Type(page, "edDicomIP", "10.0.0.1");
    Type(page, "edDicomPort", "104");
    EXPECT_TRUE(save->isEnabled());
    Type(page, "edDicomPort", "");
    save->click();
    EXPECT_TRUE(form.isVisible()) << "half an entry is not thrown away";
    Type(page, "edDicomPort", "105");
    save->click();
    EXPECT_EQ(SavedNames(), QStringList("First"));

    // Saving has closed the window. The same form is shown again and must load what was saved.
    // This time btnChange is not clicked, so saving itself has to apply the edit to the selected
    // row.
    form.show();
    ClickCell(page, 0, 1);
    Type(page, "edDicomPort", "106");
    save->click();
    EXPECT_EQ(Info()->GetDicomSettings()->GetDicomNode("First")->Port, "106");
    form.show();
    ClickCell(page, 0, 1);
    Type(page, "edDicomName", "Renamed");
    save->click();
    EXPECT_EQ(SavedNames(), QStringList("Renamed")) << "a corrected name makes no second node";
    form.show();
    ClickCell(page, 0, 1);
    // With the name alone changed, the entry above counted as a correction of the node. Here name
    // and title both differ, which makes it another node, and the selected one keeps its title
    // FIRST.
    Type(page, "edDicomName", "Second");
    Type(page, "edDicomAET", "SECOND");
    save->click();
    EXPECT_EQ(SavedNames(), QStringList({"Renamed", "Second"})) << "typed over the first, which stays";
    EXPECT_EQ(Info()->GetDicomSettings()->GetDicomNode("Renamed")->AETitle, "FIRST");
    form.show();
    Type(page, "edDicomName", "Renamed");
    // The other fields are filled so that the name is the one obstacle left.
    for (const char* field : {"edDicomAET", "edDicomIP", "edDicomPort"}) Type(page, field, "1");
    EXPECT_TRUE(says("There is already an entry of this name."));
}

// Pasted text reaches a field in one piece and not key by key. Backslashes and line breaks are
// removed, blanks around a port as well, and a title is cut to 16 characters, the limit of an AE
// title: "A title that is " keeps its final blank.
TEST_F(DicomSettingsFormTest, APasteLosesWhatAFieldCannotHold) {
    const struct {
        const char *field, *copied, *expected;
    } cases[] = {{"edDicomAET", "PA\\CS 1\n", "PACS 1"},
                 {"edDicomAET", "A title that is too long", "A title that is "},
                 {"edDicomPort", " 11112\n", "11112"},
                 {"edWorklistAET", "RIS\r\n", "RIS"}};
    TDicomSettingsForm form;
    form.show();
    for (const auto& [field, copied, expected] : cases) {
        auto* edit = Find<QLineEdit>(form, field);
        // The paste replaces the selected 7. If the field refused the whole text, the 7 would
        // remain and the comparison would fail.
        edit->setText("7");
        edit->selectAll();
        QGuiApplication::clipboard()->setText(copied);
        QTest::keyClick(edit, Qt::Key_V, Qt::ControlModifier);
        EXPECT_EQ(edit->text(), expected) << field;
    }
}

TEST_F(DicomSettingsFormTest, AConnectionIsTestedBesideTheWindow) {
    const AnsweringPeer peer;
    const FreePort nobody;
    AddNode("Archive", "ARCHIVE", peer.port());
    AddNode("Gone", "GONE", nobody);
    TDicomSettingsForm form;
    form.show();
    ClickCell(form, 0, 0);
    // Nothing has run the event loop since the click, so a message here would mean that the click
    // itself waited for the node.
    EXPECT_TRUE(answers.Asked().isEmpty()) << "the window does not wait";
    EXPECT_TRUE(QTest::qWaitFor([&] { return answers.Asked().size() == 1; }, 60000));
    EXPECT_EQ(answers.Asked().value(0), "Success!");
    auto* grid = Find<QTableView>(form, "DicomNodeGrid");
    grid->setFocus();
    // The same test by keyboard: Down goes to the second node, and Space does what a click on its
    // first column does.
    QTest::keyClick(grid, Qt::Key_Down);
    QTest::keyClick(grid, Qt::Key_Space);
    EXPECT_TRUE(QTest::qWaitFor([&] { return answers.Asked().size() == 2; }, 60000));
    EXPECT_EQ(answers.Asked().value(1), "Failed!");
    // The second node is still selected, so its port changes in the edit field and is not saved.
    // Space must use the typed port.
    Type(form, "edDicomPort", QString::number(peer.port()));
    QTest::keyClick(grid, Qt::Key_Space);
    EXPECT_TRUE(QTest::qWaitFor([&] { return answers.Asked().size() == 3; }, 60000));
    EXPECT_EQ(answers.Asked().value(2), "Success!") << "the corrected port is tested before it is saved";
}

TEST_F(DicomSettingsFormTest, ATestOfASilentNodeCanBeStopped) {
    // The system completes connections to a listening socket, but nothing here answers them, so
    // the request stays open until it is stopped.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    AddNode("Silent", "SILENT", silent.serverPort());
    TDicomSettingsForm form;
    form.show();
    const QAbstractItemModel* nodes = Find<QTableView>(form, "DicomNodeGrid")->model();
    ClickCell(form, 0, 0);
    EXPECT_EQ(nodes->index(0, 0).data(), "STOP");
    ClickCell(form, 0, 0);
    EXPECT_EQ(nodes->index(0, 0).data(), "ECHO");
    // The limit lies below the 30 seconds of the node, so a request that merely ran into its
    // timeout would fail here.
    EXPECT_TRUE(BackgroundRequest::WaitForAll(std::chrono::seconds(25))) << "a node has 30 to answer";
    // Lets pending events run, so that a message from the stopped request would appear before the
    // check.
    QTest::qWait(20);
    EXPECT_TRUE(answers.Asked().isEmpty());
}
