#include "viewer/reading/CinePlayer.h"

#include <QScrollBar>
#include <cmath>
#include <cstdlib>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/CinePanel.h"
#include "viewer/reading/ImageSteps.h"

namespace {

const QString Menu = QStringLiteral("CineModus1");
constexpr int usualInterval = 40;

struct Rate {
    int perSecond;
    int interval;
    const char* names;
    const char* caption;
};
constexpr Rate rates[] = {{6, 167, "N6fps N6fp1", "6   fps"},
                          {12, 80, "N12fps N12fps1", "12 fps"},
                          {24, 42, "N24fps N24fps1", "24 fps"},
                          {32, 31, "N32fps N32fps1", "32 fps"},
                          {0, 0, "Default1 Default2", "Default"}};

int perSecond(int interval) {
    return interval > 0 ? int(std::nearbyint(1000.0 / interval)) : 0;
}

}  // namespace

CinePlayer::CinePlayer(CommandTable& commands, ViewPool& views, ImageSteps& steps)
    : views(views), steps(steps), commands(commands) {
    addCommands(commands);
    pnCine = new CinePanel(commands, &views);
    connect(pnCine, &CinePanel::SpeedChosen, this, &CinePlayer::SetSpeed);
    AutoPlayTimer.setTimerType(Qt::PreciseTimer);
    AutoPlayTimer.setSingleShot(true);
    connect(&AutoPlayTimer, &QTimer::timeout, this, &CinePlayer::tick);
    connect(&views, &ViewPool::ActiveViewChanged, this, [this](TdView* active) {
        if (IsOn() && active != view) Stop();
    });
    for (const TdView* each : views.Views())  // another study comes to the screen
        connect(each, &TdView::OnFilenameChange, this, [this](const TdView* changed) {
            if (IsOn() && changed == view && changed->Filename().isEmpty()) Stop();
        });
}

CinePlayer::~CinePlayer() = default;

void CinePlayer::addCommands(CommandTable& table) {
    table.AddMenu(Menu, "Cine", {}, true);
    const auto playable = [this] {
        return state != State::Playing && state != State::Waiting &&
               (IsOn() || views.ActiveView()->ScrollBar->maximum() > 0);
    };
    table.Add({.names = {"Startautoplay1", "Startautoplay2", "btnPlayCine"},
               .caption = "Start autoplay",
               .icon = "play",
               .menu = Menu,
               .run = [this] { Play(); },
               .enabled = playable});
    table.Add({.names = {"btnPause"},
               .caption = "Pause",
               .icon = "pause",
               .menu = Menu,
               .run = [this] { Pause(); },
               .enabled = [this] { return state == State::Playing || state == State::Waiting; }});
    table.Add({.names = {"Stopautoplay1", "Stopautoplay2", "BtnStopCine"},
               .caption = "Stop autoplay",
               .icon = "stop",
               .menu = Menu,
               .run = [this] { Stop(); },
               .enabled = [this] { return IsOn(); }});
    table.AddSeparator(Menu);
    for (const bool back : {false, true})
        table.Add(
            {.names = back ? QStringList{"Backwards1", "backwards2"} : QStringList{"forwards1", "forwards2"},
             .caption = back ? "Backward" : "Forward",
             .menu = Menu,
             .group = "cineDirection",
             .run =
                 [this, back] {
                     backwards = back;
                     pnCine->SetSpeed(Speed());
                 },
             .checked = [this, back] { return backwards == back; }});
    table.AddSeparator(Menu);
    for (const Rate& entry : rates)
        table.Add({.names = QString(entry.names).split(' '),
                   .caption = entry.caption,
                   .menu = Menu,
                   .group = "cineRate",
                   .run = [this, chosen = entry.perSecond] { chooseRate(chosen); },
                   .checked = [this, own = entry.perSecond] { return rate == own; }});
}

// --- what the reader does

void CinePlayer::Play() {
    if (state == State::Playing || state == State::Waiting) return;
    if (state == State::Stopped) {
        view = views.ActiveView();
        for (TdView* each : views.Views()) each->SetCineOverlay(true);
        choosePace();
        pnCine->show();
        pnCine->raise();
    }
    view->FCineModeActive = true;
    clock.start();
    due = interval;
    enter(State::Playing);
    AutoPlayTimer.start(interval);
}

void CinePlayer::Pause() {
    if (state != State::Playing && state != State::Waiting) return;
    AutoPlayTimer.stop();
    steps.Drop();
    view->FCineModeActive = false;
    enter(State::Paused);
}

void CinePlayer::Stop() {
    if (!IsOn()) return;
    AutoPlayTimer.stop();
    steps.Drop();
    for (TdView* each : views.Views()) each->SetCineOverlay(false);
    view->FCineModeActive = false;
    pnCine->hide();
    enter(State::Stopped);
}

void CinePlayer::enter(State next) {
    const bool wasOn = IsOn();
    state = next;
    commands.Refresh();
    if (IsOn() != wasOn) emit Switched(IsOn());
}

// --- speed

void CinePlayer::chooseRate(int value) {
    rate = value;
    choosePace();
}

void CinePlayer::choosePace() {
    for (const Rate& entry : rates)
        if (entry.perSecond == rate) interval = entry.interval;
    if (interval == 0) interval = (view ? view : views.ActiveView())->DicomData().FrameRate;
    if (interval <= 0) interval = usualInterval;
    pnCine->SetSpeed(Speed());
    showPace(false);
}

int CinePlayer::Speed() const {
    return backwards ? -perSecond(interval) : perSecond(interval);
}

void CinePlayer::SetSpeed(int speed) {
    rate = 0;
    if (speed != 0) backwards = speed < 0;
    interval = speed == 0 ? 0 : 1000 / std::abs(speed);
    showPace(false);
    commands.Refresh();
    if (state == State::Playing && interval > 0 && !AutoPlayTimer.isActive()) AutoPlayTimer.start(interval);
}

void CinePlayer::showPace(bool late) {
    pnCine->ShowFrameRate(perSecond(interval), late);
}

// --- the film

void CinePlayer::tick() {
    if (interval == 0 || (state != State::Playing && state != State::Waiting)) return;
    if (!view->isVisible()) {
        Stop();
        return;
    }
    if (steps.IsBusy()) {  // asked again until the picture is there
        state = State::Waiting;
        AutoPlayTimer.start(1);
        return;
    }
    state = State::Playing;
    // Small delays of the timer are made up for, so that the pace stays; what took longer than an image is
    // not.
    const qint64 late = clock.elapsed() - due;
    showPace(late > interval / 5);
    due += late < interval ? interval : late + interval;
    forward();
    if (state == State::Playing) AutoPlayTimer.start(int(std::max<qint64>(1, due - clock.elapsed())));
}

void CinePlayer::forward() {
    const int image = view->LoadedImageNumber(), last = view->ScrollBar->maximum();
    const int direction = backwards ? -1 : 1;
    if (image + direction >= 0 && image + direction <= last) {
        steps.Step(view, direction);
    } else if (!steps.ThroughSeries) {
        steps.Jump(view, backwards ? last : 0);
    } else if (steps.HasNeighbour(view, direction)) {
        steps.Step(view, direction);
    } else {
        Pause();
    }
}
