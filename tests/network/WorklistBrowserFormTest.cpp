/*
 * Operates the worklist window through its widgets, as a user would, and checks what it asks the
 * server and what it shows. The fixture writes the address of an AnsweringPeer into the shared
 * settings, from where the form takes it when it searches. Searches run in the background, so the
 * tests wait for the peer's request counter, the rows or a message before they compare anything.
 * Tests about display alone hand their rows straight to ShowResults and need no search.
 */
#include <QAbstractItemModel>
#include <QCheckBox>
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QToolButton>
#include <QTreeView>

#include "FormsTest.h"
#include "network/forms/WorklistBrowserForm.h"
#include "support/AnsweringPeer.h"
#include "support/NextDay.h"
#include "ui/controls/DateField.h"

class WorklistBrowserFormTest : public FormsTest {
protected:
    // Members are constructed before the constructor's body runs, so the peer already has its port
    // here although it is declared last.
    WorklistBrowserFormTest() { Connect(peer.port()); }

    static void Connect(int port) {
        // A reference into the shared settings, so the values hold for forms built later in the
        // same test.
        TWorklistSettings& worklist = Info()->GetDicomSettings()->Worklist;
        worklist.AETitle = "RIS";
        worklist.IP = "127.0.0.1";
        worklist.Port = QString::number(port);
        worklist.StationName = "ROOM1";
    }

    AnsweringPeer peer;
};

TEST_F(WorklistBrowserFormTest, AnOrderIsFoundAndTaken) {
    // The peer does not filter: both orders come back even for a search for Doe, which is why
    // search waits for two rows.
    peer.setAnswers({{"PatientName=Doe^John", "StudyInstanceUID=1.2.3"},
                     {"PatientName=Adams, born Bell^Eve^", "StudyInstanceUID=1.2.4"}});
    TWorklistBrowserForm form;
    form.show();
    auto* list = Find<QTreeView>(form, "vstWorklist");
    const auto search = [&] {
        // Remembered so that an earlier request is not taken for the new one. The rows alone would
        // not do either, as the request must really have gone out.
        const int before = peer.requests();
        auto* name = Find<QLineEdit>(form, "edPatientName");
        name->setFocus();
        QTest::keyClick(name, Qt::Key_Return);
        return QTest::qWaitFor([&] { return peer.requests() > before && list->model()->rowCount() == 2; },
                               60000);
    };
    Type(form, "edPatientName", "Doe, John");
    auto* chkTo = Find<QCheckBox>(form, "chkTo");
    chkTo->click();
    // 31 February is no date. Return must then start no search but show the hint, or the limit
    // would silently be dropped.
    Type(form, "dtTo", "31 Feb 2024");
    QTest::keyClick(Find<QLineEdit>(form, "dtTo"), Qt::Key_Return);
    const QList<QLabel*> labels = form.findChildren<QLabel*>();
    EXPECT_TRUE(std::any_of(labels.begin(), labels.end(), [](const QLabel* label) {
        return label->isVisible() && label->text().startsWith("To: ");
    })) << "no date must not mean every date";
    EXPECT_EQ(peer.requests(), 0);
    Type(form, "dtTo", "31 Jan 2024");
    ASSERT_TRUE(search());
    // What the user types as "Doe, John" goes out with the DICOM caret between the name parts and
    // a wildcard at the end.
    EXPECT_EQ(peer.asked(0x0010, 0x0010), "Doe^John*");
    // A range without a start: everything up to and including 31 January 2024.
    EXPECT_EQ(peer.asked(0x0040, 0x0002), "-20240131");
    EXPECT_EQ(peer.asked(0x0040, 0x0010), "ROOM1");

    EXPECT_FALSE(Find<QPushButton>(form, "btnOK")->isEnabled());
    // visualRect gives viewport coordinates, so the click has to go to the viewport and not to the
    // list itself.
    const QPoint second = list->visualRect(list->model()->index(1, 2)).center();
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, second);
    Click(form, "btnOK");
    EXPECT_EQ(form.result(), QDialog::Accepted);
    EXPECT_EQ(list->model()->index(1, 2).data(), "Adams, born Bell, Eve");
    // The family name itself has a comma. The list may show "Bell, Eve", but the chosen study has
    // to keep the caret, or the name could no longer be split correctly. The empty part at the end
    // is dropped in both.
    EXPECT_EQ(form.SelectedWorklistStudy().PatientName, "Adams, born Bell^Eve");

    chkTo->setChecked(false);
    // The same form is opened a second time: choice and rows must be gone, while the memory of
    // orders already taken stays, as the grey row below shows.
    form.show();
    EXPECT_EQ(form.SelectedWorklistStudy().PatientName, "");
    EXPECT_EQ(list->model()->rowCount(), 0) << "the hospital can have corrected the orders since";
    EXPECT_FALSE(Find<QPushButton>(form, "btnOK")->isEnabled());
    ASSERT_TRUE(search());
    EXPECT_FALSE(list->model()->index(0, 2).data(Qt::ForegroundRole).isValid());
    EXPECT_TRUE(list->model()->index(1, 2).data(Qt::ForegroundRole).isValid()) << "taken before: grey";
}

TEST_F(WorklistBrowserFormTest, TheNextMorningItAsksForTheNewDay) {
    const NextDay day;
    TWorklistBrowserForm form;
    form.show();
    Find<QPushButton>(form, "btnToday")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return peer.requests() == 1; }, 60000));
    Type(form, "dtFrom", "31 Jan 2024");
    // The form is closed over midnight. Opening it again sends the second request without a click,
    // with the typed start kept and the end moved on to the new day.
    form.close();
    day.Come();
    form.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return peer.requests() == 2; }, 60000));
    EXPECT_EQ(peer.asked(0x0040, 0x0002), "20240131-" + QDate::currentDate().toString("yyyyMMdd").toLatin1());
}

TEST_F(WorklistBrowserFormTest, AFailureIsNoEmptyList) {
    // A free port on which nothing listens, so the connection fails.
    const FreePort nobody;
    Connect(nobody);
    TWorklistBrowserForm form;
    form.show();
    Click(form, "btnSearch");
    EXPECT_TRUE(answers.Asked().isEmpty()) << "the window does not wait";
    ASSERT_TRUE(QTest::qWaitFor([&] { return !answers.Asked().isEmpty(); }, 60000));
    EXPECT_EQ(answers.Asked().value(0), "The worklist could not be searched.");

    Click(form, "btnSearch");
    // Closes the window while the second search is still under way. The short wait gives its
    // failure time to arrive, and the number of messages must stay at one.
    form.reject();
    QTest::qWait(200);
    EXPECT_EQ(answers.Asked().size(), 1) << "nobody waits for this answer any more";
}

TEST_F(WorklistBrowserFormTest, ModalitiesAreKeptInAList) {
    TWorklistBrowserForm form;
    form.show();
    auto* box = Find<QComboBox>(form, "cbModality");
    // Typed in small letters, kept in capitals.
    QTest::keyClicks(box->lineEdit(), "pt");
    EXPECT_EQ(box->currentText(), "PT");
    // The list is written at once, in alphabetical order and with an empty first line for no
    // modality. That line is among the 14 entries which the next form reads.
    Find<QToolButton>(form, "btnAddModality")->click();
    QFile file(Info()->ConfigDir() + "WorklistModalities.cfg");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(),
              "\r\nCR\r\nCT\r\nDOC\r\nDX\r\nMG\r\nMR\r\nNM\r\nOT\r\nPT\r\nRF\r\nUS\r\nWSD\r\nXA\r\n");

    TWorklistBrowserForm next;
    auto* again = Find<QComboBox>(next, "cbModality");
    EXPECT_EQ(again->count(), 14);
    again->setEditText("PT");
    Find<QToolButton>(next, "btnRemoveModality")->click();
    EXPECT_EQ(again->findText("PT"), -1);
    EXPECT_EQ(again->currentText(), "");
}

TEST_F(WorklistBrowserFormTest, WhatAnOrderSaysIsShownAsPlainText) {
    TArrStudyInfo rows(1);
    // Qt tool tips render text that looks like markup. The cell must show the characters as they
    // came, while the tool tip of no column may contain a bare "<".
    rows[0].PatientName = rows[0].StudyDescription = "<img src='file:///etc/hostname'> Head";
    TWorklistBrowserForm form;
    form.show();
    form.ShowResults(rows);
    const QAbstractItemModel* orders = Find<QTreeView>(form, "vstWorklist")->model();
    EXPECT_EQ(orders->index(0, 2).data().toString(), rows[0].PatientName);
    for (int column = 0; column < orders->columnCount(); ++column)
        EXPECT_FALSE(orders->index(0, column).data(Qt::ToolTipRole).toString().contains('<'));
}

TEST_F(WorklistBrowserFormTest, TheDescriptionKeepsItsRoom) {
    TWorklistBrowserForm form;
    QHeaderView* header = Find<QTreeView>(form, "vstWorklist")->header();
    QList<int> widths;
    // Opening and closing must not make the width creep, so the three rounds have to agree
    // exactly.
    for (int time = 0; time < 3; ++time) {
        form.show();
        QTest::qWait(50);
        widths << header->sectionSize(8);
        form.reject();
    }
    EXPECT_GE(widths[0], 150);
    EXPECT_EQ(widths, QList<int>(3, widths[0]));
    form.show();
    // Makes the neighbour far too wide. The description gets its minimum of 150 back when the
    // window opens again.
    header->resizeSection(7, 900);
    form.reject();
    form.show();
    EXPECT_GE(header->sectionSize(8), 150) << "another column took all of it";
}

TEST_F(WorklistBrowserFormTest, ColumnsSortTheResults) {
    TArrStudyInfo rows(3);
    // Sorted as text, 02.01.2024 would come before 31.12.2023. Only a comparison as dates gives
    // the order expected below. The German locale is set first because the dates are written its
    // way.
    const char* const dates[] = {"02.01.2024", "01.02.2023", "31.12.2023"};
    QLocale::setDefault(QLocale("de_DE"));
    for (int i = 0; i < 3; ++i) rows[i].StudyDate = dates[i];
    TWorklistBrowserForm form;
    form.show();
    form.ShowResults(rows);
    QHeaderView* header = Find<QTreeView>(form, "vstWorklist")->header();
    const auto dated = [&] {
        QStringList shown;
        for (const TStudyInfo& row : form.WorklistResults()) shown << row.StudyDate;
        return shown;
    };
    const auto click = [&](int column) {
        // A point ten pixels into the section, in the coordinates of the header's viewport, which
        // receives the click.
        const QPoint place(header->sectionViewportPosition(column) + 10, header->height() / 2);
        QTest::mouseClick(header->viewport(), Qt::LeftButton, {}, place);
    };
    auto* list = Find<QTreeView>(form, "vstWorklist");
    list->setCurrentIndex(list->model()->index(0, 0));
    const auto marked = [&] {
        // The selection and the current row have to move together when the rows are sorted.
        EXPECT_EQ(list->selectionModel()->selectedRows().value(0).row(), list->currentIndex().row());
        return form.WorklistResults()[list->currentIndex().row()].StudyDate;
    };
    click(5);
    EXPECT_EQ(dated(), (QStringList{"01.02.2023", "31.12.2023", "02.01.2024"}));
    EXPECT_EQ(marked(), "02.01.2024") << "the mark goes with its order";
    // A second click on the same column turns the order round.
    click(5);
    EXPECT_EQ(dated(), (QStringList{"02.01.2024", "31.12.2023", "01.02.2023"}));
    EXPECT_EQ(marked(), "02.01.2024");
    // The default locale belongs to the whole process and would carry over into later tests.
    QLocale::setDefault(QLocale::c());
}
