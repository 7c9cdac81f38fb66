#include "viewer/StudyDisplay.h"

#include <QApplication>
#include <QEvent>

#include "core/Config.h"
#include "database/Archive.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "picture/PatientMix.h"
#include "ui/Busy.h"
#include "ui/NyForm.h"
#include "ui/controls/SidePanel.h"
#include "ui/language/Language.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyLoader.h"
#include "viewer/ViewPool.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/hanging/HangingProtocols.h"
#include "viewer/hosts.h"
#include "viewer/reading/SideBarModes.h"
#include "viewer/reading/ToolSet.h"

namespace {

constexpr int defaultInterval = 5000, whileRetrieving = 2000;  // ms between two searches for new images

TCustomSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
}

// The side bar's mode for all studies. "Sync" belongs to one study, and "Scope" only opens a menu. Earlier
// versions stored them here, too.
int storedMode() {
    const int mode = settings().LeftToolBarIndex;
    return mode == SideBarModes::Sync || mode == SideBarModes::Scope ? SideBarModes::Lines : mode;
}

}  // namespace

StudyDisplay::StudyDisplay(const ViewerParts& parts, StudyLoader& loader)
    : m_parts(parts), m_loader(loader), m_grids(parts.views, parts.placement, parts.studies) {
    connect(&UpdateTimer, &QTimer::timeout, this, &StudyDisplay::UpdateTimerTimer);
    connect(&loader, &StudyLoader::Loaded, this, &StudyDisplay::loaded);
    connect(&parts.placement, &SeriesPlacement::MainStudyChanged, &loader, &StudyLoader::CompareWith);
    connect(&parts.placement, &SeriesPlacement::SecondStudyLeaves, this, [this] {
        if (FAutoTileActivated) m_grids.KeepSecond();
    });
    connect(&parts.hanging, &HangingProtocols::ModeWanted, this, &StudyDisplay::showMode);
    connect(&parts.sideBar, &TSidePanel::OnButtonSelect, this, [](int mode) {
        if (mode != SideBarModes::Sync) settings().LeftToolBarIndex = mode;
    });
    connect(&parts.hanging, &HangingProtocols::AlternativeChosen, this, &StudyDisplay::chooseAlternative);
}

void StudyDisplay::resetViews() {
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    m_parts.hanging.Forget();
    for (TdView* view : m_parts.views.Views()) view->FAutoContrast = m_parts.data.autoContrast;
    m_parts.tools.Choose(MouseTool::Stack);
}

void StudyDisplay::Show() {
    m_grids.Clear();
    m_modes.clear();
    m_beside.clear();
    beginAnew();
}

void StudyDisplay::ShowAnew() {
    m_grids.KeepSecond();
    m_grids.Forget(mainStudy());
    beginAnew();
}

void StudyDisplay::beginAnew() {
    unhang();
    UpdateTimerTimer();
}

void StudyDisplay::unhang() {
    FAutoTileActivated = false;
    resetViews();
    for (TdcmPRObj* state : statesOfMainStudy()) state->ForgetProtocol();
}

QString StudyDisplay::mainStudy() const {
    return m_parts.placement.MainStudy();
}

void StudyDisplay::ShowStudy(int index) {
    const QString studyUid = m_parts.studies.StudyUid(index);
    if (studyUid.isEmpty()) return;
    if (studyUid == mainStudy())
        frameMainStudy();
    else
        changeStudy(studyUid);
    NotifyRisStudyOpen();
}

// Makes a view of the main study active. When the reader has filled the grid with other studies, the active
// view gets the first series of the main study.
void StudyDisplay::frameMainStudy() {
    if (m_parts.placement.Frame(mainStudy())) return;
    const QList<SeriesPlace> series = m_parts.studies.PlacesToLayOut(m_parts.studies.IndexOf(mainStudy()));
    if (!series.isEmpty()) m_parts.placement.LoadSeriesIntoView(m_parts.views.ActiveView(), series.first());
}

void StudyDisplay::changeStudy(const QString& studyUid) {
    SeriesPlacement& placement = m_parts.placement;
    if (FAutoTileActivated) m_grids.Keep();
    m_parts.hanging.Keep();
    emit TabLeaves();
    const int mode = modeFor(studyUid);
    m_wish = {};
    placement.SetSecondStudy(studyBeside(studyUid));
    placement.SetMainStudy(studyUid);
    FAutoTileActivated = false;
    resetViews();
    m_parts.studies.SetActiveIndex(m_parts.studies.IndexOf(studyUid));
    if (m_grids.Has(studyUid)) {
        m_parts.sideBar.SetToolbarMode(mode);  // couples and releases nothing, since the views are empty
        bringBack();
        // "Off" that was chosen in another tab holds here, too.
        if (mode != SideBarModes::Off || m_modes.value(studyUid) == mode) emit TabIsBack();
    }
    UpdateTimerTimer();
}

// The second study for when `studyUid` becomes the main one. Call while the former study is the main one.
QString StudyDisplay::studyBeside(const QString& studyUid) {
    const StudyModel& studies = m_parts.studies;
    const SeriesPlacement& placement = m_parts.placement;
    const QString before = mainStudy(), second = placement.SecondStudy();
    if (placement.HasRoomBeside())
        m_beside.remove(before);  // a prior study that comes meanwhile may stand there
    else
        m_beside.insert(before, second);
    if (second == studyUid) return before;  // the two change places
    const auto study = [&](const QString& uid) { return studies.Study(studies.IndexOf(uid)); };
    if (IsSamePatient(study(second), study(studyUid))) return second;
    // A prior study leaves with its patient, and one of the next patient takes its place.
    const bool hasPlace =
        !second.isEmpty() || (m_parts.views.DualMonitor() && !placement.SecondStudyWasClosed);
    return m_beside.value(studyUid, hasPlace ? studies.OtherStudyOfPatient(studyUid) : QString());
}

// The mode of the side bar for the study that becomes the main one. "Sync" stays with the study that is left.
int StudyDisplay::modeFor(const QString& studyUid) {
    const int mode = m_parts.sideBar.ToolbarMode();
    if (studyUid == mainStudy()) return mode;
    m_modes.insert(mainStudy(), mode);
    const int stored = storedMode();
    return m_modes.value(studyUid, stored) == SideBarModes::Sync ? int(SideBarModes::Sync) : stored;
}

void StudyDisplay::bringBack() {
    SeriesPlacement& placement = m_parts.placement;
    FAutoTileActivated = placement.IsPlaced = true;
    m_parts.views.SetNotice({});
    applyStoredScope();
    m_parts.hanging.BringBack();
    m_grids.BringBack(mainStudy(), 1);
    if (m_parts.views.DualMonitor() && !placement.HasMainStudyBoth()) showSecondStudy();
    // Views that a protocol leaves empty are not filled, except while images arrive.
    placement.IsPlaced = !m_parts.hanging.PlacesSeries() || IsArriving(mainStudy());
    frameMainStudy();
}

void StudyDisplay::showSecondStudy() {
    const QString second = m_parts.placement.SecondStudy();
    if (m_grids.Has(second))
        m_grids.BringBack(second, 2);
    else
        m_parts.placement.OpenSecondStudy(second);
}

// --- when the second monitor goes or comes back

void StudyDisplay::SetDualMonitor(bool on) {
    if (m_parts.views.DualMonitor() == on) return;
    if (!FAutoTileActivated) return m_parts.views.SetDualMonitor(on);
    on ? spread() : gather();
    m_parts.sideBar.SetToolbarMode(m_parts.sideBar.ToolbarMode());  // also for the series that have moved
}

void StudyDisplay::gather() {
    ViewPool& views = m_parts.views;
    const int half = views.MonitorOf(views.ActiveView());
    const qsizetype framed = views.ViewsOf(half).indexOf(views.ActiveView());
    const QString second = m_parts.placement.SecondStudy();
    m_grids.KeepPair();
    m_pair = {mainStudy(), second};
    if (m_parts.placement.HasMainStudyBoth()) return gatherStudy();
    views.SetDualMonitor(false);
    if (half == 2) changeStudy(second);
    views.SetActiveView(views.ViewsOf(1)[framed]);
}

// Puts the series of both monitors into one grid.
void StudyDisplay::gatherStudy() {
    ViewPool& views = m_parts.views;
    SeriesPlacement& placement = m_parts.placement;
    struct Shown {
        SeriesPlace place;
        FrameKey image;
        QPoint tiles;
    };
    QList<Shown> all;
    qsizetype framed = 0;
    for (const TdView* view : views.VisibleViews()) {
        if (placement.PlaceOf(view).IsEmpty()) continue;
        if (view == views.ActiveView()) framed = all.size();
        all << Shown{placement.PlaceOf(view), view->Key(), view->GetTiling()};
    }
    views.SetDualMonitor(false);
    views.ClearMonitorViews(1);
    views.SetGrid(1, placement.GetAutoSplitLayout(1, int(all.size())));
    const QList<TdView*> places = views.VisibleViews(1);
    for (int i = 0; i < std::min(all.size(), places.size()); ++i) {
        const int image = m_parts.studies.Files(all[i].place)->indexOf(all[i].image);
        placement.LoadSeriesIntoView(places[i], all[i].place, image);
        places[i]->SetTiling(all[i].tiles.x(), all[i].tiles.y());
        places[i]->DisableTileViewFrames();
    }
    views.SetActiveView(places.value(framed, places.first()));
}

void StudyDisplay::spread() {
    ViewPool& views = m_parts.views;
    SeriesPlacement& placement = m_parts.placement;
    const auto [main, second] = std::exchange(m_pair, {});
    const QString framed = placement.PlaceOf(views.ActiveView()).studyUid;
    const std::pair now(mainStudy(), placement.SecondStudy());
    // `main` was the main study before a monitor went. If it gets both monitors again, it hides the study
    // that is the main one now.
    const bool wouldHide = now.first != main && m_grids.NeedsBoth(main);
    const bool isSamePair = now == std::pair(main, second) || now == std::pair(second, main);
    if (main.isEmpty() || !isSamePair || wouldHide) {
        views.SetDualMonitor(true);
        const QString beside = placement.StudyToStandBeside();
        return beside.isEmpty() ? placement.AutoLoadSeries(2) : placement.OpenSecondStudy(beside);
    }
    m_grids.Keep();
    m_parts.hanging.Keep();
    emit TabLeaves();
    const int mode = modeFor(main);
    placement.SetSecondStudy(second);
    placement.SetMainStudy(main);
    resetViews();
    views.SetDualMonitor(true);
    m_grids.TakePair();
    bringBack();
    m_parts.sideBar.SetToolbarMode(mode);
    placement.Frame(framed);
}

void StudyDisplay::NotifyRisStudyOpen() {
    const StudyModel& studies = m_parts.studies;
    if (m_parts.hosts.ris && studies.Count() > 0)
        m_parts.hosts.ris->CallStudyOpen(studies.Study(studies.ActiveIndex()));
}

void StudyDisplay::Stop() {
    UpdateTimer.stop();
    m_parts.views.SetNotice({});
    FAutoTileActivated = false;
    resetViews();
}

// Starts or stops the search for new images. It begins only after the present event, since a film also ends
// when its view is emptied, while other views still show the former study.
void StudyDisplay::SetTimersEnabled(bool on) {
    if (on)
        UpdateTimer.start(0);
    else
        UpdateTimer.stop();
}

QString StudyDisplay::reasonForNoImages() const {
    const bool isOnDisc = !m_parts.studies.Source(m_parts.studies.IndexOf(mainStudy()))->CanStore();
    return (isOnDisc || Archive::Instance().NumberOfFiles(mainStudy()) > 0) && !IsArriving(mainStudy())
               ? TNyLocalize::Localize("NothingToShow", "This study holds nothing that can be shown here.")
               : TNyLocalize::Localize("NoImagesYet", "No images of this study have arrived yet.");
}

void StudyDisplay::UpdateTimerTimer() {
    const int main = m_parts.studies.IndexOf(mainStudy());
    if (main < 0) return UpdateTimer.stop();
    const bool retrieving = TDcmNetThreadHandler::Instance().RunningRetrieve() != nullptr;
    UpdateTimer.start(retrieving ? whileRetrieving : defaultInterval);
    if (FAutoTileActivated && UserIsBusy()) return;  // an update would disturb the reader
    for (int index = 0; index < m_parts.studies.Count(); ++index) m_parts.studies.Refresh(index);
    if (m_isMatchedAtTheEnd && (!IsArriving(mainStudy()) || m_parts.hanging.KnowsAllSeries())) {
        if (m_parts.hanging.HasBetterOne())
            unhang();
        else if (m_parts.hanging.KnowsAllSeries())
            matchAtTheEnd(false);
    }
    if (FAutoTileActivated) return;  // the layout stays, even when the study has been deleted
    const bool isEmpty = m_parts.studies.Series(main).isEmpty();
    m_parts.views.SetNotice(isEmpty ? reasonForNoImages() : QString());
    if (isEmpty) return;
    if (m_loader.IsLoaded(mainStudy()))
        layOut();
    else
        m_loader.Load(mainStudy());
}

void StudyDisplay::loaded(const QString& studyUid) {
    if (studyUid == mainStudy() && !FAutoTileActivated) layOut();
}

// Applies the scope that the stored states agree on. It has priority over the scope of a protocol.
void StudyDisplay::applyStoredScope() {
    const QString studyUid = mainStudy();
    const int scope = m_loader.ScopeOf(studyUid);
    m_parts.hanging.FSkipScopeChange = scope >= 0;
    if (scope < 0) return;
    ViewChoice choice = m_parts.viewCommands.Own();
    choice.scope = scope;
    m_parts.viewCommands.Rule(studyUid, choice);
}

// Applies the `wanted` grid, otherwise the grid of the settings. A `wanted` grid does not replace the
// reader's own in the settings.
void StudyDisplay::applyGrid(const std::optional<QPoint>& wanted) {
    if (wanted) {
        const QPoint own = settings().CurrentMonitor1Split;
        m_parts.placement.SetSplitView(wanted->x(), wanted->y(), 1);
        settings().CurrentMonitor1Split = own;
    } else if (settings().AutoTileViews) {
        m_parts.placement.ApplyAutoSplitLayout();
    } else {
        m_parts.placement.RestoreMonitorSplits();
    }
}

void StudyDisplay::layOut() {
    FAutoTileActivated = true;
    m_parts.hanging.Forget();
    applyStoredScope();
    if (const QString beside = m_parts.placement.StudyToStandBeside(); !beside.isEmpty())
        m_parts.placement.SetSecondStudy(beside);
    const bool applied = m_parts.hanging.ApplyHangingProtocol();
    matchAtTheEnd(!m_parts.hanging.KnowsAllSeries());
    Wish wish = std::exchange(m_wish, {});
    if (!wish.studies.contains(mainStudy())) wish = {};
    if (!applied) {
        applyGrid(wish.grid);
        m_parts.placement.IsPlaced = true;
        m_parts.placement.AutoLoadSeries(1);
        if (m_parts.views.DualMonitor()) m_parts.placement.AutoLoadSeries(2);
        showMode(wish.mode.value_or(storedMode()));
    }
    if (m_parts.views.DualMonitor() && m_grids.Has(m_parts.placement.SecondStudy())) {
        m_parts.views.ClearMonitorViews(2);  // makes room for what showSecondStudy restores
        showSecondStudy();
        frameMainStudy();
        m_parts.sideBar.SetToolbarMode(m_parts.sideBar.ToolbarMode());  // also for the second study
    }
    emit LaidOut();
}

void StudyDisplay::showMode(int mode) {
    // Series that arrive later would not be coupled.
    if (mode == SideBarModes::Sync && IsArriving(mainStudy())) mode = SideBarModes::Off;
    m_parts.sideBar.SetToolbarMode(mode);
}

// Sets whether the protocol is looked for again when all series are there. This is switched off when the
// reader uses the window.
void StudyDisplay::matchAtTheEnd(bool wanted) {
    if (wanted == m_isMatchedAtTheEnd) return;
    m_isMatchedAtTheEnd = wanted;
    if (wanted)
        qApp->installEventFilter(this);
    else
        qApp->removeEventFilter(this);
}

bool StudyDisplay::eventFilter(QObject* watched, QEvent* event) {
    const bool isTouch = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress ||
                         event->type() == QEvent::Wheel;
    const auto* widget = isTouch ? qobject_cast<QWidget*>(watched) : nullptr;
    if (widget && widget->window() == &m_parts.window) matchAtTheEnd(false);
    return false;
}

QList<TdcmPRObj*> StudyDisplay::statesOfMainStudy() const {
    QList<TdcmPRObj*> states;
    for (const SeriesDescription& series : m_parts.studies.Series(m_parts.studies.IndexOf(mainStudy())))
        if (TdcmPRObj* state = m_parts.data.presentations.GetPRObj(series.uid)) states << state;
    return states;
}

void StudyDisplay::chooseAlternative(int protocolIndex) {
    constexpr PRGroups hung = PRGroup::Area | PRGroup::Window | PRGroup::Turn;
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    for (TdcmPRObj* state : statesOfMainStudy()) {
        state->Clear(hung);
        state->Changed &= ~hung;  // the reader did not clear these values, so stored files keep them
    }
    if (!m_parts.hanging.ApplyHangingProtocol(protocolIndex)) ShowAnew();  // the last protocol was deleted
}

void StudyDisplay::RefreshAutoLayoutForMultiSequence(bool force) {
    if (force)
        Show();
    else
        UpdateTimerTimer();
}
