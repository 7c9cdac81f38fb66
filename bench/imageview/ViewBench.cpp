// view_bench [SLICES]
//
// What a reader feels of a view: windowing a mammogram, paging through a long series (3000 slices unless told
// otherwise), and a picture rendered for export beside DCMTK's dcm2pnm doing the same.

#include <QApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QProcess>
#include <QTimer>
#include <algorithm>
#include <cstdio>
#include <functional>

#include "database/ReadStudies.h"
#include "database/SeriesSource.h"
#include "imageview/View.h"
#include "picture/PictureFile.h"
#include "picture/RenderView.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/RegionStatistics.h"
#include "picture/pixels/DcmCacheList.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

double milliseconds(const QElapsedTimer& timer) {
    return double(timer.nsecsElapsed()) / 1e6;
}

// The limit is only printed beside the time; nothing compares the two.
void report(const char* what, double ms, const char* limit) {
    std::printf("%-52s %8.2f ms   %s\n", what, ms, limit);
}

// Runs the event loop until the loop given to `start` is left; false after a minute.
bool runUntil(const std::function<void(QEventLoop&)>& start) {
    // start must only set things going: an exit() before exec() has no effect, so the loop has to
    // be left from a signal or event. A plain exit() gives 0 and thus true, the timer gives 1. The
    // timer belongs to the loop and cannot fire after it is gone.
    QEventLoop loop;
    QTimer::singleShot(60000, &loop, [&loop] { loop.exit(1); });
    start(loop);
    return loop.exec() == 0;
}

bool showAndWait(TdView& view, const QString& name) {
    return runUntil([&](QEventLoop& loop) {
        // Connected before the file is set, so that no painting is missed. Pictures of another
        // frame are ignored. With the loop as context, the connection ends together with it.
        QObject::connect(&view, &TdView::Painted, &loop, [&](TdView*, const FrameKey& key) {
            if (key == FrameKey::parse(name)) loop.exit();
        });
        view.SetFilename(name);
    });
}

// The shortest of several runs: other work on the machine comes and goes.
double shortest(const std::function<void()>& work) {
    double best = 1e9;
    for (int i = 0; i < 5; ++i) {
        QElapsedTimer timer;
        timer.start();
        work();
        best = std::min(best, milliseconds(timer));
    }
    return best;
}

void exporting(const TestInstallation& installation, const QString& name) {
    // Filled by the first measurement and used by the three after it, so reading has to stay
    // first.
    ViewState state;
    QImage picture;
    report("4096 x 5120: read", shortest([&] { state = StateOfFile({name, 1}); }), "");
    report("4096 x 5120: rendered", shortest([&] { picture = RenderView(state, {}, ViewLayer::Picture); }),
           "");
    report("4096 x 5120: rendered with all layers", shortest([&] { RenderView(state, {}); }), "");
    report("4096 x 5120: rendered for a screen", shortest([&] { RenderView(state, {1600, 2000}); }), "");
    const std::tuple<const char*, const char*, const char*> forms[] = {{"ours.bmp", "+ob", "bitmap"},
                                                                       {"ours.jpg", "+oj", "JPEG"}};
    for (const auto& [file, option, form] : forms) {
        const QString ours = installation.path(file), theirs = installation.path("theirs");
        // This time includes starting the program, which happens anew for each picture.
        const double peer = shortest([&] {
            QProcess::execute("dcmj2pnm", {"+Wi", "1", option, name, theirs});
        });
        // Reads the file again in each run instead of using state, because dcmj2pnm also has to
        // read, render and write.
        report(qPrintable(QStringLiteral("4096 x 5120: file to %1 file").arg(form)), shortest([&] {
                   SavePicture(RenderView(StateOfFile({name, 1}), {}, ViewLayer::Picture), ours);
               }),
               qPrintable(QStringLiteral("dcmj2pnm %1").arg(peer, 0, 'f', 0)));
    }
}

void windowing(TestInstallation& installation) {
    Phantom radiograph(Phantom::Radiograph);
    radiograph.columns = 4096;
    radiograph.rows = 5120;
    radiograph.slices = 1;
    const QString name = radiograph.write(installation.path("radiograph"))[0];
    TdView view;
    view.resize(1600, 2000);
    view.show();
    QElapsedTimer timer;
    // Started after the window is shown, so the time runs from naming the file to its first
    // painting.
    timer.start();
    if (!showAndWait(view, name)) return;
    report("4096 x 5120: first picture", milliseconds(timer), "limit 500");

    double slowest = 0;
    constexpr int Steps = 100;
    timer.restart();
    for (int i = 0; i < Steps; ++i) {
        QElapsedTimer step;
        step.start();
        // The first value moves from 2000 to 5960 in steps of 40, so each step asks for a
        // different window and no picture can be used twice.
        view.Display().DragWindow(2000 + 40 * i, 4000);
        // repaint() paints before it returns. With update() the steps would be merged, and their
        // painting would fall outside the clock.
        view.repaint();
        slowest = std::max(slowest, milliseconds(step));
    }
    report("4096 x 5120: a step of the window, mean", milliseconds(timer) / Steps, "limit 20");
    report("4096 x 5120: a step of the window, slowest", slowest, "limit 20");

    MeasurementEntry region;
    region.points = {{100, 100}, {4000, 200}, {3900, 5000}, {2000, 4000}, {200, 5100}};
    // The polygon comes first with its five corners; the ellipse then replaces them by two points.
    // The name in this loop hides the path of the file, which exporting() gets after the loop.
    for (const auto& [kind, name] :
         {std::pair(Measurement::Polygon, "polygon"), {Measurement::Ellipse, "ellipse"}}) {
        region.kind = kind;
        if (kind == Measurement::Ellipse) region.points = {{100, 100}, {4000, 5000}};
        timer.restart();
        region = Measured(region, *view.State().image);
        report(qPrintable(QStringLiteral("4096 x 5120: values of a large %1").arg(name)), milliseconds(timer),
               "limit 50");
    }

    exporting(installation, name);
}

void paging(TestInstallation& installation, int slices) {
    Phantom ct(Phantom::CT);
    ct.columns = ct.rows = 512;
    ct.slices = slices;
    const QStringList names = ct.write(installation.path("ct"));
    const auto source = FromRecord(ReadStudies(names, true).value(0));
    // Declared before the view, which holds only a pointer to it, so the cache is destroyed after
    // the view.
    TdcmCacheList cache;
    cache.SetMaxCacheInMB(500);
    TdView view;
    view.CacheList = &cache;
    view.resize(1000, 1000);
    view.show();
    view.SetFiles(source->Files(ct.seriesUid, -1, stInstanceNo));

    QElapsedTimer timer, step;
    timer.start();
    if (!showAndWait(view, names[0])) return;
    report("512 x 512: first picture", milliseconds(timer), "limit 500");

    // The number of slices shown so far, and so also the index of the slice awaited next: with
    // slice 0 on the screen, names[1] is due.
    int painted = 1;
    double slowest = 0;
    const bool done = runUntil([&](QEventLoop& loop) {
        // Each painted slice asks for the next, so there is never more than one request under way.
        // A repainting of another slice does not count. The step's clock restarts just before the
        // next request and so covers one slice from request to painting.
        QObject::connect(&view, &TdView::Painted, &loop, [&](TdView*, const FrameKey& key) {
            if (key.file != names[painted]) return;
            slowest = std::max(slowest, milliseconds(step));
            if (++painted == names.size()) return loop.exit();
            step.restart();
            view.SetFilename(names[painted]);
        });
        timer.restart();
        step.start();
        view.SetFilename(names[1]);
    });
    // After a minute without reaching the end, the lines below still tell how far it came.
    if (!done) std::puts("paging: gave up");
    std::printf("paging: %d of %d slices painted, %.0f a second (limit 60)\n", painted, int(names.size()),
                1000 * painted / milliseconds(timer));
    report("paging: a slice, mean", milliseconds(timer) / painted, "limit 10");
    report("paging: a slice, slowest", slowest, "");
}

}  // namespace

int main(int argc, char** argv) {
    // A platform chosen by the caller is kept, for instance to watch on a real screen. This has to
    // be settled before the QApplication is made.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    TestInstallation installation;
    windowing(installation);
    // paging() asks for names[1], so it needs two slices at least. An argument that is not a
    // number counts as 0 and becomes 2.
    paging(installation, argc > 1 ? std::max(2, atoi(argv[1])) : 3000);
}
