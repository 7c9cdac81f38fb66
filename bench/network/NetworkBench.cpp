// The viewer's network client against DCMTK's tools: a large series sent over one association, and a query
// with ten thousand answers.

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <cstdio>
#include <functional>

#include "network/DCMNetClass.h"
#include "support/AnsweringPeer.h"
#include "support/PeerPrograms.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

constexpr int slices = 1000;
constexpr int answers = 10000;

// A failed run still prints its time, but marked FAILED, so that a quick failure is not taken for
// a good result. 2340 ms are printed as 2.34.
void measure(const char* name, const std::function<bool()>& work) {
    QElapsedTimer timer;
    timer.start();
    const bool isDone = work();
    printf("%-44s %8.2f%s\n", name, double(timer.elapsed()) / 1000, isDone ? "" : "  FAILED");
    // Shows the row before the next long run begins, also when the output goes to a pipe or a
    // file.
    fflush(stdout);
}

// A program that cannot be started counts as failed, because waitForFinished then returns false.
// The -1 lifts the default limit of 30 seconds, which a long transfer could exceed.
bool run(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.setStandardOutputFile(QProcess::nullDevice());
    process.setStandardErrorFile(QProcess::nullDevice());
    process.start(program, arguments);
    return process.waitForFinished(-1) && process.exitCode() == 0;
}

void setNode(TDCMNetClass& client, int port) {
    client.IP = "localhost";
    client.Port = QString::number(port);
    client.SetRemoteAET("PEER");
    client.SetLocalAET("BENCH");
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    // DCMTK reads this variable when it opens connections. It is set before the peer starts, and
    // child processes inherit it, so the tools and the client run under the same setting.
    qputenv("TCP_NODELAY", "1");
    const TestInstallation installation;

    Phantom ct(Phantom::CT);
    ct.columns = ct.rows = 512;
    ct.slices = slices;
    const QString folder = installation.path("series");
    ct.write(folder);
    const FreePort sinkPort;
    // With --ignore, storescp receives the objects without storing them, so that its disc does not
    // slow the senders.
    const PeerProgram sink("storescp", {"--ignore", "--fork", "PORT"}, installation.path("sink"), sinkPort);
    const QString port = QString::number(sink.port());
    printf("%d CT slices of 512 x 512, in seconds\n", slices);
    measure("dcmsend", [&] { return run("dcmsend", {"+sd", "localhost", port, folder}); });
    measure("storescu", [&] { return run("storescu", {"+sd", "localhost", port, folder}); });
    measure("TDCMNetClass", [&] {
        TDCMNetClass client;
        setNode(client, sink.port());
        return client.StoreSCU(folder, {}, false);
    });

    AnsweringPeer archive;
    QList<QStringList> studies;
    // Only the patient ID and the study UID differ: study 42 has the ID 42 and the UID 1.2.3.42.
    for (int i = 0; i < answers; ++i)
        studies << QStringList{QStringLiteral("PatientName=Doe^John"),
                               QStringLiteral("PatientID=%1").arg(i),
                               QStringLiteral("StudyInstanceUID=1.2.3.%1").arg(i),
                               "StudyDate=20240131",
                               "StudyDescription=Knee",
                               "ModalitiesInStudy=MR"};
    archive.setAnswers(studies);
    printf("\n%d answers to a study query, in seconds\n", answers);
    measure("findscu", [&] {
        return run("findscu", {"-S", "-k", "QueryRetrieveLevel=STUDY", "-k", "PatientName", "localhost",
                               QString::number(archive.port())});
    });
    QElapsedTimer timer;
    qint64 firstRows = 0;
    measure("TDCMNetClass", [&] {
        TDCMNetClass client;
        setNode(client, archive.port());
        client.OnRows = [&](const TArrStudyInfo&) {
            // Zero stands for no rows yet, so later calls leave the first time alone.
            if (firstRows == 0) firstRows = timer.elapsed();
        };
        timer.start();
        TArrStudyInfo rows;
        // Lost answers count as a failure: 9,999 rows would print FAILED.
        return client.FindSCUStudy({}, rows) && rows.size() == answers;
    });
    printf("%-44s %8.2f\n", "  its first rows", double(firstRows) / 1000);
}
