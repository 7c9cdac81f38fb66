/*
 * Builds the diagnostic window out of separate parts and passes the calls of other windows on to
 * them. The constructor makes the top menus first, then the parts, their connections and the
 * layout. The parts work on one shared list of studies, one set of reading data and one pool of
 * views. A fresh opening offers to keep new objects, clears the old studies, shows the window and
 * only then fills it, while appended studies skip the clearing. Closing asks its questions first,
 * then hides the window and empties the parts for the next opening.
 */
#include "viewer/ViewerForm.h"

#include <QCloseEvent>
#include <QVBoxLayout>

#include "core/Config.h"
#include "core/Logger.h"
#include "imageview/Cursors.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "imageview/ViewSetup.h"
#include "network/DcmNetThreadHandler.h"
#include "platform/Folders.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/controls/SidePanel.h"
#include "ui/controls/ThumbDrag.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/CreatedObjects.h"
#include "viewer/Features.h"
#include "viewer/LayoutCommands.h"
#include "viewer/MenuOrder.h"
#include "viewer/ReadersWork.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/StudyDisplay.h"
#include "viewer/StudyLoader.h"
#include "viewer/StudyTabs.h"
#include "viewer/ThumbnailPanel.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerFrame.h"
#include "viewer/ViewerMenus.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/hanging/HangingProtocols.h"
#include "viewer/hosts.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/ToolSet.h"

// The parts in the order of their dependence: each uses only those above it, and is destroyed before them.
struct TViewerForm::Private {
    explicit Private(TViewerForm& form);

    // Holds null pointers until SetHosts is called, so each use has to test them.
    ViewerHosts hosts;
    ReadingData data;
    StudyModel studies;
    ReadersWork work;
    CreatedObjects created;

    // These five are plain pointers because Qt parents own them: the frame belongs to the form,
    // the others join the frame in BuildWindow. The form's children are deleted after m_d, so the
    // pointers stay valid while the parts below are destroyed.
    ViewerFrame* frame;
    StudyTabs* TabControl;
    TSidePanel* LeftBar;
    TNyToolPanel* NyToolPanel;
    ThumbnailPanel* fpSeriesThumb;
    // Owned here although the frame becomes its Qt parent. It is destroyed with m_d, before the
    // form deletes its children, and a deleted widget leaves its parent's list, so it is not
    // deleted twice.
    std::unique_ptr<ViewPool> views;

    ActiveView active;
    SeriesPlacement placement;
    SeriesThumbnails thumbnails;
    ToolSet tools;
    ImageSteps steps;
    ViewCommands viewCommands;
    StudyLoader loader;

    const ViewerParts parts;  // refers to the next two members, which are constructed with it
    HangingProtocols hanging;
    StudyDisplay display;
    LayoutCommands layout;
    // Stands last because the features may use every part above, and so they are also the first to
    // be destroyed.
    const std::vector<std::unique_ptr<QObject>> features;
};

// While this runs, the form's m_d is still null. Nothing that is constructed here may call a
// method of the form that goes through m_d; Commands() works because it belongs to the base class.
TViewerForm::Private::Private(TViewerForm& form)
    : work(studies, data),
      created(form, studies),
      frame(new ViewerFrame(&form)),
      TabControl(new StudyTabs(studies)),
      LeftBar(new TSidePanel),
      NyToolPanel(new TNyToolPanel),
      fpSeriesThumb(new ThumbnailPanel(studies)),
      views(std::make_unique<ViewPool>()),
      active(*views),
      placement(*views, studies),
      thumbnails(*fpSeriesThumb->SeriesScrollBox, *fpSeriesThumb->SeriesScrollBox2, studies, *views,
                 placement),
      tools(*form.Commands(), *views, form),
      steps(*views, studies, placement),
      viewCommands(*form.Commands(), *views, studies, placement, data),
      loader(studies, data, work, *views),
      parts{form,    *form.Commands(), data,     studies, work,  *views, active,       placement, thumbnails,
            created, *NyToolPanel,     *LeftBar, hosts,   tools, steps,  viewCommands, hanging,   display},
      hanging(parts),
      display(parts, loader),
      layout(parts, *frame, *fpSeriesThumb),
      features(MakeFeatures(parts)) {
    // The panel is made before the placement, so it can't get it in its constructor.
    fpSeriesThumb->SetPlacement(placement);
}

TViewerForm::TViewerForm(QWidget* AOwner) : TNyForm(AOwner) {
    setObjectName("ViewerForm");
    Commands()->SetKeys(CommandTable::Keys::Shown);
    // Has to come before the parts, because the features are made with them and name these menus
    // for their commands.
    AddTopMenus(*Commands());
    m_d = std::make_unique<Private>(*this);
    ConnectParts();
    BuildWindow();
    // Needs the parts, since it also renews the study tabs.
    UpdateLanguage();
    FormCreate();
}

TViewerForm::~TViewerForm() = default;

void TViewerForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->ViewerForm;
}

// Keeps the window's place on one monitor only: over two monitors the window always covers both.
void TViewerForm::SaveFormSizePos() {
    if (!m_d->views->DualMonitor()) TNyForm::SaveFormSizePos();
}

// A visible window over two monitors is laid out again by the layout part, because SaveFormSizePos
// stores no place for that state. Otherwise the stored place is used.
void TViewerForm::RestoreFormSizePos() {
    if (isVisible() && m_d->views->DualMonitor())
        m_d->layout.ShowWindow();
    else
        TNyForm::RestoreFormSizePos();
}

void TViewerForm::ConnectParts() {
    connect(&m_d->studies, &StudyModel::StudyAdded, this, [this](int index) {
        m_d->loader.Load(m_d->studies.StudyUid(index));
        m_d->TabControl->Blink(m_d->studies.StudyUid(index));
    });
    connect(m_d->TabControl, &StudyTabs::StudyClicked, &m_d->display, &StudyDisplay::ShowStudy);
    connect(m_d->fpSeriesThumb, &ThumbnailPanel::StudyWanted, &m_d->display, &StudyDisplay::ShowStudy);
    // A dropped thumbnail carries only identifiers. They are turned into a study index and then
    // into a place, and a drop that the placement refuses changes nothing, not even the active
    // view.
    connect(m_d->views.get(), &ViewPool::SeriesDropped, this, [this](TdView* view, const ThumbDrag& series) {
        const int study = m_d->studies.IndexOf(series.StudyInstanceUID);
        const SeriesPlace place = m_d->studies.PlaceOf(study, series.ThumbID);
        if (!m_d->placement.MayStandIn(view, place)) return;
        // The view becomes active before the series is loaded into it.
        m_d->views->SetActiveView(view);
        m_d->placement.LoadSeriesIntoView(view, place);
    });
    // Connects the views that the pool holds at this moment. A view that is made later would not
    // get these two connections.
    for (TdView* view : m_d->views->Views()) {
        connect(view, &TdView::OnDblClick, this, [this, view] { m_d->placement.ToggleSplitView(view); });
        connect(view, &TdView::OnLockSidebars, m_d->frame, &ViewerFrame::SetSidebarsAreLocked);
    }
    connect(&m_d->display, &StudyDisplay::LaidOut, this, [this] {
        if (ProfilingIsOn()) GetLogger()->Log(LOG_BASIC, "PROFILING > Viewer is shown");
    });
}

void TViewerForm::BuildWindow() {
    // The features have added their commands while the parts were made. The window's own commands
    // must follow before the menus are arranged and the header is filled, and before Find looks
    // for CloseBtn.
    AddWindowCommands(m_d->parts);
    ArrangeMenus(*Commands());
    AddToolButtons(*Commands(), *m_d->NyToolPanel);
    m_d->fpSeriesThumb->SetQueryCommand(Commands()->Find("btnShowPSM"));
    m_d->NyToolPanel->AddEndButton(Commands()->Find("CloseBtn"));
    m_d->NyToolPanel->UpdateNyToolPanel(GetInfo()->CommonAppDataDir() + "DefaultTools.ini",
                                        Folders::isDiscEdition());

    // The order must be that of ViewerFrame::Parts: header, side, views, thumbs, bottom. All five
    // are plain widgets there, so the compiler does not notice two that are swapped.
    m_d->frame->SetParts({MakeViewerHeader(*Commands(), m_d->TabControl), m_d->LeftBar, m_d->views.get(),
                          m_d->fpSeriesThumb, m_d->NyToolPanel});
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->addWidget(m_d->frame);
    setMinimumSize(960, 520);
}

void TViewerForm::RestoreWindowState() {
    TNyForm::RestoreWindowState();
    m_d->layout.RestoreWindowState();
}

// With two monitors the base class stores nothing, but the layout part saves its own state in
// either case.
void TViewerForm::SaveWindowState() {
    if (!m_d->views->DualMonitor()) TNyForm::SaveWindowState();
    m_d->layout.SaveWindowState();
}

void TViewerForm::UpdateCompProperties() {
    const int size = GetInfo()->GetLocalSettings()->ToolButtonSize;
    m_d->LeftBar->SetButtonSize(size);
    m_d->NyToolPanel->SetButtonSize(size);
    // The setting is a text. One that is not a number gives 0.
    Cursors::SetSize(GetInfo()->GetLocalSettings()->ToolCursorSize.toInt());
    if (isVisible()) ApplyTextStyle(m_d->views->Views());
    // Another button size changes the size hints of both bars, from which the frame calculates all
    // places.
    m_d->frame->Arrange();
}

void TViewerForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    m_d->TabControl->UpdateStudyTabs();
    // The title tells the window apart from the study browser in the task bar.
    setWindowTitle(GetInfo()->GetApplicationName() + " - " + TNyLocalize::Localize("ViewerTitle", "Images"));
}

void TViewerForm::SetHosts(IStudyBrowser* browser, IRisNotifier* ris) {
    m_d->hosts = {browser, ris};
    // Without a browser, or when it names no manual file, the entry is hidden and not just
    // disabled.
    Commands()->Find("PellamVersion1")->setVisible(browser && !browser->ManualFile().isEmpty());
    UpdateLanguage();
    // The enabled state of the browser's commands depends on the hosts that were just set.
    Commands()->Refresh();
}

// --- opening

void TViewerForm::ShowStudies(const TArrStudyInfo& studies, bool append) {
    // Appending needs a visible window with at least one study. With `append` true but the window
    // hidden, this is false and the studies are opened afresh. MayLeaveStudies is not asked here,
    // so the caller has to do that first.
    const bool adds = append && isVisible() && m_d->studies.Count() > 0;
    if (!adds) {
        // Must precede ClearViewer, because the question concerns studies that are still on the
        // screen.
        CheckAddedFiles();
        ClearViewer();
    }
    BringToFront();  // before the layout, which needs the window's size
    m_d->views->setFocus();
    if (adds)
        AddStudiesToViewer(studies);
    else
        OpenStudies(studies);
}

void TViewerForm::BringToFront() {
    // Removes only the minimized flag, so a maximized window comes back maximized.
    setWindowState(windowState() & ~Qt::WindowMinimized);
    if (!isVisible()) m_d->layout.ShowWindow();
    raise();
    activateWindow();
}

void TViewerForm::OpenStudies(const TArrStudyInfo& studies) {
    GetLogger()->Log(LOG_DEBUG, "Viewer", "Viewer will be opened.");
    if (m_d->hosts.ris) m_d->hosts.ris->CallWindowControl(6);
    TDcmNetThreadHandler::Instance().DropWaitingPriorJobs();
    ApplyCacheSize(m_d->data);
    SetUpViews(m_d->views->Views(), m_d->data);
    m_d->studies.Open(studies);
    m_d->placement.SecondStudyWasClosed = false;
    // A study that is not here yet is a prior study that is being fetched for comparison, so it becomes the
    // second study.
    const auto isRemote = [](const TStudyInfo& study) {
        return !study.Local && study.Server != "Filesystem";
    };
    // The first study is left out of the search, as it is the one to compare with. With a single
    // study the count ends the test before cbegin() + 1 is formed. Of three studies with only the
    // third remote, the search succeeds and another study of the same patient becomes the second
    // one.
    if (m_d->studies.Count() > 1 && std::any_of(studies.cbegin() + 1, studies.cend(), isRemote))
        m_d->placement.SetSecondStudy(m_d->studies.OtherStudyOfPatient(m_d->placement.MainStudy()));
    m_d->display.Show();
    // Starts at 1: the study at index 0 is not requested here.
    for (int index = 1; index < m_d->studies.Count(); ++index) m_d->loader.Load(m_d->studies.StudyUid(index));
    m_d->display.NotifyRisStudyOpen();
}

void TViewerForm::AddStudiesToViewer(const TArrStudyInfo& studies) {
    const int before = m_d->studies.Count();
    const int last = m_d->studies.Add(studies);
    // With two studies open, `before` is 2. Adding one that is open at index 1 gives `last` 1, so
    // it is only shown again. A new one gets index 2 and goes on to the test below. A negative
    // index shows nothing.
    if (studies.size() == 1 && last >= 0 && last < before) return m_d->display.ShowStudy(last);
    // Only what was added comes onto the second monitor. What is a tab there already leaves today's images
    // alone.
    if (const QString beside = m_d->placement.StudyToStandBeside(); m_d->studies.IndexOf(beside) >= before)
        m_d->placement.OpenSecondStudy(beside);
}

bool TViewerForm::MayLeaveStudies(const QString& reason) {
    return m_d->work.Unfinished->MayEnd(reason);
}

bool TViewerForm::MayEndProgram() {
    // The second question is asked only when the first was answered with yes, and the new objects
    // are offered only when both allow the end.
    if (!MayLeaveStudies() || !m_d->work.MayEndProgram()) return false;
    CheckAddedFiles();
    return true;
}

bool TViewerForm::MayChange(const QStringList& studyUids) {
    if (!m_d->work.MayChange(studyUids)) return false;
    // Offers to send the reader's new objects before the correction, since their archive knows the old name.
    CheckAddedFiles();
    return true;
}

QStringList TViewerForm::StudiesWithNewFindings() const {
    return m_d->work.StudiesWithNewFindings();
}

void TViewerForm::DiscardFindings(const QStringList& seriesUids) {
    // The reader's work is kept in two places: here, and in the presentation objects that the loop
    // clears. A series without such an object is passed over.
    m_d->work.Discard(seriesUids);
    for (const QString& series : seriesUids)
        if (TdcmPRObj* state = m_d->data.presentations.GetPRObj(series)) {
            state->FLoadedFromFile = false;  // otherwise the removal would count as a change to be stored
            state->Clear(PRGroup::All);
        }
}

bool TViewerForm::HoldsStudies() const {
    return m_d->work.Unfinished->IsThere();
}

// Asks nothing, so questions about reports and new objects must come before. The display and the
// loader are stopped first, so that neither goes on with studies that are about to leave the list.
void TViewerForm::ClearViewer() {
    m_d->display.Stop();
    m_d->loader.Forget();
    m_d->placement.SetSecondStudy({});
    m_d->studies.Clear();
    m_d->thumbnails.Clear();
}

void TViewerForm::closeEvent(QCloseEvent* event) {
    // A refused close leaves the window and its studies as they were. Nothing has been changed up
    // to this point.
    if (!MayLeaveStudies()) return event->ignore();
    CheckAddedFiles();
    event->accept();
    // Hidden before it is cleared, so the reader does not watch the views being emptied.
    hide();
    GetLogger()->Log(LOG_DEBUG, "Viewer", "Viewer will be closed.");
    ClearViewer();
    TDcmNetThreadHandler::Instance().DropWaitingPriorJobs();
    if (m_d->hosts.browser) {
        m_d->hosts.browser->ClearFocusedStudy();
        m_d->hosts.browser->UncheckAllStudiesAndUpdateFlags();
    }
    if (m_d->hosts.ris) m_d->hosts.ris->CallWindowControl(4);
    // Comes last: receivers find the window hidden and the studies cleared.
    emit Closed();
}

// --- for other windows

bool TViewerForm::ShowsStudy(const QString& studyUid) const {
    return isVisible() && m_d->studies.IndexOf(studyUid) >= 0;
}

void TViewerForm::MarkStudyLocal(const QString& studyUid) {
    m_d->studies.MarkStudyLocal(studyUid);
    // The tabs are renewed here because the state of the study has just changed.
    m_d->TabControl->UpdateStudyTabs();
}

void TViewerForm::UpdateTimerTimer() {
    m_d->display.UpdateTimerTimer();
}

void TViewerForm::RefreshAutoLayoutForMultiSequence(bool Force) {
    m_d->display.RefreshAutoLayoutForMultiSequence(Force);
}

void TViewerForm::CheckAddedFiles() {
    m_d->created.CheckAddedFiles();
}

const ViewerParts& TViewerForm::Parts() const {
    return m_d->parts;
}

TdView* TViewerForm::GetActViewer() const {
    return m_d->views->ActiveView();
}

// Goes through the views in the order of the pool. Empty views are passed over before the studies
// are compared, and the caller must expect null.
TdView* TViewerForm::GetFirstdViewOfActTab() const {
    for (TdView* view : m_d->views->Views())
        if (const SeriesPlace place = m_d->placement.PlaceOf(view);
            !place.IsEmpty() && place.studyUid == m_d->studies.ActiveStudyUid())
            return view;
    return nullptr;
}

TStudyInfo TViewerForm::GetStudyInfoForViewListIndex(int Index) const {
    return m_d->studies.Study(Index);
}

void TViewerForm::LoadLocalStudy(int Index) {
    m_d->studies.Refresh(Index);
}

void TViewerForm::RefreshSeriesThumbnails(int Index) {
    m_d->thumbnails.RefreshSeriesThumbnails(Index);
}

void TViewerForm::AddCreatedObject(const QString& FileName, const QString& StudyInstanceUID) {
    m_d->created.Add(FileName, StudyInstanceUID);
    // Reads the study again only after the object has been registered, and finds it by its UID,
    // since callers of this method do not know the index.
    m_d->studies.Refresh(m_d->studies.IndexOf(StudyInstanceUID));
}
