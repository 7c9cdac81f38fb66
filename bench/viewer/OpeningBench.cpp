// opening_bench [SLICES] [SERIES]
//
// What a reader waits for after the double click: the first picture of a long study (3000 slices in 6 series
// unless told otherwise), and how long the window stands still at most while the rest fills in.

#include <QApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QTimer>
#include <algorithm>
#include <cstdio>

#include "core/Config.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "imageview/View.h"
#include "platform/Installation.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/Styles.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerForm.h"

namespace {

// Keeps fractions: 1,500,000 ns give 1.5, where elapsed() would give 1.
double milliseconds(const QElapsedTimer& timer) {
    return double(timer.nsecsElapsed()) / 1e6;
}

// Every series gets the same whole number of slices, and a remainder is dropped: 3000 in 6 series
// makes 500 each, 1000 in 3 makes 333 each and 999 in all.
QString makeStudy(const TestInstallation& installation, int slices, int count) {
    QString study;
    for (int number = 1; number <= count; ++number) {
        Phantom ct(Phantom::CT);
        ct.columns = ct.rows = 512;
        ct.slices = slices / count;
        ct.seriesNumber = number;
        if (study.isEmpty()) study = ct.studyUid;
        ct.studyUid = study;
        for (const QString& file : ct.write(installation.path("ct" + QString::number(number)))) {
            ImportFileToDatabase(file, false);
            QFile::remove(file);
        }
    }
    return study;
}

void open(TViewerForm& form, const TStudyInfo& study, const char* what) {
    QEventLoop loop;
    QElapsedTimer timer, turn;
    double first = 0, longest = 0, all = 0;
    QTimer beat;
    beat.setInterval(0);
    // With an interval of 0 the timer fires whenever the event loop is free, so the gap between
    // two beats shows how long it was held up. Beats at 10, 12 and 95 ms give 83. As the loop is
    // the context object, the connections end with it, and paintings during a later opening cannot
    // reach these locals.
    QObject::connect(&beat, &QTimer::timeout, &loop, [&] {
        longest = std::max(longest, milliseconds(turn));
        turn.restart();
    });
    int awaited = 0;
    for (TdView* view : form.Parts().views.Views())
        QObject::connect(view, &TdView::Painted, &loop, [&] {
            if (first == 0) first = milliseconds(timer);
            if (++awaited == form.Parts().views.VisibleViews().size()) all = milliseconds(timer);
        });
    timer.start();
    // Started before ShowStudies, so that the work done inside that call counts as a standstill,
    // too. The first beat can come only once events are processed.
    turn.start();
    beat.start();
    form.ShowStudies({study}, false);
    QTimer::singleShot(4000, &loop, &QEventLoop::quit);
    loop.exec();
    std::printf("%-28s first picture %6.0f ms (limit 500), all views %6.0f ms, longest standstill %4.0f ms\n",
                what, first, all, longest);
}

}  // namespace

int main(int argc, char** argv) {
    // QApplication picks its platform plugin when it is constructed, so the variable must be set
    // before.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    const int slices = argc > 1 ? std::max(1, atoi(argv[1])) : 3000;
    // At most one series per slice, so that none is left empty. Text that is no number becomes 0
    // and then 1.
    const int series = argc > 2 ? std::clamp(atoi(argv[2]), 1, slices) : 6;
    TestInstallation installation;
    Installation::prepare();
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    ApplyVCLStyle();
    {
        Archive::Instance().Open();
        const TStudyInfo row = Archive::Instance().Row(makeStudy(installation, slices, series)).value();

        QElapsedTimer timer;
        timer.start();
        TViewerForm form;
        form.resize(1920, 1080);
        std::printf("%-28s %6.0f ms\n", "window made", milliseconds(timer));
        open(form, row, "first opening");
        form.close();
        open(form, row, "second opening");
    }
    // The block above has ended, so the form is gone before the singletons are.
    FreeAllSingletons();
}
