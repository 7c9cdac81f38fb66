/*
 * Runs the viewer on a test installation and checks what hanging protocols do to it: which series
 * stands in which view, with what window, rotation, zoom, tool and layout, and how coupled views
 * page together. A test writes protocol files and imports phantoms first, then opens the studies,
 * because the protocol is matched on opening. Pictures arrive later, so many checks wait until the
 * views show what is expected. Dialogs are answered by callbacks that must be prepared before the
 * command that opens them is triggered. The retrieval tests add an archive peer that announces
 * series which the test itself imports.
 */
#include <QComboBox>
#include <QFile>
#include <QLineEdit>
#include <QMenu>
#include <QProcess>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QTest>

#include "ViewerInstallation.h"
#include "core/IniFile.h"
#include "database/ImportFileToDatabase.h"
#include "imageview/ReadingData.h"
#include "network/DcmNetThreadHandler.h"
#include "support/AnsweringPeer.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/PreparedAnswers.h"
#include "ui/controls/SidePanel.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"
#include "viewer/hanging/GeneralPage.h"
#include "viewer/hanging/HangingProtocols.h"
#include "viewer/hanging/SpecificPage.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/ToolSet.h"

namespace {

// Gives the tests a way to put protocol files where the viewer looks for them, on top of the
// installation that the base class sets up.
class Hanging : public ViewerInstallation {
protected:
    // Overwrites a file of the same name completely, and closes it on return, so a test can change
    // the protocols between two openings. A failed ASSERT leaves only this method, not the test
    // that called it.
    void write(const QString& name, const QString& text) {
        QFile file(TConfig::GetInstance()->GetInfo()->HangingsDir() + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
    }
};

/// A study of two series that is being retrieved. The archive sends nothing by itself, so the tests import
/// the series.
class HangingWhileRetrieving : public Hanging {
protected:
    using Job = TDcmNetThreadHandler::Job;

    // The protocol puts "Late" into the first view although "Early" arrives first, so the order on
    // the screen tells whether the protocol was applied. Both phantoms share one study UID; the
    // numbers in brackets count from 0 and the view numbers from 1.
    HangingWhileRetrieving() {
        write("CT.ini",
              "[Early,Late]\nProtocolName=Two\nMonitor1Cols=2\nNumberOfSeries=1\n"
              "SeriesDescription[0]=Early\nViewNumber[0]=2\nSeriesDescription[1]=Late\nViewNumber[1]=1\n");
        early.seriesDescription = "Early";
        late.seriesDescription = "Late";
        late.studyUid = early.studyUid;
        late.seriesNumber = 2;
    }
    // The job has to end here, while the peer it talks to still exists; the members are destroyed
    // only after this body.
    ~HangingWhileRetrieving() override { End(); }

    /// What the archive tells about the series of the study.
    enum Telling { Nothing, Numbers, Descriptions };
    /// Retrieves the study, brings the first series and opens it.
    void OpenWithFirstSeries(Telling told) {
        QList<QStringList> answers;
        for (const Phantom* series : {&early, &late}) {
            // The modality is read when the study is opened for retrieval, so a test must set
            // lateModality before it calls this method.
            answers << QStringList{"SeriesInstanceUID=" + series->seriesUid,
                                   "Modality=" + (series == &late ? lateModality : "CT")};
            // Without descriptions the viewer can learn how many series there are and of what
            // modality, but not which protocol section they belong to.
            if (told == Descriptions) answers.last() << "SeriesDescription=" + series->seriesDescription;
        }
        peer.setAnswers(answers);
        // So large a count, with a pause, keeps the retrieval from finishing by itself, so that
        // End decides when it is over.
        peer.setMovedImages(10000);
        peer.setPause(10);
        TStudyInfo row;
        row.StudyInstanceUID = early.studyUid;
        row.Checked = TriStateCheck::Checked;
        row.Server = row.ServerAET = "ARCHIVE";
        row.ServerIP = "127.0.0.1";
        row.ServerPort = QString::number(peer.port());
        job = std::make_shared<TDCMNetThrdClass>();
        job->SetStudyInfoArray({row});
        // For Nothing the job moves without a query beforehand, so the answers set above are not
        // asked for and the second series stays unknown until it is imported.
        job->NoFindBeforeMove = told == Nothing;
        TDcmNetThreadHandler::Instance().Add(job);
        // The study must count as being retrieved when it is opened, so this waits until the peer
        // has received the move request. If that fails, nothing is opened and the job is still
        // ended by the destructor.
        ASSERT_TRUE(Until([&] { return !peer.moveDestination().isEmpty(); }));
        Import(early);
        Open({Row(early.studyUid)});
    }
    // May be called by the test and again by the destructor; the reset at its end makes the second
    // call do nothing. It waits until the handler has let go of the job, since aborting alone does
    // not mean that it is over.
    void End() {
        if (!job) return;
        TDcmNetThreadHandler::Instance().Abort(job->Id());
        EXPECT_TRUE(Until([&] { return !TDcmNetThreadHandler::Instance().Contains(job.get()); }));
        job.reset();
    }

    AnsweringPeer peer;
    Phantom early{Phantom::CT}, late{Phantom::CT};
    QString lateModality = "CT";
    Job job;
};

}  // namespace

TEST_F(Hanging, ASpecificProtocolPlacesTheSeries) {
    // The section names the series in another order than the study has them, and must be found all
    // the same. Keys ending in a number after the bracket belong to the second alternative, which
    // has other tiles, another rotation and only one series.
    write(
        "CT.ini",
        "[Late,Early]\nNumberOfHPs=1\nProtocolName=Side by side\nProtocolName1=Late alone\n"
        "Monitor1Cols=2\nMonitor1Rows=1\nNumberOfSeries=1\nPresentationMode=0\n"
        "SeriesDescription[0]=Late\nViewNumber[0]=1\nTiling[0]=2X1\nRotation[0]=90\n"
        "SeriesDescription[1]=Early\nViewNumber[1]=2\nWindowType[1]=2\nWinWidth[1]=1400\nWinCenter[1]=-400\n"
        "Monitor1Cols1=1\nMonitor1Rows1=1\nNumberOfSeries1=0\n"
        "SeriesDescription[0]1=Late\nViewNumber[0]1=1\nTiling[0]1=2X2\nRotation[0]1=180\n");
    Open({Study("Patient", {"Early", "Late"})});
    EXPECT_EQ(Shown(), (QStringList{"Late", "Early"}));
    const QList<TdView*> views = Parts().views.VisibleViews();
    EXPECT_EQ(views[0]->GetTiling(), QPoint(2, 1));
    // PresentationMode=0 in the protocol is what couples the two views.
    EXPECT_TRUE(views[0]->Synchronize() && views[1]->Synchronize());
    EXPECT_EQ(views[0]->Display().ImageRotationAngle(), 90);
    EXPECT_EQ(views[1]->Display().WindowWidth(), 1400);
    EXPECT_EQ(views[1]->Display().WindowCenter(), -400);
    EXPECT_EQ(form->Commands()->Menu("HPPopup")->actions().size(), 2);

    // Moves on to the second alternative, "Late alone". Its rotation of 180 replaces the 90 of the
    // first; added up they would give 270.
    form->Commands()->Find("NextHangingProtokol1")->trigger();
    ASSERT_TRUE(Until([&] { return Shown() == QStringList{"Late"}; }));
    const TdView* alone = Parts().views.VisibleViews()[0];
    EXPECT_EQ(alone->GetTiling(), QPoint(2, 2));
    EXPECT_EQ(alone->Display().ImageRotationAngle(), 180) << "not added to that of the protocol before";
    // The enabled state of the commands is brought up to date here. The second alternative is the
    // last one, so only the way back is open.
    form->Commands()->Refresh();
    EXPECT_FALSE(form->Commands()->Find("NextHangingProtokol1")->isEnabled());
    EXPECT_TRUE(form->Commands()->Find("PreviousHangingProtokol1")->isEnabled());
}

// Two series in a grid of 3 x 1 leave the third view empty. The five columns of the section
// "Other" must have no effect, as no series of the study matches it.
TEST_F(Hanging, TheGeneralSectionLaysOutTheRest) {
    write(
        "CT.ini",
        "[GENERAL]\nAutoLayout=0\nMonitor1Cols=3\nMonitor1Rows=1\nDefaultZoom=1\n[Other]\nMonitor1Cols=5\n");
    Open({Study("Patient", {"A", "B"})});
    EXPECT_EQ(Shown(), (QStringList{"A", "B", ""}));
    EXPECT_EQ(form->GetActViewer()->Display().ImageZoomPct(), 100);
}

// The general section turns the automatic layout off but names no grid, so the 2 x 1 of the
// reader's settings applies. It must return even though the reader had enlarged a view before the
// next patient was opened.
TEST_F(Hanging, WithoutAGridTheReadersOwnComesBack) {
    write("CT.ini", "[GENERAL]\nAutoLayout=0\nDefaultZoom=1\n");
    Settings().AutoTileViews = false;
    Settings().CurrentMonitor1Split = {2, 1};
    Open({Study("First^Patient", {"A", "B"})});
    ASSERT_EQ(Shown(), (QStringList{"A", "B"}));
    TdView* second = Parts().views.VisibleViews()[1];
    DoubleClick(second, {50, 50});
    ASSERT_EQ(Shown(), QStringList("B")) << "enlarged";
    Open({Study("Next^Patient", {"C"})});
    EXPECT_EQ(Shown(), (QStringList{"C", ""}));
    // The second view was active when it was enlarged and is empty now, so the active view has to
    // move to one that has a picture.
    EXPECT_TRUE(form->GetActViewer()->isVisible() && form->GetActViewer()->HasImage()) << "has the keys";
}

TEST_F(Hanging, TheLastOfSeveralQuickChoicesHolds) {
    // The first alternative rotates and sets a window, the second does neither. A leftover of the
    // first would therefore show after the last choice.
    write("CT.ini",
          "[A]\nNumberOfHPs=1\nSeriesDescription[0]=A\nViewNumber[0]=1\nRotation[0]=90\nWindowType[0]=2\n"
          "WinWidth[0]=1400\nWinCenter[0]=-400\nNumberOfSeries=0\n"
          "SeriesDescription[0]1=A\nViewNumber[0]1=1\nNumberOfSeries1=0\n");
    const TStudyInfo study = Study("Patient", {"A"});
    Open({study});
    ASSERT_EQ(form->GetActViewer()->Display().ImageRotationAngle(), 90);
    Parts().data.cache.Clear();  // so that the pictures come after the reader's choices
    // The choices follow each other without waiting, so loads started for the earlier ones may
    // still be under way when the last one is made. Ending on 1 means that neither the rotation of
    // 90 nor the width of 1400 may remain.
    for (const int choice : {1, 0, 1}) emit Parts().hanging.AlternativeChosen(choice);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(form->GetActViewer()->Display().ImageRotationAngle(), 0);
    EXPECT_NE(form->GetActViewer()->Display().WindowWidth(), 1400);
}

// Only CT has a file, which asks for automatic contrast and a fixed zoom. The MR study that
// follows in the same view must open with neither.
TEST_F(Hanging, AProtocolRulesItsOwnStudyAlone) {
    write("CT.ini", "[GENERAL]\nDefaultWindowing=2\nDefaultZoom=1\n");
    const TStudyInfo ruled = Study("First^Patient", {"A"});
    Phantom mr(Phantom::MR);
    Import(mr);
    Open({ruled});
    EXPECT_TRUE(form->GetActViewer()->FAutoContrast);
    EXPECT_FALSE(form->GetActViewer()->Display().FitInZoom());
    // The next patient comes before the first picture is there.
    form->ShowStudies({ruled}, false);
    // Waits only until the view knows its file, not until it is painted. That way the CT settings
    // may still be pending when the MR study takes over the view.
    ASSERT_TRUE(Until([&] { return !form->GetActViewer()->Filename().isEmpty(); }));
    Open({Row(mr.studyUid)});
    EXPECT_FALSE(form->GetActViewer()->FAutoContrast);
    EXPECT_TRUE(form->GetActViewer()->Display().FitInZoom());
}

// The MR file sets the opposite of the reader's settings in every respect checked below. Opening
// the MR and then the CT study shows that the protocol rules the views while it applies, and that
// the stored settings stay as they were.
TEST_F(Hanging, NothingOfAProtocolBecomesTheReadersOwn) {
    write(
        "MR.ini",
        "[GENERAL]\nAutoLayout=0\nMonitor1Cols=3\nMonitor1Rows=2\nDefaultWindowing=1\nScope=1\nTextOverlay="
        "0\n"
        "BitmapOverlay=0\nDefaultTool=7\nPresentationMode=3\n[BottomBar]\nSlot0=EraseBtn\nVisibleTools=4\n");
    Settings().AutoTileViews = false;
    Settings().ApplyEmbeddedVOILut = Settings().ShowBitmapOverlays = true;
    Settings().CurrentMonitor1Split = {2, 1};
    Settings().LeftToolBarIndex = 4;
    QFile own(TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "DefaultTools.ini");
    ASSERT_TRUE(own.open(QIODevice::WriteOnly));
    own.write("[BottomBar]\nSlot1=ModifyBtn\n");
    own.close();
    // The window is made after the settings and the tool file are written, so that it starts out
    // with the reader's own tool bar and mode.
    MakeWindow();
    const auto toolBar = [&] {
        return QStringList{Parts().toolPanel.GetBtnName(0), Parts().toolPanel.GetBtnName(1),
                           Parts().toolPanel.GetBtnName(11)};
    };
    const QStringList before = toolBar();
    EXPECT_EQ(before[1], "ModifyBtn");

    Phantom mr(Phantom::MR);
    Import(mr);
    const TStudyInfo other = Study("Patient", {"A"});
    // Compares what the views and bars show, which changes with the protocol, and then the stored
    // settings, which must be the same in both cases.
    const auto isRuled = [&](bool ruled) {
        const TdView* view = form->GetActViewer();
        EXPECT_EQ(Parts().views.Grid(1), ruled ? QPoint(3, 2) : QPoint(2, 1));
        EXPECT_EQ(view->Display().UseVoiLut(), !ruled);
        EXPECT_EQ(view->Display().Scope(), ruled ? 1 : 0);
        EXPECT_EQ(view->Display().ShowOverlay(), !ruled);
        EXPECT_EQ(view->Display().State().showOverlay, !ruled);
        EXPECT_EQ(view->Tool(), ruled ? 7 : 0);
        EXPECT_EQ(Parts().sideBar.ToolbarMode(), ruled ? 3 : 4);
        // The protocol fills slot 0 and shows four tools. Slot 1 then holds WindowDynBtn and not
        // the reader's ModifyBtn, and slot 11 lies beyond the visible ones.
        if (ruled)
            EXPECT_EQ(toolBar(), (QStringList{"EraseBtn", "WindowDynBtn", "INVALID"}));
        else
            EXPECT_EQ(toolBar(), before);
        EXPECT_TRUE(Settings().ApplyEmbeddedVOILut && Settings().ShowBitmapOverlays);
        EXPECT_EQ(Settings().CurrentMonitor1Split, QPoint(2, 1));
        EXPECT_EQ(Settings().LeftToolBarIndex, 4);
    };
    Open({Row(mr.studyUid)});
    isRuled(true);
    Open({other});
    isRuled(false);

    // Side by side each study has the settings of its own modality.
    Open({Row(mr.studyUid), other});
    // Puts the CT series into the second view while the tab of the MR study is in front. The
    // settings must follow the modality of the series in the view, not that of the tab.
    TdView* second = Parts().views.View(2);
    Parts().placement.LoadSeriesIntoView(second, Parts().studies.PlaceOf(1, "1/0"));
    ASSERT_TRUE(Painted());
    EXPECT_TRUE(second->Display().UseVoiLut() && second->Display().ShowOverlay());
    EXPECT_FALSE(form->GetActViewer()->Display().UseVoiLut());
}

// Rotation and window are changed by hand after the protocol was applied, the zoom is not. On
// opening again the first two come back as the reader left them, and the zoom still follows the
// protocol with 100 percent.
TEST_F(Hanging, WhatTheReaderHasSetGoesBeforeTheProtocol) {
    write("CT.ini",
          "[A]\nNumberOfSeries=0\nSeriesDescription[0]=A\nViewNumber[0]=1\nRotation[0]=90\nWindowType[0]=2\n"
          "WinWidth[0]=1400\nWinCenter[0]=-400\nZoomType[0]=1\n");
    const TStudyInfo study = Study("Patient", {"A"});
    Open({study});
    // The reference is used again after the second Open, which requires that the view lives on
    // when studies are opened anew.
    ViewDisplay& display = form->GetActViewer()->Display();
    ASSERT_EQ(display.ImageRotationAngle(), 90);
    display.SetImageRotationAngle(180);
    display.SetWindow(300, 20);
    Open({study});
    EXPECT_EQ(display.ImageRotationAngle(), 180);
    EXPECT_EQ(display.WindowWidth(), 300);
    EXPECT_EQ(display.ImageZoomPct(), 100);
}

// Both ways of windowing compute a window whenever a series is loaded, and so could overwrite the
// one set by hand. The series therefore leaves the view, returns, and is opened once more, and
// must show 700 each time.
TEST_F(Hanging, AWindowStaysWithItsSeriesWhenAnotherStudyTakesTheView) {
    Settings().ApplyEmbeddedVOILut = true;
    Phantom prior(Phantom::MR);
    Import(prior);
    for (const char* windowing : {"1", "2"}) {  // 1: as the file says; 2: auto contrast
        write("CT.ini", QStringLiteral("[GENERAL]\nDefaultWindowing=%1\n").arg(windowing));
        const TStudyInfo study = Study("Patient", {"A"});
        Open({study, Row(prior.studyUid)});
        TdView* view = form->GetActViewer();
        view->Display().SetWindow(700, 150);
        // Loads the series of the prior study and then the one of the first study again; the index
        // is that of the study, and "1/0" names its series.
        for (const int other : {1, 0}) {
            Parts().placement.LoadSeriesIntoView(view, Parts().studies.PlaceOf(other, "1/0"));
            ASSERT_TRUE(Painted());
        }
        EXPECT_EQ(view->Display().WindowWidth(), 700) << windowing;
        Open({study});
        EXPECT_EQ(view->Display().WindowWidth(), 700) << windowing << ", opened again";
    }
}

TEST_F(Hanging, AWindowHoldsForTheWholeSeries) {
    write("CT.ini",
          "[A]\nNumberOfSeries=0\nSeriesDescription[0]=A\nViewNumber[0]=1\nWindowType[0]=2\n"
          "WinWidth[0]=1400\nWinCenter[0]=-400\n");
    Phantom series(Phantom::CT);
    series.seriesDescription = "A";
    const QStringList files = series.write(installation.path("series"));
    // Gives the second slice a window width of its own in the file, before the import. DCMTK's
    // dcmodify must be installed for this; -nb keeps it from leaving a backup file beside the
    // series.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-q", "-m", "0028,1051=900", files[1]}), 0);
    for (const QString& file : files) ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    Open({Row(series.studyUid)});
    TdView* view = form->GetActViewer();
    EXPECT_EQ(view->Display().WindowWidth(), 1400);
    // Paging to the changed slice must keep the 1400 of the protocol. If the window were taken
    // from each picture anew, 900 would appear here.
    Parts().placement.ShowSeriesImage(view, 1);
    ASSERT_TRUE(Until([&] { return view->LoadedImageNumber() == 1 && !view->IsLoading(); }));
    EXPECT_EQ(view->Display().WindowWidth(), 1400);
    EXPECT_EQ(view->Display().WindowCenter(), -400);
}

// The protocol file is found by the modalities of the study, so "../x" would lead out of the
// folder to the x.ini one level up. That file asks for 3 x 3 views; the grid of 1 x 1 shows that
// it was not read.
TEST_F(Hanging, NothingOutsideTheFolderIsRead) {
    QFile secret(TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "x.ini");
    ASSERT_TRUE(secret.open(QIODevice::WriteOnly));
    secret.write("[GENERAL]\nAutoLayout=0\nMonitor1Cols=3\nMonitor1Rows=3\n");
    secret.close();
    TStudyInfo study = Study("Patient", {"A"});
    study.Modalities = "../x";
    Open({study});
    EXPECT_EQ(Parts().views.Grid(1), QPoint(1, 1));
}

// Follows one protocol through its life: cancelled, saved, applied to the next patient, saved
// again, joined by a second one, and deleted. Each step works on the file and screen that the one
// before has left, so their order matters.
TEST_F(Hanging, TheReadersLayoutIsKeptForTheNextStudyOfItsKind) {
    const TStudyInfo first = Study("First^Patient", {"Scan", "Scan", "Lung"});
    const TStudyInfo next = Study("Next^Patient", {"Scan", "Scan", "Lung"});
    Open({first});
    const auto place = [&](int view, const char* series) {
        Parts().placement.LoadSeriesIntoView(Parts().views.View(view), Parts().studies.PlaceOf(0, series));
    };
    // Goes by the identifiers of the series, because two of them are called "Scan" and their
    // descriptions could not tell them apart.
    const auto numbers = [&] {
        QStringList ids;
        for (const TdView* view : Parts().views.VisibleViews())
            ids << Parts().studies.ThumbId(Parts().placement.PlaceOf(view));
        return ids;
    };
    Parts().placement.SetSplitView(4, 1, 1);
    // The lung series stands in the first and the last view, and the two scans stand in reverse
    // order. This makes the next study prove that a series may hang twice and that series of equal
    // description are told apart by their order.
    place(4, "3/0");
    place(1, "3/0");
    place(2, "2/0");
    place(3, "1/0");
    ASSERT_TRUE(Painted());
    Parts().views.View(1)->Display().SetImageRotationAngle(90);
    Parts().views.View(1)->Display().SetWindow(1400, -400);
    Parts().tools.Choose(MouseTool::Window);

    QAction* command = form->Commands()->Find("HangingProtocolls1");
    // Builds the answer for the dialog: it enters the name, asks for the window to be stored as it
    // is, and saves. The radio button is found by its caption; if none has this text, nothing is
    // clicked and the check for 1400 fails later.
    const auto save = [](const QString& name) {
        return [name](QDialog& dialog) {
            auto* page = dialog.findChild<SpecificPage*>();
            page->SetName(name);
            page->Choose(2);
            for (QRadioButton* button : page->findChildren<QRadioButton*>())
                if (button->text() == "Custom (W/C)") button->click();
            dialog.findChild<QPushButton*>("btnSave")->click();
            return dialog.result();
        };
    };
    PreparedAnswers answers;
    // Cancelling comes first, while no file exists yet, so the mere existence of the file tells
    // whether something was written.
    answers.Use([](QDialog&) { return int(QDialog::Rejected); });
    command->trigger();
    EXPECT_FALSE(QFile::exists(Parts().hanging.PathForStudy())) << "cancelled";
    answers.Use(save("Lung first"));
    command->trigger();

    Open({next});
    EXPECT_EQ(numbers(), (QStringList{"3/0", "2/0", "1/0", "3/0"}))
        << "those of one description keep their order";
    EXPECT_EQ(Parts().views.View(1)->Display().ImageRotationAngle(), 90);
    EXPECT_EQ(Parts().views.View(1)->Display().WindowWidth(), 1400);
    EXPECT_EQ(Parts().views.View(2)->Display().ImageRotationAngle(), 0);
    EXPECT_EQ(Parts().tools.Current(), MouseTool::Window);

    // A protocol that is saved once more keeps its window.
    answers.Use([](QDialog& dialog) {
        dialog.findChild<QPushButton*>("btnSave")->click();
        return dialog.result();
    });
    // The dialog asks whether to add another alternative; No replaces the one on the screen. The
    // callback leaves the window setting alone, which must then come from the stored protocol and
    // not fall back to a default.
    answers.Press(QMessageBox::No);
    command->trigger();
    Open({next});
    EXPECT_EQ(Parts().views.View(1)->Display().WindowWidth(), 1400);

    // A second protocol for the same series is used at once.
    Parts().placement.SetSplitView(1, 1, 1);
    answers.Use(save("One")).Press(QMessageBox::Yes);
    command->trigger();
    EXPECT_EQ(form->Commands()->Menu("HPPopup")->actions().size(), 2);
    // The new one is the last alternative and already in use, so there is no next one to go to.
    EXPECT_FALSE(form->Commands()->Find("NextHangingProtokol1")->isEnabled());
    EXPECT_EQ(Parts().views.VisibleViews().size(), 1);

    const auto remove = [](QDialog& dialog) {
        dialog.findChild<QPushButton*>("btDelete")->click();
        return dialog.result();
    };
    answers.Use(remove).Press(QMessageBox::Yes);
    command->trigger();
    // Reads the file from disk for each call and not from the viewer's memory. The check for
    // protocols comes first because first() must not be called on an empty list.
    const auto left = [&] {
        const HangingProtocolFile file(Parts().hanging.PathForStudy());
        return file.HasProtocols() ? file.Alternatives(file.Sections().first()) : QStringList();
    };
    EXPECT_EQ(left(), QStringList("Lung first")) << "only the one on the screen goes";
    // The remaining protocol is applied after the deletion; the next command must find it on the
    // screen, or it would have nothing to delete.
    ASSERT_TRUE(Painted());
    answers.Use(remove).Press(QMessageBox::Yes);
    command->trigger();
    EXPECT_EQ(left(), QStringList());
}

// The user drags the series in the editor's small picture of the screen.
TEST_F(Hanging, SeriesChangePlacesInTheEditor) {
    const TStudyInfo first = Study("First^Patient", {"A", "B", "C", "D"});
    const TStudyInfo next = Study("Next^Patient", {"A", "B", "C", "D"});
    Open({first});
    Parts().placement.SetSplitView(2, 2, 1);
    ASSERT_TRUE(Until([&] { return Shown() == QStringList({"A", "B", "C", "D"}); }));
    PreparedAnswers answers;
    // Exchanges the places 1 and 4 and drags the series of place 2 out of the map: A, B, C, D
    // becomes D, B, C, A and then D, nothing, C, A. The emptied place is kept and the others do
    // not move up.
    answers.Use([](QDialog& dialog) {
        // The dialog has to be visible before the places are asked for, since their points depend
        // on the size that the map gets when it is laid out.
        dialog.show();
        ScreenMap* screen = dialog.findChild<SpecificPage*>()->findChild<ScreenMap*>();
        const auto drag = [screen](QPoint from, QPoint to) {
            QTest::mousePress(screen, Qt::LeftButton, {}, from);
            QTest::mouseMove(screen, (from + to) / 2);
            QTest::mouseMove(screen, to);
            QTest::mouseRelease(screen, Qt::LeftButton, {}, to);
        };
        drag(screen->PointOf({1, 1}), screen->PointOf({1, 4}));
        drag(screen->PointOf({1, 2}), QPoint(-60, -60));
        // Return in the name field has to save just as the button does; without it the arrangement
        // would not reach the next study.
        QTest::keyClick(dialog.findChild<SpecificPage*>()->FirstField(), Qt::Key_Return);
        return dialog.result();
    });
    form->Commands()->Find("HangingProtocolls1")->trigger();
    const QStringList arranged{"D", "", "C", "A"};
    EXPECT_TRUE(Until([&] { return Shown() == arranged; })) << Shown().join(',').toStdString();
    Open({next});
    EXPECT_EQ(Shown(), arranged);
}

// A study with an added capture must keep its protocol.
TEST_F(Hanging, WhatIsAddedToTheImagesChangesNoProtocol) {
    write("CT.ini",
          "[Early,Late]\nProtocolName=Two\nMonitor1Cols=2\nNumberOfSeries=1\n"
          "SeriesDescription[0]=Late\nViewNumber[0]=1\nSeriesDescription[1]=Early\nViewNumber[1]=2\n");
    const TStudyInfo study = Study("Patient", {"Early", "Late"});
    // The phantom is written as CT and then turned into OT with dcmodify, because the file must be
    // changed before it is imported. It joins the study under its UID as a third series.
    Phantom capture(Phantom::CT);
    capture.patientName = capture.patientId = "Patient";
    capture.studyUid = study.StudyInstanceUID;
    capture.seriesNumber = 9;
    capture.slices = 1;
    const QString file = capture.write(installation.path("capture")).first();
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-q", "-m", "0008,0060=OT", file}), 0);
    ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    // With the capture counted, the file name and the section would both be different, and the
    // protocol for "Early" and "Late" would not be found.
    Open({Row(study.StudyInstanceUID)});
    EXPECT_EQ(Shown(), (QStringList{"Late", "Early"}));
}

// The archive names both descriptions, so the section can be matched before "Late" is here. Its
// view stays empty and "Early" goes straight to the second one, instead of moving there later.
TEST_F(HangingWhileRetrieving, PlacesWaitForTheSeriesThatTheArchiveNames) {
    OpenWithFirstSeries(Descriptions);
    EXPECT_EQ(Shown(), (QStringList{"", "Early"}));
    Import(late);
    EXPECT_TRUE(Until([&] {
        return Shown() == QStringList({"Late", "Early"});
    })) << Shown().join('|').toStdString();
}

// Runs the test below once for each modality that the archive may announce for the second series,
// none of which is shown as pictures in a view.
class WithoutPictures : public HangingWhileRetrieving, public testing::WithParamInterface<const char*> {};

TEST_P(WithoutPictures, ASeriesGetsNoView) {
    // Empties the file that the fixture has written, so that the automatic layout decides. It
    // counts the announced series, and must count one and not two.
    write("CT.ini", "");
    lateModality = GetParam();
    Settings().AutoTileViews = true;
    OpenWithFirstSeries(Numbers);
    EXPECT_EQ(Shown(), QStringList("Early"));
}

INSTANTIATE_TEST_SUITE_P(Hanging, WithoutPictures, testing::Values("RTSTRUCT", "RTDOSE", "PR"));

// The archive tells that there are two series but not what they are called. "Early" is shown at
// once, and the protocol can be matched only when the second one has been imported; the retrieval
// is still running then.
TEST_F(HangingWhileRetrieving, WithoutDescriptionsItIsMatchedAgainWhenAllSeriesAreHere) {
    OpenWithFirstSeries(Numbers);
    EXPECT_EQ(Shown().value(0), "Early");
    Import(late);
    EXPECT_TRUE(Until([&] {
        return Shown() == QStringList({"Late", "Early"});
    })) << Shown().join('|').toStdString();
}

// Here nobody tells how many series will come, so the study counts as complete only when the
// retrieval is over. That is why End is called before the wait, unlike in the test before.
TEST_F(HangingWhileRetrieving, WithoutSuchAListItIsMatchedAgainAtTheEnd) {
    OpenWithFirstSeries(Nothing);
    EXPECT_EQ(Shown().value(0), "Early");
    Import(late);
    End();
    EXPECT_TRUE(Until([&] {
        return Shown() == QStringList({"Late", "Early"});
    })) << Shown().join('|').toStdString();
}

// The protocol asks for coupled views with mode 0. While series are still arriving this is held
// back, and the bar stays at 4.
TEST_F(HangingWhileRetrieving, ItsViewsAreNotCoupled) {
    write("CT.ini", "[GENERAL]\nPresentationMode=0\n");
    OpenWithFirstSeries(Nothing);
    EXPECT_FALSE(form->GetActViewer()->Synchronize()) << "the next series would not be coupled";
    EXPECT_EQ(Parts().sideBar.ToolbarMode(), 4);
}

TEST_F(HangingWhileRetrieving, ButNotUnderTheReadersHands) {
    OpenWithFirstSeries(Nothing);
    // A click into the view is enough to count as work by the reader. From then on the layout may
    // no longer be changed, although the protocol would match once "Late" is here.
    QTest::mouseClick(form->GetActViewer(), Qt::LeftButton, {}, {50, 50});
    Import(late);
    End();
    // The update is called directly instead of waiting for its timer. The first call lets the
    // viewer find the second series, and the one after the wait gives it the chance to match
    // again, which it must not use.
    Parts().display.UpdateTimerTimer();
    ASSERT_TRUE(Until([&] { return Parts().studies.Series(0).size() == 2; }));
    Parts().display.UpdateTimerTimer();
    EXPECT_EQ(Shown().value(0), "Early");
}

// These protocols come from an earlier version, in which reports counted as series, too.
TEST_F(Hanging, DeletingTakesTheProtocolOnTheScreen) {
    const TStudyInfo study = Study("Patient", {"Early", "Late"});
    Phantom report(Phantom::CT);
    report.patientName = report.patientId = "Patient";
    report.studyUid = study.StudyInstanceUID;
    report.seriesDescription = "Report";
    report.slices = 1;
    const QString file = report.write(installation.path("report")).first();
    // Turns the phantom into a structured report, so the study has the modalities CT and SR. The
    // file CTSR.ini and the section with "Report" are keyed by all its series, reports included.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-q", "-m", "0008,0060=SR", file}), 0);
    ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    write("CTSR.ini",
          "[Early,Late,Report]\nNumberOfHPs=1\nProtocolName=Two\nMonitor1Cols=2\nNumberOfSeries=1\n"
          "SeriesDescription[0]=Late\nViewNumber[0]=1\nSeriesDescription[1]=Early\nViewNumber[1]=2\n"
          "ProtocolName1=One\nSeriesDescription[0]1=Late\nViewNumber[0]1=1\n"
          "[Other,Report]\nProtocolName=Other\n");
    // A file for the pictures alone exists as well, but has no section for this study. The search
    // must therefore go on to CTSR.ini, and deleting must later act on that file and not on this
    // one.
    write("CT.ini", "[Another]\nProtocolName=Another\n");
    Open({Row(study.StudyInstanceUID)});
    EXPECT_EQ(Shown(), (QStringList{"Late", "Early"}));

    PreparedAnswers answers;
    answers
        .Use([](QDialog& dialog) {
            EXPECT_EQ(dialog.findChild<SpecificPage*>()->Name(), "Two");
            dialog.findChild<QPushButton*>("btDelete")->click();
            return dialog.result();
        })
        .Press(QMessageBox::Yes);
    form->Commands()->Find("HangingProtocolls1")->trigger();
    const QString folder = TConfig::GetInstance()->GetInfo()->HangingsDir();
    const HangingProtocolFile older(folder + "CTSR.ini"), newer(folder + "CT.ini");
    // Of the three protocols in two files only the one that was on the screen goes. Its neighbour
    // in the same section moves up and is shown at once.
    EXPECT_EQ(older.Alternatives("Early,Late,Report"), QStringList("One"));
    EXPECT_TRUE(older.Has("Other,Report") && newer.Has("Another"));
    EXPECT_TRUE(Until([&] { return Shown() == QStringList("Late"); })) << Shown().join('|').toStdString();
}

TEST_F(Hanging, ProtocolsThatAreGoneLeaveNoEmptyViews) {
    write("CT.ini",
          "[Early,Late]\nNumberOfHPs=1\nProtocolName=One\nSeriesDescription[0]=Early\nViewNumber[0]=1\n"
          "ProtocolName1=Two\nSeriesDescription[0]1=Late\nViewNumber[0]1=1\n");
    Open({Study("Patient", {"Early", "Late"})});
    ASSERT_EQ(Shown(), QStringList("Early"));
    // This object stands for the editor: it changes the file behind the viewer's back, and the
    // viewer still believes that there are two alternatives.
    HangingProtocolFile file(Parts().hanging.PathForStudy());
    // The first round erases "Two", and choosing index 1 falls back to "One", which shows "Early".
    // The second erases "One", and without a protocol both series are laid out.
    for (const QStringList& shown : {QStringList("Early"), QStringList{"Early", "Late"}}) {
        // "Delete" takes effect at once, and the editor is left with "Cancel".
        file.Erase("Early,Late", int(file.Alternatives("Early,Late").size()) - 1);
        ASSERT_TRUE(file.Save());
        emit Parts().hanging.AlternativeChosen(1);
        EXPECT_TRUE(Until([&] { return Shown() == shown; })) << Shown().join('|').toStdString();
    }
}

TEST_F(Hanging, TheMenuNamesNoProtocolsThatAreGone) {
    const QString general = "[GENERAL]\nAutoLayout=1\n";
    write("CT.ini", general + "[Early,Late]\nNumberOfHPs=1\nSeriesDescription[0]=Early\nViewNumber[0]=1\n");
    Open({Study("Patient", {"Early", "Late"})});
    // Takes the section away while the viewer still offers its two alternatives. The command for
    // the next one finds nothing to apply, so the general section lays out both series and the way
    // back is closed, too.
    write("CT.ini", general);
    form->Commands()->Find("NextHangingProtokol1")->trigger();
    EXPECT_TRUE(Until([&] { return Shown() == QStringList{"Early", "Late"}; }));
    EXPECT_FALSE(form->Commands()->Find("PreviousHangingProtokol1")->isEnabled());
}

// A file exists for the modality, but has neither a section for this study nor a general one. The
// mode must then come from the settings and not from a default for the missing entry.
TEST_F(Hanging, WithoutAGeneralSectionTheReadersOwnModeHolds) {
    write("CT.ini", "[Spine]\nProtocolName=Spine\n");
    Settings().LeftToolBarIndex = 3;
    Open({Study("Patient", {"A"})});
    EXPECT_EQ(Parts().sideBar.ToolbarMode(), 3);
}

// Position 27 is the first place of the second monitor. With only one monitor the grid of two
// columns grows by the one column of the other, and A follows C and B.
TEST_F(Hanging, OnOneMonitorTheSeriesOfBothStandInOneGrid) {
    write("CT.ini",
          "[A,B,C]\nProtocolName=Two monitors\nMonitor1Cols=2\nMonitor2Cols=1\nNumberOfSeries=2\n"
          "SeriesDescription[0]=A\nViewNumber[0]=27\nMonitor[0]=2\n"
          "SeriesDescription[1]=B\nViewNumber[1]=2\nSeriesDescription[2]=C\nViewNumber[2]=1\n");
    Open({Study("Patient", {"A", "B", "C"})});
    EXPECT_EQ(Shown(), (QStringList{"C", "B", "A"}));
    PreparedAnswers answers;
    answers.Use([](QDialog& dialog) {
        dialog.findChild<QPushButton*>("btnSave")->click();
        return dialog.result();
    });
    // What is on the screen is one grid of 3 x 1, which is not what the protocol says. Saving it
    // adds an alternative, since replacing would lose the layout for two monitors.
    form->Commands()->Find("HangingProtocolls1")->trigger();
    EXPECT_EQ(HangingProtocolFile(Parts().hanging.PathForStudy()).Alternatives("A,B,C").size(), 2)
        << "the one for two monitors stays";
}

// The protocol fills three of four views on two monitors, two on each. The test then switches the
// second monitor off and on, with the study in front and behind another tab, and checks that
// neither the protocol nor the reader's changes get lost.
TEST_F(Hanging, OverTwoMonitorsItStaysWhole) {
    write("CT.ini",
          "[A,B,C]\nProtocolName=Two monitors\nMonitor1Cols=2\nMonitor2Cols=2\nNumberOfSeries=2\n"
          "SeriesDescription[0]=A\nViewNumber[0]=27\nMonitor[0]=2\n"
          "SeriesDescription[1]=B\nViewNumber[1]=2\nSeriesDescription[2]=C\nViewNumber[2]=1\n");
    Parts().views.SetDualMonitor(true);
    Open({Study("Patient", {"A", "B", "C"}), Study("Patient", {"Old"})});
    const QStringList hung{"C", "B", "A", ""};
    ASSERT_EQ(Shown(), hung);
    // The second monitor is switched off.
    Parts().display.SetDualMonitor(false);
    ASSERT_TRUE(Painted());
    // Only the first three are compared, because the empty fourth place does not matter on one
    // monitor.
    EXPECT_EQ(Shown().mid(0, 3), hung.mid(0, 3));
    Parts().display.SetDualMonitor(true);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), hung);
    // The reader puts another series into a view, and looks at the other study.
    Parts().placement.LoadSeriesIntoView(Parts().views.View(1), Parts().studies.PlaceOf(0, "1/0"));
    ASSERT_TRUE(Painted());
    Parts().display.ShowStudy(1);
    ASSERT_TRUE(Until([&] { return Shown().contains("Old"); }));
    Parts().display.ShowStudy(0);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "A", ""}));
    // The second monitor is switched on again while the reader looks at the other study.
    Parts().display.SetDualMonitor(false);
    Parts().display.ShowStudy(1);
    ASSERT_TRUE(Until([&] { return Shown().value(0) == "Old"; }));
    Parts().display.SetDualMonitor(true);
    ASSERT_TRUE(Painted());
    // Switching the monitor on lays the views out anew, but must do so for the study in front and
    // not bring back the one that has the protocol.
    EXPECT_EQ(Shown().value(0), "Old");
}

TEST_F(Hanging, TheEditorSaysHowAllOtherStudiesOpen) {
    // The section is keyed by "Late.scan" and "Early". The study "alike" has "Late, again"
    // instead, so it cannot match until both names are reduced to a common substring.
    write("CT.ini",
          "[Late.scan,Early]\nProtocolName=Old\nMonitor1Cols=2\nNumberOfSeries=1\n"
          "SeriesDescription[0]=Late.scan\nViewNumber[0]=1\nSeriesDescription[1]=Early\nViewNumber[1]=2\n");
    const TStudyInfo own = Study("First^Patient", {"Early", "Late scan"});
    const TStudyInfo alike = Study("Next^Patient", {"Early", "Late, again"});
    const TStudyInfo other = Study("Other^Patient", {"A", "B"});
    PreparedAnswers answers;
    // Opens the editor on the given page and makes the change there. Page 0 holds the settings for
    // all other studies, page 1 the protocol of this one, and page 2 the substrings.
    const auto edit = [&](int page, const std::function<void(QDialog&)>& change) {
        answers.Use([page, change](QDialog& dialog) {
            dialog.findChild<QTabWidget*>()->setCurrentIndex(page);
            change(dialog);
            return dialog.result();
        });
        form->Commands()->Find("HangingProtocolls1")->trigger();
    };
    const auto save = [](QDialog& dialog) { dialog.findChild<QPushButton*>("btnSave")->click(); };

    Open({other});
    edit(0, [&](QDialog& dialog) {
        dialog.findChild<QRadioButton*>("rbDefine")->click();
        // The fields are found by their order: the rows come first, then the columns. The result
        // is a grid of 3 x 1 in the general section.
        const QList<QSpinBox*> sides = dialog.findChild<GeneralPage*>()->findChildren<QSpinBox*>();
        sides[0]->setValue(1);  // one row
        sides[1]->setValue(3);
        save(dialog);
    });
    Open({other});
    EXPECT_EQ(Shown(), (QStringList{"A", "B", ""}));
    Open({alike, other});
    // Puts "Early" into the empty third view of the first tab. The general settings are then saved
    // from the second tab, and this change must still be there afterwards.
    Parts().placement.LoadSeriesIntoView(Parts().views.VisibleViews()[2], Parts().studies.PlaceOf(0, "1/0"));
    Parts().display.ShowStudy(1);
    edit(0, save);
    Parts().display.ShowStudy(0);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"Early", "Late, again", "Early"})) << "other tabs stay as they were left";
    Open({alike});
    EXPECT_EQ(Shown().size(), 3) << "not yet like those of the protocol";

    // From now on series with "Late" in their names count as alike. So the earlier protocol applies to both
    // studies.
    edit(2, [&](QDialog& dialog) {
        dialog.findChild<QTabWidget*>()->currentWidget()->findChild<QLineEdit*>()->setText("Late");
        save(dialog);
    });
    // Both studies now share the key made of "Late" and "Early". The stored section still says
    // "Late.scan", and is found because it is reduced in the same way.
    for (const TStudyInfo& study : {own, alike}) {
        Open({study});
        EXPECT_EQ(Shown().size(), 2);
        EXPECT_TRUE(Shown().value(0).startsWith("Late"));
    }

    answers.Press(QMessageBox::Yes);
    // The button takes the substring out of the list again, after a question. The study opened
    // last no longer matches and falls back to the general grid with its three views.
    edit(2, [&](QDialog& dialog) {
        dialog.findChild<QPushButton*>("SpeedButton2")->click();
        save(dialog);
    });
    EXPECT_EQ(Shown().size(), 3);
    answers.Press(QMessageBox::Yes);
    edit(0, [](QDialog& dialog) { dialog.findChild<QPushButton*>("btDelete")->click(); });
    EXPECT_FALSE(HangingProtocolFile(Parts().hanging.PathForStudy()).HasProtocols());
}

TEST_F(Hanging, TheEditorKeepsWhatIsStoredForAllOthers) {
    write("CT.ini", "[GENERAL]\nAutoLayout=1\nDefaultZoom=1\n");
    Open({Study("Patient", {"A", "B"})});
    EXPECT_EQ(form->GetActViewer()->Display().ImageZoomPct(), 100);
    PreparedAnswers answers;
    // Expects the stored zoom, index 1, whenever the editor opens, and then saves another choice.
    // The first call saves the same value, which shows that opening and saving alone changes
    // nothing.
    const auto edit = [&](int zoom) {
        answers.Use([zoom](QDialog& dialog) {
            dialog.findChild<QTabWidget*>()->setCurrentIndex(0);
            const auto* page = dialog.findChild<GeneralPage*>();
            EXPECT_FALSE(page->findChild<QSpinBox*>()->isEnabled()) << "no fixed grid";
            // The lists have no names to go by, so the one for the zoom is recognised by an entry
            // that it contains.
            for (QComboBox* list : page->findChildren<QComboBox*>())
                if (list->findText("Original (1:1)") >= 0) {
                    EXPECT_EQ(list->currentIndex(), 1);
                    list->setCurrentIndex(zoom);
                }
            dialog.findChild<QPushButton*>("btnSave")->click();
            return dialog.result();
        });
        form->Commands()->Find("HangingBtn")->trigger();
        ASSERT_TRUE(Painted());
    };
    // Reads the file anew, so that the checks see what was written and not what the editor still
    // holds.
    const auto stored = [this] {
        return HangingProtocolFile(Parts().hanging.PathForStudy()).ReadGeneral(0, {});
    };
    edit(1);
    EXPECT_TRUE(stored().autoLayout);
    EXPECT_EQ(stored().defaultZoom, 1);
    edit(0);
    // Saving must also undo what the screen shows: the view leaves 100 percent and fits the
    // picture again.
    EXPECT_EQ(stored().defaultZoom, 0);
    EXPECT_TRUE(form->GetActViewer()->Display().FitInZoom()) << "nothing is left of the one before";
}

// Saving the general page for the sake of a tool must not store the grid that happens to be on the
// screen. With the automatic layout four views are open, yet the next study gets two.
TEST_F(Hanging, AnotherToolForAllOthersFixesNoGrid) {
    Settings().AutoTileViews = true;
    const TStudyInfo wide = Study("First^Patient", {"A", "B", "C", "D"});
    const TStudyInfo next = Study("Next^Patient", {"E", "F"});
    PreparedAnswers answers;
    const auto saveGeneral = [&] {
        answers.Use([](QDialog& dialog) {
            dialog.findChild<QTabWidget*>()->setCurrentIndex(0);
            for (QComboBox* list : dialog.findChild<GeneralPage*>()->findChildren<QComboBox*>())
                list->setCurrentText("Window (brightness/contrast)");  // only the list of tools has it
            dialog.findChild<QPushButton*>("btnSave")->click();
            return dialog.result();
        });
        form->Commands()->Find("HangingProtocolls1")->trigger();
        Open({next});
        EXPECT_EQ(Parts().tools.Current(), MouseTool::Window);
    };
    Open({wide});
    saveGeneral();
    EXPECT_EQ(Shown(), (QStringList{"E", "F"}));

    Open({wide, next});
    // This grid is the reader's own choice and not the work of the automatic layout. So saving now
    // does store it, and the next study gets three views with the last one empty.
    form->Commands()->Find("SVMenuItem8")->trigger();  // the reader arranges 3 x 1 views
    Parts().display.ShowStudy(1);
    // The arrangement belongs to the tab in which it was made. The other tab still lays itself
    // out, and the first must be in front again before the save, or its grid would not be the one
    // stored.
    ASSERT_TRUE(Until([&] { return Shown() == QStringList{"E", "F"}; }));
    Parts().display.ShowStudy(0);
    saveGeneral();
    EXPECT_EQ(Shown(), (QStringList{"E", "F", ""}));
}

TEST_F(Hanging, SavedUnderItsNameAProtocolIsReplaced) {
    Open({Study("Patient", {"Early", "Late"})});
    PreparedAnswers answers;
    // Saves under the given name and returns the alternatives from the file, so that one call
    // shows whether a protocol was added or replaced.
    const auto save = [&](const QString& name) {
        answers.Use([name](QDialog& dialog) {
            dialog.findChild<SpecificPage*>()->SetName(name);
            dialog.findChild<QPushButton*>("btnSave")->click();
            return dialog.result();
        });
        form->Commands()->Find("HangingProtocolls1")->trigger();  // Enter answers each question
        return HangingProtocolFile(Parts().hanging.PathForStudy()).Alternatives("Early,Late");
    };
    save("One");
    EXPECT_EQ(save("Two"), (QStringList{"One", "Two"}));
    // The name is that of the protocol on the screen, so it is overwritten and the list does not
    // grow.
    EXPECT_EQ(save("Two"), (QStringList{"One", "Two"}));
    // "Two" is on the screen while the changed layout is saved as "One". The name decides: "One"
    // is replaced at its place, and it is the one shown afterwards.
    Parts().placement.SetSplitView(3, 1, 1);
    EXPECT_EQ(save("One"), (QStringList{"One", "Two"})) << "the one on the screen is not meant";
    EXPECT_EQ(Parts().views.Grid(1), QPoint(3, 1));
}

// The name is typed on the specific page, but the save is pressed from each of the three pages in
// turn. Each time one alternative must be added, and the general section must stay absent although
// its page may be in front.
TEST_F(Hanging, ANamedProtocolIsSavedFromEveryPage) {
    Open({Study("Patient", {"Early", "Late"})});
    PreparedAnswers answers;
    QStringList names;
    for (const int page : {0, 1, 2}) {
        names << QStringLiteral("Page%1").arg(page);
        // The callback may capture the loop variable and the names by reference, as the command
        // below opens and closes the dialog within the same round.
        answers.Use([&](QDialog& dialog) {
            dialog.open();  // modal, or its letters would be keys of the viewer
            QTest::keyClicks(dialog.findChild<SpecificPage*>()->FirstField(), names.last());
            auto* pages = dialog.findChild<QTabWidget*>();
            pages->setCurrentIndex(page);
            if (page == 2) QTest::keyClicks(pages->currentWidget()->findChild<QLineEdit*>(), "Late");
            dialog.findChild<QPushButton*>("btnSave")->click();
            return dialog.result();
        });
        answers.Press(QMessageBox::Yes);  // adds an alternative
        form->Commands()->Find("HangingProtocolls1")->trigger();
        const HangingProtocolFile file(Parts().hanging.PathForStudy());
        EXPECT_EQ(file.Alternatives("Early,Late"), names);
        EXPECT_FALSE(file.HasGeneral()) << "would change all other studies";
    }
    answers.Use([&](QDialog& dialog) {
        dialog.open();
        // Removes the name, so that nothing can be saved. Pressing save on page 0 must then lead
        // back to the page with the name and not store the general page instead.
        QTest::keyClick(dialog.findChild<SpecificPage*>()->FirstField(), Qt::Key_Backspace);
        auto* pages = dialog.findChild<QTabWidget*>();
        pages->setCurrentIndex(0);
        dialog.findChild<QPushButton*>("btnSave")->click();
        EXPECT_EQ(pages->currentIndex(), 1) << "the name is missing there";
        return dialog.result();
    });
    form->Commands()->Find("HangingProtocolls1")->trigger();
    EXPECT_FALSE(HangingProtocolFile(Parts().hanging.PathForStudy()).HasGeneral());
}

// A new substring changes the keys of the series, and the suggested description with them. Once
// the reader has typed a description, it must be stored as it stands, here as the only section of
// the file.
TEST_F(Hanging, ATypedDescriptionStaysWhenSubstringsChange) {
    Open({Study("Patient", {"Early", "Late"})});
    PreparedAnswers answers;
    answers.Use([](QDialog& dialog) {
        dialog.open();
        // The second input field of the page holds the description; the first is the one for the
        // name.
        QLineEdit* description = dialog.findChild<SpecificPage*>()->findChildren<QLineEdit*>().value(1);
        description->selectAll();
        QTest::keyClicks(description, "Thorax");
        auto* pages = dialog.findChild<QTabWidget*>();
        pages->setCurrentIndex(2);
        QTest::keyClicks(pages->currentWidget()->findChild<QLineEdit*>(), "Late");
        dialog.findChild<QPushButton*>("btnSave")->click();
        return dialog.result();
    });
    form->Commands()->Find("HangingProtocolls1")->trigger();
    EXPECT_EQ(HangingProtocolFile(Parts().hanging.PathForStudy()).Sections(), QStringList("Thorax"));
}

TEST_F(Hanging, AClickIntoTheGreyLayoutChoosesIt) {
    write("CT.ini", "[GENERAL]\nAutoLayout=1\n");
    Open({Study("Patient", {"A", "B"})});
    PreparedAnswers answers;
    answers.Use([](QDialog& dialog) {
        dialog.findChild<QTabWidget*>()->setCurrentIndex(0);
        dialog.show();
        const auto* page = dialog.findChild<GeneralPage*>();
        for (QWidget* grey : {static_cast<QWidget*>(page->findChild<QSpinBox*>()),
                              static_cast<QWidget*>(page->findChild<ScreenMap*>())}) {
            // Goes back to the automatic layout in each round, because the click on the first
            // field has switched both fields on. Without it the second one would already be
            // enabled.
            page->findChild<QRadioButton*>("rbAuto")->click();
            EXPECT_FALSE(grey->isEnabled());
            QTest::mouseClick(grey, Qt::LeftButton);
            EXPECT_TRUE(grey->isEnabled());
        }
        return dialog.result();
    });
    form->Commands()->Find("HangingProtocolls1")->trigger();
}

// Three series share a study, but only A and B share a frame of reference. The protocol hangs them
// as B, A, C and couples them; paging then goes by position between A and B and by count for C.
TEST_F(Hanging, CoupledByAProtocolViewsStandAtOneLevel) {
    write("CT.ini",
          "[A,B,C]\nNumberOfHPs=1\nMonitor1Cols=3\nMonitor1Rows=1\nNumberOfSeries=2\nPresentationMode=0\n"
          "SeriesDescription[0]=B\nViewNumber[0]=1\nTiling[0]=1X1\n"
          "SeriesDescription[1]=A\nViewNumber[1]=2\nTiling[1]=1X1\n"
          "SeriesDescription[2]=C\nViewNumber[2]=3\nTiling[2]=1X1\n");
    Phantom dense(Phantom::CT), sparse(Phantom::CT), elsewhere(Phantom::CT);
    dense.seriesDescription = "A";
    dense.slices = 20;
    dense.sliceDistance = 2;
    sparse.seriesDescription = "B";
    sparse.origin[2] += 12;  // the series begins higher in the body
    elsewhere.seriesDescription = "C";
    sparse.frameOfReferenceUid = dense.frameOfReferenceUid;
    sparse.studyUid = elsewhere.studyUid = dense.studyUid;
    for (const Phantom* series : {&dense, &sparse, &elsewhere}) Import(*series);
    Settings().LeftToolBarIndex = 3;
    Open({Row(dense.studyUid), Study("Next^Patient", {"D"})});
    ASSERT_EQ(Shown(), QStringList({"B", "A", "C"}));
    const QList<TdView*> views = Parts().views.VisibleViews();
    // Although B begins higher than A, all stand at their first picture. Coupling by a protocol
    // does not align them before someone pages.
    for (const TdView* view : views) {
        EXPECT_TRUE(view->Synchronize());
        EXPECT_EQ(view->LoadedImageNumber(), 0) << "nobody has paged yet";
    }
    // Slice 9 of A lies 9 * 2 = 18 beyond its first one. B begins at 12, so with 3 between its
    // slices its slice 2 is at 12 + 6 = 18 as well. C has no common coordinates with them and just
    // goes two pictures on.
    Parts().steps.Jump(views[0], 2);
    EXPECT_EQ(views[1]->LoadedImageNumber(), 9) << "at one level";
    EXPECT_EQ(views[2]->LoadedImageNumber(), 2) << "another body goes as far";

    // The second study is CT, too. Without the file no protocol applies when its tab is shown for
    // the first time, so the mode has to come from the settings.
    QFile::remove(TConfig::GetInstance()->GetInfo()->HangingsDir() + "CT.ini");
    Parts().display.ShowStudy(1);
    ASSERT_TRUE(Until([&] { return Shown().value(0) == "D"; }));
    EXPECT_EQ(Parts().sideBar.ToolbarMode(), 3) << "the mode before comes back";
    // Mode 0 is now set in the second tab only to see that it is not stored. The first tab then
    // shows it because its protocol asked for it.
    Parts().sideBar.SetToolbarMode(0);
    EXPECT_EQ(Settings().LeftToolBarIndex, 3) << "no choice of the reader's";
    Parts().display.ShowStudy(0);
    EXPECT_EQ(Parts().sideBar.ToolbarMode(), 0) << "it comes back with its study";
}

// Follows the sync and cross line buttons through two tabs, other monitors and a new opening. Mode
// 0 stands for sync, 3 for cross lines and 4 for off; 1 is what the settings start with. Each
// check depends on the buttons pressed before it, in whichever tab was in front.
TEST_F(Hanging, SyncBelongsToTheStudyInWhichItWasPressed) {
    const TArrStudyInfo studies{Study("Patient", {"A", "B"}), Study("Patient", {"C", "D"})};
    Settings().AutoTileViews = true;
    Settings().LeftToolBarIndex = 1;
    const auto coupled = [&] {
        const QList<TdView*> all = Parts().views.VisibleViews();
        return std::count_if(all.begin(), all.end(), std::mem_fn(&TdView::Synchronize));
    };
    const auto press = [&](const char* name) { form->Commands()->Find(name)->trigger(); };
    // Checks the mode of the bar and the number of coupled views together, since views may stay
    // coupled while the bar shows another mode.
    const auto expect = [&](int mode, int views) {
        EXPECT_EQ(Parts().sideBar.ToolbarMode(), mode);
        EXPECT_EQ(coupled(), views);
    };
    Open(studies);
    press("SynchBtn");
    expect(0, 2);
    Parts().display.ShowStudy(1);
    expect(1, 0);
    press("CrossLineBtn");
    Parts().display.ShowStudy(0);
    expect(0, 2);

    TdView* const beside = Parts().views.View(2);
    // Puts a series of the second study beside one of the first. Paging it in the second tab must
    // not move it here, although both tabs show the same series.
    Parts().placement.LoadSeriesIntoView(beside, Parts().studies.Places(1)[0]);
    Parts().steps.Jump(beside, 1);
    Parts().display.ShowStudy(1);
    Parts().steps.Jump(Parts().views.View(1), 2);
    Parts().display.ShowStudy(0);
    EXPECT_EQ(beside->LoadedImageNumber(), 1) << "it was paged in its own tab only";
    press("OffBtn");
    Parts().display.ShowStudy(1);
    Parts().display.ShowStudy(0);
    expect(4, 0);
    // Cross lines pressed after sync leave the two views coupled. The mode goes over to the other
    // tab, the coupling does not: that tab shows 3 with no coupled views, and the first 3 with
    // two.
    press("SynchBtn");
    press("CrossLineBtn");
    Parts().display.ShowStudy(1);
    expect(3, 0);
    Parts().display.ShowStudy(0);
    expect(3, 2);
    Parts().display.ShowStudy(1);
    // Off reaches further than sync does. Pressed in the second tab, it also ends the coupling in
    // the first.
    press("OffBtn");
    Parts().display.ShowStudy(0);
    expect(4, 0);
    press("CrossLineBtn");
    press("SynchBtn");
    for (const bool onTwoMonitors : {true, false}) {
        Parts().display.SetDualMonitor(onTwoMonitors);
        // The views that the second monitor adds join the coupling at once, two on each monitor,
        // and leave it again when it is switched off.
        expect(0, onTwoMonitors ? 4 : 2);
    }
    Open(studies);
    // Opening again starts without coupling. The bar falls back to the cross lines, the last mode
    // chosen that is kept.
    expect(3, 0);

    // Even if the stored value is 0, a new window must not couple its views by it; it begins with
    // the cross lines instead.
    Settings().LeftToolBarIndex = 0;  // by an earlier version
    MakeWindow();
    Open(studies);
    expect(3, 0);

    write("CT.ini", "[GENERAL]\nPresentationMode=0\n");
    Parts().display.SetDualMonitor(true);
    Parts().display.ShowAnew();
    // A protocol may still ask for sync, and then it holds for all four views on both monitors.
    expect(0, 4);
}

TEST_F(Hanging, ATabComesBackWithItsFreeViewsAndItsDistances) {
    Settings().CurrentMonitor1Split = {4, 1};
    Settings().LeftToolBarIndex = 4;
    Open({Study("Patient", {"A", "B", "C", "D"}), Study("Patient", {"Old"})});
    const QList<TdView*> views = Parts().views.VisibleViews();
    const auto shown = [&] {
        QList<int> images;
        for (const TdView* view : views) images << view->LoadedImageNumber();
        return images;
    };
    // A click with the Ctrl key takes a single view out of the coupling or puts it back, while the
    // mode of the bar stays the same.
    const auto toggle = [&](TdView* view) {
        QTest::mouseClick(view, Qt::LeftButton, Qt::ControlModifier, {50, 50});
    };
    form->Commands()->Find("SynchBtn")->trigger();
    toggle(views[1]);
    // The second view is paged to 2 while it is free and is then coupled again, so it keeps a lead
    // of 2. The third is paged to 4 and stays free. The others have not moved: 0, 2, 4, 0.
    Parts().steps.Jump(views[1], 2);
    toggle(views[1]);  // goes along at its distance
    toggle(views[2]);  // stays free
    Parts().steps.Jump(views[2], 4);
    ASSERT_EQ(shown(), (QList{0, 2, 4, 0}));
    for (const int tab : {1, 0}) {
        Parts().display.ShowStudy(tab);
        ASSERT_TRUE(Painted());
    }
    EXPECT_EQ(shown(), (QList{0, 2, 4, 0}));
    // One step of the first view shows that the tab came back with both: the second goes from 2 to
    // 3 and the fourth from 0 to 1, while the free one stays at 4.
    Parts().steps.Jump(views[0], 1);
    EXPECT_EQ(shown(), (QList{1, 3, 4, 1}));
}

// Sync is pressed in the second tab, then off and cross lines in the first. When both studies are
// opened again, the second tab must not bring back the coupling that it once had.
TEST_F(Hanging, NothingIsCoupledWhenStudiesAreOpenedAgain) {
    Parts().display.SetDualMonitor(true);
    const TArrStudyInfo studies{Study("Patient", {"A"}), Study("Patient", {"Old"})};
    Open(studies);
    Parts().display.ShowStudy(1);
    ASSERT_TRUE(Painted());
    form->Commands()->Find("SynchBtn")->trigger();
    Parts().display.ShowStudy(0);
    form->Commands()->Find("OffBtn")->trigger();
    form->Commands()->Find("CrossLineBtn")->trigger();
    Open(studies);
    Parts().display.ShowStudy(1);
    ASSERT_TRUE(Painted());
    for (const TdView* view : Parts().views.VisibleViews()) EXPECT_FALSE(view->Synchronize());
}

TEST_F(Hanging, ACoupledSeriesThatBeginsFurtherOnWaitsForTheOthers) {
    Settings().AutoTileViews = true;
    Phantom first(Phantom::CT), further(Phantom::CT), earlier(Phantom::CT);
    first.slices = earlier.slices = 12;
    // The second series begins at slice 5 of the first, and the third two slices before it. At
    // slice 3 the second would be at -2 and waits at 0, while the third is at 5; at slice 7 they
    // are at 2 and 9.
    further.origin = first.position(0, 0, 5);
    earlier.origin = first.position(0, 0, -2);
    further.seriesNumber = 2;
    earlier.seriesNumber = 3;
    further.studyUid = earlier.studyUid = first.studyUid;
    further.frameOfReferenceUid = earlier.frameOfReferenceUid = first.frameOfReferenceUid;
    for (const Phantom* series : {&first, &further, &earlier}) Import(*series);
    Open({Row(first.studyUid)});
    const QList<TdView*> views = Parts().views.VisibleViews();
    Parts().sideBar.SetToolbarMode(0);
    for (const int image : {3, 7}) {
        Parts().steps.Jump(views[0], image);
        EXPECT_EQ(views[1]->LoadedImageNumber(), std::max(0, image - 5)) << image;
        EXPECT_EQ(views[2]->LoadedImageNumber(), image + 2) << image;
        // The first series grows from 12 to 20 slices between the two rounds. The coupling must
        // survive the refresh, with the same distances as before.
        first.slices = 20;  // more of it arrives
        Import(first);
        Parts().studies.Refresh(0);
    }
}

TEST_F(Hanging, CoupledViewsOfOneBodyComeBackToOneLevel) {
    Settings().AutoTileViews = true;
    // Slices of one body that each series covers. The fourth runs backwards, and the others end
    // early or begin late, so a common level is not a common picture number and some series cannot
    // reach it.
    const std::pair<int, int> slices[] = {{0, 5}, {0, 9}, {5, 19}, {19, 0}, {0, 19}};  // first and last
    // This phantom is never imported; it only lends its UIDs and the positions of its slices to
    // the five series.
    const Phantom body(Phantom::CT);
    int number = 0;
    for (const auto& [first, last] : slices) {
        Phantom series(Phantom::CT);
        series.slices = std::abs(last - first) + 1;
        series.seriesNumber = ++number;
        series.studyUid = body.studyUid;
        series.frameOfReferenceUid = body.frameOfReferenceUid;
        series.origin = body.position(0, 0, first);
        // The series that runs backwards starts at slice 19, so its distance has to be negative to
        // come down to slice 0.
        if (last < first) series.sliceDistance *= -1;
        Import(series);
    }
    Open({Row(body.studyUid), Study("Next^Patient", {"A"})});
    Parts().sideBar.SetToolbarMode(0);
    const QList<TdView*> views = Parts().views.VisibleViews();
    TdView* const paged = views[4];
    Parts().views.SetActiveView(paged);
    // Translates the position of each picture back into a slice of the body. A picture that lies
    // on none of them adds no entry, so the list gets too short and the comparison fails.
    const auto levels = [&] {
        QList<int> shown;
        for (int i = 0; i < 5; ++i)
            for (int slice = 0; slice < 20; ++slice)
                if (views[i]->DicomData().ImagePosPat.section('\\', 2).toDouble() ==
                    body.position(0, 0, slice)[2])
                    shown << slice;
        return shown;
    };
    // Ways to disturb the coupling. Each starts with the fifth view at slice 12 and has to leave
    // it there, and all views must return to the levels that go with it.
    const std::function<void()> changes[] = {
        [&] {
            Parts().display.ShowStudy(1);
            Parts().display.ShowStudy(0);
        },
        [&] {
            Parts().sideBar.SetToolbarMode(4);
            Parts().steps.Jump(views[1], 2);
            Parts().steps.Jump(paged, 12);
            // The first view ends at slice 5 and is active when the coupling is switched on again.
            // It must not pull the others down to its own end.
            Parts().views.SetActiveView(views[0]);
            Parts().sideBar.SetToolbarMode(0);
        },
        [&] {
            // An index beyond the end stops at the last picture, so all views are drawn to slice
            // 5. The coupling is also switched on in the other tab before the fifth view goes back
            // to 12.
            Parts().steps.Jump(views[0], 99);  // to the end of the shortest series
            Parts().display.ShowStudy(1);
            Parts().sideBar.SetToolbarMode(0);
            Parts().display.ShowStudy(0);
            Parts().steps.Jump(paged, 12);
        },
        [&] {
            // In between the view holds the shortest series, which can show no more than slice 5.
            // When a longer one follows, level 12 must be found again.
            Parts().placement.LoadSeriesIntoView(paged, Parts().placement.PlaceOf(views[0]));
            Parts().placement.LoadSeriesIntoView(paged, Parts().placement.PlaceOf(views[3]));
            Parts().placement.LoadSeriesIntoView(paged, Parts().studies.Places(0)[4]);
        },
        [&] { Parts().placement.LoadSeriesIntoView(views[3], Parts().placement.PlaceOf(paged)); },
        [&] {
            // The other views are hidden while the enlarged one is paged and the tabs change. They
            // must have caught up when the grid returns.
            DoubleClick(paged, {50, 50});
            Parts().steps.Jump(paged, 3);
            Parts().display.ShowStudy(1);
            Parts().display.ShowStudy(0);
            Parts().steps.Jump(paged, 12);
            DoubleClick(paged, {50, 50});
        },
        [&] {
            // Changes the series in an enlarged view and puts back one that covers the whole body,
            // so that the grid shows the same levels afterwards.
            DoubleClick(views[3], {50, 50});
            Parts().placement.LoadSeriesIntoView(views[3], Parts().placement.PlaceOf(views[2]));
            Parts().placement.LoadSeriesIntoView(views[3], Parts().placement.PlaceOf(paged));
            DoubleClick(views[3], {50, 50});
        }};
    for (const auto& change : changes) {
        // Adds the index of the change to the messages, as the checks below are the same for all
        // of them.
        SCOPED_TRACE(&change - changes);
        Parts().steps.Jump(paged, 12);
        // At slice 12 the first two series stand at their ends, 5 and 9. At slice 3 further down
        // it is the third that waits, at its beginning, 5.
        ASSERT_TRUE(Until([&] { return levels() == QList{5, 9, 12, 12, 12}; }));
        change();
        EXPECT_TRUE(Until([&] { return levels() == QList{5, 9, 12, 12, 12}; }));
        Parts().steps.Jump(paged, 3);
        EXPECT_TRUE(Until([&] { return levels() == QList{3, 3, 5, 3, 3}; }));
    }
}

TEST_F(Hanging, ViewsOfAFormerGridDoNotDecideWhichSliceOpens) {
    Settings().CurrentMonitor1Split = {3, 1};
    const Phantom body(Phantom::CT), earlier(Phantom::CT);
    for (int number = 1; number <= 4; ++number) {
        Phantom series(Phantom::CT);
        series.slices = number == 3 ? 20 : 15;
        series.seriesNumber = number;
        series.studyUid = body.studyUid;
        // The first series has a frame of reference of its own; the other three share another one.
        // The series loaded later could thus be aligned only with the second or the third, not
        // with the first.
        series.frameOfReferenceUid = number == 1 ? body.frameOfReferenceUid : earlier.frameOfReferenceUid;
        Import(series);
    }
    Open({Row(body.studyUid)});
    const QList<TdView*> views = Parts().views.VisibleViews();
    // The third view is left at image 12 and then drops out of the grid. If it still counted, the
    // fourth series would open at slice 12, because both share a frame of reference.
    Parts().placement.ShowSeriesImage(views[2], 12);
    Parts().placement.SetSplitView(2, 1, 1);
    Parts().sideBar.SetToolbarMode(0);
    Parts().placement.LoadSeriesIntoView(views[1], Parts().studies.Places(0)[3]);
    EXPECT_TRUE(Painted());
    EXPECT_EQ(views[1]->LoadedImageNumber(), 0);
    // The two visible series have no common coordinates, so the second view follows by the number
    // of pictures paged: from 0 to 1.
    Parts().steps.Jump(views[0], 1);
    EXPECT_EQ(views[1]->LoadedImageNumber(), 1);
}

TEST_F(Hanging, CoupledViewsFollowAnEnlargedOneUnread) {
    Settings().CurrentMonitor1Split = {2, 1};
    Phantom first(Phantom::CT), second(Phantom::CT), earlier(Phantom::CT);
    // The third series begins five slices before the others, so its picture 5 is on the level of
    // their picture 0.
    earlier.origin = first.position(0, 0, -5);
    second.studyUid = earlier.studyUid = first.studyUid;
    second.frameOfReferenceUid = earlier.frameOfReferenceUid = first.frameOfReferenceUid;
    for (Phantom* series : {&first, &second, &earlier}) {
        series->slices = 20;
        series->seriesNumber = ++written;
        Import(*series);
    }
    Open({Row(first.studyUid)});
    const QList<TdView*> views = Parts().views.VisibleViews();
    Parts().steps.Jump(views[1], 2);
    Parts().sideBar.SetToolbarMode(0);
    ASSERT_TRUE(Painted());

    const FrameKey before = views[1]->Key();
    // Hides the second view behind the enlarged first one. Paging there must leave its key as it
    // was, since a new key would mean that a picture is read.
    DoubleClick(views[0], {50, 50});
    Parts().steps.Jump(views[0], 9);
    EXPECT_EQ(views[1]->Key(), before) << "reads pictures that nobody sees";
    // The coupling ends before the grid returns. The second view still has to go to slice 9, as it
    // was coupled while the first one was paged there.
    Parts().sideBar.SetToolbarMode(4);
    DoubleClick(views[0], {50, 50});
    EXPECT_TRUE(Until([&] { return views[1]->DicomData().SopInstUID == second.sopInstanceUid(9); }));

    DoubleClick(views[0], {50, 50});
    // Now the coupling begins while the second view is hidden. It must join in all the same, and
    // be at slice 0 when the grid returns.
    Parts().sideBar.SetToolbarMode(0);
    Parts().steps.Jump(views[0], 0);
    DoubleClick(views[0], {50, 50});
    EXPECT_TRUE(Until([&] { return views[1]->DicomData().SopInstUID == second.sopInstanceUid(0); }))
        << "pressed while it was hidden";

    // Loads the series that begins earlier while the first view stands at slice 0. It has to open
    // at its picture 5, not at its own beginning.
    Parts().placement.LoadSeriesIntoView(views[1], Parts().studies.Places(0)[2]);
    EXPECT_TRUE(Until([&] { return views[1]->LoadedImageNumber() == 5; })) << "where the other one begins";
}

// The film of the first tab is running while the second one, with four series, is brought to the
// front. All its views must get their pictures, even though the film keeps asking for others.
TEST_F(Hanging, AStudyComesWholeWhileAFilmRuns) {
    Settings().AutoTileViews = true;
    Open({Study("First^Patient", {"A"}), Study("Second^Patient", {"B", "C", "D", "E"})});
    form->Commands()->Find("Startautoplay1")->trigger();
    // Gives the film time to start, so that the tab changes while it is playing.
    QTest::qWait(100);
    Parts().display.ShowStudy(1);
    EXPECT_TRUE(Until([&] {
        return Shown() == QStringList({"B", "C", "D", "E"});
    })) << Shown().join('|').toStdString();
}
