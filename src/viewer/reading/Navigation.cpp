/*
 * Registers the commands that move through images, series, studies and patients, and decides which
 * view a key or the wheel is meant for. The image and series commands act on the pool's active
 * view. TakeMeantView can make the view under the mouse active first, so that a command run after
 * it acts on that one. What counts as under the mouse depends on m_pointed, and on m_rest and
 * m_uncovered, which keep a resting mouse from choosing a view by accident.
 */
#include "viewer/reading/Navigation.h"

#include <QCursor>
#include <algorithm>
#include <limits>

#include "core/Config.h"
#include "ui/CommandTable.h"
#include "ui/controls/QuietNotice.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"
#include "viewer/hosts.h"
#include "viewer/reading/ImageSteps.h"

namespace {
const QString Menu = QStringLiteral("Navigation1");
}

Navigation::Navigation(const ViewerParts& parts) : m_parts(parts) {
    addImageCommands();
    addSeriesCommands();
    addStudyCommands();
    // A change of the open studies can put another view under a resting mouse, so it is treated
    // like a closed window.
    connect(&parts.studies, &StudyModel::Opened, this, &Navigation::WindowHasClosed);
}

void Navigation::PointerIsOver(TdView* part) {
    constexpr int unmeantWay = 40;  // pixels
    // WindowHasClosed notes a view of the pool, so a tile is compared by its parent.
    const bool isUncovered = (part->isTileView() ? part->ParentView() : part) == m_uncovered;
    // The way is counted from m_rest, not from the last event, so slow moves add up. 25 pixels
    // right and 10 down make 35 and are ignored; 25 and 15 make 40 and count.
    if (isUncovered && (QCursor::pos() - m_rest).manhattanLength() < unmeantWay) return;
    m_uncovered = nullptr;
    m_pointed = part;
}

void Navigation::PointerHasEntered(TdView* part) {
    // The mouse stands where it was at the last key or closed window, so it was the view that
    // moved, not the mouse.
    if (QCursor::pos() != m_rest) PointerIsOver(part);
}

void Navigation::WindowHasClosed() {
    m_rest = QCursor::pos();
    m_pointed = nullptr;
    // Cleared before the search, since the mouse may be over no view at all. The pointer found
    // below is compared but not dereferenced, so it need not notice the end of the view.
    m_uncovered = nullptr;
    for (const TdView* view : m_parts.views.VisibleViews())
        if (view->rect().contains(view->mapFromGlobal(m_rest))) m_uncovered = view;
}

TdView* Navigation::TakeMeantView() {
    m_rest = QCursor::pos();
    // A view noted earlier may have moved away or been covered since, hence the test with
    // underMouse. Without a view the active one stays.
    return TakeMeantView(m_pointed && m_pointed->underMouse() ? m_pointed : nullptr);
}

TdView* Navigation::TakeMeantView(TdView* pointed) {
    const bool follows = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->ScrollViewUnderMouse;
    // A known view ends the waiting after a closed window, even when the setting is off.
    if (pointed) m_uncovered = nullptr;
    // An empty view does not become active, so a key pressed over an empty place still works on
    // the view that was active before.
    if (follows && pointed && !pointed->Filename().isEmpty()) m_parts.views.SetActiveView(pointed);
    return m_parts.views.ActiveView();
}

bool Navigation::hasImage() const {
    return !m_parts.views.ActiveView()->Filename().isEmpty();
}

// --- images

void Navigation::addImageCommands() {
    // Captures this object and looks up the active view at each call, so one test serves all image
    // commands.
    const auto possible = [this] { return hasImage(); };
    m_parts.commands.Add({.names = {"NextImage1", "NextImgBtn"},
                          .caption = "Next Image",
                          .icon = "arrow-down",
                          .menu = Menu,
                          .key = Qt::Key_Down,
                          .run = [this] { m_parts.steps.Step(m_parts.views.ActiveView(), 1); },
                          .enabled = possible,
                          .shortCaption = "Next"});
    m_parts.commands.Add({.names = {"PreviousImage1", "PrevImgBtn"},
                          .caption = "Previous Image",
                          .icon = "arrow-up",
                          .menu = Menu,
                          .key = Qt::Key_Up,
                          .run = [this] { m_parts.steps.Step(m_parts.views.ActiveView(), -1); },
                          .enabled = possible,
                          .shortCaption = "Previous"});
    m_parts.commands.Add({.names = {"NextFileinSequence1"},
                          .caption = "Next File in Sequence",
                          .menu = Menu,
                          .run = [this] { goToFile(1); },
                          .enabled = possible});
    m_parts.commands.Add({.names = {"PreviousFileinSequence1"},
                          .caption = "Previous File in Sequence",
                          .menu = Menu,
                          .run = [this] { goToFile(-1); },
                          .enabled = possible});
    m_parts.commands.Add({.names = {"FirstImageinseries1"},
                          .caption = "First Image in Sequence",
                          .menu = Menu,
                          .key = Qt::Key_Home,
                          .run = [this] { m_parts.steps.Jump(m_parts.views.ActiveView(), 0); },
                          .enabled = possible});
    // The largest int stands for the last image, as the length of the series is not looked up
    // here.
    m_parts.commands.Add(
        {.names = {"LastImageinseries1"},
         .caption = "Last Image in Sequence",
         .menu = Menu,
         .key = Qt::Key_End,
         .run = [this] { m_parts.steps.Jump(m_parts.views.ActiveView(), std::numeric_limits<int>::max()); },
         .enabled = possible});
}

// Goes to another file of the series, past the other frames of this one.
void Navigation::goToFile(int direction) {
    TdView* view = m_parts.views.ActiveView();
    const std::shared_ptr<const SeriesFiles> files = view->Files();
    // A view without a series has no list, and the command then does nothing.
    if (!files) return;
    // Each frame has its own entry, so entries of the file now shown are passed over. With file A
    // at 0 to 2 and B at 3 to 5, going forward from 1 passes 2 and jumps to 3. Going back from 4
    // passes 3 and lands on 2, the last frame of A, not its first. At the end of the list nothing
    // happens.
    for (int at = view->LoadedImageNumber() + direction; at >= 0 && at < files->entries.size();
         at += direction)
        if (FrameKey::parse(files->entries[at].key).file != view->Filename()) {
            m_parts.steps.Jump(view, at);
            return;
        }
}

// --- series

void Navigation::addSeriesCommands() {
    // Both helpers return a lambda for one direction. It copies the direction, since the command
    // runs long after the helper has returned.
    const auto step = [this](int direction) {
        return [this, direction] { m_parts.steps.StepSeries(m_parts.views.ActiveView(), direction); };
    };
    const auto possible = [this](int direction) {
        return
            [this, direction] { return m_parts.steps.HasNeighbour(m_parts.views.ActiveView(), direction); };
    };
    m_parts.commands.Add({.names = {"NextSeries1", "NextSeriesBtn"},
                          .caption = "Next Sequence",
                          .icon = "next",
                          .menu = Menu,
                          .key = Qt::Key_Right,
                          .run = step(1),
                          .enabled = possible(1),
                          .shortCaption = "Next Ser."});
    m_parts.commands.Add({.names = {"PreviousSequence1", "PreviousSeriesBtn"},
                          .caption = "Previous Sequence",
                          .icon = "previous",
                          .menu = Menu,
                          .key = Qt::Key_Left,
                          .run = step(-1),
                          .enabled = possible(-1),
                          .shortCaption = "Prev. Ser"});
    // Uses the test for a previous series: when none comes before the view's series, there is
    // nothing to go to.
    m_parts.commands.Add({.names = {"FirstSequence1"},
                          .caption = "First Sequence in Study",
                          .menu = Menu,
                          .run = [this] { goToSeries(false); },
                          .enabled = possible(-1)});
    m_parts.commands.Add({.names = {"LastSequence1"},
                          .caption = "Last Sequence in Study",
                          .menu = Menu,
                          .run = [this] { goToSeries(true); },
                          .enabled = possible(1)});
}

void Navigation::goToSeries(bool last) {
    TdView* view = m_parts.views.ActiveView();
    // Takes the study from the view's own place, not from the active index.
    QList<SeriesPlace> places =
        m_parts.studies.Places(m_parts.studies.IndexOf(m_parts.placement.PlaceOf(view).studyUid));
    if (last) std::reverse(places.begin(), places.end());
    // Stops at the first place that can be loaded. With three places and last set, the order is 3,
    // 2, 1, so a series that fails to load gives way to its neighbour.
    for (const SeriesPlace& place : places)
        if (m_parts.placement.LoadSeriesIntoView(view, place)) return;
}

// --- studies and patients

void Navigation::goToPatient(int direction) {
    // Needs a browser. The pointer is tested by the enabled function of the two patient commands,
    // not here, so another caller must test it first.
    if (!m_parts.hosts.browser->OpenNeighbour(direction))
        TellQuietly(&m_parts.views, m_parts.active.View(),
                    TNyLocalize::Localize("NoFurtherStudy", "There is no further study in the list."));
}

void Navigation::addStudyCommands() {
    // The direction is both the sign of the step and the choice of names. Next comes first, so it
    // is added to the menu before Previous.
    for (const int direction : {1, -1}) {
        const bool next = direction > 0;
        m_parts.commands.Add(
            {.names = {next ? "NextStudy1" : "PreviousStudy1"},
             .caption = next ? "Next Study" : "Previous Study",
             .menu = Menu,
             .run = [this,
                     direction] { m_parts.display.ShowStudy(m_parts.studies.ActiveIndex() + direction); },
             .enabled =
                 [this, direction] {
                     const int index = m_parts.studies.ActiveIndex() + direction;
                     // The active index is tested by itself, too: were it -1, the next index would
                     // be 0 and pass the other tests. With three studies and index 2 active, next
                     // gives 3, which is not below 3, and the command is off.
                     return m_parts.studies.ActiveIndex() >= 0 && index >= 0 &&
                            index < m_parts.studies.Count();
                 }});
    }
    for (const int direction : {1, -1}) {
        const bool next = direction > 0;
        m_parts.commands.Add({.names = next ? QStringList{"NextPatientinList1", "NextPatientBtn"}
                                            : QStringList{"PreviousPatientinList1", "PreviousPatientBtn"},
                              .caption = next ? "Next Patient in List" : "Previous Patient in List",
                              .icon = next ? "last" : "first",
                              .menu = Menu,
                              .key = QKeySequence(next ? "Ctrl+Right" : "Ctrl+Left"),
                              .run = [this, direction] { goToPatient(direction); },
                              .enabled = [this] { return m_parts.hosts.browser != nullptr; },
                              .shortCaption = next ? "Next Pat." : "Prev. Pat"});
    }
}
