/*
 * Runs network jobs through a TDcmNetThreadHandler against real DICOM programs or an
 * AnsweringPeer, whose answers, pauses and move counts a test can set. A test builds a job, sets
 * its rows or files and callbacks, adds it to the queue and waits until JobEnded has put it into
 * `ended`; after that it reads the counts and failures from the job. Besides single jobs, the
 * tests cover how jobs share the queue: their order, silence, pausing, stopping and the end of the
 * program.
 */
#include <QDir>
#include <QFile>

#include "NetworkTest.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Uids.h"
#include "network/DcmNetThreadHandler.h"
#include "network/StudyComparison.h"
#include "support/AnsweringPeer.h"
#include "support/PeerPrograms.h"

using Job = TDcmNetThreadHandler::Job;

class JobsTest : public NetworkTest {
protected:
    // Jobs are appended as they end, so a position in `ended` also tells the order in which they
    // finished.
    JobsTest() {
        QObject::connect(&queue, &TDcmNetThreadHandler::JobEnded, [this](const Job& job) { ended << job; });
    }

    // `port` is the node of the job itself, which sends use. Retrieves go to the address in their
    // study rows, so tests with such rows pass 1 here.
    Job MakeJob(int kind, int port) {
        auto job = std::make_shared<TDCMNetThrdClass>();
        job->ProcessType = kind;
        SetNode(*job, port);
        return job;
    }

    // A job that retrieves one study as a prior.
    Job MakePrior(int port, const QString& study = "1.2.3") {
        Job job = MakeJob(TDCMNetThrdClass::Prior, port);
        job->StudyInstanceUID = study;
        return job;
    }

    // The row carries the name, title and address of its archive. The name "Night archive" matters
    // when a job is repeated, since the node is then looked up by it.
    static TStudyInfo Row(const QString& study, int port) {
        TStudyInfo row;
        row.StudyInstanceUID = study;
        row.PatientName = "Doe, " + study;
        row.Checked = TriStateCheck::Checked;
        row.Server = "Night archive";
        row.ServerAET = "ARCHIVE";
        row.ServerIP = "127.0.0.1";
        row.ServerPort = QString::number(port);
        return row;
    }

    // Rounds of a test share one target folder and count its files, so what one round received
    // must be gone before the next.
    static void EmptyFolder(const QString& folder) {
        for (const QString& name : QDir(folder).entryList(QDir::Files)) QFile::remove(folder + "/" + name);
    }

    // Waits for the signal and not for a state, because handlers of the job may still be due when
    // its work is over.
    bool WaitForEnd(const Job& job) {
        return WaitFor([&] { return ended.contains(job); });
    }

    TDcmNetThreadHandler queue;
    QList<Job> ended;
};

TEST_F(JobsTest, ARetrieveSaysWhichStudyIsMissing) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"--fork", "PORT"}, Path("received"), targetPort);
    // A C-MOVE makes the archive open its own connection to the target, so the archive has to know
    // the port of the target from the start.
    const ArchiveProgram archive(Path("archive"), target.port());
    TDCMNetClass client;
    SetNode(client, archive.port());
    TArrStudyInfo rows;
    for (int i = 0; i < 2; ++i) {
        Phantom study(Phantom::CT);
        study.patientId = QString::number(i);
        study.write(Path("studies/%1").arg(i));
        rows << Row(study.studyUid, archive.port());
    }
    ASSERT_TRUE(client.StoreSCU(Path("studies"), {}, false));
    // The unknown study goes between the two that exist, so a success follows the failure and
    // could cover it up.
    rows.insert(1, Row("1.2.3.4", archive.port()));
    rows << Row("1.2.3.5", archive.port());
    rows.last().Local = true;

    for (const bool isBySeries : {true, false}) {
        const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
        job->SetStudyInfoArray(rows);
        job->SeriesLevelMove = isBySeries;
        job->DestinationAET = "TARGET";
        QList<int> units;
        job->OnUnits = [&](int position, int maximum) { units << position << maximum; };
        queue.Add(job);
        ASSERT_TRUE(WaitForEnd(job));

        EXPECT_EQ(QDir(Path("received")).entryList({"CT.*"}).size(), 10);
        EXPECT_FALSE(job->Success()) << "the success behind the failure does not hide it";
        // By series, the two existing studies have one series each and the unknown one has none to
        // list, which makes 2. By study, the unknown one is a unit of its own, which makes 3.
        EXPECT_EQ(job->JobCount(), isBySeries ? 2 : 3) << "the local study is left out";
        EXPECT_EQ(job->JobsDone(), job->JobCount());
        EXPECT_EQ(units.last(), job->JobCount());
        ASSERT_EQ(job->Failures().size(), 1);
        EXPECT_EQ(job->Failures()[0].StudyInstanceUID, "1.2.3.4");
        EXPECT_EQ(job->Failures()[0].What, "Doe, 1.2.3.4");
        EXPECT_TRUE(job->Failures()[0].Reason.endsWith("): The node has no such images"));
        const QString id = QStringLiteral("ThreadID[%1] : ").arg(job->Id());
        EXPECT_EQ(Logged("BASIC " + id + "Retrieving images started").size(), 1);
        EXPECT_EQ(Logged("BASIC " + id + "Closed. Task processed with errors").size(), 1);
        EmptyFolder(Path("received"));
    }
}

// The first attempt uses a port where nothing listens. Nodes are then entered under the names that
// the job remembers, and Again() has to take title and address from them: NIGHT replaces ARCHIVE,
// and READING replaces the mistyped REDING.
TEST_F(JobsTest, ARepeatedJobGoesToTheNodesAsTheyWereCorrected) {
    AnsweringPeer peer;
    peer.setMovedImages(1);
    const FreePort wrong;
    TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    info.InitializeObject();
    for (const int kind : {TDCMNetThrdClass::Retrieve, TDCMNetThrdClass::Move}) {
        // Removes the nodes of the round before, so that the second kind of job also starts
        // without any correct entry.
        info.GetDicomSettings()->DicomNodes.clear();
        const Job job = MakeJob(kind, wrong);
        job->DestinationAET = "REDING";
        job->DestinationAlias = "Reading room";
        job->SetStudyInfoArray({Row("1.2.3", wrong)});
        queue.Add(job);
        ASSERT_TRUE(WaitForEnd(job));
        EXPECT_FALSE(job->Success());

        for (const auto& [name, title] : {std::pair("Night archive", "NIGHT"), {"Reading room", "READING"}}) {
            auto node = std::make_unique<TDNode>();
            node->Name = name;
            node->AETitle = title;
            node->IP = "127.0.0.1";
            node->Port = QString::number(peer.port());
            info.GetDicomSettings()->DicomNodes.push_back(std::move(node));
        }
        const Job again = job->Again();
        queue.Add(again);
        ASSERT_TRUE(WaitForEnd(again));
        EXPECT_TRUE(again->Success()) << kind;
        EXPECT_EQ(again->RemoteAET().trimmed(), "NIGHT");
        EXPECT_EQ(peer.moveDestination(), "READING");
    }
}

TEST_F(JobsTest, TickedSeriesAreMovedAlone) {
    AnsweringPeer peer;
    peer.setMovedImages(1);
    TStudyInfo row = Row("1.2.3", peer.port());
    // Mix means that a part of the study is ticked. Series 1 and 3 of the four are, so two moves
    // are expected, the last of them for 1.2.3.3.
    row.Checked = TriStateCheck::Mix;
    for (const char* uid : {"1.2.3.1", "1.2.3.2", "1.2.3.3", "1.2.3.4"}) {
        TSeriesInfo& series = row.Series.emplace_back();
        series.SerInstUID = uid;
        series.Checked = series.SerInstUID == "1.2.3.1" || series.SerInstUID == "1.2.3.3";
    }
    const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
    job->SetStudyInfoArray({row});
    // An empty title of the workstation makes the job fall back on the title of its own server as
    // destination.
    job->SetLocalAET("");
    queue.Add(job);
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_TRUE(job->Success());
    EXPECT_EQ(job->JobCount(), 2);
    EXPECT_EQ(job->CurrentSerCount(), 1);
    // Two moves and nothing else: the series are known from the row, so the archive is not queried
    // for them.
    EXPECT_EQ(peer.requests(), 2);
    EXPECT_EQ(peer.asked(0x0020, 0x000E), "1.2.3.3");
    EXPECT_EQ(peer.moveDestination(), "Quorin") << "a workstation without a title is its own server's";
    // AE titles travel in fields of 16 characters, so the title comes back padded with blanks.
    EXPECT_EQ(job->RemoteAET(), "ARCHIVE         ");
}

TEST_F(JobsTest, WithoutSeriesKnownBeforeTheWholeStudyIsMoved) {
    AnsweringPeer peer;
    peer.setMovedImages(1);
    const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
    job->SetStudyInfoArray({Row("1.2.3", peer.port())});
    // Moving by series needs a list of the series, and the second setting forbids the query for
    // it. The job then makes a single request at STUDY level.
    job->SeriesLevelMove = job->NoFindBeforeMove = true;
    queue.Add(job);
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_TRUE(job->Success());
    EXPECT_EQ(peer.requests(), 1);
    EXPECT_EQ(peer.asked(0x0008, 0x0052), "STUDY");
}

TEST_F(JobsTest, ASeriesListThatBrokeOffLosesNoSeries) {
    AnsweringPeer peer;
    peer.setAnswers({{"SeriesInstanceUID=1.2.3.1", "StudyInstanceUID=1.2.3"}});
    // A status of the form Cxxx is a failure. The query names one series and then breaks off, so
    // its list may be incomplete and must not decide what is moved.
    peer.setFindStatus(0xC001);
    peer.setMovedImages(1);
    const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
    job->SetStudyInfoArray({Row("1.2.3", peer.port())});
    job->SeriesLevelMove = true;
    queue.Add(job);
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_TRUE(job->Success());
    // The failed query and the one move that follows it.
    EXPECT_EQ(peer.requests(), 2);
    EXPECT_EQ(peer.asked(0x0008, 0x0052), "STUDY") << "all of it, not the one series that was named";
}

TEST_F(JobsTest, RetrievesRunOneAfterTheOtherAndSendsBesideThem) {
    AnsweringPeer peer;
    peer.setMovedImages(20);
    peer.setPause(10);
    const Job first = MakePrior(peer.port()), second = MakePrior(peer.port());
    const Job local = std::make_shared<TDCMNetThrdClass>();
    local->ProcessType = TDCMNetThrdClass::LocalPrior;
    const FreePort nobody;
    const Job send = MakeJob(TDCMNetThrdClass::Send, nobody);
    send->SetFilenames(Phantom(Phantom::CT).write(Path("study")));
    // When this handler runs, the second retrieve has already started. The exception must neither
    // stop the queue nor get lost; it is expected once in the log.
    first->OnTerminate = [&](TDCMNetThrdClass&) {
        EXPECT_EQ(second->State(), jsRunning) << "the next one does not wait for the handlers";
        throw std::runtime_error("a handler that fails");
    };
    // `first` is in the list twice, so five calls leave four jobs.
    for (const Job& job : {first, second, local, send, first}) queue.Add(job);
    EXPECT_EQ(queue.Count(), 4) << "no job is taken twice";
    EXPECT_EQ(queue.RunningRetrieve(), first);
    EXPECT_EQ(second->State(), jsWaiting);
    // A send does not wait for the running retrieve, whereas the second retrieve does.
    EXPECT_EQ(send->State(), jsRunning);

    ASSERT_TRUE(WaitForEnd(second));
    EXPECT_EQ(second->ImagesDone(), 20);
    EXPECT_EQ(second->ImagesExpected(), 20);
    EXPECT_TRUE(local->Success());
    EXPECT_FALSE(send->Success());
    EXPECT_EQ(ended.size(), 4);
    // The local job was added after both retrieves and still ends before them, as it needs no
    // archive. The retrieves keep the order in which they were added.
    EXPECT_LT(ended.indexOf(local), ended.indexOf(first));
    EXPECT_LT(ended.indexOf(first), ended.indexOf(second));
    EXPECT_EQ(queue.Count(), 0);
    EXPECT_EQ(Logged("a handler that fails").size(), 1);
}

TEST_F(JobsTest, ASilentArchiveHoldsNoOtherUp) {
    AnsweringPeer silent, other;
    silent.setMovedImages(1);
    // The pause is far longer than SilenceLimit, so the first job is bound to be taken for silent
    // while its association stays open.
    silent.setPause(300'000);
    other.setMovedImages(2);
    queue.SilenceLimit = std::chrono::milliseconds(300);
    const Job first = MakePrior(silent.port(), "1.2.3"), second = MakePrior(other.port(), "1.2.4");
    bool wasSilent = false;
    // Collects the state at each change, because the job is no longer silent once the archive goes
    // on.
    QObject::connect(&queue, &TDcmNetThreadHandler::Changed, [&] { wasSilent |= first->IsSilent(); });
    queue.Add(first);
    queue.Add(second);
    ASSERT_TRUE(WaitForEnd(second));
    EXPECT_TRUE(second->Success());
    EXPECT_TRUE(wasSilent);
    EXPECT_EQ(first->State(), jsRunning) << "it is not ended";
    // The archive answers again. The job that was overtaken must still end with success.
    silent.setPause(0);
    ASSERT_TRUE(WaitForEnd(first));
    EXPECT_TRUE(first->Success());
}

// An archive sends images to the address that it knows for an AE title, and reports success even when that is
// another computer.
TEST_F(JobsTest, OnlyWhatIsHereCountsAsRetrieved) {
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    info->GetServerSettings()->DatabaseDir = Path("database");
    ASSERT_EQ(Archive::Instance().Open(), "");
    AnsweringPeer peer;
    // The peer reports three moved images but sends none here. Files that the test creates in the
    // image box stand for arrivals.
    peer.setMovedImages(3);
    const QString folder = Archive::Instance().Box().seriesFolder("1.2.3", "1.2.3.1");
    // Without a count in the series answer, the job has to rely on the three images that the move
    // reports. Both ways must lead to the same result.
    for (const bool isCounted : {false, true}) {
        peer.setAnswers({{"SeriesInstanceUID=1.2.3.1", "StudyInstanceUID=1.2.3",
                          QStringLiteral("NumberOfSeriesRelatedInstances=") + (isCounted ? "3" : "")}});
        for (int here = 0; here <= 3; ++here) {
            if (here == 0) QDir(folder).removeRecursively();
            QDir().mkpath(folder);
            // Adds one empty file per round, so 0, 1, 2 and then 3 images are here.
            if (here > 0) QFile(folder + QString::number(here) + ".dcm").open(QIODevice::WriteOnly);
            for (const Job& job : {MakeJob(TDCMNetThrdClass::Retrieve, 1), MakePrior(peer.port())}) {
                job->SetStudyInfoArray({Row("1.2.3", peer.port())});
                queue.Add(job);
                ASSERT_TRUE(WaitForEnd(job));
                EXPECT_EQ(job->Success(), here == 3) << here;
                // The study stays on the list of partial studies until the third image is here,
                // and then leaves it.
                EXPECT_EQ(Archive::Instance().Parts()->Find("1.2.3").has_value(), here < 3) << here;
                if (here == 3) continue;
                EXPECT_EQ(job->ImagesDone(), here);
                ASSERT_EQ(job->Failures().size(), 1);
                EXPECT_TRUE(job->Failures()[0].Reason.endsWith(
                    here == 0 ? "not to this computer" : QString::number(3 - here) + " images have not come"))
                    << job->Failures()[0].Reason.toStdString();
            }
        }
    }

    // One series is complete here, and the archive has sent the other one to another computer. A capture that
    // was made here counts for neither.
    peer.setAnswers(
        {{"SeriesInstanceUID=1.2.3.1", "StudyInstanceUID=1.2.3", "NumberOfSeriesRelatedInstances=3"},
         {"SeriesInstanceUID=1.2.3.2", "StudyInstanceUID=1.2.3", "NumberOfSeriesRelatedInstances=2"}});
    // A generated UID differs from both series that the archive lists, so this file must not fill
    // a gap in either of them.
    const QString capture = GenerateUID(3);
    QDir().mkpath(Archive::Instance().Box().seriesFolder("1.2.3", capture));
    QFile(Archive::Instance().Box().imageFile("1.2.3", capture, GenerateUID(4))).open(QIODevice::WriteOnly);
    // Once for the whole study and once with the absent series ticked; both must ask for that
    // series alone.
    for (const bool isTicked : {false, true}) {
        TStudyInfo row = Row("1.2.3", peer.port());
        row.Local = true;
        if (isTicked) {
            row.Checked = TriStateCheck::Mix;
            row.Series.emplace_back().SerInstUID = "1.2.3.2";
            row.Series.first().Checked = true;
        }
        const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
        job->SetStudyInfoArray({row});
        queue.Add(job);
        ASSERT_TRUE(WaitForEnd(job));
        EXPECT_EQ(peer.asked(0x0020, 0x000E), "1.2.3.2") << "the other one is complete";
        EXPECT_FALSE(job->Success());
        EXPECT_TRUE(job->Failures().value(0).Reason.endsWith("not to this computer"));
        EXPECT_TRUE(Archive::Instance().Parts()->Find("1.2.3")->IsBroken());
    }

    // An image that the archive has counted twice is not missing. An image that only its list names is
    // missing.
    for (const char* image : {"1", "7"}) {
        // The archive counts five images while three are here. The listed image decides: 1 is
        // among them, so the retrieve succeeds, and 7 is not, so it fails.
        peer.setAnswers({{"SeriesInstanceUID=1.2.3.1", "StudyInstanceUID=1.2.3",
                          "NumberOfSeriesRelatedInstances=5", QStringLiteral("SOPInstanceUID=") + image}});
        const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
        job->SetStudyInfoArray({Row("1.2.3", peer.port())});
        queue.Add(job);
        ASSERT_TRUE(WaitForEnd(job));
        EXPECT_EQ(job->Success(), QString(image) == "1");
    }

    // The archive has sent all images that it can send. Retrieving again makes sense only when it lists other
    // images.
    for (const bool hasChanged : {false, true}) {
        // Image 7 was already found missing by the last retrieve above. The same list therefore
        // gives no row to retrieve again, and a list that also has image 8 gives one.
        QList<QStringList> answers{{"SeriesInstanceUID=1.2.3.1", "StudyInstanceUID=1.2.3",
                                    "NumberOfSeriesRelatedInstances=5", "SOPInstanceUID=7"}};
        // Takes over the three fields of the series and replaces just the image, so the answer
        // differs in nothing else.
        if (hasChanged) answers << answers[0].mid(0, 3) + QStringList("SOPInstanceUID=8");
        peer.setAnswers(answers);
        std::optional<MissingStudies> missing;
        FindMissing(&queue, {Row("1.2.3", peer.port())}, [&](const auto& found) { missing = found; });
        ASSERT_TRUE(WaitFor([&] { return missing.has_value(); }));
        EXPECT_EQ(missing->rows.size(), hasChanged ? 1 : 0);
        EXPECT_EQ(missing->silent, QStringList());
    }
}

TEST_F(JobsTest, AFailedPriorIsNamedByItsPatient) {
    const Job job = MakePrior(1);  // no archive listens on port 1
    // MakePrior sets nothing but the study UID. The row adds the patient name, which the failure
    // has to show in place of the UID.
    job->SetStudyInfoArray({Row("1.2.3", 1)});
    queue.Add(job);
    ASSERT_TRUE(WaitForEnd(job));
    ASSERT_EQ(job->Failures().size(), 1);
    EXPECT_EQ(job->Failures()[0].What, "Doe, 1.2.3");
}

TEST_F(JobsTest, ARunningRetrieveStopsWithinSeconds) {
    AnsweringPeer peer;
    peer.setMovedImages(10000);
    peer.setPause(10);
    const Job job = MakeJob(TDCMNetThrdClass::Retrieve, 1);
    job->SetStudyInfoArray({Row("1.2.3", peer.port()), Row("1.2.4", peer.port())});
    int images = 0;
    job->OnMove = [&](int position, int) { images = position; };
    queue.Add(job);
    // Makes sure that the move is under way, so the abort hits a running association and not a job
    // that is still connecting.
    ASSERT_TRUE(WaitFor([&] { return images > 3; }));
    queue.Abort(job->Id());
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_FALSE(job->Success());
    EXPECT_TRUE(job->AbortAssociation());
    // The study that was interrupted counts as done, and the second one is no longer begun.
    EXPECT_EQ(job->JobsDone(), 1);
    EXPECT_EQ(Logged("Closed. Task aborted.").size(), 1);
    EXPECT_TRUE(Logged("ERROR").isEmpty()) << "what the user stopped is no error";
}

TEST_F(JobsTest, WaitingJobsCanBeEndedOrDropped) {
    AnsweringPeer peer;
    peer.setMovedImages(50);
    // Keeps the first job running, so the two behind it cannot leave the waiting state by
    // themselves.
    peer.setPause(300'000);
    const Job running = MakePrior(peer.port()), waiting = MakePrior(peer.port()),
              dropped = MakePrior(peer.port());
    int handled = 0;
    waiting->OnTerminate = [&](TDCMNetThrdClass& job) {
        ++handled;
        EXPECT_FALSE(job.Success());
        EXPECT_EQ(job.JobCount(), 0);
    };
    for (const Job& job : {running, waiting, dropped}) queue.Add(job);
    const Job local = std::make_shared<TDCMNetThrdClass>();
    local->ProcessType = TDCMNetThrdClass::LocalPrior;
    // An aborted job leaves the queue at once, but its handler and JobEnded come later. A handler
    // called from within Abort() could meet a caller that is not ready for it.
    queue.Abort(waiting->Id());
    EXPECT_FALSE(queue.Contains(waiting.get()));
    EXPECT_EQ(handled, 0) << "not before the caller has returned";
    ASSERT_TRUE(WaitForEnd(waiting));
    EXPECT_EQ(handled, 1);
    queue.Add(local);
    // Unlike an aborted job, a dropped one ends without JobEnded, which the check of `ended` below
    // relies on. Local priors are dropped as well, and the running job is left alone.
    queue.DropWaitingPriorJobs();
    EXPECT_FALSE(queue.Contains(dropped.get()));
    peer.setPause(0);
    ASSERT_TRUE(WaitForEnd(running));
    EXPECT_TRUE(running->Success());
    EXPECT_FALSE(ended.contains(dropped) || ended.contains(local));
    // Both belong to the running job, so neither the aborted nor the dropped ones reached the
    // archive.
    EXPECT_EQ(peer.requests(), 2) << "what the archive has, and the retrieve";
}

TEST_F(JobsTest, APausedSendGoesOnWhereItStopped) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"--fork", "PORT"}, Path("received"), targetPort);
    Phantom ct(Phantom::CT);
    // Enough images that the job is still sending when the pause comes.
    ct.slices = 60;
    QStringList files = ct.write(Path("study"));
    const Job job = MakeJob(TDCMNetThrdClass::Send, target.port());
    job->SetFilenames(files);
    queue.Add(job);
    ASSERT_TRUE(WaitFor([&] { return job->JobsDone() > 5; }));
    // Pausing gives up the association, and going on opens another one. The counts must continue
    // across both: 60 images, with none counted twice.
    queue.SetPaused(job->Id(), true);
    EXPECT_EQ(job->State(), jsPaused);
    queue.SetPaused(job->Id(), false);
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_TRUE(job->Success());
    EXPECT_EQ(job->JobsDone(), 60);
    EXPECT_EQ(job->ImagesDone(), 60);
    EXPECT_EQ(job->ImagesExpected(), 60) << "also over two associations";
    EXPECT_EQ(QDir(Path("received")).entryList({"CT.*"}).size(), 60);
}

TEST_F(JobsTest, ASendNamesTheFilesThatWereRefused) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"--fork", "PORT"}, Path("received"), targetPort);
    QStringList files = Phantom(Phantom::CT).write(Path("study"));
    // A name without a file, placed second, so that files behind it show whether the send goes on.
    // Six are tried, five arrive.
    files.insert(1, Path("study/vanished.dcm"));
    const Job job = MakeJob(TDCMNetThrdClass::Send, target.port());
    job->SetFilenames(files);
    queue.Add(job);
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_FALSE(job->Success());
    EXPECT_EQ(job->JobsDone(), 6);
    EXPECT_EQ(job->ImagesDone(), 5);
    EXPECT_EQ(job->ImagesExpected(), 6);
    EXPECT_EQ(QDir(Path("received")).entryList({"CT.*"}).size(), 5);
    ASSERT_EQ(job->Failures().size(), 1);
    EXPECT_EQ(job->Failures()[0].What, "vanished.dcm");
    EXPECT_EQ(Logged("c-store request for file").size(), 6);
    EXPECT_EQ(Logged("ERROR store failed for file: vanished.dcm").size(), 1);
}

TEST_F(JobsTest, TickedRowsAreSentFromTheImageBox) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"--fork", "PORT"}, Path("received"), targetPort);
    Phantom first(Phantom::CT), second(Phantom::CT);
    // Makes one study of two series, with five images in the first and two in the second.
    second.studyUid = first.studyUid;
    second.slices = 2;
    const QString study = Path("box/") + first.studyUid + "/";
    first.write(study + first.seriesUid);
    second.write(study + second.seriesUid);
    // Real images next to the box, so that the row "../outside" would find something to send if
    // its path were followed.
    Phantom(Phantom::CT).write(Path("outside/1.2.3"));

    TStudyInfo whole = Row(first.studyUid, 1), part = whole, outside = Row("../outside", 1);
    part.Checked = TriStateCheck::Mix;
    for (const QString& uid : {first.seriesUid, second.seriesUid}) {
        TSeriesInfo& series = part.Series.emplace_back();
        series.SerInstUID = uid;
        series.Checked = uid == second.seriesUid;
    }
    const struct {
        TStudyInfo row;
        bool isBySeries;
        // Units are series or images, depending on isBySeries: the whole study is 2 series or 7
        // images, and the ticked part is 1 series or 2 images.
        int units, images;
    } cases[] = {{whole, true, 2, 7},
                 {whole, false, 7, 7},
                 {part, true, 1, 2},
                 {part, false, 2, 2},
                 {outside, true, 0, 0}};
    for (const auto& [row, isBySeries, units, images] : cases) {
        const Job job = MakeJob(TDCMNetThrdClass::Send, target.port());
        job->DatabasePath = Path("box/");
        job->SendCompleteSeries = isBySeries;
        job->SetStudyInfoArray({row});
        queue.Add(job);
        ASSERT_TRUE(WaitForEnd(job));
        // A row that yields nothing to send is a failure, so the user does not take it for a
        // finished transfer.
        EXPECT_EQ(job->Success(), units > 0);
        EXPECT_EQ(job->JobsDone(), units);
        EXPECT_EQ(QDir(Path("received")).entryList({"CT.*"}).size(), images);
        EmptyFolder(Path("received"));
    }
}

// One file is missing, another one ends in its pixels. The user must learn that the archive has not got the
// whole study.
TEST_F(JobsTest, WhatIsMissingOrCutOffFailsByItsName) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"--fork", "PORT"}, Path("received"), targetPort);
    const Phantom ct(Phantom::CT), whole(Phantom::CT);
    whole.write(Path("box/") + whole.studyUid + '/' + whole.seriesUid);
    const QString folder = Path("box/") + ct.studyUid + '/' + ct.seriesUid;
    const QStringList files = ct.write(folder);
    ASSERT_TRUE(QFile::remove(files[1]));
    // The header stays readable and the pixels are 1000 bytes short, so the damage shows only when
    // the length is compared.
    ASSERT_TRUE(QFile::resize(files[3], QFileInfo(files[3]).size() - 1000));
    for (const bool isBySeries : {true, false}) {
        const Job job = MakeJob(TDCMNetThrdClass::Send, target.port());
        job->DatabasePath = Path("box/");
        // The list still has the removed file in it. A look into the folder alone would find four
        // files and miss nothing.
        job->ListedFiles = files;
        job->SendCompleteSeries = isBySeries;
        job->SetStudyInfoArray({Row(ct.studyUid, 1), Row(whole.studyUid, 1)});
        queue.Add(job);
        ASSERT_TRUE(WaitForEnd(job));
        EXPECT_FALSE(job->Success());
        // Three of five images are left in the damaged study, and the other one sends its five.
        EXPECT_EQ(job->ImagesDone(), 3 + 5);
        EXPECT_EQ(job->ImagesExpected(), 5 + 5) << "what failed before others were sent counts, too";
        QStringList named;
        for (const TJobFailure& failure : job->Failures()) named << failure.What + ' ' + failure.Reason;
        ASSERT_EQ(named.size(), 2);
        // The order of the failures is not fixed here. Filtering by file name and then by reason
        // ensures that both stand in the same entry.
        named.sort();
        EXPECT_EQ(named.filter(QFileInfo(files[1]).fileName()).filter("No such file").size(), 1);
        EXPECT_EQ(named.filter(QFileInfo(files[3]).fileName()).filter("cut off").size(), 1);
    }
}

// Archives keep and return the former findings, so these stay in the image box.
TEST_F(JobsTest, FormerFindingsDoNotLeaveAgain) {
    const FreePort targetPort;
    const PeerProgram target("storescp", {"--fork", "PORT"}, Path("received"), targetPort);
    const Phantom ct(Phantom::CT);
    const QString study = Path("box/") + ct.studyUid + '/';
    const QStringList files = ct.write(study + ct.seriesUid);
    TdcmHdrObj state(files[0]);
    // The state names two images of the study as replaced. Of the five files, three are therefore
    // sent, and leaving out the two is no failure.
    state.AddTag(PresentationStateFiles::replacedStates, "IM0002\\IM0004");
    ASSERT_TRUE(state.SaveAsDicom(study + "PS0.pre"));
    const Job job = MakeJob(TDCMNetThrdClass::Send, target.port());
    job->DatabasePath = Path("box/");
    job->ListedFiles = files;
    job->SetStudyInfoArray({Row(ct.studyUid, 1)});
    queue.Add(job);
    ASSERT_TRUE(WaitForEnd(job));
    EXPECT_TRUE(job->Success());
    EXPECT_EQ(QDir(Path("received")).entryList({"CT.*"}).size(), 3);
}

TEST_F(JobsTest, TheEndOfTheProgramStopsAllAndTellsNobody) {
    AnsweringPeer peer;
    peer.setMovedImages(10000);
    peer.setPause(10);
    const Job running = MakePrior(peer.port()), waiting = MakePrior(peer.port());
    int images = 0;
    running->OnMove = [&](int position, int) { images = position; };
    queue.Add(running);
    queue.Add(waiting);
    ASSERT_TRUE(WaitFor([&] { return images > 0; }));
    // Stops the running job and the waiting one. From here on no callback may reach the program,
    // since the windows behind it may be gone.
    queue.KillAllDCMNetThreadsInPipe();
    // A late call of OnMove would set the number again, which the check after the wait would
    // reveal.
    images = 0;  // the window that shows the number is closed
    EXPECT_TRUE(queue.WaitForEnd(std::chrono::seconds(60)));
    EXPECT_EQ(images, 0);
    // After the stop the queue accepts no further jobs, so nothing can start while the program
    // closes.
    queue.Add(MakePrior(peer.port()));
    EXPECT_EQ(queue.Count(), 0);
    EXPECT_TRUE(ended.isEmpty());
}
