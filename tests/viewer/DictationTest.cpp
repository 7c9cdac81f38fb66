/*
 * Presses the dictation button of the viewer and checks under which patient and study the
 * dictation is filed. The recorder leaves a text file with tab separated lines, which the tests
 * poll and search. The fixture opens the study browser's mailbox itself and answers 0 to each
 * message.
 */
#include "ViewerInstallation.h"
#include "platform/MachineSettings.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/StudyDisplay.h"

namespace {

class Dictating : public ViewerInstallation {
protected:
    // An ASSERT cannot be used in a constructor, as it returns from the function.
    Dictating() { EXPECT_TRUE(browser.open()); }

    QAction* Button() { return form->Commands()->Find("DictateBtn"); }
    QStringList Lines() {
        QFile file(installation.path("dictated"));
        // As long as nothing has been dictated there is no file, and the empty list lets the tests
        // go on polling.
        return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()).split('\n') : QStringList();
    }

    Mailbox browser{Messages::studyBrowser, [](const MailMessage&) { return qint64(0); }};
};

}  // namespace

TEST_F(Dictating, IsFiledUnderThePatientOnTheScreenWhileStudiesChange) {
    // The setting has to be in place before the window is made.
    ASSERT_TRUE(MachineSettings::setValue("SOFTWARE\\Veltmark\\Murmel", "libPath", "dictationrecorder.dll"));
    MakeWindow();
    Open({Study("Holm^Ida", {"A"}), Study("Berg^Ole", {"B"})});
    QString shown;
    for (int change = 1; change <= 10; ++change) {
        const int study = change % 2;
        form->Parts().display.ShowStudy(study);
        Button()->trigger();  // the other patient's picture may still be on the screen
        shown = study == 0 ? "Holm^Ida" : "Berg^Ole";
        ASSERT_TRUE(Until([&] { return Button()->isEnabled() && Shown().value(0) == (study ? "B" : "A"); }));
        Button()->trigger();
        ASSERT_TRUE(Until([&] {
            const QStringList ids = Lines().filter("set\tPatientID\t");
            // The patients alternate, so the last line of the round before names the other one and
            // cannot end the wait too early.
            return !ids.isEmpty() && ids.last() == "set\tPatientID\t" + shown;
        })) << change;
    }
    QString name;
    for (const QString& line : Lines()) {
        const QString value = line.section('\t', 2);
        if (line.startsWith("new\t")) name = line.section('\t', 1, 1);
        if (line.startsWith("set\tPatientID\t")) {
            // A line with new opens a dictation, and the PatientID lines after it belong to it.
            // Holm^Ida has to appear in its name as Holm, Ida.
            EXPECT_TRUE(name.startsWith(QString(value).replace("^", ", "))) << name.toStdString();
        }
    }

    const TStudyInfo prior = Study("Lund^Eva", {"C"});
    Phantom today(Phantom::CT);
    today.patientName = today.patientId = "Lund^Eva";
    today.studyDate = "20260103";
    Import(today);
    // The older study comes first, so it is the one on the screen when the button is pressed.
    Open({prior, Row(today.studyUid)});
    ASSERT_TRUE(Until([&] { return Button()->isEnabled(); }));
    PreparedAnswers answers;
    // The first press is cancelled and the second confirmed. After the Yes the dictation goes to
    // today's study, and neither press may file one under the prior study.
    answers.Press(QMessageBox::Cancel).Press(QMessageBox::Yes);
    Button()->trigger();
    Button()->trigger();
    EXPECT_TRUE(Until([&] { return Lines().contains("set\tStudyUID\t" + today.studyUid); }));
    EXPECT_FALSE(Lines().contains("set\tStudyUID\t" + prior.StudyInstanceUID));
    EXPECT_EQ(answers.Asked().size(), 2) << "a newer study is open";
}

TEST_F(Dictating, IsGreyWithItsReasonWithoutADictationProgram) {
    Open({Study("Holm^Ida", {"A"})});
    EXPECT_FALSE(Button()->isEnabled());
    EXPECT_TRUE(Button()->toolTip().contains("Needs a dictation program"));
}
