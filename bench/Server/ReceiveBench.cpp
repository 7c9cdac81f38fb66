// How long a series takes to arrive: DCMTK's storescp, which only writes files, against Quorin, which flushes
// each one to the disc and registers it before it answers. One sender, then eight at once.

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>
#include <cstdio>
#include <memory>
#include <vector>

#include "QuorinProcess.h"
#include "ServerLib/DcmBaseSCP.h"
#include "support/Phantom.h"

namespace {

constexpr int slices = 200;
constexpr int senders = 8;

QProcessEnvironment environment(bool noDelay) {
    QProcessEnvironment result = QProcessEnvironment::systemEnvironment();
    result.remove("TCP_NODELAY");
    if (noDelay) result.insert("TCP_NODELAY", "1");
    return result;
}

// Seconds until every sender has its last answer; -1 when one of them failed.
double send(int port, const std::vector<QStringList>& series, bool noDelay) {
    QElapsedTimer timer;
    timer.start();
    std::vector<std::unique_ptr<QProcess>> processes;
    for (const QStringList& files : series) {
        processes.push_back(std::make_unique<QProcess>());
        processes.back()->setProcessEnvironment(environment(noDelay));
        processes.back()->start("storescu", QStringList{"-q", "localhost", QString::number(port)} + files);
    }
    bool sent = true;
    for (const auto& process : processes) sent &= process->waitForFinished(-1) && process->exitCode() == 0;
    return sent ? double(timer.elapsed()) / 1000 : -1;
}

double againstStorescp(const std::vector<QStringList>& series, bool noDelay) {
    const TestInstallation folder;
    const FreePort port;
    QProcess storescp;
    storescp.setProcessEnvironment(environment(noDelay));
    storescp.start("storescp", {"-q", "--fork", "-od", folder.path(), QString::number(port)});
    while (!IsPortInUse(uint16_t(port))) QThread::msleep(10);
    const double seconds = send(port, series, noDelay);
    storescp.kill();
    storescp.waitForFinished();
    return seconds;
}

double againstQuorin(const std::vector<QStringList>& series, bool noDelay) {
    const QuorinProcess server([](DcmConfiguration& c) { c.server.logging.loglevel = 30000; });
    const double seconds = send(server.port(), series, noDelay);
    const qsizetype sent = qsizetype(series.size()) * slices;
    const QStringList rows = server.query("select count(*) from image");
    return server.storedFiles().size() == sent && rows == QStringList(QString::number(sent)) ? seconds : -1;
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    const TestInstallation folder;
    std::vector<QStringList> series;
    for (int i = 0; i < senders; ++i) {
        Phantom ct(Phantom::CT);
        ct.columns = ct.rows = 512;
        ct.slices = slices;
        series.push_back(ct.write(folder.path("series" + QString::number(i))));
    }
    const std::vector<QStringList> one(series.begin(), series.begin() + 1);

    printf("%d CT slices of 512 x 512 from each sender, in seconds\n\n", slices);
    printf("%-44s %10s %10s\n", "", "1 sender", "8 senders");
    const auto row = [&](const char* name, auto measure, bool noDelay) {
        const double single = measure(one, noDelay), all = measure(series, noDelay);
        printf("%-44s %10.2f %10.2f\n", name, single, all);
        fflush(stdout);
    };
    row("storescp, as installed", againstStorescp, false);
    row("storescp, both without Nagle's algorithm", againstStorescp, true);
    row("Quorin, from storescu as installed", againstQuorin, false);
    row("Quorin, sender without Nagle's algorithm", againstQuorin, true);
}
