// Measures how long a series takes to arrive at Quorin, which flushes each object to the disc and registers
// it before it answers. To compare: the same bytes written and flushed, one file each; the time that the
// senders need when nobody writes anything; and DCMTK's storescp, which writes files and does not flush them.
// A sender waits for each answer, so no server can be faster than the senders' time and a part of the first
// one together. All this is measured with one sender, then with eight at once.
//
// Half of all devices write headers that differ from the stored form: in implicit VR, with sequences of
// undefined length. These come in a row of their own. The second table tells what a large database costs:
// each image of another patient, and the same ones again with a corrected name.
//
// The measurements take turns, so that other work of the machine disturbs all of them alike. "receive_bench
// ROUNDS" says how often, 5 unless told otherwise.

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "QuorinProcess.h"
#include "ServerLib/DcmBaseSCP.h"
#include "platform/DurableFiles.h"
#include "support/FileContent.h"
#include "support/Phantom.h"

namespace {

constexpr int slices = 200;
constexpr int senders = 8;
constexpr int patients = 200;

QProcessEnvironment environment(bool noDelay) {
    QProcessEnvironment result = QProcessEnvironment::systemEnvironment();
    result.remove("TCP_NODELAY");
    if (noDelay) result.insert("TCP_NODELAY", "1");
    return result;
}

// Seconds until every sender has its last answer; -1 when one of them failed.
double send(int port, const std::vector<QStringList>& series, bool noDelay, const QStringList& options = {}) {
    QElapsedTimer timer;
    timer.start();
    std::vector<std::unique_ptr<QProcess>> processes;
    for (const QStringList& files : series) {
        processes.push_back(std::make_unique<QProcess>());
        processes.back()->setProcessEnvironment(environment(noDelay));
        processes.back()->start("storescu", QStringList("-q") + options +
                                                QStringList{"localhost", QString::number(port)} + files);
    }
    bool sent = true;
    for (const auto& process : processes) sent &= process->waitForFinished(-1) && process->exitCode() == 0;
    return sent ? double(timer.elapsed()) / 1000 : -1;
}

// Seconds to write and flush the same files. No server that flushes each object before it answers can be
// faster.
double writtenAndFlushed(const std::vector<QStringList>& series, bool) {
    const TestInstallation folder;
    std::vector<QByteArray> contents;
    for (const QString& name : series.front()) contents.push_back(contentOf(name));
    QElapsedTimer timer;
    timer.start();
    std::vector<std::thread> writers;
    for (size_t i = 0; i < series.size(); ++i)
        writers.emplace_back([&, i] {
            for (size_t n = 0; n < contents.size(); ++n) {
                QFile file(folder.path(QString("%1-%2").arg(i).arg(n)));
                file.open(QFile::WriteOnly | QFile::Unbuffered);
                file.write(contents[n]);
                file.close();
                DurableFiles::flush(file.fileName());
            }
        });
    for (std::thread& writer : writers) writer.join();
    return double(timer.elapsed()) / 1000;
}

double againstStorescp(const std::vector<QStringList>& series, bool noDelay, const QStringList& options) {
    const TestInstallation folder;
    const FreePort port;
    QProcess storescp;
    storescp.setProcessEnvironment(environment(noDelay));
    storescp.start("storescp", QStringList{"-q", "--fork", "-pdu", "131072", "-od", folder.path()} + options +
                                   QStringList(QString::number(port)));
    while (!IsPortInUse(uint16_t(port))) QThread::msleep(10);
    const double seconds = send(port, series, noDelay);
    storescp.kill();
    storescp.waitForFinished();
    return seconds;
}

double againstNobody(const std::vector<QStringList>& series, bool noDelay) {
    return againstStorescp(series, noDelay, {"--ignore"});
}

double againstWriter(const std::vector<QStringList>& series, bool noDelay) {
    return againstStorescp(series, noDelay, {});
}

void onlyWarnings(DcmConfiguration& configuration) {
    configuration.server.logging.loglevel = 30000;
}

double againstQuorin(const std::vector<QStringList>& series, bool noDelay, const QStringList& options) {
    const QuorinProcess server(onlyWarnings);
    const double seconds = send(server.port(), series, noDelay, options);
    const qsizetype sent = qsizetype(series.size()) * slices;
    const QStringList rows = server.query("select count(*) from image");
    return server.storedFiles().size() == sent && rows == QStringList(QString::number(sent)) ? seconds : -1;
}

double asInstalled(const std::vector<QStringList>& series, bool noDelay) {
    return againstQuorin(series, noDelay, {});
}

double withOtherHeaders(const std::vector<QStringList>& series, bool noDelay) {
    return againstQuorin(series, noDelay, {"-xi"});
}

void fill(const QuorinProcess& server, int studies) {
    const QString numbers =
        QString("with recursive n(i) as (select 1 union all select i + 1 from n where i < %1) ").arg(studies);
    for (const char* insert :
         {"insert into patient (local_patient_id, patient_id, patient_name) select i, 'P' || i, 'Name^' || i "
          "from n",
          "insert into study (study_iuid, local_patient_id) select '1.9.' || i, i from n",
          "insert into series (series_iuid, study_iuid) select '1.9.' || i || '.1', '1.9.' || i from n",
          "insert into image (sop_iuid, sop_cuid, series_iuid) select '1.9.' || i || '.1.1', '', '1.9.' || i "
          "|| "
          "'.1' from n"})
        server.query(numbers + insert);
}

// Seconds to receive an image of each patient, and the same images with corrected names. -1 when a name is
// wrong afterwards.
double mixedPatients(const std::vector<QStringList>& versions, int studies) {
    const QuorinProcess server(onlyWarnings);
    if (studies > 0) fill(server, studies);
    double seconds = 0;
    for (const QStringList& files : versions) seconds += send(server.port(), {files}, true);
    const QString names = "select count(*) from patient where patient_name like 'Right%'";
    return server.query(names) == QStringList(QString::number(patients)) ? seconds : -1;
}

void printTimes(std::vector<double>& times) {
    std::sort(times.begin(), times.end());
    printf("   %5.2f  %5.2f", times.front(), times[times.size() / 2]);
}

// For a few minutes ext4 gives no new file the number of a deleted one, and its search for another number
// takes longer than writing. Each measurement deletes thousands of files. With this flag on the folder above,
// ext4 puts the next measurement's folder far from them.
void spreadFolders(const TestInstallation& parent) {
    QProcess::execute("chattr", {"+T", parent.path()});
    qputenv("TMPDIR", parent.path().toUtf8());
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    const TestInstallation folder;
    spreadFolders(folder);
    std::vector<QStringList> series;
    for (int i = 0; i < senders; ++i) {
        Phantom ct(Phantom::CT);
        ct.columns = ct.rows = 512;
        ct.slices = slices;
        series.push_back(ct.write(folder.path("series" + QString::number(i))));
    }
    const std::vector<QStringList> one(series.begin(), series.begin() + 1);

    const int rounds = argc > 1 ? atoi(argv[1]) : 5;
    struct Row {
        const char* name;
        double (*measure)(const std::vector<QStringList>&, bool noDelay);
        bool noDelay;
        std::vector<double> single = {}, all = {};
    };
    Row rows[] = {{"written and flushed, one file each", writtenAndFlushed, true},
                  {"sent to a server that writes nothing", againstNobody, true},
                  {"storescp, without Nagle's algorithm", againstWriter, true},
                  {"Quorin, from storescu as installed", asInstalled, false},
                  {"Quorin, sender without Nagle's algorithm", asInstalled, true},
                  {"Quorin, the same, headers of another form", withOtherHeaders, true}};
    std::vector<QStringList> versions(2);
    for (int i = 0; i < patients; ++i) {
        Phantom image(Phantom::CT);
        image.slices = 1;
        image.patientId = QString::number(i);
        for (const char* name : {"Wrong", "Right"}) {
            image.patientName = QString("%1^%2").arg(name).arg(i);
            versions[*name == 'R'] += image.write(folder.path(QString("%1%2").arg(name).arg(i)));
        }
    }
    std::vector<double> empty, large;
    for (int round = 0; round < rounds; ++round) {
        for (Row& row : rows) {
            row.single.push_back(row.measure(one, row.noDelay));
            row.all.push_back(row.measure(series, row.noDelay));
        }
        empty.push_back(mixedPatients(versions, 0));
        large.push_back(mixedPatients(versions, 100'000));
    }

    printf("%d CT slices of 512 x 512 from each sender, seconds: the best of %d rounds and the median\n\n",
           slices, rounds);
    printf("%-44s %15s %15s\n", "", "1 sender", "8 senders");
    for (Row& row : rows) {
        printf("%-44s", row.name);
        printTimes(row.single);
        printTimes(row.all);
        printf("\n");
    }
    printf("\n%d images of as many patients, and the same with corrected names:\n%-44s", patients,
           "into an empty database");
    printTimes(empty);
    printf("\n%-44s", "into one of 100,000 studies");
    printTimes(large);
    printf("\n");
}
