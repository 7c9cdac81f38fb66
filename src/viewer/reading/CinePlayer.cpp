/*
 * Plays the images of one view as a film, driven by a timer that each tick starts again. Play
 * binds the active view, and tick waits while the steps are busy, works out how late it is and
 * lets forward move on. The pace is an interval in milliseconds, taken from the menu's rate, the
 * image or the slider, and the direction is kept apart from it in m_backwards. Changes of state go
 * through enter, which refreshes the commands, except for those between Playing and Waiting inside
 * tick.
 */
#include "viewer/reading/CinePlayer.h"

#include <QScrollBar>
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/CinePanel.h"
#include "viewer/reading/ImageSteps.h"

namespace {

const QString Menu = QStringLiteral("CineModus1");
constexpr int shortestPause = 16;  // ms; a view cannot show images faster

struct Rate {
    int perSecond;
    int interval;
    const char* names;
    const char* caption;
};
// The last entry is no pace of its own: its interval of 0 makes choosePace ask the image.
constexpr Rate rates[] = {{6, 167, "N6fps N6fp1", "6   fps"},
                          {12, 80, "N12fps N12fps1", "12 fps"},
                          {24, 42, "N24fps N24fps1", "24 fps"},
                          {32, 31, "N32fps N32fps1", "32 fps"},
                          {0, 0, "Default1 Default2", "Default"}};

int perSecond(int interval) {
    // 42 ms give 23.8 and so 24 images. 80 ms give 12.5, which nearbyint takes to the even 12 in
    // the default rounding mode, matching the menu.
    return interval > 0 ? int(std::nearbyint(1000.0 / interval)) : 0;
}

}  // namespace

CinePlayer::CinePlayer(CommandTable& commands, ViewPool& views, ImageSteps& steps)
    : m_views(views), m_steps(steps), m_commands(commands) {
    // Has to come before the panel, whose constructor looks up three of these commands.
    addCommands(commands);
    pnCine = new CinePanel(commands, &views);
    connect(pnCine, &CinePanel::SpeedChosen, this, &CinePlayer::SetSpeed);
    AutoPlayTimer.setTimerType(Qt::PreciseTimer);
    // The pause differs from tick to tick, since delays are made up for.
    AutoPlayTimer.setSingleShot(true);
    connect(&AutoPlayTimer, &QTimer::timeout, this, &CinePlayer::tick);
    for (const TdView* each : views.Views())  // a film stops when its view is emptied for another study
        connect(each, &TdView::OnFilenameChange, this, [this](const TdView* changed) {
            if (IsOn() && changed == m_view && changed->Filename().isEmpty()) Stop();
        });
}

CinePlayer::~CinePlayer() = default;

void CinePlayer::addCommands(CommandTable& table) {
    table.AddMenu(Menu, "Cine", {}, true);
    // A paused film can always go on; a new one needs more than one image to scroll through in the
    // active view.
    const auto playable = [this] {
        return m_state != State::Playing && m_state != State::Waiting &&
               (IsOn() || m_views.ActiveView()->ScrollBar->maximum() > 0);
    };
    table.Add({.names = {"Startautoplay1", "Startautoplay2", "btnPlayCine"},
               .caption = "Start autoplay",
               .icon = "play",
               .menu = Menu,
               .key = Qt::Key_F5,
               .run = [this] { Play(); },
               .enabled = playable});
    // Shares F5 with the play command. The two are never enabled together, so the key switches
    // between playing and pausing.
    table.Add({.names = {"btnPause"},
               .caption = "Pause",
               .icon = "pause",
               .menu = Menu,
               .key = Qt::Key_F5,
               .run = [this] { Pause(); },
               .enabled = [this] { return m_state == State::Playing || m_state == State::Waiting; }});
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
                     m_backwards = back;
                     // Goes to the panel, not to the player's own SetSpeed, which would set m_rate
                     // to 0 and lose the chosen rate.
                     pnCine->SetSpeed(Speed());
                 },
             .checked = [this, back] { return m_backwards == back; }});
    table.AddSeparator(Menu);
    for (const Rate& entry : rates)
        table.Add({.names = QString(entry.names).split(' '),
                   .caption = entry.caption,
                   .menu = Menu,
                   .group = "cineRate",
                   .run = [this, chosen = entry.perSecond] { chooseRate(chosen); },
                   .checked = [this, own = entry.perSecond] { return m_rate == own; }});
}

// --- what the reader does

void CinePlayer::Play() {
    if (m_state == State::Playing || m_state == State::Waiting) return;
    // Only a new film binds a view and chooses the pace. After a pause the film goes on in its old
    // view, even if another one is active by now.
    if (m_state == State::Stopped) {
        m_view = m_views.ActiveView();
        for (TdView* each : m_views.Views()) each->Display().SetCineOverlay(true);
        choosePace();
        pnCine->show();
        pnCine->raise();
    }
    m_view->FCineModeActive = true;
    m_clock.start();
    // Time at which the next image is due, measured on m_clock. Both start afresh, so a pause does
    // not count as delay.
    m_due = m_interval;
    enter(State::Playing);
    AutoPlayTimer.start(m_interval);
}

void CinePlayer::Pause() {
    if (m_state != State::Playing && m_state != State::Waiting) return;
    AutoPlayTimer.stop();
    m_steps.Drop();
    m_view->FCineModeActive = false;
    enter(State::Paused);
}

void CinePlayer::Stop() {
    if (!IsOn()) return;
    AutoPlayTimer.stop();
    m_steps.Drop();
    for (TdView* each : m_views.Views()) each->Display().SetCineOverlay(false);
    m_view->FCineModeActive = false;
    m_backwards = false;  // the next film, which can be another patient's, begins forwards
    pnCine->hide();
    enter(State::Stopped);
}

void CinePlayer::enter(State next) {
    const bool wasOn = IsOn();
    m_state = next;
    m_commands.Refresh();
    // Going from playing to paused or back changes the commands but sends no signal.
    if (IsOn() != wasOn) emit Switched(IsOn());
}

// --- speed

void CinePlayer::chooseRate(int value) {
    m_rate = value;
    choosePace();
}

void CinePlayer::choosePace() {
    m_filmTime.reset();
    for (const Rate& entry : rates)
        if (entry.perSecond == m_rate) m_interval = entry.interval;
    // FrameRate is used as an interval in milliseconds here. m_filmTime keeps it as read, even if
    // DefaultInterval then replaces it, so that tick can tell when an image brings another value.
    if (m_interval == 0)
        m_filmTime = m_interval = (m_view ? m_view : m_views.ActiveView())->DicomData().FrameRate;
    if (m_interval <= 0) m_interval = DefaultInterval;
    pnCine->SetSpeed(Speed());
    showPace(false);
}

int CinePlayer::Speed() const {
    return m_backwards ? -perSecond(m_interval) : perSecond(m_interval);
}

void CinePlayer::SetSpeed(int speed) {
    m_rate = 0;
    m_filmTime.reset();
    // At 0 the film stands still but remembers its direction.
    if (speed != 0) m_backwards = speed < 0;
    // A speed of -30 gives 33 ms backwards, which is shown as 30 again.
    m_interval = speed == 0 ? 0 : 1000 / std::abs(speed);
    showPace(false);
    m_commands.Refresh();
    // At speed 0 tick returns without starting the timer, so the film has to be set going again
    // here. A timer that still runs is left alone, and the new interval counts from its next tick.
    if (m_state == State::Playing && m_interval > 0 && !AutoPlayTimer.isActive())
        AutoPlayTimer.start(m_interval);
}

void CinePlayer::showPace(bool late) {
    pnCine->ShowFrameRate(perSecond(m_interval), late);
}

// --- the film

void CinePlayer::tick() {
    if (m_interval == 0 || (m_state != State::Playing && m_state != State::Waiting)) return;
    if (!m_view->isVisible()) {
        Stop();
        return;
    }
    if (m_steps.IsBusy()) {  // tries again until the picture is there
        // Set without enter, which would refresh all commands at each try, a millisecond apart.
        m_state = State::Waiting;
        AutoPlayTimer.start(1);
        return;
    }
    m_state = State::Playing;
    if (m_filmTime && *m_filmTime != m_view->DicomData().FrameRate) choosePace();
    // Rounded up, so that a pause is never below 16 ms: an interval of 5 ms shows every 4th image
    // each 20 ms, one of 42 ms shows each image.
    const int images = (shortestPause + m_interval - 1) / m_interval, pause = images * m_interval;
    // Small delays of the timer are made up for, so that the pace stays. Delays longer than an image are not.
    const qint64 late = m_clock.elapsed() - m_due;
    showPace(late > pause / 5);
    // With a pause of 40 and an image due at 100, a tick at 110 makes the next due at 140, which
    // catches up. A tick at 150 makes it 190, a full pause from now.
    m_due += late < pause ? pause : late + pause;
    forward(images);
    // The film may have paused itself in forward, and must not be started again then.
    if (m_state == State::Playing) AutoPlayTimer.start(int(std::max<qint64>(1, m_due - m_clock.elapsed())));
}

void CinePlayer::forward(int images) {
    const int image = m_view->LoadedImageNumber(), last = m_view->ScrollBar->maximum();
    // The clamp shortens the last jump: 4 images on from 8, with 9 as the last, gives 9. So the
    // end is shown before a later tick finds next equal to image and goes on to the cases below.
    const int direction = m_backwards ? -1 : 1, next = std::clamp(image + direction * images, 0, last);
    if (std::abs(next - image) > 1) {
        m_steps.Jump(m_view, next);
    } else if (next != image) {
        m_steps.Step(m_view, direction);
    } else if (!m_steps.ThroughSeries) {
        // Begins again at the other end when the film stays within the series.
        m_steps.Jump(m_view, m_backwards ? last : 0);
    } else if (m_steps.HasNeighbour(m_view, direction)) {
        m_steps.Step(m_view, direction);
    } else {
        // Nothing follows in this direction. Pausing instead of stopping leaves the panel open and
        // the last image in place.
        Pause();
    }
}
