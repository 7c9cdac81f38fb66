// The study browser over a large archive: what people wait for, and its limits.
//
//     archive_bench FOLDER [100000 4]    makes 10,000 studies there, or 100,000; once
//     browser_bench FOLDER

#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <thread>

#include "browser/StudyBrowserForm.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "database/DatabaseFile.h"
#include "database/DatabaseWatch.h"
#include "database/ObjectRows.h"
#include "platform/Installation.h"
#include "ui/Styles.h"

namespace {

// The longest time allowed with 10,000 studies, and with 100,000 (`large`).
struct Limit {
    // A limit with one number, such as {2}, holds for both sizes, because large takes the value of
    // ms when it is left out. {150, 500} allows 150 ms in the small archive and 500 ms in the
    // large one.
    double ms, large = ms;
};
// Set by the first measurement in main, once the list is filled. Measure reads it after its runs,
// so even that first line is judged by the right limit.
bool isLarge = false;

// Prints the median of several runs beside its limit. `before` is called before each run, and is not
// measured.
void Measure(
    const char* what, const Limit& limit, int runs, const std::function<void(int)>& work,
    const std::function<void()>& before = [] {}) {
    std::vector<double> times;
    for (int run = 0; run < runs; ++run) {
        before();
        QElapsedTimer time;
        time.start();
        work(run);
        // Delivers the events that the work has posted, so that what it put off until later counts
        // as part of its time.
        QCoreApplication::sendPostedEvents();
        times.push_back(double(time.nsecsElapsed()) / 1e6);
    }
    // Puts the middle value in its place without sorting the rest. With an even number of runs it
    // is the upper of the two in the middle: of 6 runs, the fourth shortest. There must be at
    // least one run.
    std::nth_element(times.begin(), times.begin() + runs / 2, times.end());
    const double median = times[size_t(runs / 2)], limitMs = isLarge ? limit.large : limit.ms;
    std::printf("%-56s %9.3f ms   limit %7.2f ms %s\n", what, median, limitMs,
                median > limitMs ? "TOO SLOW" : "");
}

// Enters a new study of one image every 50 ms, over a connection of its own, and tells the window of it, as
// the storage server does.
class Sender {
public:
    Sender(const QString& folder, DatabaseWatch* watch)
        : m_thread([this, folder, watch] {
              // Opened inside the thread, so this connection belongs to the thread alone and
              // shares nothing with the window's.
              DatabaseFile file(folder);
              for (int number = 0; !m_ends; ++number) {
                  const TStudyInfo object = ObjectOf(number);
                  ObjectRows::enter(file, object, DatabaseFile::pathIn(folder));
                  const TSeriesInfo& series = object.Series.first();
                  const QString notice =
                      QStringLiteral(R"({"study_iuid":"%1","series_iuid":"%2","sop_iuid":"%3"})")
                          .arg(object.StudyInstanceUID, series.SerInstUID, series.Images.first().SopInstUID);
                  // The watch lives in the window's thread, so the call is queued and runs there,
                  // in its event loop. The lambda holds copies of the pointer and the text,
                  // because this thread goes on without waiting.
                  QMetaObject::invokeMethod(watch, [watch, notice] { watch->StudyRegistered(notice); });
                  std::this_thread::sleep_for(std::chrono::milliseconds(50));
              }
              // Takes the entered rows out again, so that the archive stays the same for the next
              // run. Images go first and patients last, so no row loses the one it refers to. The
              // patients are found by the same pattern because ObjectOf uses the study's UID as
              // patient ID.
              file.execute(
                  "DELETE FROM image WHERE sop_iuid GLOB '1.2.3.*'; DELETE FROM series WHERE series_iuid "
                  "GLOB '1.2.3.*'; DELETE FROM study WHERE study_iuid GLOB '1.2.3.*'; DELETE FROM patient "
                  "WHERE patient_id GLOB '1.2.3.*'");
          }) {}
    ~Sender() {
        // The flag must be set before the join, or the loop would never end. The join then waits
        // for the current round and for the DELETE statements. The watch must live until then, so
        // main destroys the window only after the Sender.
        m_ends = true;
        m_thread.join();
    }

private:
    static TStudyInfo ObjectOf(int number) {
        TImageInfo image;
        TSeriesInfo series;
        TStudyInfo study;
        // The seconds keep the UIDs of separate runs apart, the number those within a run. Study
        // 1.2.3.T.0 has the series 1.2.3.T.0.1 and the image 1.2.3.T.0.1.1.
        study.StudyInstanceUID =
            QStringLiteral("1.2.3.%1.%2").arg(QDateTime::currentSecsSinceEpoch()).arg(number);
        study.PatientID = study.StudyInstanceUID;
        study.PatientName = "Sent^" + QString::number(number);
        study.StudyDate = "20240101";
        series.SerInstUID = study.StudyInstanceUID + ".1";
        series.SerModality = "CT";
        image.SopInstUID = series.SerInstUID + ".1";
        series.Images << image;
        study.Series << series;
        return study;
    }

    // Must stay above m_thread: members are initialised in this order, and the thread reads the
    // flag as soon as it starts.
    std::atomic<bool> m_ends = false;
    std::thread m_thread;
};

// The longest time in which the window did not answer, in ms.
double LongestStandstill(int seconds) {
    double longest = 0;
    QElapsedTimer since;
    QTimer tick;
    // The timer runs in the window's thread, so whatever blocks that thread delays the next tick.
    // The longest gap between two ticks is the result. The first tick only starts the clock.
    QObject::connect(&tick, &QTimer::timeout, [&] {
        if (since.isValid()) longest = std::max(longest, double(since.nsecsElapsed()) / 1e6);
        since.start();
    });
    tick.start(1);
    QTest::qWait(seconds * 1000);
    return longest;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) return std::fprintf(stderr, "browser_bench FOLDER\n"), 1;
    const QTemporaryDir installation;
    // Both variables must be set before they are read: the root before prepare(), the platform
    // before the QApplication is made.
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
    // Found by its object name, so this text and the one in the form must agree.
    auto* name = form->findChild<QLineEdit*>("edPatientName");
    const auto searchFor = [&](const char* family) {
        name->setText(family);
        form->PerformSearch(false);
        table.grab();
    };
    // The unmeasured search for all brings back the full list, so that each run has to narrow it
    // anew.
    Measure(
        "search for one family name, painted", {150, 500}, 5, [&](int) { searchFor("Family12"); },
        [&] { searchFor(""); });
    Measure(
        "search for all after that, painted", {150, 500}, 5, [&](int) { searchFor(""); },
        [&] { searchFor("Family12"); });
    Measure("refresh after another program has written", {150, 500}, 5,
            [&](int) { form->RefreshDatabaseView(); });
    // The column changes with each run, date first and then name, so no run meets a list that is
    // already in the order it asks for.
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
    // Ticks, unticks and ticks again, so each run changes every row.
    Measure("tick all", {50}, 3, [&](int run) { list.TickAll(run % 2 == 0); });
    Measure("page down, painted", {16}, 50, [&](int) {
        QTest::keyClick(&table, Qt::Key_PageDown);
        table.grab();
    });
    {
        QTest::qWait(1000);
        // Made after the window has had a second to settle, and destroyed at the end of this
        // block, while the window and its watch still exist.
        const Sender sender(info->GetServerSettings()->DatabaseDir, form->Watch());
        QTimer beat;
        QObject::connect(&beat, &QTimer::timeout, form->Watch(), &DatabaseWatch::Beat);
        beat.start(2000);
        const double longest = LongestStandstill(10);
        std::printf("%-56s %9.3f ms   limit %7.2f ms %s\n", "longest standstill while a device sends",
                    longest, 50.0, longest > 50 ? "TOO SLOW" : "");
    }
    // The window has to go while the QApplication still exists, and before the singletons that it
    // may use are freed.
    form.reset();
    FreeAllSingletons();
}
