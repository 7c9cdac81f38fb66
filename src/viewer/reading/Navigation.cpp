#include "viewer/reading/Navigation.h"

#include <algorithm>
#include <limits>

#include "core/Config.h"
#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerParts.h"
#include "viewer/hosts.h"
#include "viewer/reading/ImageSteps.h"

namespace {
const QString Menu = QStringLiteral("Navigation1");
}

Navigation::Navigation(CommandTable& commands, ViewPool& views, StudyModel& studies,
                       SeriesPlacement& placement, ImageSteps& steps, const ViewerHosts& hosts)
    : commands(commands), views(views), studies(studies), placement(placement), steps(steps), hosts(hosts) {
    addImageCommands();
    commands.AddSeparator(Menu);
    addSeriesCommands();
    commands.AddSeparator(Menu);
    addStudyCommands();
}

TdView* Navigation::SteppedView(TdView* view) const {
    const bool follows = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->ScrollViewUnderMouse;
    return follows && view && !view->Filename().isEmpty() ? view : views.ActiveView();
}

TdView* Navigation::SteppedView() const {
    return SteppedView(pointed && pointed->underMouse() ? pointed : nullptr);
}

bool Navigation::hasImage() const {
    return !views.ActiveView()->Filename().isEmpty();
}

// --- images

void Navigation::addImageCommands() {
    const auto possible = [this] { return hasImage(); };
    commands.Add({.names = {"NextImage1", "NextImgBtn"},
                  .caption = "Next Image",
                  .icon = "arrow-down",
                  .menu = Menu,
                  .key = Qt::Key_Down,
                  .run = [this] { steps.Step(SteppedView(), 1); },
                  .enabled = possible,
                  .shortCaption = "Next"});
    commands.Add({.names = {"PreviousImage1", "PrevImgBtn"},
                  .caption = "Previous Image",
                  .icon = "arrow-up",
                  .menu = Menu,
                  .key = Qt::Key_Up,
                  .run = [this] { steps.Step(SteppedView(), -1); },
                  .enabled = possible,
                  .shortCaption = "Previous"});
    commands.Add({.names = {"NextFileinSequence1"},
                  .caption = "Next File in Sequence",
                  .menu = Menu,
                  .run = [this] { goToFile(1); },
                  .enabled = possible});
    commands.Add({.names = {"PreviousFileinSequence1"},
                  .caption = "Previous File in Sequence",
                  .menu = Menu,
                  .run = [this] { goToFile(-1); },
                  .enabled = possible});
    commands.Add({.names = {"FirstImageinseries1"},
                  .caption = "First Image in Sequence",
                  .menu = Menu,
                  .key = Qt::Key_Home,
                  .run = [this] { steps.Jump(views.ActiveView(), 0); },
                  .enabled = possible});
    commands.Add({.names = {"LastImageinseries1"},
                  .caption = "Last Image in Sequence",
                  .menu = Menu,
                  .key = Qt::Key_End,
                  .run = [this] { steps.Jump(views.ActiveView(), std::numeric_limits<int>::max()); },
                  .enabled = possible});
}

// Over the frames of a file that has several.
void Navigation::goToFile(int direction) {
    TdView* view = views.ActiveView();
    const std::shared_ptr<const SeriesFiles> files = view->Files();
    if (!files) return;
    for (int at = view->LoadedImageNumber() + direction; at >= 0 && at < files->entries.size();
         at += direction)
        if (FrameKey::parse(files->entries[at].key).file != view->Filename()) {
            steps.Jump(view, at);
            return;
        }
}

// --- series

void Navigation::addSeriesCommands() {
    const auto step = [this](int direction) {
        return [this, direction] { steps.StepSeries(views.ActiveView(), direction); };
    };
    const auto possible = [this](int direction) {
        return [this, direction] { return steps.HasNeighbour(views.ActiveView(), direction); };
    };
    commands.Add({.names = {"NextSeries1", "NextSeriesBtn"},
                  .caption = "Next Sequence",
                  .icon = "next",
                  .menu = Menu,
                  .key = Qt::Key_Right,
                  .run = step(1),
                  .enabled = possible(1),
                  .shortCaption = "Next Ser."});
    commands.Add({.names = {"PreviousSequence1", "PreviousSeriesBtn"},
                  .caption = "Previous Sequence",
                  .icon = "previous",
                  .menu = Menu,
                  .key = Qt::Key_Left,
                  .run = step(-1),
                  .enabled = possible(-1),
                  .shortCaption = "Prev. Ser"});
    commands.Add({.names = {"FirstSequence1"},
                  .caption = "First Sequence in Study",
                  .menu = Menu,
                  .run = [this] { goToSeries(false); },
                  .enabled = possible(-1)});
    commands.Add({.names = {"LastSequence1"},
                  .caption = "Last Sequence in Study",
                  .menu = Menu,
                  .run = [this] { goToSeries(true); },
                  .enabled = possible(1)});
}

void Navigation::goToSeries(bool last) {
    TdView* view = views.ActiveView();
    QList<SeriesPlace> places = studies.Places(studies.IndexOf(placement.PlaceOf(view).studyUid));
    if (last) std::reverse(places.begin(), places.end());
    for (const SeriesPlace& place : places)
        if (placement.LoadSeriesIntoView(view, place)) return;
}

// --- studies and patients

void Navigation::addStudyCommands() {
    for (const int direction : {1, -1}) {
        const bool next = direction > 0;
        commands.Add({.names = {next ? "NextStudy1" : "PreviousStudy1"},
                      .caption = next ? "Next Study" : "Previous Study",
                      .menu = Menu,
                      .run = [this, direction] { emit StudyWanted(studies.ActiveIndex() + direction); },
                      .enabled =
                          [this, direction] {
                              const int index = studies.ActiveIndex() + direction;
                              return studies.ActiveIndex() >= 0 && index >= 0 && index < studies.Count();
                          }});
    }
    for (const int direction : {1, -1}) {
        const bool next = direction > 0;
        commands.Add({.names = next ? QStringList{"NextPatientinList1", "NextPatientBtn"}
                                    : QStringList{"PreviousPatientinList1", "PreviousPatientBtn"},
                      .caption = next ? "Next Patient in List" : "Previous Patient in List",
                      .icon = next ? "last" : "first",
                      .menu = Menu,
                      .run = [this, direction] { hosts.browser->OpenNeighbour(direction); },
                      .enabled = [this] { return hosts.browser != nullptr; },
                      .shortCaption = next ? "Next Pat." : "Prev. Pat"});
    }
}
