/*
 * Drives the window for burning discs through its buttons, as a user would, with recorders that
 * write into a file and with answers to its questions laid ready. SetUp() stores a study, hands it
 * to the window and waits until burning can start. A test then lays out answers, presses a button
 * through Run() and checks the questions asked, the disc's image and whether the archive still
 * counts the study as in use. The work goes on beside the event loop, so results are waited for
 * and not read at once. For the robot, a local server in the test plays the other side.
 */
#include <QCheckBox>
#include <QLineEdit>
#include <QLocalServer>
#include <QLocalSocket>
#include <QProgressBar>
#include <QPushButton>
#include <QTest>

#include "DiscArchive.h"
#include "core/Files.h"
#include "core/Workers.h"
#include "exchange/disc/BurnCDForm.h"
#include "exchange/disc/CDSize.h"
#include "platform/Folders.h"
#include "support/FileContent.h"
#include "support/FileRecorders.h"
#include "ui/PreparedAnswers.h"

namespace {

// The longest wait in milliseconds. A wait ends as soon as its condition holds, so a large value
// costs time only when a test fails.
constexpr int patience = 60000;

class BurnCDFormTest : public testing::Test {
protected:
    void SetUp() override {
        recorders.insert(FileRecorders::DvdPlusR);
        phantom.slices = 3;
        ticked = {archive.Add(phantom)};
        form = std::make_unique<TBurnCDForm>();
        form->NewBurnProject(ticked);
        // No viewer on the disc, since it is larger than the test's disc.
        form->findChild<QCheckBox*>("CheckBox1")->setChecked(false);
        form->show();
        // The button is enabled some time after the window is shown. If that fails, the assertion
        // in SetUp() keeps the test's body from running.
        ASSERT_TRUE(QTest::qWaitFor([this] { return Button("btnStartBurn")->isEnabled(); }, patience));
    }
    // The window goes first, then the tasks it started are waited for. The archive is destroyed
    // after this, so no task may still be working in it.
    void TearDown() override {
        form.reset();
        Workers().waitForDone();
    }
    // Gives null for an unknown name, and the callers use the result unchecked.
    QPushButton* Button(const char* name) const { return form->findChild<QPushButton*>(name); }
    /// Presses a button and waits until the window has nothing more to do.
    void Run(const char* name) {
        Button(name)->click();
        EXPECT_TRUE(QTest::qWaitFor([this] { return !form->IsWorking(); }, patience));
        // One more round of the event loop, for events that were queued while the work came to its
        // end.
        QTest::qWait(0);
    }
    /// The folder that this computer shares with the robot.
    QString Share() const {
        // A reference into the configuration, so the values set here are the ones that others read
        // from it. The run folder is made too, because the tests open the robot's socket there.
        TCDBurnSettings& settings = *TConfig::GetInstance()->GetInfo()->GetCDBurnSettings();
        settings.CarrowServerIPAddress = "127.0.0.1";
        settings.CarrowProjectPath = archive.installation.path("share");
        EXPECT_TRUE(QDir().mkpath(settings.CarrowProjectPath) && QDir().mkpath(Folders::run()));
        return settings.CarrowProjectPath;
    }

    DiscArchive archive;
    Phantom phantom{Phantom::CT};
    FileRecorders recorders{2};
    TArrStudyInfo ticked;
    std::unique_ptr<TBurnCDForm> form;
    PreparedAnswers answers;
};

}  // namespace

TEST_F(BurnCDFormTest, BurnsADiscAndCloses) {
    form->findChild<QCheckBox*>("CheckAfterBurn")->setChecked(true);
    answers.Press(QMessageBox::Yes);
    Run("btnStartBurn");
    // Run() waits only for the end of the work. The window closes after the question has been
    // answered, so that is awaited separately.
    ASSERT_TRUE(QTest::qWaitFor([this] { return !form->isVisible(); }, patience));
    ASSERT_EQ(answers.Asked().size(), 1);
    EXPECT_TRUE(answers.Asked().first().endsWith("CD project creation finished.\nClose burn dialog?"));
    EXPECT_GT(QFileInfo(recorders.image()).size(), 0);
    // After the burn the study must be released, or it would stay marked as in use.
    EXPECT_TRUE(Archive::Instance().UsesOf(phantom.studyUid).isEmpty());

    // The same window is shown again. Its disc has been written, so nothing fits on it any more.
    form->show();
    const auto* gauge = form->findChild<TCDSize*>();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !gauge->Fits(); }, patience));
    EXPECT_FALSE(Button("btnStartBurn")->isEnabled());
}

TEST_F(BurnCDFormTest, AProjectThatIsTooLargeIsNotBegun) {
    recorders.insert(FileRecorders::DvdPlusR, 0, 1);
    // Closed and shown again so that the window meets the disc that has just been inserted.
    form->close();
    form->show();
    const auto* gauge = form->findChild<TCDSize*>();
    // The button stays enabled although the project does not fit. The refusal comes as a message
    // after the press, and so both conditions are awaited together.
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return Button("btnStartBurn")->isEnabled() && !gauge->Fits(); }, patience));
    Run("btnStartBurn");
    EXPECT_EQ(answers.Asked(), QStringList("Data will not fit on medium !"));
    EXPECT_FALSE(QFile::exists(recorders.image()));
}

TEST_F(BurnCDFormTest, AStudyThatHasGoneIsNamedAndNothingIsBegun) {
    Phantom other(Phantom::MR), second(Phantom::MR);
    other.patientName = second.patientName = "Holm^Ida";
    other.patientId = second.patientId = "PH-0002";
    // Both series belong to one study, so the first round can delete one of them and leave the
    // study in place. The second round deletes the study as a whole.
    second.studyUid = other.studyUid;
    second.seriesNumber = 2;
    for (const bool isWhole : {false, true}) {
        archive.Add(second);
        // The row is taken before the deletion below, so the window works from a list that is out
        // of date.
        form->NewBurnProject(ticked + TArrStudyInfo{archive.Add(other)});
        ASSERT_TRUE(Archive::Instance().Delete(other.studyUid, isWhole ? QString() : other.seriesUid));
        Run("btnStartBurn");
        // The questions add up over the rounds: one after the first, two after the second.
        ASSERT_EQ(answers.Asked().size(), isWhole ? 2 : 1);
        EXPECT_TRUE(answers.Details().last().contains("Holm, Ida"))
            << answers.Asked().last().toStdString() << answers.Details().last().toStdString();
        EXPECT_FALSE(QFile::exists(recorders.image()));
        EXPECT_TRUE(Archive::Instance().UsesOf(phantom.studyUid).isEmpty());
    }
}

TEST_F(BurnCDFormTest, ImagesThatWereGivenToAnotherPatientGoOntoNoDiscOfTheFormer) {
    // The row names another patient while the stored images still carry the phantom's name and ID.
    // It stands for a list that was read before the images were reassigned.
    TStudyInfo former = ticked[0];
    former.PatientName = "Holm^Ida";
    former.PatientID = "PH-0002";
    form->NewBurnProject({former});
    Run("btnStartBurn");
    ASSERT_EQ(answers.Asked().size(), 1);
    EXPECT_TRUE(answers.Details()[0].contains("Holm, Ida")) << answers.Details()[0].toStdString();
    EXPECT_FALSE(QFile::exists(recorders.image()));

    // With the ID right again, the differing name alone must not stop the burn.
    former.PatientID = ticked[0].PatientID;
    form->NewBurnProject({former});
    Run("btnStartBurn");
    EXPECT_TRUE(QFile::exists(recorders.image())) << "only the name was corrected";
}

TEST_F(BurnCDFormTest, OneDamagedImageDoesNotKeepTheOthersOffTheDisc) {
    const QString image = WithObjects(ticked[0]).Series[0].Images[1].ImgFilename;
    // Cutting off the last 100 bytes leaves a file that exists but is no longer whole.
    ASSERT_TRUE(QFile::resize(image, QFileInfo(image).size() - 100));
    Run("btnStartBurn");
    ASSERT_EQ(answers.Asked().size(), 1) << "No is the default";
    EXPECT_TRUE(answers.Details().first().contains(image)) << answers.Details().first().toStdString();
    EXPECT_FALSE(QFile::exists(recorders.image()));

    // The first Yes goes on without the damaged image, the second closes the window after the
    // burn.
    answers.Press(QMessageBox::Yes).Press(QMessageBox::Yes);
    Run("btnStartBurn");
    ASSERT_TRUE(QTest::qWaitFor([this] { return !form->isVisible(); }, patience));
    EXPECT_GT(QFileInfo(recorders.image()).size(), 0);
}

TEST_F(BurnCDFormTest, AFailedBurnIsToldWithItsReason) {
    // Another program writes the disc while the project is made.
    QFile image(recorders.image());
    // Without flush() the byte could stay in the buffer and the file would still be empty. The
    // file remains open until the test ends.
    ASSERT_TRUE(image.open(QIODevice::WriteOnly) && image.write("x") == 1 && image.flush());
    Run("btnStartBurn");
    ASSERT_TRUE(QTest::qWaitFor([this] { return !answers.Asked().isEmpty(); }, patience));
    EXPECT_EQ(answers.Asked(), QStringList("Failed to burn data."));
    EXPECT_TRUE(form->isVisible());
    EXPECT_EQ(form->findChild<QProgressBar*>()->value(), 0);
}

TEST_F(BurnCDFormTest, WhileItWorksItStaysOpenAndTheStudiesAreInUse) {
    // Clicked directly, since Run() would wait until the work is over and the state in between
    // could not be seen.
    Button("btnStartBurn")->click();
    EXPECT_TRUE(form->IsWorking());
    EXPECT_FALSE(Archive::Instance().UsesOf(phantom.studyUid).isEmpty());
    // reject() is what Escape calls, close() what the title bar does. Neither may take the window
    // away during the work.
    form->reject();
    form->close();
    EXPECT_TRUE(form->isVisible());
    EXPECT_FALSE(Button("btnProject")->isEnabled());
    Button("btnCancel")->click();
    EXPECT_TRUE(QTest::qWaitFor([this] { return !form->IsWorking(); }, patience));
    EXPECT_TRUE(answers.Asked().isEmpty()) << "nothing is told of what the user has stopped";
    EXPECT_FALSE(QFile::exists(recorders.image()));
}

TEST_F(BurnCDFormTest, ASecondEnterAbortsNothing) {
    Button("btnStartBurn")->click();
    // The key goes to whichever widget has the focus after the click. Were that the cancel button,
    // a second Enter would stop the burn just begun.
    QTest::keyClick(form->focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(Button("btnCancel")->isEnabled()) << "it can be aborted only once";
    EXPECT_TRUE(QTest::qWaitFor([this] { return !form->IsWorking(); }, patience));
}

TEST_F(BurnCDFormTest, KeepsAProjectUnderItsName) {
    // Makes the function that plays the user in the name dialog. It first types "..", which must
    // be refused because it would lead out of the projects' folder, then the real name. The inner
    // function holds a copy of the text, as it is called after this one has returned.
    const auto name = [](const QString& typed) {
        return [typed](QDialog& dialog) {
            auto* edit = dialog.findChild<QLineEdit*>();
            auto* accept = dialog.findChild<QPushButton*>("Button2");
            QTest::keyClicks(edit, "..");
            EXPECT_FALSE(accept->isEnabled());
            edit->clear();
            QTest::keyClicks(edit, typed);
            EXPECT_TRUE(accept->isEnabled());
            return int(QDialog::Accepted);
        };
    };
    // The colon and the slash of "knee: left/" each become an underscore, so the name cannot open
    // a further folder.
    const QString root = TConfig::GetInstance()->GetInfo()->CommonDocumentsDir() + "CD-Projects/knee_ left_/";
    answers.Use(name("knee: left/")).Press(QMessageBox::No);
    Run("btnProject");
    EXPECT_TRUE(QFile::exists(root + "DICOMDIR"));
    constexpr auto others = QFile::ReadGroup | QFile::ReadOther;
    EXPECT_FALSE(QFile::permissions(root) & others) << "patients' images";

    // The name is taken now, so a question comes first. No leaves the project alone. With Yes,
    // further down, the same study is found in it already and again nothing is added.
    answers.Use(name("knee: left/")).Press(QMessageBox::No);
    Run("btnProject");
    EXPECT_FALSE(QFile::exists(root + "DICOM/S00002")) << "not wanted";
    answers.Use(name("knee: left/")).Press(QMessageBox::Yes);
    Run("btnProject");
    EXPECT_TRUE(answers.Asked().last().startsWith("These studies are in the project already, as they were"));
    EXPECT_FALSE(QFile::exists(root + "DICOM/S00002"));

    Phantom other(Phantom::MR);
    form->NewBurnProject({archive.Add(other)});
    // Yes allows the project to be extended, and No answers the question that follows.
    answers.Use(name("knee: left/")).Press(QMessageBox::Yes).Press(QMessageBox::No);
    Run("btnProject");
    EXPECT_TRUE(QFile::exists(root + "DICOM/S00002"));

    // Without its DICOMDIR the folder no longer counts as a project, so it is refused and not
    // written to.
    QFile::remove(root + "DICOMDIR");
    answers.Use(name("knee: left/"));
    Run("btnProject");
    EXPECT_TRUE(answers.Asked().last().startsWith("This folder holds something else"));
}

TEST_F(BurnCDFormTest, TheRobotGetsAFinishedProject) {
    const QString share = Share();
    // No server is listening yet, so the attempt must end with this message.
    Run("btnCarrow");
    ASSERT_EQ(answers.Asked(), QStringList("Error: Communication with Robot Client failed!"));

    QLocalServer robot;
    ASSERT_TRUE(robot.listen(Folders::run() + "RobotPipe"));
    QString folder;
    bool isComplete = false;
    QObject::connect(&robot, &QLocalServer::newConnection, [&] {
        QLocalSocket* client = robot.nextPendingConnection();
        // The socket is captured by value because the variable ends with the outer function, while
        // the results are captured by reference for the checks below.
        QObject::connect(client, &QLocalSocket::readyRead, [&, client] {
            const QByteArray bytes = client->readAll();
            // No length is given, so the message has to end with a 16-bit zero of its own.
            folder = QString::fromUtf16(reinterpret_cast<const char16_t*>(bytes.constData()));
            // Looked up at the moment the message arrives. A look after the wait would not show
            // whether the robot was told too early.
            isComplete =
                QFile::exists(folder + "DICOMDIR") && QFile::exists(folder + "DICOM/S00001/SER00001/I00003");
        });
    });
    answers.Press(QMessageBox::Yes);
    Button("btnCarrow")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !form->isVisible() && !folder.isEmpty(); }, patience));
    EXPECT_TRUE(folder.startsWith(share + '/')) << qPrintable(folder);
    EXPECT_TRUE(isComplete);
    EXPECT_EQ(QFile::permissions(folder), QFile::permissions(share)) << "it reads with an account of its own";
    // Lets tasks that are still running finish, so a late removal of the folder would be noticed
    // by the next check.
    Workers().waitForDone();
    EXPECT_TRUE(QFile::exists(folder + "DICOMDIR")) << "it reads the project when its turn comes";
}

TEST_F(BurnCDFormTest, NoImagesStayInTheSharedFolderWhenTheRobotDoesNotGetThem) {
    const QDir share(Share());
    // Hidden entries count as well, so that remains under a name with a leading dot are found.
    const auto isEmpty = [&] {
        return share.isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    };
    QLocalServer robot;
    ASSERT_TRUE(robot.listen(Folders::run() + "RobotPipe"));
    const QString image = WithObjects(ticked[0]).Series[0].Images[1].ImgFilename;
    // Kept to mend the image for the second half, where the robot and not the image is to be the
    // cause of the failure.
    const QByteArray whole = contentOf(image);
    ASSERT_TRUE(QFile::resize(image, whole.size() - 100));
    answers.Press(QMessageBox::No);
    Run("btnCarrow");
    ASSERT_EQ(answers.Asked().size(), 1) << "whether to go on without the damaged image";
    EXPECT_TRUE(QTest::qWaitFor(isEmpty, patience));

    WriteFile(image, whole);
    // The robot answers the first question, and is gone when the project is ready.
    QObject::connect(&robot, &QLocalServer::newConnection, &robot, &QLocalServer::close);
    Run("btnCarrow");
    // The count includes the question of the first half, so the second entry is the message
    // awaited here.
    ASSERT_TRUE(QTest::qWaitFor([&] { return answers.Asked().size() == 2; }, patience));
    EXPECT_EQ(answers.Asked().last(), "Error: Communication with Robot Client failed!");
    EXPECT_TRUE(QTest::qWaitFor(isEmpty, patience));
}
