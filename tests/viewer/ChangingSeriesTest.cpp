/*
 * Changes series while the viewer shows them and checks which image each view ends on. Files are
 * imported, reordered or deleted behind the open window, and the tests call UpdateTimerTimer
 * directly to have the database looked at again. Images are recognised by their SOP instance UID,
 * because their position in the series shifts when others arrive. Loading runs on after a command,
 * so results are awaited with comesTo instead of being read at once.
 */
#include <QLabel>
#include <QListWidget>
#include <QProcess>
#include <QScrollBar>
#include <QTest>

#include "ViewerInstallation.h"
#include "database/ImportFileToDatabase.h"
#include "imageview/ReadingData.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/controls/SidePanel.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

namespace {

// A series gets images, or another order, while it is being read.
class ChangingSeries : public ViewerInstallation {
protected:
    ChangingSeries() { Settings().AutoTileViews = false; }
    // Puts the phantoms into the study of the first one, numbers them from 1 and opens a column
    // for each. Series n therefore lands in view n. The phantoms are changed in place, so the
    // caller's objects give the UIDs to compare with.
    void Read(const QList<Phantom*>& series) {
        for (Phantom* each : series) {
            each->studyUid = series.first()->studyUid;
            each->seriesNumber = int(series.indexOf(each)) + 1;
            Import(*each);
        }
        Settings().CurrentMonitor1Split = {int(series.size()), 1};
        Open({Row(series.first()->studyUid)});
    }
    TdView* view(int number) { return Parts().views.View(number); }
    QString shown(int number) { return view(number)->DicomData().SopInstUID; }
    void wheel(TdView* target, int notches) {
        // One notch is 120 units, and a negative value turns towards the next image. Several
        // notches go out as one event.
        QWheelEvent event(QPointF(9, 9), target->mapToGlobal(QPointF(9, 9)), {}, {0, -120 * notches}, {}, {},
                          Qt::NoScrollPhase, false);
        QApplication::sendEvent(target, &event);
    }
    bool comesTo(const QString& sopUid, int number) {
        // The UID alone is not enough, because the view may still be loading.
        return Until([&] { return shown(number) == sopUid && !view(number)->IsLoading(); });
    }
};

}  // namespace

TEST_F(ChangingSeries, CoupledViewsStayTogetherInAnotherOrder) {
    Phantom leading(Phantom::CT), following(Phantom::CT);
    leading.slices = following.slices = 12;
    Read({&leading, &following});
    Parts().placement.ShowSeriesImage(view(1), 6);
    Parts().placement.ShowSeriesImage(view(2), 6);
    ASSERT_TRUE(Painted());
    // The coupling tests set this mode before they turn the wheel of one view and expect another
    // to follow.
    Parts().sideBar.SetToolbarMode(0);
    form->Commands()->Find("Slicepositiondown1")->trigger();
    // With 12 slices the reversed order begins with slice 11, and one notch further is slice 10.
    // Both views have to arrive there, each in its own series.
    ASSERT_TRUE(comesTo(leading.sopInstanceUid(11), 1)) << "the new order begins with its first image";
    EXPECT_TRUE(comesTo(following.sopInstanceUid(11), 2)) << shown(2).toStdString();
    wheel(view(1), 1);
    ASSERT_TRUE(comesTo(leading.sopInstanceUid(10), 1));
    EXPECT_TRUE(comesTo(following.sopInstanceUid(10), 2)) << shown(2).toStdString();
}

TEST_F(ChangingSeries, CoupledViewsStayTogetherWhenSlicesArriveBeforeThem) {
    Phantom leading(Phantom::CT), following(Phantom::CT);
    leading.slices = following.slices = 12;
    leading.studyUid = following.studyUid;
    const QStringList files = leading.write(installation.path("leading"));
    // Only slices 6 to 11 are imported at first, so the leading view opens on slice 6 while the
    // other series is complete and opens on slice 0.
    for (const QString& file : files.mid(6)) ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    following.seriesNumber = 2;
    Import(following);
    Settings().CurrentMonitor1Split = {2, 1};
    Open({Row(following.studyUid)});
    ASSERT_EQ(shown(1), leading.sopInstanceUid(6));
    QTest::mouseClick(view(1), Qt::LeftButton, {}, {50, 50});  // an unused view would go to the first image
    Parts().sideBar.SetToolbarMode(0);

    for (const QString& file : files.mid(0, 6)) ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    form->UpdateTimerTimer();
    // The six new slices sort in front. The picture stays the same, but its index goes from 0 to
    // 6.
    ASSERT_EQ(view(1)->LoadedImageNumber(), 6);
    wheel(view(1), 1);
    ASSERT_TRUE(comesTo(leading.sopInstanceUid(7), 1));
    // The other view moves by the one step of the wheel, from 0 to 1. If it took over the new
    // index it would jump past the six slices that arrived.
    EXPECT_TRUE(comesTo(following.sopInstanceUid(1), 2)) << shown(2).toStdString();
}

// The echoes of a series are numbered anew when another one arrives.
TEST_F(ChangingSeries, ViewsAndPhasesStayWithTheirEcho) {
    Phantom mr(Phantom::MR);
    mr.slices = 6;
    const QStringList files = mr.write(installation.path("echoes"));
    for (int i = 0; i < files.size(); ++i) {
        // The files take turns: 0 and 3 get echo 10, 1 and 4 get 50, 2 and 5 get 80.
        const QString echo = QStringList{"10", "50", "80"}[i % 3];
        // Runs the dcmodify program of DCMTK, which has to be in the search path. The option -nb
        // keeps backup files out of the folder.
        ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-i", "EchoTime=" + echo, files[i]}), 0);
        // The shortest echo is held back, so the study opens with 50 in the first view and 80 in
        // the second.
        if (echo == "10") continue;
        ASSERT_FALSE(ImportFileToDatabase(files[i], false).isEmpty());
    }
    Settings().CurrentMonitor1Split = {2, 1};
    Open({Row(mr.studyUid)});
    ASSERT_EQ(shown(1), mr.sopInstanceUid(1));
    ASSERT_EQ(shown(2), mr.sopInstanceUid(2));
    PreparedAnswers answers;
    // Answers the dialog of the command below: ticks the first two rows, which are the two open
    // echoes, and accepts.
    answers.Use([](QDialog& group) {
        auto* list = group.findChild<QListWidget*>();
        for (int row = 0; row < 2; ++row) list->item(row)->setCheckState(Qt::Checked);
        return int(QDialog::Accepted);
    });
    form->Commands()->Find("GroupSeries1")->trigger();

    // Echo 10 comes in front of the others, so 50 and 80 each move up by one number. A view that
    // kept its old number would now go through the wrong echo.
    for (int i : {0, 3}) ASSERT_FALSE(ImportFileToDatabase(files[i], false).isEmpty());
    form->UpdateTimerTimer();
    wheel(view(1), 1);
    wheel(view(2), 1);
    EXPECT_TRUE(comesTo(mr.sopInstanceUid(4), 1)) << shown(1).toStdString();
    EXPECT_TRUE(comesTo(mr.sopInstanceUid(5), 2)) << shown(2).toStdString();
    Parts().views.SetActiveView(view(1));
    // From slice 4 the next phase is slice 5 and then 4 again. The group still consists of the two
    // ticked echoes, without the new one.
    for (const int echo : {5, 4}) {
        form->Commands()->Find("NextPhase1")->trigger();
        EXPECT_TRUE(comesTo(mr.sopInstanceUid(echo), 1)) << shown(1).toStdString();
    }
}

TEST_F(ChangingSeries, AnotherSeriesInACoupledViewMovesNoOtherView) {
    Phantom first(Phantom::CT), second(Phantom::CT), third(Phantom::CT);
    first.slices = second.slices = third.slices = 12;
    Read({&first, &second, &third});
    Parts().sideBar.SetToolbarMode(0);
    wheel(view(1), 3);
    ASSERT_TRUE(comesTo(second.sopInstanceUid(3), 2));
    // The third view has been moved to slice 3 along with the others, so its series comes into
    // view 1 at that slice.
    Parts().placement.LoadSeriesIntoView(view(1), Parts().placement.PlaceOf(view(3)));
    ASSERT_TRUE(comesTo(third.sopInstanceUid(3), 1));
    wheel(view(1), 1);
    ASSERT_TRUE(comesTo(third.sopInstanceUid(4), 1));
    // The second view was at 3 and follows the one notch to 4. If loading the other series had
    // counted as a movement, it would be somewhere else.
    EXPECT_TRUE(comesTo(second.sopInstanceUid(4), 2)) << view(2)->LoadedImageNumber();
}

TEST_F(ChangingSeries, AViewThatTheReaderHasClearedStaysEmpty) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Read({&first, &second});
    Parts().views.SetActiveView(view(2));
    form->Commands()->Find("ClearView1")->trigger();
    ASSERT_TRUE(view(2)->Filename().isEmpty());
    first.slices = 9;
    Import(first);
    form->UpdateTimerTimer();
    // Nine images give a maximum of 8. This shows that the update was noticed, without which the
    // empty second view would prove nothing.
    ASSERT_EQ(view(1)->ScrollBar->maximum(), 8);
    EXPECT_TRUE(view(2)->Filename().isEmpty());
}

TEST_F(ChangingSeries, WhatIsDeletedElsewhereStaysOnTheScreen) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    ASSERT_TRUE(database->DeleteStudy(ct.studyUid));
    form->UpdateTimerTimer();
    EXPECT_EQ(shown(1), ct.sopInstanceUid(0));
    for (const auto* label : Parts().views.findChildren<QLabel*>(Qt::FindDirectChildrenOnly))
        EXPECT_TRUE(label->isHidden()) << label->text().toStdString();
    wheel(view(1), 1);  // the next image's file was deleted
    // No image is expected here. The attempt has to come to an end instead of leaving the view
    // loading.
    EXPECT_TRUE(Until([&] { return !view(1)->IsLoading(); }));
}
