#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTest>

#include "companions/DictationLink.h"
#include "platform/Folders.h"
#include "platform/MachineSettings.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "support/TestInstallation.h"

namespace {

// The program Murmel runs as in an installation, with a library that writes each call into a file.
class DictationTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(QDir().mkpath(Folders::run()) && QDir().mkpath(Folders::logs()));
        ASSERT_TRUE(
            MachineSettings::setValue("SOFTWARE\\Veltmark\\Murmel", "libPath", "dictationrecorder.dll"));
        ASSERT_TRUE(viewer.open());
    }

    QStringList Lines() const {
        QFile file(installation.path("dictated"));
        return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts)
                                          : QStringList();
    }
    bool Arrives(const QString& patientId) const {
        return QTest::qWaitFor([&] { return Lines().contains("set\tPatientID\t" + patientId); }, 60000);
    }
    static TDictateData Study(const QString& patient) {
        return {.DictationName = patient,
                .StudyUID = "1.2." + patient,
                .PatientName = patient,
                .PatientID = patient};
    }

    const TestInstallation installation;
    Mailbox viewer{Messages::studyBrowser, [](const MailMessage&) { return qint64(0); }};
};

}  // namespace

TEST_F(DictationTest, TheFirstOneArrivesCompleteThoughMurmelIsStillStarting) {
    DictationLink link;
    link.Dictate({"O\"Neil, Ann: CT <a|b>", "Haus \\ Süd", "Dr. Ω", "CT", "Thorax", "20260102", "1.2.3", "A7",
                  "F", "19700102", "O\"Neil, Ann", "P1"});
    ASSERT_TRUE(Arrives("P1"));
    EXPECT_EQ(Lines().join('\n').toStdString(), QString("activate\tD\t\n"
                                                        "new\tO_Neil, Ann_ CT _a_b_\t\n"
                                                        "set\tInstitutionName\tHaus \\ Süd\n"
                                                        "set\tReferringPhysician\tDr. Ω\n"
                                                        "set\tModality\tCT\n"
                                                        "set\tStudyDescription\tThorax\n"
                                                        "set\tStudyDate\t20260102\n"
                                                        "set\tStudyUID\t1.2.3\n"
                                                        "set\tAccessionNumber\tA7\n"
                                                        "set\tPatientSex\tF\n"
                                                        "set\tPatientBirthdate\t19700102\n"
                                                        "set\tPatientName\tO\"Neil, Ann\n"
                                                        "set\tPatientID\tP1")
                                                    .toStdString());
}

TEST_F(DictationTest, PatientsNeverMixHoweverQuickly) {
    DictationLink link;
    for (int i = 0; i < 40; ++i) {
        link.Dictate(Study(QString::number(i)));
        if (i % 10 == 0) {
            ASSERT_TRUE(Arrives(QString::number(i)));
        }
    }
    ASSERT_TRUE(Arrives("39"));
    QString patient;
    for (const QString& line : Lines()) {
        const QStringList parts = line.split('\t');
        if (parts[0] == "new") {
            // Each patient comes once, in the order of the calls.
            EXPECT_GT(parts[1].toInt(), patient.isEmpty() ? -1 : patient.toInt());
            patient = parts[1];
        }
        const QString value = parts.value(2);
        if (parts[1] == "PatientName" || parts[1] == "PatientID") {
            EXPECT_EQ(value, patient);
        }
        if (parts[1] == "StudyUID") {
            EXPECT_EQ(value, "1.2." + patient);
        }
    }
}

TEST_F(DictationTest, ATextThatIsNoStudyOpensNoDictation) {
    DictationLink link;
    link.Dictate(Study("1"));
    ASSERT_TRUE(Arrives("1"));
    const auto pipe = MessagePipe::connectTo(UserPipe(Messages::dictationPipe), 60000);
    ASSERT_TRUE(pipe);
    for (const char* text : {"{\"PatientName\":\"O\"Neil\"}", "[]", ""}) {
        ASSERT_TRUE(pipe->write(MailMessage::withText(0, text).bytes, 60000));
        ASSERT_TRUE(Mailbox::send(Mailbox::find(Messages::dictation), {.number = Messages::dictate}));
    }
    DictationLink next;
    next.Dictate(Study("2"));
    ASSERT_TRUE(Arrives("2"));
    EXPECT_EQ(Lines().filter("new\t"), QStringList({"new\t1\t", "new\t2\t"}));
}

TEST_F(DictationTest, ARefusedStudyIsToldWithTheDictationThatIsStillOpen) {
    DictationLink link;
    QList<TDictateAnswer> answers;
    QObject::connect(&link, &DictationLink::Refused,
                     [&](const TDictateAnswer& answer) { answers << answer; });
    link.Dictate(Study("1"));
    ASSERT_TRUE(Arrives("1"));
    link.Dictate(Study("refused"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !answers.isEmpty(); }, 30000));
    EXPECT_EQ(answers.size(), 1);
    EXPECT_EQ(answers.first().problem, TDictateAnswer::Refused);
    EXPECT_EQ(answers.first().open, "1");
    EXPECT_EQ(QDir(Folders::logs()).entryList({"Murmel*.log"}).size(), 1);
}
