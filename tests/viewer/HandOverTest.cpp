// Hands files to the planning program and to the program that joins pictures. Scripts stand for both
// programs.
#include <QDir>

#include "ViewerInstallation.h"
#include "core/Files.h"
#include "core/ServerSettings.h"
#include "database/Archive.h"
#include "imageview/ReadingData.h"
#include "support/FileContent.h"
#include "support/PeerPrograms.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"

namespace {

// Opens one CT series and gives each test a script to start in place of a real program. What the
// script was given is read from its log after the command has finished.
class HandOver : public ViewerInstallation {
protected:
    HandOver() {
        QDir().mkpath(home);
        // The planning program's preferences are looked for below HOME, so it has to point into
        // the installation and not to the account that runs the tests.
        qputenv("HOME", home.toUtf8());
        Import(series);
        Open({Row(series.studyUid)});
    }

    // A program that writes its arguments down, a line for each, and then does something.
    QString Script(const QString& action = {}) {
        // The blanks in the name make sure that the path is passed on as one piece. Calling Script
        // again rewrites the same file, so a path already in the settings stays valid.
        const QString file = installation.path("program of others");
        // The arguments go to a .new file that is renamed to .log after the action. A log
        // therefore means that the run is complete.
        WriteFile(file,
                  "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"$0.new\"\n" + action.toUtf8() +
                      "\nmv \"$0.new\" \"$0.log\"\n",
                  QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        return file;
    }
    // Runs the command and waits until it can be used again.
    void Run(const char* name) {
        Parts().commands.Refresh();
        QAction* command = Parts().commands.Find(name);
        ASSERT_TRUE(command->isEnabled()) << name;
        command->trigger();
        // The command is disabled while it works, so its being enabled again marks the end. The
        // state is refreshed on each poll because the test does nothing else that would update it.
        EXPECT_TRUE(Until([&] {
            Parts().commands.Refresh();
            return command->isEnabled();
        }));
    }
    QStringList Arguments() {
        return QString::fromUtf8(contentOf(installation.path("program of others.log")))
            .split('\n', Qt::SkipEmptyParts);
    }
    QStringList TickTwo() {
        QStringList files;
        const auto entries = Parts().studies.Files(Parts().placement.PlaceOf(Parts().active.View()))->entries;
        // The indexes start at 0, so these are the second and the fourth image of the series.
        // Leaving one out between them shows that the ticks count and not a range.
        for (const int image : {1, 3}) {
            files << FrameKey::parse(entries[image].key).file;
            Parts().data.selected.Add({files.last(), 1});
        }
        return files;
    }

    const QString home = installation.path("home");
    const Phantom series{Phantom::CT};
};

}  // namespace

TEST_F(HandOver, TheJoinedPictureComesIntoTheDatabase) {
    Phantom joined(Phantom::CT);
    joined.slices = 1;
    joined.studyUid = series.studyUid;
    joined.seriesNumber = 2;
    // The path in old is the one the viewer passes as the output, so a file there looks like the
    // result of the run.
    const QString made = joined.write(installation.path("joined")).first(),
                  old = TConfig::GetInstance()->GetInfo()->SpoolerDir() + "quilter.dcm";
    const QStringList ticked = TickTwo();

    // The user cancels the joining program. The picture of an earlier run must not be imported again.
    Settings().QuilterPath = Script();
    QDir().mkpath(QFileInfo(old).path());
    ASSERT_TRUE(QFile::copy(made, old));
    Run("SeqTool1");
    EXPECT_EQ(Arguments(), QStringList("-out=" + old) + ticked);
    // Still one series: the file that was there before the start has not been taken for a result.
    EXPECT_EQ(Archive::Instance().SeriesOf(series.studyUid).size(), 1);

    // The shell removes the prefix from the first argument, so -out=/x/quilter.dcm becomes
    // /x/quilter.dcm, and the finished picture is copied there.
    Script("cp '" + made + "' \"${1#-out=}\"");
    Run("SeqTool1");
    // The new series reaches the open window after the command has ended, so it has to be awaited.
    EXPECT_TRUE(Until([&] { return Parts().studies.Series(0).size() == 2; }));
    EXPECT_EQ(Archive::Instance().SeriesOf(series.studyUid).size(), 2);
}

TEST_F(HandOver, WithoutTickedImagesNothingIsJoined) {
    Settings().QuilterPath = Script();
    PreparedAnswers answers;
    // The command stays enabled without ticked images. The message comes when it is used, and the
    // program is not started.
    Run("SeqTool1");
    EXPECT_EQ(answers.Asked().value(0), "There are no images selected. Quilter execution is terminated.");
    EXPECT_TRUE(Arguments().isEmpty());
}

TEST_F(HandOver, ThePlanningProgramStartsWithTheSeries) {
    Settings().OrthoViewFileName = Script();
    // The quotation mark, the blanks and the part that looks like an option must all arrive as one
    // argument, exactly as written.
    Settings().OrthoViewBuildName = "Hip \" --evil";
    Run("OrthoViewprothesisplanning1");
    const QString folder = TConfig::GetInstance()->GetInfo()->TempDir() + "OrthoView/";
    EXPECT_EQ(Arguments(), QStringList({"/ReuseExistingWindow", "/K", "Hip \" --evil", folder}));
    // With nothing ticked the whole series is handed over.
    EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), series.slices);

    TickTwo();
    Run("OrthoViewprothesisplanning1");
    // Two files and no more: those of the first run have been removed from the folder.
    EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), 2);
}

TEST_F(HandOver, ThePlanningProgramIsNotStartedWithHalfASet) {
    Settings().OrthoViewFileName = Script();
    // One of the two ticked files is gone. A single image would be an incomplete set, so the
    // command reports it and starts nothing.
    QFile::remove(TickTwo().last());
    PreparedAnswers answers;
    Run("OrthoViewprothesisplanning1");
    EXPECT_EQ(answers.Asked().value(0), "The images could not be handed to OrthoView.");
    EXPECT_TRUE(Arguments().isEmpty());
}

TEST_F(HandOver, ARunningPlanningProgramGetsTheImagesSent) {
    Settings().OrthoViewFileName = Script();
    const QString received = installation.path("received");
    const FreePort port;
    // Runs storescp of DCMTK as the receiver that a running planning program would be. Its port
    // goes into the preferences below, from which the viewer learns where to send.
    const PeerProgram peer("storescp", {"PORT"}, received, port);
    const QString preferences = home + "/.java/.userPrefs/com/orthoview/ortho/preferences/WK/workstation/";
    QDir().mkpath(preferences);
    WriteFile(preferences + "prefs.xml",
              "<?xml version=\"1.0\"?>\n<map MAP_XML_VERSION=\"1.0\">\n"
              "<entry key=\"dicom_incoming_local_aetitle\" value=\"ORTHO\"/>\n"
              "<entry key=\"dicom_incoming_local_port\" value=\"" +
                  QByteArray::number(peer.port()) + "\"/>\n</map>\n");
    TConfig::GetInstance()->GetInfo()->GetServerSettings()->AETitle = "READER";
    TickTwo();
    PreparedAnswers answers;
    Run("OrthoViewprothesisplanning1");
    // Joined to one text, so a failure prints what the message said.
    EXPECT_EQ(answers.Details().join(' ').toStdString(), "");
    EXPECT_EQ(QDir(received).entryList({"CT.*"}).size(), 2);
    // The images went over the network, so the program must not be started as well.
    EXPECT_TRUE(Arguments().isEmpty());
}
