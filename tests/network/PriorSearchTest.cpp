/*
 * Checks the search for earlier studies of a patient, which merges the rows of the local database
 * with the answers of a remote archive, played here by AnsweringPeer. A test enters local studies,
 * may point the reference study at the peer, and calls Search, which hands the reference to the
 * config, runs the query thread and writes both result lists as one string. The thread object
 * stays in the fixture, so that further results can be read after the search. Changes to reference
 * and config last from one Search to the next within a test.
 */
#include <QCoreApplication>

#include "NetworkTest.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/SQLiteConnection.h"
#include "network/priors/PriorQueryThread.h"
#include "support/AnsweringPeer.h"

class PriorSearchTest : public NetworkTest {
protected:
    PriorSearchTest() {
        TNyInfo* info = TConfig::GetInstance()->GetInfo();
        info->InitializeObject();
        info->GetServerSettings()->DatabaseDir = Path("database");
        EXPECT_EQ(Archive::Instance().Open(), "");
        // This is the study on the screen. Its name has the display form with a comma while Enter
        // stores names with a caret, so a search by name has to cope with both.
        reference.PatientID = "12";
        reference.PatientName = "Meyer, Eva";
        reference.PatientBirthDate = "19600229";
        reference.StudyInstanceUID = "1.1";
        reference.StudyDate = "20240630";
    }

    // With the defaults a study has the name and birth date of the reference. Description and
    // modality are the same in all entries, so that only ID, name, birth date and study date can
    // decide.
    static void Enter(const QString& uid, const QString& patientId, const QString& date,
                      const QString& name = "Meyer^Eva", const QString& born = "19600229") {
        TStudyInfo study;
        study.StudyInstanceUID = uid;
        study.PatientID = patientId;
        study.PatientName = name;
        study.PatientBD = born;
        study.StudyDate = date;
        study.StudyDescription = "Knee";
        study.Modalities = "CT";
        TSQLiteConnection::GetInstance()->InsertStudy(study);
    }

    // Sends nothing by itself: the archive is asked from the next Search on. Before this call a
    // search finds local studies only.
    void AskArchive(int port) {
        reference.PriorArchive = "Night archive";
        reference.RemoteIP = "127.0.0.1";
        reference.RemotePort = QString::number(port);
        reference.RemoteAET = "ARCHIVE";
        reference.LocalAET = "TESTER";
    }

    // Searches and returns the UIDs of the relevant studies, "|", and the UIDs of the others.
    QString Search() {
        config.AssignQueryParams(reference);
        // This drops the thread of the search before, so what is read through search belongs to
        // the latest call.
        search = std::make_unique<TPriorQueryThread>(config);
        bool hasEnded = false;
        // Start has to return before the callback runs. The plain bool is enough as long as the
        // callback comes from the event loop of this thread, while WaitFor waits.
        search->Start([&] { hasEnded = true; });
        EXPECT_FALSE(hasEnded) << "the answer comes later";
        EXPECT_TRUE(WaitFor([&] { return hasEnded; }));
        // The bar is an element of its own, so one relevant study and no other gives "1.2 |", and
        // no study at all gives "|".
        QStringList uids;
        for (const TStudyInfo& study : search->GetRelevantStudies()) uids << study.StudyInstanceUID;
        uids << "|";
        for (const TStudyInfo& study : search->GetIrrelevantStudies()) uids << study.StudyInstanceUID;
        return uids.join(' ');
    }

    TPriorQueryParams reference;
    TPriorConfig config;
    std::unique_ptr<TPriorQueryThread> search;
};

TEST_F(PriorSearchTest, APatientNeverGetsTheStudiesOfALongerId) {
    Enter("1.1", "12", "20240630");
    Enter("1.2", "12", "20230101");
    // The ID 123 begins with 12, so a comparison by prefix would let this study in.
    Enter("1.3", "123", "20230102", "Other^One", "19990101");
    Enter("1.4", "12", "20230301");
    // More than 14 years before the reference of June 2024, which is too old for the first list;
    // the studies of 2023 are recent enough.
    Enter("1.5", "12", "20100101");
    EXPECT_EQ(Search(), "1.4 1.2 | 1.5") << "newest first, without the study on the screen";
    EXPECT_TRUE(search->GetRelevantStudies()[0].Local);

    // This archive ignores the ID that the search asks for.
    AnsweringPeer peer;
    // The first answer has a foreign ID and must be dropped by the search itself. 1.2 is also in
    // the database and must give one row, still marked as local; 1.6 is known to the archive only
    // and sorts by its date between 1.4 and 1.2.
    peer.setAnswers(
        {{"PatientID=123", "StudyInstanceUID=1.3", "StudyDate=20230102", "PatientBirthDate=19990101"},
         {"PatientID=12", "StudyInstanceUID=1.2", "StudyDate=20230101", "StudyDescription=Hip"},
         {"PatientID=12", "StudyInstanceUID=1.6", "StudyDate=20230201", "ModalitiesInStudy=MR",
          "StudyDescription=Knee"}});
    AskArchive(peer.port());
    EXPECT_EQ(Search(), "1.4 1.6 1.2 | 1.5");
    const TArrStudyInfo& found = search->GetRelevantStudies();
    EXPECT_EQ(peer.asked(0x0010, 0x0020), "12");
    EXPECT_FALSE(found[1].Local);
    EXPECT_EQ(found[1].Server, "Night archive");
    EXPECT_TRUE(found[2].Local);
    EXPECT_EQ(found[2].StudyDescription, "Hip") << "the archive's row counts";
    EXPECT_EQ(search->Failure(), "");
}

TEST_F(PriorSearchTest, SimilarNamesOfTheSameBirthDateAreFound) {
    Enter("1.2", "12", "20230101");
    // 1.3 has a similar name and the same birth date, 1.4 only the birth date, and 1.5 the very
    // name but a birth date one day earlier. Only 1.3 may join the patient's own study.
    Enter("1.3", "X7", "20230102", "Maier^Eva");
    Enter("1.4", "X8", "20230103", "Muenchhausen^Eva");
    Enter("1.5", "X9", "20230104", "Meyer^Eva", "19600228");
    reference.IncludeSimilarPatientNames = true;
    config.AutoLoad = true;
    EXPECT_EQ(Search(), "1.3 1.2 |");
    ASSERT_EQ(search->GetAutoDownloadStudies().size(), 1);
    EXPECT_EQ(search->GetAutoDownloadStudies()[0].StudyInstanceUID, "1.2")
        << "another name with another ID is perhaps somebody else";
    AnsweringPeer peer;
    // The name in capitals must match as well. 1.5 comes back with its wrong birth date and stays
    // out from this side too.
    peer.setAnswers({{"PatientID=X10", "StudyInstanceUID=1.6", "StudyDate=20230105", "PatientName=MEIER^EVA",
                      "PatientBirthDate=19600229", "StudyDescription=Knee", "ModalitiesInStudy=CT"},
                     {"PatientID=X9", "StudyInstanceUID=1.5", "StudyDate=20230104", "PatientName=Meyer^Eva",
                      "PatientBirthDate=19600228"}});
    AskArchive(peer.port());
    EXPECT_EQ(Search(), "1.6 1.3 1.2 |");
    EXPECT_EQ(peer.asked(0x0010, 0x0030), "19600229");
    // Similar names count only together with the birth date. Without it just the study with the
    // patient's own ID is left.
    reference.PatientBirthDate.clear();
    EXPECT_EQ(Search(), "1.2 |");
}

TEST_F(PriorSearchTest, OfAnArchiveThatLeavesOutIdsOnlyTheOwnStudiesAreLoaded) {
    AnsweringPeer peer;
    const auto study = [](const char* uid, const char* date, const char* name) {
        return QStringList{
            QString("StudyInstanceUID=") + uid, QString("StudyDate=") + date, QString("PatientName=") + name,
            "PatientBirthDate=19600229",        "StudyDescription=Knee",      "ModalitiesInStudy=CT"};
    };
    // No answer has a PatientID, so none can be dropped for a foreign one, and 1.2 is listed
    // despite its other name. Loading by itself is stricter and takes 1.3, whose name agrees apart
    // from the case; 1.4 is too old.
    peer.setAnswers({study("1.2", "20230105", "Holm^Ida"), study("1.3", "20230104", "MEYER^EVA"),
                     study("1.4", "20100101", "Meyer^Eva")});
    AskArchive(peer.port());
    config.AutoLoad = true;
    EXPECT_EQ(Search(), "1.2 1.3 | 1.4");
    ASSERT_EQ(search->GetAutoDownloadStudies().size(), 1);
    EXPECT_EQ(search->GetAutoDownloadStudies()[0].StudyInstanceUID, "1.3");
}

TEST_F(PriorSearchTest, AnArchiveThatIsOffLeavesTheLocalStudies) {
    Enter("1.2", "12", "20230101");
    const FreePort nobody;
    AskArchive(nobody);
    EXPECT_EQ(Search(), "1.2 |");
    // Only the beginning is compared, since the port differs from run to run.
    EXPECT_TRUE(search->Failure().startsWith("Night archive (ARCHIVE, 127.0.0.1:"));
    // A blank counts as an empty ID. Not even the local study is found then.
    reference.PatientID = " ";
    EXPECT_EQ(Search(), "|") << "without an ID every study would fit";
    EXPECT_FALSE(Logged("cannot be performed because the PatientID is empty").isEmpty());
}

TEST_F(PriorSearchTest, SeriesAreReadWhereTheyDecide) {
    AnsweringPeer peer;
    // The peer gives the same answers to study and series queries, so each answer carries the keys
    // of both levels.
    const auto study = [](const char* uid, const char* date, const char* modality) {
        return QStringList{"PatientID=12",
                           QString("StudyInstanceUID=") + uid,
                           QString("StudyDate=") + date,
                           "StudyDescription=Knee",
                           QString("ModalitiesInStudy=") + modality,
                           "BodyPartExamined=KNEE",
                           "Modality=CT"};
    };
    peer.setAnswers({study("1.2", "20230101", "CT"), study("1.3", "20100101", "CT")});
    AskArchive(peer.port());
    reference.BodyPart = "KNEE";
    config.SetMatchingTag(mtBodyPart);
    EXPECT_EQ(Search(), "1.2 | 1.3");
    // One request for the studies and one for the series of 1.2. Without a matching tag the next
    // search needs only the study request, which makes three, as the peer goes on counting.
    EXPECT_EQ(peer.requests(), 2) << "the older study is out already";
    config.SetMatchingTag(mtNone);
    EXPECT_EQ(Search(), "1.2 | 1.3");
    EXPECT_EQ(peer.requests(), 3);

    peer.setAnswers({study("1.2", "20230101", "")});
    EXPECT_EQ(Search(), "1.2 |");
    EXPECT_EQ(search->GetRelevantStudies()[0].Modalities, "CT") << "some archives do not say it of a study";
}

TEST_F(PriorSearchTest, ASearchThatIsGivenUpTellsNothing) {
    AnsweringPeer peer;
    peer.setAnswers({{"PatientID=12", "StudyInstanceUID=1.2"}});
    // The pause keeps the answer back, so that the search is destroyed while its request is under
    // way.
    peer.setPause(200);
    AskArchive(peer.port());
    config.AssignQueryParams(reference);
    bool hasAnswered = false;
    search = std::make_unique<TPriorQueryThread>(config);
    search->Start([&] { hasAnswered = true; });
    ASSERT_TRUE(WaitFor([&] { return peer.requests() == 1; }));
    search.reset();
    // The request has to end first, and then the event loop must run once: a callback that is
    // still queued would show up only there.
    ASSERT_TRUE(BackgroundRequest::WaitForAll(std::chrono::seconds(60)));
    QCoreApplication::processEvents();
    EXPECT_FALSE(hasAnswered);
}
