/*
 * Checks how earlier studies of a patient come into the viewer: as further tabs and as the second
 * study beside the first, from the local database or from an archive played by AnsweringPeer. The
 * fixture switches the automatic search on before anything is opened; tests that load by hand
 * switch it off again. Studies carry their date as series description, by which tabs and views are
 * recognised. The peer's pause controls the timing: a long one holds a transfer open while the
 * test changes the patient, and zero lets it finish.
 */
#include <QProgressBar>
#include <QPushButton>
#include <QTest>
#include <QToolButton>

#include "ViewerInstallation.h"
#include "network/DcmNetThreadHandler.h"
#include "network/forms/PriorQueryForm.h"
#include "network/forms/PriorResultView.h"
#include "support/AnsweringPeer.h"
#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/StudyTabs.h"
#include "viewer/ViewPool.h"

namespace {

class PriorStudiesOnScreen : public ViewerInstallation {
protected:
    PriorStudiesOnScreen() {
        Settings().SetPriorAction(paAutoQuery);
        // The rule manager is a local object, so the changed AutoLoad has to be saved to the
        // configuration file before a test opens its first study.
        TPriorConfigManager rules;
        rules.LoadConfigurations(TConfig::GetInstance()->GetInfo()->GetPriorConfigurationsPath());
        rules.GetConfigurationFor("Default")->AutoLoad = true;
        EXPECT_TRUE(rules.SaveConfigurations());
    }

    // A study of one series, named by its date.
    TStudyInfo Dated(const QString& patientId, const QString& date, const char* born = "19600229",
                     const char* name = "Phantom^Anna") {
        Phantom series(Phantom::CT);
        series.patientName = name;
        series.patientId = patientId;
        series.birthDate = born;
        series.studyDate = date;
        series.seriesDescription = date;
        Import(series);
        return Row(series.studyUid);
    }

    void AskArchive(const AnsweringPeer& peer) {
        auto node = std::make_unique<TDNode>();
        node->Name = node->AETitle = "NIGHT";
        node->IP = "127.0.0.1";
        node->Port = QString::number(peer.port());
        node->SetNodeType("Server");
        // The node is found by its name, so Name and PriorQueryArchive have to be the same text.
        TConfig::GetInstance()->GetInfo()->GetDicomSettings()->DicomNodes.push_back(std::move(node));
        Settings().PriorQueryArchive = "NIGHT";
    }

    QStringList TabDates() {
        QStringList dates;
        for (int index = 0; index < Parts().studies.Count(); ++index)
            dates << Parts().studies.Series(index).value(0).description;
        return dates;
    }
    // Null until the list has been created, either by the automatic search or by its command.
    TPriorQueryForm* List() { return form->findChild<TPriorQueryForm*>(); }
};

}  // namespace

TEST_F(PriorStudiesOnScreen, ComeAsTabsAndLeaveThePictureAlone) {
    const TStudyInfo reference = Dated("12", "20240630");
    // Of these three one becomes a tab: 20100101 has the right patient ID but stays out, and ID
    // 123 merely contains 12 and has another birth date.
    Dated("12", "20230101");
    Dated("12", "20100101");
    Dated("123", "20230201", "19610102");
    Open({reference});
    ASSERT_TRUE(Until([&] { return Parts().studies.Count() == 2; }));
    EXPECT_EQ(TabDates(), (QStringList{"20240630", "20230101"}));
    EXPECT_EQ(Parts().studies.ActiveIndex(), 0);
    EXPECT_EQ(Shown(), QStringList("20240630"));
    EXPECT_EQ(Parts().placement.SecondStudy(), Parts().studies.StudyUid(1));
    EXPECT_FALSE(List()->isVisible());

    form->findChild<QToolButton*>("sbQuery")->click();
    ASSERT_TRUE(List()->isVisible());
    const auto* found = List()->findChild<PriorResultView*>()->model();
    EXPECT_TRUE(Until([&] { return found->rowCount() == 4; })) << "both studies, both headings";
    QTest::mouseClick(form->GetActViewer(), Qt::LeftButton, {}, {50, 50});
    EXPECT_FALSE(List()->isVisible());
}

TEST_F(PriorStudiesOnScreen, UnderAnotherNameAreOnlyTabs) {
    // The other name and the missing birth date do not keep the study of 2024 from becoming a tab,
    // but the second place goes to the older one whose name agrees.
    const TStudyInfo reference = Dated("12", "20240630"), other = Dated("12", "20240101", "", "Berg^Ole"),
                     prior = Dated("12", "20230101");
    Open({reference});
    ASSERT_TRUE(Until([&] { return Parts().studies.Count() == 3; }));
    EXPECT_EQ(Parts().placement.SecondStudy(), prior.StudyInstanceUID);
}

TEST_F(PriorStudiesOnScreen, ThatArriveLateDoNotComeBesideAnotherPatient) {
    // `late` is not imported yet: the archive announces it by its UID, and Import() further down
    // plays its arrival.
    Phantom late(Phantom::CT);
    late.patientId = "12";
    AnsweringPeer peer;
    peer.setAnswers({{"PatientID=12", "StudyInstanceUID=" + late.studyUid, "StudyDate=20230101",
                      "ModalitiesInStudy=CT", "PatientBirthDate=19600229"}});
    AskArchive(peer);
    Settings().SetPriorAction(paNoAction);
    Parts().views.SetDualMonitor(true);
    Open({Dated("12", "20240630"), Dated("77", "20240629", "19500101", "Berg^Ole")});
    Parts().commands.Find("Previousstudiesmanagement1")->trigger();
    auto* load = List()->findChild<QPushButton*>("btnLoadSelected");
    ASSERT_TRUE(Until([&] { return load->isEnabled(); }));
    // Once the query is answered, the long pause keeps the retrieval unfinished, so that the other
    // patient's tab comes to the front before the study arrives.
    peer.setPause(60000);
    load->click();
    Parts().display.ShowStudy(1);
    Import(late);
    peer.setPause(0);
    ASSERT_TRUE(Until([&] { return Parts().studies.Count() == 3; }));
    EXPECT_EQ(Parts().placement.SecondStudy(), "");
    Parts().display.ShowStudy(0);
    EXPECT_EQ(Parts().placement.SecondStudy(), late.studyUid);
}

TEST_F(PriorStudiesOnScreen, AreListedWithoutAnySetting) {
    Settings().SetPriorAction(paNoAction);
    const TStudyInfo reference = Dated("12", "20240630");
    Dated("12", "20230101");
    Open({reference});
    EXPECT_EQ(List(), nullptr) << "nobody has asked for it";
    Parts().commands.Find("Previousstudiesmanagement1")->trigger();
    auto* load = List()->findChild<QPushButton*>("btnLoadSelected");
    ASSERT_TRUE(Until([&] { return load->isEnabled(); }));
    EXPECT_EQ(Parts().studies.Count(), 1);
    load->click();
    // No waiting here: the study is in the local database, so the tab has to exist as soon as
    // click() returns.
    EXPECT_EQ(TabDates(), (QStringList{"20240630", "20230101"}));
    EXPECT_EQ(Shown(), QStringList("20240630"));
}

TEST_F(PriorStudiesOnScreen, OfThePatientBeforeNeverCome) {
    AnsweringPeer peer;
    peer.setAnswers({{"PatientID=12", "StudyInstanceUID=1.2.3", "StudyDate=20230101", "StudyDescription=Knee",
                      "ModalitiesInStudy=CT", "PatientBirthDate=19600229"}});
    peer.setMovedImages(3);
    peer.setPause(150);
    AskArchive(peer);
    const TStudyInfo first = Dated("12", "20240630"), other = Dated("77", "20240629", "19500101");
    Dated("77", "20230303", "19500101");
    Settings().AlternativeCalledAET = "READER";
    Open({first});
    // A move destination shows that the retrieval for the first patient is under way; opening the
    // second patient earlier would test nothing.
    ASSERT_TRUE(Until([&] { return !peer.moveDestination().isEmpty(); }));
    EXPECT_EQ(peer.caller(), "READER");
    EXPECT_NE(peer.moveDestination(), "READER") << "the server receives them";
    peer.setPause(0);
    Open({other});
    ASSERT_TRUE(
        Until([&] { return TDcmNetThreadHandler::Instance().Count() == 0 && Parts().studies.Count() == 2; }));
    // No thread is left, but queued events may still be; they get time to bring a wrong tab before
    // the list is compared.
    QTest::qWait(50);
    EXPECT_EQ(TabDates(), (QStringList{"20240629", "20230303"}));
}

TEST_F(PriorStudiesOnScreen, ShowThatTheyAreComing) {
    AnsweringPeer peer;
    peer.setAnswers({{"PatientID=12", "StudyInstanceUID=1.2.3", "StudyDate=20230101", "ModalitiesInStudy=CT",
                      "PatientBirthDate=19600229"}});
    peer.setMovedImages(3);
    AskArchive(peer);
    Settings().SetPriorAction(paNoAction);
    Open({Dated("12", "20240630")});
    const auto* strip = form->findChild<QWidget*>("SeriesScrollBox")->findChild<QProgressBar*>();
    int highest = 0;
    // The bar is hidden again when the transfer has ended, so its highest value is recorded on the
    // way; three announced images give 3.
    QObject::connect(strip, &QProgressBar::valueChanged, strip,
                     [&](int value) { highest = qMax(highest, value); });
    const auto fetch = [&] {
        // The query needs a prompt answer to enable the button; the pause is set to a minute just
        // before the click, so that it is the transfer that hangs.
        peer.setPause(0);
        Parts().commands.Find("Previousstudiesmanagement1")->trigger();
        auto* load = List()->findChild<QPushButton*>("btnLoadSelected");
        ASSERT_TRUE(Until([&] { return load->isEnabled(); }));
        peer.setPause(60000);
        EXPECT_FALSE(strip->isVisible());
        load->click();
        EXPECT_TRUE(strip->isVisible());
        EXPECT_EQ(strip->maximum(), 0) << "it moves, since the archive is silent";
    };
    fetch();
    peer.setPause(0);
    EXPECT_TRUE(Until([&] { return !strip->isVisible(); })) << "this archive sends nothing, so it has failed";
    EXPECT_EQ(highest, 3);

    // The second transfer still hangs when another patient is opened; the bar must go at once and
    // stay away when the transfer ends.
    fetch();
    Open({Dated("77", "20240629", "19500101")});
    EXPECT_FALSE(strip->isVisible());
    peer.setPause(0);
    EXPECT_TRUE(Until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    EXPECT_FALSE(strip->isVisible());
}

// "Modify" has given the study to another patient; the archive still has it under the first one.
TEST_F(PriorStudiesOnScreen, ThatAreAnotherPatientsHereComeOnlyByHand) {
    const TStudyInfo reference = Dated("12", "20240630"), given = Dated("77", "20230101", "19500101");
    AnsweringPeer peer;
    peer.setAnswers({{"PatientID=12", "StudyInstanceUID=" + given.StudyInstanceUID, "StudyDate=20230101",
                      "StudyDescription=Knee", "ModalitiesInStudy=CT", "PatientBirthDate=19600229"}});
    AskArchive(peer);
    Open({reference});
    // The automatic search creates the list at some later moment, so both the list and its button
    // are looked up anew at each poll.
    const auto load = [this] {
        return List() ? List()->findChild<QPushButton*>("btnLoadSelected") : nullptr;
    };
    ASSERT_TRUE(Until([&] { return load() && load()->isEnabled(); }));
    EXPECT_EQ(TabDates(), QStringList("20240630"));
    load()->click();
    EXPECT_EQ(TabDates(), (QStringList{"20240630", "20230101"}));
}

TEST_F(PriorStudiesOnScreen, AreNotMissedWhenAnArchiveIsOff) {
    {
        // The peer lives for this block alone; its node stays in the settings, but the peer is
        // gone when the study is opened.
        const AnsweringPeer peer;
        AskArchive(peer);
    }
    const TStudyInfo reference = Dated("12", "20240630");
    Open({reference});
    const QAction* command = Parts().commands.Find("btnShowPSM");
    ASSERT_TRUE(Until([&] { return command->toolTip().contains("NIGHT"); }))
        << command->toolTip().toStdString();
    EXPECT_EQ(Parts().studies.Count(), 1);
    Open({Dated("77", "20240629", "19500101")});
    ASSERT_TRUE(Until([&] { return command->toolTip().contains("NIGHT"); }));
}

TEST_F(PriorStudiesOnScreen, BringNoPriorsOfTheirOwn) {
    const TStudyInfo reference = Dated("12", "20240630");
    Dated("X7", "20230101");  // the same name and birth date
    Dated("X7", "20210901");  // too old for the study of 2024, but not for the one of 2023
    Open({reference});
    ASSERT_TRUE(Until([&] { return Parts().studies.Count() == 2; }));
    Parts().display.ShowStudy(1);
    ASSERT_TRUE(Until([&] { return Shown() == QStringList("20230101"); }));
    ASSERT_TRUE(Painted());
    // A search started by showing the study of 2023 gets time to bring 20210901, which would be a
    // third tab.
    QTest::qWait(200);
    EXPECT_EQ(Parts().studies.Count(), 2);
}
