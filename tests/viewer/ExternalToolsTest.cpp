// Outside programs in the viewer's menu, and the button that repeats the last one.
#include <QDir>
#include <QMenu>
#include <QTest>

#include "ViewerInstallation.h"
#include "core/Files.h"
#include "exchange/tools/ExtToolConfig.h"
#include "support/FileContent.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/ActiveView.h"

namespace {

// Saves four tools and then makes the window, so that its menu is built from them. The tools share
// one script, which writes down how it was called.
class ExternalToolsTest : public ViewerInstallation {
protected:
    ExternalToolsTest() {
        const QString script = installation.path("tool");
        // Each run appends its arguments as one line, so line n of the file is the call number n,
        // counted from 0.
        WriteFile(script, "#!/bin/sh\necho \"$@\" >> '" + installation.path("called").toUtf8() + "'\n",
                  QFile::ReadUser | QFile::WriteUser | QFile::ExeUser);
        TExtToolConfigSetup setup(TConfig::GetInstance()->GetInfo()->ConfigDir());
        TExtToolConfig call, job, absent, elsewhere;
        call.FName = "Call";
        call.FTransferType = ApplicationCall;
        call.ExternalCall = script + " call @SOPInstanceUID";
        job.FName = "Job";
        // At this level the tool gets the whole study: ten files of two series, although the
        // command is given for one view.
        job.FTransferLevel = TL_Study;
        job.Target = installation.path("jobs");
        job.ExternalCall = script + " job";
        absent.FName = "Absent";
        absent.FTransferType = ApplicationCall;
        elsewhere.FName = "Elsewhere";
        // Both name the same missing program and differ in their transfer type. Only the
        // ApplicationCall is greyed for it.
        absent.ExternalCall = elsewhere.ExternalCall = "no-such-program";
        setup.Configurations = {call, job, absent, elsewhere};
        EXPECT_TRUE(setup.SaveConfigurations());
        TConfig::GetInstance()->GetInfo()->GetServerSettings()->AETitle = "QUORIN";
        MakeWindow();
    }

    QMenu& OpenedMenu() {
        QMenu* menu = Parts().commands.Menu("PostProcPopup");
        // The signal is sent by hand, which brings the entries up to date without a menu popping
        // up. Entry does this on each call, so it sees the present state.
        emit menu->aboutToShow();
        return *menu;
    }
    QAction* Entry(const QString& name) {
        for (QAction* entry : OpenedMenu().actions())
            if (entry->text() == name) return entry;
        // A name that is not in the menu gives null, so the first test asserts the entry before
        // using it.
        return nullptr;
    }
    QStringList Called() { return QString::fromUtf8(contentOf(installation.path("called"))).split('\n'); }

    PreparedAnswers answers;
};

}  // namespace

TEST_F(ExternalToolsTest, GetTheImagesOnTheScreen) {
    ASSERT_TRUE(Entry("Call"));
    EXPECT_FALSE(Entry("Call")->isEnabled()) << "there is no image";
    const TStudyInfo study = Study("Knee^Ken", {"T1", "T2"});
    Open({study});
    EXPECT_FALSE(Entry("Absent")->isEnabled());
    EXPECT_EQ(Entry("Absent")->toolTip(), "no-such-program is not installed.");
    EXPECT_TRUE(Entry("Elsewhere")->isEnabled()) << "another computer runs it";

    Entry("Job")->trigger();
    // Reading with value gives an empty text while the line is not there yet, so the wait can
    // start before the program has run.
    ASSERT_TRUE(Until([this] { return Called().value(0) == "job"; }));
    const QDir jobs(installation.path("jobs"));
    const QStringList folders = jobs.entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    ASSERT_EQ(folders.size(), 1);
    EXPECT_EQ(QDir(jobs.filePath(folders[0])).entryList({"DCM*"}).size(), 10) << "both series";

    // A new window, as after a new start of the program.
    MakeWindow();
    QAction* button = Parts().commands.Find("PostProcBtn");
    // The last tool is remembered beyond the window, but the button does not name it until a study
    // is open.
    EXPECT_NE(Parts().commands.Hint(button), "Job");
    Open({study});
    EXPECT_EQ(Parts().commands.Hint(button), "Job") << "the button says what it starts";
    button->trigger();
    EXPECT_TRUE(Until([this] { return Called().value(1) == "job"; }));

    TdView* view = Parts().active.View();
    view->SetTiling(2, 1);
    TdView* second = view->Tiles()[1];
    // The second tile loads its image on its own. Clicked too early, it would have no UID to pass
    // on.
    ASSERT_TRUE(Until([&] { return second->HasImage(); }));
    QTest::mouseClick(second, Qt::LeftButton, {}, {50, 50});
    // The click has put the frame around the second tile, so @SOPInstanceUID has to become the UID
    // of that image and not of the first one.
    Entry("Call")->trigger();
    EXPECT_TRUE(Until([&] { return Called().value(2) == "call " + second->DicomData().SopInstUID; }))
        << "of several images in the view the one with the frame";
    EXPECT_EQ(answers.Details(), QStringList());
}
