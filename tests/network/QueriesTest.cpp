/*
 * Runs the DICOM client TDCMNetClass against a peer on the local host and checks both directions:
 * which keys a filter becomes in the request, and which rows the answers become. A test sets the
 * peer's answers, points a client at its port with SetNode, runs a query and then reads with
 * peer.asked what the latest request contained. The peer sends its answers whatever the filter
 * says, so a row that is missing was dropped by the client. The last tests cover partial results,
 * cancelling, the bytes of the connection request and the messages of failures.
 */
#include <QDir>
#include <QFile>
#include <QTcpServer>
#include <QTcpSocket>
#include <thread>

#include "NetworkTest.h"
#include "support/AnsweringPeer.h"

class QueriesTest : public NetworkTest {
protected:
    // ASSERT_TRUE needs a function that returns void. When it fails it leaves only this helper,
    // and the test itself goes on.
    void WriteExposition(const QByteArray& rules) {
        QDir().mkpath(Path("data"));
        QFile file(Path("data/NetworkTagExposition.ini"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(rules);
    }

    // The patient IDs that a study query gives.
    QStringList Ask(const QString& modality, const QString& description) {
        // A new client for each query, so that no filter or status is left over from the one
        // before.
        TDCMNetClass client;
        SetNode(client, peer.port());
        // The modality is set at the client, not in the filter row like the description.
        client.FilterModality = modality;
        TStudyInfo filter;
        filter.StudyDescription = description;
        TArrStudyInfo rows;
        EXPECT_TRUE(client.FindSCUStudy(filter, rows)) << client.LastError().toStdString();
        QStringList ids;
        for (const TStudyInfo& row : rows) ids << row.PatientID;
        return ids;
    }

    AnsweringPeer peer;
};

TEST_F(QueriesTest, AStudyBecomesARowWithItsLocalMarks) {
    peer.setAnswers({{"SpecificCharacterSet=ISO_IR 192", "PatientName=M\u00fcller^Eva", "PatientID=12",
                      "PatientBirthDate=19600229", "StudyInstanceUID=1.2.3", "StudyDescription=Knee",
                      "ModalitiesInStudy=CT\\SR", "ReferringPhysicianName=House^Greg", "StudyTime=101112"},
                     {"StudyInstanceUID=1.2.4"}});
    TDCMNetClass client;
    SetNode(client, peer.port());
    TArrStudyInfo rows;
    TStudyInfo filter;
    filter.PatientName = "M*";
    // Each mark is a study UID, a colon and a word. 1.2.33 begins with 1.2.3, so its lock would
    // reach the first row if UIDs were compared by prefix. No mark says "local": having marks is
    // what makes the first row local, and the second has none.
    ASSERT_TRUE(client.FindSCUStudy(filter, rows, {"1.2.3:read", "1.2.3:PresState", "1.2.33:locked"}));

    ASSERT_EQ(rows.size(), 2);
    const TStudyInfo& row = rows[0];
    EXPECT_EQ(row.PatientName, "M\u00fcller, Eva");
    EXPECT_EQ(row.PhysiciansName, "House, Greg");
    EXPECT_EQ(row.Modalities, "CT\\SR");
    EXPECT_EQ(row.StudyTime, "101112");
    EXPECT_EQ(row.Server, "Night archive");
    EXPECT_EQ(row.ServerPort, QString::number(peer.port()));
    EXPECT_TRUE(row.Read && row.Local && row.PresState);
    EXPECT_FALSE(row.Locked);
    EXPECT_FALSE(rows[1].Local || rows[1].Read);
    EXPECT_EQ(peer.asked(0x0010, 0x0010), "M*");
    EXPECT_EQ(peer.asked(0x0008, 0x0052), "STUDY");
    EXPECT_EQ(client.JobCount(), 2);
}

TEST_F(QueriesTest, AnswersThatDoNotFitTheFilterAreDropped) {
    // A row is dropped only for a value that contradicts the filter. The last answer has neither
    // key and passes every query; the third has an empty modality and passes those by modality,
    // but its description is compared as usual.
    peer.setAnswers({{"PatientID=mr", "ModalitiesInStudy=MR\\SR", "StudyDescription=Head^Routine"},
                     {"PatientID=dx", "ModalitiesInStudy=DX", "StudyDescription=Knee left"},
                     {"PatientID=empty", "ModalitiesInStudy=", "StudyDescription=Hip"},
                     {"PatientID=none"}});
    // One fitting modality is enough: MR\SR passes because of its MR.
    EXPECT_EQ(Ask("CT\\MR", ""), (QStringList{"mr", "empty", "none"}));
    EXPECT_EQ(peer.asked(0x0008, 0x0061), "") << "several modalities cannot be asked for";
    EXPECT_EQ(Ask("DX", ""), (QStringList{"dx", "empty", "none"}));
    EXPECT_EQ(peer.asked(0x0008, 0x0061), "DX");
    // Patterns ignore case and must cover the whole text: "knee*" fits "Knee left", and "h?p" fits
    // "Hip" but not "Head^Routine".
    EXPECT_EQ(Ask("", "knee*"), (QStringList{"dx", "none"}));
    EXPECT_EQ(Ask("", "*routine*"), (QStringList{"mr", "none"}));
    EXPECT_EQ(Ask("", "h?p"), (QStringList{"empty", "none"}));
}

// Without a modality in the query an archive sends all studies that it has.
TEST_F(QueriesTest, BothKindsOfRadiographsAreAskedForOneAfterTheOther) {
    const QStringList dr{"PatientID=a", "StudyInstanceUID=1.2", "ModalitiesInStudy=DR\\PR"},
        dx{"PatientID=b", "StudyInstanceUID=1.3", "ModalitiesInStudy=DX"},
        cr{"PatientID=c", "StudyInstanceUID=1.4", "ModalitiesInStudy=CR"};
    // The peer gives both answers to the DR request and again to the DX request. The CR study is
    // dropped each time, and the repeated DR study gives one row.
    peer.setAnswers({dr, cr});
    EXPECT_EQ(Ask("DR\\DX", ""), QStringList("a"));
    EXPECT_EQ(peer.requests(), 2) << "some archives take other kinds for the same";
    EXPECT_EQ(peer.asked(0x0008, 0x0061), "DX");

    // Now a DX study comes back although DR was asked for, so the second request is spared. The
    // count rises from 2 to 3 and not to 4.
    peer.setAnswers({dr, cr, dx});
    EXPECT_EQ(Ask("DR\\DX", ""), (QStringList{"a", "b"}));
    EXPECT_EQ(peer.requests(), 3)
        << "an archive that ignores the modality has sent all with the first answer";
}

TEST_F(QueriesTest, AStudyThatIsAnsweredTwiceHasOneRow) {
    // Patient ID and study UID together identify a row. The second answer repeats both and goes,
    // while the third differs in the patient.
    peer.setAnswers({{"PatientID=a", "StudyInstanceUID=1.2"},
                     {"PatientID=a", "StudyInstanceUID=1.2"},
                     {"PatientID=b", "StudyInstanceUID=1.2"},
                     {"PatientID=c"},
                     {"PatientID=c"}});
    EXPECT_EQ(Ask("", ""), (QStringList{"a", "b", "c", "c"}))
        << "of two patients, or without UID, both count";
}

TEST_F(QueriesTest, NamesInAnotherCharacterSetThanIsSaidStayReadable) {
    // ISO_IR 127 is the Arabic set, which has no u with two dots. The test leaves open what
    // becomes of that letter and compares only the rest of the name.
    peer.setAnswers({{"SpecificCharacterSet=ISO_IR 127", "PatientID=12", "PatientName=M\u00fcller^Eva"}});
    TDCMNetClass client;
    SetNode(client, peer.port());
    TArrStudyInfo rows;
    ASSERT_TRUE(client.FindSCUStudy({}, rows));
    ASSERT_EQ(rows.size(), 1);
    EXPECT_TRUE(rows[0].PatientName.endsWith("ller, Eva")) << rows[0].PatientName.toStdString();
}

TEST_F(QueriesTest, ASiteHidesAndReplacesKeys) {
    // A rule of 0 leaves the key out of the request. A rule with another element moves the key
    // there, in the request and in the answer: the filter goes out as 0040,2016, and the row takes
    // PLACER-7 from there instead of the value in AccessionNumber.
    WriteExposition("[FindSCUStudy]\n0010,0030=0\n0008,0050=0040,2016\n0010,0020=zzzz,zzzz\n");
    peer.setAnswers({{"(0040,2016)=PLACER-7", "AccessionNumber=other", "PatientBirthDate=19600229"}});
    TDCMNetClass client;
    SetNode(client, peer.port());
    TStudyInfo filter;
    filter.AccessionNumber = "PLACER*";
    filter.PatientID = "12";
    TArrStudyInfo rows;
    ASSERT_TRUE(client.FindSCUStudy(filter, rows));

    EXPECT_EQ(peer.asked(0x0010, 0x0030), "(absent)");
    EXPECT_EQ(peer.asked(0x0008, 0x0050), "(absent)");
    EXPECT_EQ(peer.asked(0x0040, 0x2016), "PLACER*");
    EXPECT_EQ(peer.asked(0x0010, 0x0020), "12") << "a rule that names no element counts as none";
    EXPECT_EQ(Logged("zzzz,zzzz").size(), 1);
    EXPECT_EQ(rows.value(0).AccessionNumber, "PLACER-7");
}

TEST_F(QueriesTest, AFilterThatTheCharacterSetDoesNotHoldIsNotSent) {
    TDCMNetClass client;
    SetNode(client, peer.port());
    client.SetDefaultCharacterSet("ISO_IR 100");
    TStudyInfo filter;
    // The name is Cyrillic, which ISO_IR 100 (Latin-1) cannot hold but ISO_IR 192 (UTF-8) can. A
    // request with damaged letters would search for something else, so the client stops before it
    // connects.
    filter.PatientName = "\u0418\u0432\u0430\u043d\u043e\u0432*";
    TArrStudyInfo rows;
    EXPECT_FALSE(client.FindSCUStudy(filter, rows));
    EXPECT_EQ(client.LastStatusFindSCUStudy(), 1);
    EXPECT_EQ(peer.requests(), 0);
    EXPECT_EQ(Logged("The find request to ARCHIVE was cancelled").size(), 1);

    client.SetDefaultCharacterSet("ISO_IR 192");
    EXPECT_TRUE(client.FindSCUStudy(filter, rows));
    // The status belongs to the latest query, so the same client goes back from 1 to 0.
    EXPECT_EQ(client.LastStatusFindSCUStudy(), 0);
    EXPECT_EQ(peer.asked(0x0010, 0x0010), filter.PatientName);
}

TEST_F(QueriesTest, SeriesAndImagesReplaceThoseOfTheRow) {
    peer.setAnswers({{"SeriesInstanceUID=1.2.3.1", "StudyInstanceUID=1.2.3", "SeriesNumber=4", "Modality=CT",
                      "BodyPartExamined=KNEE"}});
    TDCMNetClass client;
    SetNode(client, peer.port());
    TStudyInfo study;
    study.PatientName = "stays";
    // Three empty series are there beforehand. A size of 1 afterwards shows that the answers
    // replace the list and are not appended to it.
    study.Series.resize(3);
    TSeriesInfo filter;
    filter.StudyInstanceUID = "1.2.3";
    ASSERT_TRUE(client.FindSCUSeries(filter, study));
    ASSERT_EQ(study.Series.size(), 1);
    EXPECT_EQ(study.Series[0].BodyPart, "KNEE");
    EXPECT_EQ(study.Series[0].SeriesNumber, "4");
    EXPECT_EQ(study.PatientName, "stays");
    EXPECT_EQ(peer.asked(0x0020, 0x000D), "1.2.3");

    // The three values differ in order to show where each field comes from: ImageTime takes the
    // acquisition time, while AcqTime takes the creation time of the instance.
    peer.setAnswers({{"SOPInstanceUID=1.2.3.1.1", "AcquisitionDate=20240131", "AcquisitionTime=101112",
                      "InstanceCreationTime=235959", "NumberOfFrames=7"}});
    TSeriesInfo series;
    ASSERT_TRUE(client.FindSCUImage({}, series));
    ASSERT_EQ(series.Images.size(), 1);
    EXPECT_EQ(series.Images[0].ImageTime, "101112");
    EXPECT_EQ(series.Images[0].AcqTime, "235959");
    EXPECT_EQ(series.Images[0].NumberOfFrames, "7");
    EXPECT_EQ(peer.asked(0x0008, 0x0052), "IMAGE");
}

TEST_F(QueriesTest, StudiesOfAnInstitutionAreGathered) {
    // Four answers give two studies. A name is kept once per study, so the repeated "North" adds
    // nothing, but "Northern" also fits the pattern and joins it.
    peer.setAnswers({{"StudyInstanceUID=1.2.3", "InstitutionName=North"},
                     {"StudyInstanceUID=1.2.3", "InstitutionName=North"},
                     {"StudyInstanceUID=1.2.3", "InstitutionName=Northern"},
                     {"StudyInstanceUID=1.2.4", "InstitutionName=North"}});
    TDCMNetClass client;
    SetNode(client, peer.port());
    QHash<QString, QStringList> studies;
    ASSERT_TRUE(client.FindSUIDsByInstitutionName("North*", studies));
    EXPECT_EQ(studies.size(), 2);
    EXPECT_EQ(studies["1.2.3"], (QStringList{"North", "Northern"}));
}

TEST_F(QueriesTest, AWorklistOrderBecomesARow) {
    peer.setAnswers(
        {{"PatientName=Doe^John", "StudyInstanceUID=1.2.3", "ScheduledProcedureStepSequence[0].Modality=CT",
          "ScheduledProcedureStepSequence[0].ScheduledProcedureStepDescription=Knee"},
         {"PatientName=Roe^Jane", "ScheduledProcedureStepSequence[0].Modality=CT",
          "ScheduledProcedureStepSequence[1].Modality=MR"}});
    TDCMNetClass client;
    SetNode(client, peer.port());
    TWorklistItem filter;
    // Two wildcards in a row mean the same as one, and the client sends just one.
    filter.PatName = "**";
    filter.SPPModality = "CT";
    filter.SPPStationName = "ROOM1";
    TArrStudyInfo rows;
    ASSERT_TRUE(client.FindWorklist(filter, rows)) << client.LastError().toStdString();

    EXPECT_EQ(peer.asked(0x0010, 0x0010), "*");
    EXPECT_EQ(peer.asked(0x0008, 0x0060), "CT");
    EXPECT_EQ(peer.asked(0x0040, 0x0010), "ROOM1");
    ASSERT_EQ(rows.size(), 2);
    // Unlike the rows of a study query, those of the worklist keep the caret in the name.
    EXPECT_EQ(rows[0].PatientName, "Doe^John");
    EXPECT_EQ(rows[0].Modalities, "CT");
    EXPECT_EQ(rows[0].StudyDescription, "Knee");
    EXPECT_EQ(rows[1].Modalities, "") << "an order with two steps has no one modality";
}

TEST_F(QueriesTest, ManyAnswersArriveAsTheyCome) {
    QList<QStringList> answers;
    // The IDs count up from 0, so the ID of a row is also its position among all answers.
    for (int i = 0; i < 200; ++i) answers << QStringList{QStringLiteral("PatientID=%1").arg(i)};
    peer.setAnswers(answers);
    peer.setPause(1);
    TDCMNetClass client;
    SetNode(client, peer.port());
    QList<qsizetype> parts;
    qsizetype sum = 0;
    client.OnRows = [&](const TArrStudyInfo& rows) {
        // Each call brings only the new rows. If the first part has 30 rows, with the IDs 0 to 29,
        // the next one must begin with 30.
        EXPECT_EQ(rows[0].PatientID, QString::number(sum));
        parts << rows.size();
        sum += rows.size();
    };
    TArrStudyInfo rows;
    ASSERT_TRUE(client.FindSCUStudy({}, rows));
    EXPECT_EQ(rows.size(), 200);
    EXPECT_EQ(sum, 200);
    // More than one part shows that rows come before the query has ended. Fewer than 100 parts for
    // 200 rows means more than two rows a call on average, so they are bundled.
    EXPECT_GT(parts.size(), 1);
    EXPECT_LT(parts.size(), 100);
}

TEST_F(QueriesTest, AQueryCanBeCancelled) {
    QList<QStringList> answers;
    // So many answers with a pause before the next keep the query busy until Cancel comes. Fewer
    // than 1000 rows then prove that it ended early.
    for (int i = 0; i < 2000; ++i) answers << QStringList{"PatientID=1"};
    peer.setAnswers(answers);
    peer.setPause(10);
    TDCMNetClass client;
    SetNode(client, peer.port());
    // Atomic because the canceller reads it in another thread than the one that sets it.
    std::atomic<bool> hasRows = false;
    client.OnRows = [&](const TArrStudyInfo&) { hasRows = true; };
    // FindSCUStudy blocks, so Cancel has to come from a second thread. It waits for the first
    // rows, since otherwise the query could end with none to hand out.
    std::thread canceller([&] {
        while (!hasRows) std::this_thread::yield();
        client.Cancel();
    });
    TArrStudyInfo rows;
    EXPECT_FALSE(client.FindSCUStudy({}, rows));
    canceller.join();
    EXPECT_GT(rows.size(), 0) << "what had arrived is handed out";
    EXPECT_LT(rows.size(), 1000);
    EXPECT_EQ(client.LastError(), "Cancelled");
    // Giving up is the user's wish, not a failure: LastError says so, but the log gets no error
    // line.
    EXPECT_TRUE(Logged("ERROR").isEmpty());
    EXPECT_FALSE(client.FindSCUStudy({}, rows)) << "a cancelled client makes no further request";
}

TEST_F(QueriesTest, AStationWithoutTitleCallsWithBlanks) {
    QTcpServer node;
    ASSERT_TRUE(node.listen(QHostAddress::LocalHost));
    // EchoSCU blocks until it is answered, so it runs in its own thread while this one plays the
    // server.
    std::thread request([port = node.serverPort()] {
        TDCMNetClass client;
        SetNode(client, port);
        client.SetLocalAET("");
        EXPECT_FALSE(client.EchoSCU());
    });
    ASSERT_TRUE(node.waitForNewConnection(60000));
    // The socket is a child of node. Being declared later, the pointer deletes it first, and node
    // does not delete it again.
    const std::unique_ptr<QTcpSocket> connection(node.nextPendingConnection());
    while (connection->bytesAvailable() < 42 && connection->waitForReadyRead(60000)) continue;
    // Ten bytes precede the titles in the connection request. Then come the called and the calling
    // title with 16 bytes each, filled up with blanks, which makes 42 bytes; "ARCHIVE" needs nine
    // blanks.
    const QByteArray titles = connection->read(42).mid(10);
    EXPECT_EQ(titles, "ARCHIVE         " + QByteArray(16, ' '));
    // Ends the connection without an answer, which lets EchoSCU fail. This must come before join,
    // which would otherwise wait for a client that still waits for its answer.
    connection->abort();
    request.join();
}

TEST_F(QueriesTest, AFailureNamesNodeAndReason) {
    const FreePort nobody;
    const struct {
        QString port, reason;
    } cases[] = {{"many", "\"many\" is not valid Port value."},
                 {"70000", "\"70000\" is not valid Port value."},
                 {QString::number(nobody), "Connection refused"}};
    for (const auto& [port, reason] : cases) {
        TDCMNetClass client;
        SetNode(client, 1);
        // Port is a text and replaces the number from SetNode, which could not express "many".
        client.Port = port;
        TArrStudyInfo rows;
        EXPECT_FALSE(client.FindSCUStudy({}, rows));
        EXPECT_FALSE(client.Success());
        EXPECT_EQ(client.LastError(), reason);
        const QStringList lines = Logged("Night archive (ARCHIVE, 127.0.0.1:" + port + "): " + reason);
        EXPECT_EQ(lines.size(), 1);
        // value(0) gives an empty string if nothing was logged, so the test then fails here
        // instead of reading past the end of the list.
        EXPECT_TRUE(lines.value(0).startsWith("ERROR"));
    }
}
