// The study browser over a large archive: what people wait for, and its limits.
//
//     archive_bench FOLDER [100000 4]    makes 10,000 studies in FOLDER when they are not there yet, or
//     100,000 browser_bench FOLDER

#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTest>
#include <algorithm>
#include <cstdio>

#include "browser/StudyBrowserForm.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "database/DatabaseWatch.h"
#include "platform/Installation.h"
#include "ui/Styles.h"

namespace {

// For 10,000 studies and for 100,000.
struct Limit {
    double ms, large = ms;
};
bool isLarge = false;

void Measure(const char* what, const Limit& limit, int runs, const std::function<void(int)>& work) {
    std::vector<double> times;
    for (int run = 0; run < runs; ++run) {
        QElapsedTimer time;
        time.start();
        work(run);
        QCoreApplication::sendPostedEvents();
        times.push_back(double(time.nsecsElapsed()) / 1e6);
    }
    std::nth_element(times.begin(), times.begin() + runs / 2, times.end());
    const double median = times[size_t(runs / 2)], limitMs = isLarge ? limit.large : limit.ms;
    std::printf("%-56s %9.3f ms   limit %7.2f ms %s\n", what, median, limitMs,
                median > limitMs ? "TOO SLOW" : "");
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) return std::fprintf(stderr, "browser_bench FOLDER\n"), 1;
    const QTemporaryDir installation;
    qputenv("TESSARO_ROOT", installation.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    if (!Installation::prepare()) return 1;
    QApplication application(argc, argv);
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    ApplyVCLStyle();
    info->GetServerSettings()->DatabaseDir = info->GetServerSettings()->ImageBoxDir =
        QDir(argv[1]).absolutePath() + '/';

    std::unique_ptr<TStudyBrowserForm> form;
    Measure("start: window, database, list of all studies painted", {700, 3000}, 1, [&](int) {
        form = std::make_unique<TStudyBrowserForm>();
        form->resize(1920, 1000);
        form->show();
        form->OpenDatabase();
        form->StartPages();
        form->grab();
        isLarge = form->Parts().list->Count() > 50'000;
    });
    StudyTableModel& list = *form->Parts().list;
    std::printf("%d studies\n", list.Count());
    StudyTable& table = *form->Parts().table;

    Measure("search for all again, painted", {150, 500}, 5, [&](int) {
        form->PerformSearch(false);
        table.grab();
    });
    Measure("refresh after another program has written", {150, 500}, 5,
            [&](int) { form->RefreshDatabaseView(); });
    Measure("sort by another column, painted", {100, 500}, 6, [&](int run) {
        table.sortByColumn(run % 2 ? colPatientName : colStudyDate, Qt::AscendingOrder);
        table.grab();
    });
    Measure("sort by number of images", {400, 1000}, 3, [&](int run) {
        table.sortByColumn(colImages, run % 2 ? Qt::AscendingOrder : Qt::DescendingOrder);
    });
    Measure("a study arrives", {2}, 200, [&](int run) {
        TStudyInfo study;
        study.StudyInstanceUID = "1.2.3." + QString::number(run);
        study.PatientName = "Arriving";
        study.StudyDate = "20240101";
        list.PutStudy(study);
    });
    Measure("tick all", {50}, 3, [&](int run) { list.TickAll(run % 2 == 0); });
    Measure("page down, painted", {16}, 50, [&](int) {
        QTest::keyClick(&table, Qt::Key_PageDown);
        table.grab();
    });
    form.reset();
    FreeAllSingletons();
}
